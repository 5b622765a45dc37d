#include "kern/process/life/fork.h"
#include "abi/clone.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/cpu/count.h"
#include "kern/hook/hooks.h"
#include "kern/hook/moments.h"
#include "kern/hook/tracer.h"
#include "kern/process/accounting.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/life/emul.h"
#include "kern/process/life/exit.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/life/specific.h"
#include "kern/process/life/watcher.h"
#include "kern/process/limits/limits.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/process/syscalls.h"
#include "kern/sched/preempt.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/pending.h"
#include "kern/signal/signal.h"
#include "kern/signal/sigset.h"
#include "kern/syscall/sysent.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/thread/ras.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/timer/profclock.h"
#include "machine/atomic.h"
#include "machine/thread.h"
#include "uvm/glue.h"

constinit int forkfsleep = 0;

namespace
{

/*
 * A fork that is under way. The child is not in its group yet, but what the group is sent
 * meanwhile is for the child, too.
 */
class unfinished_fork
{
public:
    explicit unfinished_fork(const proc *parent) : parent_(parent)
    {
        mutex_guard guard(proc_lock);
        all.push_front(this);
    }
    ~unfinished_fork()
    {
        if (!parent_)
            return;
        mutex_guard guard(proc_lock);
        all.remove(this);
    }
    unfinished_fork(const unfinished_fork &) = delete;
    unfinished_fork &operator=(const unfinished_fork &) = delete;

    /* Once the child runs. */
    void finish(proc *child) REQUIRES(proc_lock)
    {
        all.remove(this);
        parent_ = nullptr;
        while (const int sig = firstsig(&signals_)) {
            sigdelset(&signals_, sig);
            psignal(child, sig);
        }
    }

    static void signal(const proc *parent, int sig) REQUIRES(proc_lock)
    {
        for (unfinished_fork &fork : all) {
            if (fork.parent_ != parent)
                continue;
            /* Of stopping and going on, the last counts. */
            if (sigismember(&contsigmask, sig))
                sigminusset(&stopsigmask, &fork.signals_);
            if (sigismember(&stopsigmask, sig))
                sigminusset(&contsigmask, &fork.signals_);
            sigaddset(&fork.signals_, sig);
        }
    }

    static bool is_under_way(const proc *parent) REQUIRES(proc_lock)
    {
        for (const unfinished_fork &fork : all)
            if (fork.parent_ == parent)
                return true;
        return false;
    }

private:
    list_link<unfinished_fork> link_;
    const proc *parent_;
    sigset_t signals_ = {};

    static list<unfinished_fork, &unfinished_fork::link_> all GUARDED_BY(proc_lock);
};

constinit list<unfinished_fork, &unfinished_fork::link_> unfinished_fork::all;

} // namespace

void signal_unborn_children(const proc *parent, int sig)
{
    unfinished_fork::signal(parent, sig);
}

bool has_unborn_child(const proc *parent)
{
    return unfinished_fork::is_under_way(parent);
}

/* Count the process that is to be. Nobody gets more than the table or the user's limit holds. */
static int reserve_place(lwp *l, uid_t uid)
{
    proc *p = l->l_proc;

    const unsigned count = atomic_inc_uint_nv(&nprocs);
    if (count >= unsigned(maxproc) ||
        kauth_authorize_process(l->l_cred, KAUTH_PROCESS_FORK, p, KAUTH_ARG(count))) {
        atomic_dec_uint(&nprocs);
        tablefull("proc", "increase kern.maxproc or NPROC");
        if (forkfsleep)
            kpause("forkmx", false, forkfsleep, nullptr);
        return EAGAIN;
    }

    const unsigned owned = chgproccnt(uid, 1);
    rlimit *limit = &p->p_limit->pl_rlimit[RLIMIT_NPROC];
    if (owned > places_for_one(l->l_cred, maxproc) ||
        (owned > limit->rlim_cur &&
         kauth_authorize_process(l->l_cred, KAUTH_PROCESS_RLIMIT, p,
                                 KAUTH_ARG(KAUTH_REQ_PROCESS_RLIMIT_EXCEED), limit,
                                 KAUTH_ARG(RLIMIT_NPROC)))) {
        chgproccnt(uid, -1);
        atomic_dec_uint(&nprocs);
        if (forkfsleep)
            kpause("forkulim", false, forkfsleep, nullptr);
        return EAGAIN;
    }
    return 0;
}

