#include "ufs/ffs/journal_file.h"
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "lib/libkern/minmax.h"
#include "ufs/ffs/group.h"
#include "ufs/ffs/mount.h"
#include "ufs/ffs/snapshot.h"
#include "vfs/file/pages.h"
#include "vfs/journal/io.h"
#include "vfs/vnode/vattr.h"
#include "vfs/vnode/vnode_lock.h"

/* Free blocks that lie together; in fragments of the volume, but for the length. */
struct free_run {
    std::int64_t address;
    std::int64_t blocks;
};

/* The indirect blocks of a file with so many others. */
static std::int64_t indirect_blocks(const fs *fs, std::int64_t blocks)
{
    const std::int64_t pointers = fs->fs_nindir;
    const std::int64_t single = blocks - UFS_NDADDR, more = single - pointers;
    return single <= 0 ? 0 : more <= 0 ? 1 : 2 + (more + pointers - 1) / pointers;
}

static free_run longest_run(ufsmount *ump, std::uint32_t index, std::int64_t enough)
{
    const fs *fs = ump->um_fs;
    free_run best = {};
    cylinder_group group(ump, index);
    if (group.error())
        return best;
    std::int64_t run = 0;
    for (std::int32_t at = 0; at + fs->fs_frag <= fs->fs_fpg && best.blocks < enough;
         at += fs->fs_frag) {
        run = group.all_are(at, fs->fs_frag, true) ? run + 1 : 0;
        if (run > best.blocks)
            best = {ffs_cgbase(fs, index) + at + fs->fs_frag - ffs_blkstofrags(fs, run), run};
    }
    return best;
}

/*
 * In the middle, or as near as there is one: it is written to whatever else is. A large volume has
 * thousands of groups, and often none with `enough`. So after a while the least will do, and only
 * those groups are read that may have it.
 */
static free_run wapbl_find_log_start(ufsmount *ump, std::int64_t enough, std::int64_t least)
{
    constexpr std::int64_t a_while = 100;
    const fs *fs = ump->um_fs;
    const std::int64_t groups = fs->fs_ncg;
    free_run best = {};
    for (std::int64_t i = 0; i < groups && best.blocks < (i < a_while ? enough : least); i++) {
        const std::int64_t group = groups / 2 + (i % 2 ? -(i + 1) / 2 : i / 2);
        if (group < 0 || group >= groups || (i >= a_while && fs->fs_csp[group].cs_nbfree < least))
            continue;
        const free_run run = longest_run(ump, std::uint32_t(group), enough);
        if (run.blocks > best.blocks)
            best = run;
    }
    return best;
}

static std::int64_t blocks_for(const fs *fs, std::uint64_t size)
{
    return std::int64_t((size + fs->fs_bsize - 1) >> fs->fs_bshift);
}

/* All of the file, in one piece behind its indirect blocks; in fragments, but for the length. */
struct log_room {
    std::int64_t indirect, data;
    std::int64_t blocks;
};

static int find_room(ufsmount *ump, std::uint64_t wanted, std::uint64_t least, log_room *room)
{
    const fs *fs = ump->um_fs;
    const std::int64_t most = blocks_for(fs, wanted), indirect = indirect_blocks(fs, most);
    free_run run = wapbl_find_log_start(ump, most + indirect, blocks_for(fs, least) + indirect);
    if (ffs_has_snapshots(ump)) /* whose copies need the reserve */
        run.blocks =
            clamp(ffs_fragstoblks(fs, ffs_free_for_users(ump)), std::int64_t{0}, run.blocks);
    *room = {run.address, run.address + ffs_blkstofrags(fs, indirect),
             min(most, run.blocks - indirect)};
    if (room->blocks >= blocks_for(fs, least))
        return 0;
    printf("%s: %s: log not allocated, largest extent is %lldMB\n", "wapbl_allocate_log_file",
           fs->fs_fsmnt, run.blocks << fs->fs_bshift >> 20);
    return ENOSPC;
}

