/* Volumes are mounted and unmounted. */
#include "abi/disk.h"
#include "abi/errno.h"
#include "abi/stat.h"
#include "abi/ufs.h"
#include "dev/root/root.h"
#include "dev/switch/devsw.h"
#include "dev/tree/device.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "miscfs/genfs/genfs.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/mount.h"
#include "ufs/ffs/snapshot.h"
#include "ufs/ufs/lifecycle.h"
#include "uvm/uio.h"
#include "vfs/journal/io.h"
#include "vfs/journal/journal.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/root.h"
#include "vfs/mount/walk.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode_impl.h"
#include <bit>

// The third magic exists only on the disk: superblock_in() makes it FS_UFS2_MAGIC in memory and
// reports the difference in `ea`.
static constexpr int SUPERBLOCK_MAGICS[] = {FS_UFS1_MAGIC, FS_UFS2_MAGIC, FS_UFS2EA_MAGIC};

/* The superblock at a place, if it is one and not a copy. */
static fs *superblock_in(const buf *bp, int location, bool *ea)
{
    const auto *found = static_cast<const fs *>(bp->b_data);
    const std::int32_t magic = found->fs_magic;
    bool known = false;
    for (int m : SUPERBLOCK_MAGICS)
        known |= magic == m;
    // The size comes from the disk and is what gets allocated and copied below. It has to cover
    // the struct, and must not go past the SBLOCKSIZE bytes that were read.
    if (!known || found->fs_sbsize < std::int32_t(sizeof(fs)) || found->fs_sbsize > SBLOCKSIZE)
        return nullptr;
    // An old UFS1 superblock without FS_FLAGS_UPDATED is not asked where it belongs, only refused
    // at SBLOCK_UFS2. Any other has to name the very place it was read from, which is how a copy
    // gives itself away.
    const bool old = magic == FS_UFS1_MAGIC && !(found->fs_old_flags & FS_FLAGS_UPDATED);
    if (old ? location == SBLOCK_UFS2 : found->fs_sblockloc != location)
        return nullptr;
    // The buffer is given back soon, so the caller gets memory of its own, to be freed with
    // `fs_sbsize`.
    auto *fs = static_cast<::fs *>(kmem_alloc(found->fs_sbsize, KM_SLEEP));
    memcpy(fs, found, found->fs_sbsize);
    fs->fs_flags &= ~FS_INTERNAL;
    *ea = magic == FS_UFS2EA_MAGIC;
    if (*ea)
        fs->fs_magic = FS_UFS2_MAGIC;
    if (ffs_superblock_validate(fs))
        return fs;
    kmem_free(fs, fs->fs_sbsize);
    return nullptr;
}

// Tries the places in their order, up to a negative entry, and the first superblock that is
// accepted wins. A read error ends the search; EINVAL means that no place had one. `um_fs` is
// overwritten, so it must not own anything by then: replay_journal() frees it first.
static int find_superblock(ufsmount *ump, std::int64_t *location)
{
    for (int place : sblock_try) {
        if (place < 0)
            break;
        buf *bp;
        if (int error = bread(ump->um_devvp, ffs_btodb(place), SBLOCKSIZE, 0, &bp))
            return error;
        // After a short read there is no whole superblock to look at, so the place counts as
        // empty.
        ump->um_fs = bp->b_resid == 0 ? superblock_in(bp, place, &ump->um_ea) : nullptr;
        // Nothing of this look stays in the cache: the search after a replay has to read again.
        brelse(bp, BC_INVAL | BC_NOCACHE);
        *location = place;
        if (ump->um_fs)
            return 0;
    }
    return EINVAL;
}

/* The totals are not taken from the disk: they must agree with what the groups have. */
static int read_summary(ufsmount *ump)
{
    fs *fs = ump->um_fs;
    int error = 0;
    ffs_each_summary_piece(fs, [&](std::int64_t address, int offset, int size) {
        buf_guard bp;
        // The walk over the pieces gets no answer from here and cannot be stopped, so after the
        // first error the other pieces are passed over.
        if (error || (error = bread(ump->um_devvp, ffs_fragtodb(fs, address), size, 0, bp.out())))
            return;
        // The last piece may reach beyond the summary. With 5000 bytes in pieces of 4096, the
        // second one copies 904, and the arrays that follow in the same memory are not
        // overwritten.
        const int left = fs->fs_cssize - offset;
        memcpy(reinterpret_cast<char *>(fs->fs_csp) + offset, bp->b_data,
               left < size ? left : size);
    });
    fs->fs_cstotal.cs_ndir = fs->fs_cstotal.cs_nbfree = 0;
    fs->fs_cstotal.cs_nifree = fs->fs_cstotal.cs_nffree = 0;
    for (std::uint32_t i = 0; i < fs->fs_ncg; i++) {
        const csum &group = fs->fs_csp[i];
        fs->fs_cstotal.cs_ndir += group.cs_ndir;
        fs->fs_cstotal.cs_nbfree += group.cs_nbfree;
        fs->fs_cstotal.cs_nifree += group.cs_nifree;
        fs->fs_cstotal.cs_nffree += group.cs_nffree;
    }
    return error;
}

/* The summary, then for each group the longest run of free blocks and the directories in a row. */
static std::size_t summary_size(const fs *fs)
{
    // For 100 groups and a summary of 2048 bytes this is 2048 + 100 * 5 = 2548. free_ufsmount()
    // computes it again, so neither `fs_cssize` nor `fs_ncg` may change while the memory is held;
    // ffs_reload() refuses a superblock that differs in them.
    return fs->fs_cssize + fs->fs_ncg * (sizeof(std::int32_t) + 1);
}

