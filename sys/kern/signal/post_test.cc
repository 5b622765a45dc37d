/*
 * Signals between processes of the kernel. They act on signals as programs do, in sleeps that
 * can be interrupted and on the way to user mode, which they never reach.
 */
#include "abi/lwp.h"
#include "arch/mips/trap/interrupts_off.h"
#include "kern/auth/kauth.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/life/pidtable.h"
#include "kern/sched/switch.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/pending.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/signal/syscalls.h"
#include "kern/test/processes.h"
#include "kern/test/threads.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "uvm/glue.h"
#include <initializer_list>

static proc *find(pid_t pid)
{
    mutex_guard guard(proc_lock);
    return proc_find_raw(pid);
}

/* As a program sends it, with a value. */
static int send(pid_t pid, int sig, int value = 0)
{
    ksiginfo ksi = {};

    ksi.ksi_info._signo = sig;
    ksi.ksi_info._code = SI_QUEUE;
    ksi.ksi_info._reason._rt = {curlwp->l_proc->p_pid, kauth_cred_geteuid(curlwp->l_cred), {value}};
    return kill1(curlwp, pid, &ksi);
}

static void block(int how, std::initializer_list<int> signals)
{
    sigset_t set = {};

    for (int sig : signals)
        sigaddset(&set, sig);
    mutex_guard guard(*curlwp->l_proc->p_lock);
    KCHECK_EQ(sigprocmask1(curlwp, how, &set, nullptr), 0);
}

static void handle(int sig, int flags = 0)
{
    struct sigaction action = {};

    action.sa_handler = reinterpret_cast<void (*)(int)>(0x1000);
    action.sa_flags = flags;
    KCHECK_EQ(sigaction1(curlwp, sig, &action, nullptr, 0x2000, SIGTRAMP_SIGINFO), 0);
}

/* A program that does nothing but wait for signals. */
static void idle(void *)
{
    for (;;) {
        kpause("idle", true, 0, nullptr);
        lwp_userret(curlwp);
    }
}

/* One of its threads sleeps where signals reach it. */
static bool is_asleep(const proc *p)
{
    for (const lwp &l : p->p_lwps)
        if (l.l_stat == LSSLEEP && (l.l_flag & LW_SINTR))
            return true;
    return false;
}

static int status_of(pid_t pid, int options)
{
    const waited child = wait_for(P_PID, pid, options);
    return child.pid == pid ? child.status : -1;
}

static void end(pid_t pid)
{
    KCHECK_EQ(send(pid, SIGKILL), 0);
    KCHECK_EQ(status_of(pid, WEXITED), SIGKILL);
}

/* The signal of a child that the parent has blocked. */
static int take_news()
{
    proc *p = curlwp->l_proc;
    sigset_t child = {};
    ksiginfo ksi;

    sigaddset(&child, SIGCHLD);
    mutex_guard guard(*p->p_lock);
    return sigget(&p->p_sigpend, &ksi, 0, &child) ? ksi.ksi_info._code : 0;
}

static constinit kmutex gate_lock = {};
static constinit kcondvar gate = {};
static constinit bool gate_open = false;

/* What the deaf thread's next sleep ended with. */
static constinit volatile int sleep_result = -1;

/* No signal reaches the thread until then. */
static void wait_for_gate()
{
    mutex_guard guard(gate_lock);
    while (!gate_open)
        cv_wait(&gate, &gate_lock);
}

/* A thread that sleeps at once when the gate opens. */
static void deaf(void *)
{
    wait_for_gate();
    int result;
    while ((result = stop_here(kpause("deaf", true, 0, nullptr))) == 0)
        continue;
    sleep_result = result;
    block(SIG_BLOCK, {SIGCONT}); /* no handler can run here */
    idle(nullptr);
}

static void open_gate()
{
    mutex_guard guard(gate_lock);
    gate_open = true;
    cv_broadcast(&gate);
}

static void idle_beside(void (*other)(void *))
{
    const sigset_t mask = {};
    lwp *l;

    KCHECK_EQ(lwp_create(curlwp, curlwp->l_proc,
                         {.entry = {.function = other},
                          .uarea = uvm_uarea_alloc(),
                          .flags = LWP_DETACHED,
                          .sigmask = &mask},
                         &l),
              0);
    lwp_start(l, 0);
    idle(nullptr);
}

static void with_deaf_thread(void *)
{
    idle_beside(deaf);
}

/* The deaf thread has to run the handler after a stop. */
static void with_handler(void *)
{
    handle(SIGCONT);
    block(SIG_BLOCK, {SIGCONT});
    with_deaf_thread(nullptr);
}

