/* What signals and contexts ask of the machine; the thread is the current one. */
#pragma once

#include "abi/ucontext.h"
#include "kern/base/annotations.h"
#include "kern/base/user_ptr.h"

struct ksiginfo;
struct lwp;

extern "C" {
/*
 * Have the thread go on in the handler of a signal, with a frame on its stack from which
 * setcontext() returns it to where it was. Ends the process when there is no room for the frame.
 */
void sendsig_siginfo(const ksiginfo *, const sigset_t *mask) LETS_GO(curproc()->p_lock);
/* Handlers also leave the signal stack by longjmp(), of which only the stack pointer tells. */
bool on_signal_stack(const lwp *);

/* The registers, with the flags that tell which; not under p_lock. */
void cpu_getmcontext(lwp *, mcontext_t *, unsigned *flags);
int cpu_setmcontext(lwp *, const mcontext_t *, unsigned flags);
/* Only what the context's flags name is read or written. */
int copyin_ucontext(user_ptr<const ucontext_t>, ucontext_t *);
int copyout_ucontext(const ucontext_t *, user_ptr<ucontext_t>);
int cpu_mcontext_validate(lwp *, const mcontext_t *);
}
