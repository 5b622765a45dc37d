/*
 * Sends made-up packets through encap4_input() and counts which tunnel gets them. Each tunnel is
 * the argument of its entry: ask() reads from it how much it wants a packet, and take() counts the
 * packet and frees it. The table stays locked during the whole test, as attaching and detaching
 * require.
 */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include "net/interface/encap.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip.h"

/* A tunnel, and how much it wants packets. */
struct tunnel {
    int wants;
    int got;
};

static int ask(mbuf *, int, int, void *t)
{
    return static_cast<tunnel *>(t)->wants;
}

static void take(mbuf *m, int, int, void *t)
{
    static_cast<tunnel *>(t)->got++;
    m_freem(m);
}

static constexpr encapsw tunnels = {.en_input = take};
static constexpr in_addr here = {0x0a000001}, there = {0x0a000002}, elsewhere = {0x0a000003};

static void arrive(in_addr from, int protocol)
{
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
    // A header and 8 zero bytes, in one mbuf as encap4_input() needs it.
    m->m_len = m->m_pkthdr.len = sizeof(ip_header) + 8;
    memset(m->m_data, 0, m->m_len);
    auto *ip = mtod<ip_header>(m);
    ip->set_header_length(sizeof(*ip));
    ip->ip_len = m->m_len;
    ip->ip_p = protocol;
    ip->ip_src = from;
    ip->ip_dst = here;
    encap4_input(m, sizeof(*ip), protocol);
}

static encaptab *attach_pair(int protocol, tunnel &t, bool with_function)
{
    const sockaddr_in local = in_sockaddr(here), remote = in_sockaddr(there);
    return encap_attach_addr(AF_INET, protocol, reinterpret_cast<const sockaddr *>(&local),
                             reinterpret_cast<const sockaddr *>(&remote),
                             with_function ? ask : nullptr, &tunnels, &t);
}

KTEST(packets_go_to_the_tunnel_that_wants_them_most)
{
    tunnel first = {}, second = {.wants = 40}, any = {.wants = 32};
    KREQUIRE(encap_lock_enter() == 0);
    // Protocol -1 makes this entry a candidate for each packet here.
    encaptab *function = encap_attach_func(AF_INET, -1, ask, &tunnels, &any);
    encaptab *pair = attach_pair(IPPROTO_IPV4, first, false);

    arrive(there, IPPROTO_IPV4); /* an exact pair, 32, was asked first */
    arrive(elsewhere, IPPROTO_IPV4);
    arrive(there, IPPROTO_L2TP);
    // The pair got the first packet, though both count 32. The other two went to the function, as
    // one has another source and one another protocol.
    KCHECK(first.got == 1 && any.got == 2);

    /* A second one for the same addresses moves up when the first one goes. */
    encaptab *better = attach_pair(IPPROTO_IPV4, second, true);
    // The second pair has number 1 and answers 40, which beats both 32s.
    arrive(there, IPPROTO_IPV4);
    KCHECK(first.got == 1 && second.got == 1);
    // Number 1 becomes 0 here. Otherwise the next lookup would miss at 0 and the packet would go
    // to the function.
    KCHECK_EQ(encap_detach(pair), 0);
    arrive(there, IPPROTO_IPV4);
    KCHECK_EQ(second.got, 2);
    second.wants = any.wants = 0;
    arrive(there, IPPROTO_IPV4); /* nobody: to raw sockets */
    KCHECK(second.got == 2 && any.got == 2);

    // The entries point to tunnels on this stack, so they have to go before the test returns.
    KCHECK_EQ(encap_detach(better), 0);
    KCHECK_EQ(encap_detach(function), 0);
    encap_lock_exit();
    KCHECK(!encap_lock_held());
}
