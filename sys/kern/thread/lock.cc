/* Locking a thread, whose lock changes with what it does, and holding its record. */
#include "kern/process/proc.h"
#include "kern/sync/sleepq.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"

/* The mutex became another one while the caller waited for it. */
void lwp_lock_retry(lwp *l, kmutex *held) UNCHECKED_LOCKS
{
    while (held != l->l_mutex) {
        mutex_spin_exit(held);
        held = l->l_mutex;
        mutex_spin_enter(held);
    }
}

bool lwp_trylock(lwp *l)
{
    for (;;) {
        kmutex *lock = l->l_mutex;
        if (!mutex_tryenter(lock))
            return false;
        if (l->l_mutex == lock)
            return true;
        mutex_spin_exit(lock);
    }
}

/* Of a thread's own lock, the tool knows only that it is the thread's. */
void lwp_unlock_to(lwp *l, kmutex *lock) UNCHECKED_LOCKS
{
    mutex_spin_exit(lwp_setlock(l, lock));
}

/* The caller says whether the thread stays locked. */
void lwp_unsleep(lwp *l, bool unlock) UNCHECKED_LOCKS
{
    KASSERT(mutex_owned(l->l_mutex));
    l->l_syncobj->sobj_unsleep(l, unlock);
}

std::uint64_t lwp_pctr()
{
    return curlwp->l_ncsw;
}

void lwp_addref(lwp *l)
{
    KASSERT(mutex_owned(l->l_proc->p_lock));
    KASSERT(l->l_stat != LSZOMB);
    l->l_refcnt++;
}

void lwp_delref(lwp *l)
{
    mutex_guard guard(*l->l_proc->p_lock);
    lwp_delref2(l);
}

void lwp_delref2(lwp *l)
{
    KASSERT_TEXT(mutex_owned(l->l_proc->p_lock), "mutex_owned(p->p_lock)");
    KASSERT(l->l_refcnt > 0);
    if (--l->l_refcnt == 0)
        cv_broadcast(&l->l_proc->p_lwpcv);
}

bool lwp_drainrefs(lwp *l)
{
    proc *p = l->l_proc;
    bool waited = false;

    KASSERT(mutex_owned(p->p_lock));
    l->l_prflag |= LPR_DRAINING;
    while (l->l_refcnt > 0) {
        waited = true;
        cv_wait(&p->p_lwpcv, p->p_lock);
    }
    return waited;
}
