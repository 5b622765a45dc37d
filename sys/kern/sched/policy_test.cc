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
static std::uint32_t real_load;

static void prepare(int sched_class)
{
    if (!cpu.ci_schedstate.spc_mutex)
        sched_cpuattach(&cpu);
    cpu.ci_want_resched = 0;
    cpu.ci_data.cpu_onproc = &thread;
    cpu.ci_data.cpu_idlelwp = &idle;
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
    for (int tick = 0; tick < 100; tick++)
        sched_schedclock(&thread);
    KCHECK_EQ(thread.l_estcpu, 36864u);
    KCHECK_EQ(thread.l_priority, 25);

    real_load = averunnable.ldavg[0];
    averunnable.ldavg[0] = FSCALE; /* two thirds stay each second */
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

    /* The average tells of a rush for minutes. */
    averunnable.ldavg[0] = 250 * FSCALE;
    thread.l_estcpu = 36864;
    thread.l_slptime = 5;
    lwp_lock(&thread);
    sched_setrunnable(&thread);
    lwp_unlock(&thread);
    KCHECK_EQ(thread.l_estcpu, 10922u);
    averunnable.ldavg[0] = real_load;
}

/* Who had many threads would go behind everybody else, however much or little those have used. */
KTEST(use_of_joined_threads_has_its_limit)
{
    const unsigned own = curlwp->l_estcpu;
    sched_lwp_fork(curlwp, &thread);
    for (int joined = 0; joined < 10; joined++)
        sched_lwp_collect(&thread);
    KCHECK(curlwp->l_estcpu <= own + 2048); /* it goes on itself */

    thread.l_estcpu = 20000;
    thread.l_estcpu_inherited = 0;
    for (int joined = 0; joined < 10; joined++)
        sched_lwp_collect(&thread);
    KCHECK_EQ(curlwp->l_estcpu, 36864u);
    curlwp->l_estcpu = own;
}

/* Otherwise who is at the limit and forks without end would be the most urgent of all. */
KTEST(parent_gets_back_no_more_than_he_paid_for_children)
{
    static constexpr struct {
        unsigned children, before, after;
    } cases[] = {{5, 0, 0}, {5, 20000, 20000}, {20, 35000, 36864}, {20, 36864, 36864}};
    static constinit proc children[20] = {};
    static kmutex lock;

    prepare(SCHED_OTHER);
    mutex_init(&lock, MUTEX_DEFAULT, IPL_NONE);
    process.p_lock = &lock;
    process.p_lwps.push_front(&thread);
    for (const auto &c : cases) {
        thread.l_estcpu = c.before;
        for (unsigned i = 0; i < c.children; i++) {
            mutex_guard guard(lock);
            sched_proc_fork(&process, &children[i]);
        }
        for (unsigned i = 0; i < c.children; i++) {
            idle.l_estcpu = idle.l_estcpu_inherited = children[i].p_estcpu_inherited;
            children[i].p_lwps.push_front(&idle); /* it did nothing */
            sched_proc_exit(&process, &children[i]);
            children[i].p_lwps.remove(&idle);
        }
        KCHECK_EQ(thread.l_estcpu, c.after);
    }

    /*
     * Nor does he pay once more for what a child has from him, if it ends just after a rush. Then
     * he is as if he had done himself what the child did.
     */
    thread.l_estcpu = 18000;
    {
        mutex_guard guard(lock);
        sched_proc_fork(&process, &children[0]);
    }
    sched_lwp_fork(&thread, &idle);
    idle.l_estcpu += 4096;
    real_load = averunnable.ldavg[0];
    const unsigned really_runnable = sched_runnable;
    averunnable.ldavg[0] = 10 * FSCALE;
    sched_runnable = 10;
    for (lwp *each : {&thread, &idle}) {
        lwp_lock(each);
        sched_pstats_hook(each, false);
        each->l_slptime = 5;
        sched_setrunnable(each);
        lwp_unlock(each);
    }
    averunnable.ldavg[0] = real_load;
    sched_runnable = really_runnable;
    children[0].p_lwps.push_front(&idle);
    sched_proc_exit(&process, &children[0]);
    const unsigned forgotten = 18000 + 4096 - thread.l_estcpu; /* 1/21 four times */
    KCHECK(forgotten > 3900 && forgotten < 3930);
    children[0].p_lwps.remove(&idle);

    process.p_lwps.remove(&thread);
    mutex_destroy(&lock);
}

/* What the CPU is asked for when slice after slice ends without a switch. */
KTEST(hogs_are_asked_then_forced)
{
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
    cpu.ci_data.cpu_onproc = &idle;
    sched_tick(&cpu);
    KCHECK(cpu.ci_want_resched & RESCHED_IDLE);
}
