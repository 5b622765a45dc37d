/*
 * Tests sigtimedwait1() and sigsuspend1() with real processes. For each row of `cases` a child
 * sets up its mask and handler, waits, and leaves the outcome in the static `report`, which the
 * parent polls and compares. There is one `report`, so the cases run one after another: `ready`
 * lets the parent send, `done` lets it check, and SIGKILL ends the child. The last test wakes a
 * suspended thread without a signal and checks its mask.
 */
#include "abi/errno.h"
#include "arch/mips/trap/interrupts_off.h"
#include "kern/auth/kauth.h"
#include "kern/process/life/pidtable.h"
#include "kern/sched/switch.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/signal/syscalls.h"
#include "kern/test/processes.h"
#include "kern/test/threads.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"

/* The thread that waits has its arguments in the kernel. */
static int fetch(user_ptr<const void> from, void *to, std::size_t length)
{
    memcpy(to, from.pointer(), length);
    return 0;
}

static int store(const void *from, user_ptr<void> to, std::size_t length)
{
    memcpy(to.pointer(), from, length);
    return 0;
}

namespace
{
/* One wait, what its thread has set up for it, and what happens meanwhile. */
struct wait_case {
    int wanted;     /* the signal waited for */
    int caught;     /* has a handler, ... */
    int flags;      /* ... with these flags */
    timespec limit; /* negative: none */
    int sent;       /* 0: none */
    bool before;    /* it is pending already */
    int error;      /* of the wait */
    bool shorter;   /* the limit was changed to what is left */
};
} // namespace

// Only -1 seconds means no limit, as wait_as_told() compares just `tv_sec`. A limit of -5 seconds
// is therefore passed on, and has to give ETIMEDOUT. LONG is meant to outlast the test's signals,
// SHORT to run out at 30 ms.
static constexpr timespec NO_LIMIT = {-1, 0}, ZERO = {0, 0}, SHORT = {0, 30000000}, LONG = {5, 0};

// The signal waited for is blocked by the child, so it stays pending instead of killing it.
// SIGUSR1 is not blocked and has a handler: it breaks off the wait with EINTR, or with ERESTART
// under SA_RESTART. The last row has a full second of nanoseconds, one more than is valid.
static constexpr wait_case cases[] = {
    {SIGUSR2, 0, 0, NO_LIMIT, SIGUSR2, false, 0, false},
    {SIGUSR2, 0, 0, LONG, SIGUSR2, false, 0, false},
    {40, 0, 0, NO_LIMIT, 40, true, 0, false},
    {SIGUSR2, 0, 0, ZERO, 0, false, EAGAIN, false},
    {40, 0, 0, ZERO, 40, true, 0, false},
    {SIGUSR2, 0, 0, SHORT, 0, false, EWOULDBLOCK, false},
    {SIGUSR2, SIGUSR1, 0, LONG, SIGUSR1, false, EINTR, true},
    {SIGUSR2, SIGUSR1, SA_RESTART, LONG, SIGUSR1, false, ERESTART, true},
    {SIGUSR2, SIGUSR1, 0, {-5, 0}, 0, false, ETIMEDOUT, false},
    {SIGUSR2, SIGUSR1, 0, {1, 1000000000}, 0, false, EINVAL, false},
};

/* What the waiting thread tells. */
static constinit struct {
    volatile bool ready, done;
    int error;
    register_t signal;
    siginfo_data info;
    timespec limit;
} report = {};

static void wait_as_told(void *which)
{
    auto *c = static_cast<const wait_case *>(which);
    lwp *l = curlwp;
    sigset_t wanted = {};
    struct sigaction action = {};

    sigaddset(&wanted, c->wanted);
    sigaddset(&wanted, SIGKILL); /* nobody waits for that one */
    mutex_enter(l->l_proc->p_lock);
    l->l_sigmask = {};
    sigaddset(&l->l_sigmask, c->wanted);
    mutex_exit(l->l_proc->p_lock);
    if (c->caught) {
        // Any address will do that is neither null nor 1, which would mean default and ignored.
        action.sa_handler = reinterpret_cast<void (*)(int)>(0x1000);
        action.sa_flags = c->flags;
        KCHECK_EQ(sigaction1(l, c->caught, &action, nullptr, 0x2000, SIGTRAMP_SIGINFO), 0);
    }
    // Comes after mask and handler are in place, since the parent sends as soon as it sees
    // `ready`. Members not named become zero, which also clears `done` from the case before.
    report = {.ready = true, .limit = c->limit};
    // Gives the parent time to send, so that the wait finds the signal already pending.
    if (c->before)
        kpause("before", false, 5, nullptr);

    const bool limited = c->limit.tv_sec != NO_LIMIT.tv_sec;
    const sys_____sigtimedwait50_args arguments = {as_user_ptr(&wanted), as_user_ptr(&report.info),
                                                   limited ? as_user_ptr(&report.limit) : nullptr};
    report.error = sigtimedwait1(l, &arguments, &report.signal, fetch, store, fetch, store);
    report.done = true;
    // However the wait ended, the thread must be off the list of waiters, or a later sender would
    // write to a record on a stack that is gone.
    KCHECK(!l->l_sigwaited);
    KCHECK(l->l_proc->p_sigwaiters.empty());
    // Stays in the kernel until the parent has looked at the pending set and sent SIGKILL;
    // lwp_userret() then ends the process.
    while (!sigismember(&l->l_proc->p_sigpend.sp_set, SIGKILL))
        kpause("done", false, 1, nullptr);
    lwp_userret(l);
}

