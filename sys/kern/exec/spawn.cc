/*
 * posix_spawn(): a child that never runs its parent's program. It uses the parent's memory until it
 * has some of its own, and stays in the kernel until then: it does what it is told to do with its
 * attributes, finds the program, does what it is told to do with its descriptors, and executes the
 * program like any other process.
 *
 * The parent sleeps meanwhile. An open can take as long as somebody else likes, so both have
 * nothing in hand before the child really begins with the program. A child that fails says so and
 * goes to process 1: then there was none.
 */
#include "abi/errno.h"
#include "abi/fcntl.h"
#include "abi/siginfo.h"
#include "io/descriptor/filedesc.h"
#include "io/descriptor/syscalls.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/exec/exec.h"
#include "kern/exec/exec_image.h"
#include "kern/exec/syscalls.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/life/exit.h"
#include "kern/process/life/fork.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/process/syscalls.h"
#include "kern/sched/syscalls.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/signal.h"
#include "kern/signal/sigset.h"
#include "kern/signal/syscalls.h"
#include "kern/sync/rwlock.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "machine/atomic.h"
#include "machine/copy.h"
#include "vfs/calls/syscalls.h"
#include "vfs/name/namei.h"
#include <utility>

using file_action = posix_spawn_file_actions_entry;

namespace
{

struct spawn_exec_data {
    exec_request sed_request;
    user_ptr<const file_action> sed_actions;
    unsigned sed_nactions;
    bool sed_has_attributes;
    posix_spawnattr_t sed_attributes;
    kmutex sed_mtx_child;
    kcondvar sed_cv_child_ready;
    bool sed_reported; /* the child has; and what: */
    int sed_error;
    volatile unsigned sed_refcnt;
};

} // namespace

static void spawn_exec_data_release(spawn_exec_data *data)
{
    membar_release();
    if (atomic_dec_uint_nv(&data->sed_refcnt) != 0)
        return;
    membar_acquire();
    cv_destroy(&data->sed_cv_child_ready);
    mutex_destroy(&data->sed_mtx_child);
    kmem_delete(data);
}

static void report_to_parent(spawn_exec_data *data, int error)
{
    mutex_guard guard(data->sed_mtx_child);
    data->sed_error = error;
    data->sed_reported = true;
    cv_signal(&data->sed_cv_child_ready);
}

/* --- The child. --- */

static int reset_signals(lwp *l, const sigset_t &wanted)
{
    constexpr struct sigaction by_default = {};

    for (int sig = 1; sig < NSIG; sig++) {
        if (!sigismember(&wanted, sig) || (sigprop[sig] & SIGP_CANTMASK))
            continue;
        if (int error = sigaction1(l, sig, &by_default, nullptr, 0, 0))
            return error;
    }
    return 0;
}

static int apply_attributes(lwp *l, const posix_spawnattr_t &attributes)
{
    const unsigned flags = attributes.sa_flags;
    const pid_t pid = l->l_proc->p_pid;

    if (flags & POSIX_SPAWN_SETPGROUP)
        if (int error = proc_enterpgrp(l->l_proc, pid,
                                       attributes.sa_pgroup ? attributes.sa_pgroup : pid, false))
            return error;
    if (flags & (POSIX_SPAWN_SETSCHEDULER | POSIX_SPAWN_SETSCHEDPARAM)) {
        const int policy = flags & POSIX_SPAWN_SETSCHEDULER ? attributes.sa_schedpolicy : -1;
        if (int error = do_sched_setparam(pid, 0, policy, &attributes.sa_schedparam))
            return error;
    }
    if (flags & POSIX_SPAWN_RESETIDS) {
        constexpr unsigned effective_from_real = 0x006;
        if (int error = do_setresgid(l, gid_t(-1), kauth_cred_getgid(l->l_cred), gid_t(-1),
                                     effective_from_real))
            return error;
        if (int error = do_setresuid(l, uid_t(-1), kauth_cred_getuid(l->l_cred), uid_t(-1),
                                     effective_from_real))
            return error;
    }
    if (flags & POSIX_SPAWN_SETSIGMASK) {
        mutex_guard guard(*l->l_proc->p_lock);
        sigprocmask1(l, SIG_SETMASK, &attributes.sa_sigmask, nullptr);
    }
    return flags & POSIX_SPAWN_SETSIGDEF ? reset_signals(l, attributes.sa_sigdefault) : 0;
}

