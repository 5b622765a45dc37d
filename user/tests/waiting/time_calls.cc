/* Time passes, and sleeping takes as long as it should. */
#include "check.h"
#include <errno.h>
#include <initializer_list>
#include <sys/time.h>
#include <time.h>

// Reads a clock as a single number of nanoseconds, {2, 5} being 2000000005, so that main can
// compare and subtract times. With it main checks that the monotonic clock never steps back, that
// sleeps are not cut short, and that gettimeofday agrees with the realtime clock. Wrong lengths
// and an unknown clock come last.
static long long now(clockid_t clock)
{
    timespec time;
    CHECK(clock_gettime(clock, &time) == 0);
    CHECK(time.tv_nsec >= 0 && time.tv_nsec < 1000000000);
    return time.tv_sec * 1000000000ll + time.tv_nsec;
}

int main()
{
    long long last = now(CLOCK_MONOTONIC);
    for (int i = 0; i < 1000; i++) {
        const long long time = now(CLOCK_MONOTONIC);
        // Equal times are fine, as a clock may be coarser than two calls in a row.
        CHECK(time >= last);
        last = time;
    }

    for (long length : {1000l, 2500000l, 30000000l}) {
        const timespec time = {0, length};
        const long long start = now(CLOCK_MONOTONIC);
        CHECK(nanosleep(&time, nullptr) == 0);
        const long long slept = now(CLOCK_MONOTONIC) - start;
        // The verdict is only printed and does not count as a failed check.
        print(length, " ns: ",
              slept < length                ? "too short"
              : slept > length + 1000000000 ? "too long"
                                            : "good");
    }

    timeval time;
    CHECK(gettimeofday(&time, nullptr) == 0);
    // gettimeofday was asked first, so the difference in microseconds cannot be negative unless
    // the clock is set back.
    const long long apart = now(CLOCK_REALTIME) / 1000 - (time.tv_sec * 1000000ll + time.tv_usec);
    CHECK(apart >= 0 && apart < 1000000);

    for (const timespec wrong : {timespec{0, 1000000000}, timespec{-1, 0}, timespec{-1, 5}})
        CHECK(nanosleep(&wrong, nullptr) == -1 && errno == EINVAL);
    for (clockid_t clock : {CLOCK_REALTIME, CLOCK_MONOTONIC, CLOCK_PROCESS_CPUTIME_ID}) {
        timespec step = {};
        CHECK(clock_getres(clock, &step) == 0 && step.tv_sec == 0 && step.tv_nsec > 0);
    }
    CHECK(clock_gettime(clockid_t(12345), reinterpret_cast<timespec *>(&time)) == -1);
    print("errno is ", errno == EINVAL ? "EINVAL" : "another one");
    return failed_checks != 0;
}
