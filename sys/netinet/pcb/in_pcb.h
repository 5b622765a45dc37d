/*
 * Control blocks of Internet sockets: which addresses and ports a socket has, and what its
 * datagrams are sent with.
 *
 * Each protocol has a table of them. A block is in the table from inpcb_create() to
 * inpcb_destroy(). Its state says how it is found there:
 *
 *     INPCB_ST_ATTACHED    not at all: it has no port
 *     INPCB_ST_BOUND       by its own address and port
 *     INPCB_ST_CONNECTED   by both addresses and ports
 *
 * `softnet_lock`, which is every Internet socket's lock, guards tables and blocks.
 */
#pragma once

#include "abi/in.h"
#include "kern/base/annotations.h"
#include "lib/libkern/list.h"
#include "net/route/route.h"
#include "netinet/ip/ip.h"
#include "netinet/pcb/vestige.h"

struct ifnet;
struct inpcbtable;
struct ip_moptions;
struct kauth_cred;
struct lwp;
struct mbuf;
struct pcbinfo;
struct socket;

enum inpcb_state : int {
    INPCB_ST_ATTACHED = 0,
    INPCB_ST_BOUND = 1,
    INPCB_ST_CONNECTED = 2,
};

/* `inp_flags` */
enum : std::uint32_t {
    INP_RECVOPTS = 0x1,
    INP_RECVRETOPTS = 0x2,
    INP_RECVDSTADDR = 0x4,
    INP_HDRINCL = 0x8,       /* the program writes the IP header */
    INP_LOWPORTRANGE = 0x20, /* a port that the system chooses is a reserved one */
    INP_EPHEMERAL = 0x40,    /* the system chose it */
    INP_RECVIF = 0x80,
    INP_ENCAP = 0x100,    /* datagrams have others inside */
    INP_NOHEADER = 0x400, /* the program does not see the IP header */
    INP_RECVTTL = 0x800,
    INP_RECVPKTINFO = 0x1000,
    INP_ANYADDR = 0x2000, /* may have an address that is not the host's */

    INP_CONTROLOPTS = INP_RECVOPTS | INP_RECVRETOPTS | INP_RECVDSTADDR | INP_RECVIF | INP_RECVTTL |
                      INP_RECVPKTINFO,
};

struct inpcb {
    list_link<inpcb> inp_hash_link; /* by state: among the bound or the connected ones */
    list_link<inpcb> inp_port_link;
    tailq_link<inpcb> inp_table_link;

    void *inp_protocb GUARDED_BY(softnet_lock); /* the protocol's own record, such as a tcpcb */
    inpcb_state inp_state;
    int inp_algo; /* how a port is chosen; PORTALGO_DEFAULT */
    socket *inp_socket;
    inpcbtable *inp_table;

    rtcache inp_rtcache; /* to the foreign address */
    aligned_be16 inp_fport;
    aligned_be16 inp_lport;
    std::uint32_t inp_flags;
    mbuf *inp_ipopts;
    bool inp_bind_on_send; /* the port is chosen when the foreign address is known */
    ip_moptions *inp_mopts;

    ip_header inp_iphdr; /* a template; its addresses are the socket's */
    int inp_err_mtu;     /* what the last datagram was too large for; -1: none was */
    std::uint8_t inp_min_ttl;
    in_addr inp_pref_src; /* where datagrams come from, if not 0.0.0.0 */
    in_addr inp_bound_to; /* the address that the program has chosen, or 0.0.0.0 */

    in_addr &inp_local_addr() { return inp_iphdr.ip_src; }
    in_addr &inp_foreign_addr() { return inp_iphdr.ip_dst; }
    in_addr inp_local_addr() const { return inp_iphdr.ip_src; }
    in_addr inp_foreign_addr() const { return inp_iphdr.ip_dst; }
};

/* Lists of blocks by some of their numbers. There are more heads as there are more blocks. */
template <auto Link>
struct inpcb_hash {
    list<inpcb, Link> *heads;
    unsigned long mask;
    unsigned count;
};

/* Somebody who visits all blocks, and the one that comes next. */
struct inpcb_walker {
    inpcb *next;
    list_link<inpcb_walker> link;
};

struct inpcbtable {
    tailq<inpcb, &inpcb::inp_table_link> inpt_queue GUARDED_BY(softnet_lock); /* newest first */
    list<inpcb_walker, &inpcb_walker::link> inpt_walkers GUARDED_BY(softnet_lock);
    inpcb_hash<&inpcb::inp_port_link> inpt_port GUARDED_BY(softnet_lock);
    inpcb_hash<&inpcb::inp_hash_link> inpt_bound GUARDED_BY(softnet_lock);
    inpcb_hash<&inpcb::inp_hash_link> inpt_connected GUARDED_BY(softnet_lock);
    /* That the system chose last; the next ones are below it. And of the reserved ones. */
    std::uint16_t inpt_lastport GUARDED_BY(softnet_lock);
    std::uint16_t inpt_lastlow GUARDED_BY(softnet_lock);
    const vestige_ops *inpt_vestige;
    void (*inpt_describe)(const inpcb *, pcbinfo *); /* what the protocol adds; or null */
};

