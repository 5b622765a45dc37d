/* Finding threads, and waiting for them to end. */
#include "abi/errno.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/sync/sleepq.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"

bool lwp_alive(const lwp *l)
{
    switch (l->l_stat) {
    case LSRUN:
    case LSSLEEP:
    case LSSTOP:
    case LSONPROC:
    case LSSUSPENDED:
        return true;
    default:
        return false;
    }
}

bool lwp_runs_program(const lwp *l)
{
    return lwp_alive(l) && (l->l_prflag & LPR_WORKER) == 0;
}

lwp *lwp_find_first(proc *p)
{
    KASSERT(mutex_owned(p->p_lock));
    for (lwp &l : p->p_lwps)
        if (lwp_runs_program(&l))
            return &l;
    return nullptr;
}

int lwp_count(const proc *p)
{
    return p->p_nlwps - p->p_nzlwps - (p->p_aio != nullptr);
}

lwp *lwp_find(proc *p, lwpid_t lid)
{
    lwp *l = proc_find_lwp(p, lid);

    return l && l->l_stat != LSIDL && l->l_stat != LSZOMB ? l : nullptr;
}

/* What a look over the threads that could be waited for found. */
enum class look {
    collected, /* and p_lock is held again */
    nobody,
    alive,
    deadlock, /* the thread waits for the caller */
};

/* Take the zombie away. */
static void lwp_collect(lwp *l, proc *p, lwp *zombie, lwpid_t *departed) LETS_GO(p->p_lock)
{
    l->l_waitingfor = 0;
    zombie->l_waiter = 0;
    p->p_nlwpwait--;
    if (departed)
        *departed = zombie->l_lid;
    sched_lwp_collect(zombie);
    lwp_free(p, zombie, false);
    preempt_point();
    mutex_enter(p->p_lock);
}

static look look_for(lwp *l, proc *p, lwpid_t lid, lwpid_t *departed, bool exiting)
    LETS_GO(p->p_lock)
{
    look found = look::nobody;

    for (lwp &other : p->p_lwps) {
        if (lid != 0 && other.l_lid != lid)
            continue;
        if (lid != 0 && other.l_waitingfor == l->l_lid)
            return look::deadlock;
        if (&other == l)
            continue;
        if (other.l_prflag & LPR_DETACHED) {
            if (exiting)
                found = look::alive;
            continue;
        }
        found = look::alive;

        /* The first waiter that asked for this very thread gets it. */
        if (lid != 0) {
            if (other.l_waiter == 0)
                other.l_waiter = l->l_lid;
            else if (other.l_waiter != l->l_lid)
                continue;
        } else if (other.l_waiter != 0) {
            continue;
        }
        if (other.l_stat == LSZOMB) {
            lwp_collect(l, p, &other, departed);
            return look::collected;
        }
    }
    return found;
}

/*
 * No thread of the process is left that could end one of these waits: all sleep in them, but for
 * `last`, which is about to. The numbers alone do not tell, as one on its way out is among the
 * zombies already, and one that has been woken still among those who wait.
 */
static bool everybody_waits(const proc *p, const lwp *last) REQUIRES(p->p_lock)
{
    if (p->p_nlwpwait != lwp_count(p))
        return false;
    for (const lwp &l : p->p_lwps) {
        const bool sleeps = (l.l_prflag & LPR_WAITS) && l.l_wchan == &p->p_lwpcv;
        if (!sleeps && l.l_stat != LSZOMB && &l != last && (l.l_prflag & LPR_WORKER) == 0)
            return false;
    }
    return true;
}

/* Of those who wait for any thread, `one_comes` already to collect the one that has ended. */
static bool has_to_hear(const lwp *l, const proc *p, lwpid_t ended, bool one_comes)
    REQUIRES(p->p_lock)
{
    if ((l->l_prflag & LPR_WAITS) == 0)
        return true;
    if (l->l_waitingfor != 0)
        return l->l_waitingfor == ended;
    const int itself = (l->l_prflag & LPR_DETACHED) == 0;
    return !one_comes || p->p_nlwps - p->p_ndlwps == itself; /* nobody is left to wait for */
}

/* The queue's lock is that of every thread on it. */
void lwp_tell_waiters(proc *p, lwpid_t ended) UNCHECKED_LOCKS
{
    kcondvar *cv = &p->p_lwpcv;
    kmutex *queue_lock = sleepq_lock_of(cv);
    bool one_comes = false, told = false;

    if (!cv_has_waiters(cv))
        return;
    mutex_spin_enter(queue_lock);
    for (lwp *l = cv->cv_sleepq.sq_first, *next; l; l = next) {
        next = sleepq_next(l);
        if (!has_to_hear(l, p, ended, one_comes))
            continue;
        one_comes |= (l->l_prflag & LPR_WAITS) && l->l_waitingfor == 0;
        told = true;
        sleepq_remove(&cv->cv_sleepq, l);
    }
    lwp *first = cv->cv_sleepq.sq_first;
    if (!told && first && everybody_waits(p, nullptr)) /* for one another: one has to hear that */
        sleepq_remove(&cv->cv_sleepq, first);
    mutex_spin_exit(queue_lock);
}

/* One round: 0 when collected, -1 to go on, or an error. */
static int wait_once(lwp *l, proc *p, lwpid_t lid, lwpid_t *departed, bool exiting)
    LETS_GO(p->p_lock)
{
    /* Records of threads that nobody waits for go first: they count as threads. */
    if (lwp *spare = p->p_zomblwp) {
        p->p_zomblwp = nullptr;
        lwp_free(p, spare, false);
        mutex_enter(p->p_lock);
        return -1;
    }
    if (lid != 0) {
        const lwp *target = proc_find_lwp(p, lid);
        if (!target)
            return ESRCH;
        if (target->l_prflag & LPR_DETACHED)
            return EINVAL;
    }

    switch (look_for(l, p, lid, departed, exiting)) {
    case look::collected:
        return 0;
    case look::nobody:
        return ESRCH;
    case look::deadlock:
        return EDEADLK;
    case look::alive:
        break;
    }
    if (exiting) /* the caller tells the others again when none has gone for a tick */
        return cv_timedwait(&p->p_lwpcv, p->p_lock, 1) == 0 ? -1 : EWOULDBLOCK;
    if (everybody_waits(p, l))
        return EDEADLK;
    l->l_prflag |= LPR_WAITS;
    int error = cv_wait_sig(&p->p_lwpcv, p->p_lock);
    l->l_prflag &= ~LPR_WAITS;
    return error ? error : -1;
}

int lwp_wait(lwp *l, lwpid_t lid, lwpid_t *departed, bool exiting)
{
    proc *p = l->l_proc;
    int error;

    KASSERT(mutex_owned(p->p_lock));
    p->p_nlwpwait++;
    l->l_waitingfor = lid;
    do
        error = wait_once(l, p, lid, departed, exiting);
    while (error == -1);
    if (error == 0)
        return 0;

    /* Another waiter may collect the thread from now on, and knows already if it has ended. */
    lwp *target = lid != 0 ? proc_find_lwp(p, lid) : nullptr;
    if (target && target->l_waiter == l->l_lid) {
        target->l_waiter = 0;
        if (target->l_stat == LSZOMB)
            cv_broadcast(&p->p_lwpcv);
    }
    p->p_nlwpwait--;
    l->l_waitingfor = 0;
    /* It may have been told of one that it leaves to others. */
    if (lid == 0 && p->p_nzlwps > 0)
        lwp_tell_waiters(p, 0);
    return error;
}
