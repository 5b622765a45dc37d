/* The policy by itself, with a process and a CPU that are only records. */
#include "kern/process/proc.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/sched/usage.h"
#include "kern/test/ktest.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "machine/thread.h"
#include <initializer_list>
#include <span>
#include <utility>

static constinit cpu_info cpu = {};
static constinit proc process = {};
alignas(LWP_ALIGNMENT) static constinit lwp thread = {}, idle = {};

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
        process.p_estcpu = c.estcpu;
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

KTEST(use_rises_to_its_limit_and_fades)
{
    prepare(SCHED_OTHER);
    process.p_estcpu = 0;
    for (int tick = 0; tick < 20; tick++) {
        sched_schedclock(&thread);
        sched_schedclock(&idle);
        KCHECK_EQ(process.p_estcpu, min((tick + 1) * 2048u, 36864u));
        KCHECK_EQ(idle.l_priority, 43 - min(tick + 1, 18));
    }

    /* Two thirds stay each second while nobody else wants to run, also while it sleeps. */
    static constexpr struct {
        unsigned seconds, left;
    } cases[] = {{0, 36864}, {1, 24576}, {2, 16384}, {3, 10922}, {40, 0}};
    for (const auto &c : cases) {
        process.p_estcpu = 36864;
        process.p_estcpu_time = sched_pstats_ticks - c.seconds;
        for (lwp *each : {&thread, &idle}) {
            lwp_lock(each);
            sched_setrunnable(each);
            lwp_unlock(each);
            KCHECK_EQ(process.p_estcpu, c.left);
            KCHECK_EQ(each->l_priority, 43 - int(c.left / 2048));
        }
    }
}

/* How their parent goes on does not depend on it. */
KTEST(newest_of_children_that_begin_together_goes_first)
{
    static constinit proc parent = {}, children[80] = {};
    const auto begin = [](proc &child) {
        sched_proc_fork(&parent, &child);
        KCHECK_EQ(child.p_estcpu, 4096u);
        KCHECK_EQ(parent.p_estcpu, 4096u);
        parent.p_children.push_front(&child);
    };

    parent.p_estcpu = 4096;
    mutex_guard guard(proc_lock);
    begin(children[0]);
    children[0].p_forktime -= 2;
    begin(children[1]);
    children[1].p_forktime--;
    for (unsigned i = 2; i < std::size(children); i++)
        begin(children[i]);
    KCHECK_EQ(children[0].p_estcpu, 4096u);
    for (unsigned i = 1; i < std::size(children); i++)
        KCHECK_EQ(children[i].p_estcpu, min(4096 + 2048 * (std::size(children) - 1 - i), 36864u));

    /* One command after the other costs the others nothing more. */
    for (int i = 0; i < 5; i++) {
        parent.p_children.remove(&children[79]);
        begin(children[79]);
    }
    KCHECK_EQ(children[78].p_estcpu, 6144u);

    /* He pays for what they have used, and not for what they began with. */
    sched_proc_exit(&parent, &children[78]);
    KCHECK_EQ(parent.p_estcpu, 4096u);
    children[78].p_estcpu += 2048;
    sched_proc_exit(&parent, &children[78]);
    KCHECK_EQ(parent.p_estcpu, 6144u);
    for (int i = 0; i < 20; i++)
        sched_proc_exit(&parent, &children[78]);
    KCHECK_EQ(parent.p_estcpu, 36864u);
    parent.p_children = {};
}

/* Whoever starts one orphan after the other would have the time of all of them. */
KTEST(orphans_go_on_where_the_first_process_is)
{
    static constinit proc first = {}, fresh = {}, old = {};
    const mutex_guard guard(proc_lock);
    proc *const real = std::exchange(initproc, &first);

    first.p_estcpu = 10000;
    first.p_estcpu_time = sched_pstats_ticks;
    fresh.p_estcpu = fresh.p_estcpu_inherited = 2000;
    old.p_estcpu = 20000;
    for (proc *child : {&fresh, &old})
        sched_proc_orphaned(child);
    KCHECK(fresh.p_estcpu == 10000 && fresh.p_estcpu_inherited == 10000);
    KCHECK(old.p_estcpu == 20000 && old.p_estcpu_inherited == 0);
    initproc = real;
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
