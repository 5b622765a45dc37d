/* Options of IP sockets. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "io/socket/sockopt.h"
#include "kern/auth/kauth.h"
#include "lib/libkern/string.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_impl.h"
#include "netinet/pcb/in_pcb.h"
#include "netinet/pcb/portalgo.h"

static constexpr int MAX_OPTIONS = IP_MAXHEADER - int(sizeof(ip_header));

/* Those that only tell whether something is wanted. */
static constexpr struct {
    // IP_PKTINFO and IP_RECVPKTINFO share a flag, so either one sets and shows the same state.
    int option;
    std::uint32_t flag;
} flag_options[] = {
    {IP_RECVOPTS, INP_RECVOPTS},       {IP_RECVRETOPTS, INP_RECVRETOPTS},
    {IP_RECVDSTADDR, INP_RECVDSTADDR}, {IP_RECVIF, INP_RECVIF},
    {IP_RECVTTL, INP_RECVTTL},         {IP_PKTINFO, INP_RECVPKTINFO},
    {IP_RECVPKTINFO, INP_RECVPKTINFO}, {IP_BINDANY, INP_ANYADDR},
};

// A result of 0 means that the option is not in the table; no flag there may be 0.
static std::uint32_t flag_of(int option)
{
    for (const auto &entry : flag_options) {
        if (entry.option == option)
            return entry.flag;
    }
    return 0;
}

static bool is_source_route(std::uint8_t type)
{
    return type == IPOPT_LSRR || type == IPOPT_SSRR;
}

/*
 * The first host of a source route is where the datagram goes at first; the option has the others.
 * The options are valid, and shrink by an address.
 */
static int take_first_hop(std::uint8_t *options, std::size_t *size, in_addr *first_hop)
{
    constexpr unsigned place = 3; /* of the first address */
    bool found = false;

    for (std::size_t at = 0; at < *size && options[at] != IPOPT_EOL;) {
        std::uint8_t *option = &options[at];
        if (*option == IPOPT_NOP) {
            at++;
            continue;
        }
        if (is_source_route(*option)) {
            // There can be one first hop only, and below 7 bytes the option has no address to
            // take.
            if (found || option[IPOPT_OLEN] < place + sizeof(in_addr))
                return EINVAL;
            found = true;
            memcpy(first_hop, &option[place], sizeof(in_addr));
            *size -= sizeof(in_addr);
            // `size` is smaller already. Take a route of 11 bytes with two addresses and a NOP
            // behind it: 12 has become 8, and 8 - 0 - 3 = 5 bytes move forward, the second address
            // and the NOP. The length byte then goes from 11 to 7, which leads `at` to the NOP.
            memmove(&option[place], &option[place + sizeof(in_addr)], *size - at - place);
            option[IPOPT_OLEN] -= sizeof(in_addr);
        }
        at += option[IPOPT_OLEN];
    }
    return 0;
}

/* Have the options ready as ip_output() takes them. */
static int ip_pcbopts(inpcb *inp, const sockopt *option)
{
    // Room for one address more than the 40 bytes of options a header can hold, since a source
    // route gives up its first hop. So 44 bytes pass with such a route, and without one are
    // refused further down.
    std::uint8_t value[MAX_OPTIONS + sizeof(in_addr)];
    std::size_t size = option->opt_size;
    in_addr first_hop = zeroin_addr;

    // A header's length counts in words of four bytes. Taking out an address keeps the size a
    // multiple of four.
    if (size % 4 != 0 || size > sizeof(value))
        return EINVAL;
    if (int error = size ? sockopt_get(option, value, size) : 0)
        return error;
    if (!ip_options_valid(value, size))
        return EINVAL;
    if (int error = take_first_hop(value, &size, &first_hop))
        return error;
    if (size > MAX_OPTIONS)
        return EINVAL;

    mbuf *m = nullptr;
    if (option->opt_size) {
        // The old options are freed only after this has worked, so a failure leaves the socket as
        // it was. An empty value skips it, and the null `m` then clears the options.
        if (!(m = m_get(M_NOSLEEP, MT_SOOPTS)))
            return ENOBUFS;
        m->m_len = int(sizeof(first_hop) + size);
        *mtod<in_addr>(m) = first_hop;
        memcpy(mtod<in_addr>(m) + 1, value, size);
    }
    m_freem(inp->inp_ipopts);
    inp->inp_ipopts = m;
    return 0;
}

static int set_source(inpcb *inp, const sockopt *option)
{
    in_pktinfo info;

    if (int error = sockopt_get(option, &info, sizeof(info)))
        return error;
    // Here an index goes before an address, the reverse of ip_pktinfo_prepare(). If both are zero,
    // the preference is cleared below.
    if (info.ipi_ifindex != 0)
        return ip_address_of(info.ipi_ifindex, &inp->inp_pref_src);
    if (info.ipi_addr != zeroin_addr) {
        const sockaddr_in sin = in_sockaddr(info.ipi_addr);
        if (int error = inpcb_bindableaddr(inp, &sin, kauth_cred_get()))
            return error;
    }
    inp->inp_pref_src = info.ipi_addr;
    return 0;
}

// DEFAULT and HIGH both clear the flag, so get_ip_option() answers DEFAULT after either.
static int set_port_range(inpcb *inp, int range)
{
    switch (range) {
    case IP_PORTRANGE_DEFAULT:
    case IP_PORTRANGE_HIGH:
        inp->inp_flags &= ~INP_LOWPORTRANGE;
        return 0;
    case IP_PORTRANGE_LOW:
        inp->inp_flags |= INP_LOWPORTRANGE;
        return 0;
    default:
        return EINVAL;
    }
}

