/*
 * A segment on its way through tcp_input(). Each step looks at it, takes off what the connection
 * has or cannot take, and says how to go on.
 */
#pragma once

#include "kern/base/annotations.h"
#include "netinet/tcp/tcp_impl.h"

struct sack_block;
struct vestige_rec;

/* Options, as far as they came. Those of a SYN count only there. */
struct tcp_opt_info {
    bool ts_present;
    tcp_seq ts_val;       /* the sender's clock */
    std::uint32_t ts_ecr; /* the receiver's clock, as the sender saw it last; 0: never */
    int maxseg;           /* 0: not told */
    int wscale;           /* -1: not told */
    bool sack_permitted;
    const sack_block *sack; /* in the packet */
    int sack_count;
};

struct tcp_segment {
    mbuf *m;
    const ip_header *ip;
    const tcp_header *th;
    int strip; /* bytes in front of the data that is left: headers, and old data */
    int length;
    tcp_seq seq; /* of what is left */
    tcp_seq ack;
    int window;
    int urgent; /* the urgent byte is the one before this offset */
    std::uint8_t flags;
    bool bare;         /* it came without data and without an end */
    bool duplicate;    /* all of it was old */
    bool news;         /* its blocks tell of something that has arrived */
    bool needs_output; /* there may be more to send now */
    int rtt;           /* slow ticks and one since what it answers was sent; 0: unknown */
    tcp_opt_info options;

    bool is(unsigned flag) const { return flags & flag; }
    tcp_seq end() const { return seq + std::uint32_t(length); }
};

enum disposition : int {
    GO_ON = 0,
    CONSUMED,      /* somebody else has the packet */
    DROP,          /* without a word */
    ACKNOWLEDGE,   /* and tell the peer where this side is */
    CHALLENGE,     /* the same, but seldom: strangers can cause it. RFC 5961 */
    RESET,         /* there is no such connection */
    RESET_LIMITED, /* the same */
    AGAIN,         /* the connection that it was for has made way */
};

extern "C" {
void tcp_dooptions(tcp_segment *);
bool tcp_may_log(); /* of what strangers can cause as often as they like */

/* For a connection, from the first step on. `*tp` is null once it is gone. */
disposition tcp_process(tcpcb **tp, tcp_segment *) LETS_GO(softnet_lock);

/* The steps. Those that may end the connection get its pointer's place. */
disposition tcp_predict(tcpcb *, tcp_segment *) REQUIRES(softnet_lock);
disposition tcp_accept_segment(tcpcb **, tcp_segment *) LETS_GO(softnet_lock);
disposition tcp_process_ack(tcpcb **, tcp_segment *) LETS_GO(softnet_lock);
void tcp_update_window(tcpcb *, tcp_segment *) REQUIRES(softnet_lock);
void tcp_take_urgent(tcpcb *, tcp_segment *) REQUIRES(softnet_lock);
disposition tcp_take_data(tcpcb *, tcp_segment *) REQUIRES(softnet_lock);

/* Both put what is next into the socket's buffer. True: that was all that the peer sends. */
bool tcp_reass(tcpcb *, tcp_segment *) REQUIRES(softnet_lock); /* with the segment's data */
bool tcp_present(tcpcb *) REQUIRES(softnet_lock);              /* as far as it waits already */
void tcp_append(tcpcb *, mbuf *, tcp_seq, int length) REQUIRES(softnet_lock);

/* What several steps need. */
bool tcp_deserves_answer(tcpcb *, const tcp_segment &); /* though it was not expected */
/* Does the sender's clock say that this is an old one? RFC 7323 */
bool tcp_from_the_past(const tcp_segment &, tcp_seq recent);
/*
 * A connection only waits for its last segments to die out. Does the peer begin another, whose own
 * will be told from these by their numbers or by their time? RFC 6191
 */
bool tcp_begins_another(const tcp_segment &, tcp_seq rcv_nxt, tcp_seq recent);
disposition tcp_trim_front(tcp_seq rcv_nxt, tcp_segment *) REQUIRES(softnet_lock);
void tcp_setup_ack(tcpcb *, const tcp_segment &);
/* Once it is known to be the peer's. */
void tcp_believe(tcpcb *, tcp_segment *) REQUIRES(softnet_lock);
void tcp_sample_rtt(tcpcb *, const tcp_segment &) REQUIRES(softnet_lock);
void tcp_drop_acked(tcpcb *, int bytes, tcp_seq ack) REQUIRES(softnet_lock);
void tcp_syn_acked(tcpcb *, const tcp_segment &) LETS_GO(softnet_lock);
}
