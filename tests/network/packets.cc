/*
 * Builds IPv4 packets and Ethernet frames byte by byte, and damages them at random. The transport
 * part is made first, `make_ipv4` puts a header with its checksum in front, and `make_frame` adds
 * the Ethernet header. The random makers mostly start from something well formed and spoil a few
 * fields, often repairing checksums afterwards, so that a receiver has to look further than the
 * checksum. Every random choice is drawn from the caller's dice.
 */
#include "packets.h"

#include <algorithm>

namespace board
{

static constexpr std::uint8_t tcp_protocol = 6;

// The high byte goes first: 0x1234 is stored as 0x12, 0x34. Both places must exist already, since
// nothing grows here.
void put16(packet &bytes, std::size_t at, unsigned value)
{
    bytes[at] = std::uint8_t(value >> 8);
    bytes[at + 1] = std::uint8_t(value);
}

unsigned get16(const packet &bytes, std::size_t at)
{
    return unsigned(bytes[at] << 8 | bytes[at + 1]);
}

static void put32(packet &bytes, std::size_t at, std::uint32_t value)
{
    put16(bytes, at, value >> 16);
    put16(bytes, at + 2, value & 0xffff);
}

std::uint16_t internet_checksum(std::span<const std::uint8_t> bytes)
{
    std::uint32_t sum = 0;
    // Bytes at even places are the high halves of words, so an odd last byte counts as if a zero
    // followed.
    for (std::size_t i = 0; i < bytes.size(); i++)
        sum += i % 2 ? bytes[i] : bytes[i] << 8;
    // Folding can carry once more: 0x2fffe becomes 0x10000, and then 1.
    while (sum >> 16)
        sum = (sum & 0xffff) + (sum >> 16);
    return std::uint16_t(~sum);
}

// The low half of the first byte counts words of four bytes. The result never passes the end of
// the packet, which must not be empty.
static std::size_t header_length(const packet &bytes)
{
    return std::min<std::size_t>(bytes.size(), (bytes[0] & 0xf) * 4);
}

void fill_in_checksum(packet &bytes)
{
    // The old checksum must not be part of the sum. The packet needs at least 12 bytes.
    put16(bytes, 10, 0);
    put16(bytes, 10, internet_checksum({bytes.data(), header_length(bytes)}));
}

packet make_ipv4(const ipv4_fields &fields, std::span<const std::uint8_t> data)
{
    // Options are padded with zeros to whole words: 5 bytes take 8, so the header has 28 and its
    // first byte is 0x47. More than 40 bytes would not fit the four bits of the length.
    const std::size_t header = 20 + (fields.options.size() + 3) / 4 * 4;
    packet bytes(header + data.size());
    bytes[0] = std::uint8_t(4 << 4 | header / 4);
    put16(bytes, 2, unsigned(bytes.size()));
    put16(bytes, 4, fields.id);
    put16(bytes, 6, fields.fragment);
    bytes[8] = fields.ttl;
    bytes[9] = fields.protocol;
    put32(bytes, 12, fields.from);
    put32(bytes, 16, fields.to);
    std::copy(fields.options.begin(), fields.options.end(), bytes.begin() + 20);
    std::copy(data.begin(), data.end(), bytes.begin() + std::ptrdiff_t(header));
    fill_in_checksum(bytes);
    return bytes;
}

// The segment starts with 12 bytes that exist only for the checksum: addresses, protocol and
// length. They are cut off before the IP header is added. `fields.protocol` should be 17, since
// the sum assumes it and the header takes it from there.
packet make_udp(const ipv4_fields &fields, unsigned from_port, unsigned to_port,
                std::span<const std::uint8_t> data)
{
    packet segment(12 + 8);
    put32(segment, 0, fields.from);
    put32(segment, 4, fields.to);
    put16(segment, 8, 17);
    put16(segment, 10, unsigned(8 + data.size()));
    put16(segment, 12, from_port);
    put16(segment, 14, to_port);
    put16(segment, 16, unsigned(8 + data.size()));
    segment.insert(segment.end(), data.begin(), data.end());
    const std::uint16_t sum = internet_checksum(segment);
    // In UDP a checksum of 0 says that there is none, so a computed 0 is sent as 0xffff.
    put16(segment, 18, sum ? sum : 0xffff);
    return make_ipv4(fields, std::span(segment).subspan(12));
}

static std::uint32_t get32(const packet &bytes, std::size_t at)
{
    return std::uint32_t(get16(bytes, at)) << 16 | get16(bytes, at + 2);
}

packet make_icmp_error(unsigned type, unsigned code, std::uint32_t value, const packet &datagram)
{
    packet message(8);
    put16(message, 0, type << 8 | code);
    put32(message, 4, value);
    // Quotes an IP header without options and the first 8 bytes after it. The datagram must have
    // these 28 bytes.
    message.insert(message.end(), datagram.begin(), datagram.begin() + 28);
    put16(message, 2, internet_checksum(message));
    // The addresses change places: the error comes from where the datagram was going.
    return make_ipv4({.from = get32(datagram, 16), .to = get32(datagram, 12), .protocol = 1},
                     message);
}

static packet random_bytes(dice &d, std::size_t size)
{
    packet bytes(size);
    for (std::uint8_t &byte : bytes)
        byte = std::uint8_t(d.below(256));
    return bytes;
}

/* Options with types that mean something, and any length. */
static packet random_options(dice &d)
{
    static constexpr std::uint8_t types[] = {0, 1, 7, 68, 130, 131, 137, 148};
    packet options;
    // The last option may run past 40 bytes, up to 53, and is cut below.
    while (options.size() < 40 && d.below(3) != 0) {
        options.push_back(types[d.below(sizeof(types))]);
        // The length is drawn without regard to what follows, so it can be 0 or point beyond the
        // options.
        options.push_back(std::uint8_t(d.below(44)));
        options.push_back(std::uint8_t(d.below(44)));
        const packet rest = random_bytes(d, d.below(12));
        options.insert(options.end(), rest.begin(), rest.end());
    }
    options.resize(std::min<std::size_t>(options.size(), 40));
    return options;
}

static packet random_transport(dice &d, std::uint8_t protocol)
{
    packet data = random_bytes(d, d.below(4) ? d.below(60) : d.below(1400));
    // The fields set below lie in the first 8 bytes; shorter data stays random.
    if (data.size() < 8)
        return data;
    if (protocol == 17) {
        if (d.below(4))
            put16(data, 2, 2000);
        put16(data, 4, unsigned(d.below(4) ? data.size() : d.below(2000)));
        // With no checksum, the receiver cannot reject the datagram for a wrong one.
        put16(data, 6, 0);
    } else if (protocol == 1 || protocol == 2) {
        // ICMP and IGMP both have the type in the first byte and the checksum in the second word,
        // so one branch serves both.
        data[0] = std::uint8_t(d.below(24));
        data[1] = std::uint8_t(d.below(16));
        put16(data, 2, 0);
        put16(data, 2, internet_checksum(data));
    }
    return data;
}

// `wire` is 0 or 1, as the other wire is computed as `1 - wire`. One packet in fifty is pure
// noise; the others get a proper header first, then perhaps fragment fields, options, changed
// bytes and a cut.
packet make_nonsense(dice &d, unsigned wire)
{
    static constexpr std::uint8_t protocols[] = {1, 1, 1, 2, 4, 6, 17, 17, 17, 112, 115};
    const std::uint32_t targets[] = {wire_address(wire, 1),
                                     wire_address(1 - wire, 2),
                                     all_hosts,
                                     carp_hosts,
                                     0xffffffff,
                                     wire_address(wire, 255),
                                     0x7f000001};

    if (d.below(50) == 0)
        return random_bytes(d, 1 + d.below(200));
    ipv4_fields fields = {
        .from =
            d.below(8) ? wire_address(wire, 2 + d.below(3)) : targets[d.below(std::size(targets))],
        .to = d.below(2) ? targets[0] : targets[d.below(std::size(targets))],
        .protocol =
            d.below(16) ? protocols[d.below(sizeof(protocols))] : std::uint8_t(d.below(256)),
        .ttl = std::uint8_t(d.below(8) ? 64 : d.below(3)),
        .id = std::uint16_t(d.below(6)), /* fragments meet others */
    };
    if (d.below(3) == 0)
        fields.fragment =
            std::uint16_t(d.below(2) << 13 | (d.below(8) ? d.below(40) : d.below(8192)));
    if (d.below(4) == 0)
        fields.options = random_options(d);
    packet bytes = make_ipv4(fields, random_transport(d, fields.protocol));

    for (unsigned i = d.below(4) ? 0 : 1 + d.below(4); i > 0; i--)
        bytes[d.below(unsigned(std::min<std::size_t>(bytes.size(), 48)))] =
            std::uint8_t(d.below(256));
    // The length in the header stays as it was, so it now promises more than there is, unless
    // nothing was cut.
    if (d.below(10) == 0)
        bytes.resize(1 + d.below(unsigned(bytes.size())));
    // Mostly the header checksum is made right again, so that the damage gets past that test.
    if (bytes.size() >= 20 && d.below(8))
        fill_in_checksum(bytes);
    return bytes;
}

template <class Bytes>
static void append(packet &to, const Bytes &bytes)
{
    to.insert(to.end(), std::begin(bytes), std::end(bytes));
}

static void append16(packet &to, unsigned value)
{
    to.resize(to.size() + 2);
    put16(to, to.size() - 2, value);
}

static void append32(packet &to, std::uint32_t value)
{
    append16(to, value >> 16);
    append16(to, value & 0xffff);
}

/* The checksum of a segment counts the addresses, too. */
static void fill_in_segment_checksum(packet &bytes, std::size_t at)
{
    // Takes the addresses from the finished IP header, so this has to run after `make_ipv4`.
    packet sum(bytes.begin() + 12, bytes.begin() + 20);
    append16(sum, bytes[9]);
    append16(sum, unsigned(bytes.size() - at));
    // Cleared before the segment is added to the sum, or the old value would count.
    put16(bytes, at + 16, 0);
    append(sum, std::span(bytes).subspan(at));
    put16(bytes, at + 16, internet_checksum(sum));
}

packet make_tcp(std::uint32_t from, std::uint32_t to, const tcp_segment &what,
                std::string_view data)
{
    const std::size_t header = what.mss ? 24 : 20;
    packet segment;
    append16(segment, what.from_port);
    append16(segment, what.to_port);
    append32(segment, what.seq);
    append32(segment, what.ack);
    // The header length in words is in the top four bits: 24 bytes with SYN give 0x6002.
    append16(segment, unsigned(header / 4 << 12 | what.flags));
    append16(segment, what.window);
    append32(segment, 0);
    if (what.mss)
        append32(segment, 0x02040000u | what.mss);
    append(segment, data);
    packet bytes = make_ipv4({.from = from, .to = to, .protocol = tcp_protocol}, segment);
    fill_in_segment_checksum(bytes, bytes.size() - segment.size());
    return bytes;
}

// Gives nothing for an empty or short packet or another protocol. The data length comes from the
// IP header, not from the size of the packet: a total of 60 with two headers of 20 leaves 20.
// `mss` is not read and stays 0.
std::optional<tcp_segment> segment_in(const packet &bytes)
{
    const std::size_t at = bytes.empty() ? 0 : header_length(bytes);
    if (bytes.size() < at + 20 || bytes[9] != tcp_protocol)
        return std::nullopt;
    const std::size_t headers = at + (bytes[at + 12] >> 4) * 4;
    return tcp_segment{.from_port = std::uint16_t(get16(bytes, at)),
                       .to_port = std::uint16_t(get16(bytes, at + 2)),
                       .seq = get32(bytes, at + 4),
                       .ack = get32(bytes, at + 8),
                       .flags = bytes[at + 13],
                       .window = std::uint16_t(get16(bytes, at + 14)),
                       .length = std::uint16_t(get16(bytes, 2) - headers)};
}

/* Mostly a little, so that it stays near what is expected. */
static std::uint32_t random_shift(dice &d)
{
    static constexpr std::uint32_t most[] = {2, 2, 1500, 70000, 0x80000000};
    const std::uint32_t shift = d.below(most[d.below(std::size(most))]);
    // Negation wraps modulo 2^32, as sequence numbers do, so a shift of 1 can also go back by one.
    return d.below(2) ? shift : -shift;
}

// Makes one to three changes, possibly to the same field. Packets that are not TCP, or lack a
// whole TCP header, stay as they are.
void mutate_segment(dice &d, packet &bytes)
{
    const std::size_t at = header_length(bytes);
    if (bytes[9] != tcp_protocol || bytes.size() < at + 20)
        return;
    const std::size_t options = at + 20, data = at + (bytes[at + 12] >> 4) * 4;

    for (unsigned changes = 1 + d.below(3); changes > 0; changes--) {
        switch (d.below(7)) {
        case 0:
            put32(bytes, at + 4, get32(bytes, at + 4) + random_shift(d));
            break;
        case 1:
            put32(bytes, at + 8, get32(bytes, at + 8) + random_shift(d));
            break;
        case 2:
            bytes[at + 13] ^= std::uint8_t(1 << d.below(8));
            break;
        case 3:
            put16(bytes, at + 14, d.below(2) ? d.below(3) : d.below(65536));
            break;
        case 4:
            bytes[at + 13] |= 0x20;
            put16(bytes, at + 18, d.below(2) ? d.below(1500) : d.below(65536));
            break;
        case 5:
            // An earlier change may have cut the packet before the end of the options, and the
            // data offset itself may be too small.
            if (data > options && data <= bytes.size())
                bytes[options + d.below(unsigned(data - options))] = std::uint8_t(d.below(256));
            break;
        default:
            // The first 20 bytes of the TCP header stay, so the other cases can still write to
            // them. The options may be cut, though the data offset still counts them.
            bytes.resize(options + d.below(unsigned(bytes.size() - options + 1)));
            put16(bytes, 2, unsigned(bytes.size()));
        }
    }
    // Both checksums come last, since each change can affect them.
    fill_in_checksum(bytes);
    fill_in_segment_checksum(bytes, at);
}

void mark_congestion(dice &, packet &bytes)
{
    // The low two bits are 0 if the sender does not understand congestion marks; such a packet is
    // not touched. Only the IP checksum covers this byte.
    if ((bytes[1] & 3) == 0)
        return;
    bytes[1] |= 3;
    fill_in_checksum(bytes);
}

packet make_frame(unsigned wire, const packet &datagram)
{
    const std::uint8_t group[] = {
        1, 0, 0x5e, std::uint8_t(datagram[17] & 0x7f), datagram[18], datagram[19]};
    packet bytes;
    if (datagram[16] >> 4 == 0xe)
        append(bytes, group);
    else
        append(bytes, station_address(wire, 1));
    append(bytes, station_address(wire, 2));
    append16(bytes, ipv4_frame);
    append(bytes, datagram);
    return bytes;
}

/* A station that may or may not exist, or all of them. */
static packet random_station(dice &d, unsigned wire)
{
    if (d.below(8) == 0)
        return {0, 0, 0x5e, 0, 1, 7}; /* that of a virtual host */
    // Starts as the broadcast address, and stays that if the host drawn is 0.
    packet address(6, 0xff);
    const unsigned host = d.below(5);
    if (host != 0)
        std::ranges::copy(station_address(wire, host), address.begin());
    if (d.below(8) == 0)
        address[d.below(6)] = std::uint8_t(d.below(256));
    return address;
}

/* Nobody claims the board's own address: it would believe him in the end. */
static packet random_arp(dice &d, unsigned wire)
{
    // Gives hosts 2 to 251 or address 0, so never the board's. The sender's address comes only
    // from here; the board's can appear just as the target.
    auto host = [&] { return d.below(6) ? wire_address(wire, 2 + d.below(250)) : 0; };
    packet bytes;
    append16(bytes, d.below(16) ? 1 : d.below(32));
    append16(bytes, d.below(16) ? ipv4_frame : d.below(65536));
    bytes.push_back(std::uint8_t(d.below(16) ? 6 : d.below(256)));
    bytes.push_back(std::uint8_t(d.below(16) ? 4 : d.below(256)));
    append16(bytes, d.below(5));
    append(bytes, random_station(d, wire));
    append32(bytes, host());
    append(bytes, random_station(d, wire));
    append32(bytes, d.below(2) ? wire_address(wire, 1) : host());
    return bytes;
}

packet make_nonsense_frame(dice &d, unsigned wire)
{
    static constexpr unsigned types[] = {0x0806, 0x8035, 0x8100, 0x8100, 0x8809,
                                         0x8847, 0x8864, 0x88a8, 0x0040, 0x86dd};
    packet bytes = random_station(d, wire);
    append(bytes, random_station(d, wire));
    if (d.below(8) == 0) {
        append16(bytes, 0x8100);
        // Mostly only the priority in the top three bits is set, with VLAN 0.
        append16(bytes, d.below(4) ? d.below(8) << 13 : d.below(65536));
    }
    if (d.below(3) == 0) {
        append16(bytes, d.below(8) ? arp_frame : 0x8035);
        append(bytes, random_arp(d, wire));
    } else {
        append16(bytes, d.below(8) ? ipv4_frame : types[d.below(std::size(types))]);
        append(bytes, make_nonsense(d, wire));
    }
    // The cut can fall anywhere, even inside the station addresses, but leaves at least one byte.
    if (d.below(16) == 0)
        bytes.resize(1 + d.below(unsigned(bytes.size())));
    return bytes;
}

} // namespace board
