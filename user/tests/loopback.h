/* The loopback interface for tests: it may be that nobody has given it its address yet. */
#pragma once

#include "check.h"
#include <arpa/inet.h>
#include <netinet/in.h>
#include <string.h>
#include <sys/socket.h>
#include <unistd.h>

static sockaddr_in at(unsigned port, unsigned address = 0x7f000001)
{
    sockaddr_in sin = {};
    sin.sin_family = AF_INET;
    sin.sin_port = htons(port);
    sin.sin_addr.s_addr = htonl(address);
    return sin;
}

static inline const sockaddr *general(const sockaddr_in &sin)
{
    return reinterpret_cast<const sockaddr *>(&sin);
}

#if __has_include("abi/sockio.h") /* not on other systems */
#include "abi/sockio.h"
#include <net/if.h>
#include <sys/ioctl.h>

static void have_loopback()
{
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    in_alias_request alias = {
        .ifra_name = "lo0", .ifra_addr = at(0), .ifra_mask = at(0, 0xff000000)};
    ifreq request = {.ifr_name = "lo0"};

    alias.ifra_addr.sin_len = alias.ifra_mask.sin_len = sizeof(sockaddr_in);
    if (ioctl(fd, IFIOC_GETADDR, &request) != 0)
        CHECK(ioctl(fd, IFIOC_ADDALIAS, &alias) == 0);
    CHECK(close(fd) == 0);
}
#else
static void have_loopback() {}
#endif
