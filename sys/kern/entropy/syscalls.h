/* The system calls for random bytes and unique identifiers. */
#pragma once

#include "abi/uuid.h"
#include "kern/base/user_ptr.h"

struct lwp;

struct sys_uuidgen_args {
    user_ptr<uuid> store;
    std::int32_t count;
};

extern "C" int sys_uuidgen(lwp *, const sys_uuidgen_args *, register_t *);

struct sys_getrandom_args {
    user_ptr<void> buffer;
    std::uint32_t length;
    std::uint32_t flags;
};

extern "C" int sys_getrandom(lwp *, const sys_getrandom_args *, register_t *);
