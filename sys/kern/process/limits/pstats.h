/* What a process has used, and since when it runs. */
#pragma once

#include "abi/resource.h"
#include "kern/base/annotations.h"
#include <array>

struct lwp;
struct proc;

struct pstats {
    rusage p_ru;
    rusage p_cru; /* of its children that were collected */
    std::array<itimerval, 3> p_timer;
    struct {
        vaddr_t pr_base; /* buffer of counters */
        std::uint32_t pr_size;
        std::uint32_t pr_off;
        std::uint32_t pr_scale;
        vaddr_t pr_addr; /* a sample that waits for the return to user mode */
        std::uint32_t pr_ticks;
    } p_prof;

    timeval p_start; /* by uptime */
};

extern "C" {
pstats *pstatscopy(const pstats *); /* for a child: nothing used yet */
void pstatsfree(pstats *);

/* When the process started, as the clock has it now: mostly it was set later. */
timeval start_time(const proc *);

/*
 * The time that the process has run: in its program, in the kernel, for interrupts, and all of
 * it. Any may be null.
 */
void calcru(proc *p, timeval *user, timeval *system, timeval *interrupt, timeval *total)
    REQUIRES(p->p_lock);

/* Add up times and counts; of the largest sizes the larger one. */
void ruadd(rusage *to, const rusage *more);
void rulwps(proc *p, rusage *) REQUIRES(p->p_lock); /* add that of its threads */
void ruspace(proc *);                               /* its sizes, from the address space */

int getrusage1(proc *, int who, rusage *); /* EINVAL */
}

void pstats_init();
