#include "abi/clone.h"
#include "abi/signal.h"
#include "kern/hook/hooks.h"
#include "kern/hook/tracer.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/limits/limits.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/syscalls.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/signal/sigacts.h"
#include "kern/signal/sigset.h"
#include "kern/test/processes.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/thread/ras.h"
#include "kern/thread/syscalls.h"
#include "kern/time/clock/ticks.h"
#include "uvm/glue.h"
#include "uvm/page/page.h"

/* A number as the argument of a thread, which must not be null. */
static constexpr std::uintptr_t NUMBER = 0x10000;

static void *argument(unsigned value)
{
    return reinterpret_cast<void *>(value | NUMBER);
}

static unsigned number(void *argument)
{
    return reinterpret_cast<std::uintptr_t>(argument) & (NUMBER - 1);
}

/* After so many ticks, and with that number. */
static void end_after(void *ticks)
{
    if (number(ticks))
        kpause("test", false, number(ticks), nullptr);
    end_process(number(ticks));
}

/* What must be as before when all processes that a test made are gone. */
struct counts {
    unsigned processes = nprocs;
    int owned = chgproccnt(0, 0);
    unsigned limits = limit0.pl_refcnt;
    unsigned listed = 0;

    counts()
    {
        for ([[maybe_unused]] const proc &p : allproc)
            listed++;
    }
    bool operator==(const counts &) const = default;
};

static void collect_hundreds()
{
    constexpr unsigned MANY = 300;
    static constinit pid_t pids[MANY] = {};
    static constinit std::uint8_t ticks[MANY] = {};
    const counts before;

    for (unsigned i = 0; i < MANY; i++) {
        ticks[i] = ktest_random() % 20;
        pids[i] = start_process(end_after, argument(ticks[i]));
    }
    for (unsigned i = 0; i < MANY; i++) {
        const waited child = wait_for(P_ALL, 0);
        unsigned place = 0;

        KCHECK_EQ(child.error, 0);
        while (place < MANY && pids[place] != child.pid)
            place++;
        KREQUIRE(place < MANY);
        KCHECK_EQ(child.status, ticks[place] << 8);
        pids[place] = 0;
    }
    KCHECK_EQ(wait_for(P_ALL, 0).error, ECHILD);
    KCHECK(before == counts());
}

KTEST(hundreds_of_children_are_collected_once_each)
{
    run_process(collect_hundreds);
    const int free_pages = uvm_availmem(false);
    run_process(collect_hundreds);
    KCHECK_EQ(uvm_availmem(false), free_pages);
}

static void sleep_and_dump_core(void *)
{
    KCHECK_EQ(wait_for(P_PID, start_process(end_after, argument(3))).error, 0);
    curlwp->l_proc->p_sflag |= PS_COREDUMP;
    end_process(0, SIGSEGV);
}

static void read_report()
{
    static constinit wrusage used;
    static constinit siginfo_t info;
    static constinit rusage all, later;
    const pid_t child = start_process(sleep_and_dump_core);
    int pid, status;
    rusage children;

    KCHECK_EQ(do_sys_waitid(P_PID, child, &pid, &status, WEXITED, &used, &info), 0);
    KCHECK_EQ(status, SIGSEGV | W_CORE);
    KCHECK_EQ(info._info._signo, SIGCHLD);
    KCHECK_EQ(info._info._code, CLD_DUMPED);
    KCHECK_EQ(info._info._reason._child._pid, child);
    KCHECK_EQ(info._info._reason._child._status, SIGSEGV);

    /* The sleeps of the grandchild are its parent's children's, and with it become ours. */
    KCHECK(used.wru_children.ru_nvcsw >= 2);
    KCHECK(used.wru_self.ru_nvcsw > 0);
    KCHECK_EQ(getrusage1(curlwp->l_proc, RUSAGE_CHILDREN, &children), 0);
    KCHECK_EQ(children.ru_nvcsw, used.wru_self.ru_nvcsw + used.wru_children.ru_nvcsw);

    /* The older call tells the sum. */
    pid = start_process(sleep_and_dump_core);
    KCHECK_EQ(do_sys_wait(&pid, &status, 0, &all), 0);
    KCHECK_EQ(getrusage1(curlwp->l_proc, RUSAGE_CHILDREN, &later), 0);
    KCHECK_EQ(later.ru_nvcsw - children.ru_nvcsw, all.ru_nvcsw);
}

