/* sleep SECONDS, with a fraction if need be */
#include <err.h>
#include <string.h>
#include <time.h>

int main(int count, char **words)
{
    char *end = nullptr;
    timespec time = {};

    if (count == 2)
        time.tv_sec = strtoull(words[1], &end, 10);
    if (end && *end == '.')
        for (int unit = 100'000'000; *++end >= '0' && *end <= '9'; unit /= 10)
            time.tv_nsec += (*end - '0') * unit;
    if (!end || *end != '\0')
        errx(2, "usage: sleep SECONDS");
    return nanosleep(&time, nullptr) != 0;
}
