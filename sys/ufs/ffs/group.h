/*
 * The header of a cylinder group, while somebody changes it.
 *
 * Free space is one bit for each fragment. The counters say the same once more: how many blocks
 * are free, how many fragments outside of them, how many runs of each length; in the group's
 * header, in the summary, and in the totals. change() keeps all of them true.
 */
#pragma once

#include "ufs/ffs/ffs.h"
#include "uvm/pager/buf.h"

/* The bits of one block: 1 is a free fragment. `at` is the block's first one, in the group. */
inline unsigned ffs_block_mask(const fs *fs)
{
    return (1u << fs->fs_frag) - 1;
}
inline unsigned ffs_block_bits(const fs *fs, const std::uint8_t *map, std::int32_t at)
{
    return map[at / 8] >> at % 8 & ffs_block_mask(fs);
}

class cylinder_group
{
public:
    /* Reads the header, and looks whether it can be one. */
    cylinder_group(ufsmount *, std::uint32_t index);
    ~cylinder_group(); /* what was changed is written later */
    cylinder_group(const cylinder_group &) = delete;
    cylinder_group &operator=(const cylinder_group &) = delete;

    int error() const { return error_; }
    cg *operator->() const { return cgp_; }
    cg *header() const { return cgp_; }
    std::uint8_t *inodes_used() const { return cg_inosused(cgp_); }
    std::uint8_t *free_map() const { return cg_blksfree(cgp_); }

    void set_changed(); /* before a change */
    /* At once. Then the header is looked at anew, which others may have changed meanwhile. */
    int write();

    /* Fragments of one block are taken or become free, as the group counts them. */
    void change(std::int32_t from, int count, bool become_free) REQUIRES(ump_->um_lock);
    void free_run(std::int32_t from, std::int32_t end) REQUIRES(ump_->um_lock); /* of any length */
    bool all_are(std::int32_t from, int count, bool free) const;
    void count_inodes(int free, int directories) REQUIRES(ump_->um_lock);

    /* The next run of exactly so many free fragments; a whole block is one, too. -1: none. */
    std::int32_t find_run(std::int32_t from, int length);

private:
    int read(std::uint32_t index);
    void count_run(std::int32_t block, unsigned bits, int by);
    void count_blocks(std::int32_t from, int count, int by);
    void count_cluster(std::int32_t block, int count, int by);
    void count_rotation(std::int32_t at, int by);

    ufsmount *const ump_;
    fs *const fs_;
    buf_guard bp_;
    cg *cgp_ = nullptr;
    int error_;
    bool changed_ = false;
};

/*
 * Tries groups until one has what is wanted: the preferred one, then ever farther ones, then all.
 * Only the first is told a preferred place. A group that cannot be read gives its error as a
 * negative number, which is the answer if no other group has anything.
 */
template <class Try>
std::int64_t ffs_hashalloc(const fs *fs, std::uint32_t preferred, std::int64_t place,
                           bool nowhere_else, Try try_group)
{
    std::int64_t found = try_group(preferred, place), failure = found;
    if (found > 0 || nowhere_else)
        return found;
    auto has_it = [&](std::uint32_t group) {
        found = try_group(group, 0);
        failure = found < 0 ? found : failure;
        return found > 0;
    };

    const std::uint32_t groups = fs->fs_ncg;
    std::uint32_t group = preferred;
    for (std::uint32_t step = 1; step < groups; step *= 2) {
        group = (group + step) % groups;
        if (has_it(group))
            return found;
    }
    group = preferred + 1;
    for (std::uint32_t i = 2; i < groups; i++)
        if (has_it(++group % groups))
            return found;
    return failure;
}
