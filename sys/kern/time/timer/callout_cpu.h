/*
 * A CPU's callouts, on a timing wheel of four wheels with 256 buckets each.
 *
 * A callout stands in the first wheel when it is due within 256 ticks, in the second within
 * 65536, and so on; a bucket of a higher wheel covers a whole turn of the wheel below. A
 * tick only moves the buckets whose time has come to the work list. The clock soft interrupt
 * works through that list: it runs what is due and puts the rest into the bucket that fits
 * by now. Callouts enter through the same list, so scheduling one never looks at the wheel.
 */
#pragma once

#include "kern/base/evcnt.h"
#include "kern/sync/sleepq.h"
#include "kern/time/timer/callout.h"

inline constexpr unsigned CALLOUT_BUCKETS = 256; /* in one wheel */
inline constexpr unsigned CALLOUT_WHEELS = 4;

/* What is scheduled though nobody heeds it may fire so often in a tick; the plan goes so far. */
inline constexpr unsigned UNHEEDED_IN_TICK = 32;
inline constexpr unsigned UNHEEDED_TICKS = 256;

/* `c_flags`, beside those that callers pass. */
enum : unsigned {
    CALLOUT_BOUND = 0x1,    /* stays with its CPU */
    CALLOUT_PENDING = 0x2,  /* on a list */
    CALLOUT_FIRED = 0x4,    /* has run, or runs, since it was last scheduled */
    CALLOUT_INVOKING = 0x8, /* and its handler has not said that it knows */
};

struct callout_cpu {
    kmutex cc_lock;   /* of all callouts that it owns; the clock interrupt takes it */
    sleepq cc_sleepq; /* threads that wait for a running handler */
    unsigned cc_nwait GUARDED_BY(cc_lock); /* threads that wait for a running handler */
    unsigned cc_ticks GUARDED_BY(cc_lock);
    lwp *cc_lwp GUARDED_BY(cc_lock);        /* runs handlers at the moment, or null */
    callout *cc_active GUARDED_BY(cc_lock); /* whose handler runs; may be freed already */
    evcnt cc_ev_late;
    evcnt cc_ev_block;
    struct {
        unsigned tick;
        unsigned count;
    } cc_unheeded[UNHEEDED_TICKS];
    callout_link cc_todo GUARDED_BY(cc_lock);
    callout_link cc_wheel[CALLOUT_WHEELS * CALLOUT_BUCKETS] GUARDED_BY(cc_lock);
    char cc_name1[12];
    char cc_name2[12];
    cpu_info *cc_cpu;
};

void callout_cpu_setup(callout_cpu *);

/* A tick passes; true when there is something on the work list. */
bool callout_cpu_tick(callout_cpu *);

/* Work through the list. The caller is the thread that handlers run in. */
void callout_cpu_run(callout_cpu *);
