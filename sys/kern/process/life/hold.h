#pragma once

#include "kern/process/proc.h"

/*
 * Keeps a process from ending and from starting another program, for a scope. Whoever takes hold
 * has the process from a list or a table, under `proc_lock`.
 */
class process_hold
{
public:
    process_hold() = default;
    explicit process_hold(proc *p) { take(p); }
    ~process_hold()
    {
        if (held_)
            rw_exit(&held_->p_reflock);
    }
    process_hold(const process_hold &) = delete;
    process_hold &operator=(const process_hold &) = delete;

    /* False: the process is already at one or the other. */
    bool take(proc *p) UNCHECKED_LOCKS
    {
        KASSERT(!held_);
        if (rw_tryenter(&p->p_reflock, RW_READER))
            held_ = p;
        return held_;
    }

    operator proc *() const { return held_; }
    proc *operator->() const { return held_; }

private:
    proc *held_ = nullptr;
};
