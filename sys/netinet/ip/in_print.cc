/* Network addresses as text. */
#include "kern/base/printf.h"
#include "netinet/ip/in.h"

/* Of these two families the kernel knows no more than what their addresses look like. */
struct in6_sockaddr {
    std::uint8_t length;
    std::uint8_t family;
    be16 port;
    be32 flow;
    be16 address[8];
    be32 scope;
};
// The fields are laid over a caller's socket address, so there must be no padding: 1 + 1 + 2 + 4 +
// 16 + 4 bytes.
static_assert(sizeof(in6_sockaddr) == 28);

struct at_address {
    be16 network;
    std::uint8_t node;
};

struct at_sockaddr {
    std::uint8_t length;
    std::uint8_t family;
    std::uint8_t port;
    std::uint8_t unused;
    at_address address;
};

int in_print(char *buffer, std::size_t size, const void *address)
{
    // Taken byte by byte as they lie in memory, which is network order, so neither the host's byte
    // order nor alignment matters.
    auto *byte = static_cast<const std::uint8_t *>(address);

    return snprintf(buffer, size, "%d.%d.%d.%d", byte[0], byte[1], byte[2], byte[3]);
}

int sin_print(char *buffer, std::size_t size, const void *sockaddr)
{
    auto *sin = static_cast<const sockaddr_in *>(sockaddr);
    char address[sizeof("255.255.255.255")];

    if (sin->sin_port == 0)
        return in_print(buffer, size, &sin->sin_addr);
    in_print(address, sizeof(address), &sin->sin_addr);
    return snprintf(buffer, size, "%s:%hu", address, std::uint16_t(sin->sin_port));
}

/* Where the first two or more groups of zeroes in a row stand; the one that gets a "::". */
static void in6_find_gap(const be16 *group, int *begin, int *end)
{
    // A row of two can begin at group 6 at the latest. The first row wins even if a later one is
    // longer: 1:0:0:2:0:0:0:3 gives 1 and 3. Without any, both are 8, which no group has as its
    // index.
    for (*begin = 0; *begin < 7; ++*begin) {
        for (*end = *begin; *end < 8 && group[*end] == 0; ++*end)
            ;
        if (*end - *begin >= 2)
            return;
    }
    *begin = *end = 8;
}

int in6_print(char *buffer, std::size_t size, const void *address)
{
    auto *group = static_cast<const be16 *>(address);
    int begin, end;

    in6_find_gap(group, &begin, &end);
    // An IPv4 address mapped into IPv6: five groups of zeroes, ffff, and the address in the last
    // two, as in ::ffff:10.0.0.1.
    if (begin == 0 && end == 5 && group[5] == 0xffff) {
        char mapped[sizeof("255.255.255.255")];
        in_print(mapped, sizeof(mapped), &group[6]);
        return snprintf(buffer, size, "::ffff:%s", mapped);
    }

    // Room for eight full groups, the longest text there is, so `length` never passes the end.
    char text[sizeof("ffff:ffff:ffff:ffff:ffff:ffff:ffff:ffff")];
    int length = 0;
    for (int i = 0; i < 8; i++) {
        if (i == begin) {
            length += snprintf(text + length, sizeof(text) - length, "::");
            // Goes on with the first group behind the gap. With the gap from 1 to 3,
            // 1:0:0:2:0:0:0:3 becomes 1::2:0:0:0:3.
            i = end;
            // The gap reached the end, as in fe80::, and there is no group 8 to print.
            if (i == 8)
                break;
        }
        // The "::" already separates the group that follows it.
        const char *separator = i == 0 || i == end ? "" : ":";
        length +=
            snprintf(text + length, sizeof(text) - length, "%s%x", separator, unsigned(group[i]));
    }
    // Printed from the finished text, so the answer is its full length even if `buffer` is too
    // short.
    return snprintf(buffer, size, "%s", text);
}

int sin6_print(char *buffer, std::size_t size, const void *sockaddr)
{
    auto *sin6 = static_cast<const in6_sockaddr *>(sockaddr);
    char address[46];

    if (sin6->port == 0)
        return in6_print(buffer, size, sin6->address);
    in6_print(address, sizeof(address), sin6->address);
    // The brackets keep the colon of the port apart from those of the address: [fe80::1]:80.
    return snprintf(buffer, size, "[%s]:%hu", address, std::uint16_t(sin6->port));
}

int at_print(char *buffer, std::size_t size, const void *address)
{
    auto *at = static_cast<const at_address *>(address);

    // Network and node in decimal, such as 65280.12.
    return snprintf(buffer, size, "%hu.%hhu", std::uint16_t(at->network), at->node);
}

int sat_print(char *buffer, std::size_t size, const void *sockaddr)
{
    auto *sat = static_cast<const at_sockaddr *>(sockaddr);
    // Fits the largest network and node, so the address is never cut before the port is added.
    char address[sizeof("65535.255")];

    if (sat->port == 0)
        return at_print(buffer, size, &sat->address);
    at_print(address, sizeof(address), &sat->address);
    // The port is a single byte here: 65280.12:4.
    return snprintf(buffer, size, "%s:%hhu", address, sat->port);
}
