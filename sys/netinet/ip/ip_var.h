/*
 * IPv4: datagrams between the links and the transport protocols.
 *
 * Links put what they receive on `ip_pktq`. Its soft interrupt runs ipintr(), which has
 * ip_input() check each datagram and decide: to a transport protocol, through reassembly if it is
 * a fragment; on to another host with ip_forward(); or away. Everything that leaves goes through
 * ip_output(), which finds route and interface, and cuts into fragments what is too large.
 *
 * `softnet_lock` is held by whoever calls in here, and while protocols get their input. What is
 * called with a datagram consumes it, whatever becomes of it.
 */
#pragma once

#include "kern/base/annotations.h"
#include "netinet/ip/ip.h"
#include <array>
#include <optional>

struct ifnet;
struct in_ifaddr;
struct in_multi;
struct inpcb;
struct kauth_cred;
struct mbuf;
struct packet_queue;
struct percpu;
struct pfil_head;
struct pktqueue;
struct psref;
struct rtcache;
struct rtentry;
struct rttimer_queue;
struct sockaddr;
struct socket;
struct sockopt;

/* Counters of net.inet.ip.stats, in the order in which programs get them. */
enum ip_stat : unsigned {
    IP_STAT_TOTAL = 0,     /* received */
    IP_STAT_BADSUM = 1,    /* wrong checksum */
    IP_STAT_TOOSHORT = 2,  /* shorter than it says */
    IP_STAT_TOOSMALL = 3,  /* without a whole header */
    IP_STAT_BADHLEN = 4,   /* impossible length of the header */
    IP_STAT_BADLEN = 5,    /* total length below that of the header */
    IP_STAT_FRAGMENTS = 6, /* kept for reassembly */
    IP_STAT_FRAGDROPPED = 7,
    IP_STAT_FRAGTIMEOUT = 8, /* datagrams given up before they were complete */
    IP_STAT_FORWARD = 9,
    IP_STAT_SLOT10 = 10,
    IP_STAT_CANTFORWARD = 11, /* for others, and not sent on */
    IP_STAT_REDIRECTSENT = 12,
    IP_STAT_NOPROTO = 13, /* nobody takes the protocol */
    IP_STAT_DELIVERED = 14,
    IP_STAT_LOCALOUT = 15, /* sent from here */
    IP_STAT_ODROPPED = 16,
    IP_STAT_REASSEMBLED = 17,
    IP_STAT_FRAGMENTED = 18,
    IP_STAT_OFRAGMENTS = 19, /* fragments made */
    IP_STAT_CANTFRAG = 20,   /* too large, and not to be fragmented */
    IP_STAT_BADOPTIONS = 21,
    IP_STAT_NOROUTE = 22,
    IP_STAT_BADVERS = 23, /* not version 4 */
    IP_STAT_RAWOUT = 24,  /* sent with a header of the program's own */
    IP_STAT_BADFRAGS = 25,
    IP_STAT_RCVMEMDROP = 26, /* no memory to keep a fragment */
    IP_STAT_TOOLONG = 27,    /* would be above the largest datagram */
    IP_STAT_SLOT28 = 28,
    IP_STAT_BADADDR = 29, /* impossible address for where it came from */
    IP_STAT_SLOT30 = 30,
    IP_STAT_SLOT31 = 31,
    IP_STAT_PFILDROP_IN = 32, /* kept by a packet filter */
    IP_STAT_PFILDROP_OUT = 33,
    IP_STAT_SLOT34 = 34,
    IP_STAT_SLOT35 = 35,
    IP_STAT_IFDROP = 36,   /* the interface is gone, or no address configured */
    IP_STAT_TIMXCEED = 37, /* too many hops */
    IP_STAT_IFNOADDR = 38, /* sent through an interface without an address */
    IP_STAT_RTREJECT = 39, /* the route refuses */
    IP_STAT_BCASTDENIED = 40,
    IP_NSTATS = 41,
};

/* Flags of ip_output(). Two are the socket options of the same meaning. */
enum : int {
    IP_FORWARDING = 0x1, /* somebody else's: its header is complete */
    IP_RAWOUTPUT = 0x2,  /* the program wrote the header */
    IP_RETURNMTU = 0x4,  /* leave the MTU in the control block if the datagram is too large */
    IP_NOIPNEWID = 0x8,
    IP_ROUTETOIF = 0x10, /* SO_DONTROUTE: to neighbours only */
    IP_ALLOWBROADCAST = 0x20,
    IP_MCASTLOCKED = 0x40,     /* the caller holds `in_multilock` */
    IP_MTUDISC = 0x400,        /* path-MTU discovery: don't let routers fragment it */
    IP_ROUTETOIFINDEX = 0x800, /* through the interface that the multicast options name */
};

