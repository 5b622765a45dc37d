/*
 * A thread.
 *
 * It is always protected by the spin mutex that `l_mutex` names, and the name moves with
 * it: its CPU's `spc_lwplock` while it runs or idles, its CPU's `spc_mutex` while it is on
 * the run queue, the lock of its sleep queue or turnstile while it sleeps. Lock order:
 * `proc_lock`, the process's `p_lock`, the thread's lock.
 *
 * What is in `lwp_lasting` stays valid after the record is freed: a reader without a lock may
 * still lock a thread that is gone, and finds it idle.
 */
#pragma once

#include "abi/lwp.h"
#include "abi/resource.h"
#include "abi/signal.h"
#include "kern/cpu/info.h"
#include "kern/sched/priorities.h"
#include "kern/signal/sigpend.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/thread/head.h"
#include "kern/time/clock/bintime.h"
#include "kern/time/timer/callout.h"
#include "lib/container/specificdata.h"
#include "lib/libkern/list.h"
#include "machine/atomic.h"

struct filedesc;
struct kauth_cred;
struct ksiginfo;
struct lcpage;
struct lwpctl;
struct proc;
struct selcluster;
struct selinfo;
struct sleepq;
struct sockbuf;
struct syncobj;
struct sysctl_call;
struct sysent;
struct turnstile;
template <class T>
struct pool_cache_of;

enum class selinfo_link { waiter };

enum lwp_state : int {
    LSIDL = 1, /* being created or freed; the idle thread */
    LSRUN = 2, /* runnable */
    LSSLEEP = 3,
    LSSTOP = 4,
    LSZOMB = 5, /* exited, to be collected */
    LSDEAD = 6,
    LSONPROC = 7, /* on a CPU */
    LSSUSPENDED = 8,
};

/* `l_flag`, under the thread's lock. */
enum : unsigned {
    LW_IDLE = 0x1,
    LW_LWPCTL = 0x2,      /* write the control block on return to user mode */
    LW_STIMO = 0x40,      /* the sleep timed out */
    LW_SINTR = 0x80,      /* the sleep can be interrupted */
    LW_CATCHINTR = 0x100, /* the sleeper wants interruptions reported */
    LW_SYSTEM = 0x200,    /* kernel thread */
    LW_SYSTEM_FPU = 0x400,
    LW_DBGSUSPEND = 0x10000,
    LW_WSUSPEND = 0x20000, /* suspend before returning to user mode */
    LW_BATCH = 0x40000,    /* ran more than it slept */
    LW_WCORE = 0x80000,
    LW_WEXIT = 0x100000,
    LW_PENDSIG = 0x1000000,
    LW_CANCELLED = 0x2000000, /* somebody wants it out of its sleep, or of the next one */
    LW_UNPARKED = 0x4000000,  /* its next park ends at once */
    LW_WREBOOT = 0x8000000,
    LW_CLOCKSET = 0x10000000, /* the limit of its next sleep was computed with another time */

    LW_USERRET = 0x091a0002, /* what sends a thread through lwp_userret() */
};

/* `l_prflag`, under `p_lock`. */
enum : unsigned {
    LPR_WAITS = 0x1,  /* sleeps until another thread has ended: see lwp_tell_waiters() */
    LPR_WORKER = 0x2, /* carries out asynchronous I/O, and never runs the program */
    LPR_CRMOD = 0x100,
    LPR_DETACHED = 0x800000,
    LPR_DRAINING = 0x80000000,
};

/* Flag of lwp_create(), beside those that programs know. */
inline constexpr unsigned LWP_VFORK = 0x80000000;

/*
 * Zeroes when a new thread gets the record. `this` stands for the thread's lock. What has no rule
 * is the thread's own business, or its process's: `l_prflag`, `l_refcnt`, the links of both lists
 * and what is pending of signals go with `p_lock` or `proc_lock`.
 */
