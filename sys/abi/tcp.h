/* TCP as programs see it: states, options of sockets, and what the system tells of a connection. */
#pragma once

#include <cstddef>
#include <cstdint>

/* States of a connection. From TCPS_SYN_RECEIVED on the peer has been heard of. */
enum tcp_state : std::int16_t {
    TCPS_CLOSED = 0,
    TCPS_LISTEN = 1,
    TCPS_SYN_SENT = 2,
    TCPS_SYN_RECEIVED = 3,
    TCPS_ESTABLISHED = 4,
    TCPS_CLOSE_WAIT = 5, /* the peer has sent all; this side goes on */
    TCPS_FIN_WAIT_1 = 6, /* this side has sent all, and its end is on the way */
    TCPS_CLOSING = 7,    /* both have, and this side's end is still on the way */
    TCPS_LAST_ACK = 8,   /* the same, after TCPS_CLOSE_WAIT */
    TCPS_FIN_WAIT_2 = 9, /* the peer knows, and goes on */
    TCPS_TIME_WAIT = 10, /* all is done, but segments may still be on the way */
};

/* Options of sockets at the level IPPROTO_TCP. Times are in units of half a second. */
enum : int {
    TCP_NODELAY = 1,   /* small pieces do not wait for the answer to earlier ones */
    TCP_MAXSEG = 2,    /* may only be lowered */
    TCP_KEEPIDLE = 3,  /* how long nothing may come before the peer is asked whether it lives, */
    TCP_KEEPINTVL = 5, /* how often it is asked, */
    TCP_KEEPCNT = 6,   /* and how many times */
    TCP_KEEPINIT = 7,  /* how long connecting may take */
    TCP_INFO = 9,      /* a `tcp_info`, only to be read */
};

/* `tcpi_options` */
enum : std::uint8_t {
    TCPI_OPT_TIMESTAMPS = 0x1,
    TCPI_OPT_SACK = 0x2,
    TCPI_OPT_WSCALE = 0x4,
    TCPI_OPT_ECN = 0x8,
};

/* Times are in microseconds. What has no name is 0. */
struct tcp_info {
    std::uint8_t tcpi_state;
    std::uint8_t unused1;
    std::uint8_t tcpi_retransmits; /* the low bits of tcpi_snd_rexmitpack */
    std::uint8_t unused3[2];
    std::uint8_t tcpi_options;
    std::uint8_t tcpi_wscales; /* of windows received and, in the low half, sent */
    std::uint8_t unused7;
    std::uint32_t tcpi_rto;
    std::uint32_t unused12;
    std::uint32_t tcpi_snd_mss;
    std::uint32_t tcpi_rcv_mss;
    std::uint32_t unused24[3];
    std::uint32_t tcpi_retrans;
    std::uint32_t unused40[3];
    std::uint32_t tcpi_last_data_recv; /* so long ago */
    std::uint32_t unused56[3];
    std::uint32_t tcpi_rtt;
    std::uint32_t tcpi_rttvar;
    std::uint32_t tcpi_snd_ssthresh;
    std::uint32_t tcpi_snd_cwnd; /* segments */
    std::uint32_t unused84[3];
    std::uint32_t tcpi_rcv_space;
    std::uint32_t tcpi_snd_wnd; /* segments */
    std::uint32_t unused104;
    std::uint32_t tcpi_snd_nxt;
    std::uint32_t tcpi_rcv_nxt;
    std::uint32_t unused116;
    std::uint32_t tcpi_snd_rexmitpack; /* segments sent again */
    std::uint32_t tcpi_rcv_ooopack;    /* that came out of order */
    std::uint32_t tcpi_snd_zerowin;    /* segments that told the peer to wait */
    std::uint32_t unused132[26];
};
static_assert(sizeof(tcp_info) == 236 && offsetof(tcp_info, tcpi_rtt) == 68 &&
              offsetof(tcp_info, tcpi_snd_nxt) == 108 &&
              offsetof(tcp_info, tcpi_snd_zerowin) == 128);

/* A connection for the settings "ident" and "drop": both ends, each a `sockaddr_in`. */
struct tcp_ends {
    std::uint8_t te_foreign[128];
    std::uint8_t te_local[128];
};
