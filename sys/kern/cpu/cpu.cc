/*
 * Keeps the table of CPUs and moves them in and out of service. mi_cpu_init() must run first, as
 * it creates the lock and the sets that mi_cpu_attach() fills in for each CPU. Whether a CPU is in
 * service is told by SPCF_OFFLINE in its scheduler state alone; cpu_setstate() has that flag
 * changed by a cross-call on the CPU itself, then reads it back to learn the outcome.
 */
#include "kern/cpu/cpu.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/base/printf.h"
#include "kern/cpu/cpuset.h"
#include "kern/cpu/pcu.h"
#include "kern/cpu/xcall.h"
#include "kern/hook/moments.h"
#include "kern/process/proc.h"
#include "kern/sched/idle.h"
#include "kern/sched/sched.h"
#include "kern/sched/softint.h"
#include "kern/sync/percpu.h"
#include "kern/thread/life.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/timer/callout.h"

constinit int ncpu = 0;
constinit int ncpuonline = 0;
constinit unsigned maxcpus = 1;
constinit kmutex cpu_lock = {};
constinit kcpuset *kcpuset_attached = nullptr;
constinit kcpuset *kcpuset_running = nullptr;
constinit cpu_info **cpu_infos = nullptr;

void mi_cpu_init()
{
    mutex_init(&cpu_lock, MUTEX_DEFAULT, IPL_NONE);
    kcpuset_create(&kcpuset_attached, true);
    kcpuset_create(&kcpuset_running, true);
    kcpuset_set(kcpuset_running, 0);
    cpu_topology_fake(curcpu());
    curcpu()->ci_schedstate.spc_flags |= SPCF_1STCLASS | SPCF_CORE1ST | SPCF_PACKAGE1ST;
}

// The new CPU's index is the present `ncpu`, which is raised only at the end, once the per-CPU
// parts of the other subsystems are set up. Loops that run up to `ncpu` therefore do not meet a
// half-prepared CPU.
int mi_cpu_attach(cpu_info *ci)
{
    cpu_data *data = &ci->ci_data;

    KASSERT(maxcpus > 0);
    data->cpu_index = ncpu;
    if (data->cpu_index >= maxcpus)
        panic("Too many CPUs.  Increase MAXCPUS?");
    kcpuset_set(kcpuset_attached, data->cpu_index);
    kcpuset_create(&data->cpu_kcpuset, true);
    kcpuset_set(data->cpu_kcpuset, data->cpu_index);
    snprintf(data->cpu_name, sizeof(data->cpu_name), "cpu%d", data->cpu_index);

    // The extra entry stays null, so cpu_lookup(maxcpus) gives null instead of reading past the
    // table.
    if (!cpu_infos)
        cpu_infos = kmem_zalloc_array<cpu_info *>(maxcpus + 1);
    cpu_infos[data->cpu_index] = ci;

    sched_cpuattach(ci);
    if (int error = create_idle_lwp(ci))
        return error;
    // The CPU that runs this code is already busy with the current thread; any other one starts
    // out in its idle thread.
    data->cpu_onproc = ci == curcpu() ? curlwp : data->cpu_idlelwp;

    percpu_init_cpu(ci);
    softint_init(ci);
    callout_init_cpu(ci);
    xc_init_cpu(ci);
    pool_cache_cpu_init(ci);
    call_all(at_cpu_attach, ci);

    ncpu++;
    ncpuonline++;
    return 0;
}

cpu_info *cpu_lookup(unsigned index)
{
    KASSERT_TEXT(index <= maxcpus, "idx <= maxcpus");
    // Before the first CPU is attached there is no table, and only index 0, the running CPU, makes
    // sense.
    if (!cpu_infos) {
        KASSERT_TEXT(index == 0, "idx == 0");
        return curcpu();
    }
    cpu_info *ci = cpu_infos[index];
    KASSERTMSG_TEXT(index < maxcpus || !ci, "idx < maxcpus || ci == NULL", "idx %d ci %p",
                    int(index), (void *)ci);
    return ci;
}