static int load_summary(ufsmount *ump)
{
    fs *fs = ump->um_fs;
    char *memory = static_cast<char *>(kmem_zalloc(summary_size(fs), KM_SLEEP));
    // `fs_csp` is the start of the only allocation, and the one pointer to free. The next two
    // point into it.
    fs->fs_csp = reinterpret_cast<csum *>(memory);
    // Rounded down to a multiple of four, 2050 to 2048 for instance: the numbers need to be
    // aligned, and rounding up could push the end of the arrays out of the allocation.
    fs->fs_maxcluster = reinterpret_cast<std::int32_t *>(memory + (fs->fs_cssize & -4));
    fs->fs_contigdirs = reinterpret_cast<std::uint8_t *>(fs->fs_maxcluster + fs->fs_ncg);
    fs->fs_active = nullptr;
    for (std::uint32_t i = 0; i < fs->fs_ncg; i++)
        fs->fs_maxcluster[i] = fs->fs_contigsumsize;
    return read_summary(ump);
}

static int check_flags(const mount *mp, const fs *fs)
{
    const bool forced = mp->mnt_flag & MNT_FORCE;
    const char *name = mp->mnt_stat.f_mntonname;
    // The message comes in both cases, but MNT_FORCE, which ffs_mountroot() sets, lets the mount
    // go on.
    const std::uint32_t unknown = fs->fs_flags & ~(FS_KNOWN_FLAGS | FS_INTERNAL);
    if (unknown)
        printf("%s: unknown ufs flags: 0x%08x%s\n", name, std::uint32_t{fs->fs_flags},
               forced ? "" : ", not mounting");
    return unknown && !forced ? EINVAL : 0;
}

static int check_acls(mount *mp, const ufsmount *ump) REQUIRES(mp->mnt_updating)
{
    const fs *fs = ump->um_fs;
    const char *name = mp->mnt_stat.f_mntonname;
    const std::uint32_t asked = mp->mnt_flag & (MNT_POSIX1EACLS | MNT_NFS4ACLS);
    const std::uint32_t has = fs->fs_flags & (FS_POSIX1EACLS | FS_NFS4ACLS);
    // `um_ufs1` has to be known here, so a mount runs derive_from_superblock() before this check.
    if ((asked || has) && !ump->um_ufs1 && !ump->um_ea) {
        printf("%s: ACLs requested but not supported by this fs\n", name);
        return EINVAL;
    }
    if (has & FS_POSIX1EACLS)
        printf("WARNING: %s: POSIX.1e ACLs flag on fs but no ACLs support\n", name);
    if (has & FS_NFS4ACLS)
        printf("WARNING: %s: NFSv4 ACLs flag on fs but no ACLs support\n", name);
    // Either option alone passes, and so do the flags on the disk, which only cause a warning
    // above.
    if (asked == (MNT_POSIX1EACLS | MNT_NFS4ACLS)) {
        printf("%s: \"posix1eacls\" and \"nfsv4acls\" options are mutually exclusive\n", name);
        return EINVAL;
    }
    return 0;
}

/* With access lists, who may look into a folder is not for the name cache to say. */
static void choose_lookups(mount *mp) REQUIRES(mp->mnt_updating)
{
    // Runs at the mount and again in finish_mount(), because an update may have changed the
    // options; hence both branches set the flags anew.
    constexpr std::uint32_t lookups = IMNT_SHRLOOKUP | IMNT_NCLOOKUP;
    if (mp->mnt_flag & (MNT_POSIX1EACLS | MNT_NFS4ACLS))
        mp->mnt_iflag &= ~lookups;
    else
        mp->mnt_iflag |= lookups;
}

/*
 * What was on its way when the system stopped goes home first. On a volume that is only read, it
 * stays in the log, and readers of the device get it from there. The superblock may be among it.
 */
static int replay_journal(ufsmount *ump, mount *mp, std::int64_t *location)
{
    vnode *devvp = ump->um_devvp;
    if (!(ump->um_fs->fs_flags & FS_DOWAPBL))
        return 0;
    // Forced, a log that cannot be started is left where it is, and the mount goes on with the
    // superblock that was read already.
    if (int error = ffs_wapbl_replay_start(mp, ump->um_fs, devvp))
        return mp->mnt_flag & MNT_FORCE ? 0 : error;
    if (mp->mnt_flag & MNT_RDONLY)
        printf("%s: replaying log to memory\n", mp->mnt_stat.f_mntonname);
    else if (int error = ffs_wapbl_replay_write(mp, devvp))
        return error;
    // Before the search below: when the log was only replayed to memory, a read of the device has
    // to find its way to the log through the mount.
    spec_node_setmountedfs(devvp, mp);
    kmem_free(ump->um_fs, ump->um_fs->fs_sbsize);
    // If the search fails at its first read, `um_fs` stays as it is here. Without the null,
    // free_ufsmount() would free the old superblock a second time.
    ump->um_fs = nullptr;
    if (int error = find_superblock(ump, location))
        return error;
    // The replay has made the volume whole again, so it counts as clean, and begin_writing() can
    // later turn this into FS_WASCLEAN once more.
    if (ump->um_fs->fs_clean & FS_WASCLEAN) /* and nobody found any damage since */
        ump->um_fs->fs_clean = FS_ISCLEAN;
    return 0;
}

/* Messages show it. What the disk says is older, and may be anything. */
static void name_mount_point(ufsmount *ump)
{
    fs *fs = ump->um_fs;
    // strlcpy() writes no further than the end of the name; the bytes behind it would still be
    // those from the disk.
    memset(fs->fs_fsmnt, 0, sizeof(fs->fs_fsmnt));
    strlcpy(fs->fs_fsmnt, ump->um_mountp->mnt_stat.f_mntonname, sizeof(fs->fs_fsmnt));
}

