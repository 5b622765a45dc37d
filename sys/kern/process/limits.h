/*
 * Resource limits. Processes share a record until one of them changes a limit; then it gets a
 * record of its own, which may be changed in place.
 */
#pragma once

#include "abi/resource.h"
#include "kern/sync/mutex.h"
#include <cstddef>

struct plimit {
    rlimit pl_rlimit[RLIM_NLIMITS];
    char *pl_corename; /* template of the names of core files */
    std::size_t pl_cnlen;
    unsigned pl_refcnt;
    bool pl_writeable;
    kmutex pl_lock;
    plimit *pl_sv_limit; /* the shared record that this one replaced */
};
