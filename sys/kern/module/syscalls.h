/* The system call for modules. */
#pragma once

#include "abi/types.h"

struct lwp;

struct sys_modctl_args {
    std::int32_t cmd;
    vaddr_t arg;
};

extern "C" int sys_modctl(lwp *, const sys_modctl_args *, register_t *);
