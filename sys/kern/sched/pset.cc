/*
 * Keeps a table of the processor sets in use, moves CPUs and threads in and out of them for the
 * system calls, and shows and resizes the table through sysctl. The system calls ask kauth before
 * they take cpu_lock and check the number. Assigning and binding write it into the records of the
 * CPU or the threads and then have the threads placed anew. Where locks nest, the order is
 * cpu_lock, proc_lock, then the thread's own. psets_init has to run first: until then there is no
 * room, and creating a set gives ENOMEM.
 */
#include "kern/sched/pset.h"
#include "abi/errno.h"
#include "abi/wait.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/cpu/cpu.h"
#include "kern/cpu/cpuset.h"
#include "kern/process/life/found.h"
#include "kern/sched/sched.h"
#include "kern/sched/syscalls.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/life.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include <utility>

static constexpr int PSETS_LEAST = 32;
static constexpr int PSETS_LIMIT = 4096;

/* Which numbers are in use: set n is at n - 1. */
static constinit bool *psets = nullptr;
static constinit int psets_max = 0;
// Equals the number of true entries in psets; kern_pset_create relies on that for its search to
// end.
static constinit int psets_count = 0;

static int authorize_pset(int request, psetid_t psid)
{
    return kauth_authorize_system(kauth_cred_get(), KAUTH_SYSTEM_PSET, request, KAUTH_ARG(psid))
               ? EPERM
               : 0;
}

// The special numbers pass only where the caller can deal with them. Any other must lie in 1 to
// psets_max and be in use: with room for 32, set 33 fails before the table is read.
static int psid_validate(psetid_t psid, bool special_ok) REQUIRES(cpu_lock)
{
    KASSERT(mutex_owned(&cpu_lock));
    if (special_ok && (psid == PS_NONE || psid == PS_MYID || psid == PS_QUERY))
        return 0;
    return psid > 0 && psid <= psets_max && psets[psid - 1] ? 0 : EINVAL;
}

/* Ask who belongs to a set, and put PS_MYID right. */
static int find_pset(const lwp *l, psetid_t *psid) REQUIRES(cpu_lock)
{
    if (int error = psid_validate(*psid, true))
        return error;
    // The result may be PS_NONE, if the thread is in no set. PS_QUERY is left for the callers to
    // act on.
    if (*psid == PS_MYID)
        *psid = l->l_psid;
    return 0;
}

static int kern_pset_create(psetid_t *psid)
{
    mutex_guard guard(cpu_lock);

    if (psets_count == psets_max)
        return ENOMEM;
    int i = 0;
    // The count is below psets_max, so a free entry exists and the search stops inside the table.
    // With sets 1 and 3 in use, i stops at 1 and the new set is 2.
    while (psets[i])
        i++;
    psets[i] = true;
    psets_count++;
    *psid = i + 1;
    return 0;
}

static int kern_pset_destroy(psetid_t psid)
{
    mutex_guard guard(cpu_lock);

    if (psid == PS_MYID)
        psid = curlwp->l_psid;
    if (int error = psid_validate(psid, false))
        return error;
    // CPUs and threads have to forget the number before it is free again, or the next set to get
    // it would inherit them.
    for (unsigned i = 0; i < maxcpus; i++)
        if (cpu_info *ci = cpu_lookup(i); ci && ci->ci_schedstate.spc_psid == psid)
            ci->ci_schedstate.spc_psid = PS_NONE;
    {
        mutex_guard process_guard(proc_lock);
        for (lwp &l : alllwp) {
            lwp_lock(&l);
            if (l.l_psid == psid)
                l.l_psid = PS_NONE;
            lwp_unlock(&l);
        }
    }
    psets[psid - 1] = false;
    psets_count--;
    return 0;
}

int sys_pset_create(lwp *, const sys_pset_create_args *uap, register_t *)
{
    psetid_t psid;

    if (int error = authorize_pset(KAUTH_REQ_SYSTEM_PSET_CREATE, PS_NONE))
        return error;
    if (int error = kern_pset_create(&psid))
        return error;
    // If the number cannot be delivered the set is taken back, since the caller would not know
    // what to destroy.
    int error = copyout(psid, uap->psid);
    if (error)
        kern_pset_destroy(psid);
    return error;
}

int sys_pset_destroy(lwp *, const sys_pset_destroy_args *uap, register_t *)
{
    int error = authorize_pset(KAUTH_REQ_SYSTEM_PSET_DESTROY, uap->psid);
    return error ? error : kern_pset_destroy(uap->psid);
}

