/* Threads, from their record to their first instruction. */
#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/auth/kauth.h"
#include "kern/base/system.h"
#include "kern/cpu/cpuset.h"
#include "kern/cpu/pcu.h"
#include "kern/hook/moments.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/life/emul.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/sched/preempt.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/signal/fate.h"
#include "kern/sync/sleepq.h"
#include "kern/sync/turnstile.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/life.h"
#include "kern/thread/specific.h"
#include "lib/libkern/minmax.h"
#include "machine/thread.h"
#include "uvm/glue.h"
#include "uvm/pmap/pmap.h"
#include <utility>

constinit pool_cache_of<lwp> *lwp_cache = nullptr;
constinit int maxlwp = 0;
constinit list<lwp, &lwp::l_list> alllwp;

static constexpr int LWP_ID_LIMIT = 65535;
static constexpr int MAXLWP_LEAST = 4096;

static int lwp_ctor(void *, void *object, unsigned flags) HAS_IT_ALONE
{
    auto l = static_cast<lwp *>(object);

    l->l_stat = LSIDL;
    l->l_cpu = curcpu();
    l->l_mutex = l->l_cpu->ci_schedstate.spc_lwplock;
    l->l_ts = pool_get(&turnstile_pool, flags);
    if (!l->l_ts)
        return ENOMEM;
    turnstile_ctor(l->l_ts);
    return 0;
}

static void lwp_dtor(void *, void *object)
{
    auto l = static_cast<lwp *>(object);

    if (l->l_ts && l->l_ts != &turnstile0)
        pool_put(&turnstile_pool, l->l_ts);
}

static int default_maxlwp()
{
    const std::uint64_t megabytes = physmem * PAGE_SIZE >> 20;
    const int limit = megabytes < LWP_ID_LIMIT ? int(megabytes) : LWP_ID_LIMIT;

    return limit > MAXLWP_LEAST ? limit : MAXLWP_LEAST;
}

static int sysctl_kern_maxlwp(const sysctl_request *r, const sysctlnode *node)
{
    return sysctl_lookup_between(r, node, 0, min(default_maxlwp(), LWP_ID_LIMIT - 1));
}

void lwpinit()
{
    lwpinit_specificdata();
    lwp_cache = pool_cache_init<lwp>({.name = "lwppl",
                                      .align = LWP_ALIGNMENT,
                                      .flags = PR_PSERIALIZE,
                                      .ctor = lwp_ctor,
                                      .dtor = lwp_dtor});
    maxlwp = default_maxlwp();

    const sysctl_item items[] = {
        sysctl_setting(CTL_CREATE, "maxlwp", &maxlwp, sysctl_kern_maxlwp),
    };
    sysctl_create_items(CTL_KERN, items);
}

/* What every thread has to wait with. */
static void init_waiting(lwp *l)
{
    callout_init(&l->l_timeout_ch, CALLOUT_MPSAFE);
    callout_setfunc(&l->l_timeout_ch, sleepq_timeout, l);
    cv_init(&l->l_sigcv, "sigwait");
    cv_init(&l->l_waitcv, "vfork");
}

void lwp0_init()
{
    KASSERT(lwp0.l_addr != NULL);
    alllwp.push_front(&lwp0);
    init_waiting(&lwp0);
    lwp_update_creds(&lwp0);
}

void lwp_update_creds(lwp *l)
{
    cred_guard old(l->l_cred);
    mutex_guard guard(*l->l_proc->p_lock);

    kauth_cred_hold(l->l_proc->p_cred);
    l->l_cred = l->l_proc->p_cred;
    l->l_prflag &= ~LPR_CRMOD;
}

/* Threads beside a process's first one are counted for its user. */
static bool lwps_are_counted(const proc *p) REQUIRES(p->p_lock)
{
    return p != &proc0 && p->p_nlwps != 0;
}

static constexpr uid_t NOT_COUNTED = ~0u;

static int count_new_lwp(lwp *creator, proc *p, uid_t uid)
{
    const int count = chglwpcnt(uid, 1);
    rlimit *limit = &p->p_limit->pl_rlimit[RLIMIT_NTHR];

    if (std::uint64_t(count) <= min(limit->rlim_cur, std::uint64_t(maxlwp)) ||
        kauth_authorize_process(creator->l_cred, KAUTH_PROCESS_RLIMIT, p,
                                KAUTH_ARG(KAUTH_REQ_PROCESS_RLIMIT_EXCEED), limit,
                                KAUTH_ARG(RLIMIT_NTHR)) == 0)
        return 0;
    chglwpcnt(uid, -1);
    return EAGAIN;
}

/* That of a thread that is gone and that nobody will ask for, or null. */
static lwp *take_spare_record(proc *p) LETS_GO(p->p_lock)
{
    lwp *l = std::exchange(p->p_zomblwp, nullptr);

    if (!l)
        return nullptr;
    lwp_free(p, l, true);
    KASSERT(l->l_inheritedprio == -1);
    KASSERT(!l->l_pi_lenders);
    KASSERT(l->l_ts != NULL);
    mutex_enter(p->p_lock);
    return l;
}

/* A record for the thread. The one that is gone counts no more when this one is counted. */
static int get_record(lwp *creator, proc *p, lwp **record, uid_t *counted_for)
{
    int error = 0;

    mutex_enter(p->p_lock);
    lwp *l = take_spare_record(p);
    *counted_for = NOT_COUNTED;
    if (lwps_are_counted(p)) {
        *counted_for = kauth_cred_getuid(p->p_cred);
        error = count_new_lwp(creator, p, *counted_for);
    }
    mutex_exit(p->p_lock);
    if (error) {
        if (l)
            pool_cache_put(lwp_cache, l);
        return error;
    }
    if (!l)
        l = pool_cache_get(lwp_cache, PR_WAITOK);
    static_cast<lwp_common &>(*l) = {};
    static_cast<lwp_fresh &>(*l) = {};
    *record = l;
    return 0;
}

