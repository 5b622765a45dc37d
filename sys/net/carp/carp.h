/* Virtual hosts that several machines stand for, one at a time. */
#pragma once

#include <cstdint>

struct ifnet;
struct in_ifaddr;
struct mbuf;

extern "C" {
void carp_carpdev_state(ifnet *); /* their interface went up or down */
void carp_ifdetach(ifnet *);      /* or away */

/* The Ethernet interface through which a virtual host talks. */
ifnet *carp_parent(const ifnet *);
/* A frame came in there. 0: a virtual host has taken it. */
int carp_input(mbuf *, const std::uint8_t *source, const std::uint8_t *destination,
               std::uint16_t type);
/*
 * Does this host answer an ARP question for the virtual host's address? It is one of several with
 * that address, this one being the `number`th; `*count`, 0 at first, is kept between the calls.
 */
bool carp_iamatch(const in_ifaddr *, const std::uint8_t *asker, int *count, int number);
}
