/*
 * Reads and changes nice values for one process, a process group or all processes of a user. Both
 * system calls take proc_lock and give for_each_meant a callback to run on the processes chosen.
 * The reader's callback keeps the smallest value it meets; the writer's takes the process's p_lock
 * and calls donice, which checks the caller's rights before the scheduler gets the value.
 */
#include "kern/process/limits/priority.h"
#include "abi/errno.h"
#include "abi/resource.h"
#include "kern/auth/kauth.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/process/syscalls.h"
#include "kern/sched/sched.h"
#include "kern/thread/head.h"

int donice(lwp *l, proc *p, int n)
{
    kauth_cred *cred = cred_of(l);

    KASSERT_TEXT(mutex_owned(p->p_lock), "mutex_owned(chgp->p_lock)");
    const uid_t target = kauth_cred_geteuid(p->p_cred);
    if (kauth_cred_geteuid(cred) != 0 && kauth_cred_getuid(cred) != 0 &&
        kauth_cred_geteuid(cred) != target && kauth_cred_getuid(cred) != target)
        return EPERM;

    // Clamped and shifted before the authorization, because the listener compares the number with
    // p_nice, which counts from 0: 100 becomes 20, then 40; -50 becomes -20, then 0.
    n = (n > PRIO_MAX ? int{PRIO_MAX} : n < PRIO_MIN ? int{PRIO_MIN} : n) + NZERO;
    if (kauth_authorize_process(cred, KAUTH_PROCESS_NICE, p, KAUTH_ARG(n)))
        return EACCES;
    sched_nice(p, n);
    return 0;
}

/*
 * Call the function for each process that is meant, with proc_lock held, until one call fails.
 * ESRCH: there is none.
 */
template <class Function>
static int for_each_meant(lwp *l, int which, int who, Function function) REQUIRES(proc_lock)
{
    // Stays so when a group or user has no process; the first call replaces it.
    int error = ESRCH;

    switch (which) {
    case PRIO_PROCESS: {
        proc *p = who == 0 ? proc_of(l) : proc_find(who);
        return p ? function(p) : ESRCH;
    }
    case PRIO_PGRP: {
        const pgrp *group = who == 0 ? proc_of(l)->p_pgrp : pgrp_find(who);
        if (!group)
            return ESRCH;
        for (proc &p : group->pg_members)
            if ((error = function(&p)))
                return error;
        return error;
    }
    case PRIO_USER: {
        const uid_t uid = who == 0 ? kauth_cred_geteuid(cred_of(l)) : uid_t(who);
        for (proc &p : allproc) {
            if (p.p_flag & PK_MARKER)
                continue;
            // Held only to look at the credential: the callback that sets a value takes p_lock
            // itself.
            mutex_enter(p.p_lock);
            const bool match = kauth_cred_geteuid(p.p_cred) == uid;
            mutex_exit(p.p_lock);
            if (match && (error = function(&p)))
                return error;
        }
        return error;
    }
    default:
        return EINVAL;
    }
}

int sys_getpriority(lwp *l, const sys_getpriority_args *uap, register_t *retval)
{
    // One above the largest p_nice, so that any process found replaces it.
    int lowest = NZERO + PRIO_MAX + 1;

    mutex_guard guard(proc_lock);
    const int error = for_each_meant(l, uap->which, uap->who, [&](const proc *p) {
        if (p->p_nice < lowest)
            lowest = p->p_nice;
        return 0;
    });
    if (error == 0)
        *retval = lowest - NZERO;
    return error;
}

int sys_setpriority(lwp *l, const sys_setpriority_args *uap, register_t *)
{
    mutex_guard guard(proc_lock);
    // A failure ends the walk, but processes changed before it keep their new value.
    return for_each_meant(l, uap->which, uap->who, [=](proc *p) {
        mutex_guard process_guard(*p->p_lock);
        return donice(l, p, uap->prio);
    });
}
