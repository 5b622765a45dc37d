/* Virtual hosts that several machines stand for, one at a time. */
#pragma once

#include "abi/if_carp.h"
#include "kern/base/annotations.h"

struct ifnet;
struct in_ifaddr;
struct mbuf;
struct psref;

/* IFIOC_SETVH and IFIOC_GETVH, as the interface gets them: the record is in the kernel's memory. */
struct carp_request {
    ifreq request;
    carp_vhreq host;
};

extern "C" {
/* The protocol's entry in `inetsw`. */
void carp_init();
void carp_proto_input(mbuf *, int offset, int protocol);

void carpattach(int);             /* from then on they can be made: "carp0" */
void carp_carpdev_state(ifnet *); /* their interface went up or down */
void carp_ifdetach(ifnet *);      /* or away */

/* The Ethernet interface through which a virtual host talks, with a reference; or null. */
ifnet *carp_parent(ifnet *, psref *);
/* A frame came in there. True: it was for a virtual host, which has taken it. */
bool carp_input(ifnet *, mbuf *);
/*
 * Does this host answer an ARP question for the virtual host's address? It is one of several with
 * that address, this one being the `number`th; `*count`, 0 at first, is kept between the calls.
 */
bool carp_iamatch(const in_ifaddr *, const std::uint8_t *asker, int *count, int number)
    REQUIRES(softnet_lock);
}
