/*
 * Checks sleep queues in three ways: sleepq_abort() at combinations of mutex and outer interrupt
 * level, queue order against plain arrays, and the time it takes to join a long queue. The last
 * two share the threads, queues and queues_lock. They call make_threads() first, since it
 * initialises the locks, and then do their queue work under queues_lock. In the order test each
 * random step is applied to the arrays and the real queues alike, and all queues are compared
 * after it.
 */
#include "kern/cpu/info.h"
#include "kern/sched/switch.h"
#include "kern/sync/sleepq.h"
#include "kern/test/ktest.h"
#include "kern/thread/lwp.h"
#include "machine/cpu_counter.h"

/* Without a scheduler to switch with, a sleep must still leave lock and level as asked. */
KTEST(sleep_that_cannot_be_keeps_lock_and_level)
{
    static constexpr int levels[] = {IPL_NONE, IPL_SOFTNET, IPL_VM, IPL_HIGH};

    for (int outer : levels) {
        spl_guard guard(outer);
        for (int ipl : levels) {
            for (int release = 0; release < 2; release++) {
                kmutex mutex;
                mutex_init(&mutex, MUTEX_DEFAULT, ipl);
                mutex_enter(&mutex);
                KCHECK_EQ(sleepq_abort(&mutex, release), 0);
                // A nonzero `release` leaves the mutex released, so only the other case still has
                // it to exit.
                KCHECK_EQ(mutex_owned(&mutex), !release);
                if (!release)
                    mutex_exit(&mutex);
                KCHECK_EQ(curcpu()->ci_cpl, outer);
            }
        }
    }
}

/* Sleepers that are no more than records, on queues of their own, against a plain search. */

static constexpr unsigned THREADS = 50, QUEUES = 3, NOWHERE = QUEUES;

// Without SOBJ_SLEEPQ_SORTED, sleepq_insert() puts a newcomer at the front, and a changed priority
// moves nobody.
static constexpr syncobj latest_first = {
    .sobj_flag = SOBJ_SLEEPQ_LIFO,
    .sobj_unsleep = sleepq_unsleep,
    .sobj_changepri = sleepq_changepri,
    .sobj_lendpri = sleepq_lendpri,
    .sobj_owner = syncobj_noowner,
};
static constexpr const syncobj *objects[QUEUES] = {&sleep_syncobj, &sleep_syncobj, &latest_first};

static constinit kmutex queues_lock = {}, lock_awake = {};
static constinit cpu_info cpu = {};
static constinit lwp threads[THREADS] = {};
static constinit sleepq queues[QUEUES] = {};

/* The threads of each queue in their order, and on which one each is. */
static lwp *model[QUEUES][THREADS];
static unsigned count[QUEUES], place[THREADS];

// The thread must be in this queue: nothing else ends the search. Leaving slot 1 of 4 moves slots
// 2 and 3 down by one.
static void model_leave(lwp *l, unsigned queue)
{
    unsigned at = 0;
    while (model[queue][at] != l)
        at++;
    for (count[queue]--; at < count[queue]; at++)
        model[queue][at] = model[queue][at + 1];
}

// On a sorted queue it also passes its equals: priority 2 joining 3, 2, 2, 1 gets slot 3.
static void model_join(lwp *l, unsigned queue)
{
    unsigned at = 0;
    if (objects[queue] == &sleep_syncobj)
        while (at < count[queue] && lwp_eprio(model[queue][at]) >= lwp_eprio(l))
            at++;
    for (unsigned i = count[queue]++; i > at; i--)
        model[queue][i] = model[queue][i - 1];
    model[queue][at] = l;
}

/* From another queue, or from none. */
static void join(unsigned thread, unsigned queue)
{
    lwp *l = &threads[thread];

    // sleepq_remove() leaves a thread with lock_awake and LSONPROC. Both must be set back, or
    // sleepq_wake() would find a sleeper whose lock is not the queue's.
    if (place[thread] == NOWHERE) {
        l->l_syncobj = &kpause_syncobj;
        l->l_mutex = &queues_lock;
        l->l_stat = LSSLEEP;
    }
    // Odd and even threads wait on different channels, so a wake-up has sleepers to skip. All
    // queues share one lock, hence no new one.
    sleepq_transfer(l, l->l_sleepq, &queues[queue], &threads[thread % 2], "test", objects[queue],
                    nullptr, false);
    place[thread] = queue;
}

static void leave(unsigned thread)
{
    sleepq_remove(&queues[place[thread]], &threads[thread]);
    place[thread] = NOWHERE;
}

