/* Internet protocols as the debugger shows them. */
#include "ddb/show/packet_view.h"
#include "netinet/ip/in.h"

namespace
{

// The structs here are filled by copying packet bytes over them, so order and sizes of the members
// must match the wire exactly, with no padding. This one has 20 bytes, the IPv4 header without
// options; sizeof() also tells where the next header is looked for.
struct ip_wire {
    std::uint8_t version_length;
    std::uint8_t service;
    be16 length;
    be16 id;
    be16 offset;
    std::uint8_t ttl;
    std::uint8_t protocol;
    be16 checksum;
    std::uint8_t source[4];
    std::uint8_t destination[4];
};

// 40 bytes, the fixed IPv6 header. Extension headers are not part of it.
struct ip6_wire {
    // The version is in the top four bits and the remaining 28 are shown as one number: 0x60000000
    // gives version 6 and flow 0.
    be32 flow;
    be16 length;
    std::uint8_t next;
    std::uint8_t hops;
    std::uint8_t source[16];
    std::uint8_t destination[16];
};

// 28 bytes in all, of which only the first two are decoded. read() wants the whole struct, so a
// shorter message is reported and dumped without its type, and the dump after a good read starts
// behind all 28.
struct icmp_wire {
    std::uint8_t type;
    std::uint8_t code;
    std::uint8_t rest[26];
};

// Only 8 bytes, unlike the struct for ICMP, so the message body appears in the dump from its ninth
// byte on.
struct icmp6_wire {
    std::uint8_t type;
    std::uint8_t code;
    std::uint8_t rest[6];
};

struct udp_wire {
    be16 source;
    be16 destination;
    be16 length;
    be16 checksum;
};

// The 20 bytes that every TCP header has; options follow them and are read separately.
struct tcp_wire {
    be16 source;
    be16 destination;
    be32 sequence;
    be32 acknowledged;
    std::uint8_t length; /* in its upper half, in words */
    std::uint8_t flags;
    be16 window;
    be16 checksum;
    be16 urgent;
};

} // namespace

// The protocols that a switch or a test below needs by name. The others stand in the table as
// plain numbers, since they only get a name printed and their contents dumped.
enum : unsigned {
    HOP_BY_HOP = 0,
    ICMP = 1,
    TCP = 6,
    UDP = 17,
    ICMP6 = 58,
};

// Serves the protocol field of IPv4 and the next header field of IPv6 alike, as both use the same
// numbers. An entry here gives a name only; decoding needs a case in the switch as well.
static constexpr packet_name protocols[] = {{HOP_BY_HOP, "IPv6 Hop-by-Hop"},
                                            {ICMP, "ICMP"},
                                            {2, "IGMP"},
                                            {TCP, "TCP"},
                                            {UDP, "UDP"},
                                            {50, "ESP"},
                                            {51, "AH"},
                                            {ICMP6, "ICMP6"}};

static void m_examine_icmp(const packet_view &v)
{
    static constexpr packet_name types[] = {{0, "Echo Reply"},
                                            {3, "Destination Unreachable"},
                                            {4, "Source Quench"},
                                            {5, "Redirect"},
                                            {11, "Time Exceeded"}};
    icmp_wire header;
    if (!v.read(__func__, &header))
        return;
    v.print("ICMP: Type = %u(%s)\n", header.type, packet_name_of(types, header.type));
    v.print("ICMP: Code = %d\n", header.code);
    v.behind(sizeof(header)).dump();
}

static void m_examine_icmp6(const packet_view &v)
{
    static constexpr packet_name types[] = {{1, "Destination Unreachable"},
                                            {2, "Packet Too Big"},
                                            {3, "Time Exceeded"},
                                            {4, "Parameter Problem"},
                                            {128, "Echo Request"},
                                            {129, "Echo Reply"},
                                            {130, "MLD Listener Query"},
                                            {131, "MLD Listener Report"},
                                            {132, "MLD Listener Done"},
                                            {133, "Router Solicitation"},
                                            {134, "Router Advertizement"},
                                            {135, "Neighbor Solicitation"},
                                            {136, "Neighbor Advertizement"},
                                            {137, "Redirect"}};
    icmp6_wire header;
    if (!v.read(__func__, &header))
        return;
    v.print("ICMP6: Type = %u(%s)\n", header.type, packet_name_of(types, header.type));
    v.print("ICMP6: Code = %u\n", header.code);
    v.behind(sizeof(header)).dump();
}

