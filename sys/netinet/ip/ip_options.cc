/*
 * Options of received datagrams. They ask every host on the way to write down its address or the
 * time, or say which way to take.
 *
 * An option that is walked by is as long as it says, and lies within the header. Whatever else it
 * says is checked where it is used.
 */
#include "io/mbuf/mbuf.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "netinet/address/in_var.h"
#include "netinet/icmp/icmp_var.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_impl.h"
#include <optional>

namespace
{
/* What a datagram's options lead to. */
struct option_walk {
    ip_header *ip;
    ifnet *received_from;
    in_addr received_for;
    mbuf *packet;

    const std::uint8_t *record_route; /* each of these may stand there once */
    const std::uint8_t *timestamp;
    const std::uint8_t *source_route;
    bool forward; /* on to the next host of a source route */
};

/* Nothing, or why the datagram cannot go on. */
using verdict = std::optional<icmp_fault>;

/* The source route that a datagram came by, in a tag of type PACKET_TAG_SRCROUTE. */
struct saved_route {
    std::int32_t hops;
    in_addr sender;
    std::uint8_t nop;
    std::uint8_t header[3]; /* type, length, pointer */
    in_addr route[10];
};
static_assert(sizeof(saved_route) == 52);
} // namespace

static icmp_fault problem(const option_walk &walk, const std::uint8_t *byte)
{
    const auto *start = reinterpret_cast<const std::uint8_t *>(walk.ip);

    return {.type = ICMP_PARAMPROB, .code = int(byte - start)};
}

static icmp_fault unreachable(int code)
{
    return {.type = ICMP_UNREACH, .code = code};
}

/* An option that stands there for the first time, with a place in it that its pointer may name. */
static verdict check_pointer(const option_walk &walk, const std::uint8_t **seen,
                             const std::uint8_t *option, unsigned least_length,
                             unsigned least_pointer)
{
    if (*seen)
        return problem(walk, option);
    *seen = option;
    if (option[IPOPT_OLEN] < least_length)
        return problem(walk, &option[IPOPT_OLEN]);
    if (option[IPOPT_OFFSET] < least_pointer)
        return problem(walk, &option[IPOPT_OFFSET]);
    return {};
}

/* Is there room for so many bytes where the option's pointer is, which counts from 1? */
static bool has_room(const std::uint8_t *option, unsigned bytes)
{
    return option[IPOPT_OFFSET] - 1 + bytes <= option[IPOPT_OLEN];
}

static void append_to_option(std::uint8_t *option, const void *data, std::size_t size)
{
    memcpy(&option[option[IPOPT_OFFSET] - 1], data, size);
    option[IPOPT_OFFSET] += size;
}

/* The address of the interface that leads to `dst`. Null: there is none. */
static in_ifaddr *outgoing_address(in_addr dst, psref *ref) REQUIRES(softnet_lock)
{
    const sockaddr_in sin = in_sockaddr(dst);

    if (ifaddr *ifa = ifa_ifwithaddr_psref(sintocsa(&sin), ref))
        return static_cast<in_ifaddr *>(ifa);
    return ip_rtaddr(dst, ref);
}

static verdict record_route(option_walk &walk, std::uint8_t *option) REQUIRES(softnet_lock)
{
    if (verdict fault = check_pointer(walk, &walk.record_route, option, 3, IPOPT_MINOFF))
        return fault;
    if (!has_room(option, sizeof(in_addr)))
        return {};

    psref ref;
    in_ifaddr *ia = outgoing_address(walk.ip->ip_dst, &ref);
    if (!ia)
        return unreachable(ICMP_UNREACH_HOST);
    append_to_option(option, &ia->ia_local.sin_addr, sizeof(in_addr));
    ifa_release(ia, &ref);
    return {};
}

static void append_time(std::uint8_t *option)
{
    const be32 now = iptime();

    append_to_option(option, &now, sizeof(now));
}

