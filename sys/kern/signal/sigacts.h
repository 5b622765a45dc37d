/*
 * What a process does with each signal. A child that shares its parent's memory may share this
 * too, and p_lock with it. Changes are made under p_lock and `sa_mutex`, so either is enough to
 * read.
 */
#pragma once

#include "abi/signal.h"
#include "kern/sync/mutex.h"

struct proc;

struct sigact_sigdesc {
    struct sigaction sd_sigact;
    vaddr_t sd_tramp; /* where the handler returns to */
    int sd_vers;      /* the form of what the handler finds on its stack */
};

struct sigacts {
    sigact_sigdesc sa_sigdesc[NSIG] WRITES_GUARDED_BY(sa_mutex);
    /* From this signal on, nobody has changed an action: they need no copying. */
    int sa_changed WRITES_GUARDED_BY(sa_mutex);
    volatile unsigned sa_refcnt;
    kmutex sa_mutex;
};

/* `sd_vers`. */
enum : int {
    SIGTRAMP_SIGCODE = 0,    /* an old context, and a trampoline of the kernel's */
    SIGTRAMP_SIGCONTEXT = 1, /* an old context */
    SIGTRAMP_SIGINFO = 2,
};

/* The two handlers that are none. */
inline bool sig_is_default(const sigact_sigdesc &action)
{
    return action.sd_sigact.sa_handler == nullptr;
}
inline bool sig_is_ignored(const sigact_sigdesc &action)
{
    return reinterpret_cast<vaddr_t>(action.sd_sigact.sa_handler) == 1;
}

extern "C" {
extern sigacts sigacts0;

void sigactsunshare(proc *); /* give it one of its own */
}
