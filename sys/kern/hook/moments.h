/*
 * Moments at which rooms above the core have something to do, mostly in the life of processes,
 * threads and CPUs. kern/start/upward.cc has the lists of what is called, in its order; the last
 * one is null. No lock is held.
 */
#pragma once

#include <type_traits>

struct cpu_info;
struct lwp;
struct proc;

using fork_call = void(proc *parent, proc *child, int flags); /* FORK_ flags */
using process_call = void(proc *);
using thread_call = void(lwp *);
using thread_question = bool(const lwp *);
using cpu_call = void(cpu_info *);
using plain_call = void();

extern fork_call *const at_fork[];          /* the child has no thread yet */
extern thread_call *const at_lwp_fork[];    /* another thread of the same process */
extern thread_call *const at_lwp_cleanup[]; /* it leaves its program, whose memory is still there */
extern thread_call *const at_lwp_exit[]; /* its share of what a process's threads have together */
extern process_call *const at_exit[];    /* after the last thread's: what the process has */
extern thread_call *const at_lwp_dtor[]; /* it uses no file any more */
extern process_call *const at_process_free[]; /* by whoever collects the process */
extern cpu_call *const at_cpu_attach[];
extern plain_call *const at_packet_shortage[]; /* at IPL_VM, maybe in an interrupt */

/* The thread is where others cannot come before it leaves: in a file system. */
extern thread_question *const has_what_others_need;

template <class... Arguments>
inline void call_all(void (*const *function)(Arguments...),
                     std::type_identity_t<Arguments>... arguments)
{
    for (; *function; function++)
        (*function)(arguments...);
}
