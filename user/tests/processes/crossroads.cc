/*
 * Two kinds of processes whose threads do whatever comes to mind with signals, at random. Families
 * fork, vfork, run programs, and signal, suspend and trace each other: whatever they are at,
 * SIGKILL ends every one of them soon. And one process at a time only sleeps in all ways that there
 * are, while its parent stops, continues, debugs and signals it: each change is told once, and no
 * signal is lost.
 */
#include "children.h"
#include "random.h"
#include "threads.h"
#include "traced.h"
#include <errno.h>
#include <poll.h>
#include <sys/mman.h>
#include <sys/random.h>
#include <sys/select.h>

constexpr int FAMILIES = 8, SLEEPERS = 1, CHILDREN = 10, THREADS = 4;

static thread threads[THREADS];

/* All who have not run another program since can see it. */
static struct shared {
    int births;  /* how many processes a family may still make */
    int handled; /* signals that a sleeper's handler got */
    int steps;   /* of its threads */
} *shared;

/* Any number as good as another; threads and processes go ways of their own. */
static unsigned seed;

static int call(int number, unsigned a = 0, unsigned b = 0, unsigned c = 0, unsigned d = 0)
{
    return thread_call(number, a, b, c, d);
}

static int any_signal(unsigned &state)
{
    static constexpr int often[] = {SIGSTOP, SIGCONT, SIGTSTP, SIGUSR1, SIGCHLD, SIGTTIN, 40};
    if (next_below(state, 4) != 0)
        return often[next_below(state, 7)];
    const int sig = 1 + next_below(state, NSIG - 1);
    return sig == SIGKILL && next_below(state, 4) != 0 ? SIGUSR2 : sig;
}

static sigset_t any_signals(unsigned &state)
{
    sigset_t set = {};
    for (int i = next_below(state, 3) * 8; i > 0; i--)
        sigaddset(&set, any_signal(state));
    return set;
}

/* A process of the family, more or less. */
static pid_t any_process(unsigned &state)
{
    const pid_t first = call(SYS_getpgrp), pid = first + next_below(state, 2 * CHILDREN);
    return call(SYS_getpgid, pid) == first ? pid : first;
}

static void live(unsigned state);

static void wait_with_mask(unsigned &state)
{
    const timespec limit = {0, int(1 + next_below(state, 30)) * 1000000};
    const sigset_t set = any_signals(state);
    thread_call(SYS_pselect, 0, nullptr, nullptr, nullptr, &limit, &set);
}

/* The same program, to live as it likes, in this process or in a new one. */
static void run_program(unsigned &state, bool spawn = false)
{
    char number[9] = {};
    for (char &digit : number)
        digit = &digit == &number[8] ? '\0' : char('a' + next_below(state, 16));
    const char *const arguments[] = {"crossroads", number, nullptr};
    if (spawn)
        thread_call(SYS_posix_spawn, nullptr, "/bin/crossroads", nullptr, nullptr, arguments,
                    arguments + 2);
    else
        thread_call(SYS_execve, "/bin/crossroads", arguments, arguments + 2);
}

/* In the memory of a parent that waits, or not any more. */
[[noreturn]] static void live_in_vfork(unsigned state)
{
    if (next_below(state, 4) == 0)
        call(SYS_ptrace, PT_TRACE_ME);
    for (int i = next_below(state, 4); i > 0; i--) {
        call(SYS_kill, call(SYS_getpid), any_signal(state));
        wait_with_mask(state);
    }
    if (next_below(state, 2) == 0)
        run_program(state);
    _exit(0);
}

static void make_process(unsigned &state)
{
    if (!shared || __atomic_fetch_sub(&shared->births, 1, __ATOMIC_SEQ_CST) <= 0)
        return;
    const unsigned its_state = state ^ 0x5bd1e995;
    if (next_below(state, 4) == 0) {
        run_program(state, true);
    } else if (next_below(state, 2) == 0) {
        if (vfork() == 0)
            live_in_vfork(its_state);
    } else if (call(SYS_fork) == 0) {
        live(its_state);
    }
}

