/*
 * The life of a thread. lwp_create() makes it, idle; lwp_start() lets it run; it ends in
 * lwp_exit() as a zombie, and lwp_wait() or the next lwp_create() of the process takes its
 * record away. Who wants it to stay a while holds it with lwp_addref().
 */
#pragma once

#include "abi/signal.h"
#include "kern/base/annotations.h"
#include "kern/sched/priorities.h"
#include "machine/thread.h"

inline constexpr unsigned LWP_NAME_SIZE = 16;

struct lwp_setup {
    lwp_entry entry;
    void *uarea; /* the thread's from then on */
    unsigned flags = 0;
    int sched_class = SCHED_NONE;      /* the creator's */
    const sigset_t *sigmask = nullptr; /* null: the creator's; and so with the signal stack */
    const stack_t *sigstk = nullptr;
};

extern "C" {
extern int maxlwp;

void lwpinit();
void lwp0_init(); /* the thread that runs already */

int lwp_create(lwp *creator, proc *, const lwp_setup &, lwp **created); /* EAGAIN: too many */
void lwp_start(lwp *, unsigned flags);
void lwp_startup(lwp *previous, lwp *); /* where it begins */

/* Never returns for the current thread. */
void lwp_exit(lwp *);
void lwp_thread_cleanup(lwp *l) RELEASES(l->l_proc->p_lock);

/* A zombie. `recycle` keeps the record for the caller. */
void lwp_free(proc *p, lwp *, bool recycle) RELEASES(p->p_lock);
void lwp_free_last(lwp *); /* of a process that nobody finds any more */

/* 0 as id: any. ESRCH, EINVAL, EDEADLK, EINTR, ERESTART, EWOULDBLOCK. */
int lwp_wait(lwp *l, lwpid_t, lwpid_t *departed, bool exiting) LETS_GO(l->l_proc->p_lock);

/*
 * A thread has ended, or is gone. Of those who wait for any, one is enough: all of them would take
 * long to find that out.
 */
void lwp_tell_waiters(proc *p, lwpid_t ended) REQUIRES(p->p_lock);

/* EDEADLK, EINTR. */
int lwp_suspend(lwp *current, lwp *l) REQUIRES(l->l_proc->p_lock) RELEASES(l);
void lwp_continue(lwp *l) REQUIRES(l->l_proc->p_lock) RELEASES(l);
void lwp_migrate(lwp *l, cpu_info *) RELEASES(l);
void lwp_unstop(lwp *l) REQUIRES(l->l_proc->p_lock, proc_lock) EXCLUDES(l);

/* Its process goes on. There may be something that the thread was not told of. */
void lwp_end_stop(lwp *l) RELEASES(l) REQUIRES(l->l_proc->p_lock);

lwp *lwp_find(proc *p, lwpid_t) REQUIRES(p->p_lock);
bool lwp_alive(const lwp *);

/* Threads that run the program: not the worker that carries out its asynchronous I/O. */
bool lwp_runs_program(const lwp *l) REQUIRES(l->l_proc->p_lock); /* and lives */
lwp *lwp_find_first(proc *p) REQUIRES(p->p_lock);
int lwp_count(const proc *p) REQUIRES(p->p_lock); /* but for those on their way out */

void lwp_addref(lwp *l) REQUIRES(l->l_proc->p_lock);
void lwp_delref(lwp *);
void lwp_delref2(lwp *l) REQUIRES(l->l_proc->p_lock);
bool lwp_drainrefs(lwp *l) LETS_GO(l->l_proc->p_lock); /* true when it had to wait */

void lwp_update_creds(lwp *);
int lwp_setprivate(lwp *, void *); /* the program's thread pointer. 0 */

/* What waits for the thread's return to user mode. */
void lwp_userret(lwp *);

void lwp_whatis(vaddr_t, void (*print)(const char *, ...));
}
