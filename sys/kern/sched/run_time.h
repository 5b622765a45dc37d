/*
 * How long threads have run, in steps of the CPU's counter: it is read at every switch, and that
 * alone is little enough to pay. A thread that runs on is charged once in a time slice, so that
 * the counter never comes round unseen.
 */
#pragma once

#include "kern/thread/lwp.h"
#include "machine/cpu_counter.h"

/* Charge the thread for the time until now. The idle thread's counts for nobody. */
inline void updatertime(lwp *l, std::uint32_t now) REQUIRES(l)
{
    if ((l->l_flag & LW_IDLE) == 0)
        l->l_rtime += now - l->l_stime;
    l->l_stime = now;
}

/* All its time. Of a soft interrupt only what is measured counts. */
inline bintime lwp_run_time(const lwp *l) REQUIRES(l)
{
    std::uint64_t counts = l->l_rtime;

    if ((l->l_pflag & LP_RUNNING) && (l->l_pflag & (LP_INTR | LP_TIMEINTR)) != LP_INTR)
        counts += cpu_counter32() - l->l_stime;
    return bintime_of(counts, curcpu()->ci_cctr_freq);
}
