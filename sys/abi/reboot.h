/* How the system stops and starts. */
#pragma once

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