/* For a while, or until the end of either. */
static void debug(unsigned &state)
{
    const pid_t pid = any_process(state);
    if (call(SYS_ptrace, PT_ATTACH, pid) != 0)
        return;
    for (int i = next_below(state, 30); i >= 0; i--) {
        static constexpr int requests[] = {PT_CONTINUE, PT_CONTINUE_TO_CALL, PT_STOP, PT_DUMP_CORE,
                                           PT_DETACH};
        int status;
        const int options = next_below(state, 2) ? 0 : WNOHANG;
        thread_call(SYS___wait450, pid, &status, options, nullptr);
        unsigned events = next_below(state, 64);
        thread_call(SYS_ptrace, PT_SET_EVENTS, pid, &events, sizeof(events));
        if (next_below(state, 8) == 0)
            call(SYS_ptrace, PT_SUSPEND, pid);
        const int request = requests[next_below(state, i == 0 ? 5 : 3)];
        const int sig = next_below(state, 3) == 0 ? any_signal(state) : 0;
        call(SYS_ptrace, request, pid, request == PT_DUMP_CORE ? 0 : PT_HERE, sig);
    }
}

static void any_deed(unsigned &state)
{
    const timespec moment = {0, int(next_below(state, 20) * 1000000)};
    thread &other = threads[next_below(state, THREADS)];
    int status;

    switch (next_below(state, 24)) {
    case 0:
    case 1:
        thread_call(SYS_nanosleep, &moment, nullptr);
        break;
    case 2:
        for (int i = next_below(state, 2000); i > 0; i--)
            call(SYS_getppid);
        break;
    case 3: {
        const sigset_t set = any_signals(state);
        thread_call(SYS_sigprocmask, SIG_SETMASK, &set, nullptr);
        break;
    }
    case 4:
    case 5:
        wait_with_mask(state);
        break;
    case 6:
    case 7:
        make_process(state);
        break;
    case 8:
        call(SYS__lwp_suspend, other.id);
        break;
    case 9:
    case 10:
    case 11:
        call(SYS__lwp_continue, other.id);
        break;
    case 12:
        call(SYS__lwp_kill, other.id, any_signal(state));
        break;
    case 13:
        call(SYS_kill, call(SYS_getpid), any_signal(state));
        break;
    case 14:
        call(SYS_kill, any_process(state), any_signal(state));
        break;
    case 15:
        call(SYS_kill, 0, any_signal(state));
        break;
    case 16:
        thread_call(SYS___wait450, -1, &status, WNOHANG | WUNTRACED | WCONTINUED, nullptr);
        break;
    case 17:
        if (next_below(state, 4) == 0)
            run_program(state);
        break;
    case 18:
    case 19: {
        struct sigaction action = {};
        action.sa_handler = next_below(state, 4)   ? [](int) {}
                            : next_below(state, 2) ? SIG_DFL
                                                   : SIG_IGN;
        action.sa_flags = next_below(state, 2) * SA_RESTART;
        action.sa_mask = any_signals(state);
        sigaction(any_signal(state), &action, nullptr);
        break;
    }
    case 20:
        debug(state);
        break;
    case 21:
        if (this_thread() && next_below(state, 4) == 0)
            call(SYS__lwp_exit);
        break;
    case 22:
        if (next_below(state, 10) == 0)
            call(SYS_exit, 0);
        break;
    case 23: {
        const sigset_t set = any_signals(state);
        thread_call(SYS_sigtimedwait, &set, nullptr, &moment);
        break;
    }
    }
}

static void live_as_thread(int number)
{
    unsigned state = seed + number * 77 + 1;
    for (;;)
        any_deed(state);
}

static void live(unsigned state)
{
    seed = state;
    for (int sig = 1; sig < NSIG; sig++)
        if (next_below(state, 3) != 0)
            signal(sig, [](int) {});
    for (int i = 0; i < THREADS; i++)
        if (next_below(state, 2) == 0)
            start_thread(&threads[i], live_as_thread, i);
    for (;;)
        any_deed(state);
}

