/*
 * The end of a process. exit1() takes it apart, down to the record and one thread; the parent
 * collects them when it waits. Children that are left over go to process 1.
 */
#pragma once

#include "abi/resource.h"
#include "abi/siginfo.h"
#include "kern/base/annotations.h"

struct ksiginfo;
struct lwp;
struct proc;

extern "C" {
/* By its last thread or the one that ends the others. */
[[noreturn]] void exit1(lwp *l, int code, int sig) LETS_GO(l->l_proc->p_lock);

/*
 * Wait for a child; the last two may be null. No child is pid 0, with WNOHANG a success.
 * EINVAL, ECHILD, EINTR, ERESTART.
 */
int do_sys_waitid(int idtype, int id, int *pid, int *status, int options, wrusage *, siginfo_t *);
int do_sys_wait(int *pid, int *status, int options, rusage *);

/* The second gives the child to a debugger. */
void proc_reparent(proc *child, proc *parent) REQUIRES(proc_lock);
void proc_changeparent(proc *child, proc *debugger) REQUIRES(child->p_lock, proc_lock);
}

/* The process's children end with SIGCHLD, whatever their forks asked for. */
void reset_exit_signals(const proc *parent) REQUIRES(proc_lock);

/* Process 1 is to collect it, and its parent never knows of it. */
void proc_disown(proc *child) REQUIRES(proc_lock);

/*
 * The process has ended, and its parent is told. One that does not want to
 * hear of its children leaves them to process 1, and a debugger to the parent that it took them
 * from. Whoever is the parent afterwards may be waiting, and is to be woken.
 */
void tell_who_collects(proc *p) REQUIRES(proc_lock);

/* The thread ends with its process, which should not have to wait for others. */
void hurry_to_end(lwp *l) REQUIRES(l);

/* Send a thread to its end, wherever it is; if it is to hurry, before others run. */
void tell_to_exit(lwp *l, bool hurry = true) REQUIRES(l->l_proc->p_lock);

/*
 * The thread is to be the only one of its process. False: somebody else ends the whole process, and
 * the thread has to go on to its own end, without any lock.
 */
bool exit_other_lwps(lwp *);

/* The parent of a vfork child goes on, and its memory is its own again. */
void wake_vfork_parent(lwp *l) REQUIRES(proc_lock);

/* Stop the current process, which somebody wants to look at. */
void stop_for_a_look(proc *p) LETS_GO(p->p_lock);

/* proc_lock comes before a process's lock. */
void enter_proc_lock(proc *p) LETS_GO(p->p_lock) ACQUIRES(proc_lock);

/* How it ended: the code and the status of a SIGCHLD. */
void describe_exit(const proc *, siginfo_data *);

/* Take a zombie away; releases proc_lock. */
void proc_free(proc *, wrusage *) RELEASES(proc_lock);
