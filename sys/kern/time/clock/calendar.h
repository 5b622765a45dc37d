/* Dates as clock chips have them, and seconds since 1970. */
#pragma once

#include "abi/types.h"

struct clock_ymdhms {
    std::uint64_t dt_year; /* all of it: 2000 */
    std::uint8_t dt_mon;   /* 1 to 12 */
    std::uint8_t dt_day;   /* from 1 on */
    std::uint8_t dt_wday;  /* 0 is Sunday */
    std::uint8_t dt_hour;
    std::uint8_t dt_min;
    std::uint8_t dt_sec;
};

extern "C" {
time_t clock_ymdhms_to_secs(const clock_ymdhms *); /* -1: before 1970, or too late for a number */
int clock_secs_to_ymdhms(time_t, clock_ymdhms *);  /* EINVAL: before 1970 */
}
