/*
 * The Internet domain: which protocols there are, and what others are told of its addresses.
 */
#pragma once

#include "abi/in.h"
#include "io/socket/domain.h"
#include "kern/sysctl/sysctl.h"

extern "C" {
extern domain inetdomain;
extern const protosw inetsw[];

/* From a datagram's protocol to its place in `inetsw`. Protocols without one go to raw sockets. */
extern std::uint8_t ip_protox[256];
void ip_protox_init();
}

/*
 * The settings net.inet.NAME, in their order. The number is mostly the protocol's; or CTL_CREATE.
 */
void in_create_settings(int number, const char *name, std::span<const sysctl_item>);