static void send(pid_t pid, int sig, int value)
{
    ksiginfo ksi = {};

    ksi.ksi_info._signo = sig;
    ksi.ksi_info._code = SI_QUEUE;
    ksi.ksi_info._reason._rt = {curlwp->l_proc->p_pid, kauth_cred_geteuid(curlwp->l_cred), {value}};
    KCHECK_EQ(kill1(curlwp, pid, &ksi), 0);
}

/* What a thread waits for is no business of a debugger. */
static void set_traced(pid_t pid)
{
    mutex_guard guard(proc_lock);
    proc *p = proc_find(pid);
    mutex_guard process_guard(*p->p_lock);
    // Only the flag is set and no debugger is there to continue the process. If the awaited signal
    // stopped it, `done` would not come.
    p->p_slflag |= PSL_TRACED;
}

static void wait_in_all_ways(bool traced)
{
    for (const wait_case &c : cases) {
        // Leaves the first two rows, where the awaited signal arrives during the wait. Other
        // signals would be shown to the debugger first.
        if (traced && (c.error || c.before))
            continue;
        // Must be cleared before the child starts, or the last case's value would let the parent
        // send too early.
        report.ready = false;
        const pid_t pid = start_process(wait_as_told, const_cast<wait_case *>(&c));
        KCHECK(wait_until([] { return report.ready; }));
        if (traced)
            set_traced(pid);
        if (c.sent)
            send(pid, c.sent, 77);
        KCHECK(wait_until([] { return report.done; }));
        KCHECK_EQ(report.error, c.error);
        if (c.error == 0) {
            KCHECK_EQ(report.signal, c.wanted);
            KCHECK_EQ(report.info._signo, c.wanted);
            KCHECK_EQ(report.info._reason._rt._value.sival_int, 77);
        }
        // Whole seconds are enough: of 5 s, any time spent leaves 4 and a fraction. Without a
        // limit it compares -1 with -1.
        const bool shorter = report.limit.tv_sec < c.limit.tv_sec;
        KCHECK_EQ(shorter, c.shorter);

        /* It was taken, so it is not pending; and a signal that ends it is never waited for. */
        mutex_enter(&proc_lock);
        const proc *p = proc_find(pid);
        const bool pending = p && sigismember(&p->p_sigpend.sp_set, c.wanted);
        mutex_exit(&proc_lock);
        KCHECK(!pending);
        send(pid, SIGKILL, 0);
        KCHECK_EQ(wait_for(P_PID, pid).status, SIGKILL);
    }
}

KTEST(timed_waits_end_as_they_should)
{
    run_process([] { wait_in_all_ways(false); });
    run_process([] { wait_in_all_ways(true); });
}

/* A wait with another mask puts the old one back when nobody else does. */
static void suspend(void *)
{
    lwp *l = curlwp;
    // `all` also names SIGKILL and SIGSTOP, to check that sigprocmask1() does not let them be
    // blocked.
    const sigset_t none = {}, all = {{~0u, ~0u, ~0u, ~0u}};

    mutex_enter(l->l_proc->p_lock);
    sigprocmask1(l, SIG_SETMASK, &all, nullptr);
    mutex_exit(l->l_proc->p_lock);
    KCHECK(!sigismember(&l->l_sigmask, SIGKILL) && !sigismember(&l->l_sigmask, SIGSTOP));
    KCHECK_EQ(sigsuspend1(l, &none), EINTR);
    // The wait ran with an empty mask, so finding SIGUSR1 blocked shows that sigsuspendteardown()
    // put the old mask back.
    KCHECK(sigismember(&l->l_sigmask, SIGUSR1));
    KCHECK(!l->l_sigrestore);
    end_process(3);
}

static void cancel_suspended()
{
    const pid_t pid = start_process(suspend);
    mutex_enter(&proc_lock);
    proc *p = proc_find(pid);
    mutex_exit(&proc_lock);
    lwp *l = p->p_lwps.first();
    // Sleeping alone could be some other sleep; `l_sigrestore` shows that sigsuspendsetup() has
    // already swapped the masks.
    KCHECK(wait_until([l] { return l->l_stat == LSSLEEP && l->l_sigrestore; }));

    mutex_enter(p->p_lock);
    lwp_lock(l);
    // Makes the sleep fail with no signal pending. A bare wakeup would only send sigsuspend1()
    // round its loop again. setrunnable() lets go of the thread's lock.
    l->l_flag |= LW_CANCELLED;
    setrunnable(l);
    mutex_exit(p->p_lock);
    // Exit code 3 shows that the child got past all its checks to end_process().
    KCHECK_EQ(wait_for(P_PID, pid).status, W_EXITCODE(3, 0));
}

KTEST(an_interrupted_wait_puts_the_mask_back)
{
    run_process(cancel_suspended);
}
