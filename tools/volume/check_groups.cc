/*
 * Checks the groups of a volume in two passes. check_headers compares the numbers in each group's
 * header with bounds that follow from the superblock, and makes sure that its maps have room.
 * check_maps then follows the offsets of those maps, so it needs headers without faults and a
 * finished found_files: map_check holds the maps of inodes and fragments against what was found,
 * and the counters against the maps. The summaries are added up on the way and give the totals
 * that the superblock must have. Differences become lines in the fault list, and the disk stays as
 * it is.
 */
#include "check_groups.h"

#include <algorithm>
#include <string>

#include <sys/stat.h>

#include "counts.h"
#include "geometry.h"
#include "image.h"

namespace volume
{

static cg *header_of(std::span<std::uint8_t> disk, const fs &sb, std::uint32_t group)
{
    // From fragments to bytes: with a shift of 9, fragment 48 starts at byte 24576.
    return record_at<cg>(disk, ffs_cgtod(&sb, group) << sb.fs_fshift);
}

/* Between the fixed part and the end of the header, and apart from each other. */
static bool has_room_for_maps(const fs &sb, const cg &header)
{
    struct range {
        std::int64_t begin, size;
    };
    std::int64_t blocks = header.cg_nclusters;
    // One bit for each inode or fragment, rounded up to whole bytes: 100 bits take 13.
    std::vector<range> maps{{header.cg_iusedoff, (sb.fs_ipg + 7) / 8},
                            {header.cg_freeoff, (sb.fs_fpg + 7) / 8}};
    if (sb.fs_contigsumsize > 0) {
        // The sums are read as 32-bit numbers, so they have to start at a multiple of four.
        if (header.cg_clustersumoff % 4 != 0)
            return false;
        // Entry 0 has a place although no run has that length, hence one more than
        // fs_contigsumsize.
        maps.push_back({header.cg_clustersumoff, (sb.fs_contigsumsize + 1) * 4});
        maps.push_back({header.cg_clusteroff, (blocks + 7) / 8});
    }
    // Once they are sorted by where they begin, it is enough to compare each map with the end of
    // the one before: 8 bytes at 200 let the next begin at 208, but not at 207.
    std::ranges::sort(maps, {}, &range::begin);
    std::int64_t end = offsetof(cg, cg_maps);
    for (const range &map : maps) {
        if (map.begin < end)
            return false;
        end = map.begin + map.size;
    }
    return end <= sb.fs_cgsize;
}

namespace
{

// One group's share of check_maps. It holds references, so the disk, the superblock and the lists
// have to outlive it.
class map_check
{
public:
    // The summary is an array of one csum for each group, starting at fragment fs_csaddr; the
    // group's number picks the entry.
    map_check(std::span<std::uint8_t> disk, const fs &sb, const found_files &found,
              const unnamed_files &unnamed, fault_list &faults, std::uint32_t group)
        : sb_(sb), found_(found), unnamed_(unnamed), faults_(faults), group_(group),
          header_(*header_of(disk, sb, group)),
          summary_(record_at<csum>(disk, sb.fs_csaddr << sb.fs_fshift)[group])
    {
    }

    void run(csum_total &total)
    {
        check_inodes();
        check_fragments();
        check_counters();
        expect("cs_ndir of the summary", summary_.cs_ndir, header_.cg_cs.cs_ndir);
        expect("cs_nbfree of the summary", summary_.cs_nbfree, header_.cg_cs.cs_nbfree);
        expect("cs_nifree of the summary", summary_.cs_nifree, header_.cg_cs.cs_nifree);
        expect("cs_nffree of the summary", summary_.cs_nffree, header_.cg_cs.cs_nffree);
        // The total takes the summary as it stands, even if it was just reported, so the
        // superblock is compared with the sum of what the summaries say.
        add(total, summary_);
    }

private:
    void expect(const std::string &what, std::int64_t is, std::int64_t should)
    {
        if (is != should)
            faults_.add("group ", group_, ": ", what, " is ", is, ", not ", should);
    }

    void check_inodes()
    {
        std::uint32_t per_group = sb_.fs_ipg;
        std::int32_t free = 0, directories = 0;
        for (std::uint32_t i = 0; i < per_group; i++) {
            std::uint32_t number = group_ * per_group + i;
            std::uint16_t mode = found_.by_inode[number].mode;
            bool marked = bit(cg_inosused(&header_), i);
            // An unnamed inode that is marked used takes its mode from the list, and so also
            // counts as a directory if it is to be one. If it is marked free, its mode stays 0,
            // which agrees with the map too.
            if (auto going = unnamed_.find(number); mode == 0 && marked && going != unnamed_.end())
                mode = going->second;
            // The inodes before the root need no mode to count as used, and so are missing from
            // cs_nifree.
            bool used = mode != 0 || number < UFS_ROOTINO;
            if (marked != used)
                faults_.add("group ", group_, ": inode ", number, " is marked ",
                            used ? "free, but in use" : "used, but free");
            free += !used;
            directories += S_ISDIR(mode);
        }
        expect("cs_nifree", header_.cg_cs.cs_nifree, free);
        expect("cs_ndir", header_.cg_cs.cs_ndir, directories);
    }

