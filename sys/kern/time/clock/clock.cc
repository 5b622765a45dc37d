/*
 * The clock tick. There is one periodic interrupt for everything: it drives time, time-outs,
 * time slices, and the statistics of who uses the CPU.
 */
#include "kern/entropy/rndsource.h"
#include "kern/process/proc.h"
#include "kern/sched/sched.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/tc.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/timer/callout.h"
#include "kern/time/timer/profclock.h"
#include "kern/time/timer/ptimer.h"
#include "machine/atomic.h"
#include "machine/clockframe.h"
#include "machine/machdep.h"
#include "machine/thread.h"

constinit int hz = 100;
constinit int tick = 10000;
constinit int tickadj = 40;
constinit int stathz = 0;

static constinit int hardscheddiv =
    6; /* ticks from one call of the scheduler's clock to the next */
constinit volatile int hardclock_ticks = 0;

/* The tick as a counter: for machines that have nothing better. */

static std::uint32_t get_intr_timecount(timecounter *)
{
    return hardclock_ticks;
}

static constinit timecounter intr_timecounter = {
    .tc_get_timecount = get_intr_timecount,
    .tc_poll_pps = nullptr,
    .tc_counter_mask = ~0u,
    .tc_frequency = 0,
    .tc_name = "clockinterrupt",
    .tc_quality = 0,
    .tc_priv = nullptr,
    .tc_next = nullptr,
};

/* The moment of a tick, measured with the processor's counter, as a source of entropy. */

static constinit struct clockrnd {
    rndsource source;
    volatile unsigned needed; /* samples still wanted */
} hardclockrnd = {};

static void clockrnd_get(std::size_t bytes, void *argument)
{
    static_cast<clockrnd *>(argument)->needed = bytes * 16; /* half a bit a sample */
}

static inline void clockrnd_sample(clockrnd *from)
{
    if (from->needed == 0)
        return;
    rnd_add_uint32(&from->source, 0);
    atomic_dec_uint(&from->needed);
}

/* Statistics. */

/* Where the tick found the CPU, and whom it is charged to. */
static cpu_state charge_tick(const clockframe *frame, proc *p)
{
    if (frame->sr & cpu_clkf_usermode_mask()) {
        KASSERT(p != NULL);
        p->p_uticks++;
        return p->p_nice > NZERO ? CP_NICE : CP_USER;
    }
    if (frame->intr || (curlwp->l_pflag & LP_INTR)) {
        if (p)
            p->p_iticks++;
        return CP_INTR;
    }
    if (!p)
        return CP_IDLE;
    p->p_sticks++;
    return CP_SYS;
}

static void statclock(const clockframe *frame, lwp *l)
{
    std::uint64_t *cp_time = curcpu()->ci_schedstate.spc_cp_time;

    if (l->l_flag & LW_IDLE) {
        cp_time[charge_tick(frame, nullptr)]++;
        return;
    }
    proc *p = l->l_proc;
    mutex_spin_guard guard(p->p_stmutex);
    if (p->p_stflag & PST_PROFIL) {
        bool user = frame->sr & cpu_clkf_usermode_mask();
        addupc_intr(l, user ? frame->pc : cpu_lwp_pc(l));
    }
    cp_time[charge_tick(frame, p)]++;
    atomic_inc_uint(&l->l_cpticks);
}

void startprofclock(proc *p)
{
    KASSERT(mutex_owned(&p->p_stmutex));
    p->p_stflag |= PST_PROFIL;
}

void stopprofclock(proc *p)
{
    KASSERT(mutex_owned(&p->p_stmutex));
    p->p_stflag &= ~PST_PROFIL;
}

void hardclock(clockframe *frame)
{
    cpu_info *ci = curcpu();
    schedstate_percpu *spc = &ci->ci_schedstate;
    lwp *l = ci->ci_data.cpu_onproc;

    clockrnd_sample(&hardclockrnd);
    ptimer_tick(l, frame->sr & cpu_clkf_usermode_mask());
    statclock(frame, l);

    if (--spc->spc_schedticks <= 0) {
        if (!(l->l_flag & LW_IDLE))
            sched_schedclock(l);
        spc->spc_schedticks = hardscheddiv;
    }
    if (--spc->spc_ticks <= 0)
        sched_tick(ci);

    hardclock_ticks = int(getticks() + 1); /* it wraps after 248 days */
    tc_ticktock();
    callout_hardclock();
}

/* Start-up. */

/* kern.clockrate, as programs see it. */
struct clockinfo {
    std::int32_t hz;
    std::int32_t tick;
    std::int32_t tickadj;
    std::int32_t stathz;
    std::int32_t profhz;
};

static int sysctl_kern_clockrate(const sysctl_request *r, const sysctlnode *node)
{
    clockinfo info = {hz, tick, tickadj, stathz ?: hz, stathz ?: hz};

    return sysctl_lookup_in(r, node, info);
}

void initclocks()
{
    const int usual_hz = hz;
    cpu_initclocks();
    if (hz != usual_hz) {
        tick = 1000000 / hz;
        tickadj = 240000 / (60 * hz) ?: 1;
    }
    intr_timecounter.tc_frequency = hz;
    tc_init(&intr_timecounter);

    hardscheddiv = hz / 16;
    if (hardscheddiv == 0)
        panic("hardscheddiv");

    const sysctl_item items[] = {
        {.number = 12,
         .name = "clockrate",
         .type = CTLTYPE_STRUCT,
         .size = sizeof(clockinfo),
         .handler = sysctl_kern_clockrate},
        {.number = 80,
         .name = "hardclock_ticks",
         .type = CTLTYPE_INT,
         .data = const_cast<int *>(&hardclock_ticks)},
    };
    sysctl_create_items(CTL_KERN, items);

    rndsource_setcb(&hardclockrnd.source, clockrnd_get, &hardclockrnd);
    rnd_attach_source(&hardclockrnd.source, "hardclock", RND_TYPE_SKEW,
                      RND_FLAG_HASCB | RND_FLAG_TAKE_TIME | RND_FLAG_COUNT_TIME);
}
