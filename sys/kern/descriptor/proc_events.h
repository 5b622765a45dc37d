/* What becomes of a process, for the event queues that watch it. */
#pragma once

struct proc;

extern "C" {
void knote_proc_fork(proc *parent, proc *child);
void knote_proc_exit(proc *); /* with p_lock held */
}
