/* date [+%s | SECONDS]: the time, UTC, or as seconds since 1970; or sets it to those */
#include "calendar.h"
#include "numbers.h"
#include "options.h"
#include <climits>
#include <err.h>
#include <time.h>

int main(int, char **words)
{
    timespec now = {};

    const bool as_seconds = words[1] && strcmp(words[1], "+%s") == 0;
    if (words[1] && !as_seconds) {
        /* No smaller number is a time of today: 12241845 would be Christmas Eve. */
        long long seconds;
        if (words[2] || !read_number(words[1], 1'000'000'000, UINT_MAX, &seconds))
            errx(NOT_UNDERSTOOD, "usage: date [+%%s | SECONDS], as many as have passed since 1970");
        now.tv_sec = seconds;
        if (clock_settime(CLOCK_REALTIME, &now) != 0)
            err(1, "%s", words[1]);
    }
    clock_gettime(CLOCK_REALTIME, &now);
    if (as_seconds) {
        printf("%lld\n", static_cast<long long>(now.tv_sec));
        return 0;
    }

    printf("%s\n", time_text(now.tv_sec));
    return 0;
}
