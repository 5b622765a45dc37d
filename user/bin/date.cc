/* date [+%s | SECONDS]: the time, UTC, or as seconds since 1970; or sets it to those */
#include <err.h>
#include <stdio.h>
#include <string.h>
#include <time.h>

int main(int, char **words)
{
    timespec now = {};

    const bool as_seconds = words[1] && strcmp(words[1], "+%s") == 0;
    if (words[1] && !as_seconds) {
        char *end;
        now.tv_sec = strtoll(words[1], &end, 10);
        if (end == words[1] || *end != '\0' || words[2])
            errx(2, "usage: date [+%%s | SECONDS]");
        if (clock_settime(CLOCK_REALTIME, &now) != 0)
            err(1, "%s", words[1]);
    }
    clock_gettime(CLOCK_REALTIME, &now);
    if (as_seconds) {
        printf("%lld\n", static_cast<long long>(now.tv_sec));
        return 0;
    }

    constexpr int DAY = 24 * 60 * 60;
    const auto day = static_cast<unsigned>(now.tv_sec / DAY);
    const auto second = static_cast<unsigned>(now.tv_sec % DAY);

    /* Years that begin in March end with the leap day; 400 of them always have 146097 days. */
    const unsigned since = day + 719468; /* 1 March of the year 0 */
    const unsigned era = since / 146097, in_era = since % 146097;
    const unsigned year = (in_era - in_era / 1460 + in_era / 36524 - in_era / 146096) / 365;
    const unsigned in_year = in_era - (365 * year + year / 4 - year / 100);
    const unsigned month = (5 * in_year + 2) / 153; /* from March on */
    printf("%u-%02u-%02u %02u:%02u:%02u\n", 400 * era + year + (month >= 10),
           month < 10 ? month + 3 : month - 9, in_year - (153 * month + 2) / 5 + 1, second / 3600,
           second / 60 % 60, second % 60);
    return 0;
}
