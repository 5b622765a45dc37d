/* sleep SECONDS, with a fraction if need be */
#include "numbers.h"
#include "options.h"
#include <climits>
#include <err.h>
#include <time.h>

int main(int count, char **words)
{
    timespec time = {};
    long long seconds = 0;
    char *fraction = count == 2 ? strchr(words[1], '.') : nullptr;

    if (fraction)
        *fraction++ = '\0';
    bool understood = count == 2 && read_number(words[1], 0, INT_MAX, &seconds);
    time.tv_sec = seconds;
    for (int unit = 100'000'000; fraction && *fraction; unit /= 10, fraction++) {
        understood = understood && *fraction >= '0' && *fraction <= '9';
        time.tv_nsec += (*fraction - '0') * unit;
    }
    if (!understood)
        errx(count == 1 ? 2 : NOT_UNDERSTOOD, "usage: sleep SECONDS");
    return nanosleep(&time, nullptr) != 0;
}
