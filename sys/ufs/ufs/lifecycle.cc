#include "ufs/ufs/lifecycle.h"

#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "kern/hook/module.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/record.h"
#include "ufs/ffs/snapshot.h"
#include "ufs/ufs/index.h"
#include "ufs/ufs/vnops.h"
#include "vfs/file/pages.h"
#include "vfs/journal/journal.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/vnode_impl.h"
#include "vfs/vnode/vnode_lock.h"

static constinit pool_cache_of<inode> *inode_cache = nullptr;
static constinit unsigned ufs_initcount = 0;

void ufs_init()
{
    if (ufs_initcount++ == 0)
        inode_cache = pool_cache_init<inode>({.name = "ffsino"});
}

void ufs_done()
{
    if (--ufs_initcount == 0)
        pool_cache_destroy(inode_cache);
}

static int ufs_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        ufs_init();
        return 0;
    case MODULE_CMD_FINI:
        ufs_done();
        return 0;
    default:
        return ENOTTY;
    }
}

constinit const modinfo ufs_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_MISC,
    .mi_modcmd = ufs_modcmd,
    .mi_name = "ufs",
    .mi_required = "wapbl",
};

void ufs_enter_id(vnode *vp)
{
    const ufs2_dinode &din = VTOI(vp)->i_din;
    cache_enter_id(vp, din.mode & ALLPERMS, din.uid, din.gid, din.extsize == 0);
}

static int read_record(inode *ip)
{
    buf_guard bp;
    if (int error = bread(ip->i_ump->um_devvp, ip->i_block, ip->fs()->fs_bsize, 0, bp.out()))
        return error;
    ffs_load_record(ip->i_ump, ip->i_din, bp, ip->i_slot);
    /* The file may have had a vnode before, which has left its record there. */
    if (bp->b_oflags & BO_DELWRI && !ip->i_ump->um_mountp->mnt_wapbl)
        ip->i_state |= IN_RECORD_LATE | IN_GROWTH_LATE;
    return 0;
}

/*
 * One more than the last file had that was in this inode. EIO: it is still there. Without a journal
 * the free record gets it at once: a file that goes before any other write of it leaves no more.
 */
static int next_generation(inode *ip, std::uint32_t *generation)
{
    ufsmount *ump = ip->i_ump;
    const int modify = ump->um_mountp->mnt_wapbl ? 0 : int{B_MODIFY};
    buf_guard bp;
    const auto read = [&] {
        return bread(ump->um_devvp, ip->i_block, ip->fs()->fs_bsize, modify, bp.out());
    };
    if (read() != 0) /* what the disk refuses is tried once more */
        if (int error = read())
            return error;
    const ffs_old_record old = ffs_look_at_record(ump, bp, ip->i_slot);
    if (old.mode != 0)
        return ffs_damaged(ump, "inode %llu is in use, but its group does not know", ip->i_number);
    if (old.has_blocks)
        ffs_damaged(ump, "free inode %llu has blocks", ip->i_number);
    *generation = old.generation + 1;
    if (modify) {
        ffs_store_generation(ump, *generation, bp, ip->i_slot);
        ip->i_state |= IN_STILL_FREE;
        bdwrite(bp.keep());
    }
    return 0;
}

/* The caller fills in its record, which may be left as it is until then. */
static inode *attach_inode(mount *mp, vnode *vp, ino_t number, std::size_t zeros = sizeof(inode))
{
    inode *ip = pool_cache_get(inode_cache, PR_WAITOK);
    memset(static_cast<void *>(ip), 0, zeros);
    ip->i_vnode = vp;
    ip->i_ump = VFSTOUFS(mp);
    ip->i_number = number;
    const fs *fs = ip->fs();
    ip->i_block = ffs_fragtodb(fs, ffs_ino_to_fsba(fs, std::uint32_t(number)));
    ip->i_slot = int(ffs_ino_to_fsbo(fs, std::uint32_t(number)));
    vp->v_tag = VT_UFS;
    vp->v_op = ffs_vnodeop_p;
    vp->v_data = ip;
    genfs_node_init(vp, &ffs_genfsops);
    return ip;
}

static void detach(vnode *vp)
{
    inode *ip = VTOI(vp);
    ufs_drop_index(ip);
    genfs_node_destroy(vp);
    {
        mutex_guard guard(*vp->v_interlock);
        vp->v_data = nullptr;
    }
    pool_cache_put(inode_cache, ip);
}