// The length field is printed but not used: the dump runs by what the mbufs hold, so a wrong
// length can't lead it astray.
static void m_examine_udp(const packet_view &v)
{
    udp_wire header;
    if (!v.read(__func__, &header))
        return;
    // print() takes variable arguments, which are not converted to what the format expects, so the
    // big-endian fields are turned into plain numbers first.
    v.print("UDP: Src = %u\n", unsigned(header.source));
    v.print("UDP: Dst = %u\n", unsigned(header.destination));
    v.print("UDP: Length = %u\n", unsigned(header.length));
    v.behind(sizeof(header)).dump();
}

// An option is decoded only if both its kind and its length fit; a known kind with an odd length
// is printed as unknown, with both numbers. The caller must provide the bytes up to the longest
// form read here, 10 for the timestamps.
static void print_tcp_option(const packet_view &v, const std::uint8_t *option)
{
    const unsigned kind = option[0], length = option[1];
    auto word = [option](int at) { return unsigned(*reinterpret_cast<const be32 *>(option + at)); };
    // The two value bytes are joined high byte first: 0x05 and 0xb4 give 5 * 256 + 180 = 1460.
    if (kind == 2 && length == 4)
        v.print("TCP: OPTION: MSS = %d\n", option[2] << 8 | option[3]);
    else if (kind == 3 && length == 3)
        v.print("TCP: OPTION: wscale = %d\n", option[2]);
    else if (kind == 4 && length == 2)
        v.print("TCP: OPTION: SACK OK\n");
    else if (kind == 8 && length == 10)
        v.print("TCP: OPTION: TIMESTAMP = %u, ECR = %u\n", word(2), word(6));
    else
        v.print("TCP: OPTION: unknown (%d, len = %d)\n", kind, length);
}

// Expects v to stand at the first option and length to be the number of option bytes, at most 60 -
// 20 = 40, as the header length has only four bits.
static void print_tcp_options(const packet_view &v, int length)
{
    // The 10 spare bytes are zero and serve two ends. A timestamp option that begins at byte 38 is
    // read up to byte 47, still inside the array. An option whose kind is byte 39 finds its length
    // in byte 40, which is 0, and ends the loop.
    std::uint8_t options[40 + 10] = {}; /* the last one may be longer than it is allowed to */
    if (!v.peek(v.offset, length, options)) {
        v.print("%s: cannot read TCP option\n", "m_examine_tcp");
        return v.dump();
    }
    // Kind 0 ends the list, whatever bytes follow. The check against length also ends it when the
    // last option claims more than is left.
    for (int at = 0; at < length && options[at] != 0;) {
        // The one kind without a length byte. Taking the next byte for its length would lose the
        // place of the options behind it.
        if (options[at] == 1) {
            v.print("TCP: OPTION: NOP\n");
            at++;
        } else if (options[at + 1] != 0) {
            print_tcp_option(v, &options[at]);
            at += options[at + 1];
        } else {
            // A length of 0 would leave at where it is and print the same option forever.
            return;
        }
    }
}

static void m_examine_tcp(const packet_view &v)
{
    static constexpr packet_name flags[] = {{0x01, "FIN "},  {0x02, "SYN "}, {0x04, "RST "},
                                            {0x08, "PUSH "}, {0x20, "URG "}, {0x40, "ECE "},
                                            {0x80, "CWR "}};
    tcp_wire header;
    if (!v.read(__func__, &header))
        return;
    // The division drops the lower four bits and leaves the count of 4-byte words: 0x50 gives 5
    // words or 20 bytes, 0xa0 gives 10 words or 40 bytes.
    const int length = header.length / 16 * 4;
    v.print("TCP: Src = %u\n", unsigned(header.source));
    v.print("TCP: Dst = %u\n", unsigned(header.destination));
    v.print("TCP: Seq. = %u\n", unsigned(header.sequence));
    v.print("TCP: Ack. = %u\n", unsigned(header.acknowledged));
    v.print("TCP: Header Length = %u\n", length);
    if (header.flags) {
        v.print("TCP: Flags 0x%02x : ", header.flags);
        // Several bits can be set at once, so each entry is tested by itself; packet_name_of()
        // finds a name for one whole number. The names bring their own trailing blank.
        for (const packet_name &flag : flags)
            if (header.flags & flag.number)
                v.print("%s", flag.name);
        v.print("\n");
    }
    v.print("TCP: Windows Size = %u\n", unsigned(header.window));
    v.print("TCP: checksum = 0x%04x\n", unsigned(header.checksum));
    v.print("TCP: Urgent Pointer = %u\n", unsigned(header.urgent));
    // Options exist only beyond the fixed 20 bytes. With a header length of 32 the list gets 12
    // bytes.
    if (length > int(sizeof(header)))
        print_tcp_options(v.behind(sizeof(header)), length - int(sizeof(header)));
    // The payload starts where the header says, not behind the struct. A damaged length below 20
    // makes the dump begin inside the header already printed.
    v.behind(length).dump();
}

