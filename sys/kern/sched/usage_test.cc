/*
 * Drives the once-a-second accounting by hand, on one made-up process with one thread, and checks
 * the numbers it leaves behind. prepare() builds both afresh for each test, so no state carries
 * over. The first test hangs the process into allproc for sched_pstats() to find and puts the real
 * load averages back at its end; the second only asks sched_limit_signal() about given seconds.
 */
#include "abi/signal.h"
#include "kern/cpu/info.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/sched/usage.h"
#include "kern/test/ktest.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include <initializer_list>

static constinit proc process = {};
alignas(LWP_ALIGNMENT) static constinit lwp thread = {};
static constinit plimit limits = {};
static kmutex process_lock;

static void prepare()
{
    mutex_init(&process_lock, MUTEX_DEFAULT, IPL_NONE);
    for (rlimit &limit : limits.pl_rlimit)
        limit = {RLIM_INFINITY, RLIM_INFINITY};
    process = {
        {.p_lock = &process_lock, .p_limit = &limits, .p_stat = SACTIVE}, {}, {.p_comm = "test"}};
    thread = {
        {{.l_cpu = curcpu(), .l_mutex = curcpu()->ci_schedstate.spc_lwplock, .l_stat = LSONPROC},
         {.l_proc = &process}},
        {.l_syncobj = &sched_syncobj},
    };
    // The assignments above have emptied the list and the thread's links, so the second test can
    // push the same thread again.
    process.p_lwps.push_front(&thread);
}

// Less than 12 units off, about 0.6 percent of FSCALE: for 632 thousandths, 632 * 2048 / 1000 is
// 1294, so 1283 to 1305 pass.
static bool near(unsigned value, unsigned thousandths)
{
    const unsigned expected = thousandths * FSCALE / 1000;
    return value + 12 > expected && value < expected + 12;
}

/* A process that only computes, for a minute. */
KTEST(averages_follow_their_exponentials)
{
    static constexpr unsigned PASSES_TO_LOAD = 5;
    const loadavg real = averunnable;
    lwp *init = initproc->p_lwps.first();

    prepare();
    init->l_flag |= LW_SYSTEM; /* waits for its release, and is no load */
    averunnable.ldavg[0] = averunnable.ldavg[1] = averunnable.ldavg[2] = 0;
    {
        mutex_guard guard(proc_lock);
        allproc.push_front(&process);
    }
    for (unsigned second = 1; second <= 12 * PASSES_TO_LOAD; second++) {
        thread.l_cpticks = hz;
        sched_pstats();
        // ccpu / FSCALE is about 0.951, and its 20th power leaves 0.367 of the old share, so 20
        // full seconds from 0 give about 0.633.
        if (second == 20)
            KCHECK(near(thread.l_pctcpu, 632));
    }
    KCHECK(near(averunnable.ldavg[0], 632)); /* 1 - exp(-1), and so on */
    KCHECK(near(averunnable.ldavg[1], 181));
    KCHECK(near(averunnable.ldavg[2], 64));
    KCHECK_EQ(thread.l_swtime, 60u);

    /* Asleep for good, it is no load. */
    thread.l_stat = LSSLEEP;
    for (unsigned second = 0; second < 13 * PASSES_TO_LOAD; second++)
        sched_pstats();
    KCHECK(averunnable.ldavg[0] < 632 * FSCALE / 1000 / 2);
    KCHECK_EQ(thread.l_slptime, 65u);
    {
        mutex_guard guard(proc_lock);
        list<proc, &proc::p_list>::remove(&process);
    }
    init->l_flag &= ~LW_SYSTEM;
    averunnable = real;
}

KTEST(limit_warns_every_five_seconds_and_kills_at_last)
{
    prepare();
    // Warnings come at 10, 15 and 20; from 21, the hard limit, each second brings SIGKILL.
    limits.pl_rlimit[RLIMIT_CPU] = {10, 21};
    for (unsigned second = 0; second < 25; second++) {
        const int expected = second >= 21                                   ? int{SIGKILL}
                             : second == 10 || second == 15 || second == 20 ? int{SIGXCPU}
                                                                            : 0;
        KCHECK_EQ(sched_limit_signal(&process, second), expected);
    }
    KCHECK_EQ(limits.pl_rlimit[RLIMIT_CPU].rlim_cur, 10u); /* others may share it */
}
