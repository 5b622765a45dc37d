/* Building link-level addresses, which name a network interface and its address on the wire. */
#pragma once

#include "abi/if_dl.h"

/* What an address is made of. The name and the address on the wire may be null. */
struct link_address {
    std::uint16_t index; /* of the interface */
    std::uint8_t type;   /* IFT_ of the interface */
    const char *name;
    std::uint8_t name_length;
    const void *address;
    std::uint8_t address_length;
};

/* The address on the wire, right behind the name. */
inline const char *CLLADDR(const sockaddr_dl *sdl)
{
    return sdl->sdl_data + sdl->sdl_nlen;
}

constexpr std::uint8_t sockaddr_dl_measure(std::uint8_t name_length, std::uint8_t address_length)
{
    return std::uint8_t(offsetof(sockaddr_dl, sdl_data) + name_length + address_length);
}

extern "C" {
extern struct domain linkdomain;

/* Into a buffer of that size. Complains and gives null if it is too small. */
sockaddr_dl *sockaddr_dl_init(sockaddr_dl *, socklen_t size, const link_address &);
sockaddr_dl *sockaddr_dl_alloc(const link_address &, int how); /* M_MAYSLEEP, M_NOSLEEP */
/* Another address on the wire; the name stays. */
sockaddr_dl *sockaddr_dl_setaddr(sockaddr_dl *, socklen_t size, const void *address,
                                 std::uint8_t length);
int sockaddr_dl_cmp(const sockaddr *, const sockaddr *);
}
