/* The system calls of threads. */
#pragma once

#include "abi/signal.h"
#include "abi/ucontext.h"
#include "kern/base/user_ptr.h"

struct lwp;

struct sys_rasctl_args {
    user_ptr<void> addr;
    vsize_t len;
    std::int32_t op;
};

struct sys__lwp_create_args {
    user_ptr<const ucontext_t> ucp;
    std::uint32_t flags;
    user_ptr<lwpid_t> new_lwp;
};
struct sys__lwp_wait_args {
    lwpid_t wait_for;
    user_ptr<lwpid_t> departed;
};
struct sys__lwp_suspend_args {
    lwpid_t target;
};
struct sys__lwp_continue_args {
    lwpid_t target;
};
struct sys__lwp_wakeup_args {
    lwpid_t target;
};
struct sys__lwp_setprivate_args {
    user_ptr<void> ptr;
};
struct sys__lwp_kill_args {
    lwpid_t target;
    std::int32_t signo;
};
struct sys__lwp_detach_args {
    lwpid_t target;
};
struct sys__lwp_unpark_args {
    lwpid_t target;
    user_ptr<const void> hint;
};
struct sys__lwp_unpark_all_args {
    user_ptr<const lwpid_t> targets;
    std::uint32_t ntargets;
    user_ptr<const void> hint;
};
struct sys__lwp_setname_args {
    lwpid_t target;
    user_ptr<const char> name;
};
struct sys__lwp_getname_args {
    lwpid_t target;
    user_ptr<char> name;
    std::uint32_t len;
};
struct sys__lwp_ctl_args {
    std::int32_t features;
    user_ptr<vaddr_t> address;
};
struct sys____lwp_park60_args {
    clockid_t clock_id;
    std::int32_t flags;
    user_ptr<timespec> ts;
    lwpid_t unpark;
    user_ptr<const void> hint;
    user_ptr<const void> unparkhint;
};

extern "C" {
int sys_rasctl(lwp *, const sys_rasctl_args *, register_t *);
int sys__lwp_create(lwp *, const sys__lwp_create_args *, register_t *);
int sys__lwp_exit(lwp *, const void *, register_t *);
int sys__lwp_self(lwp *, const void *, register_t *);
int sys__lwp_wait(lwp *, const sys__lwp_wait_args *, register_t *);
int sys__lwp_suspend(lwp *, const sys__lwp_suspend_args *, register_t *);
int sys__lwp_continue(lwp *, const sys__lwp_continue_args *, register_t *);
int sys__lwp_wakeup(lwp *, const sys__lwp_wakeup_args *, register_t *);
int sys__lwp_getprivate(lwp *, const void *, register_t *);
int sys__lwp_setprivate(lwp *, const sys__lwp_setprivate_args *, register_t *);
int sys__lwp_kill(lwp *, const sys__lwp_kill_args *, register_t *);
int sys__lwp_detach(lwp *, const sys__lwp_detach_args *, register_t *);
int sys__lwp_unpark(lwp *, const sys__lwp_unpark_args *, register_t *);
int sys__lwp_unpark_all(lwp *, const sys__lwp_unpark_all_args *, register_t *);
int sys__lwp_setname(lwp *, const sys__lwp_setname_args *, register_t *);
int sys__lwp_getname(lwp *, const sys__lwp_getname_args *, register_t *);
int sys__lwp_ctl(lwp *, const sys__lwp_ctl_args *, register_t *);
int sys____lwp_park60(lwp *, const sys____lwp_park60_args *, register_t *);

/*
 * A thread of the caller's process that begins with a context, which is a kmem_new() one and the
 * thread's once it runs. It waits for lwp_start(). ENOMEM, EAGAIN.
 */
int do_lwp_create(lwp *, ucontext_t *, unsigned flags, lwp **created, const sigset_t *mask);

/*
 * Sleep until another thread of the process unparks this one; if one has done so already, not at
 * all. The time limit may be null; a relative one becomes what is left of it. EALREADY, ETIMEDOUT,
 * EINTR, EINVAL.
 */
int lwp_park(clockid_t, int flags, timespec *limit);
int lwp_unpark(const lwpid_t *, unsigned count); /* ESRCH: not all were there */
}
