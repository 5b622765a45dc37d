/*
 * The timers of connections. Each is a callout whose handler takes `softnet_lock` and then looks
 * whether it was stopped meanwhile. Any of them may end the connection.
 */
#pragma once

#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "netinet/tcp/tcp_var.h"
#include <array>
#include <climits>

inline constexpr int TCP_MAXRXTSHIFT = 12;
inline constexpr int TCPTV_REXMTMIN = 2;
inline constexpr int TCPTV_REXMTMAX = 128;
inline constexpr int TCPTV_SYN = 2;      /* before anything was measured, RFC 6298 */
inline constexpr int TCPTV_SYN_LOST = 6; /* where that was too short for the handshake */

/*
 * How long a connection without a program lasts while nothing gets through: longer than segments
 * are sent again.
 */
inline constexpr unsigned TCPTV_CLOSED = 15 * 60 * 2;
static_assert(TCPTV_CLOSED > (TCP_MAXRXTSHIFT + 1) * TCPTV_REXMTMAX);

/* How many times longer a timer runs after it ran out so often. */
inline constexpr std::array<int, TCP_MAXRXTSHIFT + 1> tcp_backoff = {1,  2,  4,  8,  16, 32, 64,
                                                                     64, 64, 64, 64, 64, 64};
inline constexpr int tcp_totbackoff = 511;

extern "C" {
void tcp_timer_init();
void tcp_slowtimo_init();
void tcp_init_timers(tcpcb *);
void tcp_destroy_timers(tcpcb *); /* waits for their handlers, without `softnet_lock` */
void tcp_canceltimers(tcpcb *);
void tcp_setpersist(tcpcb *);
/* A segment and its answer took so long. */
void tcp_xmit_timer(tcpcb *, int rtt) REQUIRES(softnet_lock);
void tcp_relax_timeout(tcpcb *); /* something new has arrived there */
void tcp_delay_ack(tcpcb *);
}

/* The longest time that a callout can take. */
inline unsigned tcp_longest_time()
{
    return unsigned(INT_MAX / (hz / 2));
}

inline void tcp_timer_arm(tcpcb *tp, tcp_timer which, unsigned time)
{
    callout_schedule(&tp->t_timer[which], int(time) * (hz / 2));
}

inline void tcp_timer_disarm(tcpcb *tp, tcp_timer which)
{
    callout_stop(&tp->t_timer[which]);
}

/* Also when it has run out and its handler waits for `softnet_lock`. */
inline bool tcp_timer_armed(tcpcb *tp, tcp_timer which)
{
    return callout_active(&tp->t_timer[which]);
}

/* The usual time until something is sent again: the way there and back, and what it varies by. */
inline int tcp_rexmtval(const tcpcb *tp)
{
    return ((tp->t_srtt >> 3) + tp->t_rttvar) >> 2;
}

/* For a SYN that was sent again so often. */
inline int tcp_syn_timeout(unsigned shift)
{
    return min(tcp_backoff[shift] * TCPTV_SYN, TCPTV_REXMTMAX);
}
