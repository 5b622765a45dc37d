/* What the parts of the buffer cache tell each other. */
#pragma once

#include "kern/buffer/buf.h"

enum bufqueue_id : int {
    BQ_LOCKED = 0, /* the journal has them */
    BQ_LRU = 1,
    BQ_AGE = 2, /* to be used again first; those without valid data in front */
    BQ_COUNT = 3,
};

struct bufqueue {
    tailq<buf, &buf::b_freelink> bq_head;
    std::uint64_t bq_bytes;
    buf *bq_cursor; /* where a listing is; null when that one has left */
};

struct sysctl_request;
struct sysctlnode;

extern "C" {
extern bufqueue bufqueues[BQ_COUNT];
extern kcondvar needbuffer_cv;
extern unsigned bufmem; /* bytes of all buffers */
extern unsigned bufmem_hiwater;
extern unsigned bufmem_lowater;
extern unsigned bufcache; /* percent of memory */
extern int bufs_out;      /* records that there are */

void bio_init();
void buf_set_watermarks(unsigned long memory);
void buf_create_nodes();
}

/* Call the function for each chain of the hash table, with bufcache_lock, until it returns false.
 */
unsigned buf_hash_size();
unsigned buf_hash_chain_length(unsigned index);