/* Somebody always has to run the threads that are in no set. */
static bool is_last_default_cpu(const cpu_info *ci)
{
    if (ci->ci_schedstate.spc_psid != PS_NONE)
        return false;
    for (unsigned i = 0; i < maxcpus; i++) {
        const cpu_info *other = cpu_lookup(i);
        if (other && other != ci && other->ci_schedstate.spc_psid == PS_NONE)
            return false;
    }
    return true;
}

/* Does the thread ask for the CPU itself? */
static bool is_bound_to(lwp *l, const cpu_info *ci)
{
    lwp_lock(l);
    const bool bound = l->l_affinity && kcpuset_isset(l->l_affinity, ci->ci_data.cpu_index);
    lwp_unlock(l);
    return bound;
}

// PS_QUERY and PS_MYID never get here; sys_pset_assign has dealt with them. All refusals come
// before the first change, so an error leaves the CPU and its threads as they were.
static int assign_cpu(cpu_info *ci, psetid_t psid)
{
    schedstate_percpu *spc = &ci->ci_schedstate;

    if (spc->spc_psid == psid)
        return 0;
    if (psid != PS_NONE && ((spc->spc_flags & SPCF_OFFLINE) || is_last_default_cpu(ci)))
        return EBUSY;

    mutex_guard guard(proc_lock);
    for (lwp &l : alllwp)
        if (is_bound_to(&l, ci))
            return EPERM;
    // Set before any thread is placed again, so that the CPU already counts as a member of its new
    // set when sched_takecpu chooses.
    spc->spc_psid = psid;
    for (lwp &l : alllwp) {
        lwp_lock(&l);
        if (l.l_cpu == ci && (l.l_pflag & (LP_BOUND | LP_INTR)) == 0)
            lwp_migrate(&l, sched_takecpu(&l)); /* unlocks it */
        else
            lwp_unlock(&l);
    }
    return 0;
}

int sys_pset_assign(lwp *l, const sys_pset_assign_args *uap, register_t *)
{
    psetid_t psid = uap->psid, old;

    if (int error = authorize_pset(KAUTH_REQ_SYSTEM_PSET_ASSIGN, psid))
        return error;
    {
        mutex_guard guard(cpu_lock);
        // As unsigned, a negative number is too large and is refused like any other bad one.
        cpu_info *ci = unsigned(uap->cpuid) < maxcpus ? cpu_lookup(uap->cpuid) : nullptr;
        if (!ci)
            return EINVAL;
        if (int error = find_pset(l, &psid))
            return error;
        // Read before the change, because the caller gets the former set. For PS_QUERY this is all
        // there is to do.
        old = ci->ci_schedstate.spc_psid;
        if (psid != PS_QUERY)
            if (int error = assign_cpu(ci, psid))
                return error;
    }
    return uap->opsid ? copyout(old, uap->opsid) : 0;
}

struct bind_target {
    pid_t pid;
    lwpid_t lid; /* 0: all threads of the process */
};

/* -1 stands for the caller's process, and for the caller itself. */
static int find_bind_target(const lwp *l, const sys__pset_bind_args *uap, bind_target *target)
{
    switch (uap->idtype) {
    case P_PID:
        *target = {uap->first_id, 0};
        break;
    case P_LWPID:
        *target = {uap->second_id, uap->first_id};
        // The calling thread itself, whatever second_id says; the process is filled in below.
        if (uap->first_id == -1)
            *target = {-1, l->l_lid};
        break;
    default:
        return EINVAL;
    }
    if (target->pid == -1)
        target->pid = l->l_proc->p_pid;
    return target->pid == 0 ? EPERM : 0; /* the kernel's */
}

// A whole process shares one old, so what is reported is the former set of the thread visited
// last.
static void bind_lwp(lwp *l, psetid_t psid, psetid_t *old)
{
    lwp_lock(l);
    *old = l->l_psid;
    if (psid == PS_QUERY) {
        lwp_unlock(l);
        return;
    }
    l->l_psid = psid;
    lwp_migrate(l, sched_takecpu(l)); /* unlocks it */
}

int sys__pset_bind(lwp *l, const sys__pset_bind_args *uap, register_t *)
{
    psetid_t psid = uap->psid, old = PS_NONE;
    bind_target whom;

    if (int error = authorize_pset(KAUTH_REQ_SYSTEM_PSET_BIND, psid))
        return error;
    {
        mutex_guard guard(cpu_lock);
        // PS_MYID becomes the set of the caller, not that of the threads to be bound.
        if (int error = find_pset(l, &psid))
            return error;
        if (int error = find_bind_target(l, uap, &whom))
            return error;
        found_process target;
        if (int error = target.find_program(whom.pid))
            return error;
        int error = target.for_each_lwp(whom.lid, [&](lwp *member) {
            bind_lwp(member, psid, &old);
            return 0;
        });
        if (error)
            return error;
    }
    // Done without cpu_lock, as touching the program's memory may fault and sleep.
    return uap->opsid ? copyout(old, uap->opsid) : 0;
}

