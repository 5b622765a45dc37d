/*
 * Checks the two calendar conversions against a table of known dates and against each other. The
 * table and the dates before 1970 test single values; the long walk then steps through two full
 * 400-year cycles and converts each day both ways.
 */
#include "abi/errno.h"
#include "kern/test/ktest.h"
#include "kern/time/clock/calendar.h"

KTEST(known_dates)
{
    // 2000 and 2400 have a 29 February, but 2100 has none: its 28 February and 1 March are 86400
    // seconds apart.
    static constexpr struct {
        time_t seconds;
        clock_ymdhms date;
    } cases[] = {
        {0, {1970, 1, 1, 4, 0, 0, 0}},
        {951782400, {2000, 2, 29, 2, 0, 0, 0}},
        {978307199, {2000, 12, 31, 0, 23, 59, 59}},
        {978307200, {2001, 1, 1, 1, 0, 0, 0}},
        {4107456000, {2100, 2, 28, 0, 0, 0, 0}},
        {4107542400, {2100, 3, 1, 1, 0, 0, 0}},
        {13574563200, {2400, 2, 29, 2, 0, 0, 0}},
    };
    for (const auto &[seconds, date] : cases) {
        clock_ymdhms got;
        KCHECK_EQ(clock_secs_to_ymdhms(seconds, &got), 0);
        KCHECK(got.dt_year == date.dt_year && got.dt_mon == date.dt_mon &&
               got.dt_day == date.dt_day && got.dt_wday == date.dt_wday &&
               got.dt_hour == date.dt_hour && got.dt_min == date.dt_min &&
               got.dt_sec == date.dt_sec);
        KCHECK_EQ(clock_ymdhms_to_secs(&date), seconds);
    }
    clock_ymdhms date = {1969, 12, 31, 0, 0, 0, 0};
    KCHECK_EQ(clock_ymdhms_to_secs(&date), -1);
    KCHECK_EQ(clock_secs_to_ymdhms(-1, &date), EINVAL);
}

/* One day after another, through all that leap years can do. */
KTEST(every_day_of_800_years)
{
    time_t seconds = 0;
    clock_ymdhms before;
    clock_secs_to_ymdhms(0, &before);
    // 400 years have 146097 days, so the last day reached is 31 December 2769.
    for (int day = 1; day < 2 * 146097; day++) {
        clock_ymdhms date;
        seconds += 86400;
        clock_secs_to_ymdhms(seconds, &date);
        const bool next_day = date.dt_day == before.dt_day + 1 && date.dt_mon == before.dt_mon;
        // December gives 12 % 12 + 1 = 1, and January is the one month that raises the year.
        const bool next_month = date.dt_day == 1 && before.dt_day >= 28 &&
                                date.dt_mon == before.dt_mon % 12 + 1 &&
                                date.dt_year == before.dt_year + (date.dt_mon == 1);
        // The day is never -1, so this check fails on purpose and reports which day went wrong.
        if ((!next_day && !next_month) || clock_ymdhms_to_secs(&date) != seconds)
            KCHECK_EQ(day, -1);
        before = date;
    }
    KCHECK_EQ(before.dt_year, 2769u);
}