static int set_flag(inpcb *inp, int option, int value)
{
    const std::uint32_t flag = flag_of(option);

    if (!flag)
        return ENOPROTOOPT;
    // Permission is needed for turning this off as well as on, and comes before the flag changes.
    if (option == IP_BINDANY) {
        if (int error = kauth_authorize_network(kauth_cred_get(), KAUTH_NETWORK_BIND,
                                                KAUTH_REQ_NETWORK_BIND_ANYADDR, inp->inp_socket))
            return error;
    }
    if (value)
        inp->inp_flags |= flag;
    else
        inp->inp_flags &= ~flag;
    return 0;
}

// Every option that gets here takes an int. Names without a case of their own are tried as flags,
// and that is where unknown ones fail.
static int set_number(inpcb *inp, const sockopt *option) REQUIRES(softnet_lock)
{
    int value;

    if (int error = sockopt_getint(option, &value))
        return error;
    switch (option->opt_name) {
    case IP_TOS:
        inp->inp_iphdr.ip_tos = std::uint8_t(value);
        return 0;
    case IP_TTL:
        inp->inp_iphdr.ip_ttl = std::uint8_t(value);
        return 0;
    case IP_MINTTL:
        // Checked before the cast, which would make 0 of 256.
        if (value < 1 || value > 255)
            return EINVAL;
        inp->inp_min_ttl = std::uint8_t(value);
        return 0;
    case IP_PORTALGO:
        return portalgo_algo_index_select(inp, value);
    case IP_PORTRANGE:
        return set_port_range(inp, value);
    default:
        return set_flag(inp, option->opt_name, value);
    }
}

static int set_ip_option(inpcb *inp, const sockopt *option) REQUIRES(softnet_lock)
{
    switch (option->opt_name) {
    case IP_OPTIONS:
        return ip_pcbopts(inp, option);
    case IP_MULTICAST_IF:
    case IP_MULTICAST_TTL:
    case IP_MULTICAST_LOOP:
    case IP_ADD_MEMBERSHIP:
    case IP_DROP_MEMBERSHIP:
        return ip_setmoptions(&inp->inp_mopts, option);
    case IP_PKTINFO:
        // The size tells two uses apart: a whole in_pktinfo sets the preferred source, while
        // another size goes on to set_number() as a switch for INP_RECVPKTINFO.
        if (option->opt_size == sizeof(in_pktinfo))
            return set_source(inp, option);
        break;
    case IP_RETOPTS:
    case IP_ERRORMTU:
        return ENOPROTOOPT;
    }
    return set_number(inp, option);
}

static int get_ip_option(const inpcb *inp, sockopt *option)
{
    switch (option->opt_name) {
    case IP_OPTIONS:
    case IP_RETOPTS: {
        // The socket keeps its options and hands out a copy. `m` is null both without options,
        // which is no error, and when copying fails; `inp_ipopts` tells which it was.
        mbuf *m = inp->inp_ipopts ? m_copym(inp->inp_ipopts, 0, M_COPYALL, M_NOSLEEP) : nullptr;
        if (!m)
            return inp->inp_ipopts ? ENOBUFS : 0;
        const int error = sockopt_setmbuf(option, m);
        // On success the copy is the option's; after an error it still has to be freed here.
        if (error)
            m_freem(m);
        return error;
    }
    case IP_MULTICAST_IF:
    case IP_MULTICAST_TTL:
    case IP_MULTICAST_LOOP:
    case IP_ADD_MEMBERSHIP:
    case IP_DROP_MEMBERSHIP:
        return ip_getmoptions(inp->inp_mopts, option);
    case IP_TOS:
        return sockopt_setint(option, inp->inp_iphdr.ip_tos);
    case IP_TTL:
        return sockopt_setint(option, inp->inp_iphdr.ip_ttl);
    case IP_MINTTL:
        return sockopt_setint(option, inp->inp_min_ttl);
    case IP_ERRORMTU:
        return sockopt_setint(option, inp->inp_err_mtu);
    case IP_PORTALGO:
        return sockopt_setint(option, inp->inp_algo);
    case IP_PORTRANGE:
        return sockopt_setint(option, inp->inp_flags & INP_LOWPORTRANGE ? IP_PORTRANGE_LOW
                                                                        : IP_PORTRANGE_DEFAULT);
    case IP_PKTINFO:
        // As in set_ip_option(), the size decides; otherwise the flag is read below.
        if (option->opt_size == sizeof(in_pktinfo)) {
            const in_pktinfo info = {.ipi_addr = inp->inp_pref_src};
            return sockopt_set(option, &info, sizeof(info));
        }
    }
    const std::uint32_t flag = flag_of(option->opt_name);
    return flag ? sockopt_setint(option, (inp->inp_flags & flag) != 0) : ENOPROTOOPT;
}

// The caller holds the socket's lock, as options are changed in place. Any operation but
// PRCO_SETOPT counts as reading.
int ip_ctloutput(int operation, socket *so, sockopt *option)
{
    auto *inp = static_cast<inpcb *>(so->so_pcb);

    KASSERT(solocked(so));
    if (option->opt_level == SOL_SOCKET && option->opt_name == SO_NOHEADER)
        return 0; /* only raw sockets have a header to show */
    if (option->opt_level != IPPROTO_IP)
        return ENOPROTOOPT;
    return operation == PRCO_SETOPT ? set_ip_option(inp, option) : get_ip_option(inp, option);
}