/* What a new thread takes over from the thread that creates it. */
static void lwp_inherit(lwp *l, lwp *creator, const lwp_setup &setup) HAS_IT_ALONE
{
    proc *p = l->l_proc;

    l->l_kpriority = (setup.flags & LWP_VFORK) != 0;
    l->l_kpribase = PRI_KERNEL;
    l->l_inheritedprio = -1;
    l->l_protectprio = -1;
    l->l_auxprio = -1;
    l->l_pflag = LP_MPSAFE;
    /* Only its own: who has borrowed one cannot take it back from others when its owner ends. */
    if ((setup.flags & LWP_VFORK) && creator->l_lcpage) {
        l->l_lwpctl = creator->l_lwpctl;
        l->l_flag |= LW_LWPCTL;
    }

    KASSERT((p->p_nlwps != 0) == (creator->l_proc == p));
    l->l_fd = p->p_fd;
    if (p->p_nlwps != 0)
        call_all(at_lwp_fork, l);
    if (p->p_flag & PK_SYSTEM)
        l->l_flag |= LW_SYSTEM;

    lwp_initspecific(l);
    sched_lwp_fork(creator, l);
    init_waiting(l);
    l->l_syncobj = &sched_syncobj;
}

/* Another thread may have changed the process's user since: it has not taken this one along. */
static void recount_new_lwp(const proc *p, uid_t counted_for)
{
    const uid_t uid = kauth_cred_getuid(p->p_cred);

    if (counted_for == NOT_COUNTED || counted_for == uid)
        return;
    chglwpcnt(counted_for, -1);
    chglwpcnt(uid, 1);
}

/* What may change while the thread is created, and what other threads of the process change. */
static void lwp_inherit_state(lwp *l, lwp *creator, const lwp_setup &setup) HAS_IT_ALONE
{
    const unsigned inherited =
        creator->l_proc == l->l_proc ? LW_WEXIT | LW_WREBOOT | LW_WCORE : unsigned{LW_WREBOOT};

    l->l_flag |= creator->l_flag & inherited;
    l->l_sigstk = setup.sigstk ? *setup.sigstk : creator->l_sigstk;
    l->l_sigmask = setup.sigmask ? *setup.sigmask : creator->l_sigmask;
    l->l_sigpend.sp_info_last = &l->l_sigpend.sp_info_first;
    if (has_signals(l))
        l->l_flag |= LW_PENDSIG; /* the others may block what is pending */
    kauth_cred_hold(l->l_proc->p_cred);
    l->l_cred = l->l_proc->p_cred;

    lwp_lock(creator);
    l->l_class = setup.sched_class == SCHED_NONE ? creator->l_class : setup.sched_class;
    l->l_priority = creator->l_priority;
    if (creator->l_affinity) {
        kcpuset_use(creator->l_affinity);
        l->l_affinity = creator->l_affinity;
    }
    l->l_psid = creator->l_psid;
    lwp_unlock(creator);
}

/* From here on others can find it. Whoever ends a processor set finds all its threads. */
static void join_process(lwp *l, lwp *creator, const lwp_setup &setup, uid_t counted_for)
{
    proc *p = l->l_proc;
    mutex_guard guard(proc_lock);
    {
        mutex_guard process_guard(*p->p_lock);
        recount_new_lwp(p, counted_for);
        if (setup.flags & LWP_DETACHED) {
            l->l_prflag = LPR_DETACHED;
            p->p_ndlwps++;
        }
        lwp_inherit_state(l, creator, setup);
        p->p_lwps.push_front(l);
        p->p_nlwps++;
        p->p_nrlwps++;
    }
    alllwp.push_front(l);
}

int lwp_create(lwp *creator, proc *p, const lwp_setup &setup, lwp **created)
{
    lwp *l;
    uid_t counted_for;

    if (int error = get_record(creator, p, &l, &counted_for))
        return error;
    l->l_proc = p;
    proc_alloc_lwpid(p, l);
    lwp_inherit(l, creator, setup);
    *created = l;

    pcu_save_all(creator);
    l->l_pcu_valid = creator->l_pcu_valid;
    l->l_addr = setup.uarea;
    uvm_lwp_fork(creator, l, setup.entry);

    join_process(l, creator, setup, counted_for);
    if (p->p_emul && p->p_emul->e_lwp_fork)
        p->p_emul->e_lwp_fork(creator, l);
    return 0;
}

int lwp_setprivate(lwp *l, void *pointer)
{
    l->l_private = pointer;
    return cpu_lwp_setprivate(l, pointer);
}

void lwp_start(lwp *l, unsigned flags)
{
    proc *p = l->l_proc;
    mutex_guard guard(*p->p_lock);

    lwp_lock(l);
    KASSERT(l->l_stat == LSIDL);
    if (flags & LWP_SUSPENDED)
        l->l_flag |= LW_WSUSPEND;
    if (p->p_stat == SSTOP || (p->p_sflag & PS_STOPPING)) {
        l->l_stat = LSSTOP;
        p->p_nrlwps--;
        lwp_unlock(l);
    } else {
        setrunnable(l); /* unlocks it */
    }
}

/* The second half of the context switch, for a thread that never made a first one. */
void lwp_startup(lwp *previous, lwp *l)
{
    KASSERT(kpreempt_disabled());
    KASSERTMSG(l == curlwp, "l %p curlwp %p prevlwp %p", (void *)l, (void *)curlwp,
               (void *)previous);
    switch_finish(previous);
    pcu_switchpoint(l); /* the registers that the new thread inherits are in memory; the units are
                           its creator's */
    spl0();
}
