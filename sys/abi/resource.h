/* Resource usage and limits, as programs see them. */
#pragma once

#include "abi/types.h"

/* Fixes the numbers and record layouts for resource usage, for priorities and for pairs of current
   and maximum limits. */
struct rusage {
    timeval ru_utime;
    timeval ru_stime;
    std::int32_t ru_maxrss;
    std::int32_t ru_ixrss;
    std::int32_t ru_idrss;
    std::int32_t ru_isrss;
    std::int32_t ru_minflt;
    std::int32_t ru_majflt;
    std::int32_t ru_nswap;
    std::int32_t ru_inblock;
    std::int32_t ru_oublock;
    std::int32_t ru_msgsnd;
    std::int32_t ru_msgrcv;
    std::int32_t ru_nsignals;
    std::int32_t ru_nvcsw;
    std::int32_t ru_nivcsw;
};

/* Fourteen 32-bit counts take 56 bytes, which leaves 16 for each timeval. */
static_assert(sizeof(rusage) == 88);

/* Whose usage. */
enum : int {
    RUSAGE_SELF = 0,
    RUSAGE_CHILDREN = -1,
};

/* What wait6() tells of a child. */
struct wrusage {
    rusage wru_self;
    rusage wru_children;
};

/* Whose priority. */
enum : int {
    PRIO_PROCESS = 0,
    PRIO_PGRP = 1,
    PRIO_USER = 2,

    /* Lower numbers are more favourable, so -20 is the strongest priority. */
    PRIO_MIN = -20,
    PRIO_MAX = 20,
};

struct rlimit {
    std::uint64_t rlim_cur;
    std::uint64_t rlim_max;
};

/* The largest signed 64-bit number; the unsigned fields can hold larger ones too. */
inline constexpr std::uint64_t RLIM_INFINITY = 0x7fffffffffffffff;

enum {
    RLIMIT_CPU = 0,
    RLIMIT_FSIZE = 1,
    RLIMIT_DATA = 2,
    RLIMIT_STACK = 3,
    RLIMIT_CORE = 4,
    RLIMIT_RSS = 5,
    RLIMIT_MEMLOCK = 6,
    RLIMIT_NPROC = 7,
    RLIMIT_NOFILE = 8,
    RLIMIT_SBSIZE = 9,
    RLIMIT_AS = 10,
    RLIMIT_NTHR = 11,
    /* One past the last index, so it must grow when a limit is added. */
    RLIM_NLIMITS = 12,
};
