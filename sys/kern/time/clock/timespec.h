/* Calculating with the decimal forms of time. Their fractions are always below one second. */
#pragma once

#include "abi/types.h"

inline constexpr std::int32_t NS_PER_SECOND = 1000000000;

/* Right only while both fractions are normalized, which also makes it hold for negative times. */
constexpr bool operator<(const timespec &a, const timespec &b)
{
    return a.tv_sec != b.tv_sec ? a.tv_sec < b.tv_sec : a.tv_nsec < b.tv_nsec;
}

constexpr bool operator<=(const timespec &a, const timespec &b)
{
    return !(b < a);
}

constexpr timespec operator+(const timespec &a, const timespec &b)
{
    /* Two fractions make less than two seconds, so one carry is enough: {1, 600000000} + {2,
       700000000} gives 1300000000, hence {4, 300000000}. */
    const std::int32_t nsec = a.tv_nsec + b.tv_nsec; /* below 2^31 */
    return nsec < NS_PER_SECOND ? timespec{a.tv_sec + b.tv_sec, nsec}
                                : timespec{a.tv_sec + b.tv_sec + 1, nsec - NS_PER_SECOND};
}

/* Borrows a second when the fraction would be negative. A negative result keeps a positive
   fraction: {1, 0} - {1, 1} is {-1, 999999999}, which still compares as less than zero. */
constexpr timespec operator-(const timespec &a, const timespec &b)
{
    const std::int32_t nsec = a.tv_nsec - b.tv_nsec;
    return nsec >= 0 ? timespec{a.tv_sec - b.tv_sec, nsec}
                     : timespec{a.tv_sec - b.tv_sec - 1, nsec + NS_PER_SECOND};
}

constexpr bool operator<(const timeval &a, const timeval &b)
{
    return a.tv_sec != b.tv_sec ? a.tv_sec < b.tv_sec : a.tv_usec < b.tv_usec;
}

constexpr timeval operator+(const timeval &a, const timeval &b)
{
    const std::int32_t usec = a.tv_usec + b.tv_usec;
    return usec < 1000000 ? timeval{a.tv_sec + b.tv_sec, usec}
                          : timeval{a.tv_sec + b.tv_sec + 1, usec - 1000000};
}

/* Borrows like the timespec form, with a million to the second. */
constexpr timeval operator-(const timeval &a, const timeval &b)
{
    const std::int32_t usec = a.tv_usec - b.tv_usec;
    return usec >= 0 ? timeval{a.tv_sec - b.tv_sec, usec}
                     : timeval{a.tv_sec - b.tv_sec - 1, usec + 1000000};
}

/* Cuts off, never rounds up: 1999 ns become 1 us. Negative times thus move to the earlier
   microsecond. */
constexpr timeval timespec2timeval(const timespec &ts)
{
    return {ts.tv_sec, ts.tv_nsec / 1000};
}

constexpr bool is_zero(const timespec &ts)
{
    return ts.tv_sec == 0 && ts.tv_nsec == 0;
}

constexpr bool is_zero(const timeval &tv)
{
    return tv.tv_sec == 0 && tv.tv_usec == 0;
}