struct lwp_fresh {
    /* Scheduler. */
    void *l_addr; /* uarea: kernel stack and saved registers */
    tailq_link<lwp> l_runq WRITES_GUARDED_BY(this);
    std::uint64_t l_rtime WRITES_GUARDED_BY(this); /* total run time: see kern/sched/run_time.h */
    /* What the CPU's counter showed when it was last charged. */
    std::uint32_t l_stime WRITES_GUARDED_BY(this);
    /* `l_rtime` when it woke, or last went to the back of its queue; under `spc_mutex`. */
    std::uint32_t l_turn;
    unsigned l_flag WRITES_GUARDED_BY(this);
    int l_class WRITES_GUARDED_BY(this);
    int l_kpribase WRITES_GUARDED_BY(this);
    int l_priority WRITES_GUARDED_BY(this);
    int l_inheritedprio WRITES_GUARDED_BY(this); /* lent by who waits for our locks; -1: nothing */
    int l_protectprio WRITES_GUARDED_BY(this);   /* priority ceiling; -1: none */
    int l_auxprio WRITES_GUARDED_BY(this);       /* the larger of the two */
    int l_protectdepth WRITES_GUARDED_BY(this);
    unsigned l_estcpu WRITES_GUARDED_BY(this);
    unsigned l_estcpu_inherited; /* what is left of what it began with */
    volatile unsigned l_cpticks WRITES_GUARDED_BY(this);
    std::uint32_t l_pctcpu WRITES_GUARDED_BY(this);
    int l_psid WRITES_GUARDED_BY(this);
    unsigned l_swtime WRITES_GUARDED_BY(this);
    unsigned l_slptime WRITES_GUARDED_BY(this);
    unsigned l_rticks WRITES_GUARDED_BY(this); /* tick when it was switched in */
    unsigned l_rticksum WRITES_GUARDED_BY(this);
    unsigned l_slpticks WRITES_GUARDED_BY(this); /* tick when it fell asleep */
    unsigned l_slpticksum WRITES_GUARDED_BY(this);
    unsigned l_yieldtick; /* when it last gave way in vain, */
    unsigned l_yields;    /* and how often in that tick */
    /* Switch to this one without looking at the run queue. */
    lwp *l_switchto WRITES_GUARDED_BY(this);
    cpu_info *l_target_cpu WRITES_GUARDED_BY(this);
    kcpuset *l_affinity WRITES_GUARDED_BY(this);
    std::uint64_t l_ncsw WRITES_GUARDED_BY(this);
    std::uint64_t l_nivcsw WRITES_GUARDED_BY(this);
    volatile unsigned l_tcgen; /* reads the time: removals of timecounters before it began */
    /* One word, looked at on every return to user mode. */
    bool l_kpriority;     /* slept in the kernel: runs at kernel priority */
    std::uint8_t l_blcnt; /* holds of the big kernel lock */
    std::uint16_t l_psrefs;
    std::uintptr_t l_ld_wanted; /* where it last waited for the big kernel lock */

    /* Sleep. */
    list_link<lwp> l_sleepchain WRITES_GUARDED_BY(this);
    lwp *l_joinedlast; /* see leave_queue(); under the queue's lock */
    sleepq *l_sleepq WRITES_GUARDED_BY(this);
    const void *l_wchan WRITES_GUARDED_BY(this);
    const char *l_wmesg WRITES_GUARDED_BY(this);
    const syncobj *l_syncobj WRITES_GUARDED_BY(this);
    callout l_timeout_ch;
    turnstile *l_pi_lenders WRITES_GUARDED_BY(this); /* turnstiles that lend us priority */

    /* Identity and life. */
    lwpid_t l_lid;
    list_link<lwp> l_list;    /* all threads */
    list_link<lwp> l_sibling; /* of its process */
    char *l_name;
    lwpid_t l_waiter;
    lwpid_t l_waitingfor;
    unsigned l_prflag;
    unsigned l_refcnt;
    kcondvar l_waitcv; /* a vfork parent waits here, a kernel thread to be joined */
    bool l_vforkwaiting;
    lwpctl *l_lwpctl;
    const struct sysent *l_sysent; /* the system call it is in, or null */
    lcpage *l_lcpage;
    specificdata_reference l_specdataref;

    /* Signals. */
    kcondvar l_sigcv;
    stack_t l_sigstk;
    sigset_t l_sigmask;
    sigset_t l_sigoldmask; /* to be put back after a wait with another mask, ... */
    bool l_sigrestore;     /* ... when this is set */
    vaddr_t l_ctxlink;
    sigpend l_sigpend;
    sigpend *l_sigpendset; /* chosen by the last delivery decision */
    sigset_t l_sigwaitset;
    ksiginfo *l_sigwaited;
    list_link<lwp> l_sigwaiter;

    /* What the thread uses. */
    filedesc *l_fd;
    void *l_private; /* the program's thread pointer */
    vaddr_t l_robust_head;
    void *l_fstrans;
    sysctl_call *l_sysctl; /* while it asks for a setting */
    int l_dupfd;
    cpu_info *l_pcu_cpu[2]; /* where each per-CPU unit's state is live */
    unsigned l_pcu_valid;
    rusage l_ru;

