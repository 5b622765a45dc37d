/* The system call behind all of sysctl. */
#pragma once

#include "abi/types.h"

struct lwp;

struct sys___sysctl_args {
    vaddr_t name;
    std::uint32_t namelen;
    vaddr_t oldv;
    vaddr_t oldlenp;
    vaddr_t newv;
    std::uint32_t newlen;
};

extern "C" int sys___sysctl(lwp *, const sys___sysctl_args *, register_t *);
