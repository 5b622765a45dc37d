/* ICMP messages that are sent: errors, and answers to requests. */
#include "io/mbuf/mbuf.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "net/route/route.h"
#include "netinet/address/in_var.h"
#include "netinet/icmp/icmp_impl.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"

// Builds ICMP errors and sends them, and returns answers to whoever asked. icmp_error() takes a
// refused datagram, asks may_report() whether it may be told, and has build_error() make a new
// message that still bears the datagram's own source and destination. icmp_reflect() turns those
// around, for such errors as for answers, finds a source address, carries over options, computes
// the checksum and calls ip_output(). Both take over the mbuf they are given, and IP headers are
// read in place, so each must lie in one piece.
static constexpr std::uint8_t TTL = 255;
static constexpr unsigned HEADERS = sizeof(ip_header) + sizeof(icmp_header);
static constexpr unsigned MAX_OPTIONS = IP_MAXHEADER - sizeof(ip_header);

/* An ICMP message that itself reports something. Of a message cut short nothing is known. */
static bool is_error(mbuf *m)
{
    const auto *ip = mtod<ip_header>(m);
    const int place = int(ip->header_length() + offsetof(icmp_header, icmp_type));
    std::uint8_t type;

    // With the length equal to `place` the type byte itself is missing already, hence `<=`.
    if (ip->ip_p != IPPROTO_ICMP || m->m_pkthdr.len <= place)
        return false;
    // The byte may lie in a later mbuf than the IP header, so it is copied out rather than pointed
    // to.
    m_copydata(m, place, sizeof(type), &type);
    switch (type) {
    case ICMP_ECHOREPLY:
    case ICMP_ECHO:
    case ICMP_ROUTERADVERT:
    case ICMP_ROUTERSOLICIT:
    case ICMP_TSTAMP:
    case ICMP_TSTAMPREPLY:
    case ICMP_IREQ:
    case ICMP_IREQREPLY:
    case ICMP_MASKREQ:
    case ICMP_MASKREPLY:
        return false;
    // Types not listed count as errors, so an unknown one is never reported on.
    default:
        return true;
    }
}

/* Errors about errors, or to everybody, would multiply. */
static bool may_report(mbuf *m, const icmp_fault &fault)
{
    // Of a fragmented datagram only the piece at offset 0 is reported on, as the later ones lack
    // the transport header. The flags for "more" and "don't fragment" do not matter here.
    if (m->m_flags & (M_DECRYPTED | M_BCAST | M_MCAST) ||
        mtod<ip_header>(m)->ip_off & (IP_OFFMASK | IP_RF))
        return false;
    if (fault.type != ICMP_REDIRECT && is_error(m)) {
        icmp_statinc(ICMP_STAT_OLDICMP);
        return false;
    }
    // Asked last, so that the rate limit sees only faults that passed the other tests.
    return !icmp_ratelimit(fault);
}

static void fill_header(icmp_header *icmp, const icmp_fault &fault)
{
    *icmp = {.icmp_type = std::uint8_t(fault.type), .icmp_code = std::uint8_t(fault.code)};
    // Gateway, pointer and MTU share this word of the header. It is cleared as a whole because the
    // cases below may fill only a part of it, or nothing.
    icmp->icmp_gateway = zeroin_addr;
    switch (fault.type) {
    case ICMP_REDIRECT:
        icmp->icmp_gateway = fault.gateway;
        break;
    case ICMP_PARAMPROB:
        // Here `fault.code` is a position, not a code: 20 gives code 0 and pointer 20.
        icmp->icmp_code = 0;
        icmp->icmp_pointer = std::uint8_t(fault.code);
        break;
    case ICMP_UNREACH:
        if (fault.code == ICMP_UNREACH_NEEDFRAG)
            icmp->icmp_pmtu = {.unused = 0, .nextmtu = std::uint16_t(fault.mtu)};
    }
}

