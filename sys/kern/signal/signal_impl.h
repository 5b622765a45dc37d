/* What the files of this folder share. */
#pragma once

#include "kern/process/proc.h"
#include "kern/signal/pending.h"
#include "kern/signal/sigacts.h"
#include "kern/signal/signal.h"
#include "kern/signal/sigset.h"
#include "lib/libkern/string.h"

struct callout;
template <class T>
struct pool_cache_of;

extern pool_cache_of<ksiginfo> *ksiginfo_cache;
extern callout proc_stop_ch;

/* Nothing is known but the number. */
inline void ksi_without_info(ksiginfo *ksi, int sig)
{
    memset(static_cast<void *>(ksi), 0, sizeof(*ksi));
    ksi->ksi_info._signo = sig;
    ksi->ksi_info._code = SI_NOINFO;
}

/*
 * Whoever takes a signal about a file looks for the file's descriptor. Senders do not: there may be
 * hundreds of processes to tell, with thousands of descriptors each, and nobody else runs
 * meanwhile.
 */
inline void name_descriptor(proc *p, const ksiginfo *ksi, siginfo_data *info)
{
    if (ksi->ksi_file)
        info->_reason._poll._fd = descriptor_of_object(p, ksi->ksi_file);
}

inline const sigact_sigdesc &action_of(const proc *p, int sig)
{
    return p->p_sigacts->sa_sigdesc[sig];
}

/* Is it the child of a vfork whose parent still waits? */
inline bool in_vfork(const proc *p)
{
    return p->p_lflag & PL_PPWAIT;
}

/* Bring what the process remembers of the action up to date. */
void note_action(proc *p, int sig) REQUIRES(p->p_lock);

/* Another process that shares the actions may have changed them. */
inline void follow_shared_action(proc *p, int sig) REQUIRES(p->p_lock)
{
    if (p->p_sigacts->sa_refcnt != 1)
        note_action(p, sig);
}

/*
 * A debugger sees what happens to the process before it does; but not in its parent's memory.
 * Without proc_lock: a debugger that comes or goes just now may be seen or not.
 */
inline bool stops_for_debugger(const proc *p)
{
    return (p->p_slflag & PSL_TRACED) &&
           !(read_unlocked(p->p_pptr) == read_unlocked(p->p_opptr) && in_vfork(p));
}

inline bool is_stopping(const proc *p)
{
    return p->p_stat == SSTOP || (p->p_sflag & PS_STOPPING);
}

/* If there are any for it, have the thread take them before it is back in user mode. */
bool look_for_signals(lwp *l) REQUIRES(l->l_proc->p_lock);

/* The thread was told of what is pending, and does not take it now: another one may. */
void offer_to_other_threads(const lwp *l) REQUIRES(l->l_proc->p_lock);

/* With proc_lock and p_lock held: offer a signal to a thread; true when it will take it soon. */
bool sigpost(lwp *l, bool by_default, std::uint32_t prop, int sig) REQUIRES(l->l_proc->p_lock);

/* Tell the parent of a stop or of going on; `mask`: flags that forbid it. */
void child_psignal(proc *p, unsigned mask) REQUIRES(proc_lock) LETS_GO(p->p_lock);

/*
 * A process that signals itself runs its handler when the call returns. If nothing else is in the
 * way, the signal need not become pending for that. Both with p_lock held.
 */
bool takes_signal_at_once(const lwp *l, int sig) REQUIRES(l->l_proc->p_lock);
void take_signal_in_call(lwp *l, const ksiginfo *) REQUIRES(l->l_proc->p_lock);

/* What the debugger will see of a pending signal. */
void show_debugger(proc *p, sigpend *from, int sig) REQUIRES(p->p_lock);

/* A signal that the current thread has caused was delivered, or shown to the debugger. */
void trace_own_signal(lwp *, const ksiginfo *);

/*
 * Stop the current thread, and with the first one its process before. They return when the process
 * goes on, and are without its lock until then.
 */
void sigswitch(proc *p) LETS_GO(p->p_lock);
void proc_stop_callout(void *);
