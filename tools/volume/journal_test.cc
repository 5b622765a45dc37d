/* A volume that is sound only together with its journal. */
#include <algorithm>
#include <cstring>
#include <filesystem>

#include <gtest/gtest.h>

#include <sys/stat.h>
#include <unistd.h>

#include "check.h"
#include "image.h"
#include "make.h"
#include "vfs/journal/format.h"

namespace volume
{

namespace
{

// Tests the replay through check_volume(): a disk whose own bytes are wrong must pass once its log
// holds the remedy. The fixture makes a small volume, copies it into memory and puts an empty
// journal of 64 units at its end. A test then damages the disk, adds records with next() and the
// functions that use it, and publishes them with set_header(), without which the check does not
// count them.
constexpr std::uint64_t unit = 512, log_units = 64;
constexpr int damaged = 5; /* a byte that matters in a group's header and in the summary */

class journal : public testing::Test
{
protected:
    void SetUp() override
    {
        std::filesystem::path folder =
            std::filesystem::path(testing::TempDir()) / ("journal-" + std::to_string(getpid()));
        std::filesystem::create_directories(folder / "files/inner");
        make_volume(folder / "files", folder / "image",
                    {.layout = {.size = 1 << 20}, .journal_room = log_units * unit});
        image made((folder / "image").string());
        disk_.assign(made.bytes().begin(), made.bytes().end());
        std::filesystem::remove_all(folder);

        fs &sb = *record_at<fs>(disk_, SBLOCK_UFS2);
        // 64 units of 512, the last 32768 bytes of the disk.
        log_ = disk_.size() - log_units * unit;
        sb.fs_flags = FS_DOWAPBL;
        sb.fs_journal_version = UFS_WAPBL_VERSION;
        sb.fs_journal_location = UFS_WAPBL_JOURNALLOC_END_PARTITION;
        sb.fs_journallocs[0] = log_ / unit;
        sb.fs_journallocs[1] = log_units;
        sb.fs_journallocs[2] = unit;
        group_ = std::uint64_t(ffs_cgtod(&sb, 0)) << sb.fs_fshift;
        summary_ = std::uint64_t(sb.fs_csaddr) << sb.fs_fshift;
        set_header(0, 0, 0);
        set_header(1, 0, 0);
    }

    // The generation's parity picks the block, as the two headers take turns: generation 2
    // replaces 0 and leaves 1 as the older one.
    void set_header(std::uint32_t generation, std::uint64_t head, std::uint64_t tail)
    {
        *record_at<journal_header>(disk_, log_ + generation % 2 * unit) = {
            .wc_type = WAPBL_WC_HEADER,
            .wc_len = unit,
            .wc_generation = generation,
            .wc_head = static_cast<std::int64_t>(head),
            .wc_tail = static_cast<std::int64_t>(tail),
            .wc_circ_off = 2 * unit,
            .wc_circ_size = (log_units - 2) * unit};
    }

    std::uint8_t *next()
    {
        std::uint8_t *block = record_at<std::uint8_t>(disk_, log_ + at_);
        // Behind unit 63 comes unit 2, since the headers are in 0 and 1.
        at_ = at_ + unit == log_units * unit ? 2 * unit : at_ + unit;
        return block;
    }

    void log_list(std::uint32_t type, std::uint64_t home)
    {
        auto *list = reinterpret_cast<journal_blocks *>(next());
        list->wc_type = type;
        list->wc_len = type == WAPBL_WC_BLOCKS ? 2 * unit : unit;
        list->wc_blkcount = 1;
        list->wc_blocks[0].wc_daddr = static_cast<std::int64_t>(home / 512);
        list->wc_blocks[0].wc_dlen = unit;
    }

    /* Into the log go the unit's bytes, with a change. */
    void log_unit(std::uint64_t home, std::uint8_t change = 0)
    {
        log_list(WAPBL_WC_BLOCKS, home);
        std::uint8_t *contents = next();
        std::copy_n(&disk_[home], unit, contents);
        contents[damaged] ^= change;
    }

    std::vector<std::uint8_t> disk_;
    std::uint64_t log_, group_, summary_;
    std::uint64_t at_ = (log_units - 3) * unit; /* so that the records go round the ring's end */
};

TEST_F(journal, has_the_newest_blocks)
{
    ASSERT_EQ(check_volume(disk_), std::vector<std::string>{});

    std::uint64_t tail = at_;
    // The later of two records for a block must win, and the revocation must undo the changed
    // summary. Seven units are used, 61 to 63 and 2 to 5, so the head ends at unit 6.
    log_unit(group_, 1);
    log_unit(group_);
    log_unit(summary_, 1);
    log_list(WAPBL_WC_REVOCATIONS, summary_);
    // The disk's own header is now wrong, so a check can pass only with the sound copy from the
    // log.
    disk_[group_ + damaged] ^= 1;
    EXPECT_FALSE(check_volume(disk_).empty()) << "nothing is committed yet";

    set_header(2, at_, tail);
    EXPECT_EQ(check_volume(disk_), std::vector<std::string>{});
    EXPECT_EQ(record_at<cg>(disk_, group_)->cg_magic, CG_MAGIC);

    auto &home = record_at<journal_blocks>(disk_, log_ + tail)->wc_blocks[0].wc_daddr;
    // 2^55 sectors of 512 bytes are 2^64 bytes, so the home in bytes wraps round to the old one;
    // the sector number alone gives it away.
    home = home + (std::int64_t{1} << 55);
    EXPECT_FALSE(check_volume(disk_).empty()) << "a block far behind the disk's end";
}

TEST_F(journal, knows_files_without_a_name)
{
    const fs &sb = *record_at<fs>(disk_, SBLOCK_UFS2);
    cg *header = record_at<cg>(disk_, group_);
    // The first free inode, given that those in use have the lowest numbers.
    std::uint32_t number = sb.fs_ipg - std::uint32_t(header->cg_cs.cs_nifree);
    cg_inosused(header)[number / 8] |= std::uint8_t(1 << number % 8);
    // Keep the three counts of free inodes in step: the total, the group's and the summary's.
    auto &total = record_at<fs>(disk_, SBLOCK_UFS2)->fs_cstotal.cs_nifree;
    total = total - 1;
    header->cg_cs.cs_nifree = header->cg_cs.cs_nifree - 1;
    record_at<csum>(disk_, summary_)->cs_nifree = header->cg_cs.cs_nifree;
    EXPECT_EQ(check_volume(disk_).size(), 2u) << "a map and a counter";

    std::uint64_t tail = at_;
    auto *list = reinterpret_cast<journal_inodes *>(next());
    list->wc_type = WAPBL_WC_INODES;
    list->wc_len = unit;
    list->wc_inocnt = 1;
    list->wc_clear = 1;
    // With this entry the same disk is sound, as the inode now counts as a file in use without a
    // name.
    list->wc_inodes[0] = {number, S_IFREG};
    set_header(2, at_, tail);
    EXPECT_EQ(check_volume(disk_), std::vector<std::string>{});
}

} // namespace

} // namespace volume
