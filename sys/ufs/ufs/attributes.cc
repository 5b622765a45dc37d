/* What is known of files, who may use them, and the small operations. */
#include "abi/errno.h"
#include "abi/pathconf.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "miscfs/specfs/specops.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/record.h"
#include "ufs/ufs/lifecycle.h"
#include "ufs/ufs/vnops.h"
#include "uvm/uio.h"
#include "vfs/file/access.h"
#include "vfs/journal/journal.h"
#include "vfs/name/namei.h"

// Implements the vnode operations that deal with the inode itself: access checks, attributes,
// short links, and open, close, read and write of devices and fifos, with the hand-over of buffers
// to the disk. Reads and writes here only mark times as due in i_state; ffs_itimes and the update
// functions deal with the marks later. Access is decided from the owner's mode bits where that
// suffices, else by genfs and the kauth listeners. Attribute changes pass through set_all, which
// takes flags first and the mode last, and logs the inode within journal transactions.
int ufs_open(vop_open_args *ap)
{
    const bool appends_only = VTOI(ap->a_vp)->i_din.flags & APPEND;
    return appends_only && ap->a_mode & FWRITE && !(ap->a_mode & O_APPEND) ? EPERM : 0;
}

/* While others have it open, the times of what was done until now do not wait for the last one. */
static void stamp_if_shared(vnode *vp)
{
    if (vrefcnt(vp) > 1)
        ffs_itimes(VTOI(vp), nullptr, nullptr);
}

int ufs_close(vop_close_args *ap)
{
    stamp_if_shared(ap->a_vp);
    return 0;
}

int ufsspec_close(vop_close_args *ap)
{
    stamp_if_shared(ap->a_vp);
    return spec_close(ap);
}

int ufsfifo_close(vop_close_args *ap)
{
    stamp_if_shared(ap->a_vp);
    return vn_fifo_bypass(ap);
}

int ufsfifo_read(vop_read_args *ap)
{
    // Marked before the fifo code runs, so a read that fails or finds nothing counts too.
    VTOI(ap->a_vp)->i_state |= IN_ATIME_DUE;
    return vn_fifo_bypass(ap);
}

int ufsfifo_write(vop_write_args *ap)
{
    VTOI(ap->a_vp)->i_state |= IN_LAZY_MODIFY;
    return vn_fifo_bypass(ap);
}

int ufsspec_read(vop_read_args *ap)
{
    // With MNT_NODEVMTIME, traffic on a device leaves its inode alone and causes no inode updates.
    if (!(ap->a_vp->v_mount->mnt_flag & MNT_NODEVMTIME))
        VTOI(ap->a_vp)->i_state |= IN_ATIME_DUE;
    return spec_read(ap);
}

int ufsspec_write(vop_write_args *ap)
{
    if (!(ap->a_vp->v_mount->mnt_flag & MNT_NODEVMTIME))
        VTOI(ap->a_vp)->i_state |= IN_LAZY_MODIFY;
    return spec_write(ap);
}

int ufs_accessx(vop_accessx_args *ap)
{
    return ufs_access(ap->a_vp, ap->a_accmode, ap->a_cred);
}

[[gnu::noinline]] static int ask_listeners(vnode *vp, int accmode, kauth_cred *cred, int decision)
{
    // Tells the listeners whether execution makes sense at all: a directory or a file with any x
    // bit qualifies, so mode 0711 does and 0644 does not.
    const std::uint64_t executable =
        vp->v_type == VDIR || VTOI(vp)->i_din.mode & 0111 ? std::uint64_t{KAUTH_VNODE_IS_EXEC} : 0;
    return kauth_authorize_vnode(cred, kauth_accmode_to_action(accmode) | executable, vp, nullptr,
                                 decision);
}

