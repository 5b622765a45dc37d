/* The system calls that read, set and adjust the clocks and sleep on them. */
#pragma once

#include "kern/base/user_ptr.h"

struct lwp;
/* Named here without their contents, which is enough for the user_ptr members below. */
struct ntptimeval;
struct sigevent;
struct timex;

/* Either pointer may be null, independently of the other; that part is then skipped. */
struct sys___gettimeofday50_args {
    user_ptr<timeval> tp;
    user_ptr<timezone> tzp;
};

struct sys___settimeofday50_args {
    user_ptr<const timeval> tp;
    user_ptr<const timezone> tzp;
};

/* A null `delta` changes nothing and just asks; a null `olddelta` means that the old value is not
   wanted. */
struct sys___adjtime50_args {
    user_ptr<const timeval> delta;
    user_ptr<timeval> olddelta;
};

/* Shared with sys___clock_getres50(), where a null `tp` is allowed. sys___clock_gettime50() hands
   it to copyout() as it is. */
struct sys___clock_gettime50_args {
    clockid_t clock_id;
    user_ptr<timespec> tp;
};
using sys___clock_getres50_args = sys___clock_gettime50_args;

struct sys___clock_settime50_args {
    clockid_t clock_id;
    user_ptr<const timespec> tp;
};

/* `rmtp` may be null. It is written after a full sleep and after EINTR, not after other errors. */
struct sys___nanosleep50_args {
    user_ptr<const timespec> rqtp;
    user_ptr<timespec> rmtp;
};

/* With TIMER_ABSTIME in `flags`, `rmtp` is ignored. */
struct sys_clock_nanosleep_args {
    clockid_t clock_id;
    std::int32_t flags;
    user_ptr<const timespec> rqtp;
    user_ptr<timespec> rmtp;
};

/* `idtype` is P_PID or P_LWPID, anything else gives EINVAL; `id` 0 stands for the calling process
   or thread. */
struct sys_clock_getcpuclockid2_args {
    std::int32_t idtype;
    std::int32_t id;
    user_ptr<clockid_t> clock_id;
};

/* `which` timer of a process: the number of its clock. */
struct sys___setitimer50_args {
    std::int32_t which;
    user_ptr<const itimerval> itv;
    user_ptr<itimerval> oitv;
};

struct sys___getitimer50_args {
    std::int32_t which;
    user_ptr<itimerval> itv;
};

struct sys_timer_create_args {
    clockid_t clock_id;
    user_ptr<const sigevent> evp;
    user_ptr<timer_t> timerid;
};

/* Also the arguments of sys_timer_getoverrun(), so a change here changes both calls. */
struct sys_timer_delete_args {
    timer_t timerid;
};
using sys_timer_getoverrun_args = sys_timer_delete_args;

struct sys___timer_settime50_args {
    timer_t timerid;
    std::int32_t flags;
    user_ptr<const itimerspec> value;
    user_ptr<itimerspec> ovalue;
};

struct sys___timer_gettime50_args {
    timer_t timerid;
    user_ptr<itimerspec> value;
};

struct sys_ntp_adjtime_args {
    user_ptr<timex> tp;
};

struct sys___ntp_gettime50_args {
    user_ptr<ntptimeval> ntvp;
};

extern "C" {
/* On an error the resolution is left unwritten. A clock that the caller may not read still has its
   resolution told. */
int clock_getres1(clockid_t, timespec *); /* EINVAL */

int sys___gettimeofday50(lwp *, const sys___gettimeofday50_args *, register_t *);
int sys___settimeofday50(lwp *, const sys___settimeofday50_args *, register_t *);
int sys___adjtime50(lwp *, const sys___adjtime50_args *, register_t *);
int sys___clock_gettime50(lwp *, const sys___clock_gettime50_args *, register_t *);
int sys___clock_settime50(lwp *, const sys___clock_settime50_args *, register_t *);
int sys___clock_getres50(lwp *, const sys___clock_getres50_args *, register_t *);
int sys___nanosleep50(lwp *, const sys___nanosleep50_args *, register_t *);
/* Returns 0 even when the sleep fails: the error is stored through the last argument, so callers
   in the kernel must look there. */
int sys_clock_nanosleep(lwp *, const sys_clock_nanosleep_args *, register_t *);
int sys_clock_getcpuclockid2(lwp *, const sys_clock_getcpuclockid2_args *, register_t *);

int sys_ntp_adjtime(lwp *, const sys_ntp_adjtime_args *, register_t *);
int sys___ntp_gettime50(lwp *, const sys___ntp_gettime50_args *, register_t *);

int sys___setitimer50(lwp *, const sys___setitimer50_args *, register_t *);
int sys___getitimer50(lwp *, const sys___getitimer50_args *, register_t *);
int sys_timer_create(lwp *, const sys_timer_create_args *, register_t *);
int sys_timer_delete(lwp *, const sys_timer_delete_args *, register_t *);
int sys_timer_getoverrun(lwp *, const sys_timer_getoverrun_args *, register_t *);
int sys___timer_settime50(lwp *, const sys___timer_settime50_args *, register_t *);
int sys___timer_gettime50(lwp *, const sys___timer_gettime50_args *, register_t *);
}
