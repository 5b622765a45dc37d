/*
 * How time is shared. What a process has used of the CPU is an estimate that rises with every tick
 * of the scheduler's clock while one of its threads runs, and decays once a second, the slower the
 * more programs want to run. The priority of all its threads is what is left of the best one after
 * that and the nice value. Those that wait for their turn hear of it when that would come.
 */
#include "kern/process/proc.h"
#include "kern/sched/run_time.h"
#include "kern/sched/sched.h"
#include "kern/sched/usage.h"
#include "kern/sync/sleepq.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include <utility>

constinit int sched_rrticks = 0;

/* `p_estcpu` in units of 1/2048 of a priority step. */
static constexpr unsigned ESTCPU_SHIFT = 11;
static constexpr unsigned ESTCPU_TICK = 1024;
static constexpr unsigned ESTCPU_MAX = 18 << ESTCPU_SHIFT;

/* What a switch is asked for with: politely, or at any price. */
static constexpr int PRI_SHARE = 127;
static constexpr int PRI_FORCE = PRI_COUNT - 1;

static unsigned cap_estcpu(unsigned estcpu)
{
    return estcpu < ESTCPU_MAX ? estcpu : ESTCPU_MAX;
}

void resetpriority(lwp *l)
{
    KASSERT(lwp_locked(l, NULL));
    if (l->l_class != SCHED_OTHER)
        return;

    int priority = PRI_USER_BEST - int(l->l_proc->p_estcpu >> ESTCPU_SHIFT) - l->l_proc->p_nice;
    if (priority < 0)
        priority = 0;
    if (priority == l->l_priority)
        return;
    l->l_syncobj->sobj_changepri(l, priority);
    KASSERT_TEXT(l->l_priority == priority, "l->l_priority == pri");
}

void sched_schedclock(lwp *l)
{
    if (l->l_class != SCHED_OTHER)
        return;
    KASSERT(curcpu()->ci_data.cpu_onproc != curcpu()->ci_data.cpu_idlelwp);
    lwp_lock(l);
    l->l_proc->p_estcpu = cap_estcpu(l->l_proc->p_estcpu + ESTCPU_TICK);
    resetpriority(l);
    lwp_unlock(l);
}

/*
 * A thread that did not switch for a whole slice is asked to, and forced to after the next one.
 * Both flags fall at every switch.
 */
static int priority_of_request(schedstate_percpu *spc, int sched_class)
{
    if (sched_class == SCHED_FIFO)
        return PRI_NONE;
    if (sched_class == SCHED_RR || (spc->spc_flags & SPCF_SHOULDYIELD))
        return PRI_FORCE;
    if ((spc->spc_flags & (SPCF_SEENRR | SPCF_1STCLASS)) == SPCF_1STCLASS) {
        spc->spc_flags |= SPCF_SEENRR;
        return PRI_NONE;
    }
    spc->spc_flags |= SPCF_SHOULDYIELD;
    return PRI_SHARE;
}

void sched_tick(cpu_info *ci)
{
    schedstate_percpu *spc = &ci->ci_schedstate;
    lwp *l = ci->ci_data.cpu_onproc;

    spc->spc_ticks = sched_rrticks;
    if (!l)
        return;
    lwp_lock(l);
    updatertime(l, cpu_counter32());
    lwp_unlock(l);

    int priority = PRI_SHARE;
    if (l != ci->ci_data.cpu_idlelwp) {
        KASSERT(l->l_mutex != spc->spc_mutex);
        priority = priority_of_request(spc, l->l_class);
    }
    if (priority == PRI_NONE)
        return;
    mutex_spin_enter(spc->spc_mutex);
    sched_resched_cpu(ci, priority, false);
    mutex_spin_exit(spc->spc_mutex);
}

/*
 * Who gets little because many want to run would be as urgent as ever, if it were not remembered
 * longer then. So it is when a sleep of many seconds ends, since many may wake at once.
 */
static void forget_use(proc *p)
{
    const unsigned seconds =
        sched_pstats_ticks - std::exchange(p->p_estcpu_time, sched_pstats_ticks);
    const unsigned programs = min(curcpu()->ci_schedstate.spc_count, nprocs);
    const unsigned load = 2 * max(programs, 1u);

    for (unsigned i = 0; i < seconds && (p->p_estcpu | p->p_estcpu_inherited) != 0; i++) {
        p->p_estcpu = p->p_estcpu * load / (load + 1);
        p->p_estcpu_inherited = p->p_estcpu_inherited * load / (load + 1);
    }
}

void sched_pstats_hook(lwp *l, bool)
{
    /* A long sleep is made up for when it ends. */
    if (l->l_slptime <= 1)
        sched_setrunnable(l);
}

void sched_setrunnable(lwp *l)
{
    forget_use(l->l_proc);
    resetpriority(l);
}

void sched_nice(proc *p, int nice)
{
    KASSERT(mutex_owned(p->p_lock));
    p->p_nice = nice;
    for (lwp &l : p->p_lwps) {
        lwp_lock(&l);
        resetpriority(&l);
        lwp_unlock(&l);
    }
}

/*
 * Children that have begun lately have used nothing yet, and together would go before everybody
 * else: who has computed for long would stand still until all have used as much. So each is taken
 * for one that is a priority step ahead of the next younger one in that. The newest goes first:
 * somebody waits for it, who has started many and goes on.
 */
void sched_proc_fork(proc *parent, proc *child)
{
    unsigned use = parent->p_estcpu;

    child->p_estcpu = child->p_estcpu_inherited = use;
    child->p_estcpu_time = child->p_forktime = sched_pstats_ticks;
    for (proc &elder : parent->p_children) {
        if (sched_pstats_ticks - elder.p_forktime > 1)
            continue;
        use = cap_estcpu(use + (1 << ESTCPU_SHIFT));
        elder.p_estcpu = max(elder.p_estcpu, use);
        elder.p_estcpu_inherited = max(elder.p_estcpu_inherited, use);
    }
}

/* Who collects a child is charged what that has used, not what it began with. */
void sched_proc_exit(proc *parent, proc *child)
{
    if (child->p_estcpu > child->p_estcpu_inherited)
        parent->p_estcpu =
            cap_estcpu(parent->p_estcpu + child->p_estcpu - child->p_estcpu_inherited);
}

/* The first process pays for what orphans use, and each goes on where that has brought him. */
void sched_proc_orphaned(proc *child)
{
    forget_use(initproc);
    if (child->p_estcpu >= initproc->p_estcpu)
        return;
    child->p_estcpu_inherited += initproc->p_estcpu - child->p_estcpu;
    child->p_estcpu = initproc->p_estcpu;
}

void sched_vforkexec([[maybe_unused]] lwp *l, bool)
{
    KASSERT(l == curlwp);
}