    /* Select and poll. */
    selcluster *l_selcluster;
    list<selinfo, selinfo_link::waiter> l_selwait; /* the objects that name the thread */
    std::uint32_t *l_selbits;                      /* where select wants its results; null: poll */
    unsigned l_selni;                              /* bytes of a set there */
    int l_selret;                                  /* events that notifications brought directly */
    int l_selflag;
    std::uintptr_t l_selrec; /* what it looks at: a descriptor, or an entry of poll's */

    /* Where it waited with a time limit when it had to stop, and since when: the call begins anew.
     */
    const sockbuf *l_stoppedwait;
    unsigned l_stoppedsince;

    lwp_md l_md;

    /* Tracing: see kern/trace/ktrace_impl.h. */
    unsigned l_ktrflag;
    timespec l_ktrcsw;
};

struct CAPABILITY("thread") lwp : lwp_head, lwp_fresh {
};

static_assert(offsetof(lwp, l_cpu) == 0 && offsetof(lwp, l_cred) == offsetof(lwp_head, l_cred));

inline list_link<lwp> &link_by(const lwp *l, lwp_link link)
{
    auto thread = const_cast<lwp *>(l);
    return link == lwp_link::sibling ? thread->l_sibling : thread->l_sigwaiter;
}

/* Lock words keep flags in the low bits of a thread's address. */
inline constexpr std::size_t LWP_ALIGNMENT = 128;

extern "C" {
extern lwp lwp0;
extern pool_cache_of<lwp> *lwp_cache;

/* The mutex no longer protects the thread: hold the one that does. */
void lwp_lock_retry(lwp *l, kmutex *held) RELEASES(held) ACQUIRES(l);
bool lwp_trylock(lwp *l) TRY_ACQUIRES(true, l);
void lwp_unlock_to(lwp *l, kmutex *) RELEASES(l);
void lwp_unsleep(lwp *l, bool unlock) RELEASES(l); /* or not; hardly anybody keeps the lock */

/* Have it pass lwp_userret() soon. */
void lwp_need_userret(lwp *l) REQUIRES(l);

std::uint64_t lwp_pctr(); /* changes whenever the current thread is switched away from */
}

/*
 * Take whatever mutex protects the thread at the moment. Rules about locks name the thread itself,
 * since that mutex changes while it is held.
 */
inline void lwp_lock(lwp *l) ACQUIRES(l) UNCHECKED_LOCKS
{
    kmutex *lock = l->l_mutex;

    mutex_spin_enter(lock);
    if (lock != l->l_mutex)
        lwp_lock_retry(l, lock);
}

inline void lwp_unlock(lwp *l) RELEASES(l) UNCHECKED_LOCKS
{
    mutex_spin_exit(l->l_mutex);
}

/* Is it locked, and if a lock is given, with that one? */
inline bool lwp_locked(const lwp *l, const kmutex *lock) ASSERTS_HELD(l, lock)
{
    const kmutex *current = l->l_mutex; /* always a spin mutex */

    return current->mtx_lock != 0 && (!lock || lock == current);
}

/* The old lock, which is returned, is held and still counts until it is released. */
inline kmutex *lwp_setlock(lwp *l, kmutex *lock)
{
    kmutex *old = l->l_mutex;

    KASSERT_TEXT(old->mtx_lock != 0, "mutex_owned(oldmtx)");
    membar_exit();
    l->l_mutex = lock;
    return old;
}

/*
 * The current thread goes to sleep: a mutex that it holds protects it from now on. There is nobody
 * to keep out of the old one, as there is one CPU.
 */
inline void lwp_lock_with(lwp *l, kmutex *held) RELEASES(held) ACQUIRES(l) UNCHECKED_LOCKS
{
    KASSERT(l->l_mutex->mtx_lock == 0 && held->mtx_lock != 0);
    l->l_mutex = held;
}

/*
 * Flags of LW_USERRET are set here and nowhere else once a thread runs: it would not see them on
 * its way out of a system call.
 */
inline void lwp_set_userret(lwp *l, unsigned flags) REQUIRES(l)
{
    l->l_flag |= flags;
    lwp_need_userret(l);
}

/* Who waits for the thread lends it this priority; -1: none. */
inline void lwp_set_loan(lwp *l, int priority) REQUIRES(l)
{
    l->l_inheritedprio = priority;
    l->l_auxprio = l->l_protectprio > priority ? l->l_protectprio : priority;
}

/* The effective priority: with what sleeping in the kernel adds, and what others lent. */
inline int lwp_eprio(const lwp *l)
{
    int priority = l->l_priority;

    if (l->l_kpriority && priority < PRI_KERNEL && (l->l_flag & LW_SYSTEM) == 0)
        priority = (priority >> 1) + l->l_kpribase;
    return priority > l->l_auxprio ? priority : l->l_auxprio;
}

extern list<lwp, &lwp::l_list> alllwp;
