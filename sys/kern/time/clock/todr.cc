/*
 * Carries the time between a battery-backed chip and the system clock. At start the chip's time is
 * read, turned to universal time and weighed against the root file system's; the winner, or a
 * default date, goes to tc_setclock(). Later the system time is written back the same way in
 * reverse. todr_init() has to run before a chip is attached or the lock is taken, and one mutex
 * covers both directions. Nothing is written to the chip until the clock has been set here once.
 */
#include "kern/time/clock/todr.h"
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/entropy/rndsource.h"
#include "kern/sync/mutex.h"
#include "kern/time/clock/calendar.h"
#include "kern/time/clock/timecounter.h"

static constexpr time_t DAY = 86400;
// Without leap days, so the limits made from it fall somewhat before the full calendar years: 13
// days for the 51.
static constexpr time_t YEAR = 365 * DAY;
static constexpr time_t EARLIEST_BASE = 5 * YEAR;  /* before it, a file system was never used */
static constexpr time_t EARLIEST_CHIP = 51 * YEAR; /* before it, a chip lost its power */
static constexpr time_t TOLERATED = 2 * DAY;
// Lies below EARLIEST_CHIP, and is not used to judge the chip: chip_is_right() gets 0 in its
// place.
static constexpr clock_ymdhms DEFAULT_DATE = {
    .dt_year = 2010, .dt_mon = 1, .dt_day = 1, .dt_hour = 12};

constinit todr_chip_handle *todr_handle = nullptr;
constinit int rtc_offset = 0;

constinit kmutex todr_mutex = {};
static constinit bool todr_initialized = false;
static constinit bool timeset = false; /* until then there is nothing to write to the chip */

void todr_init()
{
    mutex_init(&todr_mutex, MUTEX_DEFAULT, IPL_NONE);
    todr_initialized = true;
}

void todr_lock()
{
    mutex_enter(&todr_mutex);
}

void todr_unlock()
{
    mutex_exit(&todr_mutex);
}

bool todr_lock_owned()
{
    return mutex_owned(&todr_mutex);
}

// The first chip stays; a later one is reported and ignored.
void todr_attach(todr_chip_handle *chip)
{
    KASSERT(todr_initialized);
    mutex_guard guard(todr_mutex);
    if (todr_handle)
        printf("todr_attach: TOD already configured\n");
    else
        todr_handle = chip;
}

// Needed before reads as well as writes. A chip without `todr_setwen` counts as open; after an
// error the caller must not touch the chip, nor close it.
static int open_chip(todr_chip_handle *chip, const char *caller)
{
    const int error = chip->todr_setwen ? chip->todr_setwen(chip, 1) : 0;
    if (error)
        printf("%s: cannot enable TODR writes\n", caller);
    return error;
}

// A failure is only logged, since the read or write is already done and its result stands.
static void close_chip(todr_chip_handle *chip, const char *caller)
{
    if (chip->todr_setwen && chip->todr_setwen(chip, 0) != 0)
        printf("%s: WARNING: cannot disable TODR writes\n", caller);
}

// Second 60 is let through for leap seconds. The day is checked against 31 only, whatever the
// month.
static int seconds_of_date(const clock_ymdhms &date, time_t *seconds)
{
    if (date.dt_mon < 1 || date.dt_mon > 12 || date.dt_day < 1 || date.dt_day > 31 ||
        date.dt_hour > 23 || date.dt_min > 59 || date.dt_sec > 60)
        return EINVAL;
    *seconds = clock_ymdhms_to_secs(&date);
    if (*seconds < 0)
        return EINVAL;
    *seconds += time_t{rtc_offset} * 60;
    // The offset can push a valid date below zero: 1800 s with an offset of -60 minutes gives
    // -1800, which is refused.
    return *seconds < 0 ? EINVAL : 0;
}

// Prefers the form in seconds. With the date form the microseconds stay 0.
static int read_chip(todr_chip_handle *chip, timeval *time)
{
    static constexpr char name[] = "todr_gettime";

    *time = {};
    if (!chip->todr_gettime && !chip->todr_gettime_ymdhms)
        return ENXIO;
    if (int error = open_chip(chip, name))
        return error;
    if (chip->todr_gettime) {
        const int error = chip->todr_gettime(chip, time);
        close_chip(chip, name);
        if (error == 0)
            time->tv_sec += time_t{rtc_offset} * 60;
        return error;
    }
    clock_ymdhms date = {};
    const int error = chip->todr_gettime_ymdhms(chip, &date);
    close_chip(chip, name);
    return error ? error : seconds_of_date(date, &time->tv_sec);
}

