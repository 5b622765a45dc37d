/* The policy by itself, with a process and a CPU that are only records. */
#include "kern/process/proc.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/sched/usage.h"
#include "kern/test/ktest.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "machine/thread.h"
#include <initializer_list>

static constinit cpu_info cpu = {};
static constinit proc process = {};
alignas(LWP_ALIGNMENT) static constinit lwp thread = {}, idle = {};

// Puts the records back to a known state: no use, no sleep time, nice 20. Both threads are
// LSSLEEP, so decay works with a load of one unless a test changes the state.
static void prepare(int sched_class)
{
    // The CPU record outlives each test, so it is attached only the first time.
    if (!cpu.ci_schedstate.spc_mutex)
        sched_cpuattach(&cpu);
    cpu.ci_want_resched = 0;
    cpu.ci_data.cpu_onproc = &thread;
    cpu.ci_data.cpu_idlelwp = &idle;
    // With this flag and no other, the first tick of an ordinary thread only notes the slice and
    // asks for nothing.
    cpu.ci_schedstate.spc_flags = SPCF_1STCLASS;
    cpu.ci_schedstate.spc_curpriority = 0;
    process.p_nice = 20;
    for (lwp *each : {&thread, &idle})
        *each = {
            {{.l_cpu = &cpu, .l_mutex = cpu.ci_schedstate.spc_lwplock, .l_stat = LSSLEEP},
             {.l_proc = &process}},
            {.l_class = sched_class, .l_syncobj = &sched_syncobj},
        };
}

KTEST(priority_is_what_use_and_niceness_leave)
{
    // The best priority is 63 and 2048 units of use cost one step: 36864 is 18 steps, so nice 20
    // gives 63 - 18 - 20 = 25. The last case would come to -37 and stops at 0.
    static constexpr struct {
        int nice;
        unsigned estcpu;
        int priority;
    } cases[] = {
        {20, 0, 43},    {20, 2047, 43}, {20, 2048, 42},    {20, 36864, 25},
        {40, 36864, 5}, {0, 0, 63},     {40, 60 << 11, 0},
    };
    prepare(SCHED_OTHER);
    for (const auto &c : cases) {
        process.p_nice = c.nice;
        thread.l_estcpu = c.estcpu;
        lwp_lock(&thread);
        resetpriority(&thread);
        lwp_unlock(&thread);
        KCHECK_EQ(thread.l_priority, c.priority);
    }
    // Real-time threads keep the priority they were given, whatever their use.
    prepare(SCHED_FIFO);
    thread.l_priority = 100;
    lwp_lock(&thread);
    resetpriority(&thread);
    lwp_unlock(&thread);
    KCHECK_EQ(thread.l_priority, 100);
}

KTEST(use_rises_to_its_limit_and_fades_in_sleep)
{
    prepare(SCHED_OTHER);
    // Each tick adds 1024, so the limit of 36864 is reached after 36 ticks and the other 64 change
    // nothing.
    for (int tick = 0; tick < 100; tick++)
        sched_schedclock(&thread);
    KCHECK_EQ(thread.l_estcpu, 36864u);
    KCHECK_EQ(thread.l_priority, 25);

    /* Two thirds stay for each second of sleep, whatever the load is. */
    const std::uint32_t real_load = averunnable.ldavg[0];
    // A load of 250 would all but stop the decay if a sleeper were subject to it.
    averunnable.ldavg[0] = 250 * FSCALE;
    // The first second is taken off as already decayed, and the loop runs once less than what
    // remains: 3 seconds mean one step, 36864 * 2 / 3 = 24576. At 15, the remaining 14 reach seven
    // times the load factor of 2, and the use is dropped to 0.
    static constexpr struct {
        unsigned seconds, left;
    } cases[] = {{0, 36864}, {1, 36864}, {2, 36864}, {3, 24576}, {4, 16384}, {14, 283}, {15, 0}};
    for (const auto &c : cases) {
        thread.l_estcpu = 36864;
        thread.l_slptime = c.seconds;
        lwp_lock(&thread);
        sched_setrunnable(&thread);
        lwp_unlock(&thread);
        KCHECK_EQ(thread.l_estcpu, c.left);
    }
    // The hook leaves threads alone that have slept for more than a second.
    thread.l_slptime = 0;
    for (int state : {LSSLEEP, LSONPROC}) {
        thread.l_estcpu = 36864;
        thread.l_stat = state;
        lwp_lock(&thread);
        sched_pstats_hook(&thread, false);
        lwp_unlock(&thread);
        // Awake, the thread is subject to the real load factor of 500: 36864 * 500 / 501 = 36790.
        KCHECK_EQ(thread.l_estcpu, state == LSSLEEP ? 24576u : 36790u);
    }
    // The load average belongs to the running kernel and must be put back.
    averunnable.ldavg[0] = real_load;
}

