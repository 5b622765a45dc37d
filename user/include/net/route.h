/* Messages about routes, interfaces and addresses: of routing sockets, and of the kernel's lists. */
#pragma once

#include "abi/if_dl.h"
#include "abi/route.h"

/* One of the addresses that a message of any type has; null: not that one. */
extern "C" const sockaddr *route_address(const rt_msghdr *, int index);