/* What the kernel itself needs to know of a superblock, or makes of it. */
static void derive_from_superblock(ufsmount *ump)
{
    fs *fs = ump->um_fs;
    const std::uint32_t size = fs->fs_avgfilesize, files = fs->fs_avgfpdir;
    // Only hints for placing files, so a value out of range is replaced and the mount not refused:
    // sizes from 1 to 2^30 and counts from 1 to 65536 are taken as they are.
    fs->fs_avgfilesize = size > 0 && size <= 1u << 30 ? size : FS_AVFILESIZE;
    fs->fs_avgfpdir = files > 0 && files <= 1u << 16 ? files : FS_AFPDIR;
    ump->um_ufs1 = fs->fs_magic == FS_UFS1_MAGIC;
    // Takes `fs_nindir` to be a power of two: 4096 has twelve zeros below its only bit, and 1 <<
    // 12 is 4096 again. Truncation shifts by this where it would have to divide.
    ump->um_lognindir = std::countr_zero(unsigned(fs->fs_nindir));
    // With a journal, ffs_next_cut() takes this as the number of blocks that one step of a
    // truncation may give up.
    ump->um_most_released = 1024;
    // The direct blocks and three levels of indirect ones. With 4096 pointers in a block that is
    // 12 + 4096 + 4096^2 + 4096^3 = 68736258060 blocks, and the last byte of them is the limit,
    // unless the superblock names a lower one.
    const std::uint64_t n = fs->fs_nindir, blocks = UFS_NDADDR + n + n * n + n * n * n;
    ump->um_maxfilesize = min(std::uint64_t{fs->fs_maxfilesize}, (blocks << fs->fs_bshift) - 1);
    name_mount_point(ump);
}

// While it is written, a volume is not marked clean; FS_WASCLEAN remembers that it was when this
// began. Anything but exactly FS_ISCLEAN becomes 0, so a second call in a row would lose the mark.
// Setting `fs_fmod` is what makes finish_mount() write the superblock.
static void begin_writing(fs *fs)
{
    fs->fs_ronly = 0;
    fs->fs_fmod = 1;
    fs->fs_clean = fs->fs_clean == FS_ISCLEAN ? std::uint8_t{FS_WASCLEAN} : 0;
}

/* Some volumes look like ours, and are not. */
static int check_wedge(vnode *devvp)
{
    dkwedge_info wedge;
    // A device that does not answer the question is no wedge and passes; `ptype` is looked at only
    // after an answer.
    const bool is_foreign = VOP_IOCTL(devvp, DIO_GETWEDGEINFO, &wedge, FREAD, NOCRED) == 0 &&
                            strcmp(wedge.ptype, "appleufs") == 0;
    return is_foreign ? EINVAL : 0;
}

/* The end of the volume is on the disk. */
static int check_end(const ufsmount *ump)
{
    const fs *fs = ump->um_fs;
    buf *bp;
    // Reads the last fragment, number 999 of 1000. If the device ends earlier, the read fails or
    // comes back short, and writing must not begin.
    if (int error = bread(ump->um_devvp, ffs_fragtodb(fs, fs->fs_size - 1), fs->fs_fsize, 0, &bp))
        return error;
    const bool whole = bp->b_resid == 0;
    brelse(bp, BC_INVAL);
    return whole ? 0 : EINVAL;
}

static void free_ufsmount(ufsmount *ump)
{
    // A setup that failed early may have left no superblock, or one without a summary, and both
    // are passed over. This relies on set_up_volume() clearing `fs_csp` whenever a superblock has
    // come from the disk.
    if (fs *fs = ump->um_fs) {
        if (fs->fs_csp)
            kmem_free(fs->fs_csp, summary_size(fs));
        kmem_free(fs, fs->fs_sbsize);
    }
    ffs_free_old_parts(ump);
    cv_destroy(&ump->um_fresh_done);
    mutex_destroy(&ump->um_fresh_lock);
    mutex_destroy(&ump->um_lock);
    kmem_delete(ump);
}

static void describe_mount(mount *mp, ufsmount *ump) REQUIRES(mp->mnt_updating)
{
    const fs *fs = ump->um_fs;
    // From here on VFSTOUFS() finds the volume. ffs_mountfs() therefore comes here before it loads
    // snapshots or begins changes, which get only the mount.
    mp->mnt_data = ump;
    mp->mnt_stat.f_fsidx = {int(ump->um_dev), int(makefstype("ffs"))};
    mp->mnt_stat.f_fsid = std::uint32_t(mp->mnt_stat.f_fsidx.val[0]);
    mp->mnt_stat.f_namemax = KERNEL_NAME_MAX;
    mp->mnt_stat.f_iosize = fs->fs_bsize;
    mp->mnt_fs_bshift = fs->fs_bshift;
    // Device blocks are counted in units of 512 bytes, 1 << 9.
    mp->mnt_dev_bshift = 9;
    mp->mnt_flag |= MNT_LOCAL;
    mp->mnt_iflag |= IMNT_MPSAFE | IMNT_CAN_RWTORO;
    // Only the newer format of directories has the type of a file in each entry, and a length
    // above zero here tells that format.
    if (fs->fs_maxsymlinklen > 0)
        mp->mnt_iflag |= IMNT_DTYPE;
    choose_lookups(mp);
}

