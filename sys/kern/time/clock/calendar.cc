#include "kern/time/clock/calendar.h"

#include "abi/errno.h"

/*
 * Years begin in March here: then the leap day is the last one of a year, and months have lengths
 * that a formula gives. Day 0 is 1 March of the year 0.
 */
static constexpr std::uint64_t DAYS_TO_1970 = 719468;

static constexpr std::uint64_t days_before_year(std::uint64_t year)
{
    return year * 365 + year / 4 - year / 100 + year / 400;
}
static constexpr unsigned days_before_month(unsigned month) /* 0 is March */
{
    return (153 * month + 2) / 5;
}

time_t clock_ymdhms_to_secs(const clock_ymdhms *date)
{
    constexpr std::uint64_t last_year = 292277026596; /* that 64 bits of seconds reach */
    if (date->dt_year < 1970 || date->dt_year > last_year)
        return -1;
    const bool late = date->dt_mon > 2;
    const std::uint64_t year = late ? date->dt_year : date->dt_year - 1;
    const unsigned month = late ? date->dt_mon - 3 : date->dt_mon + 9;
    const std::uint64_t days =
        days_before_year(year) + days_before_month(month) + date->dt_day - 1 - DAYS_TO_1970;
    const std::uint64_t seconds =
        ((days * 24 + date->dt_hour) * 60 + date->dt_min) * 60 + date->dt_sec;
    return time_t(seconds) < 0 ? -1 : time_t(seconds);
}

int clock_secs_to_ymdhms(time_t seconds, clock_ymdhms *date)
{
    if (seconds < 0)
        return EINVAL;
    const std::uint64_t days = std::uint64_t(seconds) / 86400 + DAYS_TO_1970;
    const unsigned rest = unsigned(std::uint64_t(seconds) % 86400);
    /* The average year is a little too long for the first days of one. */
    std::uint64_t year = days * 400 / 146097;
    if (days_before_year(year) > days)
        year--;
    else if (days_before_year(year + 1) <= days)
        year++;
    const unsigned day = unsigned(days - days_before_year(year));
    const unsigned month = (5 * day + 2) / 153;
    *date = {
        .dt_year = month < 10 ? year : year + 1,
        .dt_mon = std::uint8_t(month < 10 ? month + 3 : month - 9),
        .dt_day = std::uint8_t(day - days_before_month(month) + 1),
        .dt_wday = std::uint8_t((std::uint64_t(seconds) / 86400 + 4) % 7),
        .dt_hour = std::uint8_t(rest / 3600),
        .dt_min = std::uint8_t(rest / 60 % 60),
        .dt_sec = std::uint8_t(rest % 60),
    };
    return 0;
}
