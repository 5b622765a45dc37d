/*
 * Reads the header of one cylinder group through the buffer cache, refuses a damaged one, and then
 * searches and changes its free map while the counters follow. What a change adds goes to three
 * places: the header's own counters, the group's entry in the summary area, and the volume's
 * totals. The last two are shared by the groups, so changes need um_lock. A changed header leaves
 * with a delayed write when the object goes, or at once through write, which reads it anew so that
 * the object can be used further.
 */
#include "ufs/ffs/group.h"

#include <array>
#include <bit>
#include <span>

#include "kern/base/assert.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/bytes.h"
#include "lib/libkern/minmax.h"
#include "vfs/vnode/vnode_impl.h"

/* Bit k - 1: the byte of a map has a run of exactly k free fragments inside one block. */
using run_table = std::array<std::uint8_t, 256>;

// Runs do not cross from one block to the next. The byte 0x18 has bits 3 and 4 set: with 8
// fragments in a block that is one run of 2, giving 2, but with 4 it is two runs of 1, giving 1.
static consteval run_table make_run_table(unsigned frag)
{
    run_table table = {};
    for (unsigned byte = 0; byte < 256; byte++)
        for (unsigned at = 0, run = 0; at < 8; at++) {
            run = byte >> at & 1 ? run + 1 : 0;
            const bool ends = at % frag == frag - 1 || !(byte >> (at + 1) & 1);
            if (run > 0 && ends)
                table[byte] |= 1 << (run - 1);
            if (ends)
                run = 0;
        }
    return table;
}
static constexpr run_table run_tables[] = {make_run_table(1), make_run_table(2), make_run_table(4),
                                           make_run_table(8)}; /* by fs_fragshift */

/* What a damaged volume counts may be anywhere, and goes round then. A check sets it right. */
static void add_to_summary(disk_i32 &counter, int by)
{
    // Unsigned addition wraps, where a signed overflow would be undefined.
    counter = std::int32_t(std::uint32_t(counter) + std::uint32_t(by));
}

/* A part of a group's header, in bytes. */
struct map_range {
    // Counted from the header's start; `end` is the first byte behind the range.
    std::int64_t begin, end;
};

/* Of inodes, of free fragments, of runs of free blocks, and of free blocks. */
static std::array<map_range, 4> maps_of(const fs *fs, const cg *cgp)
{
    auto bits = [](std::int64_t begin, std::int64_t count) {
        return map_range{begin, begin + (count + 7) / 8};
    };
    const map_range inodes = bits(cgp->cg_iusedoff, fs->fs_ipg);
    const map_range fragments = bits(cgp->cg_freeoff, fs->fs_fpg);
    if (fs->fs_contigsumsize <= 0) {
        // An empty range at the header's very end overlaps nothing that ends inside the header, so
        // is_apart accepts it.
        const map_range none = {fs->fs_cgsize, fs->fs_cgsize};
        return {inodes, fragments, none, none};
    }
    /* There are no runs of 0 blocks, and another map may end where they would be counted. */
    const std::int64_t runs = cgp->cg_clustersumoff;
    // With fs_contigsumsize 16 the counts take bytes 4 to 67 from their offset. The 1ll keeps a
    // huge value from the disk from overflowing.
    return {inodes, fragments, map_range{runs + 4, runs + 4 * (fs->fs_contigsumsize + 1ll)},
            bits(cgp->cg_clusteroff, cgp->cg_nclusters)};
}

/* In the header's variable part, and apart from these maps, which would change with it. */
static bool is_apart(const fs *fs, map_range range, std::span<const map_range> maps)
{
    // Two ranges overlap if each begins before the other ends; maps that merely touch are fine.
    for (const map_range &map : maps)
        if (range.begin < map.end && map.begin < range.end)
            return false;
    return range.begin >= std::int64_t{offsetof(cg, cg_maps)} && range.end <= fs->fs_cgsize;
}

static bool has_room_for_maps(const fs *fs, const cg *cgp)
{
    const auto maps = maps_of(fs, cgp);
    // Comparing a map with those before it covers each pair once.
    for (std::size_t i = 0; i < maps.size(); i++)
        if (!is_apart(fs, maps[i], {maps.data(), i}))
            return false;
    return true;
}