static int set_up_volume(ufsmount *ump, mount *mp) REQUIRES(mp->mnt_updating)
{
    std::int64_t location = 0;
    if (int error = find_superblock(ump, &location))
        return error;
    // The bytes at this place came from the disk and are no pointer. They have to go before the
    // first return that leads to free_ufsmount().
    ump->um_fs->fs_csp = nullptr;
    if (int error = replay_journal(ump, mp, &location))
        return error;
    fs *fs = ump->um_fs;
    // After a replay this is another superblock, with a pointer from the disk again.
    fs->fs_csp = nullptr;
    ffs_oldfscompat_read(fs, ump, location);
    if (int error = check_flags(mp, fs))
        return error;
    if (int error = check_wedge(ump->um_devvp))
        return error;
    const bool read_only = mp->mnt_flag & MNT_RDONLY;
    // What the disk says of these three is not taken over: nothing is changed or pending yet in
    // this mount.
    fs->fs_fmod = 0;
    fs->fs_pendingblocks = 0;
    fs->fs_pendinginodes = 0;
    derive_from_superblock(ump);
    // Checks that matter only for writing; ffs_become_writable() makes up for them when the volume
    // is mounted for reading first.
    if (!read_only) {
        if (fs->fs_flags & FS_DOQUOTA2 && !(mp->mnt_flag & MNT_FORCE)) {
            printf("%s: options QUOTA2 not enabled, not mounting\n", mp->mnt_stat.f_mntonname);
            return EINVAL;
        }
        if (int error = check_end(ump))
            return error;
    }
    if (int error = load_summary(ump))
        return error;
    if (int error = check_acls(mp, ump))
        return error;
    // Read-only until every check has passed; begin_writing() is the last step, so a volume that
    // is refused never has its clean mark taken away here.
    fs->fs_ronly = 1;
    if (read_only)
        return 0;
    begin_writing(fs);
    return 0;
}

// Comes before anything in ffs_mountfs() that can fail with the structure in hand, since
// free_ufsmount() destroys all three without asking.
static void init_locks(ufsmount *ump)
{
    mutex_init(&ump->um_lock, MUTEX_DEFAULT, IPL_NONE);
    mutex_init(&ump->um_fresh_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&ump->um_fresh_done, "ffsfresh");
}

/* Snapshots, and making a journal, have brought some into memory. */
static void forget_files(mount *mp)
{
    ffs_snapshot_unmount(mp);
    if (vfs_suspend(mp, 0))
        return;
    vflush(mp, nullptr, FORCECLOSE);
    vfs_resume(mp);
}

/* On a volume that may change, if that was asked for. */
static void begin_discarding(ufsmount *ump)
{
    // An update calls this each time, so a volume that discards already is left alone.
    if (ump->um_mountp->mnt_flag & MNT_DISCARD && !ump->um_discarddata)
        ump->um_discarddata = ffs_discard_init(ump);
}

/* The volume was to end, or not to be written any more. Its journal may have ended already. */
static void go_on_changing(mount *mp, bool has_journal) REQUIRES(mp->mnt_updating)
{
    // `has_journal` is what the caller saw before it began to shut things down. One that is still
    // running is not started twice.
    if (has_journal && !mp->mnt_wapbl)
        ffs_wapbl_start(mp);
    begin_discarding(VFSTOUFS(mp));
}

// On failure all that was set up is undone here, except that the device stays open:
// ffs_mount_device() closes it.
static int ffs_mountfs(vnode *devvp, mount *mp) REQUIRES(mp->mnt_updating)
{
    vn_lock(devvp, LK_EXCLUSIVE | LK_RETRY);
    // What programs have written to the device goes to the disk and then leaves the cache, so that
    // the superblock and all else is read as it really is there.
    const int flushed = vinvalbuf(devvp, V_SAVE, curlwp->l_cred, curlwp, false, 0);
    VOP_UNLOCK(devvp);
    if (flushed)
        return flushed;
    auto *ump = kmem_new<ufsmount>();
    ump->um_mountp = mp;
    ump->um_devvp = devvp;
    ump->um_losses = VNODE_TO_VIMPL(devvp)->vi_losses;
    ump->um_dev = spec_node_dev(devvp);
    init_locks(ump);
    int error = set_up_volume(ump, mp);
    if (error == 0) {
        describe_mount(mp, ump);
        if (!spec_node_getmountedfs(devvp)) /* a journal has needed it earlier */
            spec_node_setmountedfs(devvp, mp);
        // Snapshots are loaded before the first change, which may touch blocks that they have to
        // keep.
        ffs_snapshot_mount(mp);
        error = mp->mnt_flag & MNT_RDONLY ? 0 : ffs_begin_changes(mp);
        if (error)
            forget_files(mp);
        if (error == ENOSPC && !mp->mnt_wapbl_replay)
            ffs_write_clean(ump); /* a journal that was too short may have gone */
    }
    if (error) {
        // Also reached when set_up_volume() gave up half-way, perhaps after replay_journal() had
        // started a log and told the device of the mount. That is why both are taken back without
        // asking who did it. The structure goes last.
        mp->mnt_data = nullptr;
        ffs_wapbl_replay_finish(mp);
        spec_node_setmountedfs(devvp, nullptr);
        free_ufsmount(ump);
        return error;
    }
    if (!(mp->mnt_flag & MNT_RDONLY))
        begin_discarding(ump);
    return 0;
}

int ffs_statvfs(mount *mp, statvfs *sbp)
{
    ufsmount *ump = VFSTOUFS(mp);
    const fs *fs = ump->um_fs;
    {
        // The totals and what is pending change under this lock; without it the numbers might not
        // fit together.
        mutex_guard guard(ump->um_lock);
        const std::int64_t pending = ffs_dbtofrag(fs, fs->fs_pendingblocks);
        // Counted in fragments. With 8 of them to a block, 10 free blocks, 5 loose fragments and 3
        // pending ones make 80 + 5 + 3 = 88.
        const std::int64_t free =
            ffs_blkstofrags(fs, fs->fs_cstotal.cs_nbfree) + fs->fs_cstotal.cs_nffree + pending;
        // A share in percent: of 1000000 fragments with a minimum of 5, 50000 are held back.
        const std::int64_t reserved = fs->fs_dsize * fs->fs_minfree / 100;
        sbp->f_bsize = sbp->f_iosize = fs->fs_bsize;
        sbp->f_frsize = fs->fs_fsize;
        sbp->f_blocks = fs->fs_dsize;
        sbp->f_bfree = free;
        sbp->f_bresvd = reserved;
        // Can fall below zero once the reserve has been used, and users should then see that
        // nothing is left.
        sbp->f_bavail = max(ffs_free_for_users(ump) + pending, std::int64_t{0});
        // The numbers below the root's belong to no file.
        sbp->f_files = std::uint64_t{fs->fs_ncg} * fs->fs_ipg - UFS_ROOTINO;
        sbp->f_ffree = sbp->f_favail = fs->fs_cstotal.cs_nifree + fs->fs_pendinginodes;
        sbp->f_fresvd = 0;
    }
    copy_statvfs_info(sbp, mp);
    return 0;
}

