/*
 * The superblock and the summary, between the disk and memory.
 *
 * The first version of the format grew: its oldest volumes have the totals and sizes in narrower
 * fields elsewhere, and tables of the disk's rotation where newer ones have those. In memory all
 * are new; what was there is kept, and written back as it was.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/mount.h"
#include <bit>

// Checks a superblock from the disk, brings the oldest volumes into the form that memory uses, and
// writes superblock and summary back. `ffs_superblock_validate` looks at the old fields of an old
// volume itself, so it belongs before `ffs_oldfscompat_read`, which relies on sound sizes. That
// one first saves the bytes it will write over in `um_oldfscompat`; `convert_back` puts them into
// the buffer for the disk, never into the superblock in memory. `ffs_cgupdate` includes
// `ffs_sbupdate`, and `ffs_free_old_parts` ends the life of what was saved.
struct old_superblock_parts {
    std::uint8_t tables[512]; /* from fs_maxbsize to fs_magic */
    std::int32_t npsect, interleave, trackskew;
};

// `n & (n - 1)` takes away the lowest bit that is set: 4096 leaves 0, but 6 leaves 4. Zero would
// pass that, hence the first test.
static bool is_power_of_two(std::int32_t n)
{
    return n > 0 && (n & (n - 1)) == 0;
}

static bool has_sound_sizes(const fs *fs)
{
    const std::int32_t block = fs->fs_bsize, fragment = fs->fs_fsize;
    // The fragment is known to be at least 512 before anything is divided by it.
    if (!is_power_of_two(block) || block < MINBSIZE || block > MAXBSIZE ||
        !is_power_of_two(fragment) || fragment < 512 || fragment > block ||
        block / fragment > MAXFRAG)
        return false;
    const bool first = fs->fs_magic == FS_UFS1_MAGIC;
    // What follows from the two sizes must agree with them, as other code uses either. For 16384
    // and 2048 that is 8 fragments, shifts of 14, 11 and 3, and 4096 pointers of 4 bytes or 2048
    // of 8. The upper bound of `fs_sbsize` matters to `ffs_sbupdate`, which copies that many
    // bytes.
    return fs->fs_sbsize >= std::int32_t(sizeof(*fs)) && fs->fs_sbsize <= SBLOCKSIZE &&
           fs->fs_frag == block / fragment && fs->fs_bmask == -block && fs->fs_fmask == -fragment &&
           fs->fs_bshift == std::countr_zero(unsigned(block)) &&
           fs->fs_fshift == std::countr_zero(unsigned(fragment)) &&
           fs->fs_fragshift == std::countr_zero(unsigned(block / fragment)) &&
           fs->fs_inopb == block / int(first ? sizeof(ufs1_dinode) : sizeof(ufs2_dinode)) &&
           fs->fs_nindir == block / (first ? 4 : 8);
}

// Neither the magic nor the old flags are changed by `ffs_oldfscompat_read`, so the answer is the
// same before and after it.
static bool is_old(const fs *fs)
{
    return fs->fs_magic == FS_UFS1_MAGIC && !(fs->fs_old_flags & FS_FLAGS_UPDATED);
}

/*
 * The last group may be a short one, and on old volumes the groups' records don't all begin at the
 * same place.
 */
static bool have_room_for_records(const fs *fs, std::int64_t size)
{
    const std::int64_t fpg = fs->fs_fpg;
    // In fragments from the group's start to behind its inodes. With inodes from 40 on, 1024 of
    // them, 128 in a block and 8 fragments in each, it is 40 + 8 * 8 = 104. The caller has checked
    // that the division leaves no rest.
    const std::int64_t end = fs->fs_iblkno + std::int64_t{fs->fs_ipg} / fs->fs_inopb * fs->fs_frag;
    for (std::uint32_t group = 0; group < fs->fs_ncg; group++) {
        const std::int64_t base = ffs_cgbase(fs, group), start = ffs_cgstart(fs, group);
        // The last group ends with the volume and not after `fpg` fragments, so the smaller of
        // both is the limit.
        if (start < base || start + end > min(base + fpg, size))
            return false;
    }
    return true;
}

/*
 * With these in bounds, every address that is calculated from an inode or a group is on the volume.
 */
