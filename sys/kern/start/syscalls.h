/* The system call that stops the system. */
#pragma once

#include "abi/types.h"

struct lwp;

struct sys_reboot_args {
    std::int32_t opt; /* HOWTO_ flags */
    vaddr_t bootstr;  /* with HOWTO_STRING */
};

extern "C" int sys_reboot(lwp *, const sys_reboot_args *, register_t *); /* returns only errors */