/* True when nobody has the other end of the pipe any more. */
static bool ends_soon(int pipe)
{
    pollfd fd = {pipe, POLLIN, 0};
    return poll(&fd, 1, 1000) == 1;
}

static void let_family_live(unsigned &state)
{
    int life[2];
    CHECK(pipe(life) == 0);
    shared->births = CHILDREN;
    const pid_t root = started(fork());
    if (root == 0) {
        setpgid(0, 0);
        close(life[0]);
        live(next_below(state, ~0u) | 1);
    }
    setpgid(root, root);
    close(life[1]);
    for (int i = next_below(state, 20); i >= 0; i--) {
        sleep_a_moment(next_below(state, 30));
        kill(next_below(state, 2) ? -root : root, any_signal(state));
    }
    kill(-root, SIGKILL);
    CHECK(ends_soon(life[0]));
    CHECK(waitpid(root, nullptr, 0) == root);
    close(life[0]);
}

/* --- The sleeper. --- */

constexpr int COUNTED = 40; /* each one of them counts, as there can be several */

static void block_counted(int how)
{
    sigset_t set = {};
    sigaddset(&set, COUNTED);
    thread_call(SYS_sigprocmask, how, &set, nullptr);
}

/* A child that sleeps in its parent's memory, and which the parent sleeps for. */
static void sleep_in_vfork(unsigned &state)
{
    const pid_t pid = vfork();
    if (pid == 0) {
        wait_with_mask(state);
        _exit(0);
    }
    while (thread_call(SYS___wait450, pid, nullptr, 0, nullptr) == -EINTR) {
    }
}

/* Always threads that come later, so that no two wait for each other. */
static void suspend_others(unsigned &state, int first)
{
    const int number = first + next_below(state, THREADS);
    if (number >= THREADS || thread_call(SYS__lwp_suspend, threads[number].id) != 0)
        return;
    wait_with_mask(state);
    thread_call(SYS__lwp_continue, threads[number].id);
}

static void sleep_somehow(unsigned &state, int number)
{
    const timespec moment = {0, int(1 + next_below(state, 20)) * 1000000};
    sigset_t others = {};

    switch (next_below(state, 6)) {
    case 0:
        thread_call(SYS_nanosleep, &moment, nullptr);
        break;
    case 1:
        wait_with_mask(state);
        break;
    case 2:
        block_counted(SIG_BLOCK);
        wait_with_mask(state);
        block_counted(SIG_UNBLOCK);
        break;
    case 3:
        sigaddset(&others, SIGUSR1);
        thread_call(SYS_sigtimedwait, &others, nullptr, &moment);
        break;
    case 4:
        sleep_in_vfork(state);
        break;
    case 5:
        suspend_others(state, number + 1);
        break;
    }
    __atomic_fetch_add(&shared->steps, 1, __ATOMIC_SEQ_CST);
}

static void sleep_as_thread(int number)
{
    unsigned state = (seed + number * 77 + load(shared->steps) * 7919) | 1;
    /* The last one ends soon, and another one takes its place. */
    for (int i = 0; number < THREADS - 1 || i < 3; i++)
        sleep_somehow(state, number);
}

[[noreturn]] static void sleep_for_ever(unsigned state)
{
    seed = state;
    signal(COUNTED, [](int) { __atomic_fetch_add(&shared->handled, 1, __ATOMIC_SEQ_CST); });
    for (int i = 0; i < THREADS; i++)
        start_thread(&threads[i], sleep_as_thread, i);
    for (;;) {
        while (join_thread(&threads[THREADS - 1]) != 0) {
        }
        start_thread(&threads[THREADS - 1], sleep_as_thread, THREADS - 1);
    }
}

/* --- Its parent. --- */

static int sent;

static void send_some(pid_t pid, unsigned &state)
{
    for (int i = next_below(state, 8); i >= 0; i--, sent++)
        CHECK(kill(pid, COUNTED) == 0);
}

template <class Condition>
static bool soon(Condition condition)
{
    for (int i = 0; i < 100; i++) {
        if (condition())
            return true;
        sleep_milliseconds(10);
    }
    return false;
}

