/* Signals: caught, blocked, waited for, fatal; and children that are stopped and go on. */
#include "check.h"
#include <errno.h>
#include <initializer_list>
#include <signal.h>
#include <sys/resource.h>
#include <sys/select.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

static const char *name_of(int signal)
{
    static constexpr struct {
        int number;
        const char *name;
    } names[] = {{SIGSEGV, "SIGSEGV"}, {SIGFPE, "SIGFPE"},   {SIGTERM, "SIGTERM"},
                 {SIGKILL, "SIGKILL"}, {SIGSTOP, "SIGSTOP"}, {SIGCONT, "SIGCONT"},
                 {SIGUSR1, "SIGUSR1"}, {SIGUSR2, "SIGUSR2"}, {SIGCHLD, "SIGCHLD"},
                 {SIGTSTP, "SIGTSTP"}, {SIGABRT, "SIGABRT"}, {SIGBUS, "SIGBUS"},
                 {SIGXCPU, "SIGXCPU"}};
    for (const auto &known : names)
        if (known.number == signal)
            return known.name;
    return "another signal";
}

static volatile int caught, last_signal;
static volatile pid_t sender;

static void note_signal(int signal, siginfo_t *info, void *)
{
    caught = caught + 1;
    last_signal = signal;
    sender = info->si_pid;
}

static void handle(int signal, void (*handler)(int, siginfo_t *, void *), int flags = 0)
{
    struct sigaction action = {};
    action.sa_sigaction = handler;
    action.sa_flags = SA_SIGINFO | flags;
    sigemptyset(&action.sa_mask);
    CHECK(sigaction(signal, &action, nullptr) == 0);
}

static void set_default(int signal)
{
    struct sigaction action = {};
    action.sa_handler = SIG_DFL;
    CHECK(sigaction(signal, &action, nullptr) == 0);
}

static void catch_and_block()
{
    sigset_t set, old, pending;

    handle(SIGUSR1, note_signal);
    handle(SIGUSR2, note_signal);
    CHECK(kill(getpid(), SIGUSR1) == 0);
    CHECK(caught == 1 && last_signal == SIGUSR1 && sender == getpid());

    sigemptyset(&set);
    sigaddset(&set, SIGUSR1);
    sigaddset(&set, SIGKILL); /* cannot be blocked, and nobody minds */
    CHECK(sigprocmask(SIG_BLOCK, &set, &old) == 0);
    CHECK(!sigismember(&old, SIGUSR1));
    kill(getpid(), SIGUSR1);
    kill(getpid(), SIGUSR1); /* as good as one */
    CHECK(caught == 1);
    CHECK(sigpending(&pending) == 0);
    CHECK(sigismember(&pending, SIGUSR1) && !sigismember(&pending, SIGUSR2));
    kill(getpid(), SIGUSR2);
    CHECK(caught == 2 && last_signal == SIGUSR2);

    CHECK(sigsuspend(&old) == -1 && errno == EINTR);
    CHECK(caught == 3 && last_signal == SIGUSR1);
    CHECK(sigprocmask(SIG_SETMASK, nullptr, &set) == 0);
    CHECK(sigismember(&set, SIGUSR1) && !sigismember(&set, SIGKILL));

    kill(getpid(), SIGUSR1);
    CHECK(caught == 3);
    CHECK(sigprocmask(SIG_SETMASK, &old, nullptr) == 0);
    CHECK(caught == 4);
    print("caught ", caught, " signals");

    struct sigaction action = {};
    action.sa_handler = SIG_IGN;
    CHECK(sigaction(SIGKILL, &action, nullptr) == -1 && errno == EINVAL);
    CHECK(sigaction(SIGUSR1, &action, nullptr) == 0);
    kill(getpid(), SIGUSR1);
    CHECK(caught == 4);
    CHECK(kill(getpid(), 0) == 0);
    CHECK(kill(getpid(), 1000) == -1 && errno == EINVAL);
    CHECK(kill(getpid(), -1) == -1 && errno == EINVAL);
}

