/* The system calls that have processes watched and accounted for. */
#pragma once

#include "kern/base/user_ptr.h"

struct lwp;

struct sys_ktrace_args {
    user_ptr<const char> path;
    std::int32_t op; /* abi/ktrace.h, as the facilities */
    std::int32_t facilities;
    pid_t pid; /* negative: a group */
};

/* Like sys_ktrace_args, but the trace file is given as a descriptor that is already open instead
   of a path; the other three fields match. */
struct sys_fktrace_args {
    std::int32_t fd;
    std::int32_t op;
    std::int32_t facilities;
    pid_t pid;
};

struct sys_utrace_args {
    user_ptr<const char> label;
    user_ptr<const void> addr;
    std::uint32_t length;
};

struct sys_ptrace_args {
    std::int32_t req; /* abi/ptrace.h */
    pid_t pid;
    user_ptr<void> addr;
    std::int32_t data;
};

struct sys_profil_args {
    user_ptr<std::uint16_t> samples;
    /* The samples are 16 bits wide, so room for 100 of them is a size of 200 here. */
    std::uint32_t size; /* in bytes */
    std::uint32_t offset;
    std::uint32_t scale; /* 0: stop */
};

struct sys_acct_args {
    user_ptr<const char> path; /* null: stop */
};

extern "C" {
/* These share one shape: the thread, a read-only structure of the call's own arguments, and a
   place for its result. */
int sys_profil(lwp *, const sys_profil_args *, register_t *);
int sys_acct(lwp *, const sys_acct_args *, register_t *);
int sys_ktrace(lwp *, const sys_ktrace_args *, register_t *);
int sys_fktrace(lwp *, const sys_fktrace_args *, register_t *);
int sys_utrace(lwp *, const sys_utrace_args *, register_t *);
int sys_ptrace(lwp *, const sys_ptrace_args *, register_t *);
}
