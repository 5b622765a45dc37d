/*
 * TCP in the kernel.
 *
 * Each connection has a `tcpcb` from the socket's creation to tcp_close(). Segments come in by
 * tcp_input() and leave by tcp_output(), which decides by itself whether there is anything to send
 * now, and is called whenever that may have changed. Who asks a listening socket for a connection
 * is an entry of the SYN cache until the handshake is complete.
 *
 * `softnet_lock` is every TCP socket's lock and guards all of this. tcp_close() gives it up for a
 * moment; after it, and after whatever may call it, the connection must not be touched any more.
 *
 * TCP's clock `tcp_now` ticks twice a second. Times without another unit are in these slow ticks.
 */
#pragma once

#include "abi/in.h"
#include "abi/tcp.h"
#include "kern/base/annotations.h"
#include "kern/time/timer/callout.h"
#include "lib/libkern/list.h"
#include "netinet/ip/ip.h"
#include "netinet/pcb/in_pcb.h"
#include "netinet/tcp/seq.h"
#include "netinet/tcp/syncache/syn_cache.h"
#include "netinet/tcp/tcp.h"
#include "netinet/tcp/tcp_stat.h"

struct ifnet;
struct mbuf;
struct pr_usrreqs;
struct sockaddr;
struct socket;
struct sockopt;
struct tcp_congctl;

/* `t_flags`, which programs get from the list of sockets. */
enum : std::uint32_t {
    TF_ACK_NOW = 0x1,
    TF_DELAYED_ACK = 0x2, /* one is owed, and its timer runs */
    TF_NODELAY = 0x4,
    TF_NO_OPTIONS = 0x8,
    TF_WSCALE_REQUESTED = 0x20, /* offered by this side, */
    TF_WSCALE_RECEIVED = 0x40,  /* and by the peer */
    TF_TSTAMP_REQUESTED = 0x80,
    TF_TSTAMP_RECEIVED = 0x100,
    TF_SACK_OFFERED = 0x200, /* by the peer */
    TF_SYN_RETRANSMITTED = 0x400,
    TF_SACK_ENABLED = 0x800,
    TF_DEAD = 0x2000,          /* timers that still fire do nothing */
    TF_PMTUD_PENDING = 0x4000, /* a report of a smaller path MTU that is not believed yet */
    TF_ECN_ENABLED = 0x10000,
    TF_ECN_SEND_CWR = 0x20000, /* with the next segment */
    TF_ECN_SEND_ECE = 0x40000, /* until the peer says CWR */
};

/* `t_oob_flags` */
enum : std::uint8_t {
    TCPOOB_HELD = 0x1,
    TCPOOB_READ = 0x2,
};

/* Indexes of `t_timer`. */
enum tcp_timer : unsigned {
    TCPT_REXMT = 0, /* something was sent and is not acknowledged */
    TCPT_PERSIST =
        1,         /* the window is closed: ask from time to time. Never together with the first */
    TCPT_KEEP = 2, /* Does the peer still live? Before, how long connecting may take; and when the
                      program has left, how long nothing may get through */
    TCPT_2MSL = 3, /* the end of TCPS_TIME_WAIT, and of a TCPS_FIN_WAIT_2 that nobody reads */
    TCPT_COUNT = 4,
};

/* Data that arrived before what comes in front of it. Entries neither overlap nor touch. */
struct tcpipqent {
    tailq_link<tcpipqent> seg_link;
    tailq_link<tcpipqent> seg_timelink;
    mbuf *seg_mbuf; /* without headers */
    tcp_seq seg_seq;
    int seg_len;
    int seg_packets; /* the segments that it was made of */
    bool seg_fin;

    tcp_seq end() const { return seg_seq + std::uint32_t(seg_len); }
};

/* Sent data that the peer does not have, while it has some that was sent later. */
struct sackhole {
    tailq_link<sackhole> sack_link;
    tcp_seq start;
    tcp_seq end;
    tcp_seq rxmit; /* up to here it was sent again */
    tcp_seq later; /* where new data began when that happened last */
};

/* Both headers of a connection's segments, but for what differs between them. */
struct tcp_headers {
    ip_header ip;
    tcp_header th; /* its checksum is that of the pseudo-header, without the options and the data */
};

/*
 * Sequence numbers, from the left:
 *
 *     snd_una <= snd_nxt <= snd_max    acknowledged up to here; what is sent next; sent up to here
 *     rcv_nxt <= rcv_adv               received up to here; what the peer was allowed to send
 */
struct tcpcb {
    tailq<tcpipqent, &tcpipqent::seg_link> segq;      /* by sequence number */
    tailq<tcpipqent, &tcpipqent::seg_timelink> timeq; /* by time, latest change first */
    int t_segqlen;                                    /* entries */
    int t_segqpackets;                                /* segments in them */

