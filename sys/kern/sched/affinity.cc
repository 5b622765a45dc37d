/* On which CPUs a thread may run. */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/cpu/cpu.h"
#include "kern/cpu/cpuset.h"
#include "kern/process/life/found.h"
#include "kern/sched/syscalls.h"
#include "kern/thread/life.h"

/* With cpu_lock held: the first CPU in service. Those that belong to a processor set are taken. */
static int choose_cpu(const kcpuset *cpus, cpu_info **chosen)
{
    *chosen = nullptr;
    // The search goes on after a CPU is chosen, because a later one can still spoil the request:
    // with CPUs 0 and 2 asked for and 2 in a processor set, the result is EPERM although 0 would
    // do.
    for (unsigned i = 0; i < maxcpus; i++) {
        cpu_info *ci = cpu_lookup(i);
        // Bits of CPUs that do not exist are passed over, not refused.
        if (!ci || !kcpuset_isset(cpus, i))
            continue;
        if (ci->ci_schedstate.spc_psid != PS_NONE)
            return EPERM;
        if (!*chosen && (ci->ci_schedstate.spc_flags & SPCF_OFFLINE) == 0)
            *chosen = ci;
    }
    // An empty set succeeds with no CPU chosen, which set_affinity takes as no restriction. A set
    // that names only absent or offline CPUs fails.
    return *chosen || kcpuset_iszero(cpus) ? 0 : EPERM;
}

/* Without a CPU the thread may run anywhere. Sets that nobody uses any more go to the list. */
static void set_affinity(lwp *l, kcpuset *cpus, cpu_info *ci, kcpuset **unused)
{
    lwp_lock(l);
    if (l->l_affinity)
        kcpuset_unuse(l->l_affinity, unused);
    if (!ci) {
        l->l_affinity = nullptr;
        lwp_unlock(l);
        return;
    }
    // Each thread holds a use of its own, so all threads of a process can share one set.
    kcpuset_use(cpus);
    l->l_affinity = cpus;
    lwp_migrate(l, ci); /* unlocks it */
}

// The target is declared after the guard and so is let go first; cpu_lock stays held until the
// last thread has been moved to the chosen CPU.
static int set_affinities(const sys__sched_setaffinity_args *uap, kcpuset *cpus, kcpuset **unused)
{
    mutex_guard guard(cpu_lock);
    found_process target;
    cpu_info *ci;

    if (int error = choose_cpu(cpus, &ci))
        return error;
    if (int error = target.find_program(uap->pid))
        return error;
    if (int error = kauth_authorize_process(kauth_cred_get(), KAUTH_PROCESS_SETAFFINITY, target))
        return error;
    return target.for_each_lwp(uap->lid, [&](lwp *l) {
        set_affinity(l, cpus, ci, unused);
        return 0;
    });
}

int sys__sched_setaffinity(lwp *, const sys__sched_setaffinity_args *uap, register_t *)
{
    kcpuset *cpus, *unused = nullptr;

    kcpuset_create(&cpus, true);
    int error = kcpuset_copyin(uap->cpuset, cpus, uap->size);
    if (error == 0)
        error = set_affinities(uap, cpus, &unused);
    // This gives up the creator's use. If no thread took the set, because of an error or an empty
    // request, it joins the replaced ones on the list, which is destroyed once the locks are gone.
    kcpuset_unuse(cpus, &unused);
    if (unused)
        kcpuset_destroy(unused);
    return error;
}

static int get_affinity(pid_t pid, lwpid_t lid, kcpuset *cpus)
{
    found_process p;

    if (int error = p.find(pid))
        return error;
    lwp *l = p.find_lwp(lid);
    if (!l)
        return ESRCH;
    if (kauth_authorize_process(kauth_cred_get(), KAUTH_PROCESS_GETAFFINITY, p))
        return EPERM;
    // The lock keeps set_affinity from replacing the set during the copy. A thread without one
    // leaves `cpus` as the caller created it.
    lwp_lock(l);
    if (l->l_affinity)
        *cpus = *l->l_affinity;
    lwp_unlock(l);
    return 0;
}

int sys__sched_getaffinity(lwp *, const sys__sched_getaffinity_args *uap, register_t *)
{
    kcpuset *cpus;

    if (uap->pid < 0 || uap->lid < 0 || uap->size > sizeof(kcpuset))
        return EINVAL;
    kcpuset_create(&cpus, true);
    int error = get_affinity(uap->pid, uap->lid, cpus);
    if (error == 0)
        error = kcpuset_copyout(cpus, uap->cpuset, uap->size);
    kcpuset_unuse(cpus, nullptr);
    return error;
}