/* The last group may be shorter, and the map's last byte longer than the group. */
static bool has_free_behind_end(const fs *fs, cg *header, std::uint32_t index)
{
    // A set bit there would be given out as a fragment that the group does not have, as find_run
    // scans whole bytes. With 1004 fragments to a group and 100 left for the last one, bits 100 to
    // 1007 must be clear.
    const std::int64_t fpg = fs->fs_fpg;
    const std::uint8_t *map = cg_blksfree(header);
    for (std::int64_t at = min(fpg, fs->fs_size - index * fpg); at < fpg || at % 8 != 0; at++)
        if (map[at / 8] >> at % 8 & 1)
            return true;
    return false;
}

/* Everything that is used as an index later on, and as an address. */
static bool is_sound(const fs *fs, const cg *cgp, std::uint32_t index)
{
    /* The oldest format has its magic number further back, where a short header has ended. */
    if (cg_is_old(cgp) && fs->fs_cgsize < std::int32_t(offsetof(ocg, cg_free)))
        return false;
    if (!cg_chkmagic(cgp) || std::uint32_t(cgp->cg_index) != index)
        return false;
    cg *header = const_cast<cg *>(cgp);
    const std::uint32_t fpg = fs->fs_fpg, ipg = fs->fs_ipg;
    // A negative rotor turns into a huge unsigned number, so one comparison refuses both ends.
    if (std::uint32_t(cgp->cg_rotor) >= fpg || std::uint32_t(cgp->cg_frotor) >= fpg ||
        std::uint32_t(cgp->cg_irotor) >= ipg)
        return false;
    auto reserved_inodes_used = [&] { return index > 0 || (cg_inosused(header)[0] & 7) == 7; };
    // Here the places are fixed: 256 bytes of inode map allow 2048 inodes at most. The free map's
    // size must be checked before has_free_behind_end reads it.
    if (cg_is_old(cgp))
        return reserved_inodes_used() && ipg <= 8 * sizeof(ocg::cg_iused) &&
               fs->fs_contigsumsize <= 0 &&
               std::int64_t{offsetof(ocg, cg_free)} + (fpg + 7) / 8 <= fs->fs_cgsize &&
               !has_free_behind_end(fs, header, index);
    // The counts of runs are accessed as 32-bit numbers, hence the alignment. The group cannot
    // have more blocks than its fragments make: 4096 of them, 8 to a block, are 512.
    if (fs->fs_contigsumsize > 0 && (std::uint32_t(cgp->cg_nclusters) > fpg >> fs->fs_fragshift ||
                                     cgp->cg_clustersumoff % 4 != 0))
        return false;
    // The order matters: the two later checks read maps at offsets from the disk, which
    // has_room_for_maps must have accepted first.
    if (!has_room_for_maps(fs, cgp) || !reserved_inodes_used() ||
        has_free_behind_end(fs, header, index))
        return false;
    return fs->fs_magic != FS_UFS2_MAGIC ||
           (std::uint32_t(cgp->cg_initediblk) <= ipg && std::uint32_t(cgp->cg_ninodes) <= ipg &&
            cgp->cg_initediblk % fs->fs_inopb == 0);
}

// A constructor returns nothing, so the outcome of read stays in error_. As read uses ump_ and
// fs_, the class must declare these before error_.
cylinder_group::cylinder_group(ufsmount *ump, std::uint32_t index)
    : ump_(ump), fs_(ump->um_fs), error_(read(index))
{
}

int cylinder_group::read(std::uint32_t index)
{
    const daddr_t block = ffs_fragtodb(fs_, ffs_cgtod(fs_, index));
    if (int error =
            bread(ump_->um_devvp, block, fs_->fs_cgsize, B_MODIFY | B_KEEPS_SOUND, bp_.out()))
        return error;
    cgp_ = reinterpret_cast<cg *>(bp_.bytes());
    // The mark stays with the buffer, so the checks below run once and not at each use of a cached
    // header.
    if (bp_->b_flags & B_SOUND)
        return 0;
    /* The disk may have an older header, which would give away again what is in use. */
    const bool may_be_old = VNODE_TO_VIMPL(ump_->um_devvp)->vi_losses != ump_->um_losses;
    if (may_be_old || !is_sound(fs_, cgp_, index)) {
        // It goes back without the mark, so a later read of this buffer meets the checks again.
        bp_.release();
        return ffs_damaged(ump_, "cylinder group %u", index);
    }
    bp_->b_flags |= B_SOUND;
    return 0;
}

