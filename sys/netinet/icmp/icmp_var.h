/*
 * ICMP in the kernel.
 *
 * icmp_input() hands messages to a worker thread, which answers requests, tells transport protocols
 * of errors, applies redirects, and passes everything on to raw sockets. Whoever has to refuse a
 * datagram calls icmp_error().
 *
 * A host that a redirect or a smaller path MTU is known for has a route of its own, which a timer
 * takes away again. `softnet_lock` is held by callers and guards all of this.
 */
#pragma once

#include "io/socket/domain.h"
#include "kern/base/annotations.h"
#include "netinet/icmp/icmp.h"
#include <array>

struct mbuf;

/* Counters of net.inet.icmp.stats, in the order in which programs get them. */
enum icmp_stat : unsigned {
    ICMP_STAT_ERROR = 0,   /* errors asked for */
    ICMP_STAT_OLDICMP = 2, /* not sent: the datagram was an ICMP error itself */
    ICMP_STAT_BADCODE = 3,
    ICMP_STAT_TOOSHORT = 4,
    ICMP_STAT_CHECKSUM = 5,
    ICMP_STAT_BADLEN = 6, /* too short for their type */
    ICMP_STAT_REFLECT = 7,
    ICMP_STAT_PMTUCHG = 8,    /* path MTUs changed */
    ICMP_STAT_BMCASTECHO = 9, /* requests that came as broadcast or multicast, not answered */
    ICMP_STAT_BMCASTTSTAMP = 10,
    ICMP_STAT_OUTHIST = 16, /* and the type: sent */
    ICMP_STAT_INHIST = 57,  /* and the type: received */
    ICMP_NSTATS = 98,
};

/* What is wrong with a datagram. */
struct icmp_fault {
    int type;
    int code;             /* ICMP_PARAMPROB: the byte at fault */
    in_addr gateway = {}; /* ICMP_REDIRECT: the better one */
    unsigned mtu = 0;     /* ICMP_UNREACH_NEEDFRAG: what would fit */
};

extern "C" {
/* Is it a control command that there is, about an IPv4 address? */
bool in_ctlinput_known(int command, const sockaddr *);

extern bool icmp_dynamic_rt_msg; /* the routing socket reports routes that come and go by ICMP */

/* The error number that transport protocols report for a control command; 0: none. */
extern const std::array<int, PRC_NCMDS> inetctlerrmap;

void icmp_init();
void icmp_statinc(unsigned counter);
void icmp_input(mbuf *, int header_length, int protocol);
void icmp_error(mbuf *, const icmp_fault &) REQUIRES(softnet_lock);
/* An answer, back to where the request came from. */
void icmp_reflect(mbuf *) REQUIRES(softnet_lock);
bool icmp_ratelimit(const icmp_fault &); /* it may not be told now */

/* A router could not pass on what `foreign` was sent: the path's MTU is smaller than that. */
void icmp_mtudisc(const icmp_header *, in_addr foreign) REQUIRES(softnet_lock);
/* Call the function then, with the address. For good, and once however often it is asked for. */
void icmp_mtudisc_callback_register(void (*)(in_addr foreign));
/* The next smaller usual MTU, or, with a negative direction, the next larger one; 0: none. */
unsigned ip_next_mtu(unsigned mtu, int direction);

std::uint32_t iptime(); /* milliseconds since midnight UT */
}
