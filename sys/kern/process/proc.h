/*
 * A process, its group and its session.
 *
 * `proc_lock` guards the tree: parents, children, groups, sessions, all lists of
 * processes. `p_lock` guards the process itself and its list of threads; a child that
 * shares signal actions with its parent shares the lock too.
 */
#pragma once

#include "abi/siginfo.h"
#include "kern/process/identity/pgrp.h"
#include "kern/signal/sigpend.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/sync/rwlock.h"
#include "kern/thread/head.h"
#include "kern/time/clock/bintime.h"
#include "lib/container/specificdata.h"
#include "lib/libkern/list.h"
#include "machine/md.h"

struct aioproc;
struct cwdinfo;
struct emul;
struct filedesc;
struct execsw;
struct kauth_cred;
struct ktrace_file;
struct lcproc;
struct lwp;
struct pgrp;
struct plimit;
struct pstats;
struct ptimers;
struct ras;
struct session;
struct sigacts;
struct tty;
struct vmspace;
struct vnode;

enum proc_state : std::uint8_t {
    SIDL = 1, /* being created */
    SACTIVE = 2,
    SDYING = 3, /* exit has started */
    SSTOP = 4,
    SZOMB = 5, /* to be collected by its parent */
    SDEAD = 6, /* nearly a zombie */
};

/* `p_flag` */
enum : unsigned {
    PK_ADVLOCK = 0x1, /* may hold locks on parts of files, or other claims on open ones */
    PK_SYSTEM = 0x2,
    PK_SUGID = 0x100, /* credentials changed by a set-id program */
    PK_KMEM = 0x200,
    PK_EXEC = 0x4000,
    PK_NOCLDWAIT = 0x20000,
    PK_32 = 0x40000,
    PK_CLDSIGIGN = 0x80000,
    PK_SERVES = 0x100000,     /* a mounted volume: its users wait for the process */
    PK_UNREADABLE = 0x200000, /* its user may run the program, but not read it */
    PK_MARKER = 0x80000000,   /* a place in a list, never a process */
};

/* `p_sflag` */
enum : unsigned {
    PS_NOCLDSTOP = 0x8,
    PS_WCORE = 0x1000, /* dumping core */
    PS_WEXIT = 0x2000,
    PS_STOPFORK = 0x800000,
    PS_STOPEXEC = 0x1000000,
    PS_STOPEXIT = 0x2000000,
    PS_COREDUMP = 0x20000000,
    PS_CONTINUED = 0x40000000, /* and the parent was not told yet */
    PS_STOPPING = 0x80000000,
};

/* `p_slflag` */
enum : unsigned {
    PSL_TRACEFORK = 0x1,
    PSL_TRACEVFORK = 0x2,
    PSL_TRACEVFORK_DONE = 0x4,
    PSL_TRACELWP_CREATE = 0x8,
    PSL_TRACELWP_EXIT = 0x10,
    PSL_TRACESPAWN = 0x20,
    PSL_TRACED = 0x800,
    PSL_TRACEDCHILD = 0x1000,
    PSL_CHTRACED = 0x400000,
    PSL_SYSCALL = 0x4000000,
    PSL_SYSCALLEMU = 0x8000000, /* the debugger answers the call the process is in */
};

/* `p_lflag` */
enum : unsigned {
    PL_CONTROLT = 0x2,
    PL_PPWAIT = 0x10, /* the parent waits in vfork */
    PL_ORPHANPG = 0x20000000,
};

enum : unsigned { PST_PROFIL = 0x20 };

inline constexpr int NZERO = 20; /* the neutral `p_nice` */

/* Which signals a process ignores, catches and lets through to itself while it is traced. */
struct sigctx {
    /* What its debugger sees of the signal that it stopped for. */
    siginfo_data ps_info;
    lwpid_t ps_lwp;

    sigset_t ps_sigpass;
    sigset_t ps_sigignore;
    sigset_t ps_sigcatch;
};

