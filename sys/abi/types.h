/* The numbers that programs and the kernel exchange. */
#pragma once

#include <cstddef>
#include <cstdint>

using ssize_t = int;
using pid_t = std::int32_t;
using lwpid_t = std::int32_t;
using uid_t = std::uint32_t;
using gid_t = std::uint32_t;
using dev_t = std::uint64_t;
using ino_t = std::uint64_t;
using mode_t = std::uint32_t;
using nlink_t = std::uint32_t;
using off_t = std::int64_t;
using daddr_t = std::int64_t;
using time_t = std::int64_t;
using suseconds_t = std::int32_t;
using clockid_t = int;
using timer_t = int;

using vaddr_t = std::uint32_t;
using vsize_t = std::uint32_t;
using paddr_t = std::uint32_t;
using psize_t = std::uint32_t;
using register_t = std::int32_t;

inline constexpr dev_t NODEV = ~dev_t{0};

/* Their last words have names so that they are always written: programs see them. */
struct timespec {
    time_t tv_sec;
    std::int32_t tv_nsec;
    std::int32_t tv_zero;
};

struct timeval {
    time_t tv_sec;
    suseconds_t tv_usec;
    std::int32_t tv_zero;
};
struct timezone { /* always zero: programs know better where they are */
    std::int32_t tz_minuteswest;
    std::int32_t tz_dsttime;
};

struct itimerval {
    timeval it_interval;
    timeval it_value;
};

struct itimerspec {
    timespec it_interval;
    timespec it_value;
};

static_assert(sizeof(timespec) == 16 && sizeof(timeval) == 16);

/* One bit a signal, signal 1 being the lowest bit of the first word. */
struct sigset_t {
    std::uint32_t bits[4];
};