static proc *start_with_deaf_thread(void (*body)(void *))
{
    cv_init(&gate, "gate");
    gate_open = false;
    sleep_result = -1;
    proc *p = find(start_process(body));
    KCHECK(wait_until([p] { return p->p_nlwps == 2 && is_asleep(p); }));
    return p;
}

static void stop_with_deaf_thread()
{
    block(SIG_BLOCK, {SIGCHLD});
    handle(SIGCHLD);

    proc *p = start_with_deaf_thread(with_deaf_thread);
    const pid_t pid = p->p_pid;

    /* It is no stop until the last thread stands still, and nobody hears of it. */
    KCHECK_EQ(send(pid, SIGSTOP), 0);
    KCHECK(wait_until([p] { return p->p_sflag & PS_STOPPING; }));
    kpause("test", false, 5, nullptr);
    KCHECK_EQ(p->p_stat, SACTIVE);
    KCHECK_EQ(status_of(pid, WSTOPPED | WNOHANG), -1);
    KCHECK_EQ(take_news(), 0);

    open_gate();
    KCHECK_EQ(status_of(pid, WSTOPPED), W_STOPCODE(SIGSTOP));
    KCHECK_EQ(p->p_nrlwps, 0);
    KCHECK_EQ(take_news(), CLD_STOPPED);
    KCHECK_EQ(status_of(pid, WSTOPPED | WNOHANG), -1);

    KCHECK_EQ(send(pid, SIGSTOP), 0); /* no second stop */
    KCHECK_EQ(send(pid, SIGCONT), 0);
    KCHECK_EQ(status_of(pid, WCONTINUED), W_CONTINUED);
    KCHECK_EQ(take_news(), CLD_CONTINUED);
    KCHECK_EQ(p->p_nrlwps, 2);
    KCHECK_EQ(firstsig(&p->p_sigpend.sp_set), 0);

    /* A parent may only want to hear of stops and their ends when it asks. */
    handle(SIGCHLD, SA_NOCLDSTOP);
    KCHECK_EQ(send(pid, SIGSTOP), 0);
    KCHECK_EQ(status_of(pid, WSTOPPED), W_STOPCODE(SIGSTOP));
    KCHECK_EQ(send(pid, SIGCONT), 0);
    KCHECK_EQ(status_of(pid, WCONTINUED), W_CONTINUED);
    KCHECK_EQ(take_news(), 0);

    KCHECK_EQ(send(pid, SIGSTOP), 0);
    KCHECK_EQ(status_of(pid, WSTOPPED), W_STOPCODE(SIGSTOP));
    end(pid);
}

KTEST(a_process_stops_when_its_last_thread_does)
{
    run_process(stop_with_deaf_thread);
}

/* Stopped in its sleep, a thread sleeps on, unless it has a handler to run. */
static void continue_sleepers()
{
    for (bool handler : {false, true}) {
        proc *p = start_with_deaf_thread(handler ? with_handler : with_deaf_thread);
        const pid_t pid = p->p_pid;
        KCHECK_EQ(send(pid, SIGSTOP), 0);
        KCHECK(wait_until([p] { return p->p_sflag & PS_STOPPING; }));
        open_gate();
        KCHECK_EQ(status_of(pid, WSTOPPED), W_STOPCODE(SIGSTOP));
        KCHECK_EQ(send(pid, SIGCONT), 0);
        kpause("test", false, 3, nullptr);
        KCHECK_EQ(sleep_result, handler ? EINTR : -1);
        end(pid);
    }
}

KTEST(a_continued_sleeper_wakes_only_for_a_handler)
{
    run_process(continue_sleepers);
}

/* The newest thread is told of the signal first. */
static void block_too_late(void *)
{
    KCHECK_EQ(send(curproc()->p_pid, SIGTERM), 0);
    block(SIG_BLOCK, {SIGTERM});
    lwp_userret(curlwp);
    idle(nullptr);
}

static void wait_for_others(void *)
{
    sigset_t blocked = {};

    sigaddset(&blocked, SIGTERM);
    KCHECK_EQ(send(curproc()->p_pid, SIGTERM), 0);
    sigsuspend1(curlwp, &blocked);
    idle(nullptr);
}

static void pass_signal_on()
{
    for (void (*body)(void *) : {+[](void *) { idle_beside(block_too_late); },
                                 +[](void *) { idle_beside(wait_for_others); }}) {
        const pid_t pid = start_process(body);
        const proc *p = find(pid);
        KCHECK(wait_until([p] { return p->p_stat == SZOMB; }));
        KCHECK_EQ(send(pid, SIGKILL), 0);
        KCHECK_EQ(status_of(pid, WEXITED), SIGTERM);
    }
}

