/* The system call that stops the system. */
#pragma once

#include "kern/base/user_ptr.h"

struct lwp;

struct sys_reboot_args {
    std::int32_t opt;             /* HOWTO_ flags */
    user_ptr<const char> bootstr; /* with HOWTO_STRING */
};

extern "C" int sys_reboot(lwp *, const sys_reboot_args *, register_t *); /* returns only errors */
