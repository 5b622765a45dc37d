/* The last of a process: its record, and what its parent gets to know and to pay for. */
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/hook/moments.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/life/exit.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/limits/limits.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/sched/sched.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "machine/atomic.h"
#include <utility>

/* The debugger has seen the end; now it is the turn of whoever it took the process from. */
[[gnu::noinline]] static void return_to_parent(proc *p) RELEASES(proc_lock)
{
    proc *original = std::exchange(p->p_opptr, nullptr);

    mutex_enter(p->p_lock);
    p->p_slflag &= ~(PSL_TRACED | PSL_SYSCALL);
    mutex_exit(p->p_lock);
    proc_reparent(p, original ? original : initproc);
    tell_who_collects(p);
    cv_broadcast(&p->p_pptr->p_waitcv);
    mutex_exit(&proc_lock);
}

/* What a process and its children used counts as used by its parent's children. */
static void settle_usage(proc *p, const lwp *l, wrusage *wru) REQUIRES(proc_lock)
{
    pstats *used = p->p_stats;
    proc *parent = p->p_pptr;

    used->p_ru.ru_nvcsw += l->l_ncsw - l->l_nivcsw;
    used->p_ru.ru_nivcsw += l->l_nivcsw;
    ruadd(&used->p_ru, &l->l_ru);
    if (wru)
        *wru = {used->p_ru, used->p_cru};
    ruadd(&used->p_ru, &used->p_cru);
    mutex_guard guard(*parent->p_lock);
    ruadd(&parent->p_stats->p_cru, &used->p_ru);
}

static void release_rest(proc *p, lwp *l)
{
    kauth_cred *cached = l->l_cred;

    lwp_free_last(l);
    chgproccnt(kauth_cred_getuid(p->p_cred), -1);
    lim_free(p->p_limit);
    pstatsfree(p->p_stats);
    kauth_cred_free(p->p_cred);
    kauth_cred_free(cached);
    call_all(at_process_free, p);
    if (p->p_path)
        kmem_strfree(p->p_path);

    mutex_destroy(&p->p_auxlock);
    mutex_destroy(&p->p_stmutex);
    mutex_obj_free(p->p_lock);
    cv_destroy(&p->p_waitcv);
    cv_destroy(&p->p_lwpcv);
    rw_destroy(&p->p_reflock);
    proc_free_mem(p);
}

/* Without p_lock: the threads of a zombie change no more. */
void proc_free(proc *p, wrusage *wru) UNCHECKED_LOCKS
{
    proc *parent = p->p_pptr;
    lwp *l = p->p_lwps.first();

    KASSERT(mutex_owned(&proc_lock));
    KASSERT(p->p_nlwps == 1 && p->p_nzlwps == 1 && p->p_nrlwps == 0);
    KASSERT(p->p_stat == SZOMB);

    if ((p->p_slflag & PSL_TRACED) && p->p_opptr != parent) {
        if (wru)
            *wru = {p->p_stats->p_ru, p->p_stats->p_cru};
        return_to_parent(p); /* releases the lock */
        return;
    }

    sched_proc_exit(parent, p);
    settle_usage(p, l, wru);
    p->p_xsig = 0;
    p->p_xexit = 0;
    p->p_stat = SIDL;
    list<proc, &proc::p_list>::remove(p);
    list<proc, &proc::p_sibling>::remove(p);
    parent->p_nstopchild--;
    proc_free_pid(p->p_pid);
    atomic_dec_uint(&nprocs);
    proc_leavepgrp(p); /* releases the lock */
    release_rest(p, l);
}