[[gnu::noinline]] static int decide_access(vnode *vp, int accmode, kauth_cred *cred)
{
    const ufs2_dinode &din = VTOI(vp)->i_din;
    constexpr int administers = VADMIN | VWRITE_ATTRIBUTES | VWRITE_ACL | VWRITE_OWNER;
    constexpr int changes = VWRITE | VAPPEND | VWRITE_NAMED_ATTRS | VDELETE_CHILD | VDELETE;
    constexpr int plain = VEXEC | VREAD | VWRITE | VAPPEND | VADMIN;
    const bool on_disk = vp->v_type == VREG || vp->v_type == VDIR || vp->v_type == VLNK;
    // Devices and fifos are exempt, as writing to them does not write to this volume.
    if (vp->v_mount->mnt_flag & MNT_RDONLY && accmode & (changes | administers) && on_disk)
        return EROFS;
    // A snapshot refuses every access that gets here, even reading. An immutable file refuses only
    // changes; VADMIN passes this test.
    if (din.flags & (SF_SNAPSHOT | IMMUTABLE) && (accmode & changes || din.flags & SF_SNAPSHOT))
        return EPERM;
    // Finer rights are first expressed in the plain ones that mode bits can answer. Nothing may be
    // left of them, and then access is granted below.
    if (accmode & ~plain)
        if (int error = vfs_unixify_accmode(&accmode))
            return error;
    if (accmode == 0)
        return 0;
    const mode_t mode = din.mode & ALLPERMS;
    const int decision = genfs_can_access(vp, cred, din.uid, din.gid, mode, nullptr, accmode);
    // A refusal by genfs still goes to the listeners, as one of them may grant it. A grant goes
    // there only if some listener could deny.
    return decision == 0 && !kauth_vnode_has_deniers() ? 0
                                                       : ask_listeners(vp, accmode, cred, decision);
}

/* Nearly every path goes through directories of those who ask, and their mode decides at once. */
int ufs_access(vnode *vp, int accmode, kauth_cred *cred)
{
    constexpr int by_mode = VEXEC | VWRITE | VREAD;
    static_assert(VEXEC == 0100 && VWRITE == 0200 && VREAD == 0400);
    const ufs2_dinode &din = VTOI(vp)->i_din;
    // The V bits equal the owner's mode bits, so a mask decides. With mode 0644 the owner's VREAD
    // (0400) leaves nothing over and is granted, while VEXEC (0100) remains and takes the long
    // way. So does any right beyond these three, such as VADMIN, and an empty request.
    const bool granted = (accmode & ~(din.mode & by_mode)) == 0 && accmode != 0 &&
                         kauth_cred_geteuid(cred) == din.uid;
    // Stricter than need be: even a read on a read-only volume goes to decide_access. That costs
    // time but does not change the answer.
    const bool changeable =
        !(din.flags & (SF_SNAPSHOT | IMMUTABLE)) && !(vp->v_mount->mnt_flag & MNT_RDONLY);
    return granted && changeable && !kauth_vnode_has_deniers() ? 0
                                                               : decide_access(vp, accmode, cred);
}

int ufs_getattr(vop_getattr_args *ap)
{
    vnode *vp = ap->a_vp;
    inode *ip = VTOI(vp);
    const ufs2_dinode &din = ip->i_din;
    vattr *vap = ap->a_vap;
    // Turns pending marks into times first, or the copy below would show old ones. The block count
    // is in units of 512 bytes, so 8 of them are reported as 4096 bytes.
    ffs_itimes(ip, nullptr, nullptr);
    *vap = {
        .va_type = vp->v_type,
        .va_mode = mode_t(din.mode & ALLPERMS),
        .va_nlink = nlink_t(din.nlink),
        .va_uid = din.uid,
        .va_gid = din.gid,
        .va_fsid = ip->i_ump->um_dev,
        .va_fileid = ip->i_number,
        .va_size = std::uint64_t(vp->v_size),
        .va_blocksize = vp->v_type == VBLK   ? 2048
                        : vp->v_type == VCHR ? MAXBSIZE
                                             : int(vp->v_mount->mnt_stat.f_iosize),
        .va_atime = {din.atime, din.atimensec},
        .va_mtime = {din.mtime, din.mtimensec},
        .va_ctime = {din.ctime, din.ctimensec},
        .va_birthtime = {din.birthtime, din.birthnsec},
        .va_gen = din.gen,
        .va_flags = din.flags,
        .va_rdev = vp->v_type == VBLK || vp->v_type == VCHR ? ufs_rdev(ip) : dev_t(VNOVAL),
        .va_bytes = din.blocks * 512,
        .va_filerev = ip->i_revision,
    };
    return 0;
}

template <class T>
static bool is_set(T value)
{
    // The cast matters for unsigned types: VNOVAL is -1, which a 32-bit uid holds as 4294967295.
    return value != T(VNOVAL);
}

/* The second before 1970 is a time. */
static bool is_set(const timespec &time)
{
    // A proper tv_nsec lies between 0 and 999999999 and so cannot be mistaken for VNOVAL.
    return is_set(time.tv_nsec);
}