/* How a child ends that does nothing but this. */
static void die_of(const char *what, void (*deed)())
{
    int status = 0;
    const pid_t pid = started(fork());
    if (pid == 0) {
        deed();
        _exit(0);
    }
    CHECK(waitpid(pid, &status, 0) == pid);
    if (WIFSIGNALED(status))
        print(what, ": ", name_of(WTERMSIG(status)));
    else
        print(what, ": status ", status);
}

static volatile int zero = 0;
static volatile int *volatile nowhere = reinterpret_cast<int *>(16);

[[gnu::noinline]] static int overrun(volatile char *outer)
{
    volatile char space[1000];
    space[0] = outer[0] + 1;
    return zero == 0 ? overrun(space) + space[0] : 0;
}

static void overrun_stack()
{
    volatile char start = 0;
    overrun(&start);
}

static const int constant = 5;

static void fatal_signals()
{
    die_of("nothing", [] {});
    die_of("kill", [] { kill(getpid(), SIGKILL); });
    die_of("terminate", [] { kill(getpid(), SIGTERM); });
    die_of("abort", [] { kill(getpid(), SIGABRT); });
    die_of("stack overrun", overrun_stack);
    die_of("store to nowhere", [] { *nowhere = 1; });
    die_of("store to a constant", [] { *const_cast<volatile int *>(&constant) = 1; });
    die_of("division by 0", [] {
        zero = 10 / zero;
#ifdef __aarch64__ /* there, that is 0 and no signal comes */
        kill(getpid(), SIGFPE);
#endif
    });
    die_of("jump to nowhere", [] { reinterpret_cast<void (*)()>(64)(); });
    die_of("too much time", [] {
        const rlimit limit = {1, 10};
        CHECK(setrlimit(RLIMIT_CPU, &limit) == 0);
        while (zero == 0) {
        }
    });
    die_of("blocked, but fatal", [] {
        sigset_t all;
        sigfillset(&all);
        sigprocmask(SIG_SETMASK, &all, nullptr);
        *nowhere = 1;
    });
}

/* A handler on a stack of its own can tell of an overrun. */
static void survive_overrun()
{
    die_of("overrun with a handler", [] {
        static char other_stack[65536];
        stack_t stack = {};
        stack.ss_sp = reinterpret_cast<decltype(stack.ss_sp)>(other_stack);
        stack.ss_size = sizeof(other_stack);
        CHECK(sigaltstack(&stack, nullptr) == 0);
        handle(
            SIGSEGV,
            [](int, siginfo_t *info, void *) {
                char here;
                print("on the other stack: ",
                      &here >= other_stack && &here < other_stack + sizeof(other_stack));
                print("an address: ", info->si_addr != 0);
                print("nothing is there: ", info->si_code == SEGV_MAPERR);
                set_default(SIGSEGV);
            },
            SA_ONSTACK);
        overrun_stack();
    });
}

static void stop_and_continue()
{
    int status = 0;
    const int before = caught;
    handle(SIGCHLD, note_signal, SA_NOCLDSTOP);
    const pid_t pid = started(fork());
    if (pid == 0)
        for (;;) {
            timespec second = {1, 0};
            nanosleep(&second, nullptr);
        }

    for (int i = 0; i < 3; i++) {
        CHECK(kill(pid, SIGSTOP) == 0);
        CHECK(waitpid(pid, &status, WUNTRACED) == pid);
        CHECK(WIFSTOPPED(status) && !WIFEXITED(status) && !WIFSIGNALED(status));
        print("stopped by ", name_of(WSTOPSIG(status)));
        CHECK(waitpid(pid, &status, WUNTRACED | WNOHANG) == 0);
        CHECK(kill(pid, SIGCONT) == 0);
        CHECK(waitpid(pid, &status, WCONTINUED) == pid);
        CHECK(WIFCONTINUED(status));
        print("continued");
    }
    CHECK(caught == before);
    set_default(SIGCHLD);
    /* Killed while it is stopped. */
    CHECK(kill(pid, SIGSTOP) == 0);
    CHECK(waitpid(pid, &status, WUNTRACED) == pid && WIFSTOPPED(status));
    CHECK(kill(pid, SIGTERM) == 0);
    CHECK(waitpid(pid, &status, WUNTRACED | WNOHANG) == 0);
    CHECK(kill(pid, SIGCONT) == 0);
    CHECK(waitpid(pid, &status, 0) == pid);
    print("ended by ", name_of(WTERMSIG(status)));
    CHECK(kill(pid, 0) == -1 && errno == ESRCH);
}

