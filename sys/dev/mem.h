/* The device "mem": physical memory, the kernel's own, and the files that are always empty. */
#pragma once

#include "dev/switch/devsw.h"

enum mem_minor : unsigned {
    DEV_MEM = 0,
    DEV_KMEM = 1,
    DEV_NULL = 2,
    DEV_FULL = 11,
    DEV_ZERO = 12,
};

extern const cdevsw mem_cdevsw;

extern "C" void mm_init();
