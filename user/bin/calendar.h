/* Seconds since 1970 as people count them, in UTC. */
#pragma once

#include <stdio.h>

struct calendar {
    unsigned year, month, day, hour, minute, second;

    explicit calendar(long long since_1970)
    {
        constexpr int DAY = 24 * 60 * 60;
        const auto in_day = unsigned((since_1970 % DAY + DAY) % DAY);

        /* Years that begin in March end with the leap day; 400 of them always have 146097 days. */
        const auto days = int((since_1970 - in_day) / DAY);
        const unsigned since = unsigned(days) + 719468; /* 1 March of the year 0 */
        const unsigned era = since / 146097, in_era = since % 146097;
        const unsigned whole = (in_era - in_era / 1460 + in_era / 36524 - in_era / 146096) / 365;
        const unsigned in_year = in_era - (365 * whole + whole / 4 - whole / 100);
        const unsigned from_march = (5 * in_year + 2) / 153;
        year = 400 * era + whole + (from_march >= 10);
        month = from_march < 10 ? from_march + 3 : from_march - 9;
        day = in_year - (153 * from_march + 2) / 5 + 1;
        hour = in_day / 3600;
        minute = in_day / 60 % 60;
        second = in_day % 60;
    }
};

/* "2026-12-24 20:58:44", until the next call. */
inline const char *time_text(long long since_1970)
{
    static char text[32];
    const calendar time(since_1970);

    snprintf(text, sizeof(text), "%u-%02u-%02u %02u:%02u:%02u", time.year, time.month, time.day,
             time.hour, time.minute, time.second);
    return text;
}