static void interrupted_calls()
{
    const timespec moment = {0, 200000000}, long_time = {5, 0};

    for (int flags : {0, int(SA_RESTART)}) {
        int status;
        handle(SIGUSR1, note_signal, flags);
        const pid_t pid = started(fork());
        if (pid == 0) {
            nanosleep(&moment, nullptr);
            kill(getppid(), SIGUSR1);
            nanosleep(&moment, nullptr);
            _exit(7);
        }
        int result = waitpid(pid, &status, 0);
        if (result == -1 && errno == EINTR) {
            print("interrupted");
            result = waitpid(pid, &status, 0);
        }
        CHECK(result == pid && WEXITSTATUS(status) == 7);
    }

    /* What is left of a sleep. */
    timespec rest = {};
    handle(SIGCHLD, note_signal);
    const pid_t pid = started(fork());
    if (pid == 0) {
        nanosleep(&moment, nullptr);
        _exit(0);
    }
    CHECK(nanosleep(&long_time, &rest) == -1 && errno == EINTR);
    CHECK(last_signal == SIGCHLD && sender == pid);
    print("some seconds were left: ", rest.tv_sec == 4);
    set_default(SIGCHLD);

    /* A limit is the program's: what is left of it is told to nobody. */
    sigset_t none;
    timespec limit = {5, 0};
    sigemptyset(&none);
    handle(SIGUSR1, note_signal);
    const pid_t waker = started(fork());
    if (waker == 0) {
        nanosleep(&moment, nullptr);
        kill(getppid(), SIGUSR1);
        _exit(0);
    }
    CHECK(sigtimedwait(&none, nullptr, &limit) == -1 && errno == EINTR && limit.tv_sec == 5);
    CHECK(waitpid(waker, nullptr, 0) == waker);
    CHECK(waitpid(pid, nullptr, 0) == pid);
}

/* A signal that does nothing by itself here can be waited for, once it is blocked. */
static void wait_for_signals()
{
    const timespec moment = {0, 30000000}, limit = {2, 0};

    for (int signal : {SIGCHLD, SIGCONT, SIGTSTP}) {
        sigset_t set, old;
        siginfo_t info;

        sigemptyset(&set);
        sigaddset(&set, signal);
        CHECK(sigprocmask(SIG_BLOCK, &set, &old) == 0);
        const pid_t pid = started(fork());
        if (pid == 0) {
            if (signal != SIGCHLD)
                kill(getppid(), signal);
            _exit(0);
        }
        nanosleep(&moment, nullptr);
        print(name_of(sigtimedwait(&set, &info, &limit)), " has come");
        CHECK(waitpid(pid, nullptr, 0) == pid);
        CHECK(sigprocmask(SIG_SETMASK, &old, nullptr) == 0);
    }
}

/* The end of a process does not wait for others, but one that is blocked is no end. */
static void stay_nice()
{
    int status;
    const pid_t pid = started(fork());
    if (pid == 0) {
        sigset_t set;
        sigemptyset(&set);
        sigaddset(&set, SIGTERM);
        sigprocmask(SIG_BLOCK, &set, nullptr);
        CHECK(setpriority(PRIO_PROCESS, 0, 19) == 0 && kill(getpid(), SIGTERM) == 0);
        _exit(getpriority(PRIO_PROCESS, 0));
    }
    CHECK(waitpid(pid, &status, 0) == pid && WIFEXITED(status) && WEXITSTATUS(status) == 19);
}

