/*
 * How a volume uses its journal.
 *
 * The superblock says where the log is, and whether there may be something in it. It says so on the
 * disk before anything changes by way of the journal, and until all is where it belongs.
 */
#include "vfs/journal/journal.h"
#include "abi/errno.h"
#include "dev/disk/disk_vnode.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/journal_file.h"
#include "ufs/ffs/mount.h"
#include "ufs/ffs/snapshot.h"
#include "vfs/journal/io.h"
#include "vfs/journal/wapbl.h"
#include "vfs/mount/walk.h"
#include <initializer_list>
#include <utility>

/* --- What a commit adds. --- */

static int ffs_wapbl_sync_metadata(mount *mp, const wapbl_dealloc *released)
{
    ufsmount *ump = VFSTOUFS(mp);
    fs *fs = ump->um_fs;
    if (int error = ffs_write_fresh(ump))
        return error;
    for (; released; released = released->wd_link.next)
        ffs_free_released(mp, released->wd_blkno, released->wd_len);
    if (!fs->fs_fmod)
        return 0;
    fs->fs_fmod = 0;
    fs->fs_time = time_second;
    ffs_cgupdate(ump, MNT_NOWAIT);
    return 0;
}

/* --- Where it is. --- */

static std::uint64_t size_of_volume(const fs *fs)
{
    return std::uint64_t(fs->fs_size) << fs->fs_fshift;
}

/* The oldest volumes have other things where the superblock tells of it. */
static bool can_have_log(const fs *fs)
{
    return fs->fs_magic != FS_UFS1_MAGIC || fs->fs_old_flags & FS_FLAGS_UPDATED;
}

int ffs_find_log(const mount *mp, const fs *fs, vnode *devvp, journal_place *place)
{
    if (!can_have_log(fs))
        return EINVAL;
    if (fs->fs_journal_version != UFS_WAPBL_VERSION)
        return EFTYPE;
    const bool behind = fs->fs_journal_location == UFS_WAPBL_JOURNALLOC_END_PARTITION;
    if (!behind && fs->fs_journal_location != UFS_WAPBL_JOURNALLOC_IN_FILESYSTEM) {
        printf("%s: %s: unknown journal type %d\n", "wapbl_log_position", mp->mnt_stat.f_mntonname,
               int{fs->fs_journal_location});
        return EINVAL;
    }
    std::uint64_t sectors;
    unsigned sector_size;
    if (int error = getdisksize(devvp, &sectors, &sector_size))
        return error;
    const std::uint64_t volume = size_of_volume(fs);
    const std::uint64_t begin = behind ? volume : 0, end = behind ? sectors * sector_size : volume;
    const std::uint64_t first = fs->fs_journallocs[0], count = fs->fs_journallocs[1],
                        size = fs->fs_journallocs[2];
    *place = {devvp, daddr_t(first), std::size_t(count), std::size_t(size), ffs_btodb(volume)};
    /* Whatever is read of the volume must be whole units of the log. */
    const bool is_there = count >> 32 == 0 &&
                          size <= std::uint64_t(min(int{fs->fs_fsize}, SBLOCKSIZE)) &&
                          journal_place_is_sound(place) && first <= end / size &&
                          first * size >= begin && count <= end / size - first;
    return is_there ? 0 : EFTYPE;
}

/* Others wait for a commit, so that none has too much to free. */
static bool must_free_released(mount *mp)
{
    constexpr int most = (128 << 20) / DEV_BSIZE;
    const ufsmount *ump = VFSTOUFS(mp);
    return ump->um_fs->fs_pendingblocks > most || ffs_is_short_of_space(ump);
}

/*
 * A transaction changes a few inodes, entries and indirect blocks. The groups' headers are shared
 * by all transactions, so that small volumes count them once; on others, releasing so many blocks
 * as one may release changes as many of them. That number is chosen so that there is `room`, if
 * possible for two at a time.
 */