static int close_descriptor(int fd)
{
    fd_guard fp(fd);
    return fp ? fp.close() : EBADF;
}

static int move_descriptor(lwp *l, int from, int to)
{
    register_t result;

    if (int error = dodup(l, from, to, 0, &result))
        return error;
    if (from == to)
        fd_set_exclose(l, to, false);
    return 0;
}

static user_ptr<const char> path_of(const file_action &action)
{
    return user_ptr<const char>(action.fae_path);
}

static int open_as(lwp *l, const file_action &action)
{
    const sys_open_args arguments = {path_of(action), action.fae_oflag, int(action.fae_mode)};
    register_t fd;

    close_descriptor(action.fae_fildes); /* if there is any */
    /* Not from the first action again: that may have made a file which must be new. */
    if (int error = try_between_stops([&] { return sys_open(l, &arguments, &fd); }))
        return error;
    if (fd == action.fae_fildes)
        return 0;
    const int flags = action.fae_oflag & O_CLOEXEC;
    register_t result;
    const int error = dodup(l, fd, action.fae_fildes, flags, &result);
    close_descriptor(fd);
    return error;
}

static int apply_file_action(lwp *l, user_ptr<const file_action> from)
{
    file_action action;

    if (int error = copyin(from, &action))
        return error;
    switch (action.fae_action) {
    case FAE_OPEN:
        return open_as(l, action);
    case FAE_DUP2:
        return move_descriptor(l, action.fae_fildes, action.fae_newfildes);
    case FAE_CLOSE:
        return close_descriptor(action.fae_fildes);
    case FAE_CHDIR: {
        const sys_unlink_args arguments = {path_of(action)};
        return sys_chdir(l, &arguments, nullptr);
    }
    case FAE_FCHDIR: {
        const sys_fsync_args arguments = {action.fae_fildes};
        return sys_fchdir(l, &arguments, nullptr);
    }
    default:
        return EINVAL;
    }
}

static int apply_file_actions(lwp *l, const spawn_exec_data *data)
{
    for (unsigned i = 0; i < data->sed_nactions; i++) {
        if (int error = apply_file_action(l, data->sed_actions + i))
            return error;
        if (killed_at_preempt_point())
            return EINTR;
    }
    return 0;
}

/* Nothing can be left behind by a signal: the child looks for them only when it has let go. */
static int run_program(lwp *l, const spawn_exec_data *data, execve_data *program)
{
    /* First of all, as they may say in whose name the program is looked for. */
    int error = data->sed_has_attributes ? apply_attributes(l, data->sed_attributes) : 0;
    if (error == 0)
        error = execve_find(l, data->sed_request, program);
    if (error == 0)
        error = apply_file_actions(l, data);
    if (error == 0) {
        error = execve_loadvm(l, data->sed_request, program);
        if (error == 0)
            return execve_runproc(l, program);
    }
    execve_free_data(program);
    return error;
}

static bool is_killed_by_signal(lwp *l, int error)
{
    if (error != EINTR && error != ERESTART)
        return false;
    mutex_guard guard(*l->l_proc->p_lock);
    return issignal(l) != 0;
}

