/* Waiting for a word to change. */
#include "abi/errno.h"
#include "kern/futex/futex_impl.h"
#include "kern/signal/in_sleep.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/timer/nanosleep.h"
#include "kern/time/timer/timeout.h"
#include "uvm/uio.h"

// A word that cannot be read counts as one with another value.
bool futex_word_is(futex_word word, int value)
{
    std::uint32_t found;

    return ufetch_32(word, &found) == 0 && int(found) == value;
}

/* The time at which the wait ends. `*endless`: never. */
static int find_deadline(const futex_limit &limit, timespec *deadline, bool *endless)
{
    *endless = !limit.time;
    if (*endless)
        return 0;
    // As an unsigned number, -1 becomes 4294967295, so one comparison refuses negative values too.
    if (std::uint32_t(limit.time->tv_nsec) >= NS_PER_SECOND)
        return EINVAL;
    *deadline = *limit.time;
    if (limit.absolute)
        return 0;

    timespec now;
    if (int error = clock_gettime1(limit.clock, &now))
        return error;
    *endless = !timespecaddok(&now, deadline);
    // A sum too large for a timespec makes the wait endless instead of failing.
    if (!*endless)
        *deadline = now + *deadline;
    return 0;
}

// One turn of the loop in sleep_until_woken(). When the timed sleep runs out this returns 0, and
// the next turn asks the clock again: it either reports ETIMEDOUT or sleeps for what is left.
static int sleep_once(futex_wait *fw, clockid_t clock, const timespec *deadline)
    LETS_GO(fw->fw_lock)
{
    timespec now;

    if (!deadline)
        return cv_wait_sig(&fw->fw_cv, &fw->fw_lock);
    if (int error = clock_gettime1(clock, &now))
        return error;
    if (*deadline <= now)
        return ETIMEDOUT;

    const timespec left = *deadline - now;
    int error = cv_timedwait_sig(&fw->fw_cv, &fw->fw_lock, tstohz(&left));
    return error == EWOULDBLOCK ? 0 : error; /* the clock tells whether it is time */
}

/* Whoever is woken has been woken, whatever else happened at the same time. */
static int sleep_until_woken(futex_wait *fw, clockid_t clock, const timespec *deadline)
{
    const time_of_day_limit time_of_day(deadline && clock == CLOCK_REALTIME);
    mutex_guard guard(fw->fw_lock);
    int error = 0;

    // Who wakes clears the bits with fw_lock held, so the wake-up cannot slip in between this test
    // and the sleep.
    while (fw->fw_bitset != 0 && error == 0)
        error = sleep_once(fw, clock, deadline);
    if (fw->fw_bitset == 0)
        return 0;
    fw->fw_aborting = true; /* from now on it stays where it is queued */
    return error;
}

// Only after fw_aborting is set: nobody moves the waiter then, so fw_futex is stable without
// fw_lock. That lock cannot be held here, as the queue's lock comes before it.
static void leave_queue(futex_wait *fw)
{
    futex *f = fw->fw_futex;
    {
        mutex_guard guard(f->fx_qlock);
        f->fx_queue.remove(fw);
    }
    futex_rele(f);
}

static bool enter_queue(futex *f, futex_wait *fw, futex_word word, int value)
{
    mutex_guard guard(f->fx_qlock);

    // With the queue locked, a waker who has changed the word either finds this waiter queued or
    // has his change seen here.
    if (!futex_word_is(word, value))
        return false;
    fw->fw_futex = f;
    f->fx_queue.push_back(fw);
    return true;
}

/* Who is stopped leaves the queue: wake-ups are for those who can run. */
static int wait_in_queue(futex_word word, bool shared, int value, int bitset,
                         const futex_limit &deadline)
{
    futex_ref f;
    {
        // The key ends with this block, so that it holds nothing during the sleep.
        futex_key key;
        if (int error = key.find(word, shared))
            return error;
        if (int error = f.create(&key))
            return error;
    }

    futex_wait fw = {.fw_bitset = bitset};
    mutex_init(&fw.fw_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&fw.fw_cv, "futex");
    int error = EAGAIN;
    if (enter_queue(f.get(), &fw, word, value)) {
        // The reference now belongs to the queued waiter. Who wakes it drops the reference, or
        // leave_queue() does; f must not do so again.
        f.keep();
        error = sleep_until_woken(&fw, deadline.clock, deadline.time);
        if (error)
            leave_queue(&fw);
    }
    cv_destroy(&fw.fw_cv);
    mutex_destroy(&fw.fw_lock);
    return error;
}

int futex_func_wait(futex_word word, bool shared, int value, int bitset, const futex_limit &limit)
{
    timespec deadline;
    bool endless;

    if (word.address() % sizeof(std::uint32_t) != 0)
        return EINVAL;
    // Spares making a record when the word has changed already. It is no substitute for the test
    // in enter_queue(), which is made under the lock.
    if (!futex_word_is(word, value))
        return EAGAIN;
    // Worked out once, outside the function given to try_between_stops(), so that running that
    // again does not lengthen the wait.
    if (int error = find_deadline(limit, &deadline, &endless))
        return error;
    const futex_limit until = {limit.clock, true, endless ? nullptr : &deadline};
    const int error =
        try_between_stops([&] { return wait_in_queue(word, shared, value, bitset, until); });
    /* Run again, the call would wait its full time once more. */
    return error == ERESTART && limit.time && !limit.absolute ? EINTR : error;
}
