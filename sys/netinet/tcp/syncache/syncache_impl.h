/* The parts of the SYN cache. */
#pragma once

#include "netinet/tcp/input/segment.h"

extern "C" {
syn_cache *syn_cache_new();
void syn_cache_insert(syn_cache *, tcpcb *listener);
void syn_cache_rm(syn_cache *);
void syn_cache_discard(syn_cache *); /* one that is in no list */

/* Who asked for a connection between these. */
syn_cache *syn_cache_lookup(in_addr foreign, std::uint16_t fport, in_addr local,
                            std::uint16_t lport);

int syn_cache_respond(syn_cache *); /* sends the SYN|ACK */
}
