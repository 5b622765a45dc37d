/* The message by which a host asks for the link-level address of another, and the answer. */
#pragma once

#include "abi/in.h"

/* `ar_hrd` */
enum : std::uint16_t {
    ARPHRD_ETHER = 1,
    ARPHRD_IEEE1394 = 24, /* where messages have no target hardware address */
};

/* `ar_op` */
enum : std::uint16_t {
    ARPOP_REQUEST = 1,
    ARPOP_REPLY = 2,
    ARPOP_REVREQUEST = 3, /* who am I? */
    ARPOP_REVREPLY = 4,
};

/*
 * Behind the header stand the addresses: the sender's hardware and protocol address, then the
 * target's. They begin anywhere, so they are only read and written as bytes.
 */
struct arp_header {
    be16 ar_hrd;
    be16 ar_pro;
    std::uint8_t ar_hln; /* length of hardware addresses */
    std::uint8_t ar_pln; /* length of protocol addresses */
    be16 ar_op;

    std::uint8_t *sender_hardware() { return at(0); }
    std::uint8_t *sender_protocol() { return at(ar_hln); }
    std::uint8_t *target_hardware() { return has_target() ? at(ar_hln + ar_pln) : nullptr; }
    std::uint8_t *target_protocol() { return at((has_target() ? 2 : 1) * ar_hln + ar_pln); }
    int length() const { return sizeof(*this) + (has_target() ? 2 : 1) * ar_hln + 2 * ar_pln; }

private:
    bool has_target() const { return ar_hrd != ARPHRD_IEEE1394; }
    std::uint8_t *at(unsigned offset)
    {
        return reinterpret_cast<std::uint8_t *>(this + 1) + offset;
    }
};
static_assert(sizeof(arp_header) == 8);

inline in_addr arp_address(const std::uint8_t *bytes)
{
    return {std::uint32_t(*reinterpret_cast<const be32 *>(bytes))};
}

inline void arp_set_address(std::uint8_t *bytes, in_addr address)
{
    *reinterpret_cast<be32 *>(bytes) = address.s_addr;
}
