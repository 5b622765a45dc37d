/* What the files of this room share. */
#pragma once

#include "io/mbuf/mbuf.h"

struct percpu;

struct mbuf_cluster {
    char bytes[MCLBYTES];
};

struct mbuf_block {
    char bytes[MBLOCKBYTES];
};

struct mbuf_large {
    char bytes[MLARGEBYTES];
};

extern "C" {
extern pool_cache_of<mbuf_cluster> *mcl_cache;
extern pool_cache_of<mbuf_block> *block_cache;
extern pool_cache_of<mbuf_large> *large_cache;
extern percpu *mbstat_percpu; /* on each CPU: by type, the mbufs it got less those it freed */

/* As m_split(), but the rest gets no packet header. */
mbuf *m_split_plain(mbuf *, int length, int how);
}