/* A parent pays for what a child has used, not for what it began with. */
KTEST(use_is_handed_on_and_charged)
{
    // Only the excess is charged: 9000 - 8000 adds 1000, while a child that used less gives
    // nothing back. In the last case 30000 + 6864 comes to exactly the limit.
    static constexpr struct {
        unsigned before, child, after;
    } cases[] = {{8000, 7000, 8000}, {8000, 8000, 8000}, {8000, 9000, 9000}, {30000, 36864, 36864}};
    static constinit proc child = {};
    static kmutex lock;

    prepare(SCHED_OTHER);
    mutex_init(&lock, MUTEX_DEFAULT, IPL_NONE);
    process.p_lock = &lock;
    process.p_lwps.push_front(&thread);
    child.p_lwps.push_front(&idle);
    for (const auto &c : cases) {
        thread.l_estcpu = c.before;
        sched_lwp_fork(&thread, &idle);
        KCHECK_EQ(idle.l_estcpu, c.before);
        {
            // sched_proc_fork wants the lock held, but sched_proc_exit takes it itself, so the
            // guard must end before that call.
            mutex_guard guard(lock);
            sched_proc_fork(&process, &child);
        }
        idle.l_estcpu = c.child;
        sched_proc_exit(&process, &child);
        KCHECK_EQ(thread.l_estcpu, c.after);
    }

    /* However much of that it has forgotten meanwhile, awake and asleep. */
    thread.l_estcpu = 20000;
    sched_lwp_fork(&thread, &idle);
    lwp_lock(&idle);
    // Use and inheritance decay alike, 20000 to 13333 here and to 8888 after the sleep, so the
    // 5000 added below are the whole difference that the parent pays.
    sched_pstats_hook(&idle, false);
    idle.l_slptime = 3;
    sched_setrunnable(&idle);
    lwp_unlock(&idle);
    KCHECK(idle.l_estcpu < 20000);
    idle.l_estcpu += 5000;
    sched_proc_exit(&process, &child);
    KCHECK_EQ(thread.l_estcpu, 25000u);
    process.p_lwps.remove(&thread);
    child.p_lwps.remove(&idle);
    mutex_destroy(&lock);

    // sched_lwp_collect charges the thread that runs this test, so its real use is saved and
    // restored.
    const unsigned own = curlwp->l_estcpu;
    curlwp->l_estcpu = 1000;
    sched_lwp_fork(curlwp, &thread);
    // The first thread collected has used nothing beyond its 1000. The next two each add 20000 -
    // 1000, and the second of these would reach 39000 but for the limit.
    for (const unsigned then : {1000, 20000, 36864}) {
        sched_lwp_collect(&thread);
        KCHECK_EQ(curlwp->l_estcpu, then);
        thread.l_estcpu = 20000;
    }
    curlwp->l_estcpu = own;
}

KTEST(turns_are_the_shorter_the_more_wait)
{
    // The ordinary cases fit ten ticks divided among those waiting, but at least one. Round-robin
    // threads keep all ten.
    static constexpr struct {
        int sched_class;
        unsigned waiting;
        int ticks;
    } cases[] = {
        {SCHED_OTHER, 0, 10}, {SCHED_OTHER, 1, 10}, {SCHED_OTHER, 3, 3},
        {SCHED_OTHER, 40, 1}, {SCHED_RR, 40, 10},
    };
    for (const auto &c : cases) {
        prepare(c.sched_class);
        // The count is set by hand with nothing queued, so it must go back to 0 before the record
        // is used again.
        cpu.ci_schedstate.spc_count = c.waiting;
        sched_tick(&cpu);
        cpu.ci_schedstate.spc_count = 0;
        KCHECK_EQ(cpu.ci_schedstate.spc_ticks, c.ticks);
    }
}

/* What the CPU is asked for when slice after slice ends without a switch. */
KTEST(hogs_are_asked_then_forced)
{
    // An ordinary thread is noted, asked with 127, then forced with 223, as each tick sets a flag
    // that the next one finds.
    static constexpr struct {
        int sched_class;
        int asked[4]; /* the priority of each request; 0: none */
    } cases[] = {
        {SCHED_OTHER, {0, 127, 223, 223}},
        {SCHED_RR, {223, 223, 223, 223}},
        {SCHED_FIFO, {0, 0, 0, 0}},
    };
    for (const auto &c : cases) {
        prepare(c.sched_class);
        for (int asked : c.asked) {
            /* A request shows only when it beats who runs. */
            const unsigned flags = cpu.ci_schedstate.spc_flags;
            // Four ticks probe the same slice, so each starts from the saved flags; those of the
            // last carry over to the next slice. A request of 127 beats only 126, and one of 223
            // beats all but 223.
            for (int running : {126, 127, 222, 223}) {
                cpu.ci_schedstate.spc_flags = flags;
                cpu.ci_schedstate.spc_curpriority = running;
                cpu.ci_want_resched = 0;
                sched_tick(&cpu);
                KCHECK_EQ(cpu.ci_want_resched != 0, asked > running);
            }
        }
    }
    prepare(SCHED_OTHER);
    // An idle thread gets no grace: its first tick already makes a request.
    cpu.ci_data.cpu_onproc = &idle;
    sched_tick(&cpu);
    KCHECK(cpu.ci_want_resched & RESCHED_IDLE);
}
