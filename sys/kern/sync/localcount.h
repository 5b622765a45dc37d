/*
 * A reference count that each CPU keeps for itself. Only the sum of all CPUs means anything,
 * and it is formed only by who waits for the last reference.
 */
#pragma once

#include "kern/sync/condvar.h"
#include <cstdint>

struct percpu;

struct localcount {
    std::int64_t *lc_totalp; /* null; while draining, the drainer's sum; then 1 */
    percpu *lc_pcpu;
};

extern "C" {
void localcount_init(localcount *);
void localcount_acquire(localcount *);
void localcount_release(localcount *, kcondvar *, kmutex *interlock) EXCLUDES(interlock);

void localcount_drain(localcount *, kcondvar *, kmutex *interlock)
    LETS_GO(interlock); /* wait for all references */
void localcount_fini(localcount *);
unsigned localcount_debug_refcnt(const localcount *);
}
