/*
 * Checks the rules for actions, blocked signals and signal stacks, what a new program keeps of
 * them, and which senders are believed. Each test runs its body in a process of its own through
 * run_process, so that changed actions and masks stay out of the other tests. The bodies call the
 * kernel's functions directly on curlwp, and their steps build on each other: signals are blocked
 * before they are posted, so that they stay pending and can be looked at. A child and its parent
 * share parents_actions, which the parent sets before it starts the child.
 */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/process/life/pidtable.h"
#include "kern/sched/switch.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/signal/syscalls.h"
#include "kern/test/processes.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"

// The first two are the values that has_handler tells from addresses. The other two only need to
// look like addresses, since nothing jumps to them.
static constexpr vaddr_t DEFAULT = 0, IGNORE = 1, HANDLER = 0x1000, TRAMPOLINE = 0x2000;

// The mask asks for every signal, so that whatever is missing when the action is read back was
// taken out by sigaction1.
static int act(int sig, vaddr_t handler, int flags = 0, vaddr_t trampoline = TRAMPOLINE,
               int version = SIGTRAMP_SIGINFO)
{
    struct sigaction action = {};

    action.sa_handler = reinterpret_cast<void (*)(int)>(handler);
    action.sa_mask = {{~0u, ~0u, ~0u, ~0u}};
    action.sa_flags = flags;
    return sigaction1(curlwp, sig, &action, nullptr, trampoline, version);
}

// Asking needs no trampoline and works for every valid signal, also for those whose action cannot
// be changed.
static struct sigaction action_now(int sig)
{
    struct sigaction action;
    KCHECK_EQ(sigaction1(curlwp, sig, nullptr, &action, 0, 0), 0);
    return action;
}

static void post_to_self(int sig)
{
    mutex_guard guard(proc_lock);
    psignal(curlwp->l_proc, sig);
}

// SIGKILL and SIGSTOP do not stay in the mask; sigprocmask1 takes them out again.
static void block_all()
{
    const sigset_t all = {{~0u, ~0u, ~0u, ~0u}};
    mutex_guard guard(*curlwp->l_proc->p_lock);
    KCHECK_EQ(sigprocmask1(curlwp, SIG_SETMASK, &all, nullptr), 0);
}

// sigpending1 takes the process lock itself, so it must not be held here.
static bool is_pending(int sig)
{
    sigset_t set;
    sigpending1(curlwp, &set);
    return sigismember(&set, sig);
}

static void install_actions()
{
    // The rows mark the borders: flags 0xff pass and 0x100 fail, version 2 passes while 0, 1 and 3
    // fail. Ignoring needs no trampoline, so zeros do there.
    static constexpr struct {
        int signal;
        vaddr_t handler;
        int flags;
        vaddr_t trampoline;
        int version;
        int error;
    } cases[] = {
        {0, DEFAULT, 0, 0, 0, EINVAL},
        {-1, DEFAULT, 0, 0, 0, EINVAL},
        {NSIG, DEFAULT, 0, 0, 0, EINVAL},
        {SIGKILL, IGNORE, 0, 0, 0, EINVAL},
        {SIGSTOP, HANDLER, 0, TRAMPOLINE, 2, EINVAL},
        {SIGUSR1, HANDLER, 0x100, TRAMPOLINE, 2, EINVAL},
        {SIGUSR1, HANDLER, 0, 0, 2, EINVAL},
        {SIGUSR1, HANDLER, 0, TRAMPOLINE, 1, EINVAL},
        {SIGUSR1, HANDLER, 0, 0, 0, EINVAL},
        {SIGUSR1, HANDLER, 0, TRAMPOLINE, 3, EINVAL},
        {SIGUSR1, IGNORE, 0, 0, 0, 0},
        {SIGRTMAX, HANDLER, 0xff, TRAMPOLINE, 2, 0},
    };
    for (const auto &c : cases)
        KCHECK_EQ(act(c.signal, c.handler, c.flags, c.trampoline, c.version), c.error);

    /* What cannot be blocked is not blocked by a handler either; but the signal itself is. */
    KCHECK_EQ(act(SIGUSR1, HANDLER), 0);
    sigset_t mask = action_now(SIGUSR1).sa_mask;
    KCHECK(!sigismember(&mask, SIGKILL) && !sigismember(&mask, SIGSTOP));
    KCHECK(sigismember(&mask, SIGUSR1));
    KCHECK_EQ(act(SIGUSR1, HANDLER, SA_NODEFER), 0);
    mask = action_now(SIGUSR1).sa_mask;
    KCHECK(!sigismember(&mask, SIGUSR1) && sigismember(&mask, SIGUSR2));

    KCHECK_EQ(act(SIGILL, HANDLER, SA_RESETHAND), 0); /* that one never is */
    KCHECK_EQ(action_now(SIGILL).sa_flags, 0);
    KCHECK_EQ(act(SIGINT, HANDLER, SA_RESETHAND), 0);
    KCHECK_EQ(action_now(SIGINT).sa_flags, int{SA_RESETHAND});

    /* What waits for a handler is forgotten when the signal is ignored. */
    const proc *p = curlwp->l_proc;
    // From here on a posted signal stays pending unless it is ignored, which the checks below rely
    // on.
    block_all();
    post_to_self(SIGUSR1);
    KCHECK(is_pending(SIGUSR1));
    KCHECK_EQ(act(SIGUSR1, IGNORE), 0);
    KCHECK(!is_pending(SIGUSR1));
    // This time the signal is ignored when it comes, and being blocked does not keep it.
    post_to_self(SIGUSR1);
    KCHECK(!is_pending(SIGUSR1));
    KCHECK_EQ(act(SIGCONT, IGNORE), 0); /* it still continues */
    KCHECK(!sigismember(&p->p_sigctx.ps_sigignore, SIGCONT));

    // The two bits have separate causes: the flag sets PK_NOCLDWAIT, and ignoring the signal sets
    // PK_CLDSIGIGN. The handler without flags then has to clear both.
    KCHECK_EQ(act(SIGCHLD, IGNORE, SA_NOCLDWAIT), 0);
    KCHECK_EQ(p->p_flag & (PK_NOCLDWAIT | PK_CLDSIGIGN), PK_NOCLDWAIT | PK_CLDSIGIGN);
    KCHECK_EQ(act(SIGCHLD, HANDLER), 0);
    KCHECK_EQ(p->p_flag & (PK_NOCLDWAIT | PK_CLDSIGIGN), 0u);
}

