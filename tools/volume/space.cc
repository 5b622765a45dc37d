/*
 * Hands out the space of a new volume and writes the bookkeeping that goes with it. The
 * constructor lays out each group's maps, with the metadata taken and the rest free. take and
 * take_inode then only go forward, as nothing is ever given back. finish turns the state of the
 * groups into counters, totals and superblocks; it adds to the totals, so it must run once, after
 * all other calls. The superblock here is a copy: the caller's own never gets the totals.
 */
#include "space.h"

#include <algorithm>
#include <cstring>
#include <random>
#include <stdexcept>

#include "counts.h"
#include "geometry.h"
#include "image.h"

namespace volume
{

/* Inodes that were never used have a generation too. */
template <class Inode>
static void set_generations(Inode *inode, std::uint32_t count, std::uint32_t seed)
{
    // This generator treats a seed of 0 as 1, so without the addition groups 0 and 1 would get the
    // same numbers.
    std::minstd_rand random(seed + 1);
    for (; count > 0; count--, inode++)
        inode->gen = static_cast<std::uint32_t>(random());
}

space::space(std::span<std::uint8_t> disk, const fs &sb) : disk_(disk), sb_(sb), groups_(sb.fs_ncg)
{
    map_places places = places_of_maps(sb);
    for (std::uint32_t i = 0; i < sb.fs_ncg; i++) {
        cg *header = record_at<cg>(disk, ffs_cgtod(&sb, i) << sb.fs_fshift);
        header->cg_magic = CG_MAGIC;
        header->cg_index = i;
        header->cg_old_btotoff = header->cg_old_boff = header->cg_iusedoff = places.inodes_used;
        header->cg_freeoff = places.fragments_free;
        header->cg_clustersumoff = places.cluster_sums;
        header->cg_clusteroff = places.clusters_free;
        header->cg_nextfreeoff = places.end;
        header->cg_ninodes = sb.fs_ipg;
        header->cg_nclusters = fragments_of(sb, i) / sb.fs_frag;

        groups_[i].header = header;
        // Behind the metadata if that begins at fragment 0. Otherwise blocks before it are usable,
        // so the search starts at 0, and take_from steps over the metadata because its bits are
        // clear.
        groups_[i].next_block = metadata_of(sb, i).begin == 0 ? metadata_of(sb, i).end : 0;
        for (std::uint32_t f = 0; f < fragments_of(sb, i); f++)
            set_bit(cg_blksfree(header), f, true);
        take_fragments(groups_[i], metadata_of(sb, i).begin, metadata_of(sb, i).end);
    }

    // Group 0 begins at the volume's fragment 0, so this address is also an index into its map. If
    // the summary ends inside a block, the rest of that block stays free but is never handed out,
    // as take_from looks for whole free blocks.
    std::uint32_t summary = static_cast<std::uint32_t>(sb.fs_csaddr);
    take_fragments(groups_[0], summary, summary + sb.fs_cssize / sb.fs_fsize);

    /* The first two inode numbers mean something else. */
    for (std::uint32_t ino = 0; ino < UFS_ROOTINO; ino++)
        take_inode(0, false);
}

void space::take_fragments(group_state &group, std::uint32_t first, std::uint32_t end)
{
    for (; first < end; first++)
        set_bit(cg_blksfree(group.header), first, false);
}

std::int64_t space::take(std::uint32_t group, std::uint32_t fragments)
{
    for (std::uint32_t i = 0; i < sb_.fs_ncg; i++) {
        if (std::int64_t found = take_from((group + i) % sb_.fs_ncg, fragments))
            return found;
    }
    throw std::runtime_error("the volume is too small for its files");
}

/* 0: the group is full. */
std::int64_t space::take_from(std::uint32_t number, std::uint32_t fragments)
{
    group_state &group = groups_[number];
    std::uint32_t per_block = sb_.fs_frag, first = 0, rest = 0;

    // The smallest rest that suffices goes first, which saves whole blocks. A request for a whole
    // block skips this, since rests are always shorter.
    for (std::uint32_t size = fragments; size < per_block && rest == 0; size++) {
        if (!group.rests[size].empty()) {
            first = group.rests[size].back();
            group.rests[size].pop_back();
            rest = size;
        }
    }
    if (rest == 0) {
        // A last block that is not whole is left alone: of 1003 fragments, with 8 to a block, 1000
        // are searched.
        std::uint32_t end = fragments_of(sb_, number) / per_block * per_block;
        const std::uint8_t *map = cg_blksfree(group.header);
        auto is_free = [&](std::uint32_t block) {
            for (std::uint32_t i = 0; i < per_block; i++) {
                if (!bit(map, block + i))
                    return false;
            }
            return true;
        };
        while (group.next_block < end && !is_free(group.next_block))
            group.next_block += per_block;
        if (group.next_block == end)
            return 0;
        first = group.next_block;
        group.next_block += per_block;
        rest = per_block;
    }
    take_fragments(group, first, first + fragments);
    // With 8 fragments to a block, a request for 3 leaves 5; a later one for 2 takes these from
    // rests[5] and puts 3 into rests[3]. A rest always reaches to the end of its block, so no
    // piece crosses into the next.
    if (rest > fragments)
        group.rests[rest - fragments].push_back(first + fragments);
    return ffs_cgbase(&sb_, number) + first;
}

// Inodes go out in order, so next_inode is also the number in use, on which finish_group relies.
// With 1000 to a group, index 5 of group 1 is inode 1005.
std::uint32_t space::take_inode(std::uint32_t group, bool directory)
{
    std::uint32_t per_group = sb_.fs_ipg;
    for (std::uint32_t i = 0; i < sb_.fs_ncg; i++, group++) {
        group_state &from = groups_[group % sb_.fs_ncg];
        if (from.next_inode == per_group)
            continue;
        std::uint32_t index = from.next_inode++;
        set_bit(cg_inosused(from.header), index, true);
        from.header->cg_cs.cs_ndir = from.header->cg_cs.cs_ndir + directory;
        return group % sb_.fs_ncg * per_group + index;
    }
    throw std::runtime_error("the volume has too few inodes for its files");
}

void space::finish_group(std::uint32_t number, std::int64_t time)
{
    cg *header = groups_[number].header;
    std::uint32_t used = groups_[number].next_inode, per_group = sb_.fs_ipg;

    count_group(sb_, header, fragments_of(sb_, number));
    header->cg_time = time;
    header->cg_old_time = static_cast<std::int32_t>(time);
    header->cg_cs.cs_nifree = per_group - used;

    /* The kernel prepares the inodes of the second version one block at a time. */
    auto *inodes = record_at<std::uint8_t>(disk_, ffs_cgimin(&sb_, number) << sb_.fs_fshift);
    if (sb_.fs_magic == FS_UFS1_MAGIC) {
        set_generations(reinterpret_cast<ufs1_dinode *>(inodes), per_group, number);
    } else {
        std::uint32_t per_block = sb_.fs_inopb;
        // One block more than the used inodes need, as far as the group goes: with 128 to a block,
        // 130 used make 256 ready, and so do 128.
        std::uint32_t ready = std::min(per_group, (used / per_block + 1) * per_block);
        header->cg_initediblk = ready;
        set_generations(reinterpret_cast<ufs2_dinode *>(inodes), ready, number);
    }

    record_at<csum>(disk_, sb_.fs_csaddr << sb_.fs_fshift)[number] = header->cg_cs;
    add(sb_.fs_cstotal, header->cg_cs);
}

void space::finish(std::int64_t time)
{
    // The groups come first, because their counts make up the totals in the superblock and its
    // copies.
    for (std::uint32_t group = 0; group < sb_.fs_ncg; group++)
        finish_group(group, time);

    const csum_total &total = sb_.fs_cstotal;
    sb_.fs_time = time;
    sb_.fs_old_time = static_cast<std::int32_t>(time);
    sb_.fs_old_cstotal.cs_ndir = static_cast<std::int32_t>(total.cs_ndir);
    sb_.fs_old_cstotal.cs_nbfree = static_cast<std::int32_t>(total.cs_nbfree);
    sb_.fs_old_cstotal.cs_nifree = static_cast<std::int32_t>(total.cs_nifree);
    sb_.fs_old_cstotal.cs_nffree = static_cast<std::int32_t>(total.cs_nffree);

    *record_at<fs>(disk_, sb_.fs_sblockloc) = sb_;
    for (std::uint32_t group = 0; group < sb_.fs_ncg; group++) {
        std::int64_t copy = ffs_cgstart(&sb_, group) + sb_.fs_sblkno;
        *record_at<fs>(disk_, copy << sb_.fs_fshift) = sb_;
    }
}

} // namespace volume
