/*
 * Commands of ioctl() for network interfaces, on any socket. Where nothing else is said, the
 * argument is an ifreq.
 */
#pragma once

#include "abi/ioctl.h"

enum : std::uint32_t {
    /* An interface itself. */
    IFIOC_GETCONF = 0xc0086926, /* ifconf */
    IFIOC_SETFLAGS = 0x80906910,
    IFIOC_GETFLAGS = 0xc0906911,
    IFIOC_GETMETRIC = 0xc0906917,
    IFIOC_SETMETRIC = 0x80906918,
    IFIOC_GETMTU = 0xc090697e,
    IFIOC_SETMTU = 0x8090697f,
    IFIOC_GETINDEX = 0xc090698c,
    IFIOC_GETDLT = 0xc0906977,   /* as what kind of link it is captured */
    IFIOC_SETDESCR = 0x8090698e, /* a text of the administrator's: `ifr_buf` */
    IFIOC_GETDESCR = 0xc090698f,
    IFIOC_GETCAPS = 0xc0206976, /* if_capabilities_request */
    IFIOC_SETCAPS = 0x80206975,
    IFIOC_GETDATA = 0xc0986985,  /* if_data_request */
    IFIOC_ZERODATA = 0xc0986986, /* the same, and the counters begin again */
    IFIOC_SETMEDIA = 0xc0906937,
    IFIOC_GETMEDIA = 0xc0286938, /* if_media_request */
    IFIOC_ADDMULTI = 0x80906931, /* receive a multicast group */
    IFIOC_DELMULTI = 0x80906932,

    /* Interfaces that are made by name. */
    IFIOC_CLONE_CREATE = 0x8090697a,
    IFIOC_CLONE_DESTROY = 0x80906979,
    IFIOC_CLONE_LIST = 0xc00c6978, /* if_cloners_request */

    /* Its addresses. */
    IFIOC_SETADDR = 0x8090690c, /* the first one */
    IFIOC_GETADDR = 0xc0906921,
    IFIOC_SETDSTADDR = 0x8090690e, /* the other end's */
    IFIOC_GETDSTADDR = 0xc0906922,
    IFIOC_SETBRDADDR = 0x80906913,
    IFIOC_GETBRDADDR = 0xc0906923,
    IFIOC_SETNETMASK = 0x80906916,
    IFIOC_GETNETMASK = 0xc0906925,
    IFIOC_DELADDR = 0x80906919,
    IFIOC_ADDALIAS = 0x8040691a, /* in_alias_request */
    IFIOC_GETALIAS = 0xc040691b,
    IFIOC_GETADDRFLAGS_IN = 0xc0906927,
    IFIOC_ADDLADDR = 0x8118691c, /* if_prefixaddr_request */
    IFIOC_GETLADDR = 0xc118691d,
    IFIOC_DELLADDR = 0x8118691e,
    IFIOC_SETADDRPREF = 0x8098691f, /* if_preference_request */
    IFIOC_GETADDRPREF = 0xc0986920,
    IFIOC_GETNEIGHBOR_IN = 0xc02069f9, /* in_neighbor_info */

    /* Ethernet, and virtual hosts on it. */
    IFIOC_GETETHERCAPS = 0xc018698b, /* eccapreq */
    IFIOC_SETETHERCAPS = 0x8018698d,
    IFIOC_SETVH = 0xc0906982, /* `ifr_data`: carp_vhreq */
    IFIOC_GETVH = 0xc0906983,

    /* Only within the kernel: an interface hears of a new address, an ifaddr. */
    IFIOC_INITADDR = 0xc0586984,
};