static void change_priority(unsigned thread, int priority, bool lent)
{
    lwp *l = &threads[thread];
    const unsigned queue = place[thread];

    // The real change comes first, as model_join() reads the new effective priority from the
    // thread.
    if (lent)
        sleepq_lendpri(l, priority);
    else
        sleepq_changepri(l, priority);
    if (objects[queue] == &sleep_syncobj) {
        model_leave(l, queue);
        model_join(l, queue);
    }
}

static void wake(unsigned queue, const void *wait_channel, unsigned most)
{
    // The model goes first, because sleepq_wake() clears l_wchan. After a removal `i` stays: the
    // next thread has moved into that slot.
    for (unsigned i = 0, woken = 0; i < count[queue] && woken < most;) {
        lwp *l = model[queue][i];
        if (l->l_wchan == wait_channel) {
            model_leave(l, queue);
            place[l - threads] = NOWHERE;
            woken++;
        } else {
            i++;
        }
    }
    // `most` must not be 0, which would wrap when decremented and wake the whole channel. The lock
    // comes back released, but the caller goes on under it.
    sleepq_wake(&queues[queue], wait_channel, most, &queues_lock);
    mutex_spin_enter(&queues_lock);
}

static void make_threads()
{
    mutex_init(&queues_lock, MUTEX_DEFAULT, IPL_SCHED);
    mutex_init(&lock_awake, MUTEX_DEFAULT, IPL_SCHED);
    cpu.ci_schedstate.spc_lwplock = &lock_awake;
    for (unsigned i = 0; i < THREADS; i++) {
        /* Still on its way off the CPU, it is not made runnable when it leaves a queue. */
        threads[i] = {{{.l_cpu = &cpu, .l_mutex = &queues_lock}, {.l_pflag = LP_RUNNING}},
                      {.l_inheritedprio = -1, .l_protectprio = -1, .l_auxprio = -1}};
        place[i] = NOWHERE;
    }
    for (unsigned i = 0; i < QUEUES; i++) {
        queues[i] = {};
        count[i] = 0;
    }
}

static bool is_as_in_model(unsigned queue)
{
    lwp *l = queues[queue].sq_first;
    for (unsigned i = 0; i < count[queue]; i++, l = sleepq_next(l))
        if (l != model[queue][i])
            return false;
    // A queue that is too short has failed above on null; one that is too long still has a thread
    // here.
    return !l;
}

KTEST(sleepers_stand_by_priority_and_arrival)
{
    make_threads();
    mutex_spin_enter(&queues_lock);
    bool same = true;
    for (int step = 0; step < 6000 && same; step++) {
        const unsigned thread = ktest_random() % THREADS, queue = ktest_random() % QUEUES;
        // For a queued thread, 1 to 3 move it, perhaps to the same queue, 4 to 15 take it off, 16
        // to 31 change its priority, and 32 or more do nothing.
        const unsigned deed = ktest_random() % 64, from = place[thread];

        if (deed == 0) {
            wake(queue, &threads[thread % 2], 1 + ktest_random() % THREADS);
        } else if (from == NOWHERE) {
            model_join(&threads[thread], queue);
            join(thread, queue);
        } else if (deed < 4) {
            model_leave(&threads[thread], from);
            model_join(&threads[thread], queue);
            join(thread, queue);
        } else if (deed < 16) {
            model_leave(&threads[thread], from);
            leave(thread);
        } else if (deed < 32) {
            change_priority(thread, int(ktest_random() % 4), deed < 20);
        }
        for (unsigned i = 0; i < QUEUES; i++)
            same = same && is_as_in_model(i);
    }
    mutex_spin_exit(&queues_lock);
    KCHECK(same);
}

/* As many as a program has threads may wait for one thing, all or one of them again and again. */
KTEST(who_joins_a_long_queue_does_not_pass_it_all)
{
    std::uint32_t cycles[2 * THREADS];

    make_threads();
    mutex_spin_enter(&queues_lock);
    // Priorities are equal, so each joins at the end. The second round takes off the first in
    // line, whose l_joinedlast must pass to the next.
    for (unsigned i = 0; i < 2 * THREADS; i++) {
        if (i >= THREADS)
            leave(i - THREADS);
        const std::uint32_t start = cpu_counter32();
        join(i % THREADS, 0);
        cycles[i] = cpu_counter32() - start;
    }
    mutex_spin_exit(&queues_lock);
    // The third join is the yardstick, being the first to find two sleepers and use l_joinedlast.
    // The two compared with it find 49.
    KCHECK(cycles[THREADS - 1] < 2 * cycles[2] && cycles[2 * THREADS - 1] < 2 * cycles[2]);
}
