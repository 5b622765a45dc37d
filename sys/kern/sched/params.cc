/* Class, priority and ceilings of threads, as programs set and read them. */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/process/life/found.h"
#include "kern/sched/priorities.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/sched/syscalls.h"
#include "kern/thread/life.h"
#include "kern/time/clock/ticks.h"
#include "machine/copy.h"

static bool is_realtime(int sched_class)
{
    return sched_class == SCHED_FIFO || sched_class == SCHED_RR;
}

/* The priority that a thread gets with a class when the request does not say. */
static int priority_in_class(const lwp *l, int sched_class)
{
    if (is_realtime(sched_class) == is_realtime(l->l_class))
        return l->l_priority;
    return is_realtime(sched_class) ? int{PRI_REALTIME} : l->l_priority - PRI_REALTIME;
}

/* With p_lock held, which keeps the class. */
static int set_params(proc *p, lwp *l, int policy, int priority)
{
    const int sched_class = policy == SCHED_NONE ? l->l_class : policy;

    if (sched_class == SCHED_OTHER) /* goes by use, and programs give back what they were told */
        priority = SCHED_PRI_NONE;
    const int wanted =
        priority != SCHED_PRI_NONE ? PRI_REALTIME + priority : priority_in_class(l, sched_class);
    /* Listeners may take locks, which nobody can with the thread's own. */
    if (int error = kauth_authorize_process(kauth_cred_get(), KAUTH_PROCESS_SETSCHED, p, l,
                                            KAUTH_ARG(sched_class), KAUTH_ARG(wanted)))
        return error;

    lwp_lock(l);
    /* Threads that share by use have a priority that changes all the time. */
    if (sched_class != SCHED_OTHER || l->l_class != SCHED_OTHER) {
        l->l_class = sched_class;
        if (sched_class == SCHED_OTHER && l->l_protectprio != -1)
            sched_protectpri(l, -1); /* a ceiling, too, is for real-time threads only */
        if (l->l_priority != wanted)
            l->l_syncobj->sobj_changepri(l, wanted);
    }
    lwp_unlock(l);
    return 0;
}

int do_sched_setparam(pid_t pid, lwpid_t lid, int policy, const sched_param *params)
{
    const int priority = params->sched_priority;
    found_process target;

    if (priority == SCHED_PRI_NONE && policy == SCHED_NONE)
        return 0;
    if (policy < SCHED_NONE || policy > SCHED_RR || priority < SCHED_PRI_NONE ||
        priority > SCHED_PRI_MAX)
        return EINVAL;
    if (int error = target.find_program(pid))
        return error;
    return target.for_each_lwp(lid,
                               [&](lwp *l) { return set_params(target, l, policy, priority); });
}

int do_sched_getparam(pid_t pid, lwpid_t lid, int *policy, sched_param *params)
{
    found_process p;

    if (pid < 0 || lid < 0)
        return EINVAL;
    if (int error = p.find(pid))
        return error;
    lwp *l = p.find_lwp(lid);
    if (!l)
        return ESRCH;
    if (int error = kauth_authorize_process(kauth_cred_get(), KAUTH_PROCESS_GETSCHED, p))
        return error;
    lwp_lock(l);
    const int sched_class = l->l_class, priority = l->l_priority;
    lwp_unlock(l);
    if (policy)
        *policy = sched_class;
    if (params)
        params->sched_priority = is_realtime(sched_class) ? priority - PRI_REALTIME : priority;
    return 0;
}

int sys__sched_setparam(lwp *, const sys__sched_setparam_args *uap, register_t *)
{
    sched_param params;

    if (int error = copyin(uap->params, &params))
        return error;
    return do_sched_setparam(uap->pid, uap->lid, uap->policy, &params);
}

int sys__sched_getparam(lwp *, const sys__sched_getparam_args *uap, register_t *)
{
    sched_param params;
    int policy;

    if (int error = do_sched_getparam(uap->pid, uap->lid, &policy, &params))
        return error;
    if (int error = copyout(params, uap->params))
        return error;
    return uap->policy ? copyout(policy, uap->policy) : 0;
}

