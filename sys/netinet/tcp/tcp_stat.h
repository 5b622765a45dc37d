/* What TCP counts: the setting net.inet.tcp.stats is an array of 64-bit numbers in this order. */
#pragma once

#include "kern/base/annotations.h"
#include <cstdint>

enum tcp_stat : unsigned {
    TCP_STAT_OPENED = 0,   /* connections asked for from here */
    TCP_STAT_ACCEPTED = 1, /* and from elsewhere */
    TCP_STAT_ESTABLISHED = 2,
    TCP_STAT_DROPPED = 3, /* after the peer was heard of */
    TCP_STAT_UNBORN = 4,  /* before */
    TCP_STAT_CLOSED = 5,
    TCP_STAT_TIMED = 6, /* segments whose way there and back was measured */
    TCP_STAT_RTT_UPDATED = 7,
    TCP_STAT_WITH_DELAYED_ACK = 8, /* segments that took a delayed acknowledgement along */
    TCP_STAT_REXMT_DROPPED = 9,
    TCP_STAT_REXMT_EXPIRED = 10,
    TCP_STAT_PERSIST_EXPIRED = 11,
    TCP_STAT_KEEP_EXPIRED = 12,
    TCP_STAT_KEEP_PROBES = 13,
    TCP_STAT_KEEP_DROPPED = 14,
    TCP_STAT_PERSIST_DROPPED = 15,
    TCP_STAT_DRAINED = 16,
    TCP_STAT_BLACK_HOLES = 17, /* paths on which large packets vanish */

    TCP_STAT_SENT = 18, /* segments; "BYTES" are their data */
    TCP_STAT_SENT_DATA = 19,
    TCP_STAT_SENT_BYTES = 20,
    TCP_STAT_RESENT = 21,
    TCP_STAT_RESENT_BYTES = 22,
    TCP_STAT_SENT_ACKS = 23,
    TCP_STAT_SENT_PROBES = 24, /* of a closed window */
    TCP_STAT_SENT_URGENT = 25,
    TCP_STAT_SENT_WINDOWS = 26,
    TCP_STAT_SENT_CONTROL = 27,

    TCP_STAT_RECEIVED = 28,
    TCP_STAT_RCVD_DATA = 29,
    TCP_STAT_RCVD_BYTES = 30,
    TCP_STAT_BAD_SUM = 31,
    TCP_STAT_BAD_OFFSET = 32,
    TCP_STAT_NO_ENTRY = 33, /* no room to wait for what comes before them */
    TCP_STAT_TOO_SHORT = 34,
    TCP_STAT_DUPLICATES = 35,
    TCP_STAT_DUPLICATE_BYTES = 36,
    TCP_STAT_PART_DUPLICATES = 37,
    TCP_STAT_PART_DUPLICATE_BYTES = 38,
    TCP_STAT_OUT_OF_ORDER = 39,
    TCP_STAT_OUT_OF_ORDER_BYTES = 40,
    TCP_STAT_BEYOND_WINDOW = 41,
    TCP_STAT_BEYOND_WINDOW_BYTES = 42,
    TCP_STAT_AFTER_CLOSE = 43,
    TCP_STAT_RCVD_PROBES = 44,
    TCP_STAT_DUPLICATE_ACKS = 45,
    TCP_STAT_ACKS_OF_UNSENT = 46,
    TCP_STAT_RCVD_ACKS = 47,
    TCP_STAT_ACKED_BYTES = 48,
    TCP_STAT_RCVD_WINDOWS = 49,
    TCP_STAT_PAWS_DROPPED = 50, /* by their time stamp */
    TCP_STAT_PREDICTED_ACKS = 51,
    TCP_STAT_PREDICTED_DATA = 52,
    TCP_STAT_NOT_CONNECTED = 53, /* looked up without finding a connection, */
    TCP_STAT_NO_PORT = 54,       /* nor a listening socket */
    TCP_STAT_BAD_SYN = 55,

    TCP_STAT_SC_ADDED = 57, /* the SYN cache's */
    TCP_STAT_SC_COMPLETED = 58,
    TCP_STAT_SC_TIMED_OUT = 59,
    TCP_STAT_SC_OVERFLOWED = 60,
    TCP_STAT_SC_RESET = 61,
    TCP_STAT_SC_UNREACHABLE = 62,
    TCP_STAT_SC_BUCKET_OVERFLOWED = 63,
    TCP_STAT_SC_ABORTED = 64,
    TCP_STAT_SC_DUPLICATE_SYNS = 65,
    TCP_STAT_SC_UNANSWERED = 66,
    TCP_STAT_SC_RESENT = 68,
    TCP_STAT_SC_FREED_LATE = 69,

    TCP_STAT_NO_BUFFERS = 70, /* segments not sent for want of memory */
    TCP_STAT_ECN_AGREED = 73,
    TCP_STAT_ECN_CONGESTION = 74,
    TCP_STAT_ECN_CAPABLE = 75,
    TCP_NSTATS = 76,
};

extern "C" std::uint64_t tcp_stats[TCP_NSTATS] GUARDED_BY(softnet_lock);

inline void tcp_statadd(tcp_stat counter, unsigned amount) REQUIRES(softnet_lock)
{
    tcp_stats[counter] += amount;
}

inline void tcp_statinc(tcp_stat counter) REQUIRES(softnet_lock)
{
    tcp_stats[counter]++;
}
