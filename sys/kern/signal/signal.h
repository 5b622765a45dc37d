/* What signals do, and whether one waits for a thread. */
#pragma once

#include "abi/signal.h"
#include "kern/base/annotations.h"
#include "kern/signal/ksiginfo.h"

struct lwp;
struct pgrp;
struct proc;
struct sigacts;

/* Properties of a signal number. */
enum : std::uint32_t {
    SIGP_KILL = 0x001,
    SIGP_CORE = 0x002,
    SIGP_STOP = 0x004,
    SIGP_TTYSTOP = 0x008, /* comes from the terminal; dropped for orphaned groups */
    SIGP_IGNORE = 0x010,
    SIGP_CONT = 0x020,
    SIGP_CANTMASK = 0x040,
    SIGP_NORESET = 0x080, /* a handler is never reset to the default after delivery */
    SIGP_TOLWP = 0x100,   /* for the thread that caused it */
    SIGP_TOALL = 0x200,   /* always for the whole process */
};

extern "C" {
extern const std::uint32_t sigprop[NSIG];

/* `data` may be null; `checkctty`: only who has a terminal. */
void psignal(proc *, int sig) REQUIRES(proc_lock);
void psignal_thread(lwp *, int sig) REQUIRES(proc_lock); /* who has caused it by a call */
void kpsignal(proc *, ksiginfo *, void *data) REQUIRES(proc_lock);
void pgsignal(pgrp *group, int sig, int checkctty) REQUIRES(proc_lock);
void killproc(proc *, const char *why) REQUIRES(proc_lock);

/* The current thread has caused it itself; it is delivered at once, or ends the process. */
void trapsignal(lwp *, ksiginfo *);

/* What a process does with signals: a reference to its parent's, or a copy. */
sigacts *sigactsinit(proc *parent, int share);
void sigactsfree(sigacts *);

/* Take the signals of the set, or without one all, off what is pending; under p_lock. */
void sigclearall(proc *p, const sigset_t *, ksiginfo_queue *) REQUIRES(p->p_lock);
void siginit(proc *);        /* process 0 */
extern sigset_t contsigmask; /* all that continue a process */

/*
 * Stop the current process to tell its debugger something. The others take the locks, and ask
 * whether the debugger wants to know: `wanted` are flags that say so, beside that there is one.
 */
void eventswitch(int code, int event, int entity) RELEASES(proc_lock, curproc()->p_lock);
void eventswitch_if(unsigned wanted, int code, int event, int entity);
void eventswitchchild(proc *, int code, int event);

/* A signal may wait for the thread: let it look. */
void signotify(lwp *l) REQUIRES(l);

/*
 * Signals for the process that a thread was to take, and will not: others may, if they do not block
 * them. The second one is for a process whose last running thread is gone.
 */
void offer_what_is_left(proc *p, const lwp *but) REQUIRES(p->p_lock);
void stop_if_nobody_runs(proc *p) REQUIRES(p->p_lock);

/* The lowest signal that is pending and not blocked, or 0; of one number if that is not 0. */
int sigispending(lwp *, int sig);

/* The next signal that the thread must act on, or 0; may stop the process. */
int issignal(lwp *l) LETS_GO(l->l_proc->p_lock);
void postsig(int sig) REQUIRES(curproc()->p_lock); /* act on it */

/*
 * Stop for the debugger at the start (TRAP_SCE) or end (TRAP_SCX) of a system call; the results
 * are null at the start.
 */
void proc_stoptrace(int trap, int call, const register_t *arguments, const register_t *results,
                    int error);

/* For the current process. */
[[noreturn]] void sigexit(lwp *l, int sig) LETS_GO(l->l_proc->p_lock);
void sendsig_reset(lwp *l, int sig) REQUIRES(l->l_proc->p_lock); /* the handler is about to run */
void sendsig(const ksiginfo *, const sigset_t *mask) LETS_GO(curproc()->p_lock);
void kpsendsig(lwp *l, const ksiginfo *, const sigset_t *mask) REQUIRES(l->l_proc->p_lock);

void kpgsignal(pgrp *group, ksiginfo *ksi, void *data, int checkctty) REQUIRES(proc_lock);
int kpsignal2(proc *p, ksiginfo *) REQUIRES(proc_lock) LETS_GO(p->p_lock);
void proc_unstop(proc *p) REQUIRES(proc_lock, p->p_lock);

/*
 * The same for a process that has stopped for its debugger, with a signal that it is to act on, or
 * 0; `only`: this one of its threads, or null. After a signal that stops it is still stopped.
 */
void proc_continue_traced(proc *p, int sig, lwp *only) REQUIRES(proc_lock) LETS_GO(p->p_lock);

void signal_init();
void execsigs(proc *); /* the process runs a new program */
}

/*
 * Which descriptor of a process a signal is about, known by the private data of the open file; -1:
 * none. Descriptors fill it in.
 */
using descriptor_finder = int(proc *, const void *data);
extern descriptor_finder *const descriptor_of_object;
