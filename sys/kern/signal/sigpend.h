/* Signals posted and not yet taken: the numbers, and the records that came with some of them. */
#pragma once

#include "abi/types.h"
#include "lib/libkern/list.h"

struct ksiginfo;

struct sigpend {
    ksiginfo *sp_info_first;
    ksiginfo **sp_info_last;
    sigset_t sp_set;
    std::uint32_t sp_timers; /* those with a record here: see `ksi_timer` */
    std::uint16_t sp_sent;   /* records that others have sent */
    std::uint16_t sp_own;    /* and of the process's own */
    bool sp_full;            /* one of its own found no room */
};

/* Forget them all. */
void sigpend_discard(sigpend *);