static int ffs_flushfiles(mount *mp, int flags)
{
    if (int error = vflush(mp, nullptr, flags))
        return error;
    const int error = ffs_flush_device(mp, FSYNC_WAIT);
    // Forced, an error of the device does not stop the unmount; one from vflush() above still
    // does.
    return flags & FORCECLOSE ? 0 : error;
}

// The mode has to be the one the device is open with. vput() gives up the lock and also the
// reference that the mount has held.
static void close_device(vnode *devvp, bool read_only)
{
    vn_lock(devvp, LK_EXCLUSIVE | LK_RETRY);
    VOP_CLOSE(devvp, read_only ? int{FREAD} : FREAD | FWRITE, NOCRED);
    vput(devvp);
}

/* Nothing is in memory any more that has to be written. */
static void let_go_of_volume(mount *mp) REQUIRES(mp->mnt_updating)
{
    ufsmount *ump = VFSTOUFS(mp);
    // Noted now, because free_ufsmount() takes the superblock away.
    const bool read_only = ump->um_fs->fs_ronly;
    ffs_wapbl_replay_finish(mp);
    vnode *devvp = ump->um_devvp;
    /* While the driver knows whose blocks these are, and whether they are worth waiting for. */
    if (vn_lock(devvp, LK_EXCLUSIVE) == 0) {
        vflush_and_forget(devvp);
        VOP_UNLOCK(devvp);
    }
    if (devvp->v_type != VBAD) /* a disk may have been pulled out */
        spec_node_setmountedfs(devvp, nullptr);
    close_device(devvp, read_only);
    free_ufsmount(ump);
    mp->mnt_data = nullptr;
    mp->mnt_flag &= ~MNT_LOCAL;
}

/* All but the root is mounted, changed and unmounted with `mnt_updating`. */
int ffs_unmount(mount *mp, int flags) REQUIRES(mp->mnt_updating)
{
    ufsmount *ump = VFSTOUFS(mp);
    ffs_discard_finish(ump);
    // ffs_end_changes() may stop the journal and still fail later. go_on_changing() then has to
    // know that there was one.
    const bool forced = flags & MNT_FORCE, has_journal = mp->mnt_wapbl;
    const int how = forced ? int{FORCECLOSE} : 0;
    // System files are left out at first: when an ordinary file is busy, the unmount is refused
    // before the snapshots are let go.
    int error = vflush(mp, nullptr, how | SKIPSYSTEM);
    if (error) {
        if (!ump->um_fs->fs_ronly)
            go_on_changing(mp, has_journal);
        return error;
    }
    ffs_snapshot_unmount(mp);
    // Now the system files go as well, and then what the device still has in its buffers. Only
    // after this may the changes end.
    error = ffs_flushfiles(mp, how);
    if (error == 0 && ump->um_lost_inodes > 1)
        ffs_damaged(ump, "%u inodes not written", ump->um_lost_inodes);
    if (error == 0 && !ump->um_fs->fs_ronly)
        error = ffs_end_changes(mp, forced);
    // Nothing has been freed so far, so the volume can be taken up again as it was.
    if (error) {
        mp->mnt_iflag &= ~IMNT_UNMOUNT; /* the snapshots' files are loaded again */
        ffs_snapshot_mount(mp);
        if (!ump->um_fs->fs_ronly)
            go_on_changing(mp, has_journal);
        return error;
    }
    let_go_of_volume(mp);
    return 0;
}

// On success the caller owns a reference to the vnode; on failure there is none left to give back.
static int find_device(const ufs_mount_args *args, vnode **devvp)
{
    if (int error = namei_simple_user(args->fspec, NSM_FOLLOW_NOEMULROOT, devvp))
        return error;
    const int error = (*devvp)->v_type != VBLK                ? ENOTBLK
                      : !bdevsw_lookup(spec_node_dev(*devvp)) ? ENXIO
                                                              : 0;
    if (error)
        vrele(*devvp);
    return error;
}

static int may_use(mount *mp, vnode *devvp)
{
    int accmode = VREAD;
    const bool update = mp->mnt_flag & MNT_UPDATE;
    // In an update MNT_RDONLY still tells how the volume is mounted, and what is wanted is in
    // IMNT_WANTRDWR. A new mount has only the flag itself.
    if (update ? mp->mnt_iflag & IMNT_WANTRDWR : !(mp->mnt_flag & MNT_RDONLY))
        accmode |= VWRITE;
    vn_lock(devvp, LK_EXCLUSIVE | LK_RETRY);
    const int error =
        kauth_authorize_system(curlwp->l_cred, KAUTH_SYSTEM_MOUNT, KAUTH_REQ_SYSTEM_MOUNT_DEVICE,
                               mp, devvp, reinterpret_cast<void *>(accmode));
    VOP_UNLOCK(devvp);
    return error;
}

// Takes over the caller's reference: the mount keeps it on success, and on failure it is gone,
// through vrele() when the open failed or through close_device() later. ffs_mount() must not
// release it again.
int ffs_mount_device(mount *mp, vnode *devvp)
{
    const bool read_only = mp->mnt_flag & MNT_RDONLY;
    vn_lock(devvp, LK_EXCLUSIVE | LK_RETRY);
    int error = VOP_OPEN(devvp, read_only ? int{FREAD} : FREAD | FWRITE, FSCRED);
    VOP_UNLOCK(devvp);
    if (error) {
        vrele(devvp);
        return error;
    }
    if ((error = ffs_mountfs(devvp, mp)))
        close_device(devvp, read_only);
    return error;
}

