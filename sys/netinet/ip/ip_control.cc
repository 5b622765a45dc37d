/* Control messages of IP sockets: what a program learns of a datagram, and what it says of one. */
#include "abi/errno.h"
#include "abi/if_dl.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/link.h"
#include "io/socket/socket.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "netinet/ip/in.h"
#include "netinet/ip/in_pcb.h"
#include "netinet/ip/in_var.h"
#include "netinet/ip/ip_var.h"

static void add(mbuf ***tail, const void *data, int size, int type)
{
    if ((**tail = sbcreatecontrol(data, size, type, IPPROTO_IP)))
        *tail = &(**tail)->m_next;
}

static void add_interface(mbuf ***tail, const ifnet *ifp)
{
    sockaddr_dl sdl;

    sockaddr_dl_init(&sdl, sizeof(sdl), {.ifindex = ifp->if_index});
    add(tail, &sdl, sdl.sdl_len, IP_RECVIF);
}

void ip_savecontrol(inpcb *inp, mbuf **first, const ip_header *ip, mbuf *m)
{
    mbuf **tail = sbsavetimestamp(inp->inp_socket->so_options, first);

    if (inp->inp_flags & INP_RECVDSTADDR)
        add(&tail, &ip->ip_dst, sizeof(ip->ip_dst), IP_RECVDSTADDR);
    if (inp->inp_flags & INP_RECVTTL)
        add(&tail, &ip->ip_ttl, sizeof(ip->ip_ttl), IP_RECVTTL);
    if (!(inp->inp_flags & (INP_RECVPKTINFO | INP_RECVIF)))
        return;

    const bound_guard bound;
    psref ref;
    ifnet *ifp = if_get_byindex(m->m_pkthdr.rcvif.index, &ref);
    if (!ifp) {
        printf("%s: missing receive interface\n", "ip_savecontrol");
        return;
    }
    if (inp->inp_flags & INP_RECVPKTINFO) {
        const in_pktinfo info = {.ipi_addr = ip->ip_dst, .ipi_ifindex = ifp->if_index};
        add(&tail, &info, sizeof(info), IP_PKTINFO);
    }
    if (inp->inp_flags & INP_RECVIF)
        add_interface(&tail, ifp);
    if_put(ifp, &ref);
}

/* The first address of an interface. EADDRNOTAVAIL. */
static int address_of(unsigned ifindex, in_addr *addr)
{
    const pserialize_read_guard reading;
    const ifnet *ifp = if_byindex(ifindex);
    const in_ifaddr *ia = ifp ? in_get_ia_from_ifp(ifp) : nullptr;

    if (!ia)
        return EADDRNOTAVAIL;
    *addr = ia->ia_local.sin_addr;
    return 0;
}