static int wapbl_allocate_log_file(vnode *vp, const log_room &room)
{
    inode *ip = VTOI(vp);
    const fs *fs = ip->fs();
    ip->i_first_indir_blk = room.indirect;
    ip->i_first_data_blk = room.data;
    const off_t end = ffs_lblktosize(fs, room.blocks);
    uvm_vnp_setwritesize(vp, end);
    const int error = ffs_genfsops.gop_alloc(vp, 0, end, BA_CONTIG, FSCRED);
    uvm_vnp_setwritesize(vp, off_t(ip->i_din.size)); /* after an error, not all of it */
    uvm_vnp_setsize(vp, off_t(ip->i_din.size));
    if (error)
        printf("%s: %s: GOP_ALLOC error %d\n", "wapbl_allocate_log_file", fs->fs_fsmnt, error);
    return error;
}

static int make_log_file(mount *mp, vnode **vpp)
{
    vnode *root;
    if (int error = ufs_root(mp, LK_EXCLUSIVE, &root))
        return error;
    vattr va;
    vattr_null(&va);
    va.va_type = VREG;
    va.va_mode = 0;
    int error = vcache_new(mp, root, &va, FSCRED, nullptr, vpp);
    vput(root);
    if (error == 0 && (error = vn_lock(*vpp, LK_EXCLUSIVE)))
        vrele(*vpp);
    return error;
}

/* Uses up the reference. The volume says on the disk what is free then. */
static void remove_log_file(mount *mp, vnode *vp)
{
    {
        vnode_lock_guard guard(vp);
        VTOI(vp)->i_din.nlink = 0;
        VTOI(vp)->i_state |= IN_CHANGED;
    }
    vrele(vp);
    ffs_sync(mp, MNT_WAIT, FSCRED);
}

int wapbl_create_infs_log(mount *mp, std::uint64_t wanted, std::uint64_t least, log_file *file)
{
    /* First: a volume without room stays as it is on the disk, which may call it clean. */
    log_room room;
    if (int error = find_room(VFSTOUFS(mp), wanted, least, &room))
        return error;
    vnode *vp;
    if (int error = make_log_file(mp, &vp))
        return error;
    inode *ip = VTOI(vp);
    ip->i_din.flags = SF_LOG;
    ip->i_din.nlink = 1;
    ip->i_state |= IN_CHANGED;
    int error = ffs_update(vp, nullptr, nullptr, UPD_WAIT);
    if (error == 0)
        error = wapbl_allocate_log_file(vp, room);
    *file = {std::uint64_t(ip->i_first_data_blk) << ip->fs()->fs_fshift, ip->i_din.size,
             ip->i_number};
    VOP_UNLOCK(vp);
    if (error == 0)
        error = ffs_sync(mp, MNT_WAIT, FSCRED);
    if (error)
        remove_log_file(mp, vp);
    else
        vrele(vp);
    return error;
}

static void find_and_remove_log_file(mount *mp, ino_t number)
{
    const char *name = VFSTOUFS(mp)->um_fs->fs_fsmnt;
    vnode *vp;
    if (int error = ufs_vget(mp, number, LK_SHARED, &vp)) {
        printf("%s: %s: vget failed %d\n", "wapbl_remove_log", name, error);
        return;
    }
    const bool is_log = VTOI(vp)->i_din.flags & SF_LOG;
    VOP_UNLOCK(vp);
    if (is_log) {
        remove_log_file(mp, vp);
        return;
    }
    printf("%s: %s: try to clear non-log inode %lld\n", "wapbl_remove_log", name, number);
    vrele(vp);
}

void wapbl_remove_log(mount *mp)
{
    ufsmount *ump = VFSTOUFS(mp);
    fs *fs = ump->um_fs;
    const ino_t number = fs->fs_journal_location == UFS_WAPBL_JOURNALLOC_IN_FILESYSTEM
                             ? ino_t{fs->fs_journallocs[3]}
                             : 0;
    fs->fs_journal_version = 0;
    fs->fs_journal_location = UFS_WAPBL_JOURNALLOC_NONE;
    fs->fs_journal_flags = 0;
    for (disk_u64 &locator : fs->fs_journallocs)
        locator = 0;
    /* Others may have its space once the disk knows nothing of a log there. */
    int error = ffs_sbupdate(ump, MNT_WAIT);
    if (error == 0)
        error = wapbl_cache_sync(ump->um_devvp);
    if (error == 0 && number != 0)
        find_and_remove_log_file(mp, number);
}