// Splits the 16-bit field into 13 bits of offset and three flags. 0x2003 prints offset 3, in the
// units of the field and not in bytes, and then the flag 0x2000. The two entries for 0x8000 both
// match, so that bit gives two lines.
static void print_offset(const packet_view &v, unsigned offset)
{
    static constexpr packet_name flags[] = {{0x8000, "reserved"},
                                            {0x8000, "evil flag"},
                                            {0x4000, "don't fragment"},
                                            {0x2000, "more fragment"}};
    v.print("IP: Offset = %u\n", offset & 0x1fff);
    for (const packet_name &flag : flags)
        if (offset & flag.number)
            v.print("IP: Flag 0x%04x (%s)\n", flag.number, flag.name);
}

/* Whatever options there are, the next header is looked for behind the fixed part. */
void m_examine_ip(const packet_view &v)
{
    static constinit char text[16];
    ip_wire header;
    if (!v.read(__func__, &header))
        return;
    v.print("IP: Version = %u\n", header.version_length >> 4);
    v.print("IP: Header Length = %u\n", (header.version_length & 0xf) * 4);
    v.print("IP: ToS = 0x%02x\n", header.service);
    v.print("IP: Packet Length = %u\n", unsigned(header.length));
    v.print("IP: ID = %u\n", unsigned(header.id));
    print_offset(v, header.offset);
    v.print("IP: TTL = %u\n", header.ttl);
    v.print("IP: protocol = %u(%s)\n", header.protocol, packet_name_of(protocols, header.protocol));
    v.print("IP: checksum = 0x%04x\n", unsigned(header.checksum));
    in_print(text, sizeof(text), header.source);
    v.print("IP: Src = %s\n", text);
    in_print(text, sizeof(text), header.destination);
    v.print("IP: Dst = %s\n", text);

    const packet_view inner = v.behind(sizeof(header));
    switch (header.protocol) {
    case ICMP:
        return m_examine_icmp(inner);
    case TCP:
        return m_examine_tcp(inner);
    case UDP:
        return m_examine_udp(inner);
    default:
        inner.dump();
    }
}

// Decodes the fixed header and at most one hop-by-hop header behind it, then hands over to the
// transport's parser. Other extension headers are named if the table knows them, and dumped.
void m_examine_ip6(const packet_view &v)
{
    static constinit char text[46];
    ip6_wire header;
    if (!v.read(__func__, &header))
        return;
    v.print("IPv6: Version = %u\n", header.flow >> 28);
    v.print("IPv6: Flow INFO = 0x%07x\n", header.flow & 0x0fffffff);
    v.print("IPv6: Payload Length = %u\n", unsigned(header.length));
    v.print("IPv6: Next Header = %u(%s)\n", header.next, packet_name_of(protocols, header.next));
    v.print("IPv6: Hop Limit = %u\n", header.hops);
    in6_print(text, sizeof(text), header.source);
    v.print("IPv6: Src = %s\n", text);
    in6_print(text, sizeof(text), header.destination);
    v.print("IPv6: Dst = %s\n", text);

    packet_view inner = v.behind(sizeof(header));
    unsigned next = header.next;
    if (next == HOP_BY_HOP) {
        // Two bytes are enough to step over the header; the options in it are not shown.
        std::uint8_t option[2]; /* the next header, and its own length */
        if (!inner.peek(inner.offset, sizeof(option), option)) {
            v.print("Cannot read option\n");
            return inner.dump();
        }
        // From here on next is the protocol behind the stripped header, so the switch below works
        // the same with or without one.
        next = option[0];
        v.print("IPv6: Stripped Hop-by-Hop\n");
        v.print("IPv6: Next Header = %u(%s)\n", next, packet_name_of(protocols, next));
        // The length counts units of 8 bytes beyond the first: 0 means 8 bytes, 1 means 16. Hence
        // the + 1.
        inner = inner.behind(8 * (option[1] + 1));
    }
    switch (next) {
    case TCP:
        return m_examine_tcp(inner);
    case UDP:
        return m_examine_udp(inner);
    case ICMP6:
        return m_examine_icmp6(inner);
    default:
        inner.dump();
    }
}
