/*
 * Precise time: seconds and a binary fraction of a second. All the kernel's clocks count
 * in it; the decimal forms are for programs.
 */
#pragma once

#include "abi/types.h"

struct bintime {
    std::int64_t sec;
    std::uint64_t frac; /* in 2^-64 s */
};

inline void bintime_addx(bintime *to, std::uint64_t fraction)
{
    if (__builtin_add_overflow(to->frac, fraction, &to->frac))
        to->sec++;
}

inline void bintime_add(bintime *to, const bintime *more)
{
    bintime_addx(to, more->frac);
    to->sec += more->sec;
}

inline void bintime_sub(bintime *from, const bintime *less)
{
    if (__builtin_sub_overflow(from->frac, less->frac, &from->frac))
        from->sec--;
    from->sec -= less->sec;
}

/* So many steps of a clock that makes `rate` in a second. */
inline bintime bintime_of(std::uint64_t steps, std::uint32_t rate)
{
    const std::uint64_t seconds = steps / rate, rest = steps - seconds * rate;
    return {std::int64_t(seconds), ((rest << 32) / rate) << 32};
}

inline timespec bintime2timespec(const bintime *bt)
{
    return {bt->sec, std::int32_t((1000000000 * (bt->frac >> 32)) >> 32)};
}

inline timeval bintime2timeval(const bintime *bt)
{
    return {bt->sec, std::int32_t((1000000 * (bt->frac >> 32)) >> 32)};
}

inline bintime timespec2bintime(const timespec *ts)
{
    return {ts->tv_sec, ts->tv_nsec * std::uint64_t{18446744073}};
}
