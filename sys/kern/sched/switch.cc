/*
 * The context switch.
 *
 * It has two halves that run in different threads. The first puts the current thread where
 * it belongs, chooses the next and calls cpu_switchto(). The second runs in the next thread,
 * when its own earlier call returns: it releases the lock that the first thread left behind.
 *
 * Both run queue and current thread are locked in the first half, and with the queue every thread
 * on it. The tool that checks locks cannot know that.
 *
 * From the first half to the end of the second the CPU counts one spin mutex as held, so that
 * interrupts stay out until the next thread has its own level back.
 */
#include "kern/sched/switch.h"
#include "abi/lwpctl.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/cpu/pcu.h"
#include "kern/hook/moments.h"
#include "kern/sched/run_time.h"
#include "kern/sched/runq.h"
#include "kern/sched/softint.h"
#include "kern/time/clock/ticks.h"
#include "machine/thread.h"
#include "uvm/pmap/pmap.h"

/* Null if there is nobody, or somebody whom the idle thread has to move to another CPU first. */
static inline lwp *sched_nextlwp(schedstate_percpu *spc) UNCHECKED_LOCKS
{
    const int priority = spc->spc_maxpriority;
    lwp *next = (spc->spc_migrating != nullptr) ? nullptr : runq_take(spc);

    if (next) {
        next->l_stat = LSONPROC;
        next->l_mutex = spc->spc_lwplock;
        spc->spc_curpriority = priority;
        spc->spc_flags &= ~(SPCF_SEENRR | SPCF_SHOULDYIELD | SPCF_IDLE);
        sched_oncpu(next);
    }
    return next;
}

static lwp *choose_idle_lwp(cpu_info *ci)
{
    schedstate_percpu *spc = &ci->ci_schedstate;

    spc->spc_curpriority = PRI_IDLE;
    spc->spc_flags = (spc->spc_flags & ~(SPCF_SEENRR | SPCF_SHOULDYIELD)) | SPCF_IDLE;
    return ci->ci_data.cpu_idlelwp;
}

static inline lwp *choose_next_lwp(cpu_info *ci)
{
    lwp *next = sched_nextlwp(&ci->ci_schedstate);

    if (!next)
        next = choose_idle_lwp(ci);
    next->l_pflag |= LP_RUNNING;

    /* Soft interrupts that wait use the same word to be noticed. */
    if (ci->ci_softints == 0)
        ci->ci_want_resched = 0;
    return next;
}

/* The thread stays runnable: it goes to the run queue, and may come straight back. */
[[gnu::noinline]] static lwp *make_way(lwp *l, cpu_info *ci) UNCHECKED_LOCKS
{
    schedstate_percpu *spc = &ci->ci_schedstate;
    const int priority = lwp_eprio(l);

    KASSERT(l->l_mutex == spc->spc_lwplock);
    l->l_stat = LSRUN;
    l->l_mutex = spc->spc_mutex;
    if (l->l_target_cpu != nullptr && (l->l_pflag & LP_BOUND) == 0)
        spc->spc_migrating = l;
    sched_preempted(l);

    /* A more urgent one leaves the queue first, which is shorter then. */
    lwp *next = spc->spc_maxpriority > priority ? choose_next_lwp(ci) : nullptr;
    runq_put(spc, l, priority);
    return next ? next : choose_next_lwp(ci);
}

