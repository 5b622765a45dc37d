#include "kern/process/life/found.h"
#include "kern/auth/kauth.h"
#include "kern/process/life/pidtable.h"
#include "kern/thread/life.h"

/* The tool has no name for the lock of a process that is found. */
int found_process::lock(proc *p) UNCHECKED_LOCKS
{
    if (!p)
        return ESRCH;
    mutex_enter(p->p_lock);
    proc_ = p;
    return 0;
}

int found_process::find(pid_t pid)
{
    mutex_guard guard(proc_lock);
    return lock(pid == 0 ? curproc() : proc_find(pid));
}

int found_process::find_program(pid_t pid)
{
    if (int error = find(pid))
        return error;
    return proc_->p_flag & PK_SYSTEM ? EPERM : 0;
}

int found_process::find_visible(pid_t pid)
{
    {
        mutex_guard guard(proc_lock);
        if (int error = lock(pid == -1 ? curproc() : proc_find(pid)))
            return error;
    }
    return kauth_authorize_process(curlwp->l_cred, KAUTH_PROCESS_SEE, proc_,
                                   KAUTH_ARG(KAUTH_REQ_PROCESS_SEE_ENTRY));
}

lwp *found_process::find_lwp(lwpid_t lid) const
{
    KASSERT(mutex_owned(proc_->p_lock));
    mutex_is_held(*proc_->p_lock); /* as long as this is about a process */
    return lid == 0 ? lwp_find_first(proc_) : lwp_find(proc_, lid);
}