KTEST(the_parent_is_told_how_a_child_ended_and_what_it_used)
{
    run_process(read_report);
}

static void leave_grandchildren(void *)
{
    for (unsigned i = 0; i < 3; i++)
        start_process(end_after, argument(2 * i));
    end_process(7);
}

static void adopt_orphans()
{
    const pid_t parent = start_process(leave_grandchildren);
    const pid_t self = curlwp->l_proc->p_pid;

    KCHECK_EQ(wait_for(P_PID, parent).status, 7 << 8);
    for (const proc &orphan : curlwp->l_proc->p_children)
        KCHECK_EQ(orphan.p_ppid, self);
    for (unsigned i = 0; i < 3; i++)
        KCHECK_EQ(wait_for(P_ALL, 0).error, 0);
    KCHECK_EQ(wait_for(P_ALL, 0).error, ECHILD);
}

KTEST(children_without_parents_go_to_process_1)
{
    run_process(adopt_orphans);
}

static constinit kmutex gate_lock = {};
static constinit kcondvar gate = {};
static constinit bool gate_open = false;

static void wait_at_gate(void *code)
{
    {
        mutex_guard guard(gate_lock);
        while (!gate_open)
            cv_wait(&gate, &gate_lock);
    }
    end_process(number(code) & 0xff, number(code) >> 8);
}

static void open_gate(bool open)
{
    mutex_guard guard(gate_lock);
    gate_open = open;
    cv_broadcast(&gate);
}

static void choose_children()
{
    cv_init(&gate, "gate");
    open_gate(false);
    const pid_t child = start_process(wait_at_gate, argument(5));
    const pid_t silent = start_process(wait_at_gate, argument(SIGTERM << 8), 0, 0);
    const int group = curlwp->l_proc->p_pgrp->pg_id;

    const struct {
        int idtype, id, options, error;
    } refused[] = {
        {P_ALL, 0, 0, EINVAL},
        {P_ALL, 0, WNOHANG, EINVAL},
        {P_ALL, 0, WEXITED | 0x80, EINVAL},
        {P_PID, 1, WEXITED | WNOHANG, ECHILD},
        {P_PID, INT32_MIN, WEXITED | WNOHANG, ECHILD},
        {P_PGID, INT32_MIN, WEXITED | WNOHANG, ECHILD},
        {P_PGID, group + 1, WEXITED | WNOHANG, ECHILD},
        {P_UID, 1, WEXITED | WNOHANG, ECHILD},
        {3, child, WEXITED | WNOHANG, ECHILD},
        {P_PID, silent, WEXITED | WNOHANG, ECHILD}, /* ends without SIGCHLD */
        {P_PID, child, WEXITED | WNOHANG | WALTSIG, ECHILD},
    };
    for (auto &r : refused)
        KCHECK_EQ(wait_for(r.idtype, r.id, r.options).error, r.error);

    /* There are such children, and they have nothing to tell. */
    const struct {
        int idtype, id, options;
    } nothing[] = {
        {P_ALL, 0, WEXITED},    {P_PID, child, WEXITED},
        {P_PGID, 0, WEXITED},   {P_PID, 0, WEXITED},
        {P_GID, 0, WEXITED},    {P_PID, silent, WEXITED | WALLSIG},
        {P_ALL, 0, WCONTINUED}, {P_ALL, 0, WSTOPPED | WTRAPPED},
    };
    for (auto &n : nothing) {
        const waited answer = wait_for(n.idtype, n.id, n.options | WNOHANG);
        KCHECK_EQ(answer.error, 0);
        KCHECK_EQ(answer.pid, 0);
        KCHECK_EQ(answer.status, 0);
    }

    open_gate(true);
    for (unsigned i = 0; i < 2; i++) {
        const waited seen = wait_for(P_ALL, 0, WEXITED | WNOWAIT);
        KCHECK_EQ(seen.pid, child);
        KCHECK_EQ(seen.status, 5 << 8);
    }
    KCHECK_EQ(wait_for(P_ALL, 0).pid, child);
    KCHECK_EQ(wait_for(P_ALL, 0).error, ECHILD);
    const waited last = wait_for(P_ALL, 0, WEXITED | WALTSIG);
    KCHECK_EQ(last.pid, silent);
    KCHECK_EQ(last.status, SIGTERM);
}

