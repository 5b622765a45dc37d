/* How the printers of packets look at one: layer by layer, each with its own offset. */
#pragma once

#include "lib/libkern/byteorder.h"
#include <cstddef>

struct mbuf;

struct packet_view {
    const mbuf *packet;
    int offset;      /* of the layer's header */
    bool first_only; /* the mbuf, not the chain */
    void (*print)(const char *, ...);

    packet_view behind(int header) const { return {packet, offset + header, first_only, print}; }
    int left() const; /* bytes from the header on */
    bool peek(int at, int length, void *to) const;
    void dump() const; /* the first bytes that are left */

    /* Read the layer's header. If there is none, say so and dump what is there. */
    template <class Header>
    bool read(const char *caller, Header *header, const char *too_short = TOO_SHORT) const
    {
        return read(caller, header, sizeof(*header), too_short);
    }

    static constexpr const char *TOO_SHORT = "%s: too short mbuf chain (%u < %u)\n";

private:
    bool read(const char *caller, void *header, int length, const char *too_short) const;
};

/* What numbers mean. */
struct packet_name {
    unsigned number;
    const char *name;
};

template <std::size_t Count>
const char *packet_name_of(const packet_name (&names)[Count], unsigned number)
{
    for (const packet_name &known : names)
        if (known.number == number)
            return known.name;
    return "unknown";
}

extern "C" {
void m_examine_ip(const packet_view &);
void m_examine_ip6(const packet_view &);
void m_examine_ether(const packet_view &);
void m_examine_arp(const packet_view &);
}
