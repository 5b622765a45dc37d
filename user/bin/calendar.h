/* Seconds since 1970 as people count them, in UTC. */
#pragma once

#include <stdio.h>

/* "2026-12-24 20:58:44", until the next call. */
inline const char *time_text(long long since_1970)
{
    static char text[32];
    constexpr int DAY = 24 * 60 * 60;
    const auto second = unsigned(since_1970 % DAY);

    /* Years that begin in March end with the leap day; 400 of them always have 146097 days. */
    const unsigned since = unsigned(since_1970 / DAY) + 719468; /* 1 March of the year 0 */
    const unsigned era = since / 146097, in_era = since % 146097;
    const unsigned year = (in_era - in_era / 1460 + in_era / 36524 - in_era / 146096) / 365;
    const unsigned in_year = in_era - (365 * year + year / 4 - year / 100);
    const unsigned month = (5 * in_year + 2) / 153; /* from March on */
    snprintf(text, sizeof(text), "%u-%02u-%02u %02u:%02u:%02u", 400 * era + year + (month >= 10),
             month < 10 ? month + 3 : month - 9, in_year - (153 * month + 2) / 5 + 1, second / 3600,
             second / 60 % 60, second % 60);
    return text;
}
