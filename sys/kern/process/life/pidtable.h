/*
 * Numbers of processes, threads and process groups. They come from one table: a number's low
 * bits are the index of its slot, so finding what it means is one look.
 *
 * A slot belongs to a process, to a thread, or is free; beside that it may carry the group of
 * the same number, which can outlive both. The first thread of a process has the process's
 * number and takes over its slot. A freed slot waits at the end of a queue, and gives out a
 * higher number next time, so numbers are not used again soon.
 *
 * proc_lock guards the table. Threads are also found without it, inside a read section of
 * `proc_psz`.
 */
#pragma once

#include "abi/types.h"
#include "kern/base/annotations.h"

struct lwp;
struct pgrp;
struct proc;
struct pserialize;

extern "C" {
extern pserialize *proc_psz;

proc *proc_alloc();                  /* takes proc_lock; in SIDL, with its number */
void proc_free_mem(proc *);          /* takes proc_lock */
int proc_alloc_lwpid(proc *, lwp *); /* takes proc_lock; gives the thread its number */

pid_t proc_alloc_pid(proc *) LETS_GO(proc_lock);
void proc_free_pid(pid_t) REQUIRES(proc_lock);
void proc_free_lwpid(proc *, lwpid_t) REQUIRES(proc_lock);

proc *proc_find_raw(pid_t) REQUIRES(proc_lock); /* in whatever state */
proc *proc_find(pid_t) REQUIRES(proc_lock);     /* that lives */
proc *proc_find_lwpid(lwpid_t) REQUIRES(proc_lock);
pgrp *pgrp_find(pid_t id) REQUIRES(proc_lock); /* that has members */

lwp *proc_find_lwp(proc *p, lwpid_t) REQUIRES(p->p_lock);
lwp *proc_find_lwp_unlocked(proc *, lwpid_t); /* in a read section; returns it locked */

void pidtbl_dump();
}

/* At the start, while nobody else runs. */
void pid_table_init();
void pid_table_enter_first(proc *, lwp *, pgrp *); /* number 0 */

pgrp *pid_table_group(pid_t) REQUIRES(proc_lock); /* even without members */
void pid_table_set_group(pid_t, pgrp *) REQUIRES(proc_lock);
void pg_remove(pid_t)
    REQUIRES(proc_lock); /* take the group off its slot, which may become free by it */
