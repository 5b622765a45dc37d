/* Runs of a file's blocks that lie together on its device. */
#pragma once

#include "vfs/vnode/vnode.h"

struct block_run {
    vnode *devvp;
    daddr_t blkno; /* on the device */
    std::size_t length;
    bool is_hole;
};

int genfs_next_run(vnode *, off_t, std::size_t most, block_run *);
/* A run as a piece of a transfer, or as the whole of it. */
void genfs_start_run(buf *master, std::size_t from, const block_run &);
