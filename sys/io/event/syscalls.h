/* The calls of event queues. */
#pragma once

#include "abi/event.h"
#include "kern/base/user_ptr.h"

struct lwp;

struct sys_kqueue1_args {
    std::int32_t flags; /* O_CLOEXEC, O_NONBLOCK, O_NOSIGPIPE */
};

struct sys___kevent50_args {
    std::int32_t fd;
    user_ptr<const struct kevent> changelist;
    std::uint32_t nchanges;
    user_ptr<struct kevent> eventlist;
    std::uint32_t nevents;
    /* Null waits without limit; a time of zero only looks at what is there. */
    user_ptr<const timespec> timeout;
};

/* How kevent1() reads and writes the records of its caller, whose layout may be another one. */
struct kevent_ops {
    /* Handed back to the functions for changes and events; the one for the timeout does not get
       it. */
    void *keo_private;
    int (*keo_fetch_timeout)(user_ptr<const void> from, void *to, std::size_t size);
    int (*keo_fetch_changes)(void *keo_private, user_ptr<const struct kevent> list,
                             struct kevent *to, std::size_t index, int count);
    /* `list` stays the start of the caller's list and `index` counts records, so that a function
       can step by its own record size. After 8 events, the next 3 come with `index` 8 and `count`
       3. If it returns an error, event_sink::put() does not count the batch as put. */
    int (*keo_put_events)(void *keo_private, const struct kevent *from,
                          user_ptr<struct kevent> list, std::size_t index, int count);
};

extern "C" {
int kqueue1(lwp *, int flags, register_t *);
int kevent1(register_t *, int fd, user_ptr<const struct kevent> changes, std::size_t nchanges,
            user_ptr<struct kevent> events, std::size_t nevents, user_ptr<const timespec> timeout,
            const kevent_ops *);

/* The functions for today's records. */
int kevent_fetch_changes(void *, user_ptr<const struct kevent> list, struct kevent *to,
                         std::size_t index, int count);
int kevent_put_events(void *, const struct kevent *from, user_ptr<struct kevent> list,
                      std::size_t index, int count);

int sys_kqueue(lwp *, const void *, register_t *);
int sys_kqueue1(lwp *, const sys_kqueue1_args *, register_t *);
int sys___kevent50(lwp *, const sys___kevent50_args *, register_t *);
}