static bool has_sound_groups(const fs *fs)
{
    const std::int64_t size =
        is_old(fs) ? std::int64_t{fs->fs_old_size} : std::int64_t{fs->fs_size};
    const std::int64_t fpg = fs->fs_fpg, groups = fs->fs_ncg;
    // The order matters: the bound of 2^48 keeps the sum below from overflowing, and `fpg` must be
    // positive before it divides. The number of groups is rounded up: 100000 fragments in groups
    // of 32768 need 4.
    if (size <= 0 || size > std::int64_t{1} << 48 || fpg <= 0 || fpg % fs->fs_frag != 0 ||
        fpg > 8ll * fs->fs_bsize || groups != (size + fpg - 1) / fpg ||
        groups > 1 << 18) /* their summary is kept in memory */
        return false;
    // All inode numbers have to fit in 32 bits. `groups` is a 64-bit number, so the product itself
    // can't overflow.
    if (fs->fs_ipg <= 0 || fs->fs_ipg % fs->fs_inopb != 0 || fs->fs_ipg > 8 * fs->fs_bsize ||
        groups * fs->fs_ipg > 0xffffffff)
        return false;
    if (fs->fs_cblkno <= 0 || fs->fs_iblkno <= fs->fs_cblkno || fs->fs_cblkno % fs->fs_frag != 0 ||
        fs->fs_iblkno % fs->fs_frag != 0 || !have_room_for_records(fs, size))
        return false;
    // The summary has one record for each group, and at most one block more than that. A group's
    // header must fit in a single block.
    return fs->fs_maxbpg > 0 && fs->fs_cssize >= groups * std::int64_t{sizeof(csum)} &&
           fs->fs_cssize <= groups * std::int64_t{sizeof(csum)} + fs->fs_bsize &&
           fs->fs_cgsize >= std::int32_t(sizeof(cg)) && fs->fs_cgsize <= fs->fs_bsize &&
           fs->fs_minfree >= 0 && fs->fs_minfree < 100;
}

bool ffs_superblock_validate(const fs *fs)
{
    // The sizes come first, because the checks of the groups divide by `fs_frag` and `fs_inopb`.
    if (!has_sound_sizes(fs) || !has_sound_groups(fs))
        return false;
    const bool first = fs->fs_magic == FS_UFS1_MAGIC, old = is_old(fs);
    const std::int64_t size = old ? std::int64_t{fs->fs_old_size} : std::int64_t{fs->fs_size};
    const std::int64_t data = old ? std::int64_t{fs->fs_old_dsize} : std::int64_t{fs->fs_dsize};
    const std::int64_t summary =
        old ? std::int64_t{fs->fs_old_csaddr} : std::int64_t{fs->fs_csaddr};
    // The summary's length is taken from the volume's size, so its end is on the volume too.
    // Volumes with the older inode format are excused from the masks, which `ffs_oldfscompat_read`
    // sets for them.
    return fs->fs_contigsumsize <= fs->fs_bsize / 8 && fs->fs_maxsymlinklen >= 0 &&
           fs->fs_maxsymlinklen <= int(first ? UFS1_MAXSYMLINKLEN : UFS2_MAXSYMLINKLEN) &&
           data >= 0 && data <= size && summary > 0 &&
           summary <= size - ffs_numfrags(fs, fs->fs_cssize) &&
           (old || fs->fs_contigsumsize >= 0) &&
           ((old && fs->fs_old_inodefmt < FS_OLDINODEFMT) ||
            (fs->fs_qbmask == fs->fs_bsize - 1 && fs->fs_qfmask == fs->fs_fsize - 1));
}

void ffs_oldfscompat_read(fs *fs, ufsmount *ump, std::int64_t location)
{
    if (!is_old(fs))
        return;
    // If the superblock is read again, the memory from the first time is used.
    if (!ump->um_oldfscompat)
        ump->um_oldfscompat = kmem_new<old_superblock_parts>();
    old_superblock_parts &old = *ump->um_oldfscompat;
    // The copy goes on over the fields behind `fs_maxbsize`. It must be made before the first
    // assignment below, as the new totals and sizes lie where the old tables are.
    memcpy(old.tables, &fs->fs_maxbsize, sizeof(old.tables));
    old.npsect = fs->fs_old_npsect;
    old.interleave = fs->fs_old_interleave;
    old.trackskew = fs->fs_old_trackskew;

    fs->fs_cstotal.cs_ndir = fs->fs_old_cstotal.cs_ndir;
    fs->fs_cstotal.cs_nbfree = fs->fs_old_cstotal.cs_nbfree;
    fs->fs_cstotal.cs_nifree = fs->fs_old_cstotal.cs_nifree;
    fs->fs_cstotal.cs_nffree = fs->fs_old_cstotal.cs_nffree;
    fs->fs_maxbsize = fs->fs_bsize;
    fs->fs_time = fs->fs_old_time;
    fs->fs_size = fs->fs_old_size;
    fs->fs_dsize = fs->fs_old_dsize;
    fs->fs_csaddr = fs->fs_old_csaddr;
    fs->fs_sblockloc = location;
    // The flags of the volume come from the old field, while those that only the kernel uses stay
    // as they are in memory.
    fs->fs_flags = fs->fs_old_flags | (fs->fs_flags & FS_INTERNAL);
    if (fs->fs_old_postblformat == FS_OLDPOSTBLFMT) {
        fs->fs_old_nrpos = 8;
        fs->fs_old_npsect = fs->fs_old_nsect;
        fs->fs_old_interleave = 1;
        fs->fs_old_trackskew = 0;
    }
    if (fs->fs_old_inodefmt < FS_OLDINODEFMT) {
        fs->fs_maxfilesize = std::uint64_t{1} << 39;
        fs->fs_qbmask = fs->fs_bsize - 1;
        fs->fs_qfmask = fs->fs_fsize - 1;
    }
    // This keeps the numbers of a file's blocks below 2^31. With blocks of 8192 bytes the limit is
    // 2^44 - 1, so the 2^39 from above stays.
    fs->fs_maxfilesize = min(std::uint64_t{fs->fs_maxfilesize}, 0x80000000ull * fs->fs_bsize - 1);
}

