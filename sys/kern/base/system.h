/*
 * The state of the system as a whole, from the loader's wishes to the last reboot.
 *
 * It is cold until the clocks run: one thread, interrupts closed, and nothing may sleep
 * or take a lock that does not exist yet. From a panic on, `panicstr` is set: assertions
 * are no longer tested, and whoever would sleep goes on instead.
 */
#pragma once

#include <cstdint>

/* The loader's flags and those of reboot(), in one word. */
enum : int {
    HOWTO_ASKNAME = 0x1, /* ask for the root device and the first program */
    HOWTO_SINGLE = 0x2,  /* start the first program with -s */
    HOWTO_NOSYNC = 0x4,
    HOWTO_HALT = 0x8, /* wait for a key instead of rebooting */
    HOWTO_DUMP = 0x100,
    HOWTO_STRING = 0x400,    /* the reboot call has a boot string */
    HOWTO_POWERDOWN = 0x800, /* with HOWTO_HALT */
    HOWTO_USERCONF = 0x1000,
    HOWTO_QUIET = 0x10000, /* of the aprint family; also the three below */
    HOWTO_VERBOSE = 0x20000,
    HOWTO_SILENT = 0x40000,
    HOWTO_DEBUG = 0x80000,
};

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
