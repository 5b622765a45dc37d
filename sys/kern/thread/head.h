/*
 * The beginning of a thread's record, for inline code and for all who need no more of a thread:
 * most of the kernel. The whole record is in kern/thread/lwp.h.
 */
#pragma once

#include "kern/base/annotations.h"
#include "machine/curlwp.h"

struct cpu_info;
struct kauth_cred;
struct kmutex;
struct proc;
struct turnstile;

/* The links by which a process keeps its threads. */
enum class lwp_link {
    sibling,
    sigwaiter,
};

/* `l_pflag`, changed by the thread itself or under the scheduler's locks. */
enum : unsigned {
    LP_OWEUPC = 0x10, /* a profiling tick is to be charged */
    LP_MPSAFE = 0x20,
    LP_INTR = 0x40,        /* soft-interrupt thread */
    LP_SYSCTLWRITE = 0x80, /* has the sysctl tree locked as writer */
    LP_MUSTJOIN = 0x100,   /* kernel thread whose end somebody waits for */
    LP_SYSCTLLOCKED = 0x200,
    LP_TIMEINTR = 0x10000,
    LP_PREEMPTING = 0x20000, /* the current switch is involuntary */
    LP_RUNNING = 0x20000000, /* the thread's registers are live on a CPU */
    LP_BOUND = 0x80000000,
};

/* Valid even after the record is freed. */
struct lwp_lasting {
    cpu_info *l_cpu;
    kmutex *volatile l_mutex;
    turnstile *l_ts; /* lent to the lock it blocks on */
    int l_stat WRITES_GUARDED_BY(this);
};

/* Zeroes when a new thread gets the record. */
struct lwp_common {
    int l_nopreempt;
    volatile unsigned l_dopreempt;
    proc *l_proc;
    kauth_cred *l_cred;
    unsigned l_pflag;
};

struct lwp_head : lwp_lasting, lwp_common {
};

inline lwp_head *head_of(lwp *l)
{
    return reinterpret_cast<lwp_head *>(l);
}

inline const lwp_head *head_of(const lwp *l)
{
    return reinterpret_cast<const lwp_head *>(l);
}

inline proc *proc_of(const lwp *l)
{
    return head_of(l)->l_proc;
}

inline kauth_cred *cred_of(const lwp *l)
{
    return head_of(l)->l_cred;
}

/* The calling process; the kernel itself has one too. */
inline proc *curproc()
{
    return proc_of(curlwp);
}