int ffs_become_read_only(mount *mp)
{
    ufsmount *ump = VFSTOUFS(mp);
    // As in ffs_unmount(), the journal may be gone by the time an error shows.
    const bool forced = mp->mnt_flag & MNT_FORCE, has_journal = mp->mnt_wapbl;
    ffs_discard_finish(ump); /* which changes the groups */
    /* Of what stays in memory, vflush() writes regular files only, and nobody can do it later. */
    int error = ffs_sync(mp, MNT_WAIT, FSCRED);
    if (error == 0 || forced)
        error = ffs_flushfiles(mp, WRITECLOSE | (forced ? int{FORCECLOSE} : 0));
    if (error == 0)
        error = ffs_end_changes(mp, forced);
    if (error) {
        // The volume is still writable then, and needs its journal and its discards back.
        go_on_changing(mp, has_journal);
        return error;
    }
    fs *fs = ump->um_fs;
    // Not before everything has been written: until `fs_ronly` is set, other code takes the volume
    // for writable.
    fs->fs_fmod = 0;
    fs->fs_ronly = 1;
    /* Forced, something is left in the log, such as which files have no name. */
    if (fs->fs_flags & FS_DOWAPBL && ffs_wapbl_replay_start(mp, fs, ump->um_devvp) == 0 &&
        fs->fs_clean & FS_WASCLEAN)
        fs->fs_clean = FS_ISCLEAN;
    return 0;
}

/* Somebody, a check most likely, has changed a volume that is mounted for reading. */
static int ffs_reload(mount *mp)
{
    ufsmount *ump = VFSTOUFS(mp);
    fs *fs = ump->um_fs;
    if (!(mp->mnt_flag & MNT_RDONLY))
        return EINVAL;
    vn_lock(ump->um_devvp, LK_EXCLUSIVE | LK_RETRY);
    // Without V_SAVE, so nothing is written: what the cache has is older than the disk, and would
    // destroy what the check has repaired.
    int error = vinvalbuf(ump->um_devvp, 0, curlwp->l_cred, curlwp, false, 0);
    VOP_UNLOCK(ump->um_devvp);
    if (error)
        return error;

    buf *bp;
    if ((error = bread(ump->um_devvp, ffs_btodb(fs->fs_sblockloc), SBLOCKSIZE, 0, &bp)))
        return error;
    bool ea = false;
    ::fs *fresh = superblock_in(bp, int(fs->fs_sblockloc), &ea);
    brelse(bp, BC_INVAL | BC_NOCACHE);
    if (!fresh)
        return EIO;
    // The memory for the summary was measured by these numbers and goes on being used. When one of
    // them differs, the arrays would not fit, and the old superblock stays with EINVAL.
    const bool same = ea == ump->um_ea && fresh->fs_magic == fs->fs_magic &&
                      fresh->fs_sbsize == fs->fs_sbsize && fresh->fs_cssize == fs->fs_cssize &&
                      fresh->fs_ncg == fs->fs_ncg &&
                      fresh->fs_contigsumsize == fs->fs_contigsumsize;
    if (same) {
        mutex_guard guard(ump->um_lock);
        // These pointers exist only in memory. They move to the new superblock first, because the
        // copy below overwrites the old one.
        fresh->fs_csp = fs->fs_csp;
        fresh->fs_maxcluster = fs->fs_maxcluster;
        fresh->fs_contigdirs = fs->fs_contigdirs;
        fresh->fs_active = fs->fs_active;
        fresh->fs_ronly = fs->fs_ronly;
        fresh->fs_fmod = 0;
        const std::int64_t location = fs->fs_sblockloc;
        // Copied into the same memory and not exchanged for it: whoever holds a pointer to the
        // superblock, as `fs` here, can go on using it. The sizes were found equal above.
        memcpy(fs, fresh, fs->fs_sbsize);
        ffs_oldfscompat_read(fs, ump, location);
        derive_from_superblock(ump);
    }
    kmem_free(fresh, fresh->fs_sbsize);
    if (!same)
        return EINVAL;
    // The copy has brought the totals of the disk, and the summary is still the old one; reading
    // it again replaces both.
    if ((error = check_flags(mp, fs)) || (error = read_summary(ump)))
        return error;
    ffs_snapshot_unmount(mp);

    vnode_walk walk(mp);
    while (vnode *vp = walk.next()) {
        // A vnode that nobody uses is simply dropped, and will be loaded anew when it is needed.
        if (vrecycle(vp))
            continue;
        bool is_gone = false;
        if (vn_lock(vp, LK_EXCLUSIVE) == 0) {
            // After the first error nothing more is loaded, but the walk goes on to its end,
            // because each vnode it hands out still has to be released.
            if (error == 0)
                error = vinvalbuf(vp, 0, curlwp->l_cred, curlwp, false, 0);
            if (error == 0)
                error = ffs_reload_inode(VTOI(vp), &is_gone);
            VOP_UNLOCK(vp);
        }
        // Names may have been moved or removed on the disk as well.
        cache_purge(vp);
        if (is_gone)
            vgone(vp);
        else
            vrele(vp);
    }
    ffs_snapshot_mount(mp);
    return error;
}

/* The disk may still say that the volume is clean, so nothing on it may change. */
static void stay_read_only(ufsmount *ump)
{
    // Takes back begin_writing() when a later step of becoming writable has failed. This happens
    // only in memory: FS_WASCLEAN becomes FS_ISCLEAN again, and with `fs_fmod` at zero nobody
    // writes the superblock.
    fs *fs = ump->um_fs;
    ffs_discard_finish(ump);
    if (fs->fs_clean & FS_WASCLEAN)
        fs->fs_clean = FS_ISCLEAN;
    fs->fs_fmod = 0;
    fs->fs_ronly = 1;
}

