/*
 * Callouts: one-shot events that run a function after so many clock ticks, in the
 * clock soft interrupt.
 *
 * A callout is stopped, pending on its CPU's wheel, or running. Its owner's lock guards
 * all of it. A handler may free the memory that holds its own callout: nothing touches
 * the record once the handler was called.
 */
#pragma once

#include "abi/types.h"

struct callout;
struct callout_cpu;
struct cpu_info;
struct kmutex;

struct callout_link {
    callout *next;
    callout *prev;
};

struct callout {
    callout_link c_list;
    void (*c_func)(void *);
    void *c_arg;
    callout_cpu *c_cpu;
    int c_time; /* due tick */
    unsigned c_flags;
    unsigned c_magic;
};

using callout_t = callout;

inline constexpr unsigned CALLOUT_MPSAFE = 0x0100; /* the handler needs no big kernel lock */
inline constexpr unsigned CALLOUT_FLAGMASK = 0xff00;

extern "C" {
void callout_init(callout *, unsigned flags);
void callout_destroy(callout *);
void callout_setfunc(callout *, void (*)(void *), void *argument);
void callout_reset(callout *, int ticks, void (*)(void *), void *argument);
void callout_schedule(callout *, int ticks);

/* Take it back if it has not started; true when it had fired since it was last scheduled. */
bool callout_stop(callout *);

/* Also wait until a running handler is through, dropping the interlock meanwhile if it has to. */
bool callout_halt(callout *, kmutex *interlock);

bool callout_pending(callout *);
bool callout_expired(callout *);
bool callout_invoking(callout *);
bool callout_active(callout *);
void callout_ack(callout *);

void callout_startup();
void callout_init_cpu(cpu_info *);
void callout_hardclock();
}
