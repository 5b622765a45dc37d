/*
 * Checks how the kernel picks its time of day at start and how setting the clock reaches the date
 * chip, with a fake chip instead of hardware. The callbacks behind `handle` share `chip`: the test
 * plants a date and an error there, then looks at the writes and the open state. Each start goes
 * through start_with(), which runs inittodr() and asks nanotime() what came of it. The test moves
 * the system's own clock, so it saves the time first and puts it back last.
 */
#include "abi/errno.h"
#include "kern/test/ktest.h"
#include "kern/time/clock/calendar.h"
#include "kern/time/clock/settime.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/todr.h"

static constexpr time_t NOON_2010 = 1'262'347'200;
static constexpr time_t BASE = 1'700'000'000;
static constexpr time_t DAY = 86400;

/* A chip that keeps dates, and can be broken. */
static constinit struct {
    clock_ymdhms date;
    int error;
    int open;
    int writes;
} chip = {};

static int read_date(todr_chip_handle *, clock_ymdhms *date)
{
    // A read, too, needs the chip opened first.
    KCHECK_EQ(chip.open, 1);
    *date = chip.date;
    return chip.error;
}

static int write_date(todr_chip_handle *, const clock_ymdhms *date)
{
    KCHECK_EQ(chip.open, 1);
    chip.date = *date;
    chip.writes++;
    return chip.error;
}

static int open_for_writing(todr_chip_handle *, int enable)
{
    chip.open = enable;
    return 0;
}

static constinit todr_chip_handle handle = {
    .todr_gettime_ymdhms = read_date,
    .todr_settime_ymdhms = write_date,
    .todr_setwen = open_for_writing,
};

static time_t start_with(time_t from_root)
{
    timespec now;
    inittodr(from_root);
    nanotime(&now);
    return now.tv_sec;
}

KTEST(the_time_at_start_comes_from_the_chip_or_the_root)
{
    static constexpr struct {
        time_t from_root;
        time_t chip; /* 0: there is none */
        int error;
        time_t expected;
    } cases[] = {
        {BASE, 0, 0, BASE},
        {0, 0, 0, NOON_2010},
        {3 * 365 * DAY, 0, 0, NOON_2010},
        {BASE, BASE + 100, 0, BASE + 100},
        {BASE, BASE + 3 * DAY, 0, BASE + 3 * DAY},
        {BASE, BASE - 3 * DAY, 0, BASE},
        {BASE, BASE - DAY, 0, BASE - DAY},
        {0, BASE, 0, BASE},
        {BASE, 50 * 365 * DAY, 0, BASE},
        {BASE, BASE + 100, EIO, BASE},
    };
    timespec before;

    nanotime(&before);
    for (auto &c : cases) {
        todr_handle = c.chip ? &handle : nullptr;
        clock_secs_to_ymdhms(c.chip, &chip.date);
        chip.error = c.error;
        KCHECK_EQ(start_with(c.from_root), c.expected);
    }
    // Month 13, though the chip reports no error: the date itself must be refused.
    chip.date.dt_mon = 13;
    chip.error = 0;
    KCHECK_EQ(start_with(BASE), BASE);

    /* Whoever sets the time sets the chip. */
    const timespec wanted = {BASE + 5000, 0};
    KCHECK_EQ(clock_settime1(nullptr, 0, &wanted, false), 0);
    // Never reset, so the eleven starts above wrote nothing.
    KCHECK_EQ(chip.writes, 1);
    KCHECK_EQ(clock_ymdhms_to_secs(&chip.date), BASE + 5000);
    KCHECK_EQ(chip.open, 0);
    // Detached first, so that restoring the clock finds no chip to write.
    todr_handle = nullptr;
    clock_settime1(nullptr, 0, &before, false);
}