static constinit char gave_way = 0; /* stands for what those wait for who have given way */

/*
 * Only less urgent threads wait. One of them may have the lock that this one spins for: who does
 * hardly anything else sleeps until the next tick, or until the others have nothing to do, either.
 * Who does some work between any two calls makes fewer of them.
 */
static void yield_to_less_urgent(lwp *l)
{
    constexpr unsigned MANY = 300;
    const unsigned now = getticks();

    if (l->l_yieldtick != now) {
        l->l_yieldtick = now;
        l->l_yields = 0;
    }
    if (++l->l_yields >= MANY)
        tsleep(&gave_way, PCATCH, "yield", 1);
}

int sys_sched_yield(lwp *l, const void *, register_t *)
{
    const unsigned switches = l->l_ncsw;

    if (!sched_curcpu_runnable_p())
        wakeup(&gave_way);
    yield();
    if (switches == unsigned(l->l_ncsw) && l->l_class == SCHED_OTHER && sched_curcpu_runnable_p())
        yield_to_less_urgent(l);
    return 0;
}

/* The locks that a program holds with a ceiling nest; with the last one the ceiling goes. */
static int leave_ceiling(lwp *l) REQUIRES(l)
{
    if (l->l_protectdepth == 0)
        return EINVAL;
    if (--l->l_protectdepth == 0)
        sched_protectpri(l, -1);
    return 0;
}

static int enter_ceiling(lwp *l, int priority) REQUIRES(l)
{
    if (priority > SCHED_PRI_MAX || PRI_REALTIME + priority < l->l_priority)
        return EPERM;
    l->l_protectdepth++;
    if (l->l_class != SCHED_OTHER && PRI_REALTIME + priority > l->l_protectprio)
        sched_protectpri(l, PRI_REALTIME + priority);
    return 0;
}

static int query_ceiling(const lwp *l, register_t *priority)
{
    if (l->l_protectprio == -1)
        return ENOENT;
    *priority = l->l_protectprio - PRI_REALTIME;
    return 0;
}

int sys__sched_protect(lwp *l, const sys__sched_protect_args *uap, register_t *retval)
{
    const int priority = uap->priority;

    KASSERT(l->l_inheritedprio == -1);
    KASSERT(l->l_auxprio == -1 || l->l_auxprio == l->l_protectprio);
    lwp_lock(l);
    const int error = priority == -1  ? leave_ceiling(l)
                      : priority < -1 ? query_ceiling(l, retval)
                                      : enter_ceiling(l, priority);
    lwp_unlock(l);
    return error;
}

/*
 * Users may look at their own threads, and make them less urgent or leave the real-time classes.
 * Anybody may ask where a thread runs.
 */
static int sched_listener_cb(kauth_cred *cred, std::uint64_t action, void *, void *process,
                             void *thread, void *policy, void *priority)
{
    const auto *p = static_cast<const proc *>(process);
    const auto *l = static_cast<const lwp *>(thread);
    const int wanted = reinterpret_cast<std::intptr_t>(policy);

    switch (action) {
    case KAUTH_PROCESS_GETAFFINITY:
        return KAUTH_RESULT_ALLOW;
    case KAUTH_PROCESS_GETSCHED:
        return kauth_cred_uidmatch(cred, p->p_cred) ? KAUTH_RESULT_ALLOW : KAUTH_RESULT_DEFER;
    case KAUTH_PROCESS_SETSCHED:
        if (kauth_cred_uidmatch(cred, p->p_cred) &&
            (wanted == l->l_class || !is_realtime(wanted)) &&
            reinterpret_cast<std::intptr_t>(priority) <= l->l_priority)
            return KAUTH_RESULT_ALLOW;
        return KAUTH_RESULT_DEFER;
    default:
        return KAUTH_RESULT_DEFER;
    }
}

void sched_init()
{
    kauth_listen_for(
        "org.quarix.kauth.process", sched_listener_cb,
        kauth_numbers({KAUTH_PROCESS_GETAFFINITY, KAUTH_PROCESS_GETSCHED, KAUTH_PROCESS_SETSCHED}));
}