    callout t_timer[TCPT_COUNT];
    callout t_delack_timer;
    tcp_state t_state;
    std::int16_t t_rexmt_shift; /* how much longer its timer runs than the times there and back */
    std::int16_t t_timeouts;    /* of sent segments, since something new was acknowledged */
    int t_rexmt_cur;            /* how long until the next one */
    int t_dupack_count;
    int t_partial_acks; /* in fast recovery; -1 outside */
    int t_peer_mss;     /* the largest segment that the peer wants, or the program, */
    int t_wanted_mss;   /* which said so; 0: it did not */
    int t_our_mss;      /* the largest segment that it may send */
    int t_seg_size;     /* data in each segment that is sent */
    bool t_force;       /* send now, whatever the window says */
    bool t_large_piece; /* an ordinary segment or more is the last of what a program sends */
    std::uint32_t t_flags;
    tcp_headers t_template;
    inpcb *t_inpcb;

    tcp_seq snd_una;
    tcp_seq snd_nxt;
    tcp_seq snd_max;
    tcp_seq snd_up;  /* the end of urgent data */
    tcp_seq snd_wl1; /* number of the segment that told the send window */
    tcp_seq snd_wl2; /* what that segment acknowledged */
    tcp_seq iss;
    tcp_seq snd_recover; /* the end of a recovery from losses */
    tcp_seq snd_high;    /* what had been sent when the retransmission timer last ran out */
    tcp_seq snd_small;   /* the end of the last new segment that was not full */
    tcp_seq snd_full;    /* the end of a full one, until that has arrived */
    int snd_wnd;
    int max_sndwnd; /* the largest it ever was */

    int rcv_wnd;
    tcp_seq rcv_nxt;
    tcp_seq rcv_adv;
    tcp_seq rcv_up;
    tcp_seq irs;
    tcp_seq last_ack_sent;

    int snd_cwnd;     /* of congestion control */
    int snd_ssthresh; /* up to here it grows fast */
    int t_bytes_acked;

    int rcv_autosize_bytes;        /* received since that time stamp was sent */
    std::uint32_t rcv_autosize_ts; /* 0: none was */

    /* The way there and back. 0: unknown, and no segment is timed. */
    std::uint32_t t_rcvtime; /* when something came last */
    std::uint32_t t_rtt_start;
    tcp_seq t_rtt_seq;
    int t_srtt;   /* in 1/32 of a slow tick */
    int t_rttvar; /* in 1/16 */
    int t_rttmin;

    std::uint8_t t_oob_flags;
    std::uint8_t t_oob_byte;
    int t_softerror; /* what a router said, in case the connection fails */

    std::uint8_t snd_scale;
    std::uint8_t rcv_scale;
    std::uint8_t request_r_scale;
    std::uint8_t requested_s_scale;
    tcp_seq ts_recent; /* the peer's clock; 0: unknown */
    std::uint32_t ts_recent_age;
    std::uint32_t ts_timebase; /* this side's time stamps are `tcp_now` less this */

    /* Selective acknowledgements. */
    bool t_dsack_pending; /* tell the peer that it sent this twice */
    tcp_seq t_dsack_start;
    tcp_seq t_dsack_end;
    bool t_tells_blocks; /* the peer has done so once */
    tailq<sackhole, &sackhole::sack_link> snd_holes;
    int snd_numholes;
    tcp_seq rcv_lastsack; /* the highest that the peer told */
    tcp_seq sack_newdata; /* `snd_nxt` when recovery began */
    tcp_seq snd_fack;     /* the highest that the peer has */

    int t_cubic_wmax;            /* the window that was too large */
    int t_cubic_rise;            /* milliseconds until it is reached again */
    int t_cubic_reno;            /* what Reno would have by now */
    std::uint64_t t_cubic_epoch; /* since when, in milliseconds of uptime; 0: it has not begun */

    list<syn_cache, &syn_cache::sc_listener_link> t_syn_cache_list;

    /* Where the data of the last segment stands in the send buffer; null: look from its start. */
    mbuf *t_lastm;
    int t_lastoff; /* in that mbuf */
    int t_inoff;   /* in the buffer */
    int t_lastlen;

    /* Path-MTU discovery, and the report that is not believed yet. */
    bool t_mtudisc;
    bool t_full_arrived;   /* full segments have got through since they were last in doubt */
    int t_pmtud_mss_acked; /* so much got there at once */
    int t_pmtud_mtu_sent;
    tcp_seq t_pmtud_th_seq;
    int t_pmtud_nextmtu;
    std::uint16_t t_pmtud_ip_len;
    std::uint16_t t_pmtud_ip_hl;

    std::uint8_t t_ecn_retries;
    const tcp_congctl *t_congctl;