int ffs_become_writable(mount *mp)
{
    ufsmount *ump = VFSTOUFS(mp);
    fs *fs = ump->um_fs;
    if (fs->fs_flags & FS_DOQUOTA2) {
        printf("%s: options QUOTA2 not enabled%s\n", mp->mnt_stat.f_mntonname,
               mp->mnt_flag & MNT_FORCE ? "" : ", not mounting");
        return EINVAL;
    }
    // The volume has a log, but none was loaded when it was mounted for reading. Writing now would
    // ignore changes that are still in it.
    if (fs->fs_flags & FS_DOWAPBL && !mp->mnt_wapbl_replay) {
        printf("%s: log corrupted; replay cancelled\n", mp->mnt_stat.f_mntonname);
        return EFTYPE;
    }
    if (int error = check_end(ump))
        return error;
    /*
     * The vnode is open, and nobody can open it twice; but the driver, if there is one, has to
     * agree to writing.
     */
    if (bdevsw_lookup(ump->um_dev))
        if (int error = bdev_open(ump->um_dev, FREAD | FWRITE, S_IFBLK, curlwp))
            return error;
    // What readers got from the log in memory goes home before the first new change.
    if (mp->mnt_wapbl_replay)
        if (int error = ffs_wapbl_replay_write(mp, ump->um_devvp))
            return error;
    begin_writing(fs);
    // From begin_writing() on, an error has to be undone; the returns above have left the
    // superblock as it was.
    if (int error = ffs_begin_changes(mp)) {
        stay_read_only(ump);
        return error;
    }
    begin_discarding(ump);
    return 0;
}

static int update_mount(mount *mp) REQUIRES(mp->mnt_updating)
{
    ufsmount *ump = VFSTOUFS(mp);
    if (int error = check_acls(mp, ump))
        return error;
    if (mp->mnt_flag & MNT_RELOAD)
        if (int error = ffs_reload(mp))
            return error;
    /* After all that can be refused: a mount that says it is writable has to be. */
    if (!ump->um_fs->fs_ronly && mp->mnt_iflag & IMNT_WANTRDONLY)
        if (int error = ffs_become_read_only(mp))
            return error;
    // Also the way out after ffs_become_read_only(), which has just set `fs_ronly`: with nothing
    // else wanted the update is done.
    if (ump->um_fs->fs_ronly)
        return mp->mnt_iflag & IMNT_WANTRDWR ? ffs_become_writable(mp) : 0;
    const bool has_journal = mp->mnt_wapbl, wants_journal = mp->mnt_flag & MNT_LOG;
    int error = 0;
    // Only for a volume that was writable and stays so. With a journal but no MNT_LOG it is left;
    // with MNT_LOG but no journal, one is started.
    if (has_journal != wants_journal)
        error = has_journal ? ffs_leave_log(mp) : ffs_wapbl_start(mp);
    begin_discarding(ump);
    return error;
}

/* What the superblock says from now on, and what the user should know. */
static int finish_mount(mount *mp) REQUIRES(mp->mnt_updating)
{
    ufsmount *ump = VFSTOUFS(mp);
    fs *fs = ump->um_fs;
    const char *device = mp->mnt_stat.f_mntfromname;
    choose_lookups(mp);
    name_mount_point(ump); /* an update may find it renamed */
    fs->fs_flags &= ~FS_DOSOFTDEP;
    // A volume that is written carries FS_WASCLEAN, since begin_writing() has moved the mark, and
    // one that is only read carries FS_ISCLEAN. Without the mark that fits, the user is told to
    // check it.
    if (!(fs->fs_clean & (fs->fs_ronly ? FS_ISCLEAN : FS_WASCLEAN)))
        printf("%s: file system not clean (fs_clean=%#x); please fsck(8)\n", device,
               unsigned{fs->fs_clean});
    if (mp->mnt_flag & MNT_SOFTDEP) {
        printf("%s: `-o softdep' is no longer supported, consider `-o log'\n", device);
        mp->mnt_flag &= ~MNT_SOFTDEP;
    }
    // Nothing in the superblock has changed, as after a mount for reading, so no transaction is
    // begun.
    if (!fs->fs_fmod)
        return 0;
    journal_transaction transaction(mp);
    if (transaction.error())
        return transaction.error();
    if (fs->fs_clean & FS_WASCLEAN)
        fs->fs_time = time_second;
    // Cleared before the write and set again if that fails, so that the change is not taken for
    // written.
    fs->fs_fmod = 0;
    int error = ffs_cgupdate(ump, MNT_WAIT);
    // The disk may keep the superblock in its own cache. The mount counts as finished only when
    // that is flushed, too.
    if (error == 0)
        error = wapbl_cache_sync(ump->um_devvp);
    if (error)
        fs->fs_fmod = 1;
    return error;
}

static int name_device(mount *mp, user_ptr<const char> path, const ufs_mount_args *args)
{
    // Both names are still in the user's memory, and set_statvfs_info() has to be told so for
    // each.
    return set_statvfs_info(path.pointer(), UIO_USERSPACE, args->fspec.pointer(), UIO_USERSPACE,
                            mp->mnt_op->vfs_name, mp, curlwp);
}

/* The device has to be the one that is mounted, so that nobody needs its name any more. */
static int ffs_read_update(mount *mp, user_ptr<const char> path, void *data, std::size_t length)
{
    auto *args = static_cast<ufs_mount_args *>(data);
    // An update need not name a device; then there is nothing to compare.
    if (!args || length < sizeof(*args) || !args->fspec)
        return 0;
    vnode *devvp;
    if (int error = find_device(args, &devvp))
        return error;
    const dev_t dev = spec_node_dev(devvp);
    // Only the number is needed from here on.
    vrele(devvp);
    // Keeps the mount from going away while its volume is looked at.
    if (int error = vfs_busy(mp))
        return error;
    const bool same = VFSTOUFS(mp)->um_dev == dev;
    vfs_unbusy(mp);
    if (!same)
        return EINVAL;
    const int error = name_device(mp, path, args);
    args->fspec = nullptr;
    return error;
}

