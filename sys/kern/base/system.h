/*
 * The state of the system as a whole, from the loader's wishes to the last reboot.
 *
 * It is cold until the clocks run: one thread, interrupts closed, and nothing may sleep
 * or take a lock that does not exist yet. From a panic on, `panicstr` is set: assertions
 * are no longer tested, and whoever would sleep goes on instead.
 */
#pragma once

#include "abi/reboot.h"
#include <cstdint>

extern "C" {
extern int boothowto;
extern int cold;
extern bool mp_online;        /* the boot CPU's data of virtual memory exist */
extern std::uint64_t physmem; /* in pages */
extern bool start_init_exec;  /* user programs may run; changes under proc_lock, lbolt tells */

extern const char *panicstr; /* the first panic's message; null while all is well */
extern int doing_shutdown;   /* since the first panic */
extern int fatal_trap;       /* since the report of one, which comes before the panic */
extern int shutting_down;    /* since the last reboot began */

/* Stops the system in order. `howto` as for reboot(); the boot string may be null. */
[[noreturn]] void kern_reboot(int howto, char *bootstr);
}
