/* What the parts of the buffer cache tell each other. */
#pragma once

#include "uvm/pager/buf.h"
#include "vfs/journal/journal.h"

enum bufqueue_id : int {
    BQ_LOCKED = 0, /* the journal has them */
    BQ_LRU = 1,
    BQ_AGE = 2, /* to be used again first; those without valid data in front */
    BQ_COUNT = 3,
};

struct bufqueue {
    tailq<buf, &buf::b_freelink> bq_head;
    vsize_t bq_bytes;
    buf *bq_cursor; /* where a listing is; null when that one has left */
};

extern "C" {
extern bufqueue bufqueues[BQ_COUNT];
extern kcondvar needbuffer_cv;
extern unsigned bufmem; /* bytes of all buffers */
extern unsigned bufmem_hiwater;
extern unsigned bufmem_lowater;
extern unsigned bufcache; /* percent of memory */
extern int bufs_out;      /* records that there are */

void bio_init();
void keep_changes(buf *bp) REQUIRES(bufcache_lock, bp->b_objlock); /* whose write has failed */
void buf_set_watermarks(unsigned long memory);
void buf_create_nodes();
}

/* Where a block is not in memory, or not free: wait for it, and then as bread() does. */
int read_block(vnode *, daddr_t block, int size, int flags, buf **);
int finish_read(buf *, int flags, buf **);

/* A mount counts its transfers, of both kinds each. */
inline void count_transfer(vnode *vp, std::uint64_t statvfs::*sync, std::uint64_t statvfs::*async,
                           bool is_async)
{
    if (mount *mp = mount_of_blocks(vp))
        (mp->mnt_stat.*(is_async ? async : sync))++;
}

/* The chains of the hash table, and the buffers on one. Without bufcache_lock. */
unsigned buf_hash_size();
unsigned buf_hash_chain_length(unsigned index);
