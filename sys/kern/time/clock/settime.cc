/*
 * Carries out requests to set the time of day or to shift it slowly. The setting calls check the
 * form of their argument and meet in set_clock(), which checks the range, asks for permission,
 * changes the clock and then tells those who depend on it. adjtime1() goes another way: it leaves
 * an amount in time_adjtime, which the clock works off second by second under timecounter_lock.
 */
#include "kern/time/clock/settime.h"
#include "abi/clock.h"
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "kern/time/clock/ntp.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/clock/todr.h"
#include "kern/time/timer/itimer.h"
#include "kern/time/timer/nanosleep.h"
#include "kern/time/timer/ratecheck.h"
#include "machine/copy.h"

/* `by_device`: whoever has been let open the clock's device needs no other privilege. */
static int set_clock(const timespec &wanted, bool by_device)
{
    timespec now;

    // Comes before the subtraction, which thus sees no extreme seconds.
    if (wanted.tv_sec < 0 || wanted.tv_sec > LATEST_TIME)
        return EINVAL;
    nanotime(&now);
    // Whoever decides on the permission sees how far, and which way, the clock would move.
    timespec delta = wanted - now;
    if (kauth_authorize_system(cred_of(curlwp), KAUTH_SYSTEM_TIME, KAUTH_REQ_SYSTEM_TIME_SYSTEM,
                               const_cast<timespec *>(&wanted), &delta, KAUTH_ARG(by_device)))
        return EPERM;
    // The clock goes first: the calls after it are to find the new time.
    tc_setclock(&wanted);
    resettodr();
    itimers_realtime_changed();
    day_waiters_clock_is_set();
    return 0;
}

int settime(proc *, const timespec *wanted)
{
    return set_clock(*wanted, false);
}

int clock_settime1(proc *, clockid_t clock, const timespec *wanted, bool check_kauth)
{
    if (std::uint32_t(wanted->tv_nsec) >= NS_PER_SECOND || clock != CLOCK_REALTIME)
        return EINVAL;
    // Without `check_kauth` the authorization is still asked, but told that the request came by
    // the device.
    return set_clock(*wanted, !check_kauth);
}

int settimeofday1(const timeval *time, bool user, const void *time_zone, lwp *l, bool check_kauth)
{
    timeval wanted;

    static constexpr timeval interval = {10, 0};
    static constinit timeval last_complaint = {};

    // Stands before the test for a null time, since a zone may come alone. At most one complaint
    // is logged in ten seconds.
    if (time_zone && ratecheck(&last_complaint, &interval))
        log(LOG_WARNING, "pid %d attempted to set the (obsolete) kernel time zone\n",
            proc_of(l)->p_pid);
    if (!time)
        return 0;
    if (!user)
        wanted = *time;
    else if (int error = copyin(as_user_ptr(time), &wanted))
        return error;
    // As an unsigned number, -1 is 4,294,967,295 and fails the same comparison as 1,000,000.
    if (std::uint32_t(wanted.tv_usec) >= 1000000)
        return EINVAL;
    return set_clock({wanted.tv_sec, wanted.tv_usec * 1000}, !check_kauth);
}

/* Saturates: nobody lives to see the difference. */
static std::int64_t to_microseconds(const timeval &delta)
{
    // One second less than fits, which leaves room for the microseconds in the sum below.
    constexpr time_t most = INT64_MAX / 1000000 - 1;
    // Too many microseconds are cut off, not carried: {1, 2000000} becomes 1,999,999.
    const suseconds_t usec = delta.tv_usec > 999999    ? 999999
                             : delta.tv_usec < -999999 ? -999999
                                                       : delta.tv_usec;

    if (delta.tv_sec > most)
        return INT64_MAX;
    if (delta.tv_sec < -most)
        return INT64_MIN;
    return delta.tv_sec * 1000000 + usec;
}

static timeval timeval_of_delta(std::int64_t delta)
{
    timeval result = {delta / 1000000, suseconds_t(delta % 1000000)};

    // Division rounds towards zero: -1,500,000 gives -1 s and -500,000 µs, which is told as -2 s
    // and 500,000 µs.
    if (result.tv_usec < 0) {
        result.tv_usec += 1000000;
        result.tv_sec--;
    }
    return result;
}

void adjtime1(const timeval *delta, timeval *old_delta, proc *)
{
    // Telling the old rest and replacing it are one step under the lock, so no second can take its
    // part in between. The new amount does not add to the old; a null `delta` leaves it running.
    mutex_spin_guard guard(timecounter_lock);

    if (old_delta)
        *old_delta = timeval_of_delta(time_adjtime);
    if (delta)
        time_adjtime = to_microseconds(*delta);
}

bool time_wraps(const timespec *wanted, const timespec *delta)
{
    // Within a year of the largest second counts as too near the end.
    constexpr time_t year = 365 * 86400;

    return wanted->tv_sec > INT64_MAX - year || delta->tv_sec < 0 || delta->tv_nsec < 0;
}