KTEST(actions_follow_the_rules_of_their_signals)
{
    run_process(install_actions);
    /* The next process has nothing of them. */
    run_process([] {
        for (int sig = 1; sig < NSIG; sig++)
            KCHECK(!action_now(sig).sa_handler);
    });
}

static constexpr stack_t stack_of(std::uint32_t size, int flags)
{
    return {0x10000, size, flags};
}

static void change_stacks()
{
    // The order counts, as each accepted row becomes the stack that the next one meets. Disabling
    // works after flags 0 but gets EINVAL after SS_ONSTACK.
    static constexpr struct {
        stack_t wanted;
        int error;
    } cases[] = {
        {stack_of(8191, 0), ENOMEM},       {stack_of(8192, 2), EINVAL},     {stack_of(8192, 0), 0},
        {stack_of(0, SS_DISABLE), 0},      {stack_of(8192, SS_ONSTACK), 0}, /* from here on the
                                                                               thread is on it */
        {stack_of(0, SS_DISABLE), EINVAL},
    };
    // Inside the stack of the cases, which reaches from 0x10000 to 0x12000.
    curlwp->l_md.md_utf->tf_regs[TF_SP] = 0x11000;
    for (const auto &c : cases)
        KCHECK_EQ(sigaltstack1(curlwp, &c.wanted, nullptr), c.error);
    // Written directly, because sigaltstack1 refuses to disable a stack in use.
    curlwp->l_sigstk.ss_flags = SS_DISABLE;
}

KTEST(signal_stacks_are_large_enough_and_not_taken_away)
{
    run_process(change_stacks);
}

static constinit sigacts *parents_actions = nullptr;

/* A new program starts without the old one's handlers, and with what it ignored and blocked. */
static void start_program(void *)
{
    lwp *l = curlwp;
    proc *p = l->l_proc;

    KCHECK_EQ(p->p_sigacts, parents_actions); /* shared until now */
    // Something for execsigs to take away; the last check finds the stack disabled.
    l->l_sigstk = stack_of(8192, 0);
    // Both have handlers and are blocked, as the parent left them, so both wait. Without its
    // handler SIGURG is ignored by default, and is therefore forgotten in execsigs.
    post_to_self(SIGURG);
    post_to_self(SIGUSR2);
    KCHECK(is_pending(SIGURG) && is_pending(SIGUSR2));

    execsigs(p);
    KCHECK(p->p_sigacts != parents_actions);
    KCHECK(!action_now(SIGURG).sa_handler);
    KCHECK(!is_pending(SIGURG));
    post_to_self(SIGURG); /* ignored by default, but not while it is blocked */
    KCHECK(is_pending(SIGURG));
    // Setting the default explicitly also drops the SIGURG that waits. Otherwise the last check
    // for it would still find that one.
    KCHECK_EQ(act(SIGURG, DEFAULT), 0);
    sigdelset(&l->l_sigmask, SIGURG);
    post_to_self(SIGURG);
    KCHECK(!is_pending(SIGURG));
    KCHECK_EQ(reinterpret_cast<vaddr_t>(action_now(SIGUSR1).sa_handler), IGNORE);
    KCHECK(sigismember(&l->l_sigmask, SIGUSR2));
    KCHECK_EQ(l->l_sigstk.ss_flags, int{SS_DISABLE});
    end_process(0);
}

