/* The system calls of signals, and the parts of them that other calls use. */
#pragma once

#include "abi/siginfo.h"
#include "abi/ucontext.h"
#include "kern/base/annotations.h"
#include "kern/base/user_ptr.h"

struct ksiginfo;
struct lwp;

struct sys_kill_args {
    pid_t pid;
    std::int32_t signum;
};
struct sys_sigqueueinfo_args {
    pid_t pid;
    user_ptr<const siginfo_data> info;
};
struct sys___sigaltstack14_args {
    user_ptr<const stack_t> nss;
    user_ptr<stack_t> oss;
};
struct sys___sigpending14_args {
    user_ptr<sigset_t> set;
};
struct sys___sigprocmask14_args {
    std::int32_t how;
    user_ptr<const sigset_t> set;
    user_ptr<sigset_t> oset;
};
struct sys___sigsuspend14_args {
    user_ptr<const sigset_t> set;
};
struct sys_getcontext_args {
    user_ptr<ucontext_t> ucp;
};
struct sys_setcontext_args {
    user_ptr<const ucontext_t> ucp;
};
struct sys___sigaction_sigtramp_args {
    std::int32_t signum;
    user_ptr<const struct sigaction> nsa;
    user_ptr<struct sigaction> osa;
    user_ptr<const void> tramp;
    std::int32_t vers;
};
struct sys_____sigtimedwait50_args {
    user_ptr<const sigset_t> set;
    user_ptr<siginfo_data> info;
    user_ptr<timespec> timeout;
};

extern "C" {
int sys_kill(lwp *, const sys_kill_args *, register_t *);
int sys_sigqueueinfo(lwp *, const sys_sigqueueinfo_args *, register_t *);
int sys___sigaltstack14(lwp *, const sys___sigaltstack14_args *, register_t *);
int sys___sigpending14(lwp *, const sys___sigpending14_args *, register_t *);
int sys___sigprocmask14(lwp *, const sys___sigprocmask14_args *, register_t *);
int sys___sigsuspend14(lwp *, const sys___sigsuspend14_args *, register_t *);
int sys_getcontext(lwp *, const sys_getcontext_args *, register_t *);
int sys_setcontext(lwp *, const sys_setcontext_args *, register_t *);
int sys___sigaction_sigtramp(lwp *, const sys___sigaction_sigtramp_args *, register_t *);
int sys_____sigtimedwait50(lwp *, const sys_____sigtimedwait50_args *, register_t *);

/* To a process, a group (below -1), the caller's group (0) or everybody (-1). EPERM, ESRCH. */
int kill1(lwp *, pid_t, ksiginfo *);
/* To a group, of which 0 is the caller's; or to everybody. ESRCH: nobody there may be signalled. */
int killpg1(lwp *, ksiginfo *, pid_t group, bool all);

/* Any of the pointers may be null. EINVAL. */
int sigaction1(lwp *, int sig, const struct sigaction *wanted, struct sigaction *old,
               vaddr_t trampoline, int version);
int sigprocmask1(lwp *l, int how, const sigset_t *, sigset_t *old) REQUIRES(l->l_proc->p_lock);
void sigpending1(lwp *, sigset_t *);
int sigaltstack1(lwp *, const stack_t *, stack_t *old); /* EINVAL, ENOMEM */

/* Wait with another mask: what it lets through is delivered before the old one comes back. */
void sigsuspendsetup(lwp *, const sigset_t *);
void sigsuspendteardown(lwp *);
int sigsuspend1(lwp *, const sigset_t *); /* EINTR */

/* How the arguments are copied, for calls whose records look different. */
using copy_in_t = int(user_ptr<const void>, void *kernel, std::size_t);
using copy_out_t = int(const void *kernel, user_ptr<void>, std::size_t);
int sigtimedwait1(lwp *, const sys_____sigtimedwait50_args *, register_t *, copy_in_t *fetch_set,
                  copy_out_t *store_info, copy_in_t *fetch_timeout, copy_out_t *store_timeout);

void getucontext(lwp *l, ucontext_t *) LETS_GO(l->l_proc->p_lock);
int setucontext(lwp *l, const ucontext_t *) LETS_GO(l->l_proc->p_lock);
}
