/* What is known of a neighbour, and the timers by which that changes. */
#pragma once

#include <cstdint>

struct llentry;

/* `ln_state`. Above ND_INCOMPLETE, the link-level address is known. */
enum nd_state : std::int16_t {
    ND_PURGE = -3,
    ND_NOSTATE = -2,    /* new */
    ND_WAITDELETE = -1, /* there was no answer */
    ND_INCOMPLETE = 0,  /* asked for */
    ND_REACHABLE = 1,
    ND_STALE = 2,       /* was not heard of for long, but is used */
    ND_DELAY = 3,       /* and will be asked soon */
    ND_PROBE = 4,       /* is asked at its address */
    ND_UNREACHABLE = 5, /* everybody is asked */
};

enum nd_timer_kind : int {
    ND_TIMER_IMMEDIATE = 0,
    ND_TIMER_TICK = 1,
    ND_TIMER_REACHABLE = 2,
    ND_TIMER_RETRANS = 3,
    ND_TIMER_RETRANS_BACKOFF = 4,
    ND_TIMER_EXPIRE = 5, /* at `la_expire` */
    ND_TIMER_DELAY = 6,
    ND_TIMER_GC = 7,
};

extern "C" void nd_set_timer(llentry *, nd_timer_kind); /* of an entry locked for writing */