/* The record is there: the vnode becomes what it says. */
static void set_up_vnode(vnode *vp)
{
    inode *ip = VTOI(vp);
    vp->v_type = IFTOVT(ip->i_din.mode);
    if (vp->v_type == VBLK || vp->v_type == VCHR) {
        vp->v_op = ffs_specop_p;
        spec_node_init(vp, ufs_rdev(ip));
    } else if (vp->v_type == VFIFO) {
        vp->v_op = ffs_fifoop_p;
    } else if (vp->v_type == VREG) {
        VNODE_TO_VIMPL(vp)->vi_resident = &ffs_resident_ops;
        VNODE_TO_VIMPL(vp)->vi_due = &ip->i_state;
    }
    if (ip->i_number == UFS_ROOTINO)
        vp->v_vflag |= VV_ROOT;
    /* Unlike the time of the last modification, nobody can set this one. */
    ip->i_revision = std::uint64_t(ip->i_din.ctime) << 32 | std::uint32_t(ip->i_din.ctimensec);
    vp->v_size = vp->v_writesize = off_t(ip->i_din.size); /* nobody else has the vnode yet */
    if (vp->v_type == VDIR)
        ufs_enter_id(vp);
}

/* What the rest of the kernel relies on, in a record that may come from anywhere. */
static bool is_sound(const inode *ip)
{
    const ufs2_dinode &din = ip->i_din;
    const vtype type = IFTOVT(din.mode);
    if (type == VNON || din.size > ip->i_ump->um_maxfilesize)
        return false;
    if (type == VDIR)
        return din.size % UFS_DIRBLKSIZ == 0 && din.size < 1u << 31 && din.size <= din.blocks * 512;
    return type == VREG || type == VLNK || din.size == 0;
}

int ffs_loadvnode(mount *mp, vnode *vp, const void *key, std::size_t length, const void **new_key)
{
    ino_t number;
    KASSERT(length == sizeof(number));
    memcpy(&number, key, sizeof(number));
    if (!ffs_has_inode(VFSTOUFS(mp)->um_fs, number)) /* directories and journals name any */
        return ffs_damaged(VFSTOUFS(mp), "there is no inode %llu", number);
    inode *ip = attach_inode(mp, vp, number, offsetof(inode, i_din));
    int error = read_record(ip);
    if (error == 0 && ip->i_din.mode == 0)
        error = ENOENT;
    else if (error == 0 && !is_sound(ip))
        error = ffs_damaged(ip->i_ump, "inode %llu", number);
    if (error) {
        detach(vp);
        return error;
    }
    if (mp->mnt_wapbl && ip->i_din.nlink <= 0)
        ip->i_state |= IN_UNNAMED; /* it had lost its name when the system stopped */
    set_up_vnode(vp);
    *new_key = &ip->i_number;
    return 0;
}

int ffs_reload_inode(inode *ip, bool *is_gone)
{
    vnode *vp = ITOV(ip);
    ufs_drop_index(ip);
    if (int error = read_record(ip))
        return error;
    *is_gone = IFTOVT(ip->i_din.mode) != vp->v_type || !is_sound(ip);
    if (!*is_gone)
        uvm_vnp_setsize(vp, off_t(ip->i_din.size));
    return 0;
}

int ffs_newvnode(mount *mp, vnode *dvp, vnode *vp, vattr *vap, kauth_cred *cred, void *,
                 std::size_t *key_length, const void **new_key)
{
    ufsmount *ump = VFSTOUFS(mp);
    const mode_t mode = VTTOIF(vap->va_type) | vap->va_mode;
    ino_t number;
    if (int error = ffs_valloc(dvp, mode, cred, &number))
        return error;
    inode *ip = attach_inode(mp, vp, number);
    std::uint32_t generation = 0;
    if (int error = next_generation(ip, &generation)) {
        /* It stays allocated: a file has it, or the disk may not read its record again. */
        ffs_want_check(ump);
        if (mp->mnt_wapbl)
            mp->mnt_wapbl_op->wo_wapbl_unregister_inode(mp->mnt_wapbl, number);
        detach(vp);
        return error;
    }
    ufs2_dinode &din = ip->i_din;
    din.gen = generation;
    din.mode = mode;
    ip->i_state |= IN_END_CLEAN | IN_DIRTY | (mp->mnt_wapbl ? std::uint32_t{IN_UNNAMED} : 0);
    const bool kernel = cred == NOCRED || cred == FSCRED;
    din.uid = kernel ? 0 : kauth_cred_geteuid(cred);
    din.gid = kernel ? gid_t{0} : gid_t{VTOI(dvp)->i_din.gid};
    if (vap->va_rdev != dev_t(VNOVAL))
        din.db[0] = std::int64_t(vap->va_rdev);
    timespec now;
    vfs_timestamp(&now);
    din.atime = din.mtime = din.ctime = now.tv_sec;
    din.atimensec = din.mtimensec = din.ctimensec = now.tv_nsec;
    if (!ump->um_ufs1) {
        din.birthtime = now.tv_sec;
        din.birthnsec = now.tv_nsec;
    }
    set_up_vnode(vp);
    *key_length = sizeof(ip->i_number);
    *new_key = &ip->i_number;
    return 0;
}

/* So many ticks may a file that is cut in steps keep others waiting. */
static constexpr unsigned OTHERS_WAIT = 5;

/*
 * In steps, each in a transaction of its own. Others come in between, now and then. What they have
 * added by then goes first, before they come in again: who adds to a file without end does not
 * keep it from being cut.
 */
