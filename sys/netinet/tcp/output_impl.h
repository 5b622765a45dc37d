/* One segment between the decision to send it and its departure. */
#pragma once

#include "netinet/tcp/tcp_impl.h"

/* What all segments of one call to tcp_output() have in common. */
struct tcp_sending {
    int segment;     /* data in one, without selective acknowledgements */
    int rcv_segment; /* what the peer may put into one */
    bool offload;    /* the interface cuts large ones itself */
    bool idle;       /* nothing was outstanding */
};

struct tcp_departure {
    int segment;     /* data in one */
    int sack_blocks; /* that come with it */
    int offset;      /* of its data in the send buffer */
    int length;
    int window; /* room for what the peer sends */
    std::uint8_t flags;
    bool large;     /* the interface shall cut it */
    bool more;      /* there is more to send */
    sackhole *hole; /* that it fills, or null */
};

extern "C" int tcp_send_segment(tcpcb *, const tcp_sending &, const tcp_departure &)
    REQUIRES(softnet_lock);

/*
 * Nothing could be sent. What a program has written is the connection's to send all the same, so
 * its call did not fail: a timer tries again. 0, or the error if there is no connection yet.
 */
int tcp_bear(tcpcb *, int error) REQUIRES(softnet_lock);
