/*
 * The SYN cache: who asked a listening socket for a connection, and has not answered the answer.
 * Each is a small entry, from which the SYN|ACK is sent and sent again. Only the acknowledgement of
 * that makes a socket. When there are too many, the oldest ones go.
 *
 * Who begins anew from the same port, with another number, has another entry: the old one may be
 * a stranger's, or his may be the new one.
 *
 * An entry is in its bucket and on its listener's list until syn_cache_rm(). After that its timer
 * frees it, which may already be running.
 */
#pragma once

#include "abi/in.h"
#include "kern/base/annotations.h"
#include "kern/time/timer/callout.h"
#include "lib/libkern/list.h"
#include "net/route/route.h"
#include "netinet/tcp/seq.h"

struct mbuf;
struct socket;
struct tcp_segment;
struct tcpcb;

/* `sc_flags` */
enum : std::uint16_t {
    SCF_UNREACHABLE = 0x1, /* a router said so */
    SCF_TIMESTAMP = 0x2,
    SCF_DEAD = 0x4, /* only waits to be freed */
    SCF_SACK_PERMIT = 0x8,
    SCF_ECN_PERMIT = 0x10,
    SCF_WSCALE = 0x20,
};

struct syn_cache_bucket;

struct syn_cache_ends {
    in_addr foreign;
    in_addr local;
    std::uint16_t fport;
    std::uint16_t lport;

    bool operator==(const syn_cache_ends &) const = default;
};

struct syn_cache {
    tailq_link<syn_cache> sc_bucket_link;
    list_link<syn_cache> sc_listener_link;
    syn_cache_bucket *sc_bucket;
    tcpcb *sc_tp; /* the listener's */
    callout sc_timer;
    rtcache sc_route; /* to the peer */
    syn_cache_ends sc_ends;
    std::uint16_t sc_flags;
    std::uint16_t sc_rexmt_shift; /* how often the SYN|ACK was sent again */
    int sc_rexmt_cur;             /* how long until it is next */
    int sc_rexmt_total;
    tcp_seq sc_irs;
    tcp_seq sc_iss;
    tcp_seq sc_peer_ts;
    std::uint32_t sc_timebase;
    std::uint32_t sc_reminded; /* when a segment that did not fit last got an answer */
    int sc_win;
    int sc_peer_mss; /* 0: not told */
    int sc_our_mss;
    std::uint8_t sc_request_r_scale;
    std::uint8_t sc_requested_s_scale;
    mbuf *sc_ipopts; /* the way back, if the SYN came by a source route */
};

/* What an acknowledgement found in the cache. */
enum class syn_cache_result {
    none,      /* nothing */
    consumed,  /* an entry, which has dealt with the segment */
    connected, /* a connection */
};

extern "C" {
void syn_cache_init();

/* A SYN for a listening socket. False: the segment is the caller's still. */
bool syn_cache_add(socket *listening, tcp_segment *) REQUIRES(softnet_lock);
/* An acknowledgement for one. */
syn_cache_result syn_cache_get(socket *listening, tcp_segment *, socket **connected)
    LETS_GO(softnet_lock);
void syn_cache_reset(const tcp_segment *) REQUIRES(softnet_lock); /* a reset for one */

/* What a router quotes of a SYN|ACK that did not arrive. */
void syn_cache_unreach(in_addr foreign, std::uint16_t fport, in_addr local, std::uint16_t lport,
                       tcp_seq) REQUIRES(softnet_lock);
void syn_cache_cleanup(tcpcb *listener) REQUIRES(softnet_lock);
}
