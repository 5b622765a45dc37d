/* Signals at the start of the system and of a program. */
#include "kern/alloc/pool.h"
#include "kern/auth/actions.h"
#include "kern/auth/kauth.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/time/timer/callout.h"
#include "lib/libkern/minmax.h"
#include "machine/atomic.h"

// Builds the signal state of process 0 and hands it on to later processes. signal_init() makes the
// caches that copy_actions() needs, and siginit() fills the global masks from sigprop. After that
// a new process either takes a reference to its parent's actions or gets a copy, and sigactsfree()
// drops the reference again. execsigs() unshares the actions before it resets them for a new
// program.
constinit sigset_t contsigmask = {};
constinit sigset_t stopsigmask = {};
constinit sigset_t vforksigmask = {}; /* held back from a child that runs in its parent's memory */
constinit sigset_t sigcantmask = {};
constinit sigacts sigacts0 = {};

static constinit pool_cache_of<sigacts> *sigacts_cache = nullptr;
static constexpr stack_t NO_STACK = {0, 0, SS_DISABLE};

static void set_first_actions(sigacts *ps)
{
    *ps = {};
    for (sigact_sigdesc &slot : ps->sa_sigdesc)
        slot.sd_sigact.sa_flags = SA_RESTART;
}

// Runs when the cache makes a new object, not at each pool_cache_get(). An object that was put
// back still has the actions and `sa_changed` of its last owner, and copy_actions() counts on
// that.
static int sigacts_ctor(void *, void *object, unsigned)
{
    set_first_actions(static_cast<sigacts *>(object));
    return 0;
}

/* Is the process the user's? One that only acts for him at the moment is not. */
static bool is_own(const kauth_cred *cred, const kauth_cred *target)
{
    const uid_t real = kauth_cred_getuid(target), saved = kauth_cred_getsvuid(target);

    // The target's effective id is not asked. If a process with real and saved id 0 has effective
    // id 1000 for a while, user 1000 still may not signal it.
    for (const uid_t uid : {kauth_cred_getuid(cred), kauth_cred_geteuid(cred)})
        if (uid == real || uid == saved)
            return true;
    return false;
}

/* Users may signal their own processes, and anybody may continue those of his session. */
static int signal_listener_cb(kauth_cred *cred, std::uint64_t, void *, void *arg0, void *arg1,
                              void *, void *)
{
    auto *p = static_cast<proc *>(arg0);
    const int sig = reinterpret_cast<std::intptr_t>(arg1);

    if (is_own(cred, p->p_cred) ||
        (sig == SIGCONT && curlwp->l_proc->p_pgrp->pg_session == p->p_pgrp->pg_session))
        return KAUTH_RESULT_ALLOW;
    return KAUTH_RESULT_DEFER;
}

void signal_init()
{
    sigacts_cache = pool_cache_init<sigacts>({.name = "sigacts", .ctor = sigacts_ctor});
    ksiginfo_cache = pool_cache_init<ksiginfo>({.name = "ksiginfo", .ipl = IPL_VM});
    callout_init(&proc_stop_ch, CALLOUT_MPSAFE);
    callout_setfunc(&proc_stop_ch, proc_stop_callout, nullptr);
    kauth_listen_for("org.quarix.kauth.process", signal_listener_cb,
                     kauth_numbers({KAUTH_PROCESS_SIGNAL}));
}

static void build_masks()
{
    for (int sig = 1; sig < NSIG; sig++) {
        const std::uint32_t prop = sigprop[sig];
        if (prop & SIGP_CONT)
            sigaddset(&contsigmask, sig);
        if (prop & SIGP_STOP)
            sigaddset(&stopsigmask, sig);
        // Leaves SIGTSTP, SIGTTIN and SIGTTOU: SIGSTOP cannot be held back, not even in a vfork
        // child.
        if ((prop & SIGP_STOP) && sig != SIGSTOP)
            sigaddset(&vforksigmask, sig);
        if (prop & SIGP_CANTMASK)
            sigaddset(&sigcantmask, sig);
    }
}

