/*
 * What kinds of IPv4 addresses there are, socket addresses, and addresses as text. All of this
 * needs nothing but the address itself.
 */
#pragma once

#include "abi/in.h"
#include "abi/socket.h"

constexpr bool in_multicast(in_addr addr)
{
    return addr.s_addr >> 28 == 0xe;
}

/* Groups that routers never pass on, and that nobody reports to them. */
constexpr bool in_local_group(in_addr addr)
{
    return addr.s_addr >> 8 == INADDR_UNSPEC_GROUP >> 8;
}

constexpr bool in_loopback(in_addr addr)
{
    return addr.s_addr >> 24 == 127;
}

/* For tables with a power of two of lists. */
constexpr unsigned in_hash(in_addr addr)
{
    const std::uint32_t number = addr.s_addr;

    return number ^ number >> 8 ^ number >> 16 ^ number >> 24;
}

constexpr in_addr operator&(in_addr addr, in_addr mask)
{
    return {addr.s_addr & mask.s_addr};
}

constexpr sockaddr_in in_sockaddr(in_addr addr, std::uint16_t port = 0)
{
    return {sizeof(sockaddr_in), AF_INET, port, addr, {}};
}

/* The other way: valid for a socket address that is known to be of this family. */
inline const sockaddr_in *satocsin(const sockaddr *sa)
{
    return reinterpret_cast<const sockaddr_in *>(sa);
}
inline sockaddr_in *satosin(sockaddr *sa)
{
    return reinterpret_cast<sockaddr_in *>(sa);
}
inline const sockaddr *sintocsa(const sockaddr_in *sin)
{
    return reinterpret_cast<const sockaddr *>(sin);
}
inline sockaddr *sintosa(sockaddr_in *sin)
{
    return reinterpret_cast<sockaddr *>(sin);
}

inline constexpr in_addr zeroin_addr = {INADDR_ANY};

extern "C" {
extern const sockaddr in_any; /* 0.0.0.0 */

/* A netmask of so many leading bits. */
void in_len2mask(in_addr *mask, unsigned length);

/*
 * Like snprintf(): they answer the length of the whole text. Those of socket addresses add the
 * port, where there is one.
 */
int in_print(char *buffer, std::size_t, const void *address);
int in6_print(char *buffer, std::size_t, const void *address);
int at_print(char *buffer, std::size_t, const void *address);
int sin_print(char *buffer, std::size_t, const void *sockaddr);
int sin6_print(char *buffer, std::size_t, const void *sockaddr);
int sat_print(char *buffer, std::size_t, const void *sockaddr);
}

/* An address as text, for messages. */
struct in_text {
    explicit in_text(in_addr addr) { in_print(text, sizeof(text), &addr); }
    char text[sizeof("255.255.255.255")];
};