static int ffs_mount(mount *mp, user_ptr<const char> path, void *data, std::size_t *length)
    REQUIRES(mp->mnt_updating)
{
    auto *args = static_cast<ufs_mount_args *>(data);
    if (!args || *length < sizeof(*args))
        return EINVAL;
    // There is no volume behind this mount to change or to ask about.
    if (mp->mnt_flag & (MNT_UPDATE | MNT_GETARGS) && !VFSTOUFS(mp))
        return EIO;
    if (mp->mnt_flag & MNT_GETARGS) {
        args->fspec = nullptr;
        *length = sizeof(*args);
        return 0;
    }
    // Whether the volume will be writable afterwards: one mounted for reading has to want writing,
    // and any other must not want reading only. Where nothing will change, a journal makes no
    // sense, and MNT_LOG is dropped.
    const bool changes = mp->mnt_flag & MNT_RDONLY ? mp->mnt_iflag & IMNT_WANTRDWR
                                                   : !(mp->mnt_iflag & IMNT_WANTRDONLY);
    if (!changes)
        mp->mnt_flag &= ~MNT_LOG;
    const bool update = mp->mnt_flag & MNT_UPDATE;
    if (!update && !args->fspec)
        return EINVAL;
    vnode *devvp;
    // Takes a reference of its own, so that both ways lead on with one to give back.
    if (update)
        vref(devvp = VFSTOUFS(mp)->um_devvp);
    else if (int error = find_device(args, &devvp))
        return error;
    int error = may_use(mp, devvp);
    // In an update the device is in use by this very mount, so the question would always be
    // answered with EBUSY.
    if (error == 0 && !update) /* two volumes on the same blocks would destroy each other */
        error = rawdev_mounted(devvp) == EBUSY ? EBUSY : name_device(mp, path, args);
    if (error) {
        vrele(devvp);
        return error;
    }
    if (update) {
        // Asked before update_mount(), which may change it.
        const bool was_read_only = VFSTOUFS(mp)->um_fs->fs_ronly;
        vrele(devvp);
        if ((error = update_mount(mp)))
            return error;
        // Only a volume that has just become writable goes back to reading. One that was writable
        // before stays so, and the caller merely gets the error.
        if ((error = finish_mount(mp)) && was_read_only) {
            ffs_wapbl_stop(mp, true);
            stay_read_only(VFSTOUFS(mp));
        }
        return error;
    }
    // The reference belongs to the mount now, or is gone already.
    if ((error = ffs_mount_device(mp, devvp)))
        return error;
    // The mount itself had succeeded, so it is taken apart step by step: journal, discards, files
    // in memory, and the volume with its device last, since the others still need it.
    if ((error = finish_mount(mp))) {
        ffs_wapbl_stop(mp, true);
        ffs_discard_finish(VFSTOUFS(mp));
        forget_files(mp);
        let_go_of_volume(mp);
    }
    return error;
}

static int ffs_mountroot() HAS_IT_ALONE
{
    if (device_class(root_device) != DV_DISK)
        return ENODEV;
    mount *mp;
    if (int error = vfs_rootmountalloc("ffs", "root_device", &mp)) {
        vrele(rootvp);
        return error;
    }
    /* It must come up, whatever state it is in; a check follows. */
    mp->mnt_flag |= MNT_FORCE;
    const int error = ffs_mountfs(rootvp, mp);
    // The force was for the mount alone. Left in place, it would also force a later change to
    // read-only.
    mp->mnt_flag &= ~MNT_FORCE;
    if (error) {
        vfs_unbusy(mp);
        vfs_rele(mp);
        return error;
    }
    // Only a mount that is complete gets into the list, where others can find it.
    mountlist_append(mp);
    ffs_statvfs(mp, &mp->mnt_stat);
    vfs_unbusy(mp);
    // The superblock's time is the last that this volume knows of, for a machine whose own clock
    // cannot be believed.
    setrootfstime(VFSTOUFS(mp)->um_fs->fs_time);
    return 0;
}

// The entries through which the kernel reaches a volume of this kind. There is nothing left to
// start after a mount, so `vfs_start` just succeeds; quotas and `vfs_snapshot` are refused with
// EOPNOTSUPP.
constinit vfsops ffs_vfsops = {
    .vfs_name = "ffs",
    .vfs_min_mount_data = sizeof(ufs_mount_args),
    .vfs_mount = ffs_mount,
    .vfs_start = [](mount *, int) { return 0; },
    .vfs_unmount = ffs_unmount,
    .vfs_root = ufs_root,
    .vfs_quotactl = [](mount *, quotactl_args *) -> int { return EOPNOTSUPP; },
    .vfs_statvfs = ffs_statvfs,
    .vfs_sync = ffs_sync,
    .vfs_vget = ufs_vget,
    .vfs_loadvnode = ffs_loadvnode,
    .vfs_newvnode = ffs_newvnode,
    .vfs_fhtovp = ffs_fhtovp,
    .vfs_vptofh = ffs_vptofh,
    .vfs_init = ufs_init,
    .vfs_done = ufs_done,
    .vfs_mountroot = ffs_mountroot,
    .vfs_snapshot = [](mount *, vnode *, timespec *) -> int { return EOPNOTSUPP; },
    .vfs_extattrctl = vfs_stdextattrctl,
    .vfs_suspendctl = genfs_suspendctl,
    .vfs_renamelock_enter = genfs_renamelock_enter,
    .vfs_renamelock_exit = genfs_renamelock_exit,
    .vfs_fsync = ffs_vfs_fsync,
    .vfs_opv_descs = ffs_vnodeopv_descs,
    .vfs_read_update = ffs_read_update,
    .vfs_settle = ffs_settle,
};
