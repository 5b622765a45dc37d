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
// The values lie on both sides of the borders between bitmap words, such as 31 and 32, 63 and 64,
// or 127 and 128, where a wrong word or bit would show.
static constexpr int priorities[] = {0, 1, 31, 32, 33, 63, 64, 96, 127, 128, 220, 223};

static constinit cpu_info cpu = {};
alignas(LWP_ALIGNMENT) static constinit lwp threads[THREADS] = {};
static constinit proc processes[THREADS] = {};

/* Who is queued, in the order in which it will run among its equals. */
static lwp *queued[THREADS];
// The first `count` entries of `queued` are valid. The array mixes all priorities; only the order
// among equals has a meaning.
static unsigned count;

static void make_threads()
{
    // The CPU is attached once and shared by the tests. Only the model is emptied below, so each
    // test has to leave the real queue empty.
    if (!cpu.ci_schedstate.spc_mutex)
        sched_cpuattach(&cpu);
    count = 0;
    for (unsigned i = 0; i < THREADS; i++) {
        processes[i].p_nlwps = 1;
        // Different parents, so that no two processes are siblings unless a test makes them so.
        processes[i].p_ppid = pid_t(i);
        // Assigning the whole record also clears priority, class, run time and turn left by an
        // earlier test. The thread's lock is the queue's, so holding `spc_mutex` meets what
        // sched_enqueue() requires.
        threads[i] = {
            {{.l_cpu = &cpu, .l_mutex = cpu.ci_schedstate.spc_mutex, .l_stat = LSRUN},
             {.l_proc = &processes[i]}},
            {.l_flag = LW_SYSTEM, .l_inheritedprio = -1, .l_protectprio = -1, .l_auxprio = -1},
        };
    }
}

// The count falls first, so that `at + 1` never passes the old last entry: of three, removing 0
// copies 1 to 0 and 2 to 1.
static void model_remove(unsigned at)
{
    for (count--; at < count; at++)
        queued[at] = queued[at + 1];
}

// Going first means before everybody, not just before equals. That is enough, as lookups skip
// other priorities.
static void model_insert(lwp *l, bool first)
{
    unsigned at = first ? 0 : count;
    for (unsigned i = count++; i > at; i--)
        queued[i] = queued[i - 1];
    queued[at] = l;
}

// An empty queue gives 0, which is also what `spc_maxpriority` has to be then.
static int model_best()
{
    int best = 0;
    for (unsigned i = 0; i < count; i++)
        best = queued[i]->l_priority > best ? queued[i]->l_priority : best;
    return best;
}

// A lone thread is in no list, so it has to be looked for in `spc_lone`, with `spc_maxpriority` as
// its priority.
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
        // Bits count down from the top: priority 33 is in word 1 as 0x40000000, priority 63 in the
        // same word as 1.
        const std::uint32_t bit = 0x80000000u >> priority % 32;
        KCHECK_EQ((runq_bitmap(&spc, priority / 32) & bit) != 0, first != nullptr);
    }
}

/* A time of running, as the CPU counts it. */
static unsigned used_ticks(int ticks)
{
    // In counts of the cycle counter. Dividing first loses less than one count per tick.
    return curcpu()->ci_cctr_freq / hz * unsigned(ticks);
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
            const bool preempted = ktest_random() % 2, has_run = ktest_random() % 4 != 0;
            const bool is_alone = ktest_random() % 4 != 0, turn_left = ktest_random() % 2;
            // Only the sole thread of a process counts as new; one without run time that has
            // siblings in its process queues like any other.
            const bool is_new = !has_run && is_alone;
            l->l_priority = priorities[ktest_random() % std::size(priorities)];
            l->l_class = ktest_random() % 2 ? SCHED_FIFO : SCHED_OTHER;
            // LP_BOUND is set at random but left out of the expected order, so it must make no
            // difference.
            l->l_pflag = (preempted ? unsigned{LP_PREEMPTING} : 0) |
                         (ktest_random() % 2 ? unsigned{LP_BOUND} : 0);
            l->l_proc->p_nlwps = is_alone ? 1 : 2;
            l->l_rtime = has_run ? 1ull << 32 : 0;
            // 0 is a turn still whole, minus the counts of a full slice is one used up.
            l->l_turn = turn_left ? 0 : -used_ticks(sched_rrticks);
            sched_enqueue(l);
            // A SCHED_FIFO thread goes first only when preempted, whatever its turn. For
            // SCHED_OTHER a new thread goes first, and a preempted one only with some of its turn
            // left.
            model_insert(l,
                         l->l_class == SCHED_FIFO ? preempted : is_new || (preempted && turn_left));
        }
        check_against_model();
    }
    while (count > 0) {
        sched_dequeue(queued[0]);
        model_remove(0);
    }
    mutex_spin_exit(cpu.ci_schedstate.spc_mutex);
}

