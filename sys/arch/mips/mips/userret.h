/* The last look before a thread returns to user mode. */
#pragma once

#include "kern/process/lwp.h"
#include "kern/start/assert.h"

extern "C" {
void mi_userret(lwp *);        /* what every way back does */
void cpu_spawn_return(lwp *);
int mips_singlestep(lwp *); /* stop at the next instruction; EFAULT */
}

/* The rare part: signals, a better thread, a priority to give back. */
void userret_work(lwp *);

inline void userret(lwp *l)
{
    const cpu_info *ci = l->l_cpu;

    if (__builtin_expect(
            (l->l_flag & LW_USERRET) != 0 || ci->ci_want_resched != 0 || l->l_kpriority, 0))
        userret_work(l);
    /* Nothing that the kernel holds may come along. */
    KASSERT((l->l_blcnt | l->l_psrefs | ci->ci_mtx_count) == 0);
}
