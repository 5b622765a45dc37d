/* What the sources of IP have in common. */
#pragma once

#include "net/interface/if.h"
#include "net/route/route.h"
#include "netinet/ip/ip_var.h"

/* What every link carries in one piece. */
inline constexpr unsigned IP_UNCUT = 68;

/* Of the way that a route leads, as far as it is known. */
inline std::uint64_t ip_path_mtu(const rtentry *rt)
{
    return rt->rt_rmx.rmx_mtu ? rt->rt_rmx.rmx_mtu : rt->rt_ifp->if_mtu;
}

extern "C" {
/* Free a datagram, and count why. */
void ip_drop(mbuf *, ip_stat reason);

/*
 * The header in one piece, with its options; or null, with the reason counted. A filter may leave a
 * datagram in any shape.
 */
mbuf *ip_gather_header(mbuf *);

/*
 * Do what the options ask for. Null: that was all, and the datagram is gone. `received_for` is the
 * destination that it came with.
 */
mbuf *ip_process_options(mbuf *, ifnet *, in_addr received_for) REQUIRES(softnet_lock);

/* Do the options that a program wrote end where they say, all of them? */
bool ip_options_valid(const std::uint8_t *, std::size_t length);

/* The first address of an interface. EADDRNOTAVAIL. */
int ip_address_of(unsigned ifindex, in_addr *);

/*
 * A packet of its own, with the headers that another begins with and some of its data. Null: there
 * is no memory.
 */
mbuf *ip_part_of(mbuf *whole, unsigned headers, unsigned offset, unsigned length);

/* Send packets in their order; after an error, the rest is freed. */
int ip_send_all(packet_queue *, ifnet *, const sockaddr *destination, const rtentry *);
void ip_free_all(packet_queue *);

extern std::uint16_t ip_id; /* of the next datagram, when they are counted */
}