static int set_flags(vnode *vp, std::uint32_t flags, kauth_cred *cred)
{
    ufs2_dinode &din = VTOI(vp)->i_din;
    // The exclusive or finds bits that would change, so handing back a snapshot's own flags is no
    // error.
    if ((flags ^ din.flags) & (SF_SNAPSHOT | SF_SNAPINVAL))
        return EPERM;
    std::uint64_t action = KAUTH_VNODE_WRITE_FLAGS;
    if (din.flags & (SF_IMMUTABLE | SF_APPEND))
        action |= KAUTH_VNODE_HAS_SYSFLAGS;
    // True only if a system flag would change; genfs and the listeners are told, since that takes
    // more privilege than changing user flags.
    const bool system = (flags ^ din.flags) & SF_SETTABLE;
    if (system)
        action |= KAUTH_VNODE_WRITE_SYSFLAGS;
    const int decision = genfs_can_chflags(vp, cred, din.uid, system);
    if (int error = kauth_authorize_vnode(cred, action, vp, nullptr, decision))
        return error;
    // Without a change to system flags the old ones are kept and only the user's half is taken
    // from the request.
    din.flags = system ? flags : (din.flags & SF_SETTABLE) | (flags & UF_SETTABLE);
    return 0;
}

static int set_owner(vnode *vp, uid_t uid, gid_t gid, kauth_cred *cred)
{
    ufs2_dinode &din = VTOI(vp)->i_din;
    // An id that was not given is replaced by the present one, so the check sees the complete pair
    // that would result, and a change of group alone keeps the owner.
    uid = is_set(uid) ? uid : uid_t{din.uid};
    gid = is_set(gid) ? gid : gid_t{din.gid};
    const int decision = genfs_can_chown(vp, cred, din.uid, din.gid, uid, gid);
    if (int error =
            kauth_authorize_vnode(cred, KAUTH_VNODE_CHANGE_OWNERSHIP, vp, nullptr, decision))
        return error;
    din.uid = uid;
    din.gid = gid;
    return 0;
}

static int set_file_mode(vnode *vp, mode_t mode, kauth_cred *cred)
{
    ufs2_dinode &din = VTOI(vp)->i_din;
    // A snapshot can't get write or execute bits: 0444 passes, 0644 fails because of 0200.
    if (din.flags & SF_SNAPSHOT && mode & 0333)
        return EPERM;
    const int decision = genfs_can_chmod(vp, cred, din.uid, din.gid, mode);
    if (int error = kauth_authorize_vnode(cred, KAUTH_VNODE_CHANGE_MODE, vp, nullptr, decision))
        return error;
    // The file type shares this field and has to survive: 0100644 changed to 0755 becomes 0100755.
    din.mode = (din.mode & S_IFMT) | (mode & ALLPERMS);
    return 0;
}

/* Whoever changes a program without being allowed to make it privileged takes that from it. */
static int drop_privileges(vnode *vp, kauth_cred *cred)
{
    inode *ip = VTOI(vp);
    ufs2_dinode &din = ip->i_din;
    mode_t mode = din.mode;
    // Each bit is asked for separately, as one may be allowed and the other not: 06755 with only
    // set-group-id refused becomes 04755.
    for (const mode_t bit : {mode_t{S_ISUID}, mode_t{S_ISGID}})
        if (mode & bit &&
            kauth_authorize_vnode(cred, KAUTH_VNODE_CHANGE_MODE, vp, nullptr,
                                  genfs_can_chmod(vp, cred, din.uid, din.gid, bit)) != 0)
            mode &= ~bit;
    // Ordinary files leave here, without the cost of a transaction.
    if (mode == din.mode)
        return 0;
    journal_transaction transaction(vp->v_mount);
    if (transaction.error())
        return transaction.error();
    // Stored only once the transaction has begun, so a failure to begin leaves the mode as it was.
    din.mode = mode;
    ip->i_state |= IN_CTIME_DUE;
    return ffs_log_update(vp, 0);
}

static int set_size(vnode *vp, std::uint64_t size, kauth_cred *cred)
{
    switch (vp->v_type) {
    case VDIR:
        return EISDIR;
    // These have no length to cut. Success is reported, so that a request to truncate them does no
    // harm.
    case VBLK:
    case VCHR:
    case VFIFO:
        return 0;
    case VREG:
        if (VTOI(vp)->i_din.flags & SF_SNAPSHOT)
            return EPERM;
        // Privileges go only after the size was changed; a failed truncation leaves them.
        if (int error = ufs_truncate_retry(vp, 0, size, cred))
            return error;
        return drop_privileges(vp, cred);
    default:
        return EOPNOTSUPP;
    }
}

