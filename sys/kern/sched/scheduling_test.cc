/* Threads that wait for each other, for time and for the CPU. */
#include "abi/errno.h"
#include "kern/process/life/pidtable.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/signal/pending.h"
#include "kern/signal/sigacts.h"
#include "kern/signal/signal.h"
#include "kern/signal/syscalls.h"
#include "kern/test/processes.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/callout.h"
#include "machine/cpu_counter.h"
#include "machine/thread.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/vnode.h"
#include <initializer_list>

// Every thread made here is joinable and has to be collected with kthread_join(). The argument is
// a plain number, passed as a pointer.
static lwp *start(int priority, int flags, void (*function)(void *), std::uintptr_t argument)
{
    lwp *l = nullptr;
    KCHECK_EQ(kthread_create({.function = function,
                              .argument = reinterpret_cast<void *>(argument),
                              .priority = priority,
                              .flags = flags | KTHREAD_MPSAFE | KTHREAD_MUSTJOIN},
                             &l, "test"),
              0);
    return l;
}

static constexpr unsigned CROWD = 20;
// `order` holds numbers from 1, in the order in which the threads got the CPU.
static unsigned order[CROWD], arrived;

KTEST(urgent_threads_run_first_and_equals_in_turn)
{
    lwp *threads[CROWD];
    int priority[CROWD];

    arrived = 0;
    for (unsigned i = 0; i < CROWD; i++) {
        // Twenty threads on five priorities, so some are certain to be equals.
        priority[i] = PRI_KTHREAD + ktest_random() % 5;
        threads[i] = start(
            priority[i], 0,
            [](void *number) {
                order[arrived++] = reinterpret_cast<std::uintptr_t>(number);
                kthread_exit(0);
            },
            i + 1);
    }
    // The order proves something only if all threads are queued before the first one runs. They
    // get the CPU when the test sleeps in kthread_join().
    KCHECK_EQ(arrived, 0u);
    for (lwp *l : threads)
        kthread_join(l);
    KREQUIRE(arrived == CROWD);
    for (unsigned i = 1; i < CROWD; i++) {
        const unsigned before = order[i - 1] - 1, after = order[i] - 1;
        // From one arrival to the next the priority falls, or it stays and the thread begun
        // earlier comes first.
        KCHECK(priority[before] > priority[after] ||
               (priority[before] == priority[after] && before < after));
    }
}

/* Three addresses that share a queue. */
static char channels[2 * 0x8000 + 1];
// How many sleepers of each address have come back.
static unsigned woken[3];

static char *channel(std::uintptr_t number)
{
    return &channels[number * 0x8000];
}

KTEST(wakeup_reaches_all_who_wait_for_the_address_and_nobody_else)
{
    lwp *threads[9];

    for (unsigned &count : woken)
        count = 0;
    for (unsigned i = 0; i < 9; i++)
        threads[i] = start(
            PRI_KTHREAD, 0,
            [](void *which) {
                const auto number = reinterpret_cast<std::uintptr_t>(which) - 1;
                // There is no time-out, so only a wakeup() can end this sleep, and the result has
                // to be 0.
                KCHECK_EQ(tsleep(channel(number), 0, "test", 0), 0);
                woken[number]++;
                kthread_exit(0);
            },
            i % 3 + 1);
    // Gives all nine threads the time to fall asleep; a wakeup() before that would find nobody.
    kpause("settle", false, 1, nullptr);
    for (unsigned i = 0; i < 3; i++) {
        // Still 0 although the earlier addresses of the same queue have been woken.
        KCHECK_EQ(woken[i], 0u);
        wakeup(channel(i));
        kpause("settle", false, 1, nullptr);
        KCHECK_EQ(woken[i], 3u);
    }
    for (lwp *l : threads)
        kthread_join(l);
}

/* Work until so many cycles before the next tick. */
static void approach_tick(unsigned cycles)
{
    // The counter advances once in CYCLES_PER_COUNT cycles, so the distance is converted first.
    const std::uint32_t stop = curcpu()->ci_next_cp0_clk_intr - cycles / CYCLES_PER_COUNT;

    // The signed difference stays right when the counter wraps: with `stop` at 5 and the counter
    // at 0xfffffffb it is 10. A moment already past ends the loop at once.
    while (std::int32_t(stop - cpu_counter32()) > 0)
        continue;
}

// Guards `full`, and its address is also what the producer sleeps on; the consumer sleeps on
// `&full`.
static kmutex lock;
static bool full;
static unsigned timeouts, wakeups;

static void consume(void *rounds)
{
    mutex_enter(&lock);
    for (auto n = reinterpret_cast<std::uintptr_t>(rounds); n > 0; n--) {
        while (!full) {
            // One tick at most, so that the time-out competes with the producer's wakeup().
            // Whichever wins, the loop looks at `full` again.
            int error = mtsleep(&full, 0, "consume", 1, &lock);
            KCHECK(error == 0 || error == EWOULDBLOCK);
            KCHECK(mutex_owned(&lock));
            ++(error ? timeouts : wakeups);
        }
        full = false;
        wakeup(&lock);
    }
    mutex_exit(&lock);
    kthread_exit(0);
}