// Just a header that set_changed has marked is written. bdwrite takes the buffer over, hence keep.
cylinder_group::~cylinder_group()
{
    if (bp_ && changed_)
        bdwrite(bp_.keep());
}

int cylinder_group::write()
{
    // bwrite gives the buffer away, and cgp_ points into it, so the number must be fetched before.
    const std::uint32_t index = std::uint32_t(cgp_->cg_index);
    // Cleared first, so that the destructor writes nothing more if the write or the new read
    // fails.
    changed_ = false;
    error_ = bwrite(bp_.keep());
    // The header may lie elsewhere in memory now: pointers into it from before the call are stale.
    if (error_ == 0)
        error_ = read(index);
    return error_;
}

void cylinder_group::set_changed()
{
    changed_ = true;
    cgp_->cg_old_time = std::int32_t(time_second);
    // In the oldest format the place of cg_time, byte 136, lies within cg_btot, and a time stored
    // there would spoil a counter.
    if (!cg_is_old(cgp_) &&
        (fs_->fs_magic != FS_UFS1_MAGIC || fs_->fs_old_flags & FS_FLAGS_UPDATED))
        cgp_->cg_time = time_second;
}

// The fragments must lie in one byte of the map. For 3 from number 10, byte 1 is shifted by 2 and
// compared under the mask 7.
bool cylinder_group::all_are(std::int32_t from, int count, bool free) const
{
    const unsigned wanted = (1u << count) - 1;
    const unsigned bits = free_map()[from / 8] >> from % 8 & wanted;
    return bits == (free ? wanted : 0);
}

// The range must lie in one block and be wholly in the other state, since the bits are flipped.
// The block's old pattern is taken out of the counters and the new one put in: if 3 fragments go
// from the start of a free block of 8, cs_nbfree loses 1, cs_nffree gains 5 and cg_frsum[5] gains
// 1.
void cylinder_group::change(std::int32_t from, int count, bool become_free)
{
    KASSERT(mutex_owned(&ump_->um_lock));
    KASSERT(all_are(from, count, !become_free));
    const std::int32_t block = from & ~(fs_->fs_frag - 1);
    std::uint8_t &byte = free_map()[from / 8];
    count_run(block, ffs_block_bits(fs_, free_map(), block), -1);
    byte ^= ((1u << count) - 1) << from % 8;
    count_run(block, ffs_block_bits(fs_, free_map(), block), +1);
    fs_->fs_fmod = 1;
    set_changed();
}

// With 8 fragments to a block, 5 to 30 goes in three steps: 5 to 7 by change, the two blocks 8 to
// 23 together, and 24 to 29 by change. Counting blocks together joins their neighbours' runs once
// and not block by block.
void cylinder_group::free_run(std::int32_t from, std::int32_t end)
{
    const int frag = fs_->fs_frag;
    while (from < end) {
        const int blocks = from % frag == 0 ? (end - from) / frag : 0;
        const int count = blocks > 1 ? blocks * frag : min(end - from, frag - from % frag);
        if (blocks > 1) {
            // The blocks must be in use until now and um_lock must be held, as for change:
            // count_cluster flips their bits in its own map.
            for (std::int32_t at = from; at < from + count; at += frag)
                free_map()[at / 8] |= ffs_block_mask(fs_) << at % 8;
            count_blocks(from, blocks, +1);
            fs_->fs_fmod = 1;
            set_changed();
        } else {
            change(from, count, true);
        }
        from += count;
    }
}

/* Whole blocks that lie together are free, or a single one is no more. */
void cylinder_group::count_blocks(std::int32_t from, int count, int by)
{
    csum &summary = fs_->fs_csp[cgp_->cg_index];
    add_to_summary(cgp_->cg_cs.cs_nbfree, by * count);
    add_to_summary(summary.cs_nbfree, by * count);
    fs_->fs_cstotal.cs_nbfree += by * count;
    count_cluster(from >> fs_->fs_fragshift, count, by);
    if (fs_->fs_magic == FS_UFS1_MAGIC)
        for (int i = 0; i < count; i++)
            count_rotation(from + i * fs_->fs_frag, by);
}