/* A message that quotes the start of the datagram. Null: there is no memory. */
static mbuf *build_error(mbuf *datagram, const icmp_fault &fault)
{
    const auto *about = mtod<ip_header>(datagram);
    const int wanted = int(about->header_length()) + icmpreturndatabytes;
    // Never more than the datagram claims or really has. With a 20-byte header and 8 bytes of data
    // to return, 28 are wanted, but a datagram of 24 bytes is quoted with 24.
    const int quoted = min(wanted, min(int{about->ip_len}, datagram->m_pkthdr.len));
    const int length = int(HEADERS) + quoted;
    mbuf *m =
        length > MHLEN ? m_getcl(M_NOSLEEP, MT_HEADER, M_PKTHDR) : m_gethdr(M_NOSLEEP, MT_HEADER);
    if (!m)
        return nullptr;

    m_align(m, length);
    m->m_len = m->m_pkthdr.len = length;
    // icmp_reflect() looks for the source address by this interface.
    m->m_pkthdr.rcvif.index = datagram->m_pkthdr.rcvif.index;
    auto *ip = mtod<ip_header>(m);
    *ip = {.ip_len = std::uint16_t(length),
           .ip_p = IPPROTO_ICMP,
           .ip_src = about->ip_src,
           .ip_dst = about->ip_dst};
    ip->set_header_length(sizeof(ip_header));
    auto *icmp = reinterpret_cast<icmp_header *>(ip + 1);
    // The checksum stays 0 until icmp_reflect() computes it, after the quoted bytes are in place.
    fill_header(icmp, fault);
    m_copydata(datagram, 0, quoted, icmp + 1);
    return m;
}

// The datagram is freed in any case, whether an error is sent or not, so callers must not touch it
// afterwards.
void icmp_error(mbuf *datagram, const icmp_fault &fault)
{
    // The type is added to a counter's number below; a larger one would count in the wrong place.
    if (fault.type > ICMP_MAXTYPE)
        panic("icmp_error");
    if (fault.type != ICMP_REDIRECT)
        icmp_statinc(ICMP_STAT_ERROR);
    mbuf *m = may_report(datagram, fault) ? build_error(datagram, fault) : nullptr;

    // Only now, since build_error() copies the quoted bytes out of it.
    m_freem(datagram);
    if (!m)
        return;
    icmp_statinc(ICMP_STAT_OUTHIST + unsigned(fault.type));
    icmp_reflect(m);
}

/* As the sender knows this host: by the address, or by the one whose broadcast address it is. */
static in_addr addressed_as(in_addr received_for, const ifnet *ifp)
{
    in_addr own = zeroin_addr;

    if (in_find_ia(received_for, in_usable))
        return received_for;
    if (ifp && ifp->if_flags & IFF_BROADCAST)
        in_find_ia_on(ifp, [&](const in_ifaddr &ia) {
            if (!in_usable(ia) || ia.ia_dest.sin_addr != received_for)
                return false;
            own = ia.ia_local.sin_addr;
            return true;
        });
    return own;
}

/* As the host would send there, if that goes back through the same interface. */
static in_addr chosen_for(in_addr destination, const ifnet *ifp)
{
    const sockaddr_in sin = in_sockaddr(destination);
    // The thread must stay on its CPU for as long as it holds a psref.
    const bound_guard bound;
    rtcache ro = {};
    psref ref;
    int error;
    in_ifaddr *ia = in_selectsrc(&sin, &ro, 0, nullptr, &error, &ref);
    // The address is copied before the reference that keeps `ia` alive is given back.
    const in_addr source = ia && ia->ifa_ifp == ifp ? ia->ia_local.sin_addr : zeroin_addr;

    ifa_release(ia, &ref);
    rtcache_free(&ro);
    return source;
}

// Callers must be in a pserialize read section, since the lists are walked without references.
// Without an interface, or when it has no address, the first address that is not on a loopback
// interface serves.
static in_addr first_address(const ifnet *ifp)
{
    const in_ifaddr *ia = ifp ? in_get_ia_from_ifp(ifp) : nullptr;
    if (ia)
        return ia->ia_local.sin_addr;
    for (const in_ifaddr &any : in_ifaddrhead) {
        if (!(any.ifa_ifp->if_flags & IFF_LOOPBACK))
            return any.ia_local.sin_addr;
    }
    return zeroin_addr;
}

/* From where to answer a message. 0.0.0.0: from nowhere. */
static in_addr answer_source(in_addr received_for, in_addr sender, unsigned ifindex)
{
    const bound_guard bound;
    psref ref;
    ifnet *ifp = if_get_byindex(ifindex, &ref);
    // For an error about a datagram on its way to another host, `received_for` is that host's
    // address; nothing is found then and the next steps decide.
    in_addr source = addressed_as(received_for, ifp);

    if (source == zeroin_addr && ifp)
        source = chosen_for(sender, ifp);
    if (source == zeroin_addr) {
        const pserialize_read_guard reading;
        source = first_address(ifp);
    }
    if_put(ifp, &ref);
    return source;
}