static void convert_back(fs *copy, const ufsmount *ump)
{
    if (!ump->um_oldfscompat || !is_old(copy))
        return;
    const old_superblock_parts &old = *ump->um_oldfscompat;
    copy->fs_old_time = std::int32_t(copy->fs_time);
    copy->fs_old_cstotal.cs_ndir = std::int32_t(copy->fs_cstotal.cs_ndir);
    copy->fs_old_cstotal.cs_nbfree = std::int32_t(copy->fs_cstotal.cs_nbfree);
    copy->fs_old_cstotal.cs_nifree = std::int32_t(copy->fs_cstotal.cs_nifree);
    copy->fs_old_cstotal.cs_nffree = std::int32_t(copy->fs_cstotal.cs_nffree);
    copy->fs_old_flags = std::uint8_t(copy->fs_flags);
    // Only after the totals, time and flags have been taken from the new fields, since this writes
    // the old tables over them.
    memcpy(&copy->fs_maxbsize, old.tables, sizeof(old.tables));
    copy->fs_old_npsect = old.npsect;
    copy->fs_old_interleave = old.interleave;
    copy->fs_old_trackskew = old.trackskew;
}

void ffs_free_old_parts(ufsmount *ump)
{
    if (ump->um_oldfscompat)
        kmem_delete(ump->um_oldfscompat);
    ump->um_oldfscompat = nullptr;
}

// Without MNT_WAIT a 0 only means that the write has begun; its result isn't known here.
static int write(buf *bp, int waitfor)
{
    if (waitfor == MNT_WAIT)
        return bwrite(bp);
    bawrite(bp);
    return 0;
}

int ffs_sbupdate(ufsmount *ump, int waitfor)
{
    const fs *fs = ump->um_fs;
    buf *bp = getblk(ump->um_devvp, ffs_btodb(fs->fs_sblockloc), fs->fs_sbsize, 0, 0);
    if (!bp)
        return ENOMEM;
    // The buffer wasn't read, so whatever it had before must not go to the disk behind the
    // superblock.
    memset(bp->b_data, 0, bp->b_bcount);
    auto *copy = static_cast<::fs *>(bp->b_data);
    {
        // Totals and the snapshots' numbers change under this lock. It is held for the copy alone,
        // not while the disk writes.
        mutex_guard guard(ump->um_lock);
        memcpy(copy, fs, fs->fs_sbsize);
    }
    copy->fs_flags &= ~FS_INTERNAL;
    /* Who reads the disk learns nothing of the kernel's memory. */
    copy->fs_csp = nullptr;
    copy->fs_maxcluster = nullptr;
    copy->fs_contigdirs = nullptr;
    copy->fs_active = nullptr;
    convert_back(copy, ump);
    if (ump->um_ea)
        copy->fs_magic = FS_UFS2EA_MAGIC;
    return write(bp, waitfor);
}

// An error doesn't end the work: the other pieces are still written, and the first error is the
// one returned.
int ffs_cgupdate(ufsmount *ump, int waitfor)
{
    const fs *fs = ump->um_fs;
    int error = ffs_sbupdate(ump, waitfor);
    ffs_each_summary_piece(fs, [&](std::int64_t address, int offset, int size) {
        buf *bp = getblk(ump->um_devvp, ffs_fragtodb(fs, address), size, 0, 0);
        if (!bp) {
            error = error ? error : ENOMEM;
            return;
        }
        // The last piece may be longer than what is left of the summary. If 5000 bytes are left
        // for a piece of 6144, the other 1144 are zeros.
        memset(bp->b_data, 0, size);
        memcpy(bp->b_data, reinterpret_cast<const char *>(fs->fs_csp) + offset,
               min(size, fs->fs_cssize - offset));
        const int failed = write(bp, waitfor);
        error = error ? error : failed;
    });
    return error;
}