extern "C" {
extern int inpcb_notifymiss; /* not 0: print which lookups found nothing */

void inpcb_init(inpcbtable *, unsigned bound_hash_size, unsigned connected_hash_size);

int inpcb_create(socket *, inpcbtable *) REQUIRES(softnet_lock); /* ENOBUFS */
/* Gives the socket up, too, which may be gone after this. */
void inpcb_destroy(inpcb *) LETS_GO(softnet_lock);

/* Null: the system chooses a port. */
int inpcb_bind(inpcb *, const sockaddr_in *, lwp *) REQUIRES(softnet_lock);
int inpcb_choose_port(inpcb *, lwp *) REQUIRES(softnet_lock); /* its address is known */
int inpcb_connect(inpcb *, const sockaddr_in *, lwp *) REQUIRES(softnet_lock);
/* The port stays. So may the address, if the program chose it. */
void inpcb_disconnect(inpcb *, in_addr local) LETS_GO(softnet_lock);
int inpcb_bindableaddr(const inpcb *, const sockaddr_in *, kauth_cred *);

/*
 * A block is in the table by the addresses and ports that it had when it got its state, so this is
 * called after each change of them.
 */
void inpcb_set_state(inpcb *, inpcb_state) REQUIRES(softnet_lock);
void inpcb_set_port(inpcb *, std::uint16_t lport) REQUIRES(softnet_lock);
void inpcb_hash_init(inpcbtable *, unsigned bound_hash_size, unsigned connected_hash_size);
void inpcb_fetch_sockaddr(const inpcb *, sockaddr_in *);
void inpcb_fetch_peeraddr(const inpcb *, sockaddr_in *);

/*
 * Whose is a datagram? First the connected socket, then the one that is bound to its destination.
 * With a `vestige_rec`, what is left of old connections is looked at, too: if one matches, the
 * answer is null and the record valid.
 */
inpcb *inpcb_lookup(inpcbtable *, in_addr faddr, std::uint16_t fport, in_addr laddr,
                    std::uint16_t lport, vestige_rec *) REQUIRES(softnet_lock);
inpcb *inpcb_lookup_bound(inpcbtable *, in_addr laddr, std::uint16_t lport) REQUIRES(softnet_lock);

/* Who has a local port? `wildcard`: also with another address, as far as 0.0.0.0 stands for it. */
inpcb *inpcb_lookup_local(inpcbtable *, in_addr laddr, std::uint16_t lport, bool wildcard,
                          vestige_rec *) REQUIRES(softnet_lock);

/* Tell those who are connected to somewhere of an error. The first answers how many there were. */
using inpcb_notify_function = void (*)(inpcb *, int error);
int inpcb_notify(inpcbtable *, in_addr faddr, std::uint16_t fport, in_addr laddr,
                 std::uint16_t lport, int error, inpcb_notify_function) REQUIRES(softnet_lock);
void inpcb_notifyall(inpcbtable *, in_addr faddr, int error, inpcb_notify_function)
    REQUIRES(softnet_lock);
void inpcb_rtchange(inpcb *, int error); /* such a function: the route is looked up again */

/* The route to the foreign address. */
rtentry *inpcb_rtentry(inpcb *);
void inpcb_rtentry_unref(rtentry *, inpcb *);
void inpcb_losing(inpcb *) REQUIRES(softnet_lock); /* nothing gets through: is there another one? */

/* An interface goes away: forget the memberships there, and then the routes through it. */
void inpcb_purgeif0(inpcbtable *, ifnet *) REQUIRES(softnet_lock);
void inpcb_purgeif(inpcbtable *, ifnet *) REQUIRES(softnet_lock);
}

/* gcc 14 does not see that the walker below leaves the list. */
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdangling-pointer"

/*
 * Visit all blocks of a table. The visitor may destroy the block. That gives up `softnet_lock` for
 * a moment, in which others may destroy theirs.
 */
template <class Visit>
void inpcb_walk(inpcbtable *table, Visit visit) REQUIRES(softnet_lock)
{
    inpcb_walker walker = {table->inpt_queue.first(), {}};

    table->inpt_walkers.push_front(&walker);
    while (inpcb *inp = walker.next) {
        walker.next = table->inpt_queue.next(inp);
        visit(inp);
    }
    table->inpt_walkers.remove(&walker);
}

#pragma GCC diagnostic pop