/* The block has these free fragments, or has them no more. */
void cylinder_group::count_run(std::int32_t block, unsigned bits, int by)
{
    csum &summary = fs_->fs_csp[cgp_->cg_index];
    // A wholly free block counts as a block, and its fragments appear neither in cs_nffree nor in
    // cg_frsum.
    if (bits == ffs_block_mask(fs_)) {
        count_blocks(block, 1, by);
        return;
    }
    const int fragments = by * std::popcount(bits);
    add_to_summary(cgp_->cg_cs.cs_nffree, fragments);
    add_to_summary(summary.cs_nffree, fragments);
    fs_->fs_cstotal.cs_nffree += fragments;
    // The loop goes one step past the highest bit to close a run that ends there. The bits 0xCE
    // hold runs of 3 and 2, so cg_frsum[3] and cg_frsum[2] change by one each, and cs_nffree by 5.
    for (int run = 0; bits != 0 || run > 0; bits >>= 1) {
        if (bits & 1) {
            run++;
        } else {
            if (run > 0)
                add_to_summary(cgp_->cg_frsum[run], by);
            run = 0;
        }
    }
}

/* Whole blocks join the runs on both their sides, or one parts them. */
void cylinder_group::count_cluster(std::int32_t block, int count, int by)
{
    const int longest = fs_->fs_contigsumsize;
    if (longest <= 0 || block >= cgp_->cg_nclusters)
        return;
    const std::int32_t end = min(block + count, std::int32_t{cgp_->cg_nclusters});
    std::uint8_t *map = cg_clustersfree(cgp_);
    disk_i32 *runs = cg_clustersum(cgp_);
    auto is_free = [map](std::int32_t at) { return map[at / 8] >> at % 8 & 1; };
    // Flipping serves both directions, but needs `by` to agree with the state the blocks had.
    for (std::int32_t at = block; at < end; at++)
        map[at / 8] ^= 1 << at % 8;

    // Looking further than `longest` would change nothing, as longer runs share the last counter.
    int behind = 0, before = 0;
    while (behind < longest && end + behind < cgp_->cg_nclusters && is_free(end + behind))
        behind++;
    while (before < longest && block - 1 - before >= 0 && is_free(block - 1 - before))
        before++;
    // If 2 blocks become free between runs of 3 and 4, runs[9] gains one while runs[3] and runs[4]
    // lose one. When one is taken from between them, `by` is -1: runs[8] loses one and the two
    // parts gain one each.
    add_to_summary(runs[min(before + (end - block) + behind, longest)], by);
    if (before > 0)
        add_to_summary(runs[before], -by);
    if (behind > 0)
        add_to_summary(runs[behind], -by);

    // The highest length still counted, or 0 if there is none; runs[0] is not read.
    int most = longest;
    while (most > 0 && runs[most] == 0)
        most--;
    fs_->fs_maxcluster[cgp_->cg_index] = most;
}

