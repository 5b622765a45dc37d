/* What the sources of TCP have in common, and nobody else needs. */
#pragma once

#include "io/socket/socket.h"
#include "kern/base/annotations.h"
#include "netinet/tcp/tcp_var.h"

class option_list;
struct icmp_header;
struct ip_sending;

extern "C" {
void tcpcb_init();
void tcp_iss_advance(); /* with every slow tick */

/* An empty one with room in front for a link's header, and so much behind. Null: no memory. */
mbuf *tcp_header_mbuf(int length);
void tcp_send_reset(tcpcb *) REQUIRES(softnet_lock);
/* A SYN met an error. Unless that may pass soon, the program need not wait any longer. */
void tcp_doubt_attempt(tcpcb *, int error) LETS_GO(softnet_lock);
/* The path of a connection has become smaller. */
void tcp_believe_report(const inpcb *, const icmp_header *) REQUIRES(softnet_lock);
/* A segment without data, in answer to a received packet, which this consumes. */
void tcp_respond(mbuf *, const tcp_answer &, const option_list &) REQUIRES(softnet_lock);
int tcp_send_bare(tcp_headers, const option_list &, const tcp_answer &, const ip_sending &)
    REQUIRES(softnet_lock);

/* What the time stamps for a peer are behind `tcp_now`: always the same, which nobody can guess. */
std::uint32_t tcp_timebase(in_addr laddr, in_addr faddr);

/* Whole segments fill the receive buffer. */
void tcp_fit_receive_buffer(tcpcb *) REQUIRES(softnet_lock);
}

/* Of a segment without options and data; its length and its numbers are to be filled in. */
tcp_headers tcp_headers_between(in_addr from, std::uint16_t sport, in_addr to, std::uint16_t dport);

/* What a program has chosen for its listening socket. The rest is as the system's settings are. */
void tcp_inherit_keepalive(tcpcb *, const tcpcb *listener);

/* Has its program left, and are there things that the peer must still do? */
bool tcp_abandoned(const tcpcb *) REQUIRES(softnet_lock);

/* The program has left it, or something has got through since then. */
void tcp_note_progress(tcpcb *) REQUIRES(softnet_lock);
void tcp_forget_abandoned(tcpcb *) REQUIRES(softnet_lock);
/* Some of them end when their users' packets take too much, or when no memory can be had back. */
void tcp_make_room() LETS_GO(softnet_lock);
void tcp_give_memory_back() LETS_GO(softnet_lock);
/* A port was taken to connect from. If half of them are, the oldest of these gives up its own. */
void tcp_spare_ports() LETS_GO(softnet_lock);

/* The smallest shift by which a window can tell the largest buffer. */
std::uint8_t tcp_scale_for_buffers();

/* How much data there can be at a time. */
inline int tcp_buffer_size(const sockbuf *sb) REQUIRES(softnet_lock)
{
    return int(m_have_much() ? sb->sb_cc + unsigned(sbroom(sb)) : sb->sb_highwater);
}

/*
 * A segment that was sent ended there. Has it not arrived yet? After gigabytes of others, that may
 * seem to lie ahead of `snd_max`.
 */
inline bool tcp_on_its_way(const tcpcb *tp, tcp_seq end)
{
    return end > tp->snd_una && end <= tp->snd_max;
}

/* Room in the receive buffer that the peer may know of. */
inline int tcp_receive_room(const tcpcb *tp) REQUIRES(softnet_lock)
{
    return int(sbroom(&tcp_socket(tp)->so_rcv));
}

/* The window as a segment's header says it. */
std::uint16_t tcp_window_field(const tcpcb *, int window);
