/*
 * What transport protocols ask of each packet that came in: by which way, and is its checksum
 * right? Interfaces may have looked at that already.
 */
#pragma once

#include "netinet/ip/ip.h"

struct mbuf;

struct ip_reception {
    bool looped;  /* from this host */
    bool to_many; /* as a broadcast or to a group */
    int checked;  /* the interface found out about this M_CSUM_ flag */
};

/* The part of a packet that its transport protocol's checksum covers. */
struct ip_covered {
    std::uint8_t protocol;
    int offset;
    int length;
};

/* `sum`: the protocol's M_CSUM_ flag. False: the interface that it came in through is gone. */
bool ip_look_at_reception(const mbuf *, int sum, ip_reception *);

/* Who sends to itself need not check the way, unless `check_looped` says so. */
bool ip_transport_sum_good(const mbuf *, const ip_reception &, const ip_covered &,
                           bool check_looped);