/* The more wait, the sooner that is over, but not with SCHED_RR. */
KTEST(whoever_is_preempted_keeps_the_rest_of_his_turn)
{
    // The turns follow from a slice of 10 ticks and a count that includes the thread itself: 10 /
    // 2 is 5, and 10 / 21 is 0, raised to 1.
    static constexpr struct {
        int sched_class, others, turn;
    } cases[] = {{SCHED_RR, 1, 10}, {SCHED_RR, 20, 10}, {SCHED_OTHER, 1, 5}, {SCHED_OTHER, 20, 1}};

    make_threads();
    // Equal priorities leave only the order of arrival to tell, and run time keeps anybody from
    // counting as new.
    for (lwp &each : threads) {
        each.l_priority = PRI_KTHREAD;
        each.l_rtime = 1ull << 32;
    }
    lwp &l = threads[THREADS - 1];
    l.l_pflag = LP_PREEMPTING;
    mutex_spin_enter(cpu.ci_schedstate.spc_mutex);
    for (const auto &c : cases) {
        l.l_class = c.sched_class;
        for (int i = 0; i < c.others; i++)
            sched_enqueue(&threads[i]);
        for (int left : {4 * c.turn, 3, 1, -4}) { /* quarters of a tick */
            // Minus what has been used, modulo 2^32. With a turn of 5 ticks and 3 quarters left, 4
            // 1/4 ticks are used; with -4 the turn is overrun by one tick.
            const std::uint32_t turn = unsigned(left) * (used_ticks(1) / 4) - used_ticks(c.turn);
            l.l_turn = turn;
            sched_enqueue(&l);
            // Three quarters of a tick are worth keeping. One quarter is not: the thread goes
            // behind the others and gets a new turn.
            KCHECK_EQ(head_of(PRI_KTHREAD), left > 2 ? &l : &threads[0]);
            KCHECK_EQ(l.l_turn, left > 2 ? turn : 0u); /* or a new one */
            sched_dequeue(&l);
        }
        for (int i = 0; i < c.others; i++)
            sched_dequeue(&threads[i]);
    }
    mutex_spin_exit(cpu.ci_schedstate.spc_mutex);
}

/* A process that has never run goes first, but not before elder siblings that have hardly run. */
KTEST(processes_begun_in_one_go_keep_their_order)
{
    static constexpr struct {
        pid_t parent;
        int used, threads;
    } begun[] = {{1, 4, 1}, {1, 5, 1}, {1, 4, 2}, {2, 4, 1},
                 {1, 0, 1}, {1, 0, 1}, {3, 0, 1}, {3, 0, 1}};
    // 0 to 3 have run and queue in turn. 4 and 5 go behind 0 only, since 1 has run too long, 2 has
    // two threads and 3 has another parent. 6 and 7 have no elder sibling that has run, so they
    // pass everybody but keep their own order.
    static constexpr int order[] = {6, 7, 0, 4, 5, 1, 2, 3};

    make_threads();
    mutex_spin_enter(cpu.ci_schedstate.spc_mutex);
    for (unsigned i = 0; i < std::size(begun); i++) {
        processes[i].p_ppid = begun[i].parent;
        processes[i].p_nlwps = begun[i].threads;
        threads[i].l_rtime = used_ticks(begun[i].used);
        sched_enqueue(&threads[i]);
    }
    for (int i : order) {
        KCHECK_EQ(head_of(0), &threads[i]);
        sched_dequeue(&threads[i]);
    }
    mutex_spin_exit(cpu.ci_schedstate.spc_mutex);
}

// Half of the thread's own priority is added to the kernel base: 43 gives 21, hence 85 and 117 for
// the two bases. System threads and priorities from 64 on are not raised, and `l_auxprio` counts
// only when it is higher.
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