static void set_offline(cpu_info *ci, bool offline)
{
    spl_guard guard(IPL_SCHED);
    if (offline)
        ci->ci_schedstate.spc_flags |= SPCF_OFFLINE;
    else
        ci->ci_schedstate.spc_flags &= ~SPCF_OFFLINE;
}

static bool in_service(const cpu_info *ci)
{
    return ci && (ci->ci_schedstate.spc_flags & SPCF_OFFLINE) == 0;
}

/* The first CPU in service that the set has; null: any set. */
static cpu_info *first_in_service(const kcpuset *allowed)
{
    // Goes through the whole table rather than up to `ncpu`; in_service() passes over the null
    // entries.
    for (unsigned i = 0; i < maxcpus; i++)
        if (in_service(cpu_infos[i]) && (!allowed || kcpuset_isset(allowed, i)))
            return cpu_infos[i];
    return nullptr;
}

/* False: the thread may run nowhere else. */
static bool move_away(lwp *l, cpu_info *from, cpu_info *to)
{
    lwp_lock(l);
    // Threads of other CPUs need no move, and bound or interrupt threads stay where they are;
    // neither stands in the way of going offline.
    if (l->l_cpu != from || (l->l_pflag & (LP_BOUND | LP_INTR)) != 0) {
        lwp_unlock(l);
        return true;
    }
    // A thread with an affinity set ignores the common target. If its set holds only the CPU that
    // is leaving, nothing is found and the whole attempt fails.
    if (l->l_affinity)
        to = first_in_service(l->l_affinity);
    if (!to) {
        lwp_unlock(l);
        return false;
    }
    lwp_migrate(l, to); /* unlocks it */
    return true;
}

/* These two run on the CPU concerned. */
static void cpu_xc_online(void *cpu, void *)
{
    set_offline(static_cast<cpu_info *>(cpu), false);
}

static void cpu_xc_offline(void *cpu, void *)
{
    auto ci = static_cast<cpu_info *>(cpu);

    // The flag must be set before the search, or first_in_service() could choose this very CPU as
    // the target.
    set_offline(ci, true);
    cpu_info *target = first_in_service(nullptr);
    KASSERT_TEXT(target, "target_ci != NULL");
    {
        mutex_guard guard(proc_lock);
        for (lwp &l : alllwp) {
            if (!move_away(&l, ci, target)) {
                // One thread that cannot leave keeps the CPU in service. Threads that were moved
                // before it are not brought back.
                set_offline(ci, false);
                return;
            }
        }
    }
    // Writes out the state still held in this CPU's registers, so that threads which have left can
    // find it in memory.
    pcu_save_all_on_cpu();
}

// The count includes the CPU itself if it is in service, so 1 means that it is the last one with
// its `spc_psid`.
static unsigned in_service_beside(const cpu_info *ci)
{
    unsigned count = 0;
    for (unsigned i = 0; i < maxcpus; i++)
        count += in_service(cpu_infos[i]) &&
                 cpu_infos[i]->ci_schedstate.spc_psid == ci->ci_schedstate.spc_psid;
    return count;
}

int cpu_setstate(cpu_info *ci, bool online)
{
    KASSERT(mutex_owned(&cpu_lock));

    // Asking for the state that the CPU already has succeeds and leaves `spc_lastmod` alone.
    if (in_service(ci) == online)
        return 0;
    if (online) {
        xc_wait(xc_unicast(0, cpu_xc_online, ci, nullptr, ci));
        KASSERT(in_service(ci));
        ncpuonline++;
    } else {
        if (in_service_beside(ci) == 1)
            return EBUSY;
        xc_wait(xc_unicast(0, cpu_xc_offline, ci, nullptr, ci));
        // The cross-call returns no result; a flag that is clear again means that cpu_xc_offline()
        // gave up.
        if (in_service(ci))
            return EBUSY;
        ncpuonline--;
    }
    ci->ci_schedstate.spc_lastmod = time_second;
    return 0;
}

int cpu_setintr(cpu_info *, bool)
{
    return EOPNOTSUPP;
}

unsigned cpu_intr_count(cpu_info *)
{
    return 0;
}

bool cpu_softintr_p()
{
    return (curlwp->l_pflag & LP_INTR) != 0;
}