/* The plain part of the record. */
static void inherit_record(proc *child, const proc *parent, int flags) HAS_IT_ALONE
{
    static_cast<proc_fresh &>(*child) = {};
    static_cast<proc_inherited &>(*child) = *parent;
    child->p_sigpend.sp_info_last = &child->p_sigpend.sp_info_first;
    child->p_flag = flags & FORK_SYSTEM ? PK_SYSTEM | PK_NOCLDWAIT : 0;
    child->p_sflag = 0;
    child->p_slflag = 0;
    child->p_lflag = flags & FORK_PPWAIT ? unsigned{PL_PPWAIT} : 0;
    child->p_stflag = parent->p_stflag;
    child->p_xsig = 0;
    child->p_acflag = AFORK;
    child->p_aio = nullptr;
    child->p_mqueue_cnt = 0;
    child->p_children = {};
    child->p_lwps = {};
    child->p_raslist = nullptr;
    child->p_stackbase = parent->p_stackbase;
    child->p_emul = parent->p_emul;
    child->p_execsw = parent->p_execsw;
    child->p_textvp = parent->p_textvp;
    if (parent->p_path)
        child->p_path = kmem_strdupsize(parent->p_path, nullptr, KM_SLEEP);
}

static void create_locks(proc *child, proc *parent, int flags)
{
    mutex_init(&child->p_stmutex, MUTEX_DEFAULT, IPL_HIGH);
    mutex_init(&child->p_auxlock, MUTEX_DEFAULT, IPL_NONE);
    rw_init(&child->p_reflock);
    cv_init(&child->p_waitcv, "wait");
    cv_init(&child->p_lwpcv, "lwpwait");
    if (flags & FORK_SHARESIGS) {
        mutex_obj_hold(parent->p_lock);
        child->p_lock = parent->p_lock;
    } else {
        child->p_lock = mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE);
    }
}

/*
 * What goes with the credentials and the signal actions. Another thread may have changed them since
 * the record was copied, and the child must not pass for one that has always been its user's.
 */
static void inherit_what_changed(proc *child, const proc *parent) HAS_IT_ALONE
{
    child->p_sigctx = parent->p_sigctx;
    child->p_sigctx.ps_sigpass = {}; /* is between the parent and its debugger */
    child->p_flag |=
        parent->p_flag & (PK_SUGID | PK_UNREADABLE | PK_NOCLDWAIT | PK_CLDSIGIGN | PK_32);
    child->p_sflag |= parent->p_sflag & PS_NOCLDSTOP;
}

/* What has records of its own, shared or copied. */
static void inherit_belongings(proc *child, proc *parent, int flags)
{
    proc_initspecific(child);
    kauth_proc_fork(parent, child);
    ras_fork(parent, child);

    call_all(at_fork, parent, child, flags);

    plimit *limits = parent->p_limit;
    if (limits->pl_writeable) {
        child->p_limit = lim_copy(limits);
    } else {
        lim_addref(limits);
        child->p_limit = limits;
    }
    child->p_sigacts = sigactsinit(parent, flags & FORK_SHARESIGS);
    inherit_what_changed(child, parent);
    child->p_stats = pstatscopy(parent->p_stats);

    {
        mutex_guard guard(*parent->p_lock);
        child->p_sflag |= parent->p_sflag & (PS_STOPFORK | PS_STOPEXEC);
        sched_proc_fork(parent, child);
    }
    uvm_proc_fork(parent, child, flags & FORK_SHAREVM);
}

static lwp *create_first_thread(lwp *l, proc *child, void *uarea, const fork_setup &setup)
{
    lwp *first;

    [[maybe_unused]] int error = lwp_create(
        l, child,
        {.entry = {.function = setup.entry.function ? setup.entry.function : child_return,
                   .argument = setup.entry.argument,
                   .stack = setup.entry.stack,
                   .stack_size = setup.entry.stack_size},
         .uarea = uarea,
         .flags = setup.flags & FORK_PPWAIT ? unsigned{LWP_VFORK} : 0},
        &first);
    KASSERT(error == 0); /* there is a place for the first thread, which is not counted */
    first->l_private = l->l_private;
    return first;
}

/* Does the debugger of the parent want to have the child too? */
static bool is_traced(const proc *parent, int flags)
{
    const unsigned wanted = PSL_TRACED | (flags & FORK_SPAWN    ? PSL_TRACESPAWN
                                          : flags & FORK_PPWAIT ? PSL_TRACEVFORK
                                                                : PSL_TRACEFORK);

    return (parent->p_slflag & wanted) == wanted;
}

/* What can be changed for all of a family, group or user. The child is among them from here on. */
static void inherit_what_relatives_share(proc *child, const proc *parent) REQUIRES(proc_lock)
{
    mutex_guard guard(*child->p_lock);
    child->p_nice = parent->p_nice;

    if (parent->p_traceflag & KTR_INHERIT) {
        mutex_guard trace_guard(ktrace_lock);
        child->p_traceflag = parent->p_traceflag;
        child->p_tracep = parent->p_tracep;
        if (child->p_tracep)
            ktracer->hold(child);
    }
}

