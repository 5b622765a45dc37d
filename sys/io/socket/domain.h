/*
 * Protocol families. A domain is one: what it can do for others, and a table of its protocols. An
 * entry of the table says how packets get in, and through which requests the socket layer asks for
 * everything else.
 *
 * `kern/start/domains.cc` lists the domains. They are attached at start-up and stay for good, so
 * readers take no lock.
 */
#pragma once

#include "abi/errno.h"
#include "abi/socket.h"
#include "lib/libkern/list.h"

struct domain;
struct ifnet;
struct lwp;
struct mbuf;
struct radix_node_head;
struct socket;
struct sockopt;
struct stat;

/* `pr_flags` */
enum : std::uint16_t {
    PR_RECORDS = 0x001,  /* what is sent at once is received at once */
    PR_WITHADDR = 0x002, /* data comes with the sender's address */
    PR_NEEDCONN = 0x004, /* nothing is sent without a connection */
    PR_RCVDNOTE = 0x008, /* wants `pr_rcvd` */
    PR_PASSRIGHTS = 0x010,
    PR_LISTENS = 0x020,
    PR_LASTHEADER = 0x040,
    PR_ABORTDISC = 0x080, /* a connection that ended before it was accepted is none */
    PR_IFPURGE = 0x100,   /* wants `pr_purgeif` */
};

/* What `pr_ctloutput` shall do with an option. */
enum : int {
    PRCO_GETOPT = 0,
    PRCO_SETOPT = 1,
};

/* What the network tells `pr_ctlinput`. */
enum : int {
    PRC_IFDOWN = 0, /* the interface with this address */
    PRC_QUENCH = 4,
    PRC_MSGSIZE = 5, /* too large to go on, and not to be cut */
    PRC_HOSTDEAD = 6,
    PRC_HOSTUNREACH = 7,
    PRC_UNREACH_NET = 8,
    PRC_UNREACH_HOST = 9,
    PRC_UNREACH_PROTOCOL = 10,
    PRC_UNREACH_PORT = 11,
    PRC_UNREACH_SRCFAIL = 13,
    PRC_REDIRECT_HOST = 15,
    PRC_TIMXCEED_INTRANS = 18,
    PRC_TIMXCEED_REASS = 19,
    PRC_HEADERPROB = 20,
    PRC_NCMDS = 21,
};

/* There are others, which nobody tells apart. */
constexpr bool PRC_IS_REDIRECT(int event)
{
    return event >= 14 && event <= 17;
}

/*
 * What sockets ask of a protocol. All but `pr_attach` are called with the socket locked, and that
 * one returns with it locked. They answer with an error number.
 */
struct pr_usrreqs {
    int (*pr_attach)(socket *, int protocol); /* gives it a lock if it has none */
    void (*pr_detach)(socket *);
    int (*pr_accept)(socket *, sockaddr *peer);
    int (*pr_connect)(socket *, const sockaddr *, lwp *);
    int (*pr_connect2)(socket *, socket *);
    int (*pr_bind)(socket *, const sockaddr *, lwp *);
    int (*pr_listen)(socket *, lwp *);
    int (*pr_disconnect)(socket *);
    int (*pr_shutdown)(socket *); /* nothing more will be sent */
    int (*pr_abort)(socket *);
    int (*pr_ioctl)(socket *, unsigned long command, void *data, ifnet *);
    int (*pr_stat)(socket *, struct stat *);
    /* Any address fits where these two and `pr_accept` put one. */
    int (*pr_peeraddr)(socket *, sockaddr *);
    int (*pr_sockaddr)(socket *, sockaddr *);
    int (*pr_rcvd)(socket *, int flags, lwp *); /* there is more room for what comes in */
    int (*pr_recvoob)(socket *, mbuf *, int flags);
    /* These two take both chains, also when they fail. The address and `control` may be null. */
    int (*pr_send)(socket *, mbuf *, const sockaddr *, mbuf *control, lwp *);
    int (*pr_sendoob)(socket *, mbuf *, mbuf *control);
    int (*pr_purgeif)(socket *, ifnet *); /* forget the interface. May be null */
};

/* For requests that a protocol has no use for. */
template <class... Arguments>
int pr_unsupported(Arguments...)
{
    return EOPNOTSUPP;
}
extern "C" int pr_sendoob_unsupported(socket *, mbuf *, mbuf *control);