/* Anybody may ask in which set a CPU or a thread is. */
static int psets_listener_cb(kauth_cred *, std::uint64_t action, void *, void *request, void *psid,
                             void *, void *)
{
    const int asked = reinterpret_cast<std::intptr_t>(request);

    // Only PS_QUERY is allowed here, which changes nothing in either call; other requests are left
    // to the other listeners.
    if (action == KAUTH_SYSTEM_PSET &&
        (asked == KAUTH_REQ_SYSTEM_PSET_ASSIGN || asked == KAUTH_REQ_SYSTEM_PSET_BIND) &&
        reinterpret_cast<std::intptr_t>(psid) == PS_QUERY)
        return KAUTH_RESULT_ALLOW;
    return KAUTH_RESULT_DEFER;
}

void psets_init()
{
    // Room for at least one set for each CPU: 8 CPUs give 32 entries, 64 give 64.
    psets_max = int(maxcpus) > PSETS_LEAST ? int(maxcpus) : PSETS_LEAST;
    psets = kmem_zalloc_array<bool>(psets_max);
    kauth_listen_scope("org.quarix.kauth.system", psets_listener_cb, nullptr);
}

/* Make room for more sets, or less; those that exist keep their numbers. */
static int resize_psets(int count)
{
    auto *table = kmem_zalloc_array<bool>(count);
    int old_count = count;
    int error = 0;
    {
        mutex_guard guard(cpu_lock);
        // Runs only when the table shrinks. From 32 to 16 with set 20 in use, psets[19] gives
        // EBUSY and the old table stays.
        for (int i = count; i < psets_max; i++)
            if (psets[i])
                error = EBUSY;
        if (error == 0) {
            // Entries are one byte each, so their number serves as the size. When the table grows,
            // the new entries stay zero, which means free.
            memcpy(table, psets, count < psets_max ? count : psets_max);
            std::swap(psets, table);
            old_count = std::exchange(psets_max, count);
        }
    }
    // After a swap this is the old table with its old size, after a refusal the unused new one
    // with count.
    kmem_free_array(table, old_count);
    return error;
}

static int sysctl_psets_max(const sysctl_request *r, const sysctlnode *node)
{
    int wanted = psets_max, error;

    if (!sysctl_new_int(r, node, &wanted, &error))
        return error;
    if (wanted <= 0 || wanted > PSETS_LIMIT)
        return EINVAL;
    const tree_unlocked open;
    return resize_psets(wanted);
}

/* All sets in one line; the default one is of another kind. */
static std::size_t list_psets(char *text, std::size_t size)
{
    mutex_guard guard(cpu_lock);
    std::size_t length = snprintf(text, size, "%d:1", int{PS_NONE});

    // snprintf returns the length it would have needed, so length reaches size once the text is
    // cut off, and the loop ends before size - length can wrap.
    for (int i = 0; i < psets_max && length < size; i++)
        if (psets[i])
            length += snprintf(text + length, size - length, ",%d:2", i + 1);
    // The closing zero is counted. Sets 1 and 3 add ",1:2,3:2" to the entry of the default set.
    return length < size ? length + 1 : size;
}

static int sysctl_psets_list(const sysctl_request *r, const sysctlnode *)
{
    constexpr std::size_t SIZE = 1024;
    int error = 0;

    if (r->newp)
        return EPERM;
    const tree_unlocked open;
    auto *text = kmem_alloc_array<char>(SIZE);
    const std::size_t length = list_psets(text, SIZE);
    // A short buffer gets the beginning only. The whole length is reported below in any case, so a
    // null oldp serves to ask for the size.
    if (r->oldp)
        error = sysctl_copyout(r->l, text, r->oldp, *r->oldlenp < length ? *r->oldlenp : length);
    *r->oldlenp = length;
    kmem_free_array(text, SIZE);
    return error;
}

void sysctl_pset_setup(sysctllog **)
{
    static constexpr sysctl_item items[] = {
        sysctl_setting(CTL_CREATE, "psets_max", nullptr, sysctl_psets_max),
        {.number = CTL_CREATE,
         .name = "list",
         .type = CTLTYPE_STRING,
         .handler = sysctl_psets_list},
    };

    sysctl_create_group({.path = {CTL_KERN, CTL_CREATE}, .name = "pset"}, items);
}