/* What each process has of its own: fork sets it up field by field. */
struct proc_own {
    list_link<proc> p_list GUARDED_BY(proc_lock); /* all processes, or all zombies */
    kmutex *p_lock;
    kcondvar p_waitcv; /* waits for its children */
    kcondvar p_lwpcv;  /* waits for, and between, its threads */
    kauth_cred *p_cred WRITES_GUARDED_BY(p_lock);
    filedesc *p_fd;
    cwdinfo *p_cwdi;
    pstats *p_stats;
    plimit *p_limit;
    vmspace *p_vmspace;
    sigacts *p_sigacts;
    aioproc *p_aio WRITES_GUARDED_BY(p_auxlock);
    unsigned p_mqueue_cnt GUARDED_BY(proc_lock); /* files of message queues that it opened */
    specificdata_reference p_specdataref;
    int p_exitsig;
    unsigned p_flag WRITES_GUARDED_BY(p_lock);
    unsigned p_sflag WRITES_GUARDED_BY(p_lock);
    unsigned p_slflag WRITES_GUARDED_BY(p_lock);
    unsigned p_lflag WRITES_GUARDED_BY(proc_lock);
    unsigned p_stflag WRITES_GUARDED_BY(p_stmutex);
    std::uint8_t p_stat WRITES_GUARDED_BY(p_lock);
    bool p_trace_enabled;
    pid_t p_pid;
    list_link<proc> p_pglist GUARDED_BY(proc_lock);
    proc *p_pptr GUARDED_BY(proc_lock);
    pid_t p_ppid WRITES_GUARDED_BY(proc_lock);
    list_link<proc> p_sibling GUARDED_BY(proc_lock);
    list<proc, &proc_own::p_sibling> p_children GUARDED_BY(proc_lock);
    list<lwp, lwp_link::sibling> p_lwps GUARDED_BY(p_lock);
    ras *p_raslist WRITES_GUARDED_BY(p_auxlock);
    std::uint16_t p_xsig WRITES_GUARDED_BY(p_lock);
    std::uint16_t p_acflag WRITES_GUARDED_BY(p_lock);
    proc_md p_md;
    vaddr_t p_stackbase;
    kmutex p_auxlock;
    kmutex p_stmutex;
    krwlock p_reflock GUARDS("what program it runs");
};

/* The `p_lock` of the process that a part like the next ones belongs to, for rules about locks. */
kmutex *lock_around(const void *part);

/* Zeroes in a new process. */
struct proc_fresh {
    int p_nlwps WRITES_GUARDED_BY(lock_around(this));
    int p_nzlwps GUARDED_BY(lock_around(this));
    int p_nrlwps WRITES_GUARDED_BY(lock_around(this)); /* running or sleeping, not stopped */
    int p_nlwpwait GUARDED_BY(lock_around(this));
    int p_ndlwps GUARDED_BY(lock_around(this));
    unsigned p_nstopchild GUARDED_BY(proc_lock);
    unsigned p_waited GUARDED_BY(proc_lock);
    /* A detached one whose record the next thread takes over. */
    lwp *p_zomblwp WRITES_GUARDED_BY(lock_around(this));
    lwp *p_vforklwp WRITES_GUARDED_BY(proc_lock);
    unsigned p_estcpu_inherited;
    unsigned p_forktime;
    std::uint32_t p_pctcpu WRITES_GUARDED_BY(lock_around(this));
    /* Run time, in seconds, at which the next SIGXCPU is due. */
    std::uint64_t p_xcputime WRITES_GUARDED_BY(lock_around(this));
    proc *p_opptr GUARDED_BY(proc_lock);
    ptimers *p_timers;
    bintime p_rtime WRITES_GUARDED_BY(lock_around(this));
    unsigned p_pages GUARDED_BY(proc_lock); /* that it holds, when memory was short last */
    std::uint64_t p_uticks;
    std::uint64_t p_sticks;
    std::uint64_t p_iticks;
    std::uint64_t p_xutime;
    std::uint64_t p_xstime;
    int p_traceflag;
    ktrace_file *p_tracep;
    vnode *p_textvp;
    const emul *p_emul;
    const execsw *p_execsw;
    void *p_klist;
    list<lwp, lwp_link::sigwaiter> p_sigwaiters GUARDED_BY(lock_around(this));
    sigpend p_sigpend WRITES_GUARDED_BY(lock_around(this));
    lcproc *p_lwpctl;
    pid_t p_oppid GUARDED_BY(proc_lock);
    char *p_path;
};

