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

struct callout_cpu;
struct cpu_info;
struct kmutex;

/* Circular, so that a callout can be taken off whatever list it is on. */
struct callout_link {
    callout_link *next;
    callout_link *prev;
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

inline constexpr unsigned CALLOUT_MPSAFE = 0x0100; /* the handler needs no big kernel lock */
inline constexpr unsigned CALLOUT_FLAGMASK = 0xff00;

extern "C" {
void callout_init(callout *, unsigned flags);
void callout_destroy(callout *);
void callout_setfunc(callout *, void (*)(void *), void *argument);

/* In so many ticks, the current one not counted; 0 is the next tick, as 1 is. */
void callout_reset(callout *, int ticks, void (*)(void *), void *argument);
void callout_schedule(callout *, int ticks);

/*
 * For what programs repeat though nobody has taken notice of the last time: later, when there are
 * so many of these that they would take the whole processor.
 */
void callout_schedule_unheeded(callout *, int ticks);

/* Take it back if it has not started; true when it had fired since it was last scheduled. */
bool callout_stop(callout *);

/*
 * Also wait until a running handler is through, dropping the interlock meanwhile if it has
 * to; true when it waited. From the handler itself it returns at once.
 */
bool callout_halt(callout *, kmutex *interlock);

bool callout_pending(callout *);
bool callout_expired(callout *);
bool callout_invoking(callout *); /* called, and callout_ack() has not been */
bool callout_active(callout *);
void callout_ack(callout *);

void callout_startup();
void callout_init_cpu(cpu_info *);
void callout_hardclock();

/* The debugger's command; it ignores what it is given. */
void db_show_callout(std::uint32_t address, bool have_address, std::uint32_t count,
                     const char *modifier);
}