/* The time so far is the current thread's, and what follows the next one's. */
static inline void switch_time(lwp *l, lwp *next) UNCHECKED_LOCKS
{
    const unsigned ticks = getticks();

    next->l_stime = l->l_stime;
    l->l_rticksum += ticks - l->l_rticks;
    next->l_rticks = ticks;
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

/* The end of the first half: of the locks, only the thread's own one stays held. */
static inline void switch_leave(lwp *l, cpu_info *ci) REQUIRES(l)
{
    schedstate_percpu *spc = &ci->ci_schedstate;

    if (ci->ci_mtx_count != -1)
        check_held_mutexes(l, ci);
    KASSERT_TEXT(ci->ci_data.cpu_psz_read_depth == 0, "pserialize_not_in_read_section()");
    ci->ci_data.cpu_nswtch++;
    l->l_ncsw++;
    if (l->l_pflag & LP_PREEMPTING) {
        l->l_nivcsw++;
        l->l_pflag &= ~LP_PREEMPTING;
    }
    if (l->l_lwpctl)
        l->l_lwpctl->lc_curcpu = l->l_stat == LSZOMB ? LWPCTL_CPU_EXITED : LWPCTL_CPU_NONE;

    kmutex *other = l->l_mutex == spc->spc_mutex ? spc->spc_lwplock : spc->spc_mutex;
    other->mtx_lock = 0;
}

void switch_finish(lwp *previous)
{
    cpu_info *ci = curcpu();
    kmutex *lock = previous->l_mutex;

    KASSERT((previous->l_pflag & LP_RUNNING) != 0);
    KASSERT(ci->ci_mtx_count == -1);
    /* The thread that waits to free a zombie may do so as soon as the flag is gone. */
    membar_release();
    previous->l_pflag &= ~LP_RUNNING;
    lock->mtx_lock = 0;
    ci->ci_mtx_count = 0;
    pmap_switch(curlwp);
}

/* The second half, in the thread that goes on, at the level that it had. */
static inline void switch_resume(lwp *previous, int level)
{
    switch_finish(previous);

    lwp *l = curlwp;
    if (l->l_pcu_valid)
        pcu_switchpoint(l);
    if (l->l_lwpctl) {
        l->l_lwpctl->lc_curcpu = l->l_cpu->ci_data.cpu_index;
        l->l_lwpctl->lc_pctr++;
    }
    splx(level);
}

/*
 * A soft interrupt that blocks gives the CPU back to the thread it interrupted. That one does not
 * go on in the second half, so nobody would release the lock.
 */
[[gnu::noinline]] static void switch_to_interrupted(lwp *l, cpu_info *ci) REQUIRES(l)
{
    lwp *interrupted = l->l_switchto;
    const int level = ci->ci_mtx_oldspl;

    KASSERT((l->l_pflag & LP_INTR) != 0);
    softint_block(l);
    if (l->l_pflag & LP_TIMEINTR)
        updatertime(l, cpu_counter32());
    l->l_switchto = nullptr;
    if (l->l_stat == LSONPROC) {
        l->l_stat = LSRUN;
        l->l_mutex = ci->ci_schedstate.spc_mutex;
        sched_enqueue(l);
    }
    l->l_dopreempt = 0;

    switch_leave(l, ci);
    l->l_pflag &= ~LP_RUNNING;
    l->l_mutex->mtx_lock = 0;
    switch_resume(cpu_switchto(l, interrupted, true), level);
}

/* The thread that was switched to releases the lock of the one before. */
void mi_switch(lwp *l) UNCHECKED_LOCKS
{
    cpu_info *ci = l->l_cpu;
    schedstate_percpu *spc = &ci->ci_schedstate;

    KASSERT(lwp_locked(l, NULL));
    KASSERTMSG(l->l_blcnt == 0, "kernel_lock leaked");
    KASSERTMSG(l == curlwp, "l %p curlwp %p", (void *)l, (void *)curlwp);
    runq_lock(spc);

    if (l->l_switchto != nullptr) {
        switch_to_interrupted(l, ci);
        return;
    }
    updatertime(l, cpu_counter32()); /* the run queue asks what is left of its slice */
    lwp *next = l->l_stat == LSONPROC ? make_way(l, ci) : choose_next_lwp(ci);
    switch_time(l, next);
    ci->ci_data.cpu_onproc = next;
    l->l_dopreempt = 0; /* requests are made under `spc_mutex` */

    if (l == next) {
        /* Nothing better to run. */
        runq_unlock(spc);
        l->l_pflag &= ~LP_PREEMPTING;
        lwp_unlock(l);
        return;
    }
    const int level = ci->ci_mtx_oldspl;
    switch_leave(l, ci);
    switch_resume(cpu_switchto(l, next, false), level);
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

    lwp_lock(l);
    KASSERT(l->l_stat == LSONPROC);
    /*
     * A long call would keep it for as long as others interrupt it, and nobody else would run. But
     * while some program computes, who is less urgent would not leave what others wait for.
     */
    l->l_kpriority = has_what_others_need(l);
    l->l_pflag |= LP_PREEMPTING;
    mi_switch(l);
}

void end_part_of_call()
{
    if (preempt_needed() || give_up_kernel_priority(curlwp))
        preempt();
}
