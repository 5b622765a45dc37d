/*
 * IGMP, version 2 (RFC 2236): a host tells the routers of a link which multicast groups it wants.
 *
 * A membership reports itself some time after it began, and again when a router asks, unless
 * another host was faster. Where a router of version 1 was heard lately, reports are of version 1,
 * and nobody says goodbye. `in_multilock` guards all of this.
 */
#pragma once

#include "abi/in.h"
#include "kern/sync/rwlock.h"
#include "lib/libkern/list.h"

struct ifnet;
struct in_multi;
struct mbuf;

struct igmp_header {
    std::uint8_t igmp_type;
    std::uint8_t igmp_code; /* of a query: how long answers may take, in tenths of a second */
    aligned_be16 igmp_cksum;
    in_addr igmp_group;
};
static_assert(sizeof(igmp_header) == 8);

enum : std::uint8_t {
    IGMP_QUERY = 0x11,
    IGMP_V1_REPORT = 0x12,
    IGMP_V2_REPORT = 0x16,
    IGMP_LEAVE = 0x17,
};

/* A membership's state. */
enum igmp_state : std::uint32_t {
    IGMP_ST_NONE = 0,
    IGMP_ST_DELAYING = 1,  /* a report is due when `inm_timer` is over */
    IGMP_ST_IDLE = 2,      /* this host reported last */
    IGMP_ST_LAZY = 3,      /* another one did since */
    IGMP_ST_SLEEPING = 4,  /* another one did, and answers the next query, too */
    IGMP_ST_AWAKENING = 5, /* but not the one after that */
};

/* What is known of the routers on an interface. */
struct igmp_router {
    list_link<igmp_router> rti_link;
    ifnet *rti_ifp;
    int rti_version; /* 1 or 2 */
    int rti_age;     /* half seconds since the last query of version 1 */
};

/* The setting net.inet.igmp.stats. */
enum igmp_counter : unsigned {
    IGMP_STAT_SLOT0,
    IGMP_STAT_RCV_TOTAL,
    IGMP_STAT_RCV_TOOSHORT,
    IGMP_STAT_RCV_BADSUM,
    IGMP_STAT_RCV_QUERIES,
    IGMP_STAT_RCV_BADQUERIES,
    IGMP_STAT_RCV_REPORTS,
    IGMP_STAT_RCV_BADREPORTS,
    IGMP_STAT_RCV_OURREPORTS,
    IGMP_STAT_SND_TOTAL,
    IGMP_NSTATS,
};

extern "C" {
extern krwlock in_multilock;

void igmp_init();
void igmp_input(mbuf *, int header_length, int protocol) REQUIRES(softnet_lock);
void igmp_fasttimo();
void igmp_slowtimo();

int igmp_joingroup(in_multi *) REQUIRES(softnet_lock, in_multilock); /* ENOMEM */
void igmp_leavegroup(in_multi *) REQUIRES(softnet_lock, in_multilock);
void igmp_report_again(const ifnet *); /* what it reported may not have got anywhere */

void igmp_purgeif(ifnet *);
}
