/* The parts of the SYN cache. */
#pragma once

#include "netinet/tcp/input/segment.h"

extern "C" {
syn_cache *syn_cache_new();
void syn_cache_insert(syn_cache *, tcpcb *listener) REQUIRES(softnet_lock);
void syn_cache_rm(syn_cache *) REQUIRES(softnet_lock);
void syn_cache_discard(syn_cache *); /* one that is in no list */

int syn_cache_respond(syn_cache *) REQUIRES(softnet_lock); /* sends the SYN|ACK */
}

struct syn_cache_bucket {
    tailq<syn_cache, &syn_cache::sc_bucket_link> entries; /* oldest first */
    int count;
};

syn_cache_bucket *syn_cache_bucket_of(const syn_cache_ends &) REQUIRES(softnet_lock);

inline syn_cache_ends ends_of(const tcp_segment &seg)
{
    return {seg.ip->ip_src, seg.ip->ip_dst, seg.th->th_sport, seg.th->th_dport};
}

/* Who asked for a connection between these, with numbers that fit. */
template <class Fits>
syn_cache *syn_cache_lookup(const syn_cache_ends &ends, Fits fits) REQUIRES(softnet_lock)
{
    for (syn_cache &sc : syn_cache_bucket_of(ends)->entries) {
        if (sc.sc_ends == ends && fits(sc))
            return &sc;
    }
    return nullptr;
}
