/* What the algorithms have in common. */
#pragma once

#include "kern/base/annotations.h"
#include "netinet/tcp/congestion/congctl.h"

extern "C" {
/* The window becomes so many of its fractions, and losses up to now belong to one episode. */
void tcp_reduce_window(tcpcb *, int numerator, int denominator);
void tcp_note_timeout(tcpcb *); /* begin again with one segment */
void tcp_do_fast_retransmit(tcpcb *, tcp_seq ack) REQUIRES(softnet_lock);
void tcp_leave_recovery(tcpcb *, tcp_seq ack);

void tcp_reno_slow_retransmit(tcpcb *);
void tcp_reno_newack(tcpcb *, tcp_seq ack);
void tcp_reno_congestion_exp(tcpcb *);
void tcp_newreno_fast_retransmit_newack(tcpcb *, tcp_seq ack) REQUIRES(softnet_lock);

int tcp_largest_window(const tcpcb *);
}