void siginit(proc *p) HAS_IT_ALONE
{
    sigacts *ps = p->p_sigacts = &sigacts0;

    set_first_actions(ps);
    // Has to follow set_first_actions(), which overwrites the whole structure, mutex and reference
    // count included.
    mutex_init(&ps->sa_mutex, MUTEX_DEFAULT, IPL_SCHED);
    build_masks();
    // SIGCONT has SIGP_IGNORE too, but is kept out of the ignored set because it must still
    // continue a stopped process.
    for (int sig = 1; sig < NSIG; sig++)
        if ((sigprop[sig] & SIGP_IGNORE) && sig != SIGCONT)
            sigaddset(&p->p_sigctx.ps_sigignore, sig);
    sigemptyset(&p->p_sigctx.ps_sigcatch);
    p->p_sflag &= ~PS_NOCLDSTOP;
    p->p_sigpend.sp_info_first = nullptr;
    // An empty queue's tail points at its own head, so a sigpend cannot be set up by zeroing it or
    // by copying another.
    p->p_sigpend.sp_info_last = &p->p_sigpend.sp_info_first;
    sigemptyset(&p->p_sigpend.sp_set);

    lwp *l = p->p_lwps.first();
    l->l_sigwaited = nullptr;
    l->l_sigstk = NO_STACK;
    l->l_sigpend.sp_info_first = nullptr;
    l->l_sigpend.sp_info_last = &l->l_sigpend.sp_info_first;
    sigemptyset(&l->l_sigpend.sp_set);
    ps->sa_refcnt = 1;
}

static sigacts *copy_actions(sigacts *from)
{
    // May sleep, so it comes before the spin mutex is taken.
    sigacts *ps = pool_cache_get(sigacts_cache, PR_WAITOK);

    mutex_init(&ps->sa_mutex, MUTEX_DEFAULT, IPL_SCHED);
    ps->sa_refcnt = 1;
    mutex_spin_guard guard(from->sa_mutex);
    // If the last owner had changed actions below 10 and `from` only those below 3, ten slots are
    // copied: 3 to 9 bring back the defaults. After that `sa_changed` can be 3 again.
    const int count = max(ps->sa_changed, from->sa_changed); /* also what the last owner had */
    memcpy(ps->sa_sigdesc, from->sa_sigdesc, count * sizeof(sigact_sigdesc));
    ps->sa_changed = from->sa_changed;
    return ps;
}

sigacts *sigactsinit(proc *parent, int share)
{
    sigacts *ps = parent->p_sigacts;

    if (!share)
        return copy_actions(ps);
    atomic_inc_uint(&ps->sa_refcnt);
    return ps;
}

void sigactsunshare(proc *p)
{
    sigacts *old = p->p_sigacts;

    if (old->sa_refcnt == 1)
        return;
    // Copy first, then drop the reference: until then it keeps the old actions from being freed by
    // the other owners.
    p->p_sigacts = copy_actions(old);
    sigactsfree(old);
}

void sigactsfree(sigacts *ps)
{
    // The barriers pair up: what each owner wrote before its decrement is seen by the last one,
    // before it destroys the mutex.
    membar_release();
    if (atomic_dec_uint_nv(&ps->sa_refcnt) != 0)
        return;
    membar_acquire();
    mutex_destroy(&ps->sa_mutex);
    pool_cache_put(sigacts_cache, ps);
}

void execsigs(proc *p) HAS_IT_ALONE
{
    lwp *l = p->p_lwps.first();
    sigset_t discarded = {};
    ksiginfo_queue dead;

    // Must come first, or the resets below would change the actions of a process that shares them.
    sigactsunshare(p);
    sigacts *ps = p->p_sigacts;
    for (int sig = 1; sig < ps->sa_changed; sig++) {
        sigemptyset(&ps->sa_sigdesc[sig].sd_sigact.sa_mask);
        ps->sa_sigdesc[sig].sd_sigact.sa_flags = SA_RESTART;
    }
    // Handlers belong to the old program, so caught signals return to the default. Ignored ones
    // are not in this set and stay ignored, except SIGCHLD below.
    sigset_t caught = p->p_sigctx.ps_sigcatch;
    while (int sig = firstsig(&caught)) {
        sigdelset(&caught, sig);
        ps->sa_sigdesc[sig].sd_sigact.sa_handler = nullptr;
        if ((sigprop[sig] & SIGP_IGNORE) && sig != SIGCONT) {
            sigaddset(&p->p_sigctx.ps_sigignore, sig);
            sigaddset(&discarded, sig);
        }
    }

    mutex_enter(p->p_lock);
    // Signals that were caught and are now ignored by default, such as SIGURG, must not stay
    // pending. An empty set takes nothing; only a null one would take all. The records are freed
    // after p_lock is released.
    sigclearall(p, &discarded, &dead);
    sigemptyset(&p->p_sigctx.ps_sigcatch);
    p->p_flag &= ~(PK_NOCLDWAIT | PK_CLDSIGIGN);
    p->p_sflag &= ~PS_NOCLDSTOP;
    if (sig_is_ignored(ps->sa_sigdesc[SIGCHLD]))
        ps->sa_sigdesc[SIGCHLD].sd_sigact.sa_handler = nullptr;
    l->l_sigwaited = nullptr;
    l->l_sigstk = NO_STACK;
    mutex_exit(p->p_lock);
    ksiginfo_queue_drain(&dead);
}
