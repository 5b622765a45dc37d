/* A broadcast asks who this machine is, and the first reply that makes sense says it. */
#include "nfs/boot/bootp.h"
#include "abi/errno.h"
#include "abi/if.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "io/socket/sockopt.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "net/interface/link_address.h"
#include "netinet/ip/in.h"
#include "nfs/boot/boot.h"

// Broadcasts a BOOTP request and turns the accepted reply into the interface's address and the
// fields of `nfs_bootinfo`. `nfs_bootdhcp()` puts a transaction number and the link address into a
// `bootp_exchange`, and `bootp_call()` lends the interface a zero address and opens a socket.
// `ask_servers()` passes the exchange to `nfs_boot_sendrecv()` as context, so that `bootpcheck()`
// can judge replies and keep the right one in it. The zero address is taken away before the real
// one is set.
static constexpr std::uint16_t server_port = 67, client_port = 68;

// Counted up before use, so the first request carries 0xffffff01. After 0xffffffff it goes on with
// 0.
static constinit std::uint32_t last_xid = 0xffffff00;

static int bootpset(mbuf *request, void *, int seconds)
{
    // Changes the request in place each time it is sent. This relies on `make_request()`, which
    // puts the whole message into one mbuf.
    mtod<bootp_message>(request)->secs = std::uint16_t(seconds);
    return 0;
}

static int link_type(const ifnet *ifp)
{
    switch (ifp->if_type) {
    case IFT_ETHER:
    case IFT_FDDI:
        return BOOTP_ETHERNET;
    case IFT_TOKENRING:
        return BOOTP_IEEE802;
    default:
        printf("bootp: unsupported interface type %d\n", ifp->if_type);
        // No link type is negative, so `bootp_call()` can tell this apart and makes it `EINVAL`.
        return -1;
    }
}

static mbuf *make_request(const bootp_exchange &exchange, int htype)
{
    // A cluster takes the 492 bytes in one piece, so the message can be written as one struct.
    mbuf *m = m_getcl(M_MAYSLEEP, MT_DATA, M_PKTHDR);

    if (!m)
        return nullptr;
    m->m_len = m->m_pkthdr.len = sizeof(bootp_message);
    // The new buffer may hold old bytes. The message is cleared first, and fields not set below go
    // out as 0.
    auto request = mtod<bootp_message>(m);
    *request = {};
    request->op = BOOTP_REQUEST;
    request->htype = std::uint8_t(htype);
    request->hlen = exchange.link_address_length;
    request->xid = exchange.xid;
    // The field has 16 bytes; an Ethernet address fills 6, and the rest stays 0.
    memcpy(request->chaddr, exchange.link_address, exchange.link_address_length);
    memcpy(request->magic, BOOTP_MAGIC, sizeof(BOOTP_MAGIC));
    // An empty list of options: the end mark comes first, and the zeros behind it are padding.
    request->options[0] = BOOTP_END;
    return m;
}

static int prepare_socket(socket *so, lwp *l)
{
    constexpr int on = 1;
    constexpr std::uint8_t hops = 7;

    // Nothing is known of the network yet, so the request must go straight to the link and not by
    // a route.
    if (int error = so_setsockopt(l, so, SOL_SOCKET, SO_DONTROUTE, &on, sizeof(on)))
        return error;
    if (int error = nfs_boot_enbroadcast(so))
        return error;
    if (int error = so_setsockopt(l, so, IPPROTO_IP, IP_MULTICAST_TTL, &hops, sizeof(hops)))
        return error;
    if (int error = nfs_boot_setrecvtimo(so))
        return error;
    // Servers send their replies to port 68, so the socket must own it before the first request
    // leaves.
    return nfs_boot_sobind_ipport(so, client_port, l);
}

static int ask_servers(socket *so, int htype, bootp_exchange *exchange, lwp *l)
{
    if (int error = prepare_socket(so, l))
        return error;
    mbuf *request = make_request(*exchange, htype);
    if (!request)
        return ENOBUFS;
    // Stays null if no reply comes, which `m_freem()` accepts. A good reply can be freed as well,
    // because `bootpcheck()` has kept its contents in the exchange.
    mbuf *reply = nullptr;
    const int error = nfs_boot_sendrecv({.so = so,
                                         .to = in_sockaddr({INADDR_BROADCAST}, server_port),
                                         .request = request,
                                         .context = exchange,
                                         .before_send = bootpset,
                                         .check = bootpcheck,
                                         .l = l},
                                        &reply);
    m_freem(reply);
    m_freem(request);
    return error;
}

/* The interface needs an address to send from, even if it is nobody's. */
static int bootp_call(bootp_exchange *exchange, ifnet *ifp, lwp *l)
{
    int error = nfs_boot_setaddress(ifp, l, {.broadcast = {INADDR_BROADCAST}});
    if (error) {
        printf("nfs_boot: set ifaddr zero, error=%d\n", error);
        return error;
    }
    socket *so;
    error = socreate({.domain = AF_INET, .type = SOCK_DGRAM, .l = l}, &so);
    if (error) {
        printf("bootp: socreate, error=%d\n", error);
    } else {
        const int htype = link_type(ifp);
        // Both outcomes go on to `soclose()` and to the removal of the zero address below.
        error = htype < 0 ? EINVAL : ask_servers(so, htype, exchange, l);
        soclose(so);
    }
    nfs_boot_deladdress(ifp, l, {INADDR_ANY});
    return error;
}

int nfs_bootdhcp(nfs_bootinfo *info, lwp *l)
{
    ifnet *ifp = info->bi_ifp;
    auto exchange = kmem_new<bootp_exchange>();
    bool complete = false;

    exchange->xid = ++last_xid;
    exchange->link_address_length = ifp->if_sadl->sdl_alen;
    // Points into the interface's own link address; nothing is copied until the request is made.
    exchange->link_address = CLLADDR(ifp->if_sadl);
    int error = bootp_call(exchange, ifp, l);
    // Reads the reply inside the exchange, so it has to come before the delete. It also supplies
    // the address and mask that are set next.
    if (!error)
        complete = bootp_take_reply(*exchange, info);
    kmem_delete(exchange);
    if (!error) {
        // A mask of 0 gives that of the address's class, and so does the broadcast address, which
        // is left out here.
        error = nfs_boot_setaddress(ifp, l, {info->bi_myaddr, info->bi_netmask});
        if (error)
            printf("nfs_boot: set ifaddr real, error=%d\n", error);
    }
    // Reached by a failed exchange as well as by an address that could not be set. The interface
    // goes down, and its routes are flushed.
    if (error) {
        nfs_boot_ifupdown(ifp, l, false);
        nfs_boot_flushrt(ifp);
        return error;
    }
    if (complete)
        return 0;
    printf("nfs_boot: missing options (need IP, netmask, gateway, next-server, root-path)\n");
    return EADDRNOTAVAIL;
}
