/*
 * Interrupts that one CPU sends to others. There is one CPU: nothing is ever sent, and what is
 * meant for all CPUs runs here, at once and at the highest level.
 *
 * A registered handler is triggered by its number. A message brings a function of its own, and
 * its sender can wait until all CPUs have run it.
 */
#pragma once

struct cpu_info;
struct kcpuset;

struct ipi_msg {
    void (*func)(void *);
    void *arg;
    volatile unsigned _pending; /* CPUs that have yet to run it */
};
using ipi_msg_t = ipi_msg;

inline constexpr unsigned IPI_MAXREG = 32; /* number 0 is no handler's */

extern "C" {
void ipi_sysinit();
void ipi_percpu_init();

unsigned ipi_register(void (*)(void *), void *argument); /* 0: the table is full */
void ipi_unregister(unsigned id);                        /* waits until it runs nowhere */

/* With preemption off. A single CPU that is named must be another one. */
void ipi_trigger(unsigned id, cpu_info *);
void ipi_trigger_multi(unsigned id, const kcpuset *);
void ipi_trigger_broadcast(unsigned id, bool skip_self);
void ipi_unicast(ipi_msg *, cpu_info *);
void ipi_multicast(ipi_msg *, const kcpuset *);
void ipi_broadcast(ipi_msg *, bool skip_self);

void ipi_wait(ipi_msg *);
}
