/* The system calls of futexes. */
#pragma once

#include "abi/futex.h"
#include "kern/base/user_ptr.h"

struct lwp;

struct sys___futex_args {
    user_ptr<std::uint32_t> uaddr;
    std::int32_t op;
    /* The value that a waiter expects, or how many to wake. */
    std::int32_t val;
    user_ptr<const timespec> timeout;
    user_ptr<std::uint32_t> uaddr2;
    /* How many to move to uaddr2, or to wake there. */
    std::int32_t val2;
    /* By operation: the bits to match, the value expected before a move, or the code that
       word_operation takes apart. */
    std::int32_t val3;
};
struct sys___futex_set_robust_list_args {
    user_ptr<robust_list_head> head;
    std::uint32_t len;
};
struct sys___futex_get_robust_list_args {
    /* 0 is the caller. */
    lwpid_t lwpid;
    user_ptr<vaddr_t> headp;
    user_ptr<std::uint32_t> lenp;
};

extern "C" {
int sys___futex(lwp *, const sys___futex_args *, register_t *);
int sys___futex_set_robust_list(lwp *, const sys___futex_set_robust_list_args *, register_t *);
int sys___futex_get_robust_list(lwp *, const sys___futex_get_robust_list_args *, register_t *);
}