/* Who is to go on need not stop any more. */
static void continue_before_a_stop()
{
    sigset_t set, old;

    handle(SIGTSTP, note_signal);
    handle(SIGCONT, note_signal);
    sigemptyset(&set);
    sigaddset(&set, SIGTSTP);
    CHECK(sigprocmask(SIG_BLOCK, &set, &old) == 0);
    const int before = caught;
    CHECK(kill(getpid(), SIGTSTP) == 0 && kill(getpid(), SIGCONT) == 0);
    CHECK(sigprocmask(SIG_SETMASK, &old, nullptr) == 0);
    CHECK(caught == before + 1 && last_signal == SIGCONT);
    set_default(SIGTSTP);
    set_default(SIGCONT);
}

/* The mask of a wait ends with it, also when the process is stopped before it sees the result. */
static void stop_after_a_wait()
{
    int fds[2], status;

    CHECK(pipe(fds) == 0 && write(fds[1], "", 1) == 1);
    const pid_t pid = started(fork());
    if (pid == 0) {
        sigset_t set, none;
        fd_set files;

        sigemptyset(&none);
        sigemptyset(&set);
        sigaddset(&set, SIGTSTP);
        CHECK(setpgid(0, 0) == 0 && sigprocmask(SIG_BLOCK, &set, nullptr) == 0);
        CHECK(kill(getpid(), SIGTSTP) == 0);
        FD_ZERO(&files);
        FD_SET(fds[0], &files);
        CHECK(pselect(fds[0] + 1, &files, nullptr, nullptr, nullptr, &none) == 1);
        CHECK(sigprocmask(SIG_BLOCK, nullptr, &set) == 0 && sigismember(&set, SIGTSTP));
        _exit(failed_checks);
    }
    while (waitpid(pid, &status, WUNTRACED) == pid && WIFSTOPPED(status))
        CHECK(kill(pid, SIGCONT) == 0);
    CHECK(WIFEXITED(status) && WEXITSTATUS(status) == 0);
    close(fds[0]);
    close(fds[1]);
}

/* While a handler runs on a stack, that one cannot be exchanged. */
static void exchange_stacks()
{
    alignas(8) static char stacks[2][16384];
    static bool refused;
    const auto stack = [](int i) {
        stack_t result = {};
        result.ss_sp = decltype(result.ss_sp)(stacks[i]);
        result.ss_size = sizeof(stacks[i]);
        return result;
    };
    static stack_t other;
    const stack_t first = stack(0);
    other = stack(1);

    CHECK(sigaltstack(&first, nullptr) == 0);
    handle(
        SIGUSR1,
        [](int, siginfo_t *, void *) {
            refused = sigaltstack(&other, nullptr) == -1 && errno == EPERM;
        },
        SA_ONSTACK);
    CHECK(kill(getpid(), SIGUSR1) == 0);
    CHECK(refused);
    CHECK(sigaltstack(&other, nullptr) == 0);
    other.ss_flags = SS_DISABLE;
    CHECK(sigaltstack(&other, nullptr) == 0);
}

/* An interpreter goes on after an overrun: its handler jumps out, and the next one finds room. */
static void jump_out_of_handlers()
{
    static char other_stack[65536];
    static void *place[5];
    static volatile int overruns;
    stack_t stack = {}, now;
    stack.ss_sp = reinterpret_cast<decltype(stack.ss_sp)>(other_stack);
    stack.ss_size = sizeof(other_stack);
    CHECK(sigaltstack(&stack, nullptr) == 0);
    handle(
        SIGSEGV,
        [](int, siginfo_t *, void *) {
            overruns = overruns + 1;
            __builtin_longjmp(place, 1);
        },
        SA_ONSTACK | SA_NODEFER);
    if (__builtin_setjmp(place) == 0 || overruns < 3)
        overrun_stack();
    CHECK(sigaltstack(nullptr, &now) == 0 && now.ss_flags == 0);
    stack.ss_flags = SS_DISABLE;
    CHECK(sigaltstack(&stack, nullptr) == 0);
    set_default(SIGSEGV);
}

int main()
{
    catch_and_block();
    wait_for_signals();
    stay_nice();
    exchange_stacks();
    continue_before_a_stop();
    stop_after_a_wait();
    fatal_signals();
    survive_overrun();
    die_of("overruns with a handler that jumps", jump_out_of_handlers);
    stop_and_continue();
    interrupted_calls();
    return failed_checks != 0;
}