KTEST(a_wait_finds_the_children_that_it_asks_for)
{
    run_process(choose_children);
}

static constinit bool vfork_child_ended = false;

static void vfork_child(void *)
{
    lwp *parent = curlwp->l_proc->p_vforklwp;

    KCHECK(curlwp->l_proc->p_lflag & PL_PPWAIT);
    kpause("test", false, 5, nullptr);
    KCHECK_EQ(parent->l_wchan, &parent->l_waitcv);
    vfork_child_ended = true;
    end_process(0);
}

static void vfork_parent()
{
    vfork_child_ended = false;
    const pid_t child = start_process(vfork_child, nullptr, FORK_PPWAIT | FORK_SHAREVM);
    KCHECK(vfork_child_ended);
    KCHECK_EQ(wait_for(P_ALL, 0).pid, child);
}

KTEST(a_vfork_parent_waits_for_the_end_of_its_child)
{
    run_process(vfork_parent);
}

static proc *find(pid_t pid)
{
    mutex_guard guard(proc_lock);
    return proc_find(pid);
}

static void let_go_on(proc *p)
{
    mutex_guard guard(proc_lock);
    mutex_guard process_guard(*p->p_lock);
    lwp_unstop(p->p_lwps.first());
}

/* Stopped at its start, and again before its end; each stop is told once. */
static void watch_stops()
{
    proc *self = curlwp->l_proc;
    const int stopped = WSTOPPED | WEXITED;

    self->p_sflag |= PS_STOPFORK;
    const pid_t pid = start_process(end_after, argument(0));
    self->p_sflag &= ~PS_STOPFORK;
    proc *child = find(pid);

    KCHECK_EQ(wait_for(P_ALL, 0, WEXITED | WNOHANG).pid, 0);
    KCHECK_EQ(wait_for(P_ALL, 0, stopped | WNOWAIT).pid, pid);
    KCHECK_EQ(wait_for(P_ALL, 0, stopped).pid, pid);
    KCHECK_EQ(wait_for(P_ALL, 0, stopped | WNOHANG).pid, 0);
    KCHECK_EQ(self->p_nstopchild, 0u);

    child->p_sflag |= PS_STOPEXIT;
    let_go_on(child);
    const waited stop = wait_for(P_ALL, 0, stopped);
    KCHECK_EQ(stop.pid, pid);
    KCHECK_EQ(stop.status, 0x7f);
    let_go_on(child);
    KCHECK_EQ(wait_for(P_ALL, 0, stopped).status, 0);
    KCHECK_EQ(self->p_nstopchild, 0u);
}

KTEST(a_child_is_stopped_at_its_start_and_end_if_wanted)
{
    run_process(watch_stops);
}

static void loiter(void *)
{
    while ((curlwp->l_flag & LW_WEXIT) == 0)
        kpause("loiter", true, 3, nullptr);
    lwp_exit(curlwp);
}

/* Its first thread ends all others, wherever they are. */
static void end_with_threads(void *)
{
    for (unsigned i = 0; i < 4; i++) {
        lwp *l;
        KCHECK_EQ(lwp_create(curlwp, curlwp->l_proc,
                             {.entry = {.function = loiter},
                              .uarea = uvm_uarea_alloc(),
                              .flags = i % 2 * LWP_DETACHED},
                             &l),
                  0);
        lwp_start(l, 0);
    }
    KCHECK_EQ(chglwpcnt(0, 0), 4);
    kpause("test", false, 1, nullptr);
    end_process(3);
}

static void end_threads()
{
    const pid_t pid = start_process(end_with_threads);
    KCHECK_EQ(wait_for(P_PID, pid).status, 3 << 8);
    KCHECK_EQ(chglwpcnt(0, 0), 0);
}

KTEST(an_exit_ends_all_threads)
{
    run_process(end_threads);
}

