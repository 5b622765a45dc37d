/*
 * How time is shared. A thread's use of the CPU is an estimate that rises with every tick of
 * the scheduler's clock while it runs and decays once a second, the slower the higher the load
 * is. Its priority is what is left of the best one after its use and its nice value.
 */
#include "kern/process/proc.h"
#include "kern/sched/run_time.h"
#include "kern/sched/runq.h"
#include "kern/sched/usage.h"
#include "kern/sync/sleepq.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"

constinit int sched_rrticks = 0;

/* `l_estcpu` in units of 1/2048 of a priority step. */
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

/* One second's decay of the CPU use; the load factor is twice the load average. */
static unsigned decay_estcpu(unsigned loadfac, unsigned estcpu)
{
    constexpr unsigned FITS = ~0u / ESTCPU_MAX; /* products of larger factors need 64 bits */

    if (estcpu == 0)
        return 0;
    if (loadfac <= FITS && estcpu <= ESTCPU_MAX)
        return estcpu * loadfac / (loadfac + FSCALE);
    return std::uint64_t{estcpu} * loadfac / (std::uint64_t{loadfac} + FSCALE);
}

static unsigned decay_seconds(unsigned loadfac, unsigned estcpu, unsigned seconds)
{
    /* By then nothing is left. */
    if (seconds != 0 && std::uint64_t{seconds} << FSHIFT >= std::uint64_t{7} * loadfac)
        return 0;
    while (estcpu != 0 && seconds > 1) {
        estcpu = decay_estcpu(loadfac, estcpu);
        seconds--;
    }
    return estcpu;
}

/* Whoever sleeps forgets as if he was alone, and is soon as urgent as before. */
static unsigned load_factor(const lwp *l) REQUIRES(l)
{
    return 2 * (l->l_stat == LSSLEEP ? FSCALE : averunnable.ldavg[0]);
}

void resetpriority(lwp *l)
{
    KASSERT(lwp_locked(l, NULL));
    if (l->l_class != SCHED_OTHER)
        return;

    int priority = PRI_USER_BEST - int(l->l_estcpu >> ESTCPU_SHIFT) - l->l_proc->p_nice;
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
    l->l_estcpu = cap_estcpu(l->l_estcpu + ESTCPU_TICK);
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

    spc->spc_ticks = l ? turn_of(spc, l) : sched_rrticks;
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

void sched_pstats_hook(lwp *l, bool)
{
    /* A long sleep is made up for when it ends. */
    if (l->l_slptime > 1)
        return;
    const unsigned loadfac = load_factor(l);
    l->l_estcpu = decay_estcpu(loadfac, l->l_estcpu);
    l->l_estcpu_inherited = decay_estcpu(loadfac, l->l_estcpu_inherited);
    resetpriority(l);
}

void sched_setrunnable(lwp *l)
{
    if (l->l_slptime > 1) {
        const unsigned loadfac = load_factor(l);
        l->l_slptime--; /* the first second was decayed as it passed */
        l->l_estcpu = decay_seconds(loadfac, l->l_estcpu, l->l_slptime);
        l->l_estcpu_inherited = decay_seconds(loadfac, l->l_estcpu_inherited, l->l_slptime);
    }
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

void sched_proc_fork(proc *parent, proc *child)
{
    KASSERT(mutex_owned(parent->p_lock));
    child->p_estcpu_inherited = parent->p_lwps.first()->l_estcpu;
    child->p_forktime = sched_pstats_ticks;
}

/* What a child used beyond its inheritance is charged to its parent. */
void sched_proc_exit(proc *parent, proc *child)
{
    mutex_guard guard(*parent->p_lock);
    lwp *payer = parent->p_lwps.first();
    lwp *last = child->p_lwps.first(); /* which has collected the others */
    const unsigned used = last->l_estcpu, expected = last->l_estcpu_inherited;

    if (used <= expected)
        return;
    lwp_lock(payer);
    payer->l_estcpu = cap_estcpu(payer->l_estcpu + used - expected);
    lwp_unlock(payer);
    last->l_estcpu_inherited = used; /* the next parent does not pay again */
}

void sched_lwp_fork(lwp *parent, lwp *child) HAS_IT_ALONE
{
    child->l_estcpu = child->l_estcpu_inherited = parent->l_estcpu;
}

/* What it began with would double with each short thread that is joined. */
void sched_lwp_collect(lwp *gone)
{
    lwp *l = curlwp;
    const unsigned used = gone->l_estcpu - min(gone->l_estcpu, gone->l_estcpu_inherited);

    lwp_lock(l);
    l->l_estcpu = cap_estcpu(l->l_estcpu + used);
    lwp_unlock(l);
}

void sched_vforkexec([[maybe_unused]] lwp *l, bool)
{
    KASSERT(l == curlwp);
}
