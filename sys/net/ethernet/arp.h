/*
 * ARP: which link-level address an IPv4 neighbour has. Neighbours stand in the interface's table
 * (`lltable.h`) and age as `nd.h` tells; this is the asking and the answering.
 *
 * A new address of the host is tentative until duplicate-address detection has asked a few times
 * whether somebody else has it. Later, who claims it is answered once, and believed if he insists.
 *
 * Messages come through `arp_pktq` and are processed with `softnet_lock`. `arp_dad_lock`, which
 * comes after it, guards the records of addresses that are being tested.
 */
#pragma once

#include "abi/in.h"

struct domain;
struct ifaddr;
struct ifnet;
struct llentry;
struct mbuf;
struct pktqueue;
struct rt_addrinfo;
struct rtentry;
struct sockaddr;

/* Counters of net.inet.arp.stats, in the order in which programs get them. */
enum arp_stat : unsigned {
    ARP_STAT_SENT = 0,
    ARP_STAT_SNDREPLY = 1,
    ARP_STAT_SNDREQUEST = 2,
    ARP_STAT_RCVTOTAL = 3,
    ARP_STAT_RCVREQUEST = 4,
    ARP_STAT_RCVREPLY = 5,
    ARP_STAT_RCVMCAST = 6,
    ARP_STAT_RCVBADPROTO = 7,
    ARP_STAT_RCVBADLEN = 8,
    ARP_STAT_RCVZEROTPA = 9,   /* without a protocol address of the target, */
    ARP_STAT_RCVZEROSPA = 10,  /* or of the sender */
    ARP_STAT_RCVNOINT = 11,    /* no interface, or no address there */
    ARP_STAT_RCVLOCALSHA = 12, /* from this host itself */
    ARP_STAT_RCVBCASTSHA = 13, /* from everybody, they say */
    ARP_STAT_RCVLOCALSPA = 14, /* from somebody with this host's address */
    ARP_STAT_RCVOVERPERM = 15, /* contradict an entry that stays, */
    ARP_STAT_RCVOVERINT = 16,  /* or one of another interface */
    ARP_STAT_RCVOVER = 17,     /* changed an entry */
    ARP_STAT_SPARE18 = 18,
    ARP_STAT_DFRTOTAL = 19,   /* packets that waited and were sent; */
    ARP_STAT_DFRSENT = 20,    /* the same */
    ARP_STAT_DFRDROPPED = 21, /* and those whose entry was deleted */
    ARP_STAT_ALLOCFAIL = 22,
    ARP_NSTATS = 23,
};

extern "C" {
extern domain arpdomain;
extern pktqueue *arp_pktq;
extern int arp_debug;

void arp_stat_add(unsigned counter, std::uint64_t amount);

/*
 * An address was given to an Ethernet interface, and the address layer shall know how to test it.
 */
void arp_ifinit(ifnet *, ifaddr *);
/* For `ifa_rtrequest`: of addresses on an Ethernet. */
void arp_rtrequest(int command, rtentry *, const rt_addrinfo *);

/*
 * The neighbour's address for a packet. On an error the packet has been taken: it waits
 * (EWOULDBLOCK, and sometimes EHOSTDOWN or EHOSTUNREACH), or it is gone. The route may be null.
 */
int arpresolve(ifnet *, const rtentry *, mbuf *, const sockaddr *destination, std::uint8_t *lladdr);
/* What is known of a neighbour, locked; or null. */
llentry *arplookup(const ifnet *, in_addr, bool for_writing);
void arp_nud_hint(const rtentry *); /* a protocol heard of the route's destination. May be null */

/* Tell everybody that an address is at this link-level address, or at its interface's own. */
void arpannounce(ifnet *, ifaddr *, const std::uint8_t *lladdr);
void arpannounce1(ifaddr *);

/* Reverse ARP, by which a host without a disk learns its address: ENETUNREACH. */
int revarpwhoarewe(ifnet *, in_addr *server, in_addr *own);
void revarpinput(mbuf *);
}
