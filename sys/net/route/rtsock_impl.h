/*
 * Sockets that speak about routes.
 *
 * There may be more than one kind of them, for programs of different ages. A kind has a family of
 * its own, its sockets, and a layout of its messages. Everything else is common, and knows only the
 * headers of `abi/route.h`.
 */
#pragma once

#include "io/socket/domain.h"
#include "kern/base/user_ptr.h"
#include "kern/sync/mutex.h"
#include "net/interface/packet_queue.h"
#include "net/route/raw_cb.h"
#include "net/route/route_impl.h"
#include "net/route/rtsock.h"
#include <span>

struct sockopt;
struct sysctllog;

struct rtsock_layout {
    std::uint8_t version;
    std::uint8_t align;  /* an address takes a multiple of this, and never nothing */
    std::uint8_t header; /* bytes, of messages about routes */
    void (*read_header)(rt_msghdr *, const void *from);
    void (*write_header)(const rt_msghdr *, void *to);

    constexpr std::size_t room(std::size_t address) const
    {
        return address ? (address + align - 1) / align * align : align;
    }
};

struct route_info : domain {
    const rtsock_layout &ri_layout;
    sockaddr ri_addr; /* where all messages come from and go to */
    rawcb_list ri_rawcb GUARDED_BY(softnet_lock);
    unsigned ri_sockets WRITES_GUARDED_BY(softnet_lock);

    kmutex ri_lock;
    packet_queue ri_intrq GUARDED_BY(ri_lock);
    void *ri_sih; /* delivers them */
};

struct routecb : rawcb {
    route_info *rocb_info;
    std::uint32_t rocb_msgfilter; /* bits of the types that are wanted; 0: all */
    char *rocb_missfilter;        /* misses are wanted of these addresses; null: of all */
    std::size_t rocb_missfilterlen;
};

/* A header as it stands in the message. The length and the version are filled in later. */
using rt_header = std::span<const std::uint8_t>;

template <class Header>
rt_header rt_bytes(const Header &header)
{
    return {reinterpret_cast<const std::uint8_t *>(&header), sizeof(header)};
}

extern route_info routedomain; /* of today's sockets */

int rt_addrs(const rt_addrinfo &); /* RTA_ bits of the addresses that there are */

/* A message as a packet. Null: no memory. */
mbuf *rt_msg1(const rtsock_layout &, rt_header, const rt_addrinfo &);
mbuf *rt_msg1(const rtsock_layout &, const rt_msghdr &, const rt_addrinfo &);

/* A dump for sysctl: the messages that there is room for, and how much all of them take. */
struct walkarg {
    route_info *w_info;
    int w_op; /* NET_RT_ */
    int w_arg;
    char *w_buffer;        /* null: there is no memory for one, and they go straight to */
    user_ptr<char> w_user; /* the program's, which is locked */
    std::size_t w_room;
    std::size_t w_needed;
    std::size_t w_written;
};

/* Modules write an interface or an address as older programs know it. */
extern module_hook<int(walkarg *, ifnet *, const rt_addrinfo &)> rtsock_iflist_50_hook;
extern module_hook<int(walkarg *, ifaddr *, const rt_addrinfo &)> rtsock_iflist_70_hook;

void rt_msg2(walkarg *, rt_header, const rt_addrinfo &);
void rt_msg2(walkarg *, const rt_msghdr &, const rt_addrinfo &);

/*
 * Fill in what a message says of a route, where asked for with its interface and address; and of an
 * address, to which the caller may have added others.
 */
void rt_describe(rtentry *, bool with_interface, rt_msghdr *, rt_addrinfo *);
void rt_describe_address(const ifaddr *, ifa_msghdr *, rt_addrinfo *);

/* To all sockets of a kind. The family is that of the addresses that it is about. */
void route_enqueue(route_info *, mbuf *, int family);

/* What each kind sets up: its queue; and its nodes below net, the dump and the statistics. */
void rtsock_init(route_info *);
void sysctl_net_route_setup(sysctllog **, route_info *, const char *name);

/* For the protocol of each kind. */
extern const pr_usrreqs route_usrreqs;
int route_ctloutput(int operation, socket *, sockopt *) REQUIRES(softnet_lock);

int route_output(mbuf *, socket *) REQUIRES(softnet_lock); /* a request */
int route_filter(mbuf *, const sockproto *, rawcb *);

/* The link-level address of a neighbour, and RTF_STATIC if it stays. ESRCH. */
int lla_rt_lookup(const ifnet *, const sockaddr *, sockaddr_buffer *, int *flags);
