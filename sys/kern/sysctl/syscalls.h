/* The system call behind all of sysctl. */
#pragma once

#include "kern/base/user_ptr.h"

struct lwp;

struct sys___sysctl_args {
    user_ptr<const int> name;
    std::uint32_t namelen;
    user_ptr<void> oldv;
    user_ptr<std::uint32_t> oldlenp;
    user_ptr<const void> newv;
    std::uint32_t newlen;
};

extern "C" int sys___sysctl(lwp *, const sys___sysctl_args *, register_t *);
