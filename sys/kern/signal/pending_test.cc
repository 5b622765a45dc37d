/*
 * Checks the queue of pending signals against a simple model, and then its speed and its limits.
 * The first test takes 4000 random steps on a sigpend and on the model alike and compares what
 * both return. The second times posting with few and with many records waiting, and the third
 * fills hundreds of queues until the limit for a process's own signals falls. Records are made and
 * posted through post(). Each test sets up its queue heads by hand and empties them at the end, as
 * the count over all queues outlives it.
 */
#include "abi/errno.h"
#include "kern/process/proc.h"
#include "kern/signal/pending.h"
#include "kern/signal/sigset.h"
#include "kern/test/ktest.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"

// Must equal the constant in pending.cc, which cannot be seen from here.
static constexpr int QUEUE_LIMIT = 32;

namespace
{
/* For each signal whether it is pending, and the values that came with it, oldest first. */
struct model {
    struct {
        // True with a count of 0 for a signal posted without a record.
        bool pending;
        unsigned count;
        int values[QUEUE_LIMIT];
    } signals[NSIG];
    int queued;

    int post(int sig, int value)
    {
        auto &s = signals[sig];
        s.pending = true;
        if (sig < SIGRTMIN && s.count == 1) {
            s.values[0] = value;
            return 0;
        }
        // The signal is pending by now, as sigput() too sets the bit before it refuses.
        if (queued == QUEUE_LIMIT)
            return EAGAIN;
        s.values[s.count++] = value;
        queued++;
        return 0;
    }

    /* -1: nothing was known of it. */
    int take(int sig)
    {
        auto &s = signals[sig];
        if (s.count == 0) {
            s.pending = false;
            return -1;
        }
        const int value = s.values[0];
        for (unsigned i = 1; i < s.count; i++)
            s.values[i - 1] = s.values[i];
        s.pending = --s.count > 0;
        queued--;
        return value;
    }

    int lowest(const sigset_t &among) const
    {
        for (int sig = 1; sig < NSIG; sig++)
            if (signals[sig].pending && sigismember(&among, sig))
                return sig;
        return 0;
    }

    void clear(const sigset_t &which)
    {
        for (int sig = 1; sig < NSIG; sig++) {
            if (!sigismember(&which, sig))
                continue;
            queued -= signals[sig].count;
            signals[sig] = {};
        }
    }
};
} // namespace

static constinit model expected = {};
static constinit proc receiver = {{.p_pid = 77}, {}, {.p_comm = "receiver"}};

static int post(sigpend *sp, int sig, int value, int code = SI_USER)
{
    ksiginfo from = {};
    from.ksi_info._signo = sig;
    from.ksi_info._code = code;
    from.ksi_info._reason._rt._value.sival_int = value;

    ksiginfo *ksi = ksiginfo_alloc(&receiver, &from);
    const int error = sigput(sp, &receiver, sig, ksi);
    ksiginfo_free(ksi); /* unless it is queued */
    return error;
}

KTEST(pending_signals_agree_with_a_model)
{
    // 32 and 33 stand on either side of the border between the two words of a set.
    static constexpr int numbers[] = {SIGHUP, SIGUSR1, 32, 33, 40, SIGRTMAX};
    static constinit sigpend pending = {};
    ksiginfo_queue dead;
    ksiginfo got;

    // The last pointer of an empty queue leads to its first, so zeroes will not do.
    pending.sp_info_last = &pending.sp_info_first;
    memset(&expected, 0, sizeof(expected)); /* a stack has no room for another one */
    for (int round = 0; round < 4000; round++) {
        const int sig = numbers[ktest_random() % 6];
        sigset_t some = {};
        for (int other : numbers)
            if (ktest_random() % 2)
                sigaddset(&some, other);

        /* The queue fills up in one half of the time and runs empty in the other. */
        const bool filling = round / 200 % 2 == 0;
        // Of 16 cases 12 are the default. It posts while filling and takes otherwise, so taking is
        // tried in 2 of 16 rounds in one half and in 14 of 16 in the other.
        switch (ktest_random() % 16) {
        default:
            if (filling) {
                KCHECK_EQ(post(&pending, sig, round), expected.post(sig, round));
                break;
            }
            [[fallthrough]];
        case 0:
        case 1: {
            const int lowest = expected.lowest(some);
            const int taken = sigget(&pending, &got, 0, &some);
            KCHECK_EQ(taken, lowest);
            if (taken == 0)
                break;
            const int value = expected.take(taken);
            KCHECK_EQ(got.ksi_info._signo, taken);
            // Values are round numbers, from 0 up, so -1 can stand for a missing record.
            if (value < 0)
                KCHECK_EQ(got.ksi_info._code, SI_NOINFO);
            else
                KCHECK_EQ(got.ksi_info._reason._rt._value.sival_int, value);
            break;
        }
        case 2:
            KCHECK_EQ(sigput(&pending, &receiver, sig, nullptr), 0);
            expected.signals[sig].pending = true;
            break;
        case 3:
            // Kept rare, one round in 128, so that the queue can fill up.
            if (ktest_random() % 8 == 0) {
                sigclear(&pending, &some, &dead);
                expected.clear(some);
            }
            break;
        }
    }
    sigclear(&pending, nullptr, &dead);
    KCHECK_EQ(sigget(&pending, &got, 0, nullptr), 0);
    KCHECK(!pending.sp_info_first);
    ksiginfo_queue_drain(&dead);
}

