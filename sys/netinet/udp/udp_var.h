/*
 * UDP in the kernel. `softnet_lock` is held by callers and is the sockets' own lock.
 */
#pragma once

#include "kern/base/annotations.h"
#include "netinet/udp/udp.h"

struct inpcb;
struct inpcbtable;
struct lwp;
struct mbuf;
struct pr_usrreqs;
struct sockaddr;
struct socket;
struct sockopt;

/* Counters of net.inet.udp.stats, in the order in which programs get them. */
enum udp_stat : unsigned {
    UDP_STAT_IPACKETS = 0,
    UDP_STAT_HDROPS = 1, /* no whole header */
    UDP_STAT_BADSUM = 2,
    UDP_STAT_BADLEN = 3,
    UDP_STAT_NOPORT = 4, /* no socket */
    UDP_STAT_NOPORTBCAST = 5,
    UDP_STAT_FULLSOCK = 6,
    UDP_STAT_PCBHASHMISS = 7, /* no connected socket */
    UDP_STAT_OPACKETS = 8,
    UDP_NSTATS = 9,
};

extern "C" {
extern const pr_usrreqs udp_usrreqs;
extern inpcbtable udbtable;
extern int udp_do_loopback_cksum;

void udp_init();
void udp_statinc(unsigned counter);
void udp_input(mbuf *, int header_length, int protocol) REQUIRES(softnet_lock);
/* `to_all`: it was to go to 255.255.255.255. */
int udp_output(mbuf *, inpcb *, mbuf *control, lwp *, bool to_all) REQUIRES(softnet_lock);
int udp_ctloutput(int operation, socket *, sockopt *) REQUIRES(softnet_lock);
void *udp_ctlinput(int command, const sockaddr *, void *ip_header) REQUIRES(softnet_lock);
}