/* The address at the option's pointer is one that the sender wants the time of. */
static bool is_asked(const std::uint8_t *option)
{
    in_addr asked;

    memcpy(&asked, &option[option[IPOPT_OFFSET] - 1], sizeof(asked));
    const pserialize_read_guard reading;
    return in_get_ia(asked) != nullptr;
}

static void append_address(const option_walk &walk, std::uint8_t *option)
{
    const sockaddr_in sin = in_sockaddr(walk.received_for);
    const pserialize_read_guard reading;

    if (const ifaddr *ifa = ifaof_ifpforaddr(sintocsa(&sin), walk.received_from))
        append_to_option(option, &static_cast<const in_ifaddr *>(ifa)->ia_local.sin_addr,
                         sizeof(in_addr));
}

static verdict timestamp(option_walk &walk, std::uint8_t *option)
{
    std::uint8_t *flags = &option[3]; /* and how many hosts found no room */

    if (option[IPOPT_OLEN] > 40)
        return problem(walk, &option[IPOPT_OLEN]);
    if (verdict fault = check_pointer(walk, &walk.timestamp, option, 4, 5))
        return fault;
    if (!has_room(option, sizeof(be32))) {
        *flags += 0x10;
        return *flags >> 4 ? verdict{} : problem(walk, &option[IPOPT_OFFSET]);
    }

    const unsigned kind = *flags & 0xf;
    if (kind != IPOPT_TS_TSONLY) {
        if (kind != IPOPT_TS_TSANDADDR && kind != IPOPT_TS_PRESPEC)
            return problem(walk, flags);
        if (!has_room(option, sizeof(in_addr) + sizeof(be32)))
            return problem(walk, &option[IPOPT_OFFSET]);
    }
    if (kind == IPOPT_TS_TSANDADDR) {
        append_address(walk, option);
    } else if (kind == IPOPT_TS_PRESPEC) {
        if (!is_asked(option))
            return {};
        option[IPOPT_OFFSET] += sizeof(in_addr);
    }
    append_time(option);
    return {};
}

/* The way back goes through the same hosts, if somebody answers. */
static void save_route(const option_walk &walk, const std::uint8_t *option)
{
    const unsigned length = option[IPOPT_OLEN];
    const std::int32_t hops = (length - 3) / sizeof(in_addr);

    if (hops > std::ssize(saved_route{}.route))
        return;
    m_tag *tag = m_tag_get(PACKET_TAG_SRCROUTE, sizeof(saved_route), M_NOSLEEP);
    if (!tag)
        return;
    auto *saved = m_tag_data<saved_route>(tag);
    *saved = {.hops = hops, .sender = walk.ip->ip_src};
    memcpy(saved->header, option, sizeof(saved->header));
    memcpy(saved->route, &option[3], hops * sizeof(in_addr));
    m_tag_prepend(walk.packet, tag);
}

static in_ifaddr *address_towards(in_addr hop, bool strict, psref *ref) REQUIRES(softnet_lock)
{
    if (!strict)
        return ip_rtaddr(hop, ref);
    const sockaddr_in sin = in_sockaddr(hop);
    return static_cast<in_ifaddr *>(ifa_ifwithladdr_psref(sintocsa(&sin), ref));
}

static verdict source_route(option_walk &walk, std::uint8_t *option) REQUIRES(softnet_lock)
{
    const bool strict = option[IPOPT_OPTVAL] == IPOPT_SSRR;

    if (!ip_allowsrcrt)
        return unreachable(ICMP_UNREACH_NET_PROHIB);
    if (verdict fault = check_pointer(walk, &walk.source_route, option, 3, IPOPT_MINOFF))
        return fault;
    if (!in_find_ia(walk.ip->ip_dst, [](const in_ifaddr &) { return true; }))
        return strict ? verdict(unreachable(ICMP_UNREACH_SRCFAIL)) : verdict();
    if (!has_room(option, sizeof(in_addr))) {
        save_route(walk, option);
        return {};
    }

    in_addr next;
    memcpy(&next, &option[option[IPOPT_OFFSET] - 1], sizeof(next));
    psref ref;
    in_ifaddr *ia = address_towards(next, strict, &ref);
    if (!ia)
        return unreachable(ICMP_UNREACH_SRCFAIL);
    walk.ip->ip_dst = next;
    append_to_option(option, &ia->ia_local.sin_addr, sizeof(in_addr));
    ifa_release(ia, &ref);
    walk.forward = !in_multicast(next);
    return {};
}