/* False: the base is the better choice. `base` is 0 if it is only a default. */
static bool chip_is_right(time_t base, timeval *time)
{
    if (!todr_handle) {
        printf("WARNING: no TOD clock present\n");
        return false;
    }
    if (read_chip(todr_handle, time) != 0 || time->tv_sec < EARLIEST_CHIP) {
        printf("WARNING: preposterous TOD clock time\n");
        return false;
    }
    rnd_add_data(nullptr, time, sizeof(*time), 0);
    // With no time from the root file system there is nothing to compare with, so a plausible chip
    // wins.
    if (base == 0)
        return true;
    // Only a chip that is behind loses. With three days less than the base the base is used; with
    // three days more the chip is still believed, as the machine may have been off that long.
    if (time->tv_sec <= base - TOLERATED) {
        printf("WARNING: clock lost %lld days\n", (long long)((base - time->tv_sec) / DAY));
        return false;
    }
    if (time->tv_sec >= base + TOLERATED)
        aprint_verbose("WARNING: clock gained %lld days\n",
                       (long long)((time->tv_sec - base) / DAY));
    return true;
}

void todr_set_systime(time_t from_root)
{
    KASSERT(todr_lock_owned());
    rnd_add_data(nullptr, &from_root, sizeof(from_root), 0);

    const bool plausible = from_root >= EARLIEST_BASE;
    if (!plausible && from_root != 0)
        printf("WARNING: preposterous time in file system\n");
    const time_t base = plausible ? from_root : clock_ymdhms_to_secs(&DEFAULT_DATE);
    // Has to come before the chip is read, as a driver whose chip keeps no year may need it then.
    if (todr_handle)
        todr_handle->base_time = base;

    timeval time;
    const bool trusted = chip_is_right(plausible ? base : 0, &time);
    if (!trusted) {
        printf(plausible ? "WARNING: using filesystem time\n"
                         : "WARNING: using default initial time\n");
        // `time` is unset without a chip, and otherwise holds a value that was refused, so it is
        // replaced whole.
        time = {base, 0};
    }
    timeset = true;
    const timespec now = {time.tv_sec, std::int32_t(time.tv_usec * 1000)};
    tc_setclock(&now);
    if (from_root != 0 && !trusted)
        printf("WARNING: CHECK AND RESET THE DATE!\n");
}

static int write_chip(todr_chip_handle *chip, timeval time)
{
    static constexpr char name[] = "todr_settime";

    if (!chip->todr_settime && !chip->todr_settime_ymdhms)
        return ENXIO;
    time.tv_sec -= time_t{rtc_offset} * 60;

    clock_ymdhms date = {};
    // A date has no fraction, so it is rounded: 10.6 s are written as 11, 10.4 s as 10. This comes
    // before opening, so a time that has no date leaves the chip alone.
    if (!chip->todr_settime)
        if (int error = clock_secs_to_ymdhms(time.tv_sec + (time.tv_usec >= 500000), &date))
            return error;
    if (int error = open_chip(chip, name))
        return error;
    const int error = chip->todr_settime ? chip->todr_settime(chip, &time)
                                         : chip->todr_settime_ymdhms(chip, &date);
    close_chip(chip, name);
    return error;
}

void todr_save_systime()
{
    KASSERT(todr_lock_owned());
    timeval now;
    getmicrotime(&now);
    // Before the first setting the system's time means nothing, and writing it would spoil a good
    // chip.
    if (!timeset || now.tv_sec == 0 || !todr_handle)
        return;
    if (write_chip(todr_handle, now) != 0)
        printf("Cannot set TOD clock time\n");
}

void inittodr(time_t from_root)
{
    mutex_guard guard(todr_mutex);
    todr_set_systime(from_root);
}

// Normally waits for the lock. During shutdown it tries once and, if the chip is busy, leaves it
// with its old time.
void resettodr()
{
    /* A shutdown does not wait for a chip that does not answer. */
    if (!shutting_down) {
        todr_lock();
    } else if (!mutex_tryenter(&todr_mutex)) {
        printf("WARNING: Cannot set TOD clock time (busy)\n");
        return;
    }
    todr_save_systime();
    todr_unlock();
}
