/*
 * The check finds damage wherever it means something, and survives it everywhere. Each byte of a
 * volume's records is changed in turn; those that may have any value are listed.
 */
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>

#include <gtest/gtest.h>

#include <unistd.h>

#include "check.h"
#include "image.h"
#include "make.h"
#include "ufs/ufs/dir.h"

namespace volume
{

namespace
{

// Half open: `end` is the first byte behind the range.
struct range {
    std::size_t begin, end;
};

// Each test gets a sound volume of its own in memory, so damage from one cannot reach the next.
// The parameter is the version of the format.
class damage : public testing::TestWithParam<int>
{
protected:
    void SetUp() override
    {
        // The process number keeps tests that run side by side out of each other's folders.
        std::filesystem::path folder =
            std::filesystem::path(testing::TempDir()) / ("volume-" + std::to_string(getpid()));
        std::filesystem::create_directories(folder / "files/inner");
        // 60000 bytes need 15 blocks of 4096, three more than the 12 direct pointers of an inode,
        // so this file gets an indirect block.
        std::ofstream(folder / "files/large") << std::string(60000, 'a');
        std::ofstream(folder / "files/inner/small") << "a few bytes";
        std::filesystem::create_hard_link(folder / "files/large", folder / "files/inner/link");
        std::filesystem::create_symlink("inner/small", folder / "files/symbolic");

        wishes wishes{.layout = {.version = GetParam(),
                                 .block = 4096,
                                 .fragment = 512,
                                 .size = 400 << 10,
                                 .inodes = 64,
                                 .groups = 2}};
        std::string image_path = folder / "image";
        make_volume(folder / "files", image_path, wishes);
        image made(image_path);
        // The tests work on this copy, so the image can go with the folder.
        disk_.assign(made.bytes().begin(), made.bytes().end());
        std::filesystem::remove_all(folder);

        // The tests take any fault as damage found, which means something only if there is none at
        // the start.
        ASSERT_EQ(check_volume(disk_), std::vector<std::string>{});
        sb_ = *record_at<fs>(disk_, GetParam() == 1 ? SBLOCK_UFS1 : SBLOCK_UFS2);
    }

    std::uint64_t offset_of(std::int64_t fragment) const { return fragment << sb_.fs_fshift; }

    template <class Inode>
    const Inode &inode(std::uint32_t number)
    {
        // ffs_ino_to_fsba gives the fragment where the inode's block starts, ffs_ino_to_fsbo the
        // inode's index in that block.
        return record_at<Inode>(
            disk_, offset_of(ffs_ino_to_fsba(&sb_, number)))[ffs_ino_to_fsbo(&sb_, number)];
    }

    /* Where the inode's first block is, or the first one that holds pointers. */
    std::uint64_t offset_of_block(std::uint32_t number, bool indirect = false)
    {
        // Generic because the inodes of the two versions are different types whose pointers have
        // the same names.
        auto pointer = [&](const auto &inode) -> std::int64_t {
            return indirect ? inode.ib[0] : inode.db[0];
        };
        return offset_of(GetParam() == 1 ? pointer(inode<ufs1_dinode>(number))
                                         : pointer(inode<ufs2_dinode>(number)));
    }

    // The name has to be in the directory's first block: the loop has no other end. It steps by
    // each entry's length.
    std::uint32_t find(std::uint32_t directory, const char *name)
    {
        std::uint64_t at = offset_of_block(directory);
        const direct *entry;
        while (entry = record_at<direct>(disk_, at), std::strcmp(entry->name, name) != 0)
            at += entry->reclen;
        return entry->ino;
    }

    std::uint64_t offset_of_indirect_block()
    {
        return offset_of_block(find(UFS_ROOTINO, "large"), true);
    }

    /* What is not in one of the ranges must have the value that it has. */
    void expect_found(const char *record, std::uint64_t start, std::size_t size,
                      const std::vector<range> &any_value)
    {
        for (std::size_t i = 0; i < size; i++) {
            if (std::ranges::any_of(any_value, [i](range r) { return i >= r.begin && i < r.end; }))
                continue;
            std::uint8_t before = disk_[start + i];
            // Turns all eight bits, so the byte surely gets another value.
            disk_[start + i] ^= 0xff;
            EXPECT_FALSE(check_volume(disk_).empty()) << "byte " << i << " of the " << record;
            // Put back before the next byte, so that each result belongs to a single change.
            disk_[start + i] = before;
        }
    }