static verdict obey_option(option_walk &walk, std::uint8_t *option) REQUIRES(softnet_lock)
{
    switch (option[IPOPT_OPTVAL]) {
    case IPOPT_RR:
        return record_route(walk, option);
    case IPOPT_TS:
        return timestamp(walk, option);
    case IPOPT_LSRR:
    case IPOPT_SSRR:
        return source_route(walk, option);
    }
    return {};
}

static verdict walk_options(option_walk &walk) REQUIRES(softnet_lock)
{
    auto *option = reinterpret_cast<std::uint8_t *>(walk.ip + 1);
    unsigned left = walk.ip->header_length() - sizeof(ip_header);

    while (left > 0 && *option != IPOPT_EOL) {
        unsigned length = 1;
        if (*option != IPOPT_NOP) {
            if (left < 2 || option[IPOPT_OLEN] < 2 || option[IPOPT_OLEN] > left)
                return problem(walk, &option[IPOPT_OLEN]);
            length = option[IPOPT_OLEN];
            if (verdict fault = obey_option(walk, option))
                return fault;
        }
        option += length;
        left -= length;
    }
    if (walk.forward && !ip_forwsrcrt)
        return unreachable(ICMP_UNREACH_SRCFAIL);
    return {};
}

bool ip_options_valid(const std::uint8_t *option, std::size_t length)
{
    while (length > 0 && *option != IPOPT_EOL) {
        std::size_t size = 1;
        if (*option != IPOPT_NOP) {
            if (length < 2 || option[IPOPT_OLEN] < 2 || option[IPOPT_OLEN] > length)
                return false;
            size = option[IPOPT_OLEN];
        }
        option += size;
        length -= size;
    }
    return true;
}

mbuf *ip_process_options(mbuf *m, ifnet *ifp, in_addr received_for)
{
    /* The answers are written into the header, which others may share. */
    if (M_DATA_READONLY(m) && !(m = m_pullup(m, int(mtod<ip_header>(m)->header_length())))) {
        ip_statinc(IP_STAT_TOOSMALL);
        return nullptr;
    }
    option_walk walk = {
        .ip = mtod<ip_header>(m), .received_from = ifp, .received_for = received_for, .packet = m};

    if (verdict fault = walk_options(walk)) {
        icmp_error(m, *fault);
        ip_statinc(IP_STAT_BADOPTIONS);
        return nullptr;
    }
    if (walk.forward) {
        ip_forward(m, true, ifp);
        return nullptr;
    }
    return m;
}

mbuf *ip_srcroute(mbuf *m)
{
    m_tag *tag = m_tag_find(m, PACKET_TAG_SRCROUTE);
    if (!tag)
        return nullptr;

    const auto *saved = m_tag_data<saved_route>(tag);
    const std::int32_t hops = saved->hops;
    mbuf *options = hops > 0 ? m_get(M_NOSLEEP, MT_SOOPTS) : nullptr;
    if (options) {
        auto *addresses = mtod<in_addr>(options);
        addresses[0] = saved->route[hops - 1];
        const std::uint8_t header[] = {IPOPT_NOP, saved->header[IPOPT_OPTVAL],
                                       std::uint8_t(3 + hops * sizeof(in_addr)), IPOPT_MINOFF};
        memcpy(&addresses[1], header, sizeof(header));
        for (std::int32_t i = 0; i < hops - 1; i++)
            addresses[2 + i] = saved->route[hops - 2 - i];
        addresses[1 + hops] = saved->sender;
        options->m_len = int((2 + hops) * sizeof(in_addr));
    }
    m_tag_delete(m, tag);
    return options;
}