KTEST(a_signal_that_a_thread_blocks_too_late_is_for_another_one)
{
    run_process(pass_signal_on);
}

/*
 * A signal that asks for a core dump waits until all other threads stand still, also those that
 * begin meanwhile.
 */
static void end_with_deaf_thread()
{
    proc *p = start_with_deaf_thread([](void *) {
        idle_beside([](void *) {
            wait_for_gate();
            idle_beside(idle);
        });
    });
    const pid_t pid = p->p_pid;

    KCHECK_EQ(send(pid, SIGQUIT), 0);
    KCHECK(wait_until([p] { return p->p_sflag & PS_WCORE; }));
    kpause("test", false, 3, nullptr);
    KCHECK_EQ(p->p_stat, SACTIVE);
    KCHECK_EQ(send(pid, SIGSEGV), 0); /* one end is enough */
    open_gate();
    KCHECK_EQ(status_of(pid, WEXITED), SIGQUIT);
}

KTEST(a_process_ends_with_all_threads_still)
{
    run_process(end_with_deaf_thread);
}

/* As of a file that has news, though one that the process does not ignore. */
static void tell_of_file(proc *p)
{
    ksiginfo ksi = {};

    ksi.ksi_info._signo = SIGTERM;
    mutex_guard guard(proc_lock);
    kpsignal(p, &ksi, &gate); /* which stands for the file */
}

/* The newest thread is told first, and then sleeps where no signal wakes it. */
static void tell_deaf_thread()
{
    proc *p = start_with_deaf_thread([](void *) {
        idle_beside([](void *) {
            tell_of_file(curlwp->l_proc);
            deaf(nullptr);
        });
    });
    const pid_t pid = p->p_pid;

    KCHECK(wait_until([p] { return sigismember(&p->p_sigpend.sp_set, SIGTERM); }));
    kpause("test", false, 3, nullptr);
    KCHECK_EQ(p->p_sflag & PS_WEXIT, 0);
    tell_of_file(p);
    KCHECK(wait_until([p] { return p->p_sflag & PS_WEXIT; }));
    open_gate();
    KCHECK_EQ(status_of(pid, WEXITED), SIGTERM);
}

KTEST(news_of_a_file_reach_another_thread_when_the_first_one_is_deaf)
{
    run_process(tell_deaf_thread);
}

static constinit volatile pid_t grandchild = 0, blocker = 0;

/* The signal was welcome when it came, but is no longer when it can be taken. */
static void look_after_parents_end(void *)
{
    const proc *p = curlwp->l_proc, *parent = p->p_pptr;

    block(SIG_BLOCK, {SIGTSTP});
    KCHECK(wait_until([p] { return sigismember(&p->p_sigpend.sp_set, SIGTSTP); }));
    KCHECK(wait_until([p, parent] { return p->p_pptr != parent; }));
    block(SIG_UNBLOCK, {SIGTSTP});
    lwp_userret(curlwp);
    end_process(3);
}

/* Leave a stopped process behind, whose group nobody guards then. */
static void leave_stopped_child(void *)
{
    proc *self = curlwp->l_proc;
    const pid_t pid = start_process(idle);

    /* Nobody would continue it. */
    proc *p = find(pid);
    KCHECK(wait_until([p] { return is_asleep(p); }));
    KCHECK_EQ(proc_enterpgrp(self, self->p_pid, self->p_pid, true), 0);
    KCHECK_EQ(send(pid, SIGTSTP), 0);
    kpause("test", false, 3, nullptr);
    KCHECK(is_asleep(p));
    KCHECK_EQ(firstsig(&p->p_sigpend.sp_set), 0);
    end(pid);

    /* In a group of its own it is its parent that would. */
    grandchild = start_process(idle);
    p = find(grandchild);
    KCHECK_EQ(proc_enterpgrp(self, grandchild, grandchild, false), 0);
    KCHECK_EQ(send(grandchild, SIGTSTP), 0);
    KCHECK_EQ(status_of(grandchild, WSTOPPED), W_STOPCODE(SIGTSTP));

    blocker = start_process(look_after_parents_end);
    p = find(blocker);
    KCHECK_EQ(proc_enterpgrp(self, blocker, blocker, false), 0);
    KCHECK(wait_until([p] { return sigismember(&p->p_lwps.first()->l_sigmask, SIGTSTP); }));
    KCHECK_EQ(send(blocker, SIGTSTP), 0);
    end_process(0);
}

