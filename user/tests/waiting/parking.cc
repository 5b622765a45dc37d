/*
 * Threads that pass a token round by parking and unparking. A lost wake-up would leave all of them
 * asleep. They give way at random points, so that wake-ups come before, while and after a thread
 * parks.
 */
#include "abi/clock.h"
#include "check.h"
#include "threads.h"
#include <errno.h>

// Checks the answers of the park and unpark calls in one thread, then lets five threads pass a
// token for each of 40 seeds. `holder` names the thread whose turn it is; the others park until it
// names them. Whoever has the turn adds to `passed`, stores the next holder and wakes it. `ready`
// keeps finished threads alive until nobody can still want to wake them.
static constexpr int THREADS = 5, SEEDS = 40, ROUNDS = 60;
static thread threads[THREADS];
static int holder, passed, ready;
static unsigned seed;

// An xorshift generator: true about once in `of` calls, and the same start gives the same series.
// The state must not be 0, since it would stay 0 and the answer would always be true.
static bool chance(unsigned *state, unsigned of)
{
    *state ^= *state << 13;
    *state ^= *state >> 17;
    *state ^= *state << 5;
    return *state % of == 0;
}

// The limit is a length of time unless flags has TIMER_ABSTIME, and the time left is written back
// to it.
static int park(timespec *limit, int flags = 0, lwpid_t unpark = 0)
{
    return thread_call(SYS_park, CLOCK_MONOTONIC, flags, limit, unpark, nullptr, nullptr);
}

/* Wake the next one; if this thread's turn comes again, perhaps in the same call that parks it. */
static void pass_on(int next, bool last_time, unsigned *state)
{
    const lwpid_t id = threads[next].id;

    // Must come before the wake-up. Otherwise the next thread could wake, still see the old holder
    // and park again with nobody to wake it.
    store(holder, next);
    if (chance(state, 3))
        give_way();
    if (chance(state, 3)) {
        // The second one is woken out of turn; its loop in take_turns sends it back to sleep.
        const lwpid_t ids[] = {id, threads[(next + 1) % THREADS].id};
        CHECK(thread_call(SYS__lwp_unpark_all, ids, 2, nullptr) == 0);
    } else if (last_time || chance(state, 2)) {
        // After its last turn a thread may never be woken again, so it must not park here.
        CHECK(thread_call(SYS__lwp_unpark, id, nullptr) == 0);
    } else {
        timespec limit = {1000, 0};
        // If this uses up the wake-up for the thread's own next turn, nothing is lost: take_turns
        // looks at `holder` before it parks.
        const int error = park(&limit, 0, id);
        CHECK(error == 0 || error == -EALREADY);
    }
}

static void take_turns(int number)
{
    unsigned state = seed * 2654435761u + number + 1;

    for (int i = 0; i < ROUNDS; i++) {
        // A return from park proves nothing about the turn, as wake-ups may be early or meant for
        // an older turn.
        while (load(holder) != number) {
            // Long enough that only a lost wake-up reaches it, which then fails a check instead of
            // hanging the test.
            timespec limit = {1000, 0};
            if (chance(&state, 3))
                give_way();
            const int error = park(&limit);
            CHECK(error == 0 || error == -EALREADY);
            if (error == -ETIMEDOUT)
                print("seed ", seed, ": a wake-up was lost");
        }
        passed++;
        // Turn 300 is the last of all; nobody is left to wake.
        if (passed < THREADS * ROUNDS)
            pass_on((number + 1) % THREADS, i == ROUNDS - 1, &state);
    }
    /* Others may still want to wake it. */
    __atomic_add_fetch(&ready, 1, __ATOMIC_SEQ_CST);
    // The id of a thread that has ended could give -ESRCH to a late waker. Sleeping here needs no
    // wake-up.
    while (load(ready) != THREADS)
        sleep_milliseconds(10);
}

static void no_wakeup_is_lost()
{
    for (seed = 1; seed <= SEEDS; seed++) {
        // Nobody's number, so no thread takes a turn and reads its neighbours' ids before all have
        // been started.
        holder = -1;
        passed = ready = 0;
        int number = 0;
        for (thread &t : threads)
            CHECK(start_thread(&t, take_turns, number++) == 0);
        store(holder, 0);
        CHECK(thread_call(SYS__lwp_unpark, threads[0].id, nullptr) == 0);
        for (thread &t : threads)
            CHECK(join_thread(&t) == 0);
        CHECK(passed == THREADS * ROUNDS);
    }
}

static void answers()
{
    const lwpid_t self = thread_call(SYS__lwp_self);
    const lwpid_t some[] = {99999, self};
    static lwpid_t many[1025];

    /* However often it was unparked. */
    CHECK(thread_call(SYS__lwp_unpark, self, nullptr) == 0);
    CHECK(thread_call(SYS__lwp_unpark, self, nullptr) == 0);
    CHECK(park(nullptr) == -EALREADY);
    timespec limit = {0, 30000000};
    // The two wake-ups above counted as one: the first park used it up, and this one runs out with
    // no time left.
    CHECK(park(&limit) == -ETIMEDOUT && limit.tv_sec == 0 && limit.tv_nsec == 0);

    limit = {10, 0};
    CHECK(park(&limit, 0, self) == -EALREADY && limit.tv_sec >= 9 && limit.tv_sec <= 10);
    CHECK(park(&limit, 0, 99999) == -ESRCH);
    limit = {0, 1000000000};
    CHECK(park(&limit) == -EINVAL);
    limit = {0, 1};
    // A time of day long over, which is left as it was, unlike a length of time.
    CHECK(park(&limit, TIMER_ABSTIME) == -ETIMEDOUT && limit.tv_nsec == 1);

    CHECK(thread_call(SYS__lwp_unpark, 99999, nullptr) == -ESRCH);
    // Without a list the call tells how many ids it takes at most.
    CHECK(thread_call(SYS__lwp_unpark_all, nullptr, 0, nullptr) == 1024);
    CHECK(thread_call(SYS__lwp_unpark_all, many, 0, nullptr) == -EINVAL);
    CHECK(thread_call(SYS__lwp_unpark_all, many, 1025, nullptr) == -EINVAL);
    CHECK(thread_call(SYS__lwp_unpark_all, 16, 3, nullptr) == -EFAULT);
    CHECK(thread_call(SYS__lwp_unpark_all, some, 2, nullptr) == -ESRCH);
    // The unknown id came first in the list, yet this thread was still unparked.
    CHECK(park(nullptr) == -EALREADY);
    for (lwpid_t &id : many)
        id = self;
    CHECK(thread_call(SYS__lwp_unpark_all, many, 1024, nullptr) == 0);
    CHECK(park(nullptr) == -EALREADY);
}

int main()
{
    answers();
    no_wakeup_is_lost();
    return failed_checks;
}
