/*
 * Answers the system calls that ask for the ids, group, session and login name of a process, and
 * passes setsid and setpgid on to proc_enterpgrp. Results go into retval, while the return value
 * is 0 or an error number. Process groups and sessions are followed with proc_lock held, since
 * they may change or go away without it.
 */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/process/syscalls.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/uio.h"

int sys_getpid(lwp *l, const void *, register_t *retval)
{
    *retval = proc_of(l)->p_pid;
    return 0;
}

int sys_getpid_with_ppid(lwp *l, const void *, register_t *retval)
{
    retval[0] = proc_of(l)->p_pid;
    retval[1] = proc_of(l)->p_ppid;
    return 0;
}

int sys_getppid(lwp *l, const void *, register_t *retval)
{
    *retval = proc_of(l)->p_ppid;
    return 0;
}

int sys_getpgrp(lwp *l, const void *, register_t *retval)
{
    mutex_guard guard(proc_lock);
    *retval = proc_of(l)->p_pgrp->pg_id;
    return 0;
}

int sys_getpgid(lwp *l, const sys_getpgid_args *uap, register_t *retval)
{
    mutex_guard guard(proc_lock);
    // Pid 0 means the caller. The lock taken before the lookup also keeps the process found in
    // place until its group has been read.
    const proc *p = uap->pid == 0 ? proc_of(l) : proc_find(uap->pid);
    if (!p)
        return ESRCH;
    *retval = p->p_pgrp->pg_id;
    return 0;
}

int sys_getsid(lwp *l, const sys_getsid_args *uap, register_t *retval)
{
    mutex_guard guard(proc_lock);
    const proc *p = uap->pid == 0 ? proc_of(l) : proc_find(uap->pid);
    if (!p)
        return ESRCH;
    *retval = p->p_pgrp->pg_session->s_sid;
    return 0;
}

int sys_setsid(lwp *l, const void *, register_t *retval)
{
    proc *p = proc_of(l);

    *retval = p->p_pid;
    // The new group takes the process's own pid as its id; the last argument asks for a new
    // session as well.
    return proc_enterpgrp(p, p->p_pid, p->p_pid, true);
}

int sys_setpgid(lwp *l, const sys_setpgid_args *uap, register_t *)
{
    proc *p = proc_of(l);
    // Zero stands for the caller here and for the chosen process in pgid. For caller 12, the pair
    // 0, 0 means process 12 in group 12, and 34, 0 means process 34 in group 34.
    const pid_t pid = uap->pid ? uap->pid : p->p_pid;

    if (uap->pgid < 0)
        return EINVAL;
    return proc_enterpgrp(p, pid, uap->pgid ? uap->pgid : pid, false);
}

int sys_getuid(lwp *l, const void *, register_t *retval)
{
    *retval = kauth_cred_getuid(cred_of(l));
    return 0;
}

int sys_getuid_with_euid(lwp *l, const void *, register_t *retval)
{
    retval[0] = kauth_cred_getuid(cred_of(l));
    retval[1] = kauth_cred_geteuid(cred_of(l));
    return 0;
}

int sys_geteuid(lwp *l, const void *, register_t *retval)
{
    *retval = kauth_cred_geteuid(cred_of(l));
    return 0;
}

int sys_getgid(lwp *l, const void *, register_t *retval)
{
    *retval = kauth_cred_getgid(cred_of(l));
    return 0;
}

int sys_getgid_with_egid(lwp *l, const void *, register_t *retval)
{
    retval[0] = kauth_cred_getgid(cred_of(l));
    retval[1] = kauth_cred_getegid(cred_of(l));
    return 0;
}

int sys_getegid(lwp *l, const void *, register_t *retval)
{
    *retval = kauth_cred_getegid(cred_of(l));
    return 0;
}

int sys_getgroups(lwp *l, const sys_getgroups_args *uap, register_t *retval)
{
    const unsigned count = kauth_cred_ngroups(cred_of(l));

    *retval = count;
    // Size 0 only asks for the count, and gidset is not touched.
    if (uap->gidsetsize == 0)
        return 0;
    // Compared as signed numbers, so that a negative size fails instead of passing for a huge one.
    if (uap->gidsetsize < int(count))
        return EINVAL;
    return kauth_cred_getgroups(cred_of(l), uap->gidset.pointer(), count, UIO_USERSPACE);
}

int sys_issetugid(lwp *l, const void *, register_t *retval)
{
    *retval = (proc_of(l)->p_flag & PK_SUGID) != 0;
    return 0;
}

int sys___getlogin(lwp *l, const sys___getlogin_args *uap, register_t *)
{
    char name[sizeof(session::s_login)];
    // Never more than the local copy holds; a smaller namelen cuts the name short.
    const std::size_t length = uap->namelen < sizeof(name) ? uap->namelen : sizeof(name);

    // The name is copied aside first, because copyout may fault on user memory and sleep, which
    // must not happen with proc_lock held.
    mutex_enter(&proc_lock);
    memcpy(name, proc_of(l)->p_pgrp->pg_session->s_login, sizeof(name));
    mutex_exit(&proc_lock);
    return copyout(name, uap->namebuf, length);
}
