/* Link layers as the debugger shows them: Ethernet, ARP, and PPP over Ethernet. */
#include "ddb/show/packet_view.h"
#include "lib/libkern/string.h"
#include "net/interface/address/text.h"
#include "netinet/ip/in.h"
#include <initializer_list>

namespace
{

// 14 bytes as they stand on the wire. Like the other structs here it is filled by copying, so a
// member added or widened would shift all that follows.
struct ether_frame {
    std::uint8_t destination[6];
    std::uint8_t source[6];
    be16 type;
};

// The part of an ARP packet that has a fixed size, 8 bytes. The addresses behind it are as long as
// the two length fields say.
struct arp_packet {
    be16 hardware;
    be16 protocol;
    std::uint8_t hardware_length;
    std::uint8_t protocol_length;
    be16 operation;
};

/* Of one side. */
struct arp_addresses {
    // Fits only lengths of 6 and 4, which m_examine_arp() checks first. Made of bytes alone, it
    // has no padding, so its size of 10 is also the step from the first side to the second.
    std::uint8_t ether[6];
    std::uint8_t ip[4];
};

struct pppoe_header {
    std::uint8_t version_type;
    std::uint8_t code;
    be16 session;
    be16 length;
};

struct ppp_header {
    std::uint8_t address;
    std::uint8_t control;
    be16 protocol;
};

} // namespace

static constexpr unsigned ETHERTYPE_IP = 0x0800;
static constexpr unsigned ETHERTYPE_ARP = 0x0806;
static constexpr unsigned ETHERTYPE_IPV6 = 0x86dd;
static constexpr unsigned ETHERTYPE_PPPOE = 0x8864;

// For the printed name only; the switch in m_examine_ether() decides what is decoded, so a new
// type needs both.
static constexpr packet_name ether_types[] = {{ETHERTYPE_IP, "IPv4"},
                                              {ETHERTYPE_ARP, "ARP"},
                                              {ETHERTYPE_IPV6, "IPv6"},
                                              {ETHERTYPE_PPPOE, "PPPoE"}};

// Taking the array by reference keeps its size, so sizeof(address) is 6 and not that of a pointer.
// The text needs 12 digits, 5 separators and a terminator, 18 bytes. It is overwritten by the next
// call, so each address gets its own print().
static const char *ether_text(const std::uint8_t (&address)[6])
{
    static constinit char text[18];
    return lla_snprintf(text, sizeof(text), address, sizeof(address));
}

// The address byte decides how to read the protocol number. With 255 it is a PPP number, where
// 0x0021 is IP; with 143 or 15 it is an Ethernet type, where 0x0800 is IP.
static void m_examine_ppp(const packet_view &v)
{
    static constexpr packet_name addresses[] = {
        {255, "ALLSTATIONS"}, {143, "MULTICAST"}, {15, "UNICAST"}};
    static constexpr packet_name protocols[] = {
        {0x0021, "IP"},  {0x0057, "IPv6"}, {0x8021, "IPCP"}, {0x8057, "IPV6CP"},
        {0xc021, "LCP"}, {0xc023, "PAP"},  {0xc223, "CHAP"}};
    static constexpr packet_name by_type[] = {
        {0x8035, "Keepalive"}, {ETHERTYPE_IPV6, "IPv6"}, {ETHERTYPE_IP, "IP"}};

    ppp_header header;
    if (!v.read(__func__, &header))
        return;
    const unsigned address = header.address, protocol = header.protocol;
    // With another address the number's meaning is open, so no name is printed for it and no
    // parser tried, even if it happens to be 0x0021.
    const bool all = address == 255, known = all || address == 143 || address == 15;
    v.print("SPPP: Address = %d(%s)\n", address, packet_name_of(addresses, address));
    if (known)
        v.print("SPPP: Protocol = %d(%s)\n", protocol,
                all ? packet_name_of(protocols, protocol) : packet_name_of(by_type, protocol));

    const packet_view inner = v.behind(sizeof(header));
    if (known && protocol == (all ? 0x0021 : ETHERTYPE_IP))
        return m_examine_ip(inner);
    if (known && protocol == (all ? 0x0057 : ETHERTYPE_IPV6))
        return m_examine_ip6(inner);
    v.print("No parser for address %d, protocol %d\n", address, protocol);
    inner.dump();
}

