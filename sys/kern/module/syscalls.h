/* The system call for modules. */
#pragma once

#include "kern/base/user_ptr.h"

struct lwp;

struct sys_modctl_args {
    std::int32_t cmd;
    user_ptr<void> arg;
};

extern "C" int sys_modctl(lwp *, const sys_modctl_args *, register_t *);