/*
 * With proc_lock held: from here on the child has relatives, and others can find it. True: the
 * parent's debugger has taken it.
 */
static bool join_family(proc *child, proc *forker, int flags, int exit_signal) REQUIRES(proc_lock)
{
    proc *parent = flags & FORK_NOWAIT ? initproc : forker;

    child->p_pptr = parent;
    child->p_ppid = parent->p_pid;
    child->p_oppid = forker->p_pid;
    child->p_exitsig = exit_signal;
    if ((forker->p_lflag & PL_CONTROLT) && forker->p_pgrp->pg_session->s_ttyvp)
        child->p_lflag |= PL_CONTROLT;
    parent->p_children.push_front(child);

    mutex_spin_enter(&tty_lock);
    child->p_pgrp = forker->p_pgrp;
    list<proc, &proc::p_pglist>::insert_after(forker, child);
    mutex_spin_exit(&tty_lock);
    pg_member_begins(child);
    allproc.push_front(child);
    inherit_what_relatives_share(child, forker);

    if (!is_traced(forker, flags))
        return false;
    mutex_guard guard(*child->p_lock);
    proc_changeparent(child, forker->p_pptr);
    child->p_slflag |= PSL_TRACEDCHILD;
    return true;
}

static void count_fork(int flags)
{
    kpreempt_disable();
    cpu_count_bound(CPU_COUNT_FORKS, 1);
    if (flags & FORK_PPWAIT)
        cpu_count_bound(CPU_COUNT_FORKS_PPWAIT, 1);
    if (flags & FORK_SHAREVM)
        cpu_count_bound(CPU_COUNT_FORKS_SHAREVM, 1);
    kpreempt_enable();
}

static void start_child(proc *child, lwp *first, int flags) REQUIRES(proc_lock)
{
    mutex_guard guard(*child->p_lock);

    if (child->p_stflag & PST_PROFIL) {
        mutex_spin_guard profile_guard(child->p_stmutex);
        startprofclock(child);
    }
    getmicrouptime(&child->p_stats->p_start);

    lwp_lock(first);
    KASSERT(first->l_stat == LSIDL && child->p_nrlwps == 1);
    if ((child->p_sflag & PS_STOPFORK) && !(flags & FORK_SPAWN)) { /* that one needs a program */
        child->p_nrlwps = 0;
        child->p_stat = SSTOP;
        child->p_waited = 0;
        child->p_pptr->p_nstopchild++;
        first->l_stat = LSSTOP;
        lwp_unlock(first);
        cv_broadcast(&child->p_pptr->p_waitcv);
    } else {
        child->p_stat = SACTIVE;
        setrunnable(first); /* unlocks it */
    }
}

/* What the parent's debugger is told of. */
[[gnu::noinline]] static void report_fork(int event, pid_t child) LETS_GO(proc_lock)
{
    mutex_enter(curproc()->p_lock);
    eventswitch(TRAP_CHLD, event, child); /* releases both locks */
    mutex_enter(&proc_lock);
}

bool has_lent_memory(const proc &p)
{
    const proc *parent = p.p_opptr ? p.p_opptr : p.p_pptr; /* not its debugger */

    return parent && parent->p_vmspace == p.p_vmspace;
}

/*
 * The thread ends before the child of its vfork lets it go. The child keeps the memory that they
 * share, but not the thread's control block.
 */
static void leave_vfork_child(lwp *l, proc *child) REQUIRES(proc_lock)
{
    mutex_guard guard(*child->p_lock);

    l->l_vforkwaiting = false;
    child->p_lflag &= ~PL_PPWAIT;
    child->p_vforklwp = nullptr;
    for (lwp &other : child->p_lwps) {
        lwp_lock(&other);
        other.l_lwpctl = nullptr;
        other.l_flag &= ~LW_LWPCTL;
        lwp_unlock(&other);
    }
    offer_what_is_left(child, nullptr); /* which was held back */
}

