/*
 * What a thread does next, where several want something of it at once: signals, stops, debuggers,
 * a core file, an exec, the end of its process. Whoever has to decide about a thread asks
 * next_fate(), on its way to user mode as in its sleep, and acts on the answer alone.
 */
#pragma once

#include "kern/process/proc.h"
#include "kern/signal/pending.h"
#include "kern/signal/sigset.h"
#include "kern/thread/lwp.h"

/* What counts first comes first. */
enum class fate {
    /* LW_WEXIT: its process ends, or runs another program, and waits for the thread to go. */
    leave,
    /* LW_WCORE: another thread writes a core file, with this one in it, and then ends all. */
    hold_still,
    /* SIGKILL is pending. */
    killed,
    /* PS_STOPPING or SSTOP: the process stops, or has stopped. */
    stop,
    /*
     * One is pending that the thread does not block. It may have been told of one that is for the
     * whole process, and that would wait with the thread if that was suspended first.
     */
    take_signal,
    /* LW_WSUSPEND, LW_WREBOOT: until another thread continues it, or for ever. */
    suspended,
    /*
     * Nothing keeps it from user mode. So it is for the thread that ends the process or writes its
     * core file: nothing but SIGKILL concerns the latter, and nothing at all the former.
     */
    go_on,
};

/* The thread will not be back in user mode. */
inline bool is_last(fate next)
{
    return next < fate::stop;
}

/* Changes nothing, and what it says holds as long as the lock is. */
fate next_fate(const lwp *l) REQUIRES(l->l_proc->p_lock);

/* Any signal is pending for it or for its process; mostly there is none. */
inline bool has_signals(const lwp *l)
{
    const std::uint32_t *own = l->l_sigpend.sp_set.bits;
    const std::uint32_t *common = l->l_proc->p_sigpend.sp_set.bits;

    return (own[0] | own[1] | common[0] | common[1]) != 0;
}

/* Its mask, and the stops that are held back from a child whose parent waits in vfork. */
inline sigset_t blocked_now(const lwp *l)
{
    sigset_t blocked = l->l_sigmask;

    if (l->l_proc->p_lflag & PL_PPWAIT)
        sigplusset(&vforksigmask, &blocked);
    return blocked;
}

/* Whether one signal is among them; some processes have thousands of threads to ask. */
inline bool is_blocked_now(const lwp *l, int sig)
{
    return sigismember(&l->l_sigmask, sig) ||
           ((l->l_proc->p_lflag & PL_PPWAIT) && sigismember(&vforksigmask, sig));
}

/* Until the process goes on, or the thread may. */
void stand_still(lwp *l) LETS_GO(l->l_proc->p_lock);