static wapbl_user describe_use(ufsmount *ump, std::size_t room)
{
    constexpr std::size_t few_groups = 512 * 1024;
    constexpr std::size_t least = 8; /* data blocks among them, below all levels of indirect ones */
    const fs *fs = ump->um_fs;
    const std::uint64_t groups = std::uint64_t(fs->fs_ncg) * fs->fs_cgsize;
    wapbl_user user = {
        .flush = ffs_wapbl_sync_metadata,
        .is_short = must_free_released,
        .each = std::size_t(12 * fs->fs_bsize),
        .shared = std::size_t(fs->fs_sbsize + ffs_fragroundup(fs, fs->fs_cssize)),
    };
    std::size_t most = 1024;
    if (ffs_has_snapshots(ump)) {
        /* What is given up may be a snapshot's then, and its pointers change. */
        most = 16;
        const std::int64_t indirect = ffs_blocks_shown(fs) / fs->fs_nindir + 1;
        user.each += std::size_t(min(indirect, std::int64_t{16})) * fs->fs_bsize;
    }
    const std::size_t fixed = user.each + user.shared;
    if (groups <= min(room - min(room, fixed), few_groups)) {
        user.shared += std::size_t(groups);
    } else {
        const std::size_t left = room / 2 - min(room / 2, fixed);
        most = clamp(left / fs->fs_cgsize, least, min(most, std::size_t{64}));
        user.each += most * fs->fs_cgsize;
    }
    ump->um_most_released = int(most);
    return user;
}

/* Enough for the volume's transactions. */
static std::uint64_t least_size(const wapbl_user &user)
{
    return 5 * std::uint64_t{user.each + user.shared};
}

/* A thousandth of the volume. */
static std::uint64_t wanted_size(const fs *fs, const wapbl_user &user)
{
    const std::uint64_t least = max(std::uint64_t{1} << 20, least_size(user));
    return clamp(size_of_volume(fs) / 1024, least, max(least, std::uint64_t{64} << 20));
}

/* The superblock may ask for a size. Otherwise a quarter of the usual one will do, too. */
static int make_log_inside(ufsmount *ump, const wapbl_user &user, log_file *file)
{
    const fs *fs = ump->um_fs;
    const std::uint64_t asked_for = fs->fs_journallocs[1];
    const std::uint64_t least = min(least_size(user), least_size(describe_use(ump, 0)));
    if (fs->fs_journal_flags & UFS_WAPBL_FLAGS_CREATE_LOG &&
        fs->fs_journal_location == UFS_WAPBL_JOURNALLOC_IN_FILESYSTEM && asked_for >= least &&
        asked_for < size_of_volume(fs))
        return wapbl_create_infs_log(ump->um_mountp, asked_for, asked_for, file);
    const std::uint64_t wanted = wanted_size(fs, user);
    return wapbl_create_infs_log(ump->um_mountp, wanted, max(wanted / 4, least), file);
}

/* Behind the file system if there is room in its partition, or else in a file without a name. */
static int choose_log(ufsmount *ump)
{
    const wapbl_user user = describe_use(ump, wapbl_most_changes(nullptr));
    constexpr std::uint64_t most = 64 << 20;
    fs *fs = ump->um_fs;
    std::uint64_t sectors, first, count;
    unsigned size;
    if (int error = getdisksize(ump->um_devvp, &sectors, &size))
        return error;
    const std::uint64_t wanted = wanted_size(fs, user), volume = size_of_volume(fs);
    first = (volume + size - 1) / size;
    const bool behind = first + wanted / size <= sectors;
    log_file file = {};
    if (behind) {
        count = min(sectors - first, max(most, wanted) / size);
    } else {
        if (int error = make_log_inside(ump, user, &file))
            return error;
        first = file.first / size;
        count = file.size / size;
    }
    fs->fs_journallocs[0] = first;
    fs->fs_journallocs[1] = count;
    fs->fs_journallocs[2] = size;
    fs->fs_journallocs[3] = file.inode;
    fs->fs_journal_version = UFS_WAPBL_VERSION;
    fs->fs_journal_location =
        behind ? UFS_WAPBL_JOURNALLOC_END_PARTITION : UFS_WAPBL_JOURNALLOC_IN_FILESYSTEM;
    fs->fs_journal_flags = 0;
    int error = ffs_sbupdate(ump, MNT_WAIT);
    if (error == 0)
        error = wapbl_cache_sync(ump->um_devvp);
    if (error)
        wapbl_remove_log(ump->um_mountp);
    return error;
}