    std::vector<std::uint8_t> disk_;
    // A copy from before the damage: offsets calculated from it stay right while the superblock in
    // disk_ is changed.
    fs sb_;
};

// A fixture of its own, so that its tests can be instantiated for version 2 alone.
class second_version : public damage
{
};

// `behind` itself is outside the range and is still checked, unless another range holds it.
#define FROM_TO(record, first, behind) {offsetof(record, first), offsetof(record, behind)}
// Lists the last three bytes of a four-byte field, so a change of its first byte must be found: a
// field at 40 gives 41 to 44, half open.
#define REST_OF(record, field)         {offsetof(record, field) + 1, offsetof(record, field) + 4}

TEST_P(damage, of_the_superblock_is_found)
{
    // The range that starts at fs_ronly ends one byte earlier in version 1, so the byte before
    // fs_fsmnt has to be right there.
    expect_found("superblock", sb_.fs_sblockloc, sizeof(fs),
                 {FROM_TO(fs, fs_kept1, fs_sblkno),
                  FROM_TO(fs, fs_old_cgoffset, fs_ncg),
                  FROM_TO(fs, fs_kept3, fs_bmask),
                  FROM_TO(fs, fs_kept4, fs_maxbpg),
                  REST_OF(fs, fs_maxbpg),
                  FROM_TO(fs, fs_kept5, fs_sbsize),
                  FROM_TO(fs, fs_kept6, fs_nindir),
                  FROM_TO(fs, fs_kept7, fs_optim),
                  FROM_TO(fs, fs_old_npsect, fs_cssize),
                  FROM_TO(fs, fs_kept9, fs_ipg),
                  FROM_TO(fs, fs_old_cstotal, fs_clean),
                  {offsetof(fs, fs_ronly), offsetof(fs, fs_fsmnt) - (GetParam() == 1)},
                  FROM_TO(fs, fs_fsmnt, fs_maxbsize),
                  {offsetof(fs, fs_maxbsize) + 2, offsetof(fs, fs_sblockloc)},
                  {offsetof(fs, fs_cstotal.cs_numclusters), offsetof(fs, fs_size)},
                  {offsetof(fs, fs_snapinum) + 4, offsetof(fs, fs_flags)},
                  FROM_TO(fs, fs_old_inodefmt, fs_maxfilesize),
                  FROM_TO(fs, fs_maxfilesize, fs_qbmask),
                  FROM_TO(fs, fs_kept15, fs_magic)});
}

TEST_P(damage, of_a_group_is_found)
{
    // The first four bytes of cg_frsum are entry 0, which check_counters skips because no run has
    // that length.
    std::vector<range> any_value = {FROM_TO(cg, cg_kept1, cg_magic),
                                    FROM_TO(cg, cg_old_time, cg_index),
                                    FROM_TO(cg, cg_kept2, cg_cs),
                                    REST_OF(cg, cg_rotor),
                                    REST_OF(cg, cg_frotor),
                                    REST_OF(cg, cg_irotor),
                                    {offsetof(cg, cg_frsum), offsetof(cg, cg_frsum) + 4},
                                    FROM_TO(cg, cg_old_btotoff, cg_iusedoff),
                                    FROM_TO(cg, cg_nextfreeoff, cg_clustersumoff),
                                    FROM_TO(cg, cg_kept3, cg_maps)};
    // check_headers looks at cg_ninodes and cg_initediblk in version 2 only.
    if (GetParam() == 1)
        any_value.push_back(FROM_TO(cg, cg_ninodes, cg_kept3));
    /* The map of fragments ends before the counters, the first of which counts nothing. */
    map_places places = places_of_maps(sb_);
    // The places count from the start of the header, as the offsets in expect_found do.
    any_value.push_back({places.fragments_free + sb_.fs_fpg / 8, places.cluster_sums + 4});
    expect_found("group", offset_of(ffs_cgtod(&sb_, 0)), places.end, any_value);
}

TEST_P(damage, of_the_summary_is_found)
{
    expect_found("summary", offset_of(sb_.fs_csaddr), sb_.fs_ncg * sizeof(csum), {});
}

TEST_P(damage, of_an_inode_is_found)
{
    // The root is in the volume's first block of inodes, so its number is also its index there:
    // inode 2 is 256 bytes in for version 1 and 512 for version 2.
    std::uint64_t root = offset_of(ffs_ino_to_fsba(&sb_, UFS_ROOTINO));
    if (GetParam() == 1)
        expect_found("inode", root + UFS_ROOTINO * sizeof(ufs1_dinode), sizeof(ufs1_dinode),
                     {{1, 2}, /* permissions */
                      FROM_TO(ufs1_dinode, old_uid, size),
                      FROM_TO(ufs1_dinode, atime, atimensec),
                      REST_OF(ufs1_dinode, atimensec),
                      FROM_TO(ufs1_dinode, mtime, mtimensec),
                      REST_OF(ufs1_dinode, mtimensec),
                      FROM_TO(ufs1_dinode, ctime, ctimensec),
                      REST_OF(ufs1_dinode, ctimensec),
                      FROM_TO(ufs1_dinode, flags, blocks),
                      {offsetof(ufs1_dinode, gen), sizeof(ufs1_dinode)}});
    else
        expect_found("inode", root + UFS_ROOTINO * sizeof(ufs2_dinode), sizeof(ufs2_dinode),
                     {{1, 2},
                      FROM_TO(ufs2_dinode, uid, size),
                      FROM_TO(ufs2_dinode, atime, mtimensec),
                      REST_OF(ufs2_dinode, mtimensec),
                      REST_OF(ufs2_dinode, atimensec),
                      REST_OF(ufs2_dinode, ctimensec),
                      REST_OF(ufs2_dinode, birthnsec),
                      FROM_TO(ufs2_dinode, gen, extsize),
                      {offsetof(ufs2_dinode, kept3), sizeof(ufs2_dinode)}});
}

TEST_P(damage, of_an_indirect_block_is_found)
{
    // No byte is excepted: the file uses three of the pointers, and a change in the unused rest
    // must be found as well.
    expect_found("indirect block", offset_of_indirect_block(), sb_.fs_bsize, {});
}

TEST_P(damage, of_a_directory_is_found)
{
    /* Other letters make other names, and what is behind a name is free. */
    std::uint64_t start = offset_of_block(UFS_ROOTINO);
    std::vector<range> any_value;
    for (std::size_t at = 0; at < UFS_DIRBLKSIZ;) {
        const direct *entry = record_at<direct>(disk_, start + at);
        std::size_t name = at + UFS_DIRHEADER, end = name + entry->namlen;
        // The names of the entries for the directory itself and its parent are fixed, so a change
        // in them must be found.
        if (entry->name[0] != '.')
            any_value.push_back({name, end});
        // The byte at `end` closes the name and stays checked. The same expression moves `at` to
        // the next entry, after `end` has been used.
        any_value.push_back({end + 1, at += entry->reclen});
    }
    expect_found("directory", start, UFS_DIRBLKSIZ, any_value);
}

/* A small file's contents become its attributes. */
TEST_P(second_version, damage_of_attributes_is_found)
{
    static constexpr char area[] = "\0\0\0\x18\1\3\3new\0\0\0\0\0\0value\0\0\0"
                                   "\0\0\0\x10\2\7\1n1\0\0\0\0\0\0";
    // Counts the literal's closing zero too, which makes 40 bytes, the end of the last range
    // below.
    constexpr std::size_t size = sizeof(area);
    auto *file =
        const_cast<ufs2_dinode *>(&inode<ufs2_dinode>(find(find(UFS_ROOTINO, "inner"), "small")));
    // The block only changes its role, so the file still holds as many as before. With no contents
    // left, its size has to become 0.
    std::swap(file->extblk[0], file->db[0]);
    file->extsize = size;
    file->size = 0;
    const std::uint64_t start = offset_of(file->extblk[0]);
    std::memcpy(&disk_[start], area, size);
    EXPECT_FALSE(check_volume(disk_).empty()) << "attributes on a volume without";
    record_at<fs>(disk_, SBLOCK_UFS2)->fs_magic = FS_UFS2EA_MAGIC;
    ASSERT_EQ(check_volume(disk_), std::vector<std::string>{});

    // What remains to be checked are bytes 0 to 3, 5, 6, 24 to 27, 29 and 30.
    const std::vector<range> spaces = {{4, 5}, {28, 29}}, names_and_values = {{7, 24}, {31, 40}};
    expect_found("attributes", start, size,
                 {spaces[0], spaces[1], names_and_values[0], names_and_values[1]});
    // One fragment further on, the area leaves its old first fragment without an owner, though
    // marked used, and takes one behind it that is marked free.
    file->extblk[0] = file->extblk[0] + 1;
    EXPECT_FALSE(check_volume(disk_).empty()) << "blocks of nobody, and of a file but free";
}

/* The sanitizers would tell. */
TEST_P(damage, at_random_is_survived)
{
    // A fixed seed for each version repeats the same damage in every run, so a failure can be
    // reproduced.
    std::mt19937 random(static_cast<unsigned>(GetParam()));
    std::uint64_t records[] = {std::uint64_t(sb_.fs_sblockloc), offset_of(ffs_cgtod(&sb_, 0)),
                               offset_of(ffs_cgimin(&sb_, 0)),  offset_of(sb_.fs_csaddr),
                               offset_of_block(UFS_ROOTINO),    offset_of_indirect_block()};
    std::vector<std::uint8_t> sound = disk_;
    std::size_t found = 0;
    for (int round = 0; round < 1000; round++) {
        for (unsigned changes = random() % 4 + 1; changes > 0; changes--) {
            // Hits one of the six records within 1536 bytes of its start, which for a short record
            // may be behind its end.
            std::uint64_t at = records[random() % std::size(records)] + random() % 1536;
            // One change in three writes a zero, the others a random byte, which may equal the old
            // one.
            disk_[at] = static_cast<std::uint8_t>(random() % 3 ? random() : 0);
        }
        found += !check_volume(disk_).empty();
        disk_ = sound;
    }
    // Many changes hit bytes that may have any value, so not each round has to find something;
    // more than 300 of the 1000 must.
    EXPECT_GT(found, 300u);
}

// Names the tests by format, as in version_1, instead of by their index.
INSTANTIATE_TEST_SUITE_P(, damage, testing::Values(1, 2), [](const auto &version) {
    return "version_" + std::to_string(version.param);
});

INSTANTIATE_TEST_SUITE_P(, second_version, testing::Values(2));

} // namespace

} // namespace volume
