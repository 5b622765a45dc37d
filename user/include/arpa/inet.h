/* IPv4 addresses and their text. The machine's own order of bytes is that of the network. */
#pragma once

#include <netinet/in.h>

extern "C" {
/* 1; or 0, if the text is no address. */
int inet_pton(int family, const char *text, void *address);
const char *inet_ntop(int family, const void *address, char *text, socklen_t size);
}

inline constexpr socklen_t INET_ADDRSTRLEN = 16;

/* False, if the text is no address. */
inline bool read_address(const char *text, sockaddr_in *sin)
{
    *sin = {.sin_len = sizeof(*sin), .sin_family = AF_INET};
    return inet_pton(AF_INET, text, &sin->sin_addr) == 1;
}

constexpr std::uint16_t htons(std::uint16_t number)
{
    return number;
}
constexpr std::uint32_t htonl(std::uint32_t number)
{
    return number;
}
constexpr std::uint16_t ntohs(std::uint16_t number)
{
    return number;
}
constexpr std::uint32_t ntohl(std::uint32_t number)
{
    return number;
}
