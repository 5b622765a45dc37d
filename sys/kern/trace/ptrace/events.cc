/* What a traced process stops for, and what its debugger learns and decides about that. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/process/limits/limits.h"
#include "kern/signal/sigexit.h"
#include "kern/signal/sigset.h"
#include "kern/trace/ptrace/ptrace.h"
#include "machine/copy.h"

// Carries out a debugger's requests about events, signals and core dumps of a traced process. The
// debugger's buffer is at r.address and its size in r.data, which is checked before anything is
// copied. The settings live in the target's p_slflag and p_sigctx under its p_lock, while copying
// to and from the debugger is done without that lock, as it may sleep on a page fault.
int ptrace_set_events(ptrace_request &r)
{
    unsigned events;

    if (r.data != sizeof(events))
        return EINVAL;
    if (int error = copyin(user_ptr<unsigned>(r.address), &events))
        return error;
    mutex_guard guard(*r.target->p_lock);
    // Bits outside PTRACE_EVENTS are dropped without an error, so the debugger cannot alter the
    // other flags kept in the same word.
    r.target->p_slflag = (r.target->p_slflag & ~PTRACE_EVENTS) | (events & PTRACE_EVENTS);
    return 0;
}

int ptrace_get_events(ptrace_request &r)
{
    if (r.data != sizeof(unsigned))
        return EINVAL;
    return copyout(r.target->p_slflag & PTRACE_EVENTS, user_ptr<unsigned>(r.address));
}

// Returns a copy made in one go under the lock, so that signal and thread in it belong together.
static sigctx read_context(proc *p)
{
    mutex_guard guard(*p->p_lock);
    return p->p_sigctx;
}

int ptrace_get_state(ptrace_request &r)
{
    const siginfo_data info = read_context(r.target).ps_info;
    ptrace_state state = {};

    if (r.data != sizeof(state))
        return EINVAL;
    // Only these two codes go with the event fields of _reason. After any other stop the debugger
    // gets zeroes.
    if (info._signo == SIGTRAP && (info._code == TRAP_CHLD || info._code == TRAP_LWP))
        state = {info._reason._ptrace_state._pe_report_event,
                 info._reason._ptrace_state._pe_other_pid};
    return copyout(state, user_ptr<ptrace_state>(r.address));
}

int ptrace_get_siginfo(ptrace_request &r)
{
    const sigctx context = read_context(r.target);
    ptrace_siginfo record = {};

    if (r.data != sizeof(record))
        return EINVAL;
    record.psi_siginfo._info = context.ps_info;
    record.psi_lwpid = context.ps_lwp;
    return copyout(record, user_ptr<ptrace_siginfo>(r.address));
}

int ptrace_set_siginfo(ptrace_request &r)
{
    ptrace_siginfo record;

    if (r.data != sizeof(record))
        return EINVAL;
    if (int error = copyin(user_ptr<ptrace_siginfo>(r.address), &record))
        return error;
    // The cast turns negative numbers into huge ones, so one comparison rejects both ends. Zero
    // passes.
    if (unsigned(record.psi_siginfo._info._signo) >= NSIG)
        return EINVAL;
    mutex_guard guard(*r.target->p_lock);
    r.target->p_sigctx.ps_info = record.psi_siginfo._info;
    r.target->p_sigctx.ps_lwp = record.psi_lwpid;
    return 0;
}

int ptrace_set_pass(ptrace_request &r)
{
    sigset_t pass = {};

    // A shorter set is accepted: with 4 bytes given, the rest of the set stays empty.
    if (r.data < 1 || r.data > int(sizeof(pass)))
        return EINVAL;
    if (int error = copyin(user_ptr<void>(r.address), &pass, r.data))
        return error;
    sigdelset(&pass, SIGKILL);
    sigdelset(&pass, SIGSTOP);
    mutex_guard guard(*r.target->p_lock);
    r.target->p_sigctx.ps_sigpass = pass;
    return 0;
}

int ptrace_get_pass(ptrace_request &r)
{
    const sigset_t pass = read_context(r.target).ps_sigpass;

    if (r.data < 1 || r.data > int(sizeof(pass)))
        return EINVAL;
    return copyout(&pass, user_ptr<void>(r.address), r.data);
}

int ptrace_dump_core(ptrace_request &r)
{
    constexpr int size = sizeof(defcorename);
    char *name = nullptr;
    int error = 0;

    if (r.address) {
        // One byte less than the buffer at most, so that the zeroed last byte ends the name.
        if (r.data < 0 || r.data >= size)
            return EINVAL;
        name = kmem_zalloc_array<char>(size);
        error = copyin(user_ptr<void>(r.address), name, r.data);
    }
    // Without a hook nothing is dumped, and the request still returns 0.
    if (!error && coredump_hook)
        error = coredump_hook(r.thread, name);
    if (name)
        kmem_free_array(name, size);
    return error;
}