/* Taken over from the parent. */
struct proc_inherited {
    sigctx p_sigctx WRITES_GUARDED_BY(lock_around(this));
    std::uint8_t p_nice WRITES_GUARDED_BY(lock_around(this));
    char p_comm[17];
    pgrp *p_pgrp WRITES_GUARDED_BY(proc_lock);
    vaddr_t p_psstrp;
    unsigned p_pax;
    int p_xexit;
};

struct proc : proc_own, proc_fresh, proc_inherited {
};

#ifdef __clang__
kmutex *lock_around(const void *part) RETURNS_LOCK(static_cast<const proc *>(part)->p_lock);
#endif

/* Has its exit begun? */
inline bool P_ZOMBIE(const proc *p)
{
    return p->p_stat == SDYING || p->p_stat == SZOMB || p->p_stat == SDEAD;
}

struct pgrp {
    list<proc, &proc::p_pglist> pg_members GUARDED_BY(proc_lock);
    session *pg_session;
    pid_t pg_id;
    int pg_jobc; /* members whose parent is in another group of the session */
    list<tty, tty_link::foreground> pg_terminals GUARDED_BY(tty_lock); /* of any session, or none */
};

struct session {
    int s_count GUARDED_BY(proc_lock);
    unsigned s_flags GUARDED_BY(proc_lock);
    proc *s_leader;
    vnode *s_ttyvp;
    tty *s_ttyp;
    char s_login[16];
    pid_t s_sid;
};

extern "C" {
extern proc proc0;
extern proc *initproc;           /* process 1 */
extern volatile unsigned nprocs; /* alive or zombies; changed atomically */
extern int maxproc;

void procinit();
void proc0_init();

void proc_sesshold(session *) REQUIRES(proc_lock);
void proc_sessrele(session *) RELEASES(proc_lock);

int pgid_in_session(proc *, pid_t); /* EPERM, EINVAL; a negative number: that process's group */

/*
 * Changing the current process's credential: leaving installs the new one and frees the old one.
 * `setid`: the process is marked as one that has changed its identity.
 */
void proc_crmod_enter() ACQUIRES(curproc()->p_lock);
void proc_crmod_leave(kauth_cred *wanted, kauth_cred *old, bool setid) RELEASES(curproc()->p_lock);

/* Another process's `p_lock` or `p_reflock` is held. EFAULT: its space comes or goes just now. */
int proc_vmspace_getref(proc *, vmspace **);
int get_expose_address(proc *); /* may the caller see kernel addresses in it? */

/* 1 when the second process, of which the thread is one, is the more interesting to a user. */
int proc_compare(const proc *p1, const lwp *l1, const proc *p2, const lwp *l2)
    REQUIRES(p1->p_lock, p2->p_lock);

/* The thread that tells best what the process is doing. */
lwp *proc_active_lwp(proc *p) REQUIRES(p->p_lock);

/*
 * Call the function for every process of the list, with proc_lock held, until one call returns
 * anything but 0, which is the result. The function may release the lock in between.
 */
int proclist_foreach_call(list<proc, &proc::p_list> *, int (*)(proc *, void *), void *);
}

extern list<proc, &proc::p_list> allproc GUARDED_BY(proc_lock);
extern list<proc, &proc::p_list> zombproc GUARDED_BY(proc_lock);
