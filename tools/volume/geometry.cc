/*
 * Turns a few wishes, such as sizes and least counts, into a complete superblock, and answers
 * questions about the layout it describes. superblock_of() first has set_sizes() refuse impossible
 * wishes and fill in what follows from block and fragment, then tries group counts until a group's
 * header fits in a block, and at last derives the summary, the data size and the older fields. The
 * helpers read a superblock that may be half filled, so the order of the steps matters:
 * places_of_maps(), for example, needs the inodes and fragments per group.
 */
#include "geometry.h"

#include <algorithm>
#include <bit>
#include <stdexcept>
#include <string>

namespace volume
{

// Works for any unit but zero, not just powers of two: 1025 in units of 512 becomes 1536, and 1024
// stays.
static constexpr std::uint64_t round_up(std::uint64_t number, std::uint64_t unit)
{
    return (number + unit - 1) / unit * unit;
}

static std::int32_t log2_of(std::uint32_t power_of_two)
{
    return std::countr_zero(power_of_two);
}

static void set_sizes(fs &sb, const geometry &wanted)
{
    if (wanted.version != 1 && wanted.version != 2)
        throw std::runtime_error("the format has the versions 1 and 2");
    if (wanted.version == 1 && wanted.attributes)
        throw std::runtime_error("the first version has no extended attributes");
    if (!std::has_single_bit(wanted.block) || wanted.block < MINBSIZE || wanted.block > MAXBSIZE)
        throw std::runtime_error("a block has 4096 to 65536 bytes, a power of two");
    if (!std::has_single_bit(wanted.fragment) || wanted.fragment < 512 ||
        wanted.fragment > wanted.block || wanted.block / wanted.fragment > MAXFRAG)
        throw std::runtime_error("a block has 1, 2, 4 or 8 fragments of at least 512 bytes");

    bool first = wanted.version == 1;
    std::uint32_t block = wanted.block, fragment = wanted.fragment;
    sb.fs_magic = first ? FS_UFS1_MAGIC : wanted.attributes ? FS_UFS2EA_MAGIC : FS_UFS2_MAGIC;
    sb.fs_sblockloc = first ? SBLOCK_UFS1 : SBLOCK_UFS2;
    sb.fs_bsize = sb.fs_maxbsize = block;
    sb.fs_fsize = fragment;
    sb.fs_frag = block / fragment;
    // Negated, a power of two becomes a mask that clears the offset within it: -8192 is
    // 0xffffe000.
    sb.fs_bmask = -static_cast<std::int32_t>(block);
    sb.fs_fmask = -static_cast<std::int32_t>(fragment);
    sb.fs_qbmask = block - 1;
    sb.fs_qfmask = fragment - 1;
    sb.fs_bshift = log2_of(block);
    sb.fs_fshift = log2_of(fragment);
    sb.fs_fragshift = log2_of(block / fragment);
    sb.fs_nindir = block / (first ? sizeof(*ufs1_dinode::db) : sizeof(*ufs2_dinode::db));
    sb.fs_inopb = block / (first ? sizeof(ufs1_dinode) : sizeof(ufs2_dinode));
    sb.fs_maxsymlinklen = first ? UFS1_MAXSYMLINKLEN : UFS2_MAXSYMLINKLEN;
    sb.fs_sbsize = std::min<std::uint64_t>(round_up(sizeof(fs), fragment), SBLOCKSIZE);
    sb.fs_maxfilesize = largest_file(sb);
}

/* Divide the volume into as few groups as there may be. False: their headers are too small. */
static bool set_groups(fs &sb, std::uint64_t fragments, std::uint32_t inodes, std::uint32_t groups)
{
    sb.fs_ncg = groups;
    // A multiple of 8, so that a group's fragment map fills whole bytes: 1001 fragments in 2
    // groups give 501 each, rounded to 504.
    sb.fs_fpg = round_up((fragments + groups - 1) / groups, 8);
    // Whole blocks of inodes, so that the division for fs_dblkno leaves no rest.
    sb.fs_ipg = round_up((std::uint64_t{inodes} + groups - 1) / groups, sb.fs_inopb);
    sb.fs_dblkno = sb.fs_iblkno + sb.fs_ipg / sb.fs_inopb * sb.fs_frag;
    std::uint32_t header = places_of_maps(sb).end;
    sb.fs_cgsize = round_up(header, sb.fs_fsize);
    return header <= static_cast<std::uint32_t>(sb.fs_bsize);
}

fs superblock_of(const geometry &wanted)
{
    fs sb{};
    set_sizes(sb, wanted);

    /* What stands before the first group's records has the same size in every group. */
    std::uint32_t block = wanted.block, fragment = wanted.fragment;
    // For the second version with blocks of 8192 and fragments of 1024, 65536 + 8192 is already a
    // multiple, 73728, so fs_sblkno is 72, fs_cblkno 80 and fs_iblkno 88.
    std::uint64_t start = round_up(sb.fs_sblockloc + SBLOCKSIZE, block);
    sb.fs_sblkno = start / fragment;
    sb.fs_cblkno = (start + round_up(SBLOCKSIZE, block)) / fragment;
    sb.fs_iblkno = sb.fs_cblkno + sb.fs_frag;
    sb.fs_contigsumsize = 16;

    std::uint64_t fragments = wanted.size / fragment;
    std::uint32_t groups = std::max(1u, wanted.groups);
    // More groups mean fewer fragments and inodes in each, hence smaller maps, until the header
    // fits.
    while (!set_groups(sb, fragments, wanted.inodes, groups))
        groups++;

    /* A last group without room for data is left out. */
    std::uint64_t before_last = ffs_cgbase(&sb, groups - 1);
    // Room means its records and one whole block. If this was the sole group, nothing remains and
    // the volume is too small.
    if (fragments < before_last + sb.fs_dblkno + sb.fs_frag) {
        fragments = before_last;
        sb.fs_ncg = --groups;
    }
    if (groups == 0 || fragments > INT32_MAX)
        throw std::runtime_error("no volume can be that " +
                                 std::string(groups == 0 ? "small" : "large"));

    sb.fs_size = fragments;
    // The summary takes the first data fragments of the first group, which must have at least one
    // more behind it.
    sb.fs_csaddr = sb.fs_dblkno;
    sb.fs_cssize = round_up(std::uint64_t{groups} * sizeof(csum), fragment);
    if (fragments_of(sb, 0) <= static_cast<std::uint32_t>(sb.fs_dblkno) + sb.fs_cssize / fragment)
        throw std::runtime_error("the first group has no room for the summary");
    sb.fs_dsize = data_size(sb);

    sb.fs_minfree = 5;
    sb.fs_maxbpg = sb.fs_nindir;
    sb.fs_optim = FS_OPTTIME;
    sb.fs_avgfilesize = FS_AVFILESIZE;
    sb.fs_avgfpdir = FS_AFPDIR;
    sb.fs_clean = FS_ISCLEAN;

    /* Of old systems, and of tools that know them. */
    sb.fs_old_flags = FS_FLAGS_UPDATED;
    sb.fs_old_inodefmt = FS_OLDINODEFMT;
    sb.fs_old_postblformat = 1;
    sb.fs_old_nrpos = 1;
    sb.fs_old_cgmask = -1;
    sb.fs_old_size = fragments;
    sb.fs_old_dsize = sb.fs_dsize;
    sb.fs_old_csaddr = sb.fs_csaddr;
    return sb;
}

std::uint32_t fragments_of(const fs &sb, std::uint32_t group)
{
    std::int64_t rest = sb.fs_size - ffs_cgbase(&sb, group);
    return static_cast<std::uint32_t>(std::min<std::int64_t>(rest, sb.fs_fpg));
}

metadata metadata_of(const fs &sb, std::uint32_t group)
{
    /* The first group also has the boot area and the superblock itself. */
    return {group == 0 ? 0 : static_cast<std::uint32_t>(sb.fs_sblkno),
            static_cast<std::uint32_t>(sb.fs_dblkno)};
}

std::int64_t data_size(const fs &sb)
{
    std::int64_t size = sb.fs_size - ffs_numfrags(&sb, ffs_fragroundup(&sb, sb.fs_cssize));
    for (std::uint32_t group = 0; group < sb.fs_ncg; group++)
        size -= metadata_of(sb, group).end - metadata_of(sb, group).begin;
    return size;
}

std::uint64_t largest_file(const fs &sb)
{
    std::uint64_t pointers = sb.fs_nindir;
    // Direct blocks, then one, two and three levels of pointers, multiplied out: with p pointers
    // in a block, p + p^2 + p^3. Even 8192 of them and blocks of 65536 stay near 2^55 bytes,
    // within 64 bits.
    std::uint64_t blocks = UFS_NDADDR + pointers * (1 + pointers * (1 + pointers));
    if (sb.fs_magic == FS_UFS1_MAGIC)
        blocks = std::min(blocks, std::uint64_t{1} << 31);
    return blocks * sb.fs_bsize - 1;
}

map_places places_of_maps(const fs &sb)
{
    std::uint32_t blocks = sb.fs_fpg / sb.fs_frag;
    map_places at;
    at.inodes_used = offsetof(cg, cg_maps);
    at.fragments_free = at.inodes_used + (sb.fs_ipg + 7) / 8;
    // fs_fpg is a multiple of 8, so this division is exact; the counters that follow start at a
    // multiple of 4.
    at.cluster_sums = static_cast<std::uint32_t>(round_up(at.fragments_free + sb.fs_fpg / 8, 4));
    at.clusters_free = at.cluster_sums + (sb.fs_contigsumsize + 1) * sizeof(disk_i32);
    at.end = at.clusters_free + (blocks + 7) / 8;
    return at;
}

} // namespace volume
