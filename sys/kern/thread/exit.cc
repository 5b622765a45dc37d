/*
 * The end of a thread. It becomes a zombie that somebody collects with lwp_wait(); of those
 * that nobody waits for, the process keeps the last for the next thread to take over.
 */
#include "kern/process/life/exit.h"
#include "abi/lwpctl.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/auth/kauth.h"
#include "kern/cpu/cpuset.h"
#include "kern/cpu/pcu.h"
#include "kern/hook/moments.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/life/emul.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/sched/preempt.h"
#include "kern/sched/run_time.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/signal/fate.h"
#include "kern/signal/signal.h"
#include "kern/thread/life.h"
#include "kern/thread/lwpctl.h"
#include "kern/thread/specific.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "machine/thread.h"
#include "uvm/glue.h"

void lwp_thread_cleanup(lwp *l)
{
    KASSERT(mutex_owned(l->l_proc->p_lock));
    mutex_exit(l->l_proc->p_lock);
    call_all(at_lwp_cleanup, l);
}

/* What the thread has that needs no lock to be given back. */
static void lwp_release_belongings(lwp *l)
{
    call_all(at_lwp_exit, l);
    call_all(at_lwp_dtor, l);
    lwp_finispecific(l);
    kauth_cred_free(l->l_cred);
    callout_destroy(&l->l_timeout_ch);
}

/* No thread will wait for this one: it takes the place of the one that ended before. */
static void become_spare(lwp *l, proc *p) LETS_GO(p->p_lock)
{
    for (;;) {
        lwp_drainrefs(l);
        if ((l->l_prflag & LPR_DETACHED) == 0)
            return;
        lwp *before = p->p_zomblwp;
        if (!before) {
            p->p_zomblwp = l;
            return;
        }
        p->p_zomblwp = nullptr;
        lwp_free(p, before, false);
        mutex_enter(p->p_lock);
    }
}

static void lwp_become_zombie(lwp *l, proc *p) RELEASES(p->p_lock)
{
    pcu_discard_all(l);
    lwp_lock(l);
    l->l_stat = LSZOMB;
    if (l->l_name)
        strlcpy(l->l_name, "(zombie)", LWP_NAME_SIZE);
    lwp_unlock(l);
    p->p_nrlwps--;
    if (p->p_nrlwps == 0)
        stop_if_nobody_runs(p);
    lwp_tell_waiters(p, l->l_lid);
    if (l->l_lwpctl)
        l->l_lwpctl->lc_curcpu = LWPCTL_CPU_EXITED;
    mutex_exit(p->p_lock);
}

/* The process's lock has two names here, by the process and by the thread. */
void lwp_exit(lwp *l) UNCHECKED_LOCKS
{
    proc *p = l->l_proc;
    const bool current = l == curlwp;

    KASSERT(current || (l->l_stat == LSIDL && l->l_target_cpu == NULL));
    KASSERTMSG(l->l_blcnt == 0, "kernel_lock leaked");

    mutex_enter(p->p_lock);
    if (p->p_nlwps - p->p_nzlwps == 1) {
        KASSERT(current);
        KASSERT(p != &proc0);
        exit1(l, 0, 0);
    }
    p->p_nzlwps++;
    lwp_thread_cleanup(l); /* releases the lock */
    if (p->p_emul && p->p_emul->e_lwp_exit)
        p->p_emul->e_lwp_exit(l);
    /* To tell its debugger, it may wait for memory, which takes the callout that is among these. */
    eventswitch_if(PSL_TRACELWP_EXIT, TRAP_LWP, PTRACE_LWP_EXIT, l->l_lid);
    lwp_release_belongings(l);

    mutex_enter(&proc_lock);
    list<lwp, &lwp::l_list>::remove(l);
    mutex_exit(&proc_lock);

    mutex_enter(p->p_lock);
    become_spare(l, p);
    if (has_signals(l) && next_fate(l) != fate::leave) /* otherwise the others go, too */
        offer_what_is_left(p, l);
    lwp_become_zombie(l, p); /* releases the lock */
    cpu_lwp_free(l, 0);
    if (!current)
        return;

    switch_away(l);
    panic("lwp_exit");
}

/* The thread's use of the machine counts for its process from now on. */
static void leave_usage(lwp *l) HAS_IT_ALONE
{
    proc *p = l->l_proc;

    const bintime used = lwp_run_time(l);
    bintime_add(&p->p_rtime, &used);
    p->p_pctcpu += l->l_pctcpu;
    l->l_ru.ru_nvcsw += l->l_ncsw - l->l_nivcsw;
    l->l_ru.ru_nivcsw += l->l_nivcsw;
    ruadd(&p->p_stats->p_ru, &l->l_ru);
}

static void leave_process(lwp *l, proc *p) RELEASES(p->p_lock)
{
    const lwpid_t lid = l->l_lid;

    if (p != &proc0 && p->p_nlwps != 1)
        chglwpcnt(kauth_cred_getuid(p->p_cred), -1);
    leave_usage(l);
    list<lwp, &lwp::l_sibling>::remove(l);
    p->p_nlwps--;
    p->p_nzlwps--;
    if (l->l_prflag & LPR_DETACHED)
        p->p_ndlwps--;
    lwp_tell_waiters(p, lid);
    mutex_exit(p->p_lock);

    mutex_guard guard(proc_lock);
    proc_free_lwpid(p, lid);
}

/* What a thread that nobody finds any more had beside its record. */
static void free_rest(lwp *l) HAS_IT_ALONE
{
    sigpend_discard(&l->l_sigpend);
    cv_destroy(&l->l_sigcv);
    cv_destroy(&l->l_waitcv);
    if (l->l_lwpctl)
        lwp_ctl_free(l);
    if (l->l_affinity) {
        kcpuset_unuse(l->l_affinity, nullptr);
        l->l_affinity = nullptr;
    }
    if (l->l_name)
        kmem_free_array(l->l_name, LWP_NAME_SIZE);
    cpu_lwp_free2(l);
    uvm_lwp_exit(l);
    KASSERT_TEXT(!l->l_pi_lenders, "SLIST_EMPTY(&l->l_pi_lenders)");
    KASSERT(l->l_inheritedprio == -1);
    KASSERT(l->l_blcnt == 0);
}

/* A search that still finds the thread by its number sees an idle one. */
static void make_idle(lwp *l)
{
    KASSERT(l != curlwp);

    /* The thread may still be on its way off another CPU. */
    while (*const_cast<volatile unsigned *>(&l->l_pflag) & LP_RUNNING)
        continue;
    membar_acquire();

    lwp_lock(l);
    l->l_stat = LSIDL;
    l->l_cpu = curcpu();
    lwp_unlock_to(l, l->l_cpu->ci_schedstate.spc_lwplock);
}

void lwp_free(proc *p, lwp *l, bool recycle)
{
    KASSERT(mutex_owned(p->p_lock));
    make_idle(l);
    leave_process(l, p);
    free_rest(l);
    if (!recycle)
        pool_cache_put(lwp_cache, l);
}

void lwp_free_last(lwp *l)
{
    make_idle(l);
    free_rest(l);
    pool_cache_put(lwp_cache, l);
}