/* The oldest volumes also count free blocks by where they pass under the disk's heads. */
void cylinder_group::count_rotation(std::int32_t at, int by)
{
    if (fs_->fs_magic != FS_UFS1_MAGIC || fs_->fs_old_flags & FS_FLAGS_UPDATED ||
        fs_->fs_old_spc <= 0)
        return;
    // `at` is relative to the group, and so are the sector and the cylinder.
    const std::int64_t sector = ffs_fragtodb(fs_, at);
    const std::int32_t cylinder = std::int32_t(sector / fs_->fs_old_spc);
    const int positions = fs_->fs_old_nrpos;
    int position = 0;
    if (positions > 1 && fs_->fs_old_nsect > 0 && fs_->fs_old_npsect > 0) {
        const std::int64_t s = sector % fs_->fs_old_spc, per_track = fs_->fs_old_nsect;
        // With 32 sectors to a track, 8 positions, interleave 1 and no skew, sector 100 of a
        // cylinder is the fourth after the start of its track, and 4 * 8 / 32 gives position 1.
        position =
            int((s % per_track * fs_->fs_old_interleave + s / per_track * fs_->fs_old_trackskew) %
                per_track * positions / fs_->fs_old_npsect);
    }
    // The geometry comes from the disk, so the result is checked before it becomes an index.
    if (position < 0 || position >= max(positions, 1))
        return;
    if (cg_is_old(cgp_)) {
        auto *old = reinterpret_cast<ocg *>(cgp_);
        if (cylinder < std::int32_t(std::size(old->cg_btot)) && position < 8) {
            add_to_summary(old->cg_btot[cylinder], by);
            old->cg_b[cylinder][position] += by;
        }
        return;
    }
    const std::int64_t total = cgp_->cg_old_btotoff + 4ll * cylinder;
    // A row of 16-bit counters for each cylinder: with 8 positions, cylinder 2 and position 1 are
    // at 2 * 17 = 34 bytes from cg_old_boff.
    const std::int64_t count =
        cgp_->cg_old_boff + 2 * (std::int64_t{cylinder} * max(positions, 1) + position);
    const auto maps = maps_of(fs_, cgp_);
    // is_sound does not look at these two offsets. Where they are misaligned or would hit a map,
    // the counters are left alone.
    if (total % 4 || count % 2 || !is_apart(fs_, {total, total + 4}, maps) ||
        !is_apart(fs_, {count, count + 2}, maps))
        return;
    char *header = reinterpret_cast<char *>(cgp_);
    add_to_summary(*reinterpret_cast<disk_i32 *>(header + total), by);
    *reinterpret_cast<disk_i16 *>(header + count) += by;
}

// Both numbers may be negative. The map of inodes is not touched here; its bit is the caller's to
// change.
void cylinder_group::count_inodes(int free, int directories)
{
    KASSERT(mutex_owned(&ump_->um_lock));
    csum &summary = fs_->fs_csp[cgp_->cg_index];
    add_to_summary(cgp_->cg_cs.cs_nifree, free);
    add_to_summary(summary.cs_nifree, free);
    fs_->fs_cstotal.cs_nifree += free;
    if (directories != 0) {
        add_to_summary(cgp_->cg_cs.cs_ndir, directories);
        add_to_summary(summary.cs_ndir, directories);
        fs_->fs_cstotal.cs_ndir += directories;
    }
    fs_->fs_fmod = 1;
    set_changed();
}

// Finds a free run of exactly `length`, from 1 to fs_frag; longer ones do not count. The search
// starts at the byte that holds `from`, so the result may lie a little before it. Returns -1 if
// the group has no such run.
std::int32_t cylinder_group::find_run(std::int32_t from, int length)
{
    const std::uint8_t *map = free_map(), *table = run_tables[fs_->fs_fragshift].data();
    const unsigned bytes = (fs_->fs_fpg + 7) / 8, start = from / 8;
    const int wanted = 1 << (length - 1);
    // scanc returns how many bytes were left at the match, or 0. With 512 bytes and a start at
    // 100, 392 left means byte 120.
    unsigned at = bytes - unsigned(scanc(bytes - start, map + start, table, wanted));
    if (at == bytes) {
        // Round to the front of the map, up to and including the first byte searched.
        const unsigned before = min(start + 1, bytes);
        at = before - unsigned(scanc(before, map, table, wanted));
        if (at == before)
            return -1;
    }
    // The start of a byte within the map is below fs_fpg, as is_sound demands. This alone does not
    // mark the header as changed.
    cgp_->cg_frotor = std::int32_t(at * 8);

    /* The first such run of the byte's blocks. */
    for (int block = 0; block < 8; block += fs_->fs_frag) {
        // For length 2 the bits 0x6E first give a run of 3 at position 1, which is skipped, then
        // one of 2 at position 5, which is returned.
        unsigned bits = ffs_block_bits(fs_, map, std::int32_t(at * 8) + block);
        for (int position = 0; bits != 0;) {
            const int gap = std::countr_zero(bits), run = std::countr_one(bits >> gap);
            position += gap;
            if (run == length)
                return std::int32_t(at * 8) + block + position;
            position += run;
            // A shift by the full 32 bits would be undefined.
            bits = gap + run < 32 ? bits >> (gap + run) : 0;
        }
    }
    return -1;
}
