/* sleep NUMBER: of seconds, with a fraction if need be, or with m, h or d behind it */
#include "numbers.h"
#include "options.h"
#include <climits>
#include <time.h>

int main(int, char **words)
{
    static constexpr char units[] = "smhd";
    static constexpr int lengths[] = {1, 60, 60 * 60, 24 * 60 * 60};
    constexpr int BILLION = 1'000'000'000;
    const options none(words, "", "sleep NUMBER[smhd]");
    long long seconds = 0, billionths = 0;

    // An empty word has no last character, and the next lines look at that.
    none.need(words[1] && words[1][0] != '\0' && !words[2]);
    char *const last = words[1] + strlen(words[1]) - 1;
    const char *const unit = strchr(units, *last);
    // The place of the letter in `units` is that of its seconds in `lengths`; without a letter it
    // is seconds.
    const int length = lengths[unit ? unit - units : 0];
    if (unit)
        *last = '\0';
    char *fraction = strchr(words[1], '.');
    if (fraction)
        *fraction++ = '\0';
    // In .5 nothing is before the point, so `seconds` stays 0 and there is no number to read.
    none.need(fraction == words[1] + 1 || read_number(words[1], 0, INT_MAX, &seconds));
    // 1.25m gives 250,000,000 here, times 60 is 15 whole seconds, and with the minute 75. After
    // nine digits `part` is 0: more are checked but add nothing.
    for (int part = BILLION / 10; fraction && *fraction; part /= 10, fraction++) {
        none.need(*fraction >= '0' && *fraction <= '9');
        billionths += (*fraction - '0') * part;
    }
    billionths *= length;
    const timespec time = {.tv_sec = seconds * length + billionths / BILLION,
                           .tv_nsec = long(billionths % BILLION)};
    return nanosleep(&time, nullptr) != 0;
}
