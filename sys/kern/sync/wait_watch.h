/*
 * Tells the test image who waits for what others have. Whoever waits for long says so there, with
 * who had it, and the test fails: see kern/test/wait_watch.cc. In other images nothing remains.
 *
 *     const wait_watch watch("a lock", rw, rw_owner);
 *
 * stands where the wait begins, and lasts until it is over, however often the thread wakes.
 */
#pragma once

struct lwp;

#ifdef KERNEL_ADDRESS_CHECKS
#include "lib/libkern/list.h"

class wait_watch
{
public:
    using find_owner = lwp *(const void *);

    explicit wait_watch(const char *what, const volatile void *object, find_owner *);
    ~wait_watch();
    wait_watch(const wait_watch &) = delete;

    list_link<wait_watch> ww_link;
    const char *ww_what;
    const void *ww_object;
    find_owner *ww_owner; /* null: nobody knows who has it */
    lwp *ww_waiter;
    unsigned ww_since; /* in ticks */
    bool ww_told;
};

#else

struct wait_watch {
    explicit wait_watch(const char *, const volatile void *, lwp *(*)(const void *)) {}
};

#endif
