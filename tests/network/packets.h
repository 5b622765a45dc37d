/* IPv4 packets and Ethernet frames, made by hand. */
#pragma once

#include "machine/random.h"
#include "net/packet_port.h"

#include <array>
#include <optional>
#include <span>
#include <string_view>

namespace board
{

struct ipv4_fields {
    std::uint32_t from;
    std::uint32_t to;
    std::uint8_t protocol;
    std::uint8_t ttl = 64;
    std::uint16_t id = 0;
    std::uint16_t fragment = 0; /* flags and offset */
    packet options = {};        /* up to 40 bytes */
};

/* 10.0.WIRE.HOST */
constexpr std::uint32_t wire_address(unsigned wire, unsigned host)
{
    return 10u << 24 | wire << 8 | host;
}

inline constexpr std::uint32_t all_hosts = 0xe0000001, carp_hosts = 0xe0000012;

/* 02:00:00:00:WIRE:HOST */
constexpr std::array<std::uint8_t, 6> station_address(unsigned wire, unsigned host)
{
    return {2, 0, 0, 0, std::uint8_t(wire), std::uint8_t(host)};
}

inline constexpr std::size_t frame_header = 14;
inline constexpr unsigned ipv4_frame = 0x0800, arp_frame = 0x0806;

void put16(packet &, std::size_t at, unsigned value);
unsigned get16(const packet &, std::size_t at);
/* The Internet checksum; 0 over data that has a right one in it. */
std::uint16_t internet_checksum(std::span<const std::uint8_t>);
void fill_in_checksum(packet &); /* of the header */

packet make_ipv4(const ipv4_fields &, std::span<const std::uint8_t> data);
packet make_udp(const ipv4_fields &, unsigned from_port, unsigned to_port,
                std::span<const std::uint8_t> data);

enum tcp_flag : std::uint8_t { tcp_fin = 1, tcp_syn = 2, tcp_rst = 4, tcp_ack = 16 };

struct tcp_segment {
    std::uint16_t from_port;
    std::uint16_t to_port;
    std::uint32_t seq;
    std::uint32_t ack;
    std::uint8_t flags;
    std::uint16_t window;
    std::uint16_t length = 0; /* of its data */
    std::uint16_t mss = 0;    /* an option; 0: there is none */
};
packet make_tcp(std::uint32_t from, std::uint32_t to, const tcp_segment &, std::string_view data);
std::optional<tcp_segment> segment_in(const packet &datagram);

/* From the host that the datagram went to. `value` is the second word: an MTU, for instance. */
packet make_icmp_error(unsigned type, unsigned code, std::uint32_t value, const packet &datagram);

/* Change a TCP segment into one that a stranger might send, with right checksums. */
void mutate_segment(dice &, packet &datagram);
/* What a router does whose queue grows, RFC 3168, if the sender understands it. */
void mark_congestion(dice &, packet &datagram);

/* From the far end's station to the board's; a datagram to a group goes to the group's address. */
packet make_frame(unsigned wire, const packet &datagram);

/* A packet for the board that nobody should send, or one that is almost right. */
packet make_nonsense(dice &, unsigned wire);
packet make_nonsense_frame(dice &, unsigned wire);

} // namespace board
