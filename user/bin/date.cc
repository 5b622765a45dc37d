/*
 * date [-u] [+FORMAT | SECONDS]: the time, UTC; or sets it to so many seconds since 1970. The
 * format knows %Y, %m, %d, %H, %M, %S, %s, %F and %T.
 */
#include "calendar.h"
#include "numbers.h"
#include "options.h"
#include <climits>
#include <time.h>

static void print(const char *format, long long since_1970)
{
    static constexpr char letters[] = "YmdHMSs";
    const calendar time(since_1970);
    const long long numbers[] = {time.year,   time.month,  time.day,  time.hour,
                                 time.minute, time.second, since_1970};

    for (; *format; format++) {
        if (*format != '%')
            printf("%c", *format);
        else if (*++format == 'F')
            print("%Y-%m-%d", since_1970);
        else if (*format == 'T')
            print("%H:%M:%S", since_1970);
        else if (*format && strchr(letters, *format))
            printf("%02lld", numbers[strchr(letters, *format) - letters]);
        else
            errx(1, "%%%s: not known in a format", format);
    }
}

int main(int, char **words)
{
    const options given(words, "u", "date [-u] [+FORMAT | SECONDS]");
    const char *const word = words[1];
    timespec now = {};

    given.need(!word || !words[2]);
    if (word && word[0] != '+') {
        /* No smaller number is a time of today: 12241845 would be Christmas Eve. */
        long long seconds;
        given.need(read_number(word, 1'000'000'000, UINT_MAX, &seconds));
        now.tv_sec = seconds;
        if (clock_settime(CLOCK_REALTIME, &now) != 0)
            err(1, "%s", word);
    }
    clock_gettime(CLOCK_REALTIME, &now);
    if (word && word[0] == '+') {
        print(word + 1, now.tv_sec);
        printf("\n");
    } else {
        printf("%s\n", time_text(now.tv_sec));
    }
    return 0;
}
