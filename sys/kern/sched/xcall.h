/*
 * Cross calls: run a function on one CPU or on all, and wait until it has run. Ordinary
 * ones run in a thread and may sleep; those of high priority run in a soft interrupt.
 */
#pragma once

#include <cstdint>

struct cpu_info;

using xcfunc_t = void (*)(void *, void *);
using xcall_ticket = std::uint64_t;

inline constexpr unsigned XC_HIGHPRI = 0x1;

extern "C" {
void xc_init_cpu(cpu_info *);
xcall_ticket xc_broadcast(unsigned flags, xcfunc_t, void *, void *);
xcall_ticket xc_unicast(unsigned flags, xcfunc_t, void *, void *, cpu_info *);
void xc_wait(xcall_ticket);
void xc_barrier(unsigned flags);
unsigned xc_encode_ipl(int ipl); /* which soft interrupt a high-priority call runs in */
}
