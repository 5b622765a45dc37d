/*
 * Finds the superblock and decides whether the rest of the volume can be read by its numbers.
 * find_superblock takes the first record that names its own location, copies it and passes the
 * copy through four checks: the sizes, the fields calculated from them, the limits of single
 * fields, and the layout of the groups. Each starts only while the fault list is empty, because it
 * divides and shifts by what the earlier ones have confirmed. The list must therefore be empty on
 * entry, or a sound superblock is refused as well.
 */
#include "check_superblock.h"

#include <algorithm>
#include <bit>

#include "geometry.h"
#include "image.h"

namespace volume
{

/* The sizes come first: the others are calculated from them. */
static bool has_sound_sizes(const fs &sb)
{
    // A power of two has a single bit: 4096 & 4095 is 0, but 3072 & 3071 is 2048. Zero would pass
    // that test, so it is excluded first.
    auto power_of_two = [](std::int32_t n) { return n > 0 && (n & (n - 1)) == 0; };
    // The order matters: the fragment's size is known to be positive before the last line divides
    // by it. 4096 by 512 gives 8 fragments to a block.
    return power_of_two(sb.fs_bsize) && sb.fs_bsize >= MINBSIZE && sb.fs_bsize <= MAXBSIZE &&
           power_of_two(sb.fs_fsize) && sb.fs_fsize >= 512 && sb.fs_fsize <= sb.fs_bsize &&
           sb.fs_bsize / sb.fs_fsize <= MAXFRAG;
}

static void check_derived(const fs &sb, fault_list &faults)
{
    auto expect = [&](const char *field, std::int64_t is, std::int64_t should) {
        if (is != should)
            faults.add("superblock: ", field, " is ", is, ", not ", should);
    };
    bool first = sb.fs_magic == FS_UFS1_MAGIC;
    std::int32_t block = sb.fs_bsize, fragment = sb.fs_fsize;
    expect("fs_frag", sb.fs_frag, block / fragment);
    // The masks clear an offset inside a block or fragment: -4096 has its low 12 bits at zero, and
    // fs_bshift is then 12.
    expect("fs_bmask", sb.fs_bmask, -block);
    expect("fs_fmask", sb.fs_fmask, -fragment);
    expect("fs_qbmask", sb.fs_qbmask, block - 1);
    expect("fs_qfmask", sb.fs_qfmask, fragment - 1);
    expect("fs_bshift", sb.fs_bshift, std::countr_zero(unsigned(block)));
    expect("fs_fshift", sb.fs_fshift, std::countr_zero(unsigned(fragment)));
    expect("fs_fragshift", sb.fs_fragshift, std::countr_zero(unsigned(block / fragment)));
    // Pointers take 4 bytes in version 1 and 8 in version 2, inodes 128 and 256. A block of 4096
    // holds 1024 or 512 pointers, and 32 or 16 inodes.
    expect("fs_nindir", sb.fs_nindir, block / (first ? 4 : 8));
    expect("fs_inopb", sb.fs_inopb, block / (first ? 128 : 256));
}

static void check_limits(const fs &sb, fault_list &faults)
{
    auto expect = [&](const char *field, std::int64_t is, std::int64_t least, std::int64_t most) {
        if (is < least || is > most)
            faults.add("superblock: ", field, " is ", is, ", not ", least, " to ", most);
    };
    bool first = sb.fs_magic == FS_UFS1_MAGIC;
    expect("fs_sbsize", sb.fs_sbsize, sizeof(fs), SBLOCKSIZE);
    if (sb.fs_sbsize % 512 != 0)
        faults.add("superblock: fs_sbsize is no whole sector");
    expect("fs_maxbsize", sb.fs_maxbsize, sb.fs_bsize, MAXBSIZE);
    expect("fs_minfree", sb.fs_minfree, 0, 99);
    expect("fs_optim", sb.fs_optim, FS_OPTTIME, FS_OPTSPACE);
    expect("fs_clean", sb.fs_clean, 0, FS_ISCLEAN | FS_WASCLEAN);
    expect("fs_maxbpg", sb.fs_maxbpg, 1, INT32_MAX);
    expect("fs_contigsumsize", sb.fs_contigsumsize, 0, sb.fs_bsize / 8);
    expect("fs_maxsymlinklen", sb.fs_maxsymlinklen, 0,
           first ? UFS1_MAXSYMLINKLEN : UFS2_MAXSYMLINKLEN);
    // An unsigned size of 2^63 or more turns negative here and so falls below the least value.
    expect("fs_maxfilesize", std::int64_t(std::uint64_t(sb.fs_maxfilesize)), sb.fs_bsize,
           static_cast<std::int64_t>(largest_file(sb)));
    if (first && (!(sb.fs_old_flags & FS_FLAGS_UPDATED) || sb.fs_old_inodefmt < FS_OLDINODEFMT))
        faults.add("superblock: older than what can be checked");
    if (sb.fs_flags & ~FS_KNOWN_FLAGS)
        faults.add("superblock: unknown fs_flags ", std::uint32_t(sb.fs_flags));
}

// Returns where later conditions would divide by the wrong field or build on it; after the other
// faults the checks go on.
static void check_groups(const fs &sb, std::uint64_t disk_size, fault_list &faults)
{
    std::int64_t size = sb.fs_size, groups = sb.fs_ncg, per_group = sb.fs_fpg;
    std::int32_t frag = sb.fs_frag;

    // Shifts the disk's size down instead of fs_size up, so a huge fs_size cannot overflow.
    if (size <= 0 || std::uint64_t(size) > disk_size >> sb.fs_fshift)
        return faults.add("superblock: fs_size is ", size, ", more than the disk has");
    // The map of fragments takes whole bytes and at most one block: 4096 bytes have 32768 bits.
    if (per_group <= 0 || per_group % 8 != 0 || per_group > 8 * sb.fs_bsize)
        return faults.add("superblock: fs_fpg is ", per_group);
    // Rounded up, as the last group may be short: 1000 fragments in groups of 400 make 3.
    if (groups != (size + per_group - 1) / per_group)
        return faults.add("superblock: fs_ncg is ", groups, " for ", size, " fragments");
    if (sb.fs_ipg <= 0 || sb.fs_ipg % sb.fs_inopb != 0 || sb.fs_ipg > 8 * sb.fs_bsize)
        return faults.add("superblock: fs_ipg is ", std::int32_t(sb.fs_ipg));

    if (sb.fs_magic == FS_UFS1_MAGIC && sb.fs_old_cgoffset != 0 && sb.fs_old_cgmask != -1)
        return faults.add("superblock: the groups' records are staggered, which no volume needs");
    // The copy of the superblock, the header, the inodes and the data follow each other from block
    // to block. The inodes fill their part exactly: 64 of them, 32 to a block of 8 fragments, take
    // 16 fragments. Even a short last group must have room for what comes before the data.
    if (sb.fs_sblkno <= 0 || sb.fs_sblkno % frag != 0 || sb.fs_cblkno % frag != 0 ||
        sb.fs_iblkno % frag != 0 ||
        sb.fs_cblkno - sb.fs_sblkno < (SBLOCKSIZE + sb.fs_fsize - 1) / sb.fs_fsize ||
        sb.fs_iblkno - sb.fs_cblkno < frag ||
        sb.fs_dblkno - sb.fs_iblkno != sb.fs_ipg / sb.fs_inopb * frag ||
        std::uint32_t(sb.fs_dblkno) > fragments_of(sb, sb.fs_ncg - 1))
        return faults.add("superblock: the parts of a group overlap");
    if (sb.fs_sblockloc + SBLOCKSIZE > std::int64_t{sb.fs_sblkno} << sb.fs_fshift)
        faults.add("superblock: fs_sblkno is ", std::int32_t(sb.fs_sblkno));
    if (sb.fs_cgsize < std::int32_t(sizeof(cg)) || sb.fs_cgsize > sb.fs_bsize ||
        sb.fs_cgsize % sb.fs_fsize != 0)
        faults.add("superblock: fs_cgsize is ", std::int32_t(sb.fs_cgsize));

    std::int64_t summary = (std::int64_t{sb.fs_cssize} + sb.fs_fsize - 1) / sb.fs_fsize;
    // ffs_dtogd gives the place inside a group: the summary has to start behind the group's
    // records and end in the same group.
    if (sb.fs_cssize < groups * std::int64_t{sizeof(csum)} || sb.fs_csaddr < sb.fs_dblkno ||
        sb.fs_csaddr > size - summary ||
        ffs_dtogd(&sb, sb.fs_csaddr) < std::int32_t(metadata_of(sb, 1).end) ||
        ffs_dtogd(&sb, sb.fs_csaddr) + summary > per_group)
        return faults.add("superblock: the summary is ", std::int32_t(sb.fs_cssize), " bytes at ",
                          std::int64_t(sb.fs_csaddr));
    if (sb.fs_dsize != data_size(sb))
        faults.add("superblock: fs_dsize is ", std::int64_t(sb.fs_dsize), ", not ", data_size(sb));
}

std::optional<fs> find_superblock(std::span<std::uint8_t> disk, fault_list &faults)
{
    for (int location : sblock_try) {
        if (location < 0 || disk.size() < std::size_t(location) + SBLOCKSIZE)
            continue;
        fs sb = *record_at<fs>(disk, location);
        /* Copies say where the original is. */
        if ((sb.fs_magic != FS_UFS1_MAGIC && sb.fs_magic != FS_UFS2_MAGIC &&
             sb.fs_magic != FS_UFS2EA_MAGIC) ||
            sb.fs_sblockloc != location)
            continue;

        if (!has_sound_sizes(sb))
            faults.add("superblock: blocks of ", std::int32_t(sb.fs_bsize), " with fragments of ",
                       std::int32_t(sb.fs_fsize), " bytes");
        if (faults.empty())
            check_derived(sb, faults);
        if (faults.empty())
            check_limits(sb, faults);
        if (faults.empty())
            check_groups(sb, disk.size(), faults);
        // The first record that names its location decides; if it has faults, later locations are
        // not tried.
        return faults.empty() ? std::optional(sb) : std::nullopt;
    }
    faults.add("no superblock");
    return std::nullopt;
}

} // namespace volume