/* What comes while others wait, and is taken at once, as signals of timers are. */
static unsigned microseconds_of_posting(sigpend *sp)
{
    // Nothing that waits is in this set, so sigclear() only walks past.
    static constexpr sigset_t stops = {{1u << (SIGTSTP - 1)}};
    const spl_guard alone(IPL_HIGH);
    ksiginfo_queue dead;
    timeval start, end;

    microuptime(&start);
    for (int i = 0; i < 20; i++) {
        KCHECK_EQ(post(sp, SIGRTMAX, i, SI_TIMER), 0);
        KCHECK_EQ(sigget(sp, nullptr, SIGRTMAX, nullptr), SIGRTMAX);
        sigclear(sp, &stops, &dead); /* as SIGCONT does */
    }
    microuptime(&end);
    return unsigned(end.tv_sec - start.tv_sec) * 1000000 + end.tv_usec - start.tv_usec;
}

KTEST(a_signal_does_not_go_past_those_that_wait)
{
    static constinit sigpend pending = {};

    pending.sp_info_last = &pending.sp_info_first;
    // One of each, so that both measurements pass the same number of groups.
    for (const int sig : {SIGUSR1, SIGRTMIN})
        KCHECK_EQ(post(&pending, sig, 0, SI_ASYNCIO), 0);
    const unsigned alone = microseconds_of_posting(&pending);
    // This makes 1002 of its own, and the timer's one more, still below 1024.
    for (int i = 0; i < 1000; i++)
        KCHECK_EQ(post(&pending, SIGRTMIN, i, SI_ASYNCIO), 0);
    KCHECK(microseconds_of_posting(&pending) < 2 * alone);

    /* What it is told last decides whose record it is. */
    for (int i = 0; i < QUEUE_LIMIT; i++)
        KCHECK_EQ(post(&pending, i == 0 ? SIGUSR1 : SIGRTMIN, i), 0);
    // SIGUSR1 has changed from an own record to a sent one, and 31 of SIGRTMIN make it 32.
    KCHECK_EQ(post(&pending, SIGRTMIN, 0), EAGAIN);
    sigpend_discard(&pending);
}

KTEST(a_process_has_more_signals_of_its_own_until_all_have_many)
{
    // 512 queues of 32 records make the 16384 at which the limit for own signals falls.
    static constinit sigpend own = {}, crowd[512] = {};
    const auto post_own = [] { return post(&own, SIGRTMIN, 0, SI_ASYNCIO); };

    own.sp_info_last = &own.sp_info_first;
    for (int i = 0; i < 2 * QUEUE_LIMIT; i++)
        KCHECK_EQ(post_own(), 0);
    for (sigpend &other : crowd) {
        other.sp_info_last = &other.sp_info_first;
        for (int i = 0; i < QUEUE_LIMIT; i++)
            KCHECK_EQ(post(&other, SIGRTMIN, i), 0);
    }
    // 64 of its own wait, over the limit of 32 that holds now.
    KCHECK_EQ(post_own(), EAGAIN);
    KCHECK(own.sp_full); /* or timers would try again at each tick */
    KCHECK_EQ(post(&crowd[0], SIGRTMIN, 0), EAGAIN);
    KCHECK(!crowd[0].sp_full); /* what others send too much keeps no timer's signal away */
    for (sigpend &other : crowd)
        sigpend_discard(&other);
    // With the crowd gone, the limit is 1024 again. Posting does not clear sp_full; taking a
    // record off does.
    KCHECK_EQ(post_own(), 0);
    sigpend_discard(&own);
    KCHECK(!own.sp_full);
}
