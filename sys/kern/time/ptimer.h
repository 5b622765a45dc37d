/* Timers that run while a process does. */
#pragma once

struct lwp;
struct proc;

enum : int {
    TIMERS_ALL = 0,
    TIMERS_POSIX = 1,
};

extern "C" {
/* From the tick: the thread had the CPU, in its program or in the kernel. */
void ptimer_tick(lwp *, bool user);

void ptimers_free(proc *, int which);

/* Somebody set the clock: tell the timers that wait for a time of day. */
void itimers_realtime_changed();
}
