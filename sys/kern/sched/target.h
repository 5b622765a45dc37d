/* Which process, and which of its threads, a system call of the scheduler is about. */
#pragma once

#include "abi/errno.h"
#include "kern/base/annotations.h"
#include "kern/base/assert.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/sync/mutex.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"

/* The process, with its p_lock held for a scope. The kernel's own ones are nobody's business. */
class sched_target
{
public:
    sched_target() = default;
    ~sched_target()
    {
        if (proc_)
            mutex_exit(proc_->p_lock);
    }
    sched_target(const sched_target &) = delete;
    sched_target &operator=(const sched_target &) = delete;

    /* 0: the caller's. ESRCH, EPERM. Without an error, the process is locked. */
    int find(pid_t pid) UNCHECKED_LOCKS
    {
        mutex_guard guard(proc_lock);
        proc *p = pid == 0 ? curproc() : proc_find(pid);
        if (!p)
            return ESRCH;
        if (p->p_flag & PK_SYSTEM)
            return EPERM;
        mutex_enter(p->p_lock);
        proc_ = p;
        return 0;
    }

    operator proc *() const { return proc_; }

    /* Call the function for the thread of that number, or for all (0), until one fails. ESRCH. */
    template <class Function>
    int for_each_lwp(lwpid_t lid, Function function) const
    {
        bool found = false;

        KASSERT(mutex_owned(proc_->p_lock));
        for (lwp &l : proc_->p_lwps) {
            if ((lid != 0 && l.l_lid != lid) || l.l_stat == LSZOMB)
                continue;
            found = true;
            if (int error = function(&l))
                return error;
        }
        return found ? 0 : ESRCH;
    }

private:
    proc *proc_ = nullptr;
};
