/* What the sources of TCP have in common, and nobody else needs. */
#pragma once

#include "kern/base/annotations.h"
#include "netinet/tcp/tcp_var.h"

extern "C" {
void tcpcb_init();
void tcp_iss_advance(); /* with every slow tick */

/* An empty one with room in front for a link's header, and so much behind. Null: no memory. */
mbuf *tcp_header_mbuf(int length);
void tcp_send_reset(tcpcb *) REQUIRES(softnet_lock);

/* Whole segments fill the receive buffer. */
void tcp_fit_receive_buffer(tcpcb *) REQUIRES(softnet_lock);
}

/* The smallest shift by which a window can tell the largest buffer. */
std::uint8_t tcp_scale_for_buffers();

/* Room in the receive buffer. */
int tcp_receive_room(const tcpcb *) REQUIRES(softnet_lock);

/* The window as a segment's header says it. */
std::uint16_t tcp_window_field(const tcpcb *, int window);
