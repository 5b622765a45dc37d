/* The system call that is the machine's own. */
#pragma once

#include "kern/base/user_ptr.h"

struct lwp;

struct sys_sysarch_args {
    std::int32_t op;
    user_ptr<void> parms;
};

extern "C" int sys_sysarch(lwp *, const sys_sysarch_args *, register_t *);
