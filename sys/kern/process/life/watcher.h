/*
 * Event queues that watch what becomes of processes. They hang their notes on `p_klist`, and the
 * core tells them only of processes that have some.
 */
#pragma once

struct proc;

struct process_watcher {
    void (*forked)(proc *parent, proc *child);
    void (*exited)(proc *);             /* with p_lock held */
    void (*signalled)(proc *, int sig); /* the same; the signal was sent, whatever becomes of it */
};

extern const process_watcher *proc_watcher; /* set before the first note */