static int set_times(vnode *vp, const vattr *vap, kauth_cred *cred)
{
    inode *ip = VTOI(vp);
    if (ip->i_din.flags & SF_SNAPSHOT)
        return EPERM;
    const int decision = genfs_can_chtimes(vp, cred, ip->i_din.uid, vap->va_vaflags);
    if (int error = kauth_authorize_vnode(cred, KAUTH_VNODE_WRITE_TIMES, vp, nullptr, decision))
        return error;
    // Setting the access time is itself a change of the inode, so the change time becomes due with
    // it.
    if (is_set(vap->va_atime))
        ip->i_state |= IN_ATIME_DUE | IN_CTIME_DUE;
    if (is_set(vap->va_mtime)) {
        ip->i_state |= IN_CHANGED;
        if (vp->v_mount->mnt_flag & MNT_RELATIME)
            ip->i_state |= IN_ATIME_DUE;
    }
    // UFS1 inodes have no room for a birth time; there the request is passed over without an
    // error.
    if (is_set(vap->va_birthtime) && !ip->i_ump->um_ufs1) {
        ip->i_din.birthtime = vap->va_birthtime.tv_sec;
        ip->i_din.birthnsec = vap->va_birthtime.tv_nsec;
        // ffs_update is not handed the birth time, so this mark tells it that the inode has to be
        // written.
        ip->i_state |= IN_DIRTY;
    }
    return ffs_update(vp, is_set(vap->va_atime) ? &vap->va_atime : nullptr,
                      is_set(vap->va_mtime) ? &vap->va_mtime : nullptr, 0);
}

/* Each change in its own transaction; the first that fails is the last. */
static int set_all(vnode *vp, const vattr *vap, kauth_cred *cred)
{
    inode *ip = VTOI(vp);
    // Serves changes of inode fields alone: `how` checks and stores, then the change time is
    // marked and the inode logged. The size does not come this way, since drop_privileges opens a
    // transaction of its own.
    auto change = [vp, ip](auto how) {
        if (vp->v_mount->mnt_flag & MNT_RDONLY)
            return EROFS;
        if (int error = how())
            return error;
        journal_transaction transaction(vp->v_mount);
        ip->i_state |= IN_CTIME_DUE;
        return transaction.error() ? transaction.error() : ffs_log_update(vp, 0);
    };
    const bool times = is_set(vap->va_atime) || is_set(vap->va_mtime) || is_set(vap->va_birthtime);
    if (is_set(vap->va_flags)) {
        if (int error = change([&] { return set_flags(vp, vap->va_flags, cred); }))
            return error;
        // Once the file is immutable or append-only, the rest of the request is dropped, with
        // success.
        if (vap->va_flags & (IMMUTABLE | APPEND))
            return 0;
    } else if (ip->i_din.flags & (IMMUTABLE | APPEND)) {
        // Reached only if no flags were given. A request that clears the flags and also sets a
        // mode works, because the flags are changed first.
        return EPERM;
    }
    if (is_set(vap->va_uid) || is_set(vap->va_gid))
        if (int error = change([&] { return set_owner(vp, vap->va_uid, vap->va_gid, cred); }))
            return error;
    if (is_set(vap->va_size)) {
        // Other types are left to set_size, so a directory yields EISDIR even on a read-only
        // volume.
        if (vp->v_type == VREG && vp->v_mount->mnt_flag & MNT_RDONLY)
            return EROFS;
        if (int error = set_size(vp, vap->va_size, cred))
            return error;
    }
    if (times) {
        if (vp->v_mount->mnt_flag & MNT_RDONLY)
            return EROFS;
        // Opened before set_times, which stores into the inode and updates it but begins no
        // transaction itself.
        journal_transaction transaction(vp->v_mount);
        if (int error = transaction.error() ? transaction.error() : set_times(vp, vap, cred))
            return error;
    }
    // Last on purpose: set_size may take set-user-id away, and a mode in the same request must
    // still prevail.
    if (is_set(vap->va_mode))
        return change([&] { return set_file_mode(vp, vap->va_mode, cred); });
    return 0;
}

int ufs_setattr(vop_setattr_args *ap)
{
    const vattr *vap = ap->a_vap;
    if (is_set(int(vap->va_type)) && vap->va_type != VNON)
        return EINVAL;
    // These can't be changed by anyone. The bytes are compared as 32 bits, so VNOVAL is recognised
    // whether it was widened with or without its sign.
    if (is_set(vap->va_nlink) || is_set(vap->va_fsid) || is_set(vap->va_fileid) ||
        is_set(vap->va_blocksize) || is_set(vap->va_rdev) || is_set(std::uint32_t(vap->va_bytes)) ||
        is_set(vap->va_gen))
        return EINVAL;
    const int error = set_all(ap->a_vp, vap, ap->a_cred);
    // Done after an error as well, because changes made before the failing one remain.
    if (VTOI(ap->a_vp)) /* not revoked while it was cut */
        ufs_enter_id(ap->a_vp);
    return error;
}

