/*
 * The timers of a process, which send it signals: one for each clock, set with setitimer(), and
 * up to 32 that it made with timer_create().
 *
 * A process has a table of them from the first one on. `itimer_mutex` guards the tables, the
 * timers, and the queue of those whose signal is still to be sent; a soft interrupt does that.
 */
#pragma once

#include "abi/sigevent.h"
#include "kern/time/timer/itimer.h"
#include <array>

struct lwp;
struct proc;

inline constexpr int TIMER_MIN = 4; /* below are those of setitimer(), by the number of the clock */
inline constexpr int TIMER_MAX = 36;

struct ptimer {
    itimer pt_itimer;
    tailq_link<ptimer> pt_chain;
    sigevent pt_ev;
    int pt_poverruns; /* that the last signal stands for, besides one */
    int pt_entry;
    proc *pt_proc;
    bool pt_queued;
};

/* Of a timer that a program has made, among those whose signals wait. */
constexpr std::uint32_t ptimer_bit(timer_t id)
{
    return 1u << (id - TIMER_MIN);
}

struct ptimers {
    itimer_list pts_virtual;
    itimer_list pts_prof;
    std::array<ptimer *, TIMER_MAX> pts_timers;
};

enum : int {
    TIMERS_ALL = 0,
    TIMERS_POSIX = 1,
};

extern "C" {
void ptimer_init();

/* From the tick: the thread had the CPU, in its program or in the kernel. */
void ptimer_tick(lwp *, bool user);

void ptimers_free(proc *, int which);

/*
 * For the current process. EINVAL: there is no such timer, clock, time or signal; EAGAIN: it has
 * all the timers that it can have. Without an event, the clock's own signal is sent.
 */
int timer_create1(clockid_t, const sigevent *, timer_t *);
int dotimer_settime(timer_t, int flags, const itimerspec *, itimerspec *old);
int dotimer_gettime(timer_t, itimerspec *);
int dosetitimer(int which, const itimerval *);
int dogetitimer(int which, itimerval *);
}

/* A timer of the current process that its program can name, or null. */
ptimer *ptimer_find(timer_t) REQUIRES(itimer_mutex);
void ptimer_free(ptimers *, int entry) RELEASES(itimer_mutex);
