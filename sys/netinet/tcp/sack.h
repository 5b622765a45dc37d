/*
 * Selective acknowledgements, RFC 2018: the peer says what it has beyond the first thing that is
 * missing. The sender keeps the holes between, in order, and fills them before it goes on.
 *
 * The other way round, what waits to be put in order is told to the peer, and first, as RFC 2883
 * has it, what came twice.
 */
#pragma once

#include "netinet/tcp/tcp_var.h"

/* A range of sequence numbers that the peer has, as it stands in a segment. */
struct sack_block {
    be32 left;
    be32 right;
};

inline constexpr int TCP_MAX_SACK_BLOCKS = 3; /* to send */

/* Where to go on filling holes. */
struct sack_retransmission {
    sackhole *hole; /* null: nowhere */
    int bytes;      /* sent again so far, of the holes up to there */
};

extern "C" {
void tcp_sack_init();

/* The blocks of a segment that acknowledges `ack`. True: the peer has more than it had told. */
bool tcp_sack_option(tcpcb *, tcp_seq ack, const sack_block *, int count);
void tcp_del_sackholes(tcpcb *, tcp_seq ack); /* everything up to there has arrived */
void tcp_free_sackholes(tcpcb *);

/* What the peer asks for is missing, even if it tells of nothing that it has behind that. */
void tcp_sack_presume_lost(tcpcb *, tcp_seq ack);
sack_retransmission tcp_sack_output(const tcpcb *);
void tcp_sack_adjust(tcpcb *); /* what comes next is not what the peer has */

/* To be told to the peer. */
int tcp_sack_numblks(const tcpcb *);
int tcp_sack_blocks(tcpcb *, sack_block *, int count); /* fills them in */
void tcp_new_dsack(tcpcb *, tcp_seq, int length);
}
