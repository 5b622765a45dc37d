/*
 * The context switch.
 *
 * It has two halves that run in different threads. The first puts the current thread where
 * it belongs, chooses the next and calls cpu_switchto(). The second runs in the next thread,
 * when its own earlier call returns: it releases the lock that the first thread left behind.
 *
 * Between the halves `ci_mtx_count` is one too low, so that this release does not let
 * interrupts in before the new thread has its own level back.
 */
#include "kern/sched/switch.h"
#include "abi/lwpctl.h"
#include "kern/base/system.h"
#include "kern/cpu/pcu.h"
#include "kern/print/printf.h"
#include "kern/process/proc.h"
#include "kern/sched/sched.h"
#include "kern/sched/softint.h"
#include "kern/time/timecounter.h"
#include "machine/atomic.h"
#include "machine/thread.h"
#include "uvm/pmap/pmap.h"

void updatertime(lwp *l, const bintime *now)
{
    if (__builtin_expect(l->l_flag & LW_IDLE, 0))
        return;
    bintime_add(&l->l_rtime, now);
    bintime_sub(&l->l_rtime, &l->l_stime);
}

void switch_finish(lwp *previous)
{
    kmutex *lock = previous->l_mutex;

    KASSERT((previous->l_pflag & LP_RUNNING) != 0);
    /* The thread that waits to free a zombie may do so as soon as the flag is gone. */
    if (previous->l_stat == LSZOMB)
        membar_release();
    previous->l_pflag &= ~LP_RUNNING;
    mutex_spin_exit(lock);
}

/* From the CPU to its run queue. */
static void switch_requeue(lwp *l, schedstate_percpu *spc)
{
    KASSERT((l->l_flag & LW_IDLE) == 0);
    KASSERT(lwp_locked(l, spc->spc_lwplock));

    l->l_stat = LSRUN;
    lwp_setlock(l, spc->spc_mutex);
    sched_enqueue(l);
    sched_preempted(l);
    if (__builtin_expect(l->l_target_cpu != nullptr, 0) && (l->l_pflag & LP_BOUND) == 0)
        spc->spc_migrating = l;
}

/* Take the best thread off the run queue, or the idle thread. */
static lwp *choose_next_lwp(cpu_info *ci)
{
    schedstate_percpu *spc = &ci->ci_schedstate;
    const int best = spc->spc_maxpriority;
    lwp *next = sched_nextlwp();

    if (next) {
        KASSERT(next->l_cpu == ci);
        next->l_pflag |= LP_RUNNING;
        next->l_stat = LSONPROC;
        spc->spc_curpriority = best;
        spc->spc_flags &= ~(SPCF_SEENRR | SPCF_SHOULDYIELD | SPCF_IDLE);
        lwp_setlock(next, spc->spc_lwplock);
    } else {
        next = ci->ci_data.cpu_idlelwp;
        next->l_pflag |= LP_RUNNING;
        spc->spc_curpriority = PRI_IDLE;
        spc->spc_flags = (spc->spc_flags & ~(SPCF_SEENRR | SPCF_SHOULDYIELD)) | SPCF_IDLE;
    }

    /* Soft interrupts that wait use the same word to be noticed. */
    if (ci->ci_softints == 0)
        ci->ci_want_resched = 0;
    return next;
}

/* Whoever wants the mutex next would find it held by a thread that does not run. */
[[gnu::cold, gnu::noinline]] static void check_held_mutexes(const lwp *l, const cpu_info *ci)
{
    if (!panicstr)
        printf("lwp %p holds the spin mutex %p and goes to sleep for \"%s\"\n", (const void *)l,
               (const void *)ci->ci_mtx_first, l->l_wchan ? l->l_wmesg : "");
    KASSERTMSG(ci->ci_mtx_count == -1,
               "%s: cpu%u: ci_mtx_count (%d) != -1 (block with spin-mutex held)", "mi_switch",
               ci->ci_data.cpu_index, ci->ci_mtx_count);
}