    /* A lost block makes a line for each run of fragments. */
    void check_fragments()
    {
        const std::uint8_t *map = cg_blksfree(&header_);
        std::int64_t base = ffs_cgbase(&sb_, group_);
        std::uint32_t count = fragments_of(sb_, group_);
        // 0 if the map and the owners agree, 1 if only the map says free, 2 if only the owners do.
        // Behind the end of a short last group nothing may be marked free; `i < count` comes first
        // so that no owner is read there.
        auto state = [&](std::uint32_t i) {
            bool marked = bit(map, i), free = i < count && found_.owners[base + i] == 0;
            return marked == free ? 0 : marked ? 1 : 2;
        };
        // Goes from run to run of equal state: 0 0 1 1 1 2 gives two lines, for three fragments
        // and for one.
        for (std::uint32_t i = 0, end; i < std::uint32_t(sb_.fs_fpg); i = end) {
            int wrong = state(i);
            for (end = i + 1; end < std::uint32_t(sb_.fs_fpg) && state(end) == wrong;)
                end++;
            if (wrong)
                faults_.add("group ", group_, ": ", end - i, " fragments from ", base + i,
                            " are marked ", wrong == 1 ? "free, but in use" : "used, but free");
        }
    }

    void check_counters()
    {
        // Counts from the map on the disk, not from the owners, so a wrong map that
        // check_fragments has reported does not appear again as wrong counters.
        free_space found = count_free(sb_, cg_blksfree(&header_), fragments_of(sb_, group_));
        expect("cs_nbfree", header_.cg_cs.cs_nbfree, found.blocks);
        expect("cs_nffree", header_.cg_cs.cs_nffree, found.fragments);
        // A full run of fs_frag is a free block and belongs to cs_nbfree, so the lengths end one
        // below it.
        for (std::int32_t i = 1; i < sb_.fs_frag; i++)
            expect("cg_frsum[" + std::to_string(i) + "]", header_.cg_frsum[i], found.runs[i]);
        if (sb_.fs_contigsumsize <= 0)
            return;
        for (std::int32_t i = 1; i <= sb_.fs_contigsumsize; i++)
            expect("cluster sum " + std::to_string(i), cg_clustersum(&header_)[i],
                   found.block_runs[i]);
        if (!std::ranges::equal(found.block_map,
                                std::span(cg_clustersfree(&header_), found.block_map.size())))
            faults_.add("group ", group_, ": the map of free blocks is wrong");
    }

    const fs &sb_;
    const found_files &found_;
    const unnamed_files &unnamed_;
    fault_list &faults_;
    std::uint32_t group_;
    cg &header_;
    const csum &summary_;
};

} // namespace

void check_headers(std::span<std::uint8_t> disk, const fs &sb, fault_list &faults)
{
    for (std::uint32_t group = 0; group < sb.fs_ncg; group++) {
        const cg &header = *header_of(disk, sb, group);
        auto expect = [&](const char *field, std::int64_t is, std::int64_t least,
                          std::int64_t most) {
            if (is < least || is > most)
                faults.add("group ", group, ": ", field, " is ", is, ", not ", least, " to ", most);
        };
        // Without the magic number the other fields mean nothing, so the next group follows at
        // once.
        if (header.cg_magic != CG_MAGIC) {
            faults.add("group ", group, " has no header");
            continue;
        }
        // Whole blocks: a last group of 100 fragments, 8 to a block, has 12.
        std::int32_t blocks = static_cast<std::int32_t>(fragments_of(sb, group)) / sb.fs_frag;
        std::int32_t last_inode = sb.fs_ipg - 1;
        expect("cg_index", header.cg_index, group, group);
        expect("cg_rotor", header.cg_rotor, 0, sb.fs_fpg - 1);
        expect("cg_frotor", header.cg_frotor, 0, sb.fs_fpg - 1);
        if (sb.fs_contigsumsize > 0)
            expect("cg_nclusters", header.cg_nclusters, blocks, blocks);
        // In version 2 the inodes may be initialised in part. cg_initediblk says how many are, at
        // least one block of them, and cg_irotor has to stay among these: with 32 initialised, it
        // ends at 31.
        if (sb.fs_magic != FS_UFS1_MAGIC) {
            expect("cg_ninodes", header.cg_ninodes, sb.fs_ipg, sb.fs_ipg);
            expect("cg_initediblk", header.cg_initediblk, sb.fs_inopb, sb.fs_ipg);
            if (header.cg_initediblk % sb.fs_inopb != 0)
                faults.add("group ", group, ": cg_initediblk is no whole block");
            last_inode = header.cg_initediblk - 1;
        }
        expect("cg_irotor", header.cg_irotor, 0, last_inode);
        if (!has_room_for_maps(sb, header))
            faults.add("group ", group, ": the maps overlap or leave the header");
    }
}

void check_maps(std::span<std::uint8_t> disk, const fs &sb, const found_files &found,
                const unnamed_files &unnamed, fault_list &faults)
{
    csum_total total{};
    for (std::uint32_t group = 0; group < sb.fs_ncg; group++)
        map_check(disk, sb, found, unnamed, faults, group).run(total);

    auto expect = [&](const char *field, std::int64_t is, std::int64_t should) {
        if (is != should)
            faults.add("superblock: ", field, " is ", is, " in total, not ", should);
    };
    expect("cs_ndir", sb.fs_cstotal.cs_ndir, total.cs_ndir);
    expect("cs_nbfree", sb.fs_cstotal.cs_nbfree, total.cs_nbfree);
    expect("cs_nifree", sb.fs_cstotal.cs_nifree, total.cs_nifree);
    expect("cs_nffree", sb.fs_cstotal.cs_nffree, total.cs_nffree);
    // Nothing may be left waiting to be freed.
    expect("fs_pendingblocks", sb.fs_pendingblocks, 0);
    expect("fs_pendinginodes", sb.fs_pendinginodes, 0);
}

} // namespace volume