static bool goes_on()
{
    const int before = load(shared->steps);
    return soon([=] { return load(shared->handled) == sent && load(shared->steps) != before; });
}

/* What has changed, and that it was told but once. */
static bool tells(pid_t pid, int wanted)
{
    constexpr int all = WUNTRACED | WCONTINUED | WNOHANG;
    int status = 0;
    return soon([&] { return waitpid(pid, &status, all) == pid; }) && status == wanted &&
           waitpid(pid, &status, all) == 0;
}

static void stop_for_a_while(pid_t pid, unsigned &state)
{
    const int sig = next_below(state, 2) ? SIGSTOP : SIGTSTP;
    kill(pid, sig);
    CHECK(tells(pid, W_STOPCODE(sig)));
    const int steps = load(shared->steps);
    send_some(pid, state);
    sleep_milliseconds(next_below(state, 30));
    CHECK(load(shared->steps) == steps);
    kill(pid, SIGCONT);
    CHECK(tells(pid, W_CONTINUED));
}

/* All that the process stops for is passed on, until it stops for this; or until it is time. */
static bool debug_until(const traced &process, int wanted)
{
    return soon([&] {
        int status;
        while (waitpid(process.pid(), &status, WNOHANG) == process.pid()) {
            if (!WIFSTOPPED(status) || WSTOPSIG(status) == wanted)
                return WIFSTOPPED(status);
            process.go_on(WSTOPSIG(status));
        }
        return wanted == 0 && load(shared->handled) == sent;
    });
}

static void debug_for_a_while(pid_t pid, unsigned &state)
{
    const traced process(pid);
    CHECK(process.ask(PT_ATTACH) == 0 && debug_until(process, SIGSTOP));
    CHECK(process.go_on() == 0);
    send_some(pid, state);
    CHECK(debug_until(process, 0));
    CHECK(process.ask(PT_STOP) == 0 && debug_until(process, SIGSTOP));
    send_some(pid, state);
    CHECK(process.ask(PT_DETACH, PT_HERE) == 0);
}

static void disturb_sleeper(unsigned &state)
{
    timespec begin, end;
    rusage used;
    sent = shared->handled = 0;
    clock_gettime(CLOCK_MONOTONIC, &begin);
    const pid_t pid = started(fork());
    if (pid == 0) {
        setpgid(0, 0); /* so that somebody guards it, and a terminal may stop it */
        sleep_for_ever(next_below(state, ~0u) | 1);
    }
    sleep_milliseconds(50);
    for (int i = 0; i < 20; i++) {
        switch (next_below(state, 3)) {
        case 0:
            send_some(pid, state);
            break;
        case 1:
            stop_for_a_while(pid, state);
            break;
        case 2:
            debug_for_a_while(pid, state);
            break;
        }
        if (!goes_on()) {
            print("sent ", sent, ", handled ", load(shared->handled));
            failed_checks++;
            break;
        }
    }
    kill(pid, SIGKILL);
    CHECK(wait4(pid, nullptr, 0, &used) == pid);
    clock_gettime(CLOCK_MONOTONIC, &end);
    CHECK(used.ru_utime.tv_sec + used.ru_stime.tv_sec <= (end.tv_sec - begin.tv_sec) / 2);
}

int main(int, char **arguments)
{
    /*
     * The test has the number of a round. All others are of a family, even if nested handlers have
     * run over the stack on which their arguments were.
     */
    if (!arguments[1] || arguments[1][0] < '1' || arguments[1][0] > '9') {
        unsigned state = 1;
        for (const char *digit = arguments[1]; digit && *digit; digit++)
            state = state * 16 + (*digit - 'a');
        live(state | 1);
    }
    shared = static_cast<struct shared *>(
        mmap(nullptr, 8192, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));

    unsigned state = 0;
    CHECK(getrandom(&state, sizeof(state), GRND_INSECURE) == sizeof(state));
    state |= 1;
    for (int i = 0; i < FAMILIES; i++)
        let_family_live(state);
    for (int i = 0; i < SLEEPERS; i++)
        disturb_sleeper(state);
    unlink("/crossroads.core");
    return failed_checks != 0;
}