inline constexpr unsigned IP_MAX_MEMBERSHIPS = 20;

/* What a socket asked for about multicast. Who has none has the values given here. */
struct ip_moptions {
    unsigned imo_ifindex = 0; /* the interface to send through; 0: the route's */
    in_addr imo_ifaddr = {};  /* as it was named, if that was by 0.0.0.index */
    std::uint8_t imo_ttl = 1;
    std::uint8_t imo_loop = 1; /* groups of this host get a copy */
    std::uint16_t imo_count = 0;
    in_multi *imo_memberships[IP_MAX_MEMBERSHIPS] = {};
};

/* Where one datagram comes from and leaves, as its control messages say. */
struct ip_pktopts {
    sockaddr_in ippo_laddr;
    const ip_moptions *ippo_imo; /* the control block's, or the next */
    std::optional<ip_moptions> ippo_imobuf;
};

/* What goes with a datagram to ip_output(). All of it stays the caller's. */
struct ip_sending {
    mbuf *options = nullptr;  /* the first hop, 0.0.0.0 for none, and IP options */
    rtcache *route = nullptr; /* where the route is kept for the next datagram */
    int flags = 0;
    const ip_moptions *multicast = nullptr;
    inpcb *inp = nullptr; /* for IP_RETURNMTU */
};

extern "C" {
extern int ipforwarding;
extern int ipsendredirects;
extern int ip_defttl;
extern int ip_forwsrcrt;
extern int ip_directedbcast;
extern int ip_allowsrcrt;
extern int ip_mtudisc;
extern int ip_mtudisc_timeout;
extern int ip_checkinterface;
extern int ip_do_randomid;
extern int ip_do_loopback_cksum;
extern int ip_dad_count;

extern pktqueue *ip_pktq;
extern pfil_head *inet_pfil_hook;
extern percpu *ipstat_percpu;
/* Route caches, for rtcache_percpu_get(): one for the destinations with each hash. */
extern std::array<percpu *, 64> ipforward_rt_percpu;
extern rttimer_queue *ip_mtudisc_timeout_q;

void ip_init();
void ip_statinc(unsigned counter);

/* Receiving. */
void ipintr(void *);
void ip_input(mbuf *, ifnet *) REQUIRES(softnet_lock);
void ip_forward(mbuf *, bool source_routed, ifnet *received_from) REQUIRES(softnet_lock);
/* What the socket wants to know of a datagram, in control messages. Null: nothing. */
mbuf *ip_savecontrol(const inpcb *, const ip_header *, const mbuf *) REQUIRES(softnet_lock);
/* The source route that the datagram took, turned round, as options for an answer. Or null. */
mbuf *ip_srcroute(mbuf *);
/* The address that datagrams to `destination` leave from. Or null. */
in_ifaddr *ip_rtaddr(in_addr destination, psref *) REQUIRES(softnet_lock);

/* Sending. */
int ip_output(mbuf *, const ip_sending & = {}) REQUIRES(softnet_lock);
/* The way to an address, mostly the one that the cache has. Null: there is none. */
rtentry *ip_find_route(rtcache *, const sockaddr_in &);
int ip_if_output(ifnet *, mbuf *, const sockaddr *destination, const rtentry *);
int ip_optlen(const inpcb *); /* with the first hop; 0: none */

/* Fragments. */
void ip_reass_init();
int ip_reass_packet(mbuf **);
void ip_reass_slowtimo();
void ip_reass_drain();
/* EMSGSIZE, ENOBUFS, and then there are none. Without an interface, all checksums are computed. */
int ip_fragment(mbuf *, ifnet *, unsigned mtu, packet_queue *fragments);
unsigned ip_optcopy(const ip_header *from, ip_header *to); /* the options that fragments have */

/* Timers, and what memory shortage asks for. */
void ip_slowtimo();
void ip_fasttimo();
void ip_drainstub();

/* Options of sockets. */
int ip_ctloutput(int operation, socket *, sockopt *) REQUIRES(softnet_lock);
int ip_setmoptions(ip_moptions **, const sockopt *) REQUIRES(softnet_lock);
int ip_getmoptions(const ip_moptions *, sockopt *);
void ip_freemoptions(ip_moptions *) REQUIRES(softnet_lock); /* leaves all groups; may be null */
/* `control` stays the caller's and may be null. Flags for ip_output() are added. */
int ip_setpktopts(const mbuf *control, ip_pktopts *, int *flags, inpcb *, kauth_cred *);
}