/* --- How it begins and ends. --- */

/*
 * Half a superblock may get written. So the disk says no more than before but that there is a
 * journal; that the volume is in use follows, by way of that.
 */
static int announce_journal(ufsmount *ump)
{
    fs *fs = ump->um_fs;
    if (fs->fs_flags & FS_DOWAPBL)
        return 0;
    const std::uint8_t clean = fs->fs_clean;
    fs->fs_clean = clean & FS_WASCLEAN ? std::uint8_t{FS_ISCLEAN} : clean;
    fs->fs_flags |= FS_DOWAPBL;
    int error = ffs_sbupdate(ump, MNT_WAIT);
    if (error == 0)
        error = wapbl_cache_sync(ump->um_devvp);
    fs->fs_clean = clean;
    if (error) {
        fs->fs_flags &= ~FS_DOWAPBL;
        fs->fs_fmod = 1; /* the disk may say so all the same, and that the volume is clean */
    }
    return error;
}

static int start_log(mount *mp, wapbl **journal)
{
    ufsmount *ump = VFSTOUFS(mp);
    journal_place place;
    int error = ffs_find_log(mp, ump->um_fs, ump->um_devvp, &place);
    if (error == EFTYPE && !mp->mnt_wapbl_replay) {
        error = choose_log(ump);
        if (error == 0)
            error = ffs_find_log(mp, ump->um_fs, ump->um_devvp, &place);
    }
    if (error)
        return error;
    const wapbl_user user = describe_use(ump, wapbl_most_changes(&place));
    return wapbl_start(journal, mp, &place, mp->mnt_wapbl_replay, &user);
}

/* A log may be older than what the volume needs now, or the work of others. */
static bool log_is_too_short(mount *mp)
{
    ufsmount *ump = VFSTOUFS(mp);
    journal_place place;
    if (ffs_find_log(mp, ump->um_fs, ump->um_devvp, &place))
        return false;
    const std::size_t room = wapbl_most_changes(&place);
    const wapbl_user user = describe_use(ump, room);
    return user.each + user.shared > room && room < wapbl_most_changes(nullptr);
}

/*
 * What the log had is at home. The superblock gives the log up before anything else changes, such
 * as files without a name that go now: replayed once more, the log would bring back half of them.
 * If the disk refuses that, and the volume is used all the same, the next sync says it again.
 */
static int give_up_log(ufsmount *ump)
{
    fs *fs = ump->um_fs;
    int error = 0;
    /* Half a superblock may get written: first it says that the volume is not clean, then this. */
    for (const int log : {int{FS_DOWAPBL}, 0}) {
        fs->fs_flags = (fs->fs_flags & ~FS_DOWAPBL) | log;
        if (error == 0)
            error = wapbl_cache_sync(ump->um_devvp);
        if (error == 0)
            error = ffs_sbupdate(ump, MNT_WAIT);
    }
    if (error == 0)
        error = wapbl_cache_sync(ump->um_devvp);
    if (error)
        fs->fs_fmod = 1;
    return error;
}

/* If that fails, nothing changes, and what is in the log still holds. */
static int give_up_replayed_log(ufsmount *ump)
{
    const int error = give_up_log(ump);
    if (error)
        ump->um_fs->fs_flags |= FS_DOWAPBL;
    return error;
}

