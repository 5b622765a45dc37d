/* Settings of the socket layer, below kern. */
#pragma once

#include "abi/socket.h"
#include "kern/base/annotations.h"

/* Options that are on or off, each a bit of `so_options` by its own number. */
inline constexpr int SO_SWITCHES = SO_DEBUG | SO_REUSEADDR | SO_KEEPALIVE | SO_DONTROUTE |
                                   SO_BROADCAST | SO_LOOPBACKCOPY | SO_OOBINLINE | SO_SHAREPORT |
                                   SO_NOPIPESIGNAL | SO_RECVTIME | SO_RECVERRORS;

extern "C" {
extern bool
    sofixedbuf; /* who chose a buffer's size keeps it, also where protocols would adapt it */

void socket_sysctl_setup();
}

struct sockbuf;

timeval sbtimeout(const sockbuf *sb) REQUIRES(lock_of(sb)); /* the option for its direction */
