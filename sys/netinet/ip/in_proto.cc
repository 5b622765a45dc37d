/* The Internet domain, and the list of its protocols. */
#include "netinet/ip/in_proto.h"

#include "lib/libkern/minmax.h"
#include "net/carp/carp.h"
#include "net/interface/encap.h"
#include "net/route/route.h"
#include "netinet/address/igmp.h"
#include "netinet/address/in_var.h"
#include "netinet/icmp/icmp_var.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"
#include "netinet/ip/raw_ip.h"
#include "netinet/tcp/tcp_var.h"
#include "netinet/udp/udp_var.h"

/* What the kernel does with a protocol besides showing it to raw sockets. */
struct raw_protocol {
    int number;
    void (*input)(mbuf *, int offset, int protocol);
    void (*init)() = nullptr;
    void (*fasttimo)() = nullptr;
    void (*slowtimo)() = nullptr;
    // Naming other flags replaces this default: the entry for IPPROTO_RAW has PR_IFPURGE and so
    // lacks PR_LASTHEADER.
    int flags = PR_LASTHEADER;
};

// Sockets of all these protocols share the rip_ functions for requests, options and control input;
// just the number, the input, the hooks and some flags differ. It is constexpr because `inetsw` is
// constinit.
static constexpr protosw raw_entry(const raw_protocol &protocol)
{
    return {.pr_type = SOCK_RAW,
            .pr_domain = &inetdomain,
            .pr_protocol = std::int16_t(protocol.number),
            .pr_flags = std::uint16_t(PR_RECORDS | PR_WITHADDR | protocol.flags),
            .pr_input = protocol.input,
            .pr_ctlinput = rip_ctlinput,
            .pr_ctloutput = rip_ctloutput,
            .pr_usrreqs = &rip_usrreqs,
            .pr_init = protocol.init,
            .pr_fasttimo = protocol.fasttimo,
            .pr_slowtimo = protocol.slowtimo};
}

/* IP itself stands first: it is there when the others start. */
constinit const protosw inetsw[] = {
    {.pr_domain = &inetdomain,
     .pr_init = ip_init,
     .pr_fasttimo = ip_fasttimo,
     .pr_slowtimo = ip_slowtimo,
     .pr_drain = ip_drainstub},
    raw_entry({.number = IPPROTO_ICMP, .input = icmp_input, .init = icmp_init}),
    {.pr_type = SOCK_DGRAM,
     .pr_domain = &inetdomain,
     .pr_protocol = IPPROTO_UDP,
     .pr_flags = PR_RECORDS | PR_WITHADDR | PR_IFPURGE,
     .pr_input = udp_input,
     .pr_ctlinput = udp_ctlinput,
     .pr_ctloutput = udp_ctloutput,
     .pr_usrreqs = &udp_usrreqs,
     .pr_init = udp_init},
    {.pr_type = SOCK_STREAM,
     .pr_domain = &inetdomain,
     .pr_protocol = IPPROTO_TCP,
     .pr_flags = PR_NEEDCONN | PR_RCVDNOTE | PR_LISTENS | PR_ABORTDISC | PR_IFPURGE,
     .pr_input = tcp_input,
     .pr_ctlinput = tcp_ctlinput,
     .pr_ctloutput = tcp_ctloutput,
     .pr_usrreqs = &tcp_usrreqs,
     .pr_init = tcp_init,
     .pr_fasttimo = tcp_fasttimo,
     .pr_drain = tcp_drainstub},
    raw_entry({.number = IPPROTO_RAW, .input = rip_input, .flags = PR_IFPURGE}),
    raw_entry({.number = IPPROTO_IPV4, .input = encap4_input, .init = encap_init}),
    raw_entry({.number = IPPROTO_CARP, .input = carp_proto_input, .init = carp_init}),
    raw_entry({.number = IPPROTO_L2TP, .input = encap4_input, .init = encap_init}),
    raw_entry({.number = IPPROTO_IGMP,
               .input = igmp_input,
               .init = igmp_init,
               .fasttimo = igmp_fasttimo,
               .slowtimo = igmp_slowtimo}),
    raw_entry({.number = 0, .input = rip_input, .init = rip_init}), /* all others */
};

// One place for each value of the header's eight-bit protocol field, so no such value is out of
// range. Until ip_protox_init() has run, all lead to place 0, IP itself, which has no input
// function.
constinit std::uint8_t ip_protox[256] = {};

// UDP, number 17, gets 2, its place in `inetsw`; an unlisted number such as 200 gets 4, the place
// of IPPROTO_RAW. A place must fit in a byte.
void ip_protox_init()
{
    const protosw *others = pffindproto(AF_INET, IPPROTO_RAW, SOCK_RAW);

    KASSERT(others != nullptr);
    // First everything goes to raw sockets, then the listed protocols overwrite their own places.
    // The other order would wipe them out.
    for (std::uint8_t &place : ip_protox)
        place = std::uint8_t(others - inetsw);
    for (const protosw &protocol : inetsw) {
        // IP itself has number 0 too and cannot take input. Passing over 0 leaves datagrams with
        // that number to the raw entry.
        if (protocol.pr_protocol != 0 && protocol.pr_protocol != IPPROTO_RAW)
            ip_protox[protocol.pr_protocol] = std::uint8_t(&protocol - inetsw);
    }
}

// How many bytes of the address `sa_len` covers, from 0 to 4: a length of 16 gives 4, and 6 gives
// 2. A length of 2 gives -2 at first, which max() turns into 0.
static socklen_t address_length(const sockaddr *sa)
{
    constexpr int before = offsetof(sockaddr_in, sin_addr);

    return socklen_t(min(max(sa->sa_len - before, 0), int(sizeof(in_addr))));
}

// The pointer is returned even if the length comes out as 0, so a caller that may meet short
// addresses has to look at the length. A null `length` means that it is not wanted.
static const void *sockaddr_in_const_addr(const sockaddr *sa, socklen_t *length)
{
    if (length)
        *length = address_length(sa);
    return &satocsin(sa)->sin_addr;
}

static void *sockaddr_in_addr(sockaddr *sa, socklen_t *length)
{
    if (length)
        *length = address_length(sa);
    return &satosin(sa)->sin_addr;
}

// The offset for routing counts in bits, 32, and the one for comparing addresses in bytes, 4.
constinit domain inetdomain = {
    .dom_family = AF_INET,
    .dom_name = "internet",
    .dom_protosw = inetsw,
    .dom_protosw_end = std::end(inetsw),
    .dom_rtattach = rt_inithead,
    .dom_rtoffset = 8 * offsetof(sockaddr_in, sin_addr),
    .dom_maxrtkey = 36,
    .dom_if_up = in_if_up,
    .dom_if_down = in_if_down,
    .dom_ifattach = in_domifattach,
    .dom_ifdetach = in_domifdetach,
    .dom_if_link_state_change = in_if_link_state_change,
    .dom_sockaddr_const_addr = sockaddr_in_const_addr,
    .dom_sockaddr_addr = sockaddr_in_addr,
    .dom_sa_any = &in_any,
    .dom_sa_cmpofs = offsetof(sockaddr_in, sin_addr),
    .dom_sa_cmplen = sizeof(in_addr),
};