static void m_examine_pppoe(const packet_view &v)
{
    static constexpr packet_name codes[] = {
        {0, "DATA"}, {7, "PADO"}, {9, "PADI"}, {0x65, "PADS"}, {0xa7, "PADT"}};

    pppoe_header header;
    // This format replaces the default one of read() and has to take the same arguments: name,
    // bytes left, bytes needed.
    if (!v.read(__func__, &header, "%s: too short mbuf chain (%u, %u)\n"))
        return;
    // Version and type share a byte, the version in its upper half: 0x11 is version 1, type 1.
    v.print("PPPoE: Version = %u\n", header.version_type >> 4);
    v.print("PPPoE: Type = %u\n", header.version_type & 0xf);
    v.print("PPPoE: Code = %u(%s)\n", header.code, packet_name_of(codes, header.code));
    v.print("PPPoE: Session = 0x%04x\n", unsigned(header.session));
    v.print("PPPoE: Payload Length = %u\n", unsigned(header.length));

    const packet_view inner = v.behind(sizeof(header));
    // Only code 0 carries a PPP frame. The other codes control the session and are dumped.
    if (header.code == 0)
        return m_examine_ppp(inner);
    // Relies on the word that packet_name_of() returns for a number it doesn't find. If that word
    // changes, this comparison must change too, or unknown codes pass as control frames.
    const bool known = strcmp(packet_name_of(codes, header.code), "unknown") != 0;
    v.print(known ? "No parser for PPPoE control frame.\n" : "Unknown PPPoE code.\n");
    inner.dump();
}

/* The Ethernet and the IPv4 address of one side. False: the packet ends before. */
static bool print_arp_side(const packet_view &v, const char *side)
{
    static constinit char text[16];
    arp_addresses addresses;
    // Both addresses are fetched in one go, so a side that is cut off in its middle prints none of
    // its addresses.
    if (!v.peek(v.offset, sizeof(addresses), &addresses)) {
        v.print("Cannot read payload\n");
        return false;
    }
    v.print("ARP: Ether %s = %s\n", side, ether_text(addresses.ether));
    in_print(text, sizeof(text), addresses.ip);
    v.print("ARP: IP %s = %s\n", side, text);
    return true;
}

void m_examine_arp(const packet_view &v)
{
    static constexpr packet_name types[] = {{1, "ETHER"}, {6, "IEEE802"}};
    static constexpr packet_name operations[] = {{1, "REQUEST"},    {2, "REPLY"},
                                                 {3, "REVREQUEST"}, {4, "REVREPLY"},
                                                 {8, "INVREQUEST"}, {9, "INVREPLY"}};

    arp_packet header;
    if (!v.read(__func__, &header))
        return;
    const unsigned type = header.hardware, operation = header.operation;
    packet_view rest = v.behind(sizeof(header));
    v.print("ARP: AddressType = %u(%s)\n", type, packet_name_of(types, type));
    // The two hardware types with 6-byte addresses go on; for others just the bytes behind the
    // fixed part are shown.
    if (type != 1 && type != 6)
        return rest.dump();
    v.print("ARP: Protocol Address Format = %u\n", unsigned(header.protocol));
    v.print("ARP: Protocol Address Length = %u\n", header.protocol_length);
    v.print("ARP: H/W Address Length = %u\n", header.hardware_length);
    v.print("ARP: Operation = %u(%s)\n", operation, packet_name_of(operations, operation));
    // Other lengths would move every address to a place that arp_addresses doesn't describe.
    if (header.hardware_length != 6 || header.protocol_length != 4) {
        v.print("Cannot parse.\n");
        return rest.dump();
    }
    // The sender's pair comes first on the wire, at byte 8 of the ARP packet, and the target's at
    // byte 18. rest moves on only after a side was printed, so if one can't be read, the dump
    // below starts with its bytes.
    for (const char *side : {"Src", "Tgt"}) {
        if (!print_arp_side(rest, side))
            break;
        rest = rest.behind(sizeof(arp_addresses));
    }
    // After both sides this shows what follows byte 28, such as the padding of a short Ethernet
    // frame.
    rest.dump();
}

// The outermost parser for a captured frame. Each parser prints its own header and passes on a
// view that starts behind it, so the offsets in the final dump still count from the frame's first
// byte.
void m_examine_ether(const packet_view &v)
{
    ether_frame header;
    if (!v.read(__func__, &header))
        return;
    const unsigned type = header.type;
    v.print("ETHER: DST = %s\n", ether_text(header.destination));
    v.print("ETHER: SRC = %s\n", ether_text(header.source));
    v.print("ETHER: TYPE = 0x%04x(%s)\n", type, packet_name_of(ether_types, type));

    const packet_view inner = v.behind(sizeof(header));
    switch (type) {
    case ETHERTYPE_IP:
        return m_examine_ip(inner);
    case ETHERTYPE_ARP:
        return m_examine_arp(inner);
    case ETHERTYPE_IPV6:
        return m_examine_ip6(inner);
    case ETHERTYPE_PPPOE:
        return m_examine_pppoe(inner);
    default:
        inner.dump();
    }
}