    unsigned t_keepinit;
    unsigned t_keepidle;
    unsigned t_keepintvl;
    unsigned t_keepcnt;
    unsigned t_keep_chosen; /* which of these a program has: a bit for each option's name */
    unsigned t_maxidle;     /* how long asking lasts */
    unsigned t_asked;       /* when it last happened */
    unsigned t_msl;         /* how long a segment may be on its way */

    /* Once no program has it open: see `abandoned.cc`. */
    tailq_link<tcpcb> t_left_link;
    using left = tailq<tcpcb, &tcpcb::t_left_link>;
    left *t_left_on;     /* the list that it is on, or null */
    unsigned t_progress; /* in clock ticks, when something got through */

    std::uint32_t t_bare_answered; /* when a segment that was not expected last got an answer */
    std::uint32_t t_challenged;    /* when one that may be a stranger's last got an answer */
    std::uint32_t t_rcvoopack;
    std::uint32_t t_sndrexmitpack;
    std::uint32_t t_sndzerowin;
};

/* What a segment that answers another one says. */
struct tcp_answer {
    tcp_seq seq;
    tcp_seq ack;
    std::uint8_t flags;
};

extern "C" {
extern std::uint32_t tcp_now WRITES_GUARDED_BY(softnet_lock);
extern inpcbtable tcbtable;
extern const pr_usrreqs tcp_usrreqs;

/* Operations of the protocol. */
void tcp_init();
void tcp_input(mbuf *, int header_length, int protocol) LETS_GO(softnet_lock);
void *tcp_ctlinput(int command, const sockaddr *, void *ip_header) LETS_GO(softnet_lock);
int tcp_ctloutput(int operation, socket *, sockopt *) REQUIRES(softnet_lock);
void tcp_fasttimo();
void tcp_drainstub();

/* A connection's life. */
tcpcb *tcp_newtcpcb(inpcb *) REQUIRES(softnet_lock); /* null: no memory */
void tcp_close(tcpcb *) LETS_GO(softnet_lock);
void tcp_drop(tcpcb *, int error) LETS_GO(softnet_lock); /* tells both sides */
void tcp_established(tcpcb *) REQUIRES(softnet_lock);
void tcp_time_wait(tcpcb *) REQUIRES(softnet_lock); /* both sides are done */
/* The program has sent all. False: the connection is gone. */
bool tcp_usrclosed(tcpcb *) LETS_GO(softnet_lock);

/* Sending. */
int tcp_output(tcpcb *) REQUIRES(softnet_lock);
void tcp_template(tcpcb *);                     /* once both addresses are known */
void tcp_probe(tcpcb *) REQUIRES(softnet_lock); /* something that the peer has to answer */

/* Segment sizes, and what a route knows. */
int tcp_mss_to_advertise(const ifnet *);                           /* or null */
void tcp_mss_from_peer(tcpcb *, int offer) REQUIRES(softnet_lock); /* 0: none was made */
void tcp_rmx_rtt(tcpcb *);
int tcp_initial_window(const tcpcb *, int segment_size);

tcp_seq tcp_new_iss(in_addr laddr, in_addr faddr, std::uint16_t lport, std::uint16_t fport);

/* What others tell of the path. */
void tcp_notify(inpcb *, int error) REQUIRES(softnet_lock);
void tcp_mtudisc(inpcb *, int error) REQUIRES(softnet_lock);
void tcp_mtudisc_callback(in_addr foreign) REQUIRES(softnet_lock);
void tcp_quench(tcpcb *); /* no memory to send */

/* Data out of order. */
void tcp_reass_init();
bool tcp_freeq(tcpcb *); /* was there any? */
}

inline tcpcb *intotcpcb(const inpcb *inp) REQUIRES(softnet_lock)
{
    return static_cast<tcpcb *>(inp->inp_protocb);
}

inline socket *tcp_socket(const tcpcb *tp)
{
    return tp->t_inpcb->inp_socket;
}

/* Has the peer said that it sent all? */
constexpr bool TCPS_HAVERCVDFIN(tcp_state state)
{
    return state == TCPS_CLOSE_WAIT || state == TCPS_CLOSING || state == TCPS_LAST_ACK ||
           state == TCPS_TIME_WAIT;
}

inline bool tcp_timestamps(const tcpcb *tp)
{
    constexpr auto both = TF_TSTAMP_REQUESTED | TF_TSTAMP_RECEIVED;
    return (tp->t_flags & (both | TF_NO_OPTIONS)) == both;
}

inline bool tcp_window_scaling(const tcpcb *tp)
{
    constexpr auto both = TF_WSCALE_REQUESTED | TF_WSCALE_RECEIVED;
    return (tp->t_flags & both) == both;
}

/* The options that every segment of a connection has. */
inline int tcp_optlen(const tcpcb *tp)
{
    return tcp_timestamps(tp) ? 12 : 0;
}