static void stop_from_terminal()
{
    KCHECK_EQ(status_of(start_process(leave_stopped_child), WEXITED), 0);
    KCHECK_EQ(status_of(grandchild, WEXITED), SIGHUP);
    KCHECK_EQ(status_of(blocker, WEXITED | WSTOPPED), W_EXITCODE(3, 0));
}

KTEST(terminals_stop_no_orphans)
{
    run_process(stop_from_terminal);
}

/* Process 1 ends with the system, not before. */
static void signal_everybody()
{
    const pid_t pid = start_process(idle);
    const proc *child = find(pid), *first = find(1);
    KREQUIRE(wait_until([child] { return is_asleep(child); }));

    KCHECK_EQ(send(-1, SIGTERM), 0);
    KCHECK_EQ(status_of(pid, WEXITED), SIGTERM);
    KCHECK_EQ(firstsig(&first->p_sigpend.sp_set), 0);
    KCHECK_EQ(firstsig(&curlwp->l_proc->p_sigpend.sp_set), 0);
    KCHECK_EQ(send(-1, SIGTERM), ESRCH);
}

KTEST(signals_to_everybody_spare_the_first_process)
{
    run_process(signal_everybody);
}

static void deaf_to_realtime(void *)
{
    block(SIG_BLOCK, {40});
    idle(nullptr);
}

static void fill_queue()
{
    const pid_t pid = start_process(deaf_to_realtime);
    proc *p = find(pid);
    KREQUIRE(wait_until([p] { return is_asleep(p); }));

    for (int i = 0; i < 32; i++)
        KCHECK_EQ(send(pid, 40, i), 0);
    KCHECK_EQ(send(pid, 40, 32), EAGAIN);
    KCHECK(is_asleep(p));
    /* What does not fit is the information; the signal arrives. */
    KCHECK_EQ(send(pid, SIGTERM), EAGAIN);
    KCHECK_EQ(status_of(pid, WEXITED), SIGTERM);
}

KTEST(a_full_queue_holds_no_signal_back)
{
    run_process(fill_queue);
}

/* What the debugger of a stopped process sees, and what it does: it drops the signal. */
static siginfo_data see_and_drop(proc *p)
{
    mutex_guard guard(proc_lock);
    mutex_guard process_guard(*p->p_lock);
    const siginfo_data seen = p->p_sigctx.ps_info;
    p->p_xsig = 0;
    proc_unstop(p);
    return seen;
}

static void debug_child()
{
    const pid_t pid = start_process(idle);
    proc *p = find(pid);
    KREQUIRE(wait_until([p] { return is_asleep(p); }));
    mutex_enter(p->p_lock);
    p->p_slflag |= PSL_TRACED;
    /* The higher one first, so that its record is the older one. */
    sigset_t both = {};
    sigaddset(&both, 40);
    sigaddset(&both, SIGUSR1);
    p->p_lwps.first()->l_sigmask = both;
    mutex_exit(p->p_lock);
    KCHECK_EQ(send(pid, 40, 4), 0);
    KCHECK_EQ(send(pid, SIGUSR1, 3), 0);
    mutex_enter(p->p_lock);
    p->p_lwps.first()->l_sigmask = {};
    mutex_exit(p->p_lock);
    KCHECK_EQ(send(pid, SIGWINCH), 0); /* ignored, but shown all the same; wakes it */

    static constexpr struct {
        int signal, value;
    } shown[] = {{SIGWINCH, 0}, {SIGUSR1, 3}, {40, 4}};
    for (const auto &wanted : shown) {
        KCHECK_EQ(status_of(pid, WSTOPPED), W_STOPCODE(wanted.signal));
        const siginfo_data seen = see_and_drop(p);
        KCHECK_EQ(seen._signo, wanted.signal);
        KCHECK_EQ(seen._reason._rt._value.sival_int, wanted.value);
    }
    KCHECK(!p->p_sigpend.sp_info_first); /* nothing is left of what was dropped */
    end(pid);
}

KTEST(debuggers_see_each_signal_with_its_own_information)
{
    run_process(debug_child);
}

/* The first process never ends, and would be trapped again and again. */
KTEST_PANICS(a_trap_of_the_first_process_is_the_end, "panic: init died [(]signal 11, exit 0[)]")
{
    start_process([](void *) {
        initproc = curproc();
        ksiginfo ksi = {.ksi_flags = KSI_TRAP};
        ksi.ksi_info._signo = SIGSEGV;
        trapsignal(curlwp, &ksi);
        end_process(0);
    });
    kpause("test", false, hz, nullptr);
}
