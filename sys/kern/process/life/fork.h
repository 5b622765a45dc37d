/* Creating processes. */
#pragma once

#include "abi/signal.h"
#include "kern/process/proc.h"
#include "machine/thread.h"

/* Flags of fork1(). Without any, the child gets copies of all that its parent has. */
enum : int {
    FORK_PPWAIT = 0x01, /* the parent waits until the child runs another program, or ends */
    FORK_SHAREVM = 0x02,
    FORK_SHARECWD = 0x04,
    FORK_SHAREFILES = 0x08,
    FORK_SHARESIGS = 0x10,
    FORK_NOWAIT = 0x20,     /* process 1 is to collect it */
    FORK_CLEANFILES = 0x40, /* no open files */
    FORK_SYSTEM = 0x80,
    FORK_SPAWN = 0x100, /* its first thread stays in the kernel until it has a program */
};

struct fork_setup {
    int flags = 0;
    int exit_signal = SIGCHLD;
    lwp_entry entry = {}; /* of the first thread. Without a function it goes to user mode at once */
};

extern "C" {
extern int forkfsleep; /* ticks that a fork without success takes at least */

/* `result` may be null. EAGAIN, ENOMEM. */
int fork1(lwp *parent, const fork_setup &, register_t *result);
void child_return(void *);
}

/* Its group has been sent a signal, which is also for those that the process is just forking. */
void signal_unborn_children(const proc *parent, int sig) REQUIRES(proc_lock);
bool has_unborn_child(const proc *parent) REQUIRES(proc_lock);

/* All of its memory is that of its parent, at least until it runs another program. */
bool has_lent_memory(const proc &) REQUIRES(proc_lock);