/* The first thing that the child does. It returns to user mode, into the new program. */
static void spawn_return(void *argument)
{
    auto data = static_cast<spawn_exec_data *>(argument);
    lwp *l = curlwp;
    proc *p = l->l_proc;

    execsigs(p); /* the parent's handlers are not for the child */
    auto program = kmem_new<execve_data>();
    const int error = run_program(l, data, program);
    kmem_delete(program);
    const bool killed = is_killed_by_signal(l, error);
    if (error && !killed) {
        mutex_guard guard(proc_lock);
        proc_disown(p);
    }
    report_to_parent(data, killed ? 0 : error);
    spawn_exec_data_release(data);
    if (killed)
        lwp_userret(l);
    if (error) {
        mutex_enter(p->p_lock);
        exit1(l, 127, 0);
    }

    constexpr unsigned born_traced = PSL_TRACED | PSL_TRACEDCHILD;
    if ((p->p_slflag & born_traced) == born_traced)
        eventswitchchild(p, TRAP_CHLD, PTRACE_POSIX_SPAWN);
    exec_show_process(l, true);
    cpu_spawn_return(l);
}

/* --- The parent. --- */

/* Can the child fetch it? */
static int check_action(user_ptr<const file_action> from)
{
    file_action action;

    if (int error = copyin(from, &action))
        return error;
    const bool has_path = action.fae_action == FAE_OPEN || action.fae_action == FAE_CHDIR;
    return has_path ? path_guard(path_of(action)).error() : 0;
}

/*
 * They may be many, and the child may wait long with the first: it fetches each from the parent's
 * memory when its turn comes. But where one cannot be read, none is to be carried out.
 */
static int check_actions(const proc *p, user_ptr<const posix_spawn_file_actions_t> from,
                         spawn_exec_data *data)
{
    posix_spawn_file_actions_t actions;

    if (int error = copyin(from, &actions))
        return error;
    const std::uint64_t descriptors =
        min(p->p_limit->pl_rlimit[RLIMIT_NOFILE].rlim_cur, std::uint64_t{maxfiles});
    if (actions.len > 2 * descriptors)
        return EINVAL;
    data->sed_actions = user_ptr<const file_action>(actions.fae);
    data->sed_nactions = actions.len;
    for (unsigned i = 0; i < actions.len; i++) {
        if (int error = check_action(data->sed_actions + i))
            return error;
        preempt_point();
    }
    return 0;
}

static int do_posix_spawn(lwp *l, spawn_exec_data *data, pid_t *pid)
{
    register_t child[2];

    data->sed_refcnt = 2;
    if (int error = fork1(l,
                          {.flags = FORK_SPAWN | FORK_SHAREVM,
                           .entry = {.function = spawn_return, .argument = data}},
                          child)) {
        data->sed_refcnt = 1;
        return error;
    }
    {
        mutex_guard guard(data->sed_mtx_child);
        while (!data->sed_reported)
            if (!cv_wait_unless_killed(&data->sed_cv_child_ready, &data->sed_mtx_child))
                return EINTR;
    }
    if (data->sed_error)
        return data->sed_error;
    *pid = child[0];
    /* The parent's debugger learns of the child once it has a program. */
    eventswitch_if(PSL_TRACESPAWN, TRAP_CHLD, PTRACE_POSIX_SPAWN, *pid);
    return 0;
}

static int spawn(lwp *l, const sys_posix_spawn_args *uap, spawn_exec_data *data)
{
    pid_t pid;

    if (uap->file_actions)
        if (int error = check_actions(l->l_proc, uap->file_actions, data))
            return error;
    if (uap->attrp) {
        if (int error = copyin(uap->attrp, &data->sed_attributes))
            return error;
        data->sed_has_attributes = true;
    }
    data->sed_request = {.path = uap->path, .argv = uap->argv, .envp = uap->envp};
    if (int error = do_posix_spawn(l, data, &pid))
        return error;
    return uap->pid ? copyout(pid, uap->pid) : 0;
}

int sys_posix_spawn(lwp *l, const sys_posix_spawn_args *uap, register_t *retval)
{
    auto data = kmem_new<spawn_exec_data>();

    data->sed_refcnt = 1;
    mutex_init(&data->sed_mtx_child, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&data->sed_cv_child_ready, "pspawn");
    const int error = spawn(l, uap, data);
    spawn_exec_data_release(data);
    if (error == ERESTART)
        return error; /* the child was stopped before it had its program: another one begins anew */
    *retval = error;
    return 0;
}
