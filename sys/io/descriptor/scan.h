/*
 * What waiters and wakers of select and poll share.
 *
 * A waiter looks at all its descriptors, leaves its name with their objects, and sleeps in the
 * cluster of its CPU. Its state tells whether a notification came in between:
 *
 *     SEL_RESET      look again before sleeping; nothing is to be recorded
 *     SEL_SCANNING   looking
 *     SEL_BLOCKING   asleep, or nearly
 *     SEL_EVENT      a notification has written its result directly
 *
 * The cluster's lock guards the sleepers, the states of its waiters, and the names that they
 * have left. Who only left a mark in `sel_collision` notices by `sc_ncoll`.
 */
#pragma once

#include "abi/poll.h"
#include "kern/sync/sleepq.h"
#include "kern/thread/lwp.h"
#include "machine/cache_line.h"

enum sel_state : int {
    SEL_RESET,
    SEL_SCANNING,
    SEL_BLOCKING,
    SEL_EVENT,
};

struct alignas(COHERENCY_UNIT) selcluster {
    kmutex *sc_lock;
    sleepq sc_sleepq;
    std::uint64_t sc_mask; /* its own bit */
    volatile unsigned sc_ncoll;
};

/* What the three sets of select ask for. */
inline constexpr unsigned SEL_SETS = 3;
inline constexpr int sel_flag[SEL_SETS] = {
    POLLRDNORM | POLLHUP | POLLERR,
    POLLWRNORM | POLLHUP | POLLERR,
    POLLRDBAND,
};

/* Notifications write results directly, where they can. */
extern int direct_select;

/* Does the current thread leave its name with what is not ready? It may only want to look. */
inline bool sel_records()
{
    return curlwp->l_selflag != SEL_RESET;
}

/* Take the current thread's name off all objects. */
void selclear();
