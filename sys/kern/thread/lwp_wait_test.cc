/*
 * Starts threads in process 0 and checks which of them lwp_wait() hands back, and which error it
 * gives otherwise. One supervising kernel thread takes the steps in turn; the test joins it and
 * compares the number of threads before and after. The steps share two ids and a counter without a
 * lock, and count on a new thread running only after its creator has gone on.
 */
#include "abi/errno.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/thread/kthread.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "uvm/glue.h"

/* A thread that somebody has to collect; it starts later than its creator goes on. */
static lwpid_t start(void (*function)(void *), lwpid_t argument = 0)
{
    lwp *l;
    KCHECK_EQ(
        lwp_create(&lwp0, &proc0,
                   {.entry = {.function = function, .argument = reinterpret_cast<void *>(argument)},
                    .uarea = uvm_uarea_system_alloc(nullptr),
                    .sched_class = SCHED_RR},
                   &l),
        0);
    // Read before the start: once it runs, the thread may end and its record be taken away.
    const lwpid_t lid = l->l_lid;
    lwp_start(l, 0);
    return lid;
}

static int wait_for(lwpid_t lid, lwpid_t *departed)
{
    // lwp_wait() needs p_lock and lets go of it to sleep. The -1 keeps an id from an earlier wait
    // from passing for a new one.
    mutex_guard guard(*proc0.p_lock);
    *departed = -1;
    return lwp_wait(curlwp, lid, departed, false);
}

static void leave(void *)
{
    lwp_exit(curlwp);
}

static lwpid_t first, second;

/* Each of the two waits for the other; whoever comes second would wait for ever. */
static void wait_for_second(void *)
{
    lwpid_t departed;
    KCHECK_EQ(wait_for(curlwp->l_lid, &departed), EDEADLK);
    KCHECK_EQ(wait_for(second, &departed), 0);
    KCHECK_EQ(departed, second);
    lwp_exit(curlwp);
}

static void wait_for_first(void *)
{
    lwpid_t departed;
    KCHECK_EQ(wait_for(first, &departed), EDEADLK);
    // This end is what wakes wait_for_second().
    lwp_exit(curlwp);
}

static constinit int gone = 0;

static void leave_after(void *turns)
{
    for (auto turn = reinterpret_cast<int>(turns); turn > 0; turn--)
        yield();
    gone++;
    kthread_exit(0);
}

static void supervise(void *)
{
    lwpid_t departed;

    KCHECK_EQ(wait_for(29999, &departed), ESRCH);
    KCHECK_EQ(wait_for(curlwp->l_lid, &departed), EINVAL); /* nobody may wait for it */

    const lwpid_t one = start(leave);
    KCHECK_EQ(wait_for(one, &departed), 0);
    KCHECK_EQ(departed, one);
    KCHECK_EQ(wait_for(one, &departed), ESRCH);

    first = start(wait_for_second);
    second = start(wait_for_first);
    KCHECK_EQ(wait_for(first, &departed), 0);
    // Collected already, by wait_for_second().
    KCHECK_EQ(wait_for(second, &departed), ESRCH);

    // All three must exist before one ends, as lwp_create() may take a zombie's record away before
    // anybody waits for it.
    lwpid_t several[] = {start(leave), start(leave), start(leave)};
    for (unsigned i = 0; i < 3; i++) {
        KCHECK_EQ(wait_for(0, &departed), 0);
        unsigned found = 0;
        for (lwpid_t &lid : several) {
            if (lid == departed) {
                found++;
                // Struck out: an id that came twice would be found 0 times and fail the check.
                lid = -1;
            }
        }
        KCHECK_EQ(found, 1u);
    }

    /* Who waits until the others have gone gives up only when none has for a tick. */
    kpause("test", false, 1, nullptr);
    // They yield 0 to 4 times and so end one after another; a wait that gave up after the first
    // would leave `gone` below 5.
    for (int turns = 0; turns < 5; turns++) {
        lwp *l;
        KREQUIRE(kthread_create({.function = leave_after,
                                 .argument = reinterpret_cast<void *>(turns),
                                 .flags = KTHREAD_MPSAFE},
                                &l, "leaver") == 0);
    }
    {
        mutex_guard guard(*proc0.p_lock);
        KCHECK_EQ(lwp_wait(curlwp, 0, nullptr, true), EWOULDBLOCK);
    }
    KCHECK_EQ(gone, 5);
    kthread_exit(0);
}

/* Those that are there to stay, once everybody had a turn. */
static int settled_threads()
{
    kpause("settle", false, 2, nullptr);
    // A zombie still counts in p_nlwps: 40 threads, one of them a zombie, give 39.
    return proc0.p_nlwps - (proc0.p_zomblwp != nullptr);
}

KTEST(threads_are_collected_once_and_nobody_waits_for_ever)
{
    const int threads = settled_threads();
    lwp *l;
    KREQUIRE(kthread_create({.function = supervise, .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN}, &l,
                            "supervisor") == 0);
    kthread_join(l);
    KCHECK_EQ(settled_threads(), threads);
    KCHECK_EQ(proc0.p_nlwpwait, 0);
}
