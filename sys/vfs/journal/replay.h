/*
 * Reading a journal back after the system stopped without warning.
 *
 * The log is read once, to learn where in it the newest contents of each block are. While the
 * replay is open, these contents can be written to their homes, or be read in place of what is
 * there. The list of files without a name outlives it: somebody has to remove them.
 */
#pragma once

#include "lib/libkern/list.h"
#include "vfs/journal/place.h"
#include "vfs/mount/mount.h"

/* Where a unit of the device, 1 << wr_fs_dev_bshift bytes, stands in the log. */
struct replay_block {
    list_link<replay_block> wb_hash;
    daddr_t wb_blk;
    off_t wb_off;
};

struct replay_inode {
    std::uint32_t wr_inumber;
    std::uint32_t wr_imode;
};

struct wapbl_replay {
    using block_list = list<replay_block, &replay_block::wb_hash>;

    vnode *wr_devvp;
    daddr_t wr_logpbn;
    daddr_t wr_volume_end;
    int wr_log_dev_bshift;
    int wr_fs_dev_bshift;
    off_t wr_circ_off;
    off_t wr_circ_size;
    std::uint32_t wr_generation;
    std::uint8_t *wr_scratch; /* while it is open */
    block_list *wr_blkhash;
    unsigned long wr_blkhashmask;
    int wr_blkhashcnt;
    off_t wr_inodeshead; /* the log's part with the list of files */
    off_t wr_inodestail;
    int wr_inodescnt;
    replay_inode *wr_inodes;
};

extern "C" {
/* EINVAL: no journal can be there; EFTYPE: there is none, or it makes no sense. */
int wapbl_replay_start(wapbl_replay **, const journal_place *);
int wapbl_replay_write(wapbl_replay *, vnode *device);
void wapbl_replay_stop(wapbl_replay *);
void wapbl_replay_free(wapbl_replay *);

bool wapbl_replay_isopen1(wapbl_replay *);
bool wapbl_replay_can_read(wapbl_replay *, daddr_t, long length);
bool wapbl_replay_has_all(wapbl_replay *, daddr_t, long length);
int wapbl_replay_read(wapbl_replay *, void *data, daddr_t, long length);
}
