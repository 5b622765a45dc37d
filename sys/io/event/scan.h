/* Telling a program the events of a queue. */
#pragma once

#include "io/event/queue.h"
#include "io/event/syscalls.h"

inline constexpr int KQ_NEVENTS = 8; /* records that are copied at a time */

/* Where the events go: how many there is room for, and how many were put. */
struct event_sink {
    const kevent_ops *ops;
    user_ptr<struct kevent> list;
    std::size_t room;
    std::size_t used = 0;

    int put(const struct kevent *events, int count)
    {
        const int error = ops->keo_put_events(ops->keo_private, events, list, used, count);
        if (error == 0) {
            used += count;
            room -= count;
        }
        return error;
    }
};

/*
 * Put what there is, and wait for the first event if there is none. There is room. The limit, which
 * may be null, is for gettimeleft().
 */
int kqueue_scan(kqueue *, event_sink *, timespec *limit, timespec *start);