static constexpr unsigned ROUNDS = 300;

static void produce()
{
    for (unsigned i = 0; i < ROUNDS; i++) {
        // Up to 20000 cycles before the tick, so that the wakeup() falls now before, now after the
        // consumer's time-out.
        approach_tick(ktest_random() % 20000);
        mutex_enter(&lock);
        full = true;
        wakeup(&full);
        // This sleep has no time-out: if the consumer's wakeup() were lost, the test would hang
        // here.
        while (full)
            KCHECK_EQ(mtsleep(&lock, 0, "produce", 0, &lock), 0);
        mutex_exit(&lock);
    }
}

KTEST(no_wakeup_is_lost_to_a_time_out_at_the_same_moment)
{
    mutex_init(&lock, MUTEX_DEFAULT, IPL_NONE);
    full = false;
    timeouts = wakeups = 0;
    lwp *l = start(PRI_KTHREAD, 0, consume, ROUNDS);
    produce();
    kthread_join(l);
    // Both outcomes must have occurred, or the two events never really competed.
    KCHECK(wakeups > 0);
    KCHECK(timeouts > 0);
}

static proc *consumer;
static unsigned interruptions;

/* With every tick, as the timers of programs do it. */
static void signal_consumer(void *bell)
{
    {
        // Released before the callout is set again, so it is held for psignal() only.
        mutex_guard guard(proc_lock);
        psignal(consumer, SIGUSR1);
    }
    callout_schedule(static_cast<callout *>(bell), 1);
}

// Takes the signal out of the process's pending ones. Left there, it would interrupt the next
// sleep with PCATCH at once. False if there was none.
static bool take_signal()
{
    proc *p = curlwp->l_proc;

    mutex_guard guard(*p->p_lock);
    return sigget(&p->p_sigpend, nullptr, SIGUSR1, nullptr) != 0;
}

static void consume_among_signals(void *)
{
    struct sigaction action = {};

    // By default SIGUSR1 would end the process, so it needs a handler. The address is a mere
    // number, as take_signal() removes the signals instead of having them delivered.
    action.sa_handler = reinterpret_cast<void (*)(int)>(0x1000);
    KCHECK_EQ(sigaction1(curlwp, SIGUSR1, &action, nullptr, 0x2000, SIGTRAMP_SIGINFO), 0);
    mutex_enter(&lock);
    for (unsigned i = 0; i < ROUNDS; i++) {
        while (!full) {
            const int error = mtsleep(&full, PCATCH, "consume", 0, &lock);
            // An interrupted sleep without a pending signal is an error too.
            KCHECK(error == 0 || (error == EINTR && take_signal()));
            KCHECK(mutex_owned(&lock));
            ++(error ? interruptions : wakeups);
        }
        full = false;
        wakeup(&lock);
    }
    mutex_exit(&lock);
    end_process(0);
}

KTEST(no_wakeup_is_lost_to_a_signal_at_the_same_moment)
{
    mutex_init(&lock, MUTEX_DEFAULT, IPL_NONE);
    full = false;
    interruptions = wakeups = 0;
    run_process([] {
        const pid_t pid = start_process(consume_among_signals);
        {
            mutex_guard guard(proc_lock);
            consumer = proc_find_raw(pid);
        }
        callout bell;
        callout_init(&bell, CALLOUT_MPSAFE);
        callout_reset(&bell, 1, signal_consumer, &bell);
        produce();
        // The bell lies on this stack and uses `consumer`, so it has to be silent before the
        // process is collected by wait_for() and before this function returns.
        callout_halt(&bell, nullptr);
        callout_destroy(&bell);
        KCHECK_EQ(wait_for(P_PID, pid).status, 0);
    });
    KCHECK(wakeups > 0);
    KCHECK(interruptions > 0);
}

KTEST(pause_takes_its_time)
{
    for (int ticks : {1, 2, 7}) {
        const unsigned before = getticks();
        KCHECK_EQ(kpause("test", false, ticks, nullptr), EWOULDBLOCK);
        // A pause of 2 ticks may take 2 or 3, depending on where in a tick it began. Unsigned
        // differences survive a wrap of the tick count.
        KCHECK(getticks() - before >= unsigned(ticks));
        KCHECK(getticks() - before <= unsigned(ticks) + 1);
    }
}

// Written by the callout and read by the test, hence volatile.
static volatile std::uint32_t rang_at;

/* As a wake-up does, for a thread that is better than the idle one. */
static void want_cpu(void *)
{
    rang_at = cpu_counter32();
    curcpu()->ci_want_resched = 1;
}

/*
 * The CPU falls asleep at the very moment of the interrupt that has work for it. Overlooked,
 * the work would wait for the next tick.
 */
