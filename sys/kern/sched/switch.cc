/*
 * The context switch.
 *
 * It has two halves that run in different threads. The first puts the current thread where
 * it belongs, chooses the next and calls cpu_switchto(). The second runs in the next thread,
 * when its own earlier call returns: it releases the lock that the first thread left behind.
 *
 * From the first half to the end of the second the CPU counts one spin mutex as held, so that
 * interrupts stay out until the next thread has its own level back.
 */
#include "kern/sched/switch.h"
#include "abi/lwpctl.h"
#include "kern/base/system.h"
#include "kern/cpu/pcu.h"
#include "kern/print/printf.h"
#include "kern/process/proc.h"
#include "kern/sched/run_time.h"
#include "kern/sched/sched.h"
#include "kern/sched/softint.h"
#include "machine/thread.h"
#include "uvm/pmap/pmap.h"

void switch_finish(lwp *previous)
{
    kmutex *lock = previous->l_mutex;

    KASSERT((previous->l_pflag & LP_RUNNING) != 0);
    KASSERT(curcpu()->ci_mtx_count == -1);
    /* The thread that waits to free a zombie may do so as soon as the flag is gone. */
    membar_release();
    previous->l_pflag &= ~LP_RUNNING;
    lock->mtx_lock = 0;
    curcpu()->ci_mtx_count = 0;
}

/* From the CPU to its run queue. */
static inline void switch_requeue(lwp *l, schedstate_percpu *spc)
{
    KASSERT((l->l_flag & LW_IDLE) == 0);
    KASSERT(lwp_locked(l, spc->spc_lwplock));

    l->l_stat = LSRUN;
    l->l_mutex = spc->spc_mutex;
    sched_enqueue(l);
    sched_preempted(l);
    if (__builtin_expect(l->l_target_cpu != nullptr, 0) && (l->l_pflag & LP_BOUND) == 0)
        spc->spc_migrating = l;
}

/* Take the best thread off the run queue, or the idle thread. */
static inline lwp *choose_next_lwp(cpu_info *ci)
{
    schedstate_percpu *spc = &ci->ci_schedstate;
    const int best = spc->spc_maxpriority;
    lwp *next = sched_nextlwp();

    if (__builtin_expect(next != nullptr, 1)) {
        KASSERT(next->l_cpu == ci);
        next->l_stat = LSONPROC;
        next->l_mutex = spc->spc_lwplock;
        spc->spc_curpriority = best;
        spc->spc_flags &= ~(SPCF_SEENRR | SPCF_SHOULDYIELD | SPCF_IDLE);
    } else {
        next = ci->ci_data.cpu_idlelwp;
        spc->spc_curpriority = PRI_IDLE;
        spc->spc_flags = (spc->spc_flags & ~(SPCF_SEENRR | SPCF_SHOULDYIELD)) | SPCF_IDLE;
    }
    next->l_pflag |= LP_RUNNING;

    /* Soft interrupts that wait use the same word to be noticed. */
    if (ci->ci_softints == 0)
        ci->ci_want_resched = 0;
    return next;
}

/* Whoever wants the mutex next would find it held by a thread that does not run. */
[[gnu::cold, gnu::noinline]] static void check_held_mutexes(const lwp *l, cpu_info *ci)
{
    if (!panicstr)
        printf("lwp %p holds the spin mutex %p and goes to sleep for \"%s\"\n", (const void *)l,
               (const void *)ci->ci_mtx_first, l->l_wchan ? l->l_wmesg : "");
    KASSERTMSG(ci->ci_mtx_count == -1,
               "%s: cpu%u: ci_mtx_count (%d) != -1 (block with spin-mutex held)", "mi_switch",
               ci->ci_data.cpu_index, ci->ci_mtx_count);
    ci->ci_mtx_count = -1;
}

