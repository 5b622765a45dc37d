/* swapctl(): where memory may be written to. */
#pragma once

#include "abi/types.h"
#include <cstddef>

enum : int {
    SWAPCTL_ON = 1, /* use what a path names, with a priority */
    SWAPCTL_OFF = 2,
    SWAPCTL_NSWAP = 3, /* how many devices there are */
    SWAPCTL_STATS13 = 4,
    SWAPCTL_CTL = 5, /* change the priority */
    SWAPCTL_STATS50 = 6,
    SWAPCTL_DUMPDEV = 7, /* the device of crash dumps: set, get, none */
    SWAPCTL_GETDUMPDEV = 8,
    SWAPCTL_DUMPOFF = 9,
    SWAPCTL_STATS = 10, /* a record for each device */
};

struct swapent {
    dev_t se_dev;
    std::int32_t se_flags;
    std::int32_t se_nblks; /* of 512 bytes, as the next one */
    std::int32_t se_inuse;
    std::int32_t se_priority;
    char se_path[1025];
};

/* `se_flags`. */
enum : int {
    SWD_INUSE = 0x1,
    SWD_ENABLED = 0x2, /* pages may be written to it */
    SWD_BUSY = 0x4,
    SWD_FAKE = 0x8, /* being set up */
};

static_assert(sizeof(swapent) == 1056 && offsetof(swapent, se_path) == 24);
