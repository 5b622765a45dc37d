#pragma once

#include "abi/errno.h"
#include "kern/process/proc.h"
#include "kern/sync/mutex.h"
#include "kern/thread/lwp.h"

/*
 * The process that a program names by its number, with its p_lock held for a scope: also where a
 * search finds it but then refuses.
 */
class found_process
{
public:
    found_process() = default;
    ~found_process()
    {
        if (proc_)
            mutex_exit(proc_->p_lock);
    }
    found_process(const found_process &) = delete;
    found_process &operator=(const found_process &) = delete;

    /* 0: the caller's. ESRCH. */
    int find(pid_t);
    /* For who changes it: the kernel's own ones are nobody's business. ESRCH, EPERM. */
    int find_program(pid_t);
    /* -1: the caller's. ESRCH, or why the caller may not see it. */
    int find_visible(pid_t);

    operator proc *() const { return proc_; }
    proc *operator->() const { return proc_; }

    /* The thread of that number, or the first one (0). Null: it does not live. */
    lwp *find_lwp(lwpid_t) const;

    /* Call the function for the thread of that number, or for all (0), until one fails. ESRCH. */
    template <class Function>
    int for_each_lwp(lwpid_t lid, Function function) const
    {
        bool found = false;

        KASSERT(mutex_owned(proc_->p_lock));
        mutex_is_held(*proc_->p_lock); /* as long as this is about a process */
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
    int lock(proc *);

    proc *proc_ = nullptr;
};
