/* The system calls that read, set and adjust the clocks and sleep on them. */
#pragma once

#include "kern/base/user_ptr.h"

struct lwp;

struct sys___gettimeofday50_args {
    user_ptr<timeval> tp;
    user_ptr<timezone> tzp;
};

struct sys___settimeofday50_args {
    user_ptr<const timeval> tp;
    user_ptr<const timezone> tzp;
};

struct sys___adjtime50_args {
    user_ptr<const timeval> delta;
    user_ptr<timeval> olddelta;
};

struct sys___clock_gettime50_args {
    clockid_t clock_id;
    user_ptr<timespec> tp;
};
using sys___clock_getres50_args = sys___clock_gettime50_args;

struct sys___clock_settime50_args {
    clockid_t clock_id;
    user_ptr<const timespec> tp;
};

struct sys___nanosleep50_args {
    user_ptr<const timespec> rqtp;
    user_ptr<timespec> rmtp;
};

struct sys_clock_nanosleep_args {
    clockid_t clock_id;
    std::int32_t flags;
    user_ptr<const timespec> rqtp;
    user_ptr<timespec> rmtp;
};

struct sys_clock_getcpuclockid2_args {
    std::int32_t idtype;
    std::int32_t id;
    user_ptr<clockid_t> clock_id;
};

extern "C" {
int clock_getres1(clockid_t, timespec *); /* EINVAL */

int sys___gettimeofday50(lwp *, const sys___gettimeofday50_args *, register_t *);
int sys___settimeofday50(lwp *, const sys___settimeofday50_args *, register_t *);
int sys___adjtime50(lwp *, const sys___adjtime50_args *, register_t *);
int sys___clock_gettime50(lwp *, const sys___clock_gettime50_args *, register_t *);
int sys___clock_settime50(lwp *, const sys___clock_settime50_args *, register_t *);
int sys___clock_getres50(lwp *, const sys___clock_getres50_args *, register_t *);
int sys___nanosleep50(lwp *, const sys___nanosleep50_args *, register_t *);
int sys_clock_nanosleep(lwp *, const sys_clock_nanosleep_args *, register_t *);
int sys_clock_getcpuclockid2(lwp *, const sys_clock_getcpuclockid2_args *, register_t *);
}