/* Both halves, for a thread that does give up the CPU. */
static inline void switch_to(lwp *l, lwp *next, cpu_info *ci, bool returning)
{
    schedstate_percpu *spc = &ci->ci_schedstate;

    ci->ci_data.cpu_nswtch++;
    l->l_ncsw++;
    if (l->l_pflag & LP_PREEMPTING) {
        l->l_nivcsw++;
        l->l_pflag &= ~LP_PREEMPTING;
    }
    if (__builtin_expect(ci->ci_mtx_count != -1, 0))
        check_held_mutexes(l, ci);
    KASSERT_TEXT(ci->ci_data.cpu_psz_read_depth == 0, "pserialize_not_in_read_section()");
    const int level = ci->ci_mtx_oldspl;

    if (l->l_lwpctl)
        l->l_lwpctl->lc_curcpu = l->l_stat == LSZOMB ? LWPCTL_CPU_EXITED : LWPCTL_CPU_NONE;

    /* Only the thread's own lock stays held; and not even that if nobody comes to release it. */
    if (l->l_mutex == spc->spc_mutex)
        spc->spc_lwplock->mtx_lock = 0;
    else
        runq_unlock(spc);
    if (returning) {
        l->l_pflag &= ~LP_RUNNING;
        l->l_mutex->mtx_lock = 0;
    }

    switch_finish(cpu_switchto(l, next, returning));
    KASSERTMSG(l == curlwp, "l %p curlwp %p", (void *)l, (void *)curlwp);
    pmap_switch(l);
    if (l->l_pcu_valid)
        pcu_switchpoint(l);

    if (l->l_lwpctl) {
        l->l_lwpctl->lc_curcpu = ci->ci_data.cpu_index;
        l->l_lwpctl->lc_pctr++;
    }
    splx(level);
}

/* A soft interrupt that blocks gives the CPU back to the thread it interrupted. */
[[gnu::noinline]] static void switch_to_interrupted(lwp *l, cpu_info *ci)
{
    lwp *interrupted = l->l_switchto;

    KASSERT((l->l_pflag & LP_INTR) != 0);
    softint_block(l);
    if (l->l_pflag & LP_TIMEINTR)
        updatertime(l, cpu_counter32());
    l->l_switchto = nullptr;
    if (l->l_stat == LSONPROC)
        switch_requeue(l, &ci->ci_schedstate);
    l->l_dopreempt = 0;
    switch_to(l, interrupted, ci, true);
}

void mi_switch(lwp *l)
{
    cpu_info *ci = l->l_cpu;
    schedstate_percpu *spc = &ci->ci_schedstate;

    KASSERT(lwp_locked(l, NULL));
    KASSERTMSG(l->l_blcnt == 0, "kernel_lock leaked");
    KASSERTMSG(l == curlwp, "l %p curlwp %p", (void *)l, (void *)curlwp);
    runq_lock(spc);

    if (__builtin_expect(l->l_switchto != nullptr, 0)) {
        switch_to_interrupted(l, ci);
        return;
    }
    if (l->l_stat == LSONPROC)
        switch_requeue(l, spc);
    lwp *next = choose_next_lwp(ci);

    const std::uint32_t now = cpu_counter32();
    updatertime(l, now);
    next->l_stime = now;
    ci->ci_data.cpu_onproc = next;
    l->l_dopreempt = 0; /* requests are made under `spc_mutex` */

    if (__builtin_expect(l != next, 1)) {
        switch_to(l, next, ci, false);
    } else {
        /* Nothing better to run. */
        runq_unlock(spc);
        l->l_pflag &= ~LP_PREEMPTING;
        lwp_unlock(l);
    }
    KASSERT_TEXT(l->l_stat == LSONPROC || (l->l_flag & LW_IDLE),
                 "(l->l_flag & LW_IDLE) != 0 || l->l_stat == LSONPROC");
}

void switch_away(lwp *l)
{
    lwp_lock(l);
    mi_switch(l);
}

void yield()
{
    lwp *l = curlwp;

    lwp_lock(l);
    KASSERT(lwp_locked(l, l->l_cpu->ci_schedstate.spc_lwplock));
    KASSERT(l->l_stat == LSONPROC);
    l->l_kpriority = false;
    mi_switch(l);
}

void preempt()
{
    lwp *l = curlwp;
    schedstate_percpu *spc = &l->l_cpu->ci_schedstate;

    lwp_lock(l);
    KASSERT_TEXT(lwp_locked(l, spc->spc_lwplock),
                 "lwp_locked(l, l->l_cpu->ci_schedstate.spc_lwplock)");
    KASSERT(l->l_stat == LSONPROC);
    if (spc->spc_flags & SPCF_SHOULDYIELD)
        l->l_kpriority = false;
    l->l_pflag |= LP_PREEMPTING;
    mi_switch(l);
}
