/*
 * The run queue of a CPU: a first-in-first-out list for each priority, and a bitmap of those that
 * hold anybody. Everything is constant time but the search for the next best priority.
 *
 * Most of the time one thread waits at most. A thread that finds the queue empty is in no list and
 * no bitmap, but in `spc_lone`, until a second one comes.
 */
#pragma once

#include "kern/sched/sched.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"

extern "C" {
/* For a queue with more than one thread, or with one that is left of them. */
void runq_put_listed(schedstate_percpu *spc, lwp *, int priority) REQUIRES(spc->spc_mutex);
lwp *runq_take_listed(schedstate_percpu *spc) REQUIRES(spc->spc_mutex);
}

inline void runq_put(schedstate_percpu *spc, lwp *l, int priority) REQUIRES(spc->spc_mutex)
{
    KASSERT_TEXT(unsigned(priority) < PRI_COUNT, "prio < PRI_COUNT");

    if (spc->spc_count++ != 0) {
        runq_put_listed(spc, l, priority);
        return;
    }
    spc->spc_lone = l;
    spc->spc_maxpriority = priority;
}

/* The best thread, which is off the queue then, or null. */
inline lwp *runq_take(schedstate_percpu *spc) REQUIRES(spc->spc_mutex)
{
    lwp *l = spc->spc_lone;

    if (!l)
        return spc->spc_count == 0 ? nullptr : runq_take_listed(spc);
    spc->spc_lone = nullptr;
    spc->spc_count = 0;
    spc->spc_maxpriority = 0;
    return l;
}

/* A turn in ticks: the shorter the more wait, but whole for SCHED_RR. */
inline int turn_of(const schedstate_percpu *spc, const lwp *l)
{
    if (l->l_class == SCHED_RR)
        return sched_rrticks;
    return max(sched_rrticks / int(max(spc->spc_count, 1u)), 1);
}

/* Which priorities have anybody, 32 a word; the most urgent of a word is its lowest bit. */
std::uint32_t runq_bitmap(const schedstate_percpu *, int word);

/*
 * The thread slept in the kernel, and was urgent for that: no longer. True when somebody who waits
 * is more urgent now.
 */
inline bool give_up_kernel_priority(lwp *l)
{
    schedstate_percpu *spc = &l->l_cpu->ci_schedstate;

    l->l_kpriority = false;
    spc->spc_curpriority = lwp_eprio(l);
    /* Whoever an interrupt woke before that is on the queue by now. */
    return const_cast<volatile int &>(spc->spc_maxpriority) > spc->spc_curpriority;
}
