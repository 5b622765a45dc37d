/* The last look before a thread returns to user mode. */
#pragma once

#include "kern/base/assert.h"
#include "kern/thread/lwp.h"

extern "C" {
/*
 * Make the system call in the thread's frame: 0, an error number, ERESTART or EJUSTRETURN. The
 * first is written for the usual ones and leaves others to the second; only the way into the
 * kernel can call it.
 */
int syscall(lwp *, std::uint32_t status, std::uint32_t cause, vaddr_t pc);
int any_syscall(lwp *, std::uint32_t status, std::uint32_t cause, vaddr_t pc);
void syscall_error(lwp *, int error, vaddr_t pc); /* tell the program, or begin again at pc */
void mi_userret(lwp *);                           /* what every way back does */
void userret_schedule(lwp *);                     /* the end of a system call after which only a
                                                     better thread or a priority is pending */
int mips_singlestep(lwp *);                       /* stop at the next instruction; EFAULT */
}

/*
 * s0 to s8 in the frame are new. System calls return without loading them, as they preserve
 * them, unless ast() has to run.
 */
inline void md_frame_changed(lwp *l)
{
    l->l_md.md_astpending = 1;
}

/* The rare part: signals, a better thread, a priority to give back. */
void userret_work(lwp *);

inline void userret(lwp *l)
{
    const cpu_info *ci = l->l_cpu;
    const unsigned work = (l->l_flag & LW_USERRET) | ci->ci_want_resched | l->l_kpriority;
    const unsigned held = l->l_blcnt | l->l_psrefs | ci->ci_mtx_count;

    if (work | held)
        userret_work(l);
}