int fork1(lwp *l, const fork_setup &setup, register_t *result)
{
    const int flags = setup.flags;
    proc *parent = l->l_proc;
    const uid_t uid = kauth_cred_getuid(l->l_cred);
    unfinished_fork unfinished(parent);

    /* Whoever killed the whole group before could not know of the child. */
    if (is_killed(l))
        return EINTR;
    if (int error = reserve_place(l, uid))
        return error;
    void *uarea = flags & FORK_SYSTEM ? uvm_uarea_system_alloc(nullptr) : uvm_uarea_alloc();
    if (!uarea) {
        chgproccnt(uid, -1);
        atomic_dec_uint(&nprocs);
        return ENOMEM;
    }

    /* From here on nothing can fail. */
    proc *child = proc_alloc();
    inherit_record(child, parent, flags);
    create_locks(child, parent, flags);
    inherit_belongings(child, parent, flags);
    if (const uid_t owner = kauth_cred_getuid(child->p_cred); owner != uid) {
        /* Another thread has changed the user, and the child is the new one's. */
        chgproccnt(uid, -1);
        chgproccnt(owner, 1);
    }
    lwp *first = create_first_thread(l, child, uarea, setup);
    if (child->p_emul && child->p_emul->e_proc_fork)
        child->p_emul->e_proc_fork(child, l, flags);
    doforkhooks(parent, child);
    count_fork(flags);

    if (parent->p_klist)
        proc_watcher->forked(parent, child);

    mutex_enter(&proc_lock);
    if (flags & FORK_PPWAIT)
        child->p_vforklwp = l;
    l->l_vforkwaiting = flags & FORK_PPWAIT;
    const bool traced = join_family(child, parent, flags, setup.exit_signal);
    child->p_trace_enabled = trace_is_enabled(child);
    if (child->p_emul && child->p_emul->e_syscall_intern)
        child->p_emul->e_syscall_intern(child);
    if (ktrace_on && ktracer->point(KTR_EMUL))
        child->p_traceflag |= KTR_EMUL_PENDING;

    /* The child may be gone as soon as it runs and the lock is released. */
    const pid_t pid = child->p_pid;
    start_child(child, first, flags);
    unfinished.finish(child);
    if (!(flags & FORK_SHAREVM) && is_killed(l))
        psignal(child, SIGKILL); /* it may have but a part of the memory */
    if (result) {
        result[0] = pid;
        result[1] = 0;
    }
    if (traced && !(flags & FORK_SPAWN)) /* which is told of when there is a program */
        report_fork(flags & FORK_PPWAIT ? PTRACE_VFORK : PTRACE_FORK, pid);

    while (l->l_vforkwaiting)
        if (!cv_wait_unless_killed(&l->l_waitcv, &proc_lock) && l->l_vforkwaiting)
            leave_vfork_child(l, child);
    constexpr unsigned vfork_done = PSL_TRACED | PSL_TRACEVFORK_DONE;
    if ((flags & FORK_PPWAIT) && (parent->p_slflag & vfork_done) == vfork_done)
        report_fork(PTRACE_VFORK_DONE, pid);
    mutex_exit(&proc_lock);
    return 0;
}

void child_return(void *)
{
    constexpr unsigned born_traced = PSL_TRACED | PSL_TRACEDCHILD;
    lwp *l = curlwp;
    proc *p = l->l_proc;

    if ((p->p_slflag & born_traced) == born_traced)
        eventswitchchild(p, TRAP_CHLD, p->p_lflag & PL_PPWAIT ? PTRACE_VFORK : PTRACE_FORK);
    md_child_return(l);
    if (ktrace_on) {
        const register_t result[2] = {};
        ktracer->sysret(SYS_fork, 0, result);
    }
}

int sys_fork(lwp *l, const void *, register_t *retval)
{
    return fork1(l, {}, retval);
}

int sys_vfork(lwp *l, const void *, register_t *retval)
{
    return fork1(l, {.flags = FORK_PPWAIT}, retval);
}

int sys___vfork14(lwp *l, const void *, register_t *retval)
{
    return fork1(l, {.flags = FORK_PPWAIT | FORK_SHAREVM}, retval);
}

int sys___clone(lwp *l, const sys___clone_args *uap, register_t *retval)
{
    static constexpr struct {
        int asked;
        int meant;
    } flags[] = {
        {CLONE_VM, FORK_SHAREVM},        {CLONE_FS, FORK_SHARECWD},  {CLONE_FILES, FORK_SHAREFILES},
        {CLONE_SIGHAND, FORK_SHARESIGS}, {CLONE_VFORK, FORK_PPWAIT},
    };
    const int asked = uap->flags, signal = asked & CLONE_CSIGNAL;
    int meant = 0;

    /* Signal actions are addresses in the memory. */
    if ((asked & CLONE_PTRACE) || ((asked & CLONE_SIGHAND) && !(asked & CLONE_VM)) ||
        signal >= NSIG)
        return EINVAL;
    for (auto &flag : flags)
        if (asked & flag.asked)
            meant |= flag.meant;
    return fork1(l,
                 {.flags = meant, .exit_signal = signal, .entry = {.stack = uap->stack.pointer()}},
                 retval);
}