/* Nobody hears of writes to memory: a file that can be changed that way counts as changed. */
int ufs_mmap(vop_mmap_args *ap)
{
    vnode *vp = ap->a_vp;
    // Looks the inode up anew at each call, as it may be gone by the time the lock is held.
    auto is_privileged = [vp] { return VTOI(vp) && VTOI(vp)->i_din.mode & (S_ISUID | S_ISGID); };
    if (!(ap->a_prot & VM_PROT_WRITE))
        return 0;
    {
        // A shared lock is enough for files without privileges, which need nothing more.
        vnode_lock_guard guard(vp, LK_SHARED);
        if (!is_privileged())
            return 0;
    }
    vnode_lock_guard guard(vp);
    // Tested again, since the lock was let go in between and the mode may have changed.
    return is_privileged() ? drop_privileges(vp, ap->a_cred) : 0;
}

int ufs_readlink(vop_readlink_args *ap)
{
    inode *ip = VTOI(ap->a_vp);
    // A short link's text lies in the inode where block addresses would be; a longer one is read
    // like file data.
    if (!ufs_is_short_link(ip->i_ump, ip->i_din))
        return ffs_bufrd(ap->a_vp, ap->a_uio);
    // The size comes from the disk. Without this limit a damaged one would make the copy run past
    // the inode's address area.
    if (ip->i_din.size > (ip->i_ump->um_ufs1 ? UFS1_MAXSYMLINKLEN : UFS2_MAXSYMLINKLEN))
        return ffs_damaged(ip->i_ump, "inode %llu is a link of %llu bytes", ip->i_number,
                           std::uint64_t{ip->i_din.size});
    return uiomove_under_lock(ip->i_din.db, std::size_t(ip->i_din.size), ap->a_uio);
}

int ufs_strategy(vop_strategy_args *ap)
{
    vnode *vp = ap->a_vp;
    buf *bp = ap->a_bp;
    KASSERT_TEXT(vp->v_type != VBLK && vp->v_type != VCHR, "ufs_strategy: spec");
    // Equal numbers mean that the buffer has not been mapped yet; one that came with a disk
    // address skips this.
    if (bp->b_blkno == bp->b_lblkno) {
        if (int error = VOP_BMAP(vp, bp->b_lblkno, nullptr, &bp->b_blkno, nullptr)) {
            // The buffer must be finished on failure too, or whoever waits for it would never
            // wake.
            bp->b_error = error;
            biodone(bp);
            return error;
        }
        // A hole has no disk block: the buffer is filled with zeros, and the test below finishes
        // it without any transfer.
        if (bp->b_blkno == -1) {
            memset(bp->b_data, 0, bp->b_bcount);
            bp->b_resid = 0;
        }
    }
    if (bp->b_blkno < 0) {
        biodone(bp);
        return 0;
    }
    return VOP_STRATEGY(VTOI(vp)->i_ump->um_devvp, bp);
}

int ufs_print(vop_print_args *ap)
{
    const inode *ip = VTOI(ap->a_vp);
    const ufs2_dinode &din = ip->i_din;
    printf("tag VT_UFS, ino %llu, on dev %u, %u flags 0x%x, nlink %d\n", ip->i_number,
           major(ip->i_ump->um_dev), minor(ip->i_ump->um_dev), ip->i_state, int{din.nlink});
    printf("\tmode 0%o, owner %d, group %d, size %llu\n", unsigned{din.mode}, int(din.uid),
           int(din.gid), std::uint64_t{din.size});
    return 0;
}

int ufs_pathconf(vop_pathconf_args *ap)
{
    switch (ap->a_name) {
    case PC_LINK_MAX:
        *ap->a_retval = UFS_LINK_MAX;
        return 0;
    case PC_NAME_MAX:
        *ap->a_retval = KERNEL_NAME_MAX;
        return 0;
    case PC_PATH_MAX:
    case PC_SYMLINK_MAX:
        *ap->a_retval = MAXPATHLEN;
        return 0;
    case PC_PIPE_BUF:
        *ap->a_retval = 512;
        return 0;
    case PC_CHOWN_RESTRICTED:
    case PC_NO_TRUNC:
    case PC_SYNC_IO:
    case PC_2_SYMLINKS:
        *ap->a_retval = 1;
        return 0;
    case PC_FILESIZEBITS:
        *ap->a_retval = 42;
        return 0;
    case PC_ON_DISK:
        *ap->a_retval = 3;
        return 0;
    // Names not listed are refused, and a_retval is left untouched.
    default:
        return EINVAL;
    }
}