// Each signal has its part: SIGURG loses a handler and is then ignored by default, SIGUSR1 stays
// ignored, and SIGUSR2 stays blocked.
static void share_actions()
{
    KCHECK_EQ(act(SIGURG, HANDLER), 0);
    KCHECK_EQ(act(SIGUSR1, IGNORE), 0);
    KCHECK_EQ(act(SIGUSR2, HANDLER), 0);
    block_all();
    parents_actions = curlwp->l_proc->p_sigacts;
    const pid_t pid = start_process(start_program, nullptr, FORK_SHARESIGS);
    KCHECK_EQ(wait_for(P_PID, pid).status, 0);
    // The child replaced its table instead of changing the shared one, so the handler is still
    // here, and the parent holds the only reference.
    KCHECK_EQ(reinterpret_cast<vaddr_t>(action_now(SIGURG).sa_handler), HANDLER);
    KCHECK_EQ(parents_actions->sa_refcnt, 1u);
}

KTEST(new_programs_start_without_handlers)
{
    run_process(share_actions);
}

// Without a timeout only a signal ends this sleep. The thread then ends by itself and never acts
// on SIGTERM, which is why its status is 0 and not the signal.
static void sleep_long(void *)
{
    kpause("long", true, 0, nullptr);
    end_process(0);
}

static void send_dishonestly()
{
    const proc *self = curlwp->l_proc;
    const uid_t uid = kauth_cred_geteuid(curlwp->l_cred);
    const pid_t child = start_process(sleep_long);
    // Signal 0 checks the sender and the target but sends nothing, so the child sleeps on until
    // the last row. A false pid or uid gets EPERM, except from a process to itself, which may
    // claim anything. INT32_MIN has no positive counterpart that could name a group.
    const struct {
        pid_t to;
        int signal, code;
        pid_t pid;
        uid_t uid;
        int error;
    } cases[] = {
        {child, 0, SI_USER, self->p_pid, uid, 0},
        {child, 0, SI_QUEUE, self->p_pid, uid, 0},
        {child, 0, SI_USER, self->p_pid + 1, uid, EPERM},
        {child, 0, SI_USER, self->p_pid, uid + 1, EPERM},
        {child, 0, SI_NOINFO, self->p_pid, uid, EPERM},
        {self->p_pid, 0, SI_NOINFO, 12, uid + 1, 0},
        {child, NSIG, SI_USER, self->p_pid, uid, EINVAL},
        {child, -1, SI_USER, self->p_pid, uid, EINVAL},
        {child, INT32_MIN, SI_USER, self->p_pid, uid, EINVAL},
        {29999, 0, SI_USER, self->p_pid, uid, ESRCH},
        {-29999, 0, SI_USER, self->p_pid, uid, ESRCH},
        {INT32_MIN, 0, SI_USER, self->p_pid, uid, ESRCH},
        {child, SIGTERM, SI_USER, self->p_pid, uid, 0},
    };
    for (const auto &c : cases) {
        ksiginfo ksi = {};
        ksi.ksi_info._signo = c.signal;
        ksi.ksi_info._code = c.code;
        ksi.ksi_info._reason._rt = {c.pid, c.uid, {}};
        KCHECK_EQ(kill1(curlwp, c.to, &ksi), c.error);
    }
    /* A zombie can be signalled, in vain. */
    KCHECK_EQ(wait_for(P_PID, child, WEXITED | WNOWAIT).pid, child);
    // The wait above used WNOWAIT, so the child has ended but can still be found by its pid.
    const sys_kill_args arguments = {child, SIGTERM};
    KCHECK_EQ(sys_kill(curlwp, &arguments, nullptr), 0);
    KCHECK_EQ(wait_for(P_PID, child).status, 0);
}

KTEST(senders_say_who_they_are)
{
    run_process(send_dishonestly);
}
