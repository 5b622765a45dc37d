/* The system calls of threads. */
#pragma once

#include "kern/base/user_ptr.h"

struct lwp;

struct sys_rasctl_args {
    user_ptr<void> addr;
    vsize_t len;
    std::int32_t op;
};

extern "C" int sys_rasctl(lwp *, const sys_rasctl_args *, register_t *);