int ufs_truncate_retry(vnode *vp, int ioflag, std::uint64_t length, kauth_cred *cred)
{
    const ufs2_dinode &din = VTOI(vp)->i_din;
    if (din.nlink > 0 && length < din.size)
        if (int error = ffs_check_copies(VTOI(vp)))
            return error;
    if (din.flags & SF_SNAPSHOT)
        if (int error = ffs_snapremove(vp))
            return error;
    std::uint64_t reached = din.size;
    unsigned since = getticks();
    for (;;) {
        const bool has_grown = din.size > reached;
        if (has_grown)
            since = getticks();
        const std::uint64_t next = ffs_next_cut(vp, has_grown ? reached : length);
        ffs_wait_for_pages(vp, off_t(next)); /* others wait for a transaction */
        journal_transaction transaction(vp->v_mount);
        if (transaction.error())
            return transaction.error();
        if (int error = ffs_truncate(vp, next, ioflag, cred))
            return error;
        if (next == length)
            return 0;
        transaction.end();
        if (vp->v_type != VREG || has_grown || getticks() - since < OTHERS_WAIT)
            continue;
        reached = next;
        if (int error = vn_let_others_in(vp))
            return error;
        since = getticks();
        /* What the caller has made sure of may have changed. */
        if (vp->v_mount->mnt_flag & MNT_RDONLY)
            return EROFS;
        if (din.nlink > 0)
            if (int error = vn_writechk(vp))
                return error;
    }
}

int ufs_inactive(vop_inactive_args *ap)
{
    vnode *vp = ap->a_vp;
    inode *ip = VTOI(vp);
    ufs2_dinode &din = ip->i_din;
    int error = 0;
    if (din.mode != 0 && din.nlink <= 0 && !(vp->v_mount->mnt_flag & MNT_RDONLY)) {
        if (din.size + din.extsize > 0)
            error = ufs_truncate_retry(vp, IO_EXT, 0, NOCRED);
        const vnode_state state = VNODE_TO_VIMPL(vp)->vi_state;
        if (state == VS_RECLAIMED || (state != VS_RECLAIMING && vrefcnt(vp) > 1)) {
            /* Revoked meanwhile; or found by its handle: it goes with the last who has it now. */
            *ap->a_recycle = false;
            return 0;
        }
        if (error) {
            /* The blocks are still the file's. A check of the volume frees them. */
            ffs_damaged(ip->i_ump, "removed inode %llu keeps its blocks", ip->i_number);
        } else {
            ip->i_freed_mode = din.mode;
            din.mode = 0;
            din.db[0] = 0;
            din.blocks = 0; /* some may be lost, if what leads to them cannot be read */
            ip->i_state &= ~IN_TO_WRITE;
            if (!(ip->i_state & IN_STILL_FREE))
                ip->i_state |= IN_DIRTY;
        }
    }
    if (ip->i_state & IN_TIMES_DUE)
        ffs_itimes(ip, nullptr, nullptr);
    /* That there is no file any more is written when the inode becomes free, in a moment. */
    if (ip->i_state & IN_DIRTY && din.mode != 0) {
        journal_transaction transaction(vp->v_mount);
        if (int failed =
                transaction.error() ? transaction.error() : ffs_update(vp, nullptr, nullptr, 0);
            error == 0)
            error = failed;
    }
    *ap->a_recycle = din.mode == 0;
    return error;
}

/* Without its disk a volume loses all of them: the first is told at once, the rest in the end. */
static void lose_inode(const inode *ip, int error)
{
    ufsmount *ump = ip->i_ump;
    const mount *mp = ump->um_mountp;
    bool first;
    if (mp->mnt_wapbl) /* which would wait for ever for a file without a name to go */
        mp->mnt_wapbl_op->wo_wapbl_unregister_inode(mp->mnt_wapbl, ip->i_number);
    {
        mutex_guard guard(ump->um_lock);
        first = ump->um_lost_inodes++ == 0;
    }
    if (first)
        ffs_damaged(ump, "inode %llu not written, error %d", ip->i_number, error);
}

static int write_last_record(vnode *vp)
{
    const inode *ip = VTOI(vp);
    if (int error = ffs_update(vp, nullptr, nullptr, UPD_CLOSE))
        return error;
    return ip->i_freed_mode && !(vp->v_mount->mnt_flag & MNT_RDONLY)
               ? ffs_vfree(ip->i_ump, ip->i_number, ip->i_freed_mode)
               : 0;
}

/* Cannot fail: what cannot be written any more is lost, and a check of the volume finds it. */
int ffs_reclaim(vop_reclaim_args *ap)
{
    vnode *vp = ap->a_vp;
    inode *ip = VTOI(vp);
    VOP_UNLOCK(vp);
    {
        journal_transaction transaction(vp->v_mount);
        int error = transaction.error();
        if (error == 0 && write_last_record(vp) != 0)
            error = write_last_record(vp); /* what the disk refuses is tried once more */
        if (error)
            lose_inode(ip, error);
    }
    ffs_forget_fresh(ip);
    detach(vp);
    return 0;
}