/* What was recorded on the way here goes back, as far as there is room. */
static void copy_records(const ip_header *ip, mbuf *options)
{
    const auto *option = reinterpret_cast<const std::uint8_t *>(ip + 1);
    unsigned left = ip->header_length() - sizeof(ip_header);
    int room = int(sizeof(in_addr) + MAX_OPTIONS) - options->m_len;

    // `left` is tested first, so that no byte behind the header is read.
    while (left > 0 && *option != IPOPT_EOL) {
        unsigned length = 1;
        if (*option != IPOPT_NOP) {
            // A length below 2 would not even cover type and length, and 0 would never end the
            // loop; one above `left` would lead out of the header.
            if (left < 2 || option[IPOPT_OLEN] < 2 || option[IPOPT_OLEN] > left)
                break;
            length = option[IPOPT_OLEN];
        }
        const bool record = *option == IPOPT_RR || *option == IPOPT_TS || *option == IPOPT_SECURITY;
        // An option that does not fit is left out whole, while a shorter one after it may still be
        // taken.
        if (record && int(length) <= room) {
            memcpy(options->m_data + options->m_len, option, length);
            options->m_len += int(length);
            room -= int(length);
        }
        option += length;
        left -= length;
    }
    // IP headers are counted in words of four bytes. The 4 bytes of the address in front and an
    // option of 7 make 11, so one byte is added.
    while (options->m_len % 4 != 0)
        options->m_data[options->m_len++] = IPOPT_EOL;
}

/* The options of the answer to a message that has some. Null: there is no memory. */
static mbuf *answer_options(mbuf *m)
{
    // The mbuf begins with an address, ahead of the options themselves; without a source route it
    // is 0.0.0.0.
    mbuf *options = ip_srcroute(m);

    if (!options) {
        if (!(options = m_get(M_NOSLEEP, MT_SOOPTS)))
            return nullptr;
        *mtod<in_addr>(options) = zeroin_addr;
        options->m_len = sizeof(in_addr);
    }
    copy_records(mtod<ip_header>(m), options);
    return options;
}

static void strip_options(mbuf *m)
{
    // Copied first, because the old and the new place overlap. With 8 bytes of options the header
    // moves from bytes 0-19 to 8-27, an `ip_len` of 92 becomes 84, and the data behind stays where
    // it is.
    ip_header header = *mtod<ip_header>(m);
    const unsigned length = header.header_length() - sizeof(header);

    m->m_data += length;
    m->m_len -= int(length);
    m->m_pkthdr.len -= int(length);
    header.ip_len = std::uint16_t(header.ip_len - length);
    header.set_header_length(sizeof(header));
    *mtod<ip_header>(m) = header;
}

void icmp_reflect(mbuf *m)
{
    auto *ip = mtod<ip_header>(m);
    const in_addr sender = ip->ip_src;

    // An answer goes only to an address that can be a single host's; loopback is let through for
    // messages from this host to itself.
    if (!in_canforward(sender) && !in_loopback(sender)) {
        m_freem(m);
        return;
    }
    ip->ip_src = answer_source(ip->ip_dst, sender, m->m_pkthdr.rcvif.index);
    if (ip->ip_src == zeroin_addr) {
        m_freem(m);
        return;
    }
    ip->ip_dst = sender;
    ip->ip_ttl = TTL;

    mbuf *options = nullptr;
    if (ip->header_length() > sizeof(ip_header)) {
        // Before strip_options(), which writes over them. If memory is short, the answer goes out
        // without options.
        options = answer_options(m);
        strip_options(m);
        // The header has moved.
        ip = mtod<ip_header>(m);
    }
    m_tag_delete_chain(m);
    m->m_flags &= ~(M_BCAST | M_MCAST);
    // On a received packet these flags tell what was checked; on one to be sent they would ask for
    // checksums to be computed.
    m->m_pkthdr.csum_flags = 0;

    auto *icmp = reinterpret_cast<icmp_header *>(ip + 1);
    // The field is among the bytes added up, so it has to be 0 meanwhile.
    icmp->icmp_cksum = 0;
    icmp->icmp_cksum =
        std::uint16_t(cpu_in_cksum(m, ip->ip_len - int(sizeof(ip_header)), sizeof(ip_header), 0));
    ip_output(m, {.options = options});
    // ip_output() consumes the packet, but the options still belong to this function.
    m_freem(options);
}
