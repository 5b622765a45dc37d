/*
 * Messages about routes, interfaces and addresses: of routing sockets, and of the kernel's lists.
 */
#pragma once

#include "abi/if_dl.h"
#include "abi/route.h"
#include <string.h>

/* A message that is put together, or has room to be received. */
struct route_message {
    rt_msghdr rtm;
    char addresses[392];

    explicit route_message(int type = 0)
        : rtm{.rtm_msglen = sizeof(rtm), .rtm_version = RTM_VERSION, .rtm_type = std::uint8_t(type)}
    {
    }

    /* In the order of the indices. */
    void add(int index, const void *address, std::size_t size)
    {
        char *to = addresses + rtm.rtm_msglen - sizeof(rtm);

        memset(to, 0, RT_ROUNDUP(size));
        memcpy(to, address, size);
        rtm.rtm_addrs |= 1 << index;
        rtm.rtm_msglen += RT_ROUNDUP(size);
    }
};

/* One of the addresses that a message of any type has; null: not that one. */
extern "C" const sockaddr *route_address(const rt_msghdr *, int index);
