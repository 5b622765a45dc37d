/* Days since 1970 as people count them. */
#pragma once

struct calendar_day {
    unsigned year, month, day;

    explicit calendar_day(unsigned days_since_1970)
    {
        /* Years that begin in March end with the leap day; 400 of them always have 146097 days. */
        const unsigned since = days_since_1970 + 719468; /* 1 March of the year 0 */
        const unsigned era = since / 146097, in_era = since % 146097;
        const unsigned in_400 = (in_era - in_era / 1460 + in_era / 36524 - in_era / 146096) / 365;
        const unsigned in_year = in_era - (365 * in_400 + in_400 / 4 - in_400 / 100);
        const unsigned from_march = (5 * in_year + 2) / 153;

        day = in_year - (153 * from_march + 2) / 5 + 1;
        month = from_march < 10 ? from_march + 3 : from_march - 9;
        year = 400 * era + in_400 + (month <= 2);
    }
};

constexpr int DAY = 24 * 60 * 60; /* in seconds */
