/*
 * Work that serves all who want it before it begins, such as emptying a disk's cache. It is done in
 * rounds: one of those who want it does the next one, and the others wait for him. So nobody waits
 * for more than the round that runs and the next one, however many others want more of them.
 */
#pragma once

#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/sync/wait_watch.h"

struct rounds {
    kmutex ro_lock;
    kcondvar ro_ended;
    std::uint64_t ro_begun GUARDED_BY(ro_lock);  /* so many */
    std::uint64_t ro_over GUARDED_BY(ro_lock);   /* one less while somebody is at work */
    std::uint64_t ro_failed GUARDED_BY(ro_lock); /* the last one that did, */
    int ro_error GUARDED_BY(ro_lock);            /* and how */
};

inline void rounds_init(rounds *r, const char *wmesg)
{
    mutex_init(&r->ro_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&r->ro_ended, wmesg);
}

inline void rounds_destroy(rounds *r)
{
    cv_destroy(&r->ro_ended);
    mutex_destroy(&r->ro_lock);
}

/* Which round will do. */
enum class which_round {
    next,    /* only one that begins from now on */
    current, /* also the one that runs, if any does */
    begun,   /* only the one that runs, if any does */
};

/* Until it is over. The error of that round, or of one since. */
template <class Work>
int take_part(rounds *r, which_round which, Work work)
{
    const wait_watch watch("work that serves all", r, nullptr);
    mutex_guard guard(r->ro_lock);
    const std::uint64_t wanted = which == which_round::next      ? r->ro_begun + 1
                                 : which == which_round::current ? r->ro_over + 1
                                                                 : r->ro_begun;
    while (r->ro_over < wanted) {
        if (r->ro_begun > r->ro_over) {
            cv_wait(&r->ro_ended, &r->ro_lock);
            continue;
        }
        r->ro_begun++;
        mutex_exit(&r->ro_lock);
        const int error = work();
        mutex_enter(&r->ro_lock);
        r->ro_over++;
        if (error) {
            r->ro_failed = r->ro_over;
            r->ro_error = error;
        }
        cv_broadcast(&r->ro_ended);
    }
    return r->ro_failed >= wanted ? r->ro_error : 0;
}