/* In how many ticks the parent has run, which computes while a process with such a thread ends. */
static constinit volatile unsigned parents_ticks = 0;

static void wait_for_order()
{
    while ((curlwp->l_flag & LW_WEXIT) == 0)
        preempt_point();
    parents_ticks = 0;
}

/* Until the parent has had its turns, or for seconds. */
static void stay_in_long_call(void *)
{
    wait_for_order();
    for (const unsigned start = getticks(); parents_ticks < 20 && getticks() - start < 300;)
        preempt_point();
    lwp_exit(curlwp);
}

/* Just then a tick of the clock makes it less urgent than its parent. */
static void lose_turn(void *)
{
    curlwp->l_estcpu = 30000;
    wait_for_order();
    lwp_lock(curlwp);
    resetpriority(curlwp);
    lwp_unlock(curlwp);
    preempt();
    lwp_exit(curlwp);
}

static void end_with_thread(void *function)
{
    lwp *l;

    KCHECK_EQ(lwp_create(curlwp, curlwp->l_proc,
                         {.entry = {.function = reinterpret_cast<void (*)(void *)>(function)},
                          .uarea = uvm_uarea_alloc()},
                         &l),
              0);
    lwp_start(l, 0);
    kpause("test", false, 1, nullptr);
    end_process(0);
}

static void compute_until_end(void (*function)(void *))
{
    start_process(end_with_thread, reinterpret_cast<void *>(function));
    for (unsigned last = getticks(); wait_for(P_ALL, 0, WEXITED | WNOHANG).pid == 0;) {
        preempt_point();
        if (getticks() != last)
            parents_ticks = parents_ticks + 1;
        last = getticks();
    }
}

static void compute_beside_ends()
{
    compute_until_end(stay_in_long_call);
    KCHECK(parents_ticks >= 20);
    compute_until_end(lose_turn);
    KCHECK(parents_ticks < 5);
}

KTEST(threads_hurry_to_their_end_but_not_through_long_calls)
{
    run_process(compute_beside_ends);
}

/* What the process remembers of its actions is as they are. */
static void look_at_action(void *)
{
    const proc *p = curproc();
    const sigact_sigdesc &action = p->p_sigacts->sa_sigdesc[SIGUSR1];

    KCHECK(!sig_is_default(action) && sigismember(&p->p_sigctx.ps_sigcatch, SIGUSR1));
    KCHECK(p->p_flag & PK_CLDSIGIGN);
    end_process(0);
}

/* A fork has to wait, and meanwhile another thread changes what the process does with a signal. */
static void change_action_while_forking()
{
    constexpr vaddr_t CODE = 0x10000;
    const sys_rasctl_args sequence = {user_ptr<void>(CODE), 4, RAS_INSTALL};
    const struct sigaction caught = {.sa_handler = reinterpret_cast<void (*)(int)>(CODE)};
    const struct sigaction ignored = {.sa_handler = reinterpret_cast<void (*)(int)>(1)};
    proc *p = curproc();
    lwp *forker;

    KREQUIRE(sys_rasctl(curlwp, &sequence, nullptr) == 0);
    KREQUIRE(lwp_create(curlwp, p,
                        {.entry = {.function =
                                       [](void *) {
                                           start_process(look_at_action);
                                           lwp_exit(curlwp);
                                       }},
                         .uarea = uvm_uarea_alloc(),
                         .flags = LWP_DETACHED},
                        &forker) == 0);
    {
        mutex_guard guard(p->p_auxlock);
        lwp_start(forker, 0);
        kpause("test", false, 3, nullptr);
        KCHECK_EQ(sigaction1(curlwp, SIGUSR1, &caught, nullptr, CODE, SIGTRAMP_SIGINFO), 0);
        KCHECK_EQ(sigaction1(curlwp, SIGCHLD, &ignored, nullptr, 0, 0), 0);
    }
    kpause("test", false, 3, nullptr);
    KCHECK_EQ(wait_for(P_ALL, 0).error, 0);
}

KTEST(a_child_has_the_actions_of_one_moment)
{
    run_process(change_action_while_forking);
}