int ffs_wapbl_start(mount *mp)
{
    ufsmount *ump = VFSTOUFS(mp);
    fs *fs = ump->um_fs;
    if (!can_have_log(fs)) {
        printf("%s: %s: fs superblock in old format, not journaling\n", "ffs_wapbl_start",
               mp->mnt_stat.f_mntonname);
        mp->mnt_flag &= ~MNT_LOG;
        return EINVAL;
    }
    ffs_discard_finish(ump); /* its worker may be in the middle of a change without a journal */
    if (fs->fs_journal_flags & UFS_WAPBL_FLAGS_CLEAR_LOG ||
        (!mp->mnt_wapbl_replay && log_is_too_short(mp))) {
        if (fs->fs_flags & FS_DOWAPBL) {
            /* The next one may lie at the same place, where this one still is. */
            if (int error = give_up_replayed_log(ump))
                return error;
            ffs_wapbl_replay_finish(mp);
            /* The files that went have changed the groups' summary, which the sync below omits. */
            if (int error = ffs_sync(mp, MNT_WAIT, FSCRED))
                return error;
        }
        wapbl_remove_log(mp);
    }
    /* What has changed without the journal must not be left for it to write. */
    const std::uint8_t changed = std::exchange(fs->fs_fmod, 0);
    int error = ffs_sync(mp, MNT_WAIT, FSCRED);
    fs->fs_fmod |= changed;
    wapbl *journal = nullptr;
    if (error == 0)
        error = start_log(mp, &journal);
    if (error == 0)
        error = announce_journal(ump);
    if (error) {
        if (journal)
            wapbl_stop(journal, true);
        return error;
    }
    mp->mnt_wapbl_op = &wapbl_journal_ops;
    mp->mnt_wapbl = journal;
    if (mp->mnt_flag & MNT_DISCARD) {
        mp->mnt_flag &= ~MNT_DISCARD;
        printf("%s: %s: disabling discard to preserve log consistency\n", "ffs_wapbl_start",
               mp->mnt_stat.f_mntonname);
    }
    vnode_walk walk(mp);
    while (vnode *vp = walk.next()) {
        if (vp->v_data) {
            VTOI(vp)->i_state &= ~IN_UNNAMED; /* an earlier journal knew that */
            ffs_list_unnamed(VTOI(vp));
        }
        vrele(vp);
    }
    return 0;
}

int ffs_wapbl_stop(mount *mp, bool force)
{
    if (!mp->mnt_wapbl)
        return 0;
    if (int error = wapbl_stop(mp->mnt_wapbl, force))
        return error;
    mp->mnt_wapbl = nullptr;
    return 0;
}

int ffs_begin_changes(mount *mp)
{
    ufsmount *ump = VFSTOUFS(mp);
    const fs *fs = ump->um_fs;
    int error = 0;
    if (mp->mnt_flag & MNT_LOG)
        error = ffs_wapbl_start(mp);
    else if (mp->mnt_wapbl_replay)
        error = give_up_replayed_log(ump);
    else
        ump->um_fs->fs_flags &= ~FS_DOWAPBL; /* it could not be read */
    if (error)
        return error;
    ffs_wapbl_replay_finish(mp);
    if (!mp->mnt_wapbl && can_have_log(fs) && fs->fs_journal_flags & UFS_WAPBL_FLAGS_CLEAR_LOG)
        wapbl_remove_log(mp);
    return 0;
}

int ffs_leave_log(mount *mp)
{
    const int error = ffs_wapbl_stop(mp, false);
    return error ? error : give_up_log(VFSTOUFS(mp));
}

int ffs_end_changes(mount *mp, bool forced)
{
    ufsmount *ump = VFSTOUFS(mp);
    fs *fs = ump->um_fs;
    if (int error = ffs_wapbl_stop(mp, false)) {
        if (!forced)
            return error;
        ffs_wapbl_stop(mp, true); /* the next mount goes on with what is in the log */
        return 0;
    }
    const std::uint8_t clean = fs->fs_clean;
    const int error = ffs_write_clean(ump);
    if (error == 0 || forced)
        return 0;
    /* The volume is used on, now like one that never had a log, and the next sync says so. */
    fs->fs_clean = clean;
    fs->fs_flags &= ~FS_DOWAPBL;
    fs->fs_fmod = 1;
    return error;
}
