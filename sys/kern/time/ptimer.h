/* Timers that run while a process does. */
#pragma once

struct lwp;

/* From the tick: the thread had the CPU, in its program or in the kernel. */
extern "C" void ptimer_tick(lwp *, bool user);
