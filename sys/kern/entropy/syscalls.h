/* The system call that makes unique identifiers. */
#pragma once

#include "abi/uuid.h"
#include "kern/base/user_ptr.h"

struct lwp;

struct sys_uuidgen_args {
    user_ptr<uuid> store;
    std::int32_t count;
};

extern "C" int sys_uuidgen(lwp *, const sys_uuidgen_args *, register_t *);