/* One protocol, or one type of sockets that it has. Whatever it does not do is null. */
struct protosw {
    int pr_type; /* 0: no sockets */
    domain *pr_domain;
    std::int16_t pr_protocol; /* 0: the usual one of the type */
    std::uint16_t pr_flags;
    void (*pr_input)(mbuf *, int offset, int protocol);
    void *(*pr_ctlinput)(int event, const sockaddr *, void *argument);
    int (*pr_ctloutput)(int operation, socket *, sockopt *);
    const ::pr_usrreqs *pr_usrreqs;
    void (*pr_init)();
    void (*pr_fasttimo)(); /* every 200 ms */
    void (*pr_slowtimo)(); /* every 500 ms */
    void (*pr_drain)();    /* memory is short. At IPL_VM, maybe in an interrupt */
};

/* Whatever a domain does not do is null. */
struct domain {
    int dom_family;
    const char *dom_name;
    void (*dom_init)(); /* before its protocols */

    /* Descriptors in control messages: for who receives them; and when nobody will. */
    int (*dom_externalize)(mbuf *rights, lwp *, int flags);
    void (*dom_dispose)(mbuf *chain);

    const protosw *dom_protosw;
    const protosw *dom_protosw_end;

    int (*dom_rtattach)(radix_node_head **table, int key_offset);
    int dom_rtoffset; /* bits of an address before the key */
    int dom_maxrtkey; /* bytes */

    void (*dom_if_up)(ifnet *);
    void (*dom_if_down)(ifnet *);
    void *(*dom_ifattach)(ifnet *); /* what the domain keeps of an interface */
    void (*dom_ifdetach)(ifnet *, void *);
    void (*dom_if_link_state_change)(ifnet *, int state);

    /* The bytes of an address that are neither length, family nor port. */
    const void *(*dom_sockaddr_const_addr)(const sockaddr *, socklen_t *length);
    void *(*dom_sockaddr_addr)(sockaddr *, socklen_t *length);
    int (*dom_sockaddr_cmp)(const sockaddr *, const sockaddr *);
    sockaddr *(*dom_sockaddr_externalize)(sockaddr *to, socklen_t size, const sockaddr *);
    const sockaddr *dom_sa_any;

    simpleq_link<domain> dom_link;

    /* What sockaddr_cmp() compares without a function for it. A length of 0: all. */
    unsigned dom_sa_cmpofs;
    unsigned dom_sa_cmplen;
};

/* How sockaddr_format() shows the addresses of a family. */
struct sockaddr_printer {
    int family;
    const char *prefix;
    int (*print)(char *buffer, std::size_t size, const void *address); /* the whole length */
};

extern "C" {
/* Those that are attached, in that order. */
extern simpleq<domain, &domain::dom_link> domains;

/* The lists of what the kernel is built with. They end with an empty entry. */
extern domain *const all_domains[];
extern const sockaddr_printer sockaddr_printers[];

void domaininit(bool attach);
void domaininit_post();
void domain_attach(domain *);
void domain_drain(); /* memory is short: calls all `pr_drain` */

domain *pffinddomain(int family);
const protosw *pffindtype(int family, int type);
const protosw *pffindproto(int family, int protocol, int type);
void pfctlinput(int event, const sockaddr *);                  /* to all protocols */
void pfctlinput2(int event, const sockaddr *, void *argument); /* to those of the family */

std::uint8_t sockaddr_getsize_by_family(int family);             /* 0: unknown */
sockaddr *sockaddr_alloc(int family, socklen_t length, int how); /* M_MAYSLEEP, M_NOSLEEP */
void sockaddr_free(sockaddr *);                                  /* or null */
sockaddr *sockaddr_copy(sockaddr *to, socklen_t size, const sockaddr *);
sockaddr *sockaddr_dup(const sockaddr *, int how);
sockaddr *sockaddr_externalize(sockaddr *to, socklen_t size, const sockaddr *);
int sockaddr_cmp(const sockaddr *, const sockaddr *);
const void *sockaddr_const_addr(const sockaddr *, socklen_t *length);
void *sockaddr_addr(sockaddr *, socklen_t *length);
const sockaddr *sockaddr_any(const sockaddr *);
const sockaddr *sockaddr_any_by_family(int family);
const void *sockaddr_anyaddr(const sockaddr *, socklen_t *length);
int sockaddr_format(const sockaddr *, char *buffer, std::size_t size);
}