KTEST(idle_cpu_never_sleeps_over_a_wakeup)
{
    /* Half a tick: other threads may have work at the same moment. */
    static constexpr std::uint32_t SOON = 1000000 / CYCLES_PER_COUNT;
    callout bell;

    /* From here to the CPU's sleep it is less than a hundred cycles. */
    callout_init(&bell, CALLOUT_MPSAFE);
    // The tick moves along the way into sleep from round to round, over more than its whole
    // length.
    for (unsigned cycles = 0; cycles < 300; cycles++) {
        callout_reset(&bell, 1, want_cpu, nullptr);
        // A request left from the last round would keep the CPU awake and hide a missed one.
        curcpu()->ci_want_resched = 0;
        approach_tick(cycles);
        cpu_idle();
        // If the callout had not run yet, `rang_at` would be about a tick old and the check would
        // fail as well.
        KCHECK(cpu_counter32() - rang_at < SOON);
    }
    callout_halt(&bell, nullptr);
    callout_destroy(&bell);
}

static volatile bool stop;
static volatile std::uint32_t work[2];

static void work_until_stop(void *which)
{
    auto number = reinterpret_cast<std::uintptr_t>(which) - 1;
    while (!stop) {
        // Each worker writes only its own counter, so no lock is needed.
        work[number] = work[number] + 1;
        preempt_point();
    }
    // Proves that the CPU was taken from the thread, which never sleeps in this loop.
    KCHECK(curlwp->l_nivcsw > 0);
}

static void compute(void *which)
{
    work_until_stop(which);
    kthread_exit(0);
}

/* The first one has slept in its call. */
static void compute_in_call(void *which)
{
    // kpause() sets `l_kpriority`. If that outlasted the pause, this worker would beat the other
    // one for good.
    if (which == reinterpret_cast<void *>(1))
        kpause("test", false, 1, nullptr);
    work_until_stop(which);
    end_process(0);
}

/* Somebody urgent ends the work after some slices, and runs for a moment after each pause. */
static void let_them_work(unsigned pauses, int slices)
{
    static int pause;

    // Static, as the function below can capture nothing. The time is spread over the pauses: with
    // slices of 10 ticks, 100 slices and 500 pauses give 2 ticks each. It must not come to 0,
    // which kpause() refuses here.
    pause = slices * sched_rrticks / int(pauses);
    kthread_join(start(
        PRI_KTHREAD + 1, 0,
        [](void *argument) {
            const auto pauses = reinterpret_cast<std::uintptr_t>(argument);
            for (unsigned i = 0; i < pauses; i++)
                kpause("alarm", false, pause, nullptr);
            stop = true;
            kthread_exit(0);
        },
        pauses));
}

// To be called before the workers start, or they would find `stop` still set and end at once.
static void begin_work()
{
    stop = false;
    work[0] = 0;
    work[1] = 0;
}

static void expect_equal_shares()
{
    KCHECK(work[0] > 0 && work[1] > 0);
    // Neither may have done twice the other's work: 100 and 51 pass, 100 and 50 do not.
    KCHECK(work[0] / 2 < work[1] && work[1] / 2 < work[0]);
}

KTEST(busy_threads_share_the_cpu)
{
    for (int flags : {0, int{KTHREAD_TS}}) {
        begin_work();
        lwp *threads[] = {start(PRI_NONE, flags, compute, 1), start(PRI_NONE, flags, compute, 2)};
        let_them_work(1, 20);
        for (lwp *l : threads)
            kthread_join(l);
        expect_equal_shares();
    }
}

/* While memory is short, the page daemon runs again and again. */
KTEST(who_has_slept_in_a_long_call_shares_the_cpu)
{
    begin_work();
    run_process([] {
        const pid_t pids[] = {start_process(compute_in_call, reinterpret_cast<void *>(1)),
                              start_process(compute_in_call, reinterpret_cast<void *>(2))};
        // 500 short pauses make the urgent thread interrupt the workers again and again, so turns
        // are mostly cut short.
        let_them_work(500, 100);
        for (const pid_t pid : pids)
            KCHECK_EQ(wait_for(P_PID, pid).status, 0);
    });
    expect_equal_shares();
}

static volatile bool has_left;

/* Hardly anybody is less urgent. */
static void stay_in_file_system(void *)
{
    {
        const fstrans_guard inside(rootvnode->v_mount);
        {
            mutex_guard guard(*curproc()->p_lock);
            sched_nice(curproc(), 2 * NZERO);
        }
        // Two slices long, with a chance to lose the CPU at each step, so that the competitor
        // could hold the thread up inside.
        for (const unsigned start = getticks(); getticks() - start < 2 * unsigned(sched_rrticks);)
            preempt_point();
    }
    // Set after the block, when the guard has left the file system.
    has_left = true;
    end_process(0);
}

/* Others could not suspend it, or commit what has changed there. */
KTEST(programs_that_compute_keep_nobody_in_a_file_system)
{
    begin_work();
    has_left = false;
    run_process([] {
        const pid_t pids[] = {start_process(stay_in_file_system),
                              start_process(compute_in_call, reinterpret_cast<void *>(2))};
        let_them_work(1, 20);
        // Checked before waiting: once `stop` is set the competitor ends, and then the process
        // would get out in any case.
        KCHECK(has_left);
        for (const pid_t pid : pids)
            KCHECK_EQ(wait_for(P_PID, pid).status, 0);
    });
}
