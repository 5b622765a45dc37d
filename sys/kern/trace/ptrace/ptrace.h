/*
 * The requests of debuggers.
 *
 * A traced process has its debugger as its parent, and remembers the real one in `p_opptr`. While
 * a request is served the process is held: it neither ends nor runs another program. Most requests
 * want it stopped, and the debugger to have waited for that; then its threads do not change.
 */
#pragma once

#include "abi/ptrace.h"
#include "kern/process/proc.h"

struct modinfo;

extern const modinfo ptrace_common_modinfo, ptrace_modinfo;

/* What a debugger can ask to be told of: flags of the process, too, with the same values. */
inline constexpr unsigned PTRACE_EVENTS = PTRACE_FORK | PTRACE_VFORK | PTRACE_VFORK_DONE |
                                          PTRACE_LWP_CREATE | PTRACE_LWP_EXIT | PTRACE_POSIX_SPAWN;
static_assert(PTRACE_EVENTS == (PSL_TRACEFORK | PSL_TRACEVFORK | PSL_TRACEVFORK_DONE |
                                PSL_TRACELWP_CREATE | PSL_TRACELWP_EXIT | PSL_TRACESPAWN));

/* A request on its way. */
struct ptrace_request {
    lwp *l; /* the debugger's */
    proc *target;
    /* Of the target, with a reference: the one that a word of the request can replace. */
    lwp *thread;
    int number;
    vaddr_t address;
    int data;
    register_t *result;
};

using ptrace_handler = int(ptrace_request &);

/* Who is traced, and how it goes on. */
int ptrace_trace_me(ptrace_request &r) REQUIRES(proc_lock, r.target->p_lock);
int ptrace_kill(ptrace_request &r) REQUIRES(proc_lock) LETS_GO(r.target->p_lock);
int ptrace_skip_call(ptrace_request &r) REQUIRES(proc_lock, r.target->p_lock);
int ptrace_attach(ptrace_request &r) REQUIRES(proc_lock) LETS_GO(r.target->p_lock);
int ptrace_stop(ptrace_request &r) REQUIRES(proc_lock) LETS_GO(r.target->p_lock);
int ptrace_continue(ptrace_request &r) REQUIRES(proc_lock) LETS_GO(r.target->p_lock);

ptrace_handler ptrace_read_word, ptrace_write_word, ptrace_io_request, ptrace_dump_core;
ptrace_handler ptrace_lwp_info, ptrace_lwp_status, ptrace_lwp_next_status, ptrace_resume,
    ptrace_suspend, ptrace_registers;
ptrace_handler ptrace_set_events, ptrace_get_events, ptrace_get_state, ptrace_set_siginfo,
    ptrace_get_siginfo, ptrace_set_pass, ptrace_get_pass;

/* Turn to another thread. 0, or the only one: nothing changes. ESRCH, EINVAL. */
int ptrace_update_lwp(ptrace_request &, lwpid_t);
