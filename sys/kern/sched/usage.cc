#include "kern/sched/usage.h"
#include "kern/base/printf.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/signal/signal.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/ratecheck.h"
#include "machine/atomic.h"

constinit loadavg averunnable = {{0, 0, 0}, FSCALE};
constinit unsigned sched_pstats_ticks = 0;

/* Decay factors: exp(-1/20) once a second; exp(-5/60), exp(-5/300), exp(-5/900) for the load. */
static constexpr unsigned cexp[3] = {1884, 2014, 2036};

static constexpr unsigned LOAD_INTERVAL = 5; /* seconds */
static constexpr unsigned XCPU_INTERVAL = 5; /* seconds between two warnings */

static void sched_lwp_stats(lwp *l) REQUIRES(l)
{
    if (l->l_stat == LSSLEEP || l->l_stat == LSSTOP || l->l_stat == LSSUSPENDED)
        l->l_slptime++;

    bool batch = false;
    if (l->l_rticksum > l->l_slpticksum) {
        batch = l->l_flag & LW_BATCH;
        l->l_flag |= LW_BATCH;
    } else {
        l->l_flag &= ~LW_BATCH;
    }
    l->l_rticksum = 0;
    l->l_slpticksum = 0;
    sched_pstats_hook(l, batch);
}

/* Does it want the CPU? A sleep that began just now counts: it may be for the disk. */
static bool is_load(const lwp *l)
{
    if (l->l_flag & (LW_SINTR | LW_SYSTEM))
        return false;
    switch (l->l_stat) {
    case LSSLEEP:
        return l->l_slptime <= 1;
    case LSRUN:
    case LSONPROC:
    case LSIDL:
        return true;
    default:
        return false;
    }
}

static std::uint32_t decay_share(std::uint32_t share)
{
    return std::uint64_t{share} * ccpu >> FSHIFT;
}

/* The thread's second; returns how long it has run in its life, in steps of the CPU's counter. */
static std::uint64_t visit_thread(lwp *l, unsigned clock, unsigned *runnable)
{
    lwp_lock(l);
    const std::uint64_t counts = l->l_rtime;
    l->l_swtime++;
    sched_lwp_stats(l);
    *runnable += is_load(l);
    l->l_pctcpu = decay_share(l->l_pctcpu);
    if (l->l_slptime == 0) {
        unsigned ticks = atomic_swap_uint(&l->l_cpticks, 0);
        l->l_pctcpu += (FSCALE - ccpu) * ((ticks << FSHIFT) / clock) >> FSHIFT;
    }
    lwp_unlock(l);
    return counts;
}

/*
 * The first warning comes at the soft limit, others as more time is used. The limit may be
 * shared with other processes, so what moves on is a mark of the process's own.
 */
int sched_limit_signal(proc *p, std::uint64_t seconds)
{
    const rlimit &limit = p->p_limit->pl_rlimit[RLIMIT_CPU];
    const std::uint64_t mark = p->p_xcputime > limit.rlim_cur ? p->p_xcputime : limit.rlim_cur;

    if (seconds >= limit.rlim_max) {
        static constinit message_limit messages = {};
        if (messages.allows())
            log(LOG_NOTICE, "pid %d, command %s, is killed: %s\n", p->p_pid, p->p_comm,
                "exceeded RLIMIT_CPU");
        uprintf_locked("pid %d, command %s, is killed: %s\n", p->p_pid, p->p_comm,
                       "exceeded RLIMIT_CPU");
        return SIGKILL;
    }
    if (seconds < mark)
        return 0;
    p->p_xcputime = mark + XCPU_INTERVAL;
    return SIGXCPU;
}

static int visit_process(proc *p, unsigned clock, unsigned *runnable)
{
    static constinit bool went_backwards = false;
    mutex_guard guard(*p->p_lock);

    std::uint64_t counts = 0;
    for (lwp &l : p->p_lwps)
        if ((l.l_flag & LW_IDLE) == 0)
            counts += visit_thread(&l, clock, runnable);
    p->p_pctcpu = decay_share(p->p_pctcpu);

    bintime ran = bintime_of(counts, curcpu()->ci_cctr_freq);
    bintime_add(&ran, &p->p_rtime);
    if (ran.sec < 0) {
        if (!went_backwards)
            printf("WARNING: negative runtime; monotonic clock has gone backwards\n");
        went_backwards = true;
        return 0;
    }
    return p->p_flag & PK_SYSTEM ? 0 : sched_limit_signal(p, ran.sec); /* whatever its limits are */
}

static void update_load(unsigned runnable)
{
    for (int i = 0; i < 3; i++) {
        std::uint64_t sum = std::uint64_t{cexp[i]} * averunnable.ldavg[i] +
                            std::uint64_t{FSCALE - cexp[i]} * runnable * FSCALE;
        averunnable.ldavg[i] = sum >> FSHIFT;
    }
}

void sched_pstats()
{
    static constinit unsigned pass = 0;
    const unsigned clock = stathz ? stathz : hz;
    unsigned runnable = 0;

    sched_pstats_ticks++;
    pass = (pass + 1) % LOAD_INTERVAL;

    mutex_guard guard(proc_lock);
    for (proc &p : allproc) {
        if (p.p_flag & PK_MARKER)
            continue;
        if (int signal = visit_process(&p, clock, &runnable))
            psignal(&p, signal);
    }
    if (pass == 0)
        update_load(runnable);
    cv_broadcast(&lbolt);
}
