/* A run queue of its own, with threads that are no more than records, against a plain search. */
#include "kern/process/proc.h"
#include "kern/sched/runq.h"
#include "kern/test/ktest.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include <initializer_list>
#include <span>

static constexpr unsigned THREADS = 24;
static constexpr int priorities[] = {0, 1, 31, 32, 33, 63, 64, 96, 127, 128, 220, 223};

static constinit cpu_info cpu = {};
alignas(LWP_ALIGNMENT) static constinit lwp threads[THREADS] = {};

/* Who is queued, in the order in which it will run among its equals. */
static lwp *queued[THREADS];
static unsigned count;

static void make_threads()
{
    if (!cpu.ci_schedstate.spc_mutex)
        sched_cpuattach(&cpu);
    count = 0;
    for (lwp &l : threads)
        l = {
            {{.l_cpu = &cpu, .l_mutex = cpu.ci_schedstate.spc_mutex, .l_stat = LSRUN}, {}},
            {.l_flag = LW_SYSTEM, .l_inheritedprio = -1, .l_protectprio = -1, .l_auxprio = -1},
        };
}

static void model_remove(unsigned at)
{
    for (count--; at < count; at++)
        queued[at] = queued[at + 1];
}

static void model_insert(lwp *l, bool first)
{
    unsigned at = first ? 0 : count;
    for (unsigned i = count++; i > at; i--)
        queued[i] = queued[i - 1];
    queued[at] = l;
}

static int model_best()
{
    int best = 0;
    for (unsigned i = 0; i < count; i++)
        best = queued[i]->l_priority > best ? queued[i]->l_priority : best;
    return best;
}

static lwp *head_of(int priority)
{
    const schedstate_percpu &spc = cpu.ci_schedstate;

    return spc.spc_lone && spc.spc_maxpriority == priority ? spc.spc_lone
                                                           : spc.spc_queue[priority].first;
}

static void check_against_model()
{
    const schedstate_percpu &spc = cpu.ci_schedstate;

    KCHECK_EQ(spc.spc_count, count);
    KCHECK_EQ(spc.spc_maxpriority, model_best());
    for (int priority : priorities) {
        lwp *first = nullptr;
        for (unsigned i = 0; i < count && !first; i++)
            first = queued[i]->l_priority == priority ? queued[i] : nullptr;
        KCHECK_EQ(head_of(priority), first);
        const std::uint32_t bit = 0x80000000u >> priority % 32;
        KCHECK_EQ((runq_bitmap(&spc, priority / 32) & bit) != 0, first != nullptr);
    }
}

KTEST(best_thread_is_first_whatever_comes_and_goes)
{
    make_threads();
    mutex_spin_enter(cpu.ci_schedstate.spc_mutex);
    for (int step = 0; step < 3000; step++) {
        lwp *l = &threads[ktest_random() % THREADS];
        unsigned at = 0;
        while (at < count && queued[at] != l)
            at++;
        if (at < count) {
            sched_dequeue(l);
            model_remove(at);
        } else {
            const bool preempted = ktest_random() % 2, is_new = ktest_random() % 4 == 0;
            const bool slice_left = ktest_random() % 2;
            l->l_priority = priorities[ktest_random() % std::size(priorities)];
            l->l_class = ktest_random() % 2 ? SCHED_FIFO : SCHED_OTHER;
            l->l_pflag = (preempted ? unsigned{LP_PREEMPTING} : 0) |
                         (ktest_random() % 2 ? unsigned{LP_BOUND} : 0);
            l->l_rtime = is_new ? 0 : 1ull << 32;
            l->l_turn = slice_left - curcpu()->ci_cctr_freq / hz * (sched_rrticks - 1);
            sched_enqueue(l);
            model_insert(l, l->l_class == SCHED_FIFO ? preempted
                                                     : is_new || (preempted && slice_left));
        }
        check_against_model();
    }
    while (count > 0) {
        sched_dequeue(queued[0]);
        model_remove(0);
    }
    mutex_spin_exit(cpu.ci_schedstate.spc_mutex);
}

KTEST(round_robin_keeps_its_turn_until_the_slice_is_over)
{
    make_threads();
    const unsigned now = getticks();
    lwp &other = threads[0], &l = threads[1];

    other.l_class = l.l_class = SCHED_RR;
    other.l_priority = l.l_priority = PRI_KTHREAD;
    l.l_pflag = LP_PREEMPTING;
    mutex_spin_enter(cpu.ci_schedstate.spc_mutex);
    for (int used : {0, sched_rrticks - 1, sched_rrticks, sched_rrticks + 1}) {
        l.l_rticks = now - used;
        sched_enqueue(&other);
        sched_enqueue(&l);
        KCHECK_EQ(head_of(PRI_KTHREAD), used < sched_rrticks ? &l : &other);
        sched_dequeue(&l);
        sched_dequeue(&other);
    }
    mutex_spin_exit(cpu.ci_schedstate.spc_mutex);
}

/* Unless the one that begins them has become less urgent in between. */
KTEST(processes_begun_in_one_go_keep_their_order)
{
    static constexpr int priority[] = {43, 43, 42}, first[] = {0, 0, 2};
    static constinit proc processes[3] = {};

    make_threads();
    mutex_spin_enter(cpu.ci_schedstate.spc_mutex);
    for (int i = 0; i < 3; i++) {
        threads[i].l_proc = &processes[i];
        threads[i].l_priority = priority[i];
        sched_enqueue(&threads[i]);
        KCHECK_EQ(head_of(priority[i]), &threads[first[i]]);
    }
    for (int i = 0; i < 3; i++)
        sched_dequeue(&threads[i]);
    mutex_spin_exit(cpu.ci_schedstate.spc_mutex);
}

KTEST(effective_priority)
{
    make_threads();
    static constexpr struct {
        unsigned flag;
        int priority, kpriority, kpribase, auxprio, effective;
    } cases[] = {
        {0, 43, false, PRI_KERNEL, -1, 43},        {0, 43, true, PRI_KERNEL, -1, 85},
        {0, 43, true, PRI_KTHREAD, -1, 117},       {0, 64, true, PRI_KERNEL, -1, 64},
        {LW_SYSTEM, 43, true, PRI_KERNEL, -1, 43}, {0, 43, true, PRI_KERNEL, 100, 100},
        {0, 43, false, PRI_KERNEL, 20, 43},        {LW_SYSTEM, 96, true, PRI_KERNEL, 220, 220},
    };
    lwp &l = threads[0];
    for (const auto &c : cases) {
        l.l_flag = c.flag;
        l.l_priority = c.priority;
        l.l_kpriority = c.kpriority;
        l.l_kpribase = c.kpribase;
        l.l_auxprio = c.auxprio;
        KCHECK_EQ(lwp_eprio(&l), c.effective);
    }
}