static void become_nice(proc *parent, proc *)
{
    if (!(parent->p_traceflag & KTR_INHERIT))
        return; /* another one */
    const mutex_guard guard(*parent->p_lock);
    parent->p_traceflag = 0;
    sched_nice(parent, NZERO + 10);
}

/* What all of a family are told while one of them forks is for the child, too. */
static void change_family_while_forking()
{
    hook_entry *hook = forkhook_establish(become_nice);
    curproc()->p_traceflag = KTR_INHERIT;
    start_process([](void *) {
        KCHECK_EQ(curproc()->p_nice, NZERO + 10);
        KCHECK_EQ(curproc()->p_traceflag, 0);
        end_process(0);
    });
    forkhook_disestablish(hook);
    KCHECK_EQ(wait_for(P_ALL, 0).error, 0);
}

KTEST(a_child_is_as_nice_and_traced_as_its_parent)
{
    run_process(change_family_while_forking);
}

/* The signal was for all of the group, and did not find the child. */
static void fork_after_the_kill(void *)
{
    register_t result[2];

    send_signal(curproc()->p_pid, SIGKILL);
    KCHECK_EQ(fork1(curlwp, {.exit_signal = SIGCHLD, .entry = {.function = loiter}}, result),
              EINTR);
    lwp_userret(curlwp);
}

static void kill_parent()
{
    KCHECK_EQ(wait_for(P_PID, start_process(fork_after_the_kill)).status, SIGKILL);
}

KTEST(who_is_killed_has_no_more_children)
{
    run_process(kill_parent);
}

static void use_much(void *)
{
    kpause("test", false, 2, nullptr);
    curlwp->l_estcpu = 30000;
    end_process(0);
}

/* Its child is left to process 1; it still pays for what the child has used. */
static void disown(void *)
{
    curlwp->l_proc->p_flag |= PK_NOCLDWAIT;
    start_process(use_much);
    KCHECK_EQ(wait_for(P_ALL, 0).error, ECHILD);
    kpause("test", false, 2, nullptr);
    KCHECK(curlwp->l_estcpu > 10000);
    end_process(0);
}

/* Process 1 pays for orphans, who could stop everybody otherwise, but not for a disowned child. */
static void collect_disowned()
{
    const pid_t parent = start_process(disown);
    KCHECK(wait_for(P_ALL, 0).pid != parent);
    KCHECK(curlwp->l_estcpu < 10000);
    KCHECK_EQ(wait_for(P_ALL, 0).pid, parent);
    KCHECK_EQ(wait_for(P_ALL, 0).error, ECHILD);

    curlwp->l_estcpu = 0;
    start_process([](void *) {
        start_process(use_much);
        end_process(0);
    });
    KCHECK_EQ(wait_for(P_ALL, 0).error, 0);
    KCHECK(curlwp->l_estcpu < 10000);
    KCHECK_EQ(wait_for(P_ALL, 0).error, 0);
    KCHECK(curlwp->l_estcpu > 10000);
}

KTEST(a_parent_may_leave_its_zombies_to_process_1)
{
    run_process(collect_disowned);
}

static void clone_arguments()
{
    const struct {
        int flags, error;
    } refused[] = {
        {CLONE_PTRACE | 20, EINVAL},
        {CLONE_SIGHAND | 20, EINVAL},
        {NSIG, EINVAL},
        {0xff, EINVAL},
    };
    for (auto &r : refused) {
        const sys___clone_args arguments = {r.flags, nullptr};
        register_t result[2];
        KCHECK_EQ(sys___clone(curlwp, &arguments, result), r.error);
    }
}

KTEST(clone_refuses_what_does_not_go_together)
{
    clone_arguments();
}

static void fill_table()
{
    const int before = maxproc;
    register_t result[2];

    maxproc = nprocs + 2;
    const pid_t last = start_process(end_after, argument(0));
    KCHECK_EQ(fork1(curlwp, {.entry = {.function = end_after, .argument = argument(0)}}, result),
              EAGAIN);
    maxproc = before;
    KCHECK_EQ(wait_for(P_ALL, 0).pid, last);
    KCHECK_EQ(chgproccnt(0, 0), int(nprocs));
}

KTEST(a_full_table_refuses_a_fork_and_counts_nothing)
{
    run_process(fill_table);
}
