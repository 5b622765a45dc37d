/*
 * Cross calls: run a function on one CPU or on all, and wait until it has run. Ordinary
 * ones run in a thread and may sleep; those of high priority run in a soft interrupt.
 */
#pragma once

#include <cstdint>

struct cpu_info;

using xcfunc_t = void (*)(void *, void *);
using xcall_ticket = std::uint64_t;

/* Without a level from xc_encode_ipl(): the serial and network one. */
inline constexpr unsigned XC_HIGHPRI = 0x1;

extern "C" {
void xc_init_cpu(cpu_info *);

/*
 * From threads. Calls of one priority never overlap: the next one waits for the last.
 * Before there are threads, the function is called at once.
 */
xcall_ticket xc_broadcast(unsigned flags, xcfunc_t, void *, void *);
xcall_ticket xc_unicast(unsigned flags, xcfunc_t, void *, void *, cpu_info *);
void xc_wait(xcall_ticket);

/* Call nothing, and wait: each CPU has been where such calls run. */
void xc_barrier(unsigned flags);

/*
 * Flags that choose the soft interrupt of a high-priority call: any of that interrupt priority,
 * or the one of that level, which runs when a handler of the level that sleeps is through.
 */
unsigned xc_encode_ipl(int ipl);
unsigned xc_encode_softint(unsigned level);
}
