/*
 * Soft interrupts: work that an interrupt handler leaves for a moment when interrupts are
 * open again. A handler is established once and asked for as often as needed; it runs once
 * for all requests that came before it started.
 *
 * Each level has a thread, which borrows the time of whatever it interrupts. A handler may
 * wait for a mutex: then the interrupted thread goes on at once, and the level's thread
 * finishes its work like any other. Handlers of one level never run beside each other.
 */
#pragma once

struct cpu_info;
struct lwp;

enum : unsigned {
    /* Its level: bio and clock share one interrupt priority, serial and net the one above. */
    SOFTINT_BIO = 0,
    SOFTINT_CLOCK = 1,
    SOFTINT_SERIAL = 2,
    SOFTINT_NET = 3,
    SOFTINT_LVLMASK = 0xff,

    SOFTINT_MPSAFE = 0x100, /* needs no big kernel lock */
    SOFTINT_RCPU = 0x200,   /* may be scheduled on another CPU */
};

inline constexpr unsigned SOFTINT_COUNT = 4;

extern "C" {
void softint_init(cpu_info *);

/* Null when the table is full. */
void *softint_establish(unsigned flags, void (*)(void *), void *argument);
void softint_disestablish(void *cookie); /* waits until the handler is through */

/* With preemption off, as in every interrupt handler. */
void softint_schedule(void *cookie);
void softint_schedule_cpu(void *cookie, cpu_info *);

/* Called by the machine in the level's thread, at IPL_HIGH; handlers run at the given level. */
void softint_dispatch(lwp *interrupted, int ipl);

void softint_block(lwp *); /* a handler is about to sleep */
}