/* Both halves, for a thread that does give up the CPU. */
static void switch_to(lwp *l, lwp *next, cpu_info *ci, bool returning)
{
    schedstate_percpu *spc = &ci->ci_schedstate;

    /* Only the thread's own lock stays held. */
    mutex_spin_exit(l->l_mutex == spc->spc_mutex ? spc->spc_lwplock : spc->spc_mutex);

    ci->ci_data.cpu_nswtch++;
    l->l_ncsw++;
    if (l->l_pflag & LP_PREEMPTING) {
        l->l_nivcsw++;
        l->l_pflag &= ~LP_PREEMPTING;
    }

    if (__builtin_expect(ci->ci_mtx_count != -1, 0))
        check_held_mutexes(l, ci);
    const int level = ci->ci_mtx_oldspl;
    ci->ci_mtx_count = -2;

    if (l->l_lwpctl)
        l->l_lwpctl->lc_curcpu = l->l_stat == LSZOMB ? LWPCTL_CPU_EXITED : LWPCTL_CPU_NONE;

    if (returning) {
        /* The interrupted thread does not go on in the second half. */
        l->l_pflag &= ~LP_RUNNING;
        lwp_unlock(l);
    } else {
        pmap_deactivate(l);
    }
    KASSERT_TEXT(ci->ci_data.cpu_psz_read_depth == 0, "pserialize_not_in_read_section()");

    lwp *previous = cpu_switchto(l, next, returning);

    KASSERTMSG(l == curlwp, "l %p curlwp %p", (void *)l, (void *)curlwp);
    KASSERT_TEXT(previous, "prevlwp != NULL");
    KASSERT(l->l_cpu == ci);
    KASSERT(ci->ci_mtx_count == -2);
    switch_finish(previous);
    pmap_activate(l);
    if (l->l_pcu_valid)
        pcu_switchpoint(l);

    if (l->l_lwpctl) {
        l->l_lwpctl->lc_curcpu = ci->ci_data.cpu_index;
        l->l_lwpctl->lc_pctr++;
    }
    KASSERT(ci->ci_mtx_count == -1);
    ci->ci_mtx_count = 0;
    splx(level);
}

void mi_switch(lwp *l)
{
    cpu_info *ci = l->l_cpu;
    schedstate_percpu *spc = &ci->ci_schedstate;
    lwp *next = nullptr;
    bool returning = false;
    bintime now;

    KASSERT(lwp_locked(l, NULL));
    KASSERT_TEXT(spc->spc_mutex->mtx_lock, "mutex_owned(curcpu()->ci_schedstate.spc_mutex)");
    KASSERTMSG(l->l_blcnt == 0, "kernel_lock leaked");
    KASSERTMSG(l == curlwp, "l %p curlwp %p", (void *)l, (void *)curlwp);
    KASSERT((l->l_pflag & LP_RUNNING) != 0);
    binuptime(&now);

    /* A soft interrupt that blocks gives the CPU back to the thread it interrupted. */
    if (__builtin_expect(l->l_switchto != nullptr, 0)) {
        if (l->l_pflag & LP_INTR) {
            returning = true;
            softint_block(l);
            if (l->l_pflag & LP_TIMEINTR)
                updatertime(l, &now);
        }
        next = l->l_switchto;
        l->l_switchto = nullptr;
    }

    if (l->l_stat == LSONPROC && l != next)
        switch_requeue(l, spc);
    if (!next)
        next = choose_next_lwp(ci);

    if (!returning) {
        updatertime(l, &now);
        next->l_stime = now;
        ci->ci_data.cpu_onproc = next;
    }
    l->l_dopreempt = 0; /* requests are made under `spc_mutex` */

    if (l != next) {
        switch_to(l, next, ci, returning);
    } else {
        /* Nothing better to run. */
        mutex_spin_exit(spc->spc_mutex);
        l->l_pflag &= ~LP_PREEMPTING;
        lwp_unlock(l);
    }
    KASSERTMSG(l == curlwp, "l %p curlwp %p", (void *)l, (void *)curlwp);
    KASSERT_TEXT(l->l_stat == LSONPROC || (l->l_flag & LW_IDLE),
                 "(l->l_flag & LW_IDLE) != 0 || l->l_stat == LSONPROC");
}

void switch_away(lwp *l)
{
    lwp_lock(l);
    mutex_spin_enter(l->l_cpu->ci_schedstate.spc_mutex);
    mi_switch(l);
}

void yield()
{
    lwp *l = curlwp;

    lwp_lock(l);
    KASSERT(lwp_locked(l, l->l_cpu->ci_schedstate.spc_lwplock));
    KASSERT(l->l_stat == LSONPROC);
    l->l_kpriority = false;
    mutex_spin_enter(l->l_cpu->ci_schedstate.spc_mutex);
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
    mutex_spin_enter(spc->spc_mutex);
    mi_switch(l);
}
