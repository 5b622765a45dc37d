/*
 * The rules between a debugger and a process that it traces: signals, who may do what, what remains
 * when one of them ends.
 */
#include "children.h"
#include "threads.h"
#include "traced.h"
#include <fcntl.h>
#include <initializer_list>
#include <spawn.h>
#include <string.h>
#include <sys/ktrace.h>
#include <sys/stat.h>

static constexpr int USER = 1000;

/* Counts the signals that its handler gets. */
static int handled[NSIG];

static void count_signal(int sig)
{
    handled[sig]++;
}

/* Raises all that there are, with handlers for those that can have one. */
static int raise_all()
{
    int count = 0;
    for (int sig = 1; sig < NSIG; sig++)
        if (sig != SIGKILL && sig != SIGSTOP)
            signal(sig, count_signal);
    for (int sig = 1; sig < NSIG; sig++)
        if (sig != SIGKILL)
            kill(getpid(), sig);
    for (int times : handled)
        count += times;
    return count;
}

static void see_every_signal()
{
    const traced child = start_traced(raise_all);
    sigset_t pass = {{~0u, ~0u, ~0u, ~0u}}, passed;

    /* Every second one is kept from the process. Those that stop it would leave it stopped. */
    int given = 0, last = 0;
    for (int sig = 1; sig < NSIG; sig++) {
        if (sig == SIGKILL)
            continue;
        const bool give = last % 2 == 0 && last != SIGTSTP && last != SIGTTOU;
        given += give && last;
        const int stop = child.next_stop(give ? last : 0);
        last = sig;
        if (stop != sig) {
            print("signal ", stop, " instead of ", sig);
            failed_checks++;
            break;
        }
        CHECK(child.reason()._signo == sig && child.reason()._reason._rt._pid == child.pid());
    }
    CHECK(child.next_stop() == ended_with(given) && given > 20);

    /* Those that are to pass do not stop it; but two can never pass. */
    const traced other = start_traced(raise_all);
    CHECK(other.ask(PT_SET_PASS, vaddr_t(&pass), sizeof(pass)) == 0);
    CHECK(other.ask(PT_GET_PASS, vaddr_t(&passed), sizeof(passed)) == 0);
    CHECK(!sigismember(&passed, SIGKILL) && !sigismember(&passed, SIGSTOP));
    CHECK(sigismember(&passed, SIGTRAP));
    CHECK(other.next_stop() == SIGSTOP);
    CHECK(other.next_stop() == ended_with(NSIG - 1 - 2));
}

/* The debugger makes another signal of the one that the process has stopped for. */
static int told_value = 0;

static int waits_for_value()
{
    struct sigaction action = {};
    action.sa_sigaction = [](int, siginfo_t *info, void *) {
        told_value = info->si_value.sival_int;
    };
    action.sa_flags = SA_SIGINFO;
    sigaction(SIGUSR2, &action, nullptr);
    kill(getpid(), SIGUSR1);
    return told_value;
}

static void replace_signal()
{
    for (const bool for_good : {false, true}) {
        const traced child = start_traced(waits_for_value);
        ptrace_siginfo record = {};
        CHECK(child.next_stop() == SIGUSR1);
        CHECK(child.ask(PT_GET_SIGINFO, &record) == 0);
        record.psi_siginfo._info._signo = SIGUSR2;
        record.psi_siginfo.si_value.sival_int = 42;
        CHECK(child.ask(PT_SET_SIGINFO, &record) == 0);
        CHECK(child.ask(for_good ? PT_DETACH : PT_CONTINUE, PT_HERE, SIGUSR2) == 0);
        CHECK(child.wait() == ended_with(42));
    }

    /* What the debugger says is shown to it, whether it makes sense or not. */
    const traced child = start_traced([] { return 0; });
    ptrace_siginfo record = {};
    ptrace_state state;
    record.psi_siginfo._info._signo = SIGTRAP;
    record.psi_siginfo._info._code = TRAP_CHLD;
    CHECK(child.ask(PT_SET_SIGINFO, &record) == 0);
    CHECK(child.ask(PT_GET_STATE, &state) == 0 && state.pe_other == 0);
    record.psi_siginfo._info._signo = NSIG;
    CHECK(child.ask(PT_SET_SIGINFO, &record) == EINVAL);
    CHECK(child.next_stop() == ended_with(0));
}

/* Signals about files are shown like others: those that are ignored, and each one that is new. */
static void see_news_of_files()
{
    const traced child = start_traced([] {
        int fds[2];
        sigset_t mask;
        CHECK(pipe(fds) == 0 && fcntl(fds[0], F_SETOWN, getpid()) == 0 &&
              fcntl(fds[0], F_SETFL, O_ASYNC) == 0);
        signal(SIGIO, SIG_IGN);
        write(fds[1], "x", 1);
        signal(SIGIO, count_signal);
        sigemptyset(&mask);
        sigaddset(&mask, SIGIO);
        sigprocmask(SIG_BLOCK, &mask, nullptr);
        kill(getpid(), SIGUSR1);
        write(fds[1], "x", 1);
        sigprocmask(SIG_UNBLOCK, &mask, nullptr);
        return handled[SIGIO];
    });
    CHECK(child.next_stop() == SIGIO && child.reason()._reason._poll._band != 0);
    CHECK(child.reason()._reason._poll._fd > 0);
    CHECK(child.next_stop() == SIGUSR1);
    /* The debugger makes one of it, which waits when the next one comes. */
    CHECK(child.next_stop(SIGIO) == SIGIO && child.reason()._reason._poll._band != 0);
    CHECK(child.next_stop(SIGIO) == ended_with(1));
}

/* A process that runs until somebody ends it. */
static pid_t start_sleeper(uid_t uid = 0)
{
    int ready[2];
    char byte;
    CHECK(pipe(ready) == 0);
    const pid_t pid = started(fork());
    if (pid == 0) {
        if (uid)
            setuid(uid);
        write(ready[1], "", 1);
        for (;;)
            pause();
    }
    CHECK(read(ready[0], &byte, 1) == 1);
    close(ready[0]);
    close(ready[1]);
    return pid;
}

/* One child of ours traces another one. What becomes of that when the debugger is gone? */
static void lose_debugger()
{
    int status;
    const pid_t bystander = start_sleeper(); /* nobody hangs up on it */
    CHECK(kill(bystander, SIGSTOP) == 0);
    CHECK(waitpid(bystander, &status, WUNTRACED) == bystander && WIFSTOPPED(status));
    for (const bool detaches : {true, false}) {
        const pid_t pid = start_sleeper();
        expect_success(in_child([=] {
            const traced process(pid);
            /* As a shell has it: then it looks after the other one's group. */
            CHECK(setpgid(0, 0) == 0);
            CHECK(process.ask(PT_ATTACH) == 0 && process.wait() == SIGSTOP);
            CHECK(waitpid(getppid(), nullptr, WNOHANG) == -1);
            if (detaches)
                CHECK(process.ask(PT_DETACH, PT_HERE) == 0);
        }));
        if (detaches) {
            CHECK(waitpid(pid, &status, WNOHANG) == 0);
            kill(pid, SIGTERM);
        }
        CHECK(waitpid(pid, &status, 0) == pid);
        CHECK(WIFSIGNALED(status) && WTERMSIG(status) == (detaches ? SIGTERM : SIGKILL));
    }
    end_child(bystander);
}

/* Who loses his parent while he is traced sees that he has another one. */
static void lose_parent()
{
    int pipe_ends[2];
    pid_t pid = 0;
    CHECK(pipe(pipe_ends) == 0);
    const pid_t parent = started(fork());
    if (parent == 0) {
        if (started(fork()) != 0)
            for (;;)
                pause();
        const pid_t before = getppid();
        pid = getpid();
        write(pipe_ends[1], &pid, sizeof(pid));
        _exit(!becomes_true([=] { return getppid() != before; }, 100));
    }
    CHECK(read(pipe_ends[0], &pid, sizeof(pid)) == sizeof(pid));
    close(pipe_ends[0]);
    close(pipe_ends[1]);
    const traced process(pid);
    CHECK(process.ask(PT_ATTACH) == 0 && process.wait() == SIGSTOP);
    end_child(parent);
    CHECK(process.next_stop() == ended_with(0));
}

/*
 * The debugger, whom nobody here waits for, ends after the process that it traced. Its parent hears
 * of that.
 */
static void wait_for_lent_child()
{
    int status;
    const pid_t pid = start_sleeper();
    expect_success(in_child([=] {
        if (started(fork()) != 0)
            return;
        const traced process(pid);
        CHECK(process.ask(PT_ATTACH) == 0 && process.wait() == SIGSTOP);
        CHECK(kill(pid, SIGKILL) == 0);
        sleep_milliseconds(200);
    }));
    CHECK(waitpid(pid, &status, 0) == pid && WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL);
}

/*
 * A debugger that does not want to hear of its children leaves them to their parent; or to process
 * 1 if it is that itself.
 */
static void trace_and_ignore()
{
    const pid_t pid = start_sleeper();
    expect_success(in_child([=] {
        const traced process(pid);
        signal(SIGCHLD, SIG_IGN);
        CHECK(process.ask(PT_ATTACH) == 0 && process.wait() == SIGSTOP);
        CHECK(process.ask(PT_KILL) == 0 && process.wait() == -ECHILD);
    }));
    CHECK(waitpid(pid, nullptr, WNOHANG) == pid);

    expect_success(in_child([] {
        signal(SIGCHLD, SIG_IGN);
        const pid_t pid = in_child([] { CHECK(ptrace(PT_TRACE_ME, 0, 0, 0) == 0); });
        CHECK(waitpid(pid, nullptr, 0) == -1 && errno == ECHILD);
    }));
}

static pid_t awaited;

static void wait_in_vain(int)
{
    CHECK(thread_call(SYS___wait450, awaited, nullptr, 0, nullptr) == -ECHILD);
}

/*
 * A thread waits for a child, and its process has that no more: another thread lets it go, or it
 * ends and nobody wants to hear of it. There is another child in any case.
 */
static void lose_awaited_child()
{
    const pid_t lent = start_sleeper();
    for (const bool detaches : {true, false}) {
        const pid_t pid = in_child([=] {
            static thread waiter;
            const pid_t other = start_sleeper();
            awaited = detaches ? lent : start_sleeper();
            if (detaches)
                CHECK(traced(lent).ask(PT_ATTACH) == 0 && traced(lent).wait() == SIGSTOP);
            else
                signal(SIGCHLD, SIG_IGN);
            start_thread(&waiter, wait_in_vain, 0);
            sleep_milliseconds(50);
            CHECK(detaches ? traced(lent).ask(PT_DETACH, PT_HERE) == 0
                           : kill(awaited, SIGKILL) == 0);
            join_thread(&waiter);
            kill(other, SIGKILL);
            waitpid(other, nullptr, 0);
        });
        int status = -1;
        CHECK(becomes_true([&] { return waitpid(pid, &status, WNOHANG) == pid; }, 100));
        CHECK(status == 0);
    }
    end_child(lent);
}

static const char fifo[] = "/tracing.fifo";

/* A thread waits for a child that the debugger has, and that finds no program. */
static int spawn_in_vain()
{
    static thread threads[2];
    const posix_spawn_file_actions_entry open_fifo = {
        FAE_OPEN, 30, {.fae_path = vaddr_t(fifo)}, O_RDONLY, 0};
    const posix_spawn_file_actions_entry entries[] = {open_fifo, {.fae_action = ~0u}};
    const posix_spawn_file_actions_t actions = {2, 2, vaddr_t(entries)};
    static const char *const arguments[] = {"tracing", nullptr};

    awaited = -1;
    start_thread(
        &threads[0],
        [](int) {
            sleep_milliseconds(50);
            wait_in_vain(0);
        },
        0);
    start_thread(
        &threads[1],
        [](int) {
            sleep_milliseconds(100);
            thread_call(SYS_open, fifo, O_WRONLY);
        },
        0);
    CHECK(posix_spawn(nullptr, "/bin/tracing", &actions, nullptr, arguments, arguments + 1) != 0);
    for (const thread &t : threads)
        join_thread(&t);
    return failed_checks;
}

static void trace_failing_spawn()
{
    const sigset_t all = {{~0u, ~0u, ~0u, ~0u}};
    const unsigned events = PTRACE_POSIX_SPAWN;
    CHECK(mkfifo(fifo, 0600) == 0);
    const traced child = start_traced(spawn_in_vain);
    CHECK(child.ask(PT_SET_EVENTS, &events) == 0);
    CHECK(child.ask(PT_SET_PASS, &all) == 0);
    CHECK(child.next_stop() == ended_with(0));
    CHECK(wait(nullptr) > 0);
    unlink(fifo);
}

/* What one debugger has asked for is not for the next one. */
static void change_debuggers()
{
    static int child_of_traced;
    static const sigset_t all = {{~0u, ~0u, ~0u, ~0u}};
    unsigned events = PTRACE_FORK;
    sigset_t pass = all;
    const traced first = start_traced([] {
        child_of_traced = start_sleeper();
        kill(getpid(), SIGSTOP);
        pause();
        return 0;
    });
    CHECK(first.ask(PT_SET_PASS, &all) == 0 && first.next_stop() == SIGSTOP);
    const traced second(int(first.read(vaddr_t(&child_of_traced))));
    CHECK(second.ask(PT_ATTACH) == 0 && second.wait() == SIGSTOP);
    CHECK(second.ask(PT_GET_PASS, &pass) == 0 && !sigismember(&pass, SIGUSR1));
    CHECK(second.ask(PT_KILL) == 0 && second.wait() == killed_by(SIGKILL));

    CHECK(first.ask(PT_SET_EVENTS, &events) == 0 && first.ask(PT_DETACH, PT_HERE) == 0);
    CHECK(first.ask(PT_ATTACH) == 0 && first.wait() == SIGSTOP);
    CHECK(first.ask(PT_GET_EVENTS, &events) == 0 && events == 0);
    CHECK(first.ask(PT_KILL) == 0 && first.wait() == killed_by(SIGKILL));
}

/* The child becomes its parent's parent, but only for the kernel. */
static void trace_parent()
{
    const pid_t parent = getpid();
    const pid_t pid = in_child([=] {
        const traced process(parent);
        CHECK(process.ask(PT_ATTACH) == 0 && process.wait() == SIGSTOP);
        /* Who looks for its ancestors finds an end. */
        const pid_t other = start_sleeper();
        CHECK(setpgid(other, other) == 0);
        CHECK(setpgid(parent, parent) == -1 && errno == ESRCH);
        CHECK(ktrace(nullptr, KTROP_CLEAR | KTRFLAG_DESCEND, KTR_SYSCALL, parent) == 0);
        end_child(other);
        CHECK(process.ask(PT_DETACH, PT_HERE) == 0);
    });
    expect_success(pid);
}

static int error_of(int request, pid_t pid, vaddr_t address = 0, int data = 0)
{
    return traced(pid).ask(request, address, data);
}

/* As a user's program, which the superuser has started. */
static void trace_as_user()
{
    const pid_t mine = start_sleeper();
    CHECK(getuid() == USER);
    CHECK(error_of(PT_ATTACH, getppid()) == EPERM && error_of(PT_ATTACH, 1) == EPERM);
    CHECK(error_of(PT_ATTACH, mine) == 0 && traced(mine).wait() == SIGSTOP);
    CHECK(error_of(PT_ATTACH, mine) == EBUSY);
    CHECK(error_of(PT_DETACH, mine, PT_HERE) == 0);
    CHECK(error_of(PT_CONTINUE, mine, PT_HERE) == EPERM);
    end_child(mine);

    /* A program that only the superuser may read. */
    const traced hidden = start_traced([] {
        const char *const arguments[] = {"hello", nullptr};
        return execve("/bin/hello", arguments, arguments + 1);
    });
    timespec used;
    CHECK(hidden.next_stop() == SIGTRAP);
    CHECK(clock_gettime(CLOCK_PROCESS_CPUTIME_BIT | hidden.pid(), &used) == 0);
    CHECK(hidden.ask(PT_GET_REGS, vaddr_t(&handled)) == EPERM);
    CHECK(hidden.ask(PT_CONTINUE, vaddr_t(&handled)) == EPERM);
    CHECK(hidden.ask(PT_KILL) == 0 && hidden.wait() == killed_by(SIGKILL));
}

static void ask_without_right()
{
    static const char *const arguments[] = {"tracing", "user", nullptr};
    static const char *const debugger[] = {"tracing", "debugger", nullptr};
    const pid_t sleeper = start_sleeper(), changed = start_sleeper(USER);
    CHECK(error_of(PT_ATTACH, getpid()) == EINVAL && error_of(PT_ATTACH, 29999) == ESRCH);
    CHECK(error_of(PT_ATTACH, 0) == EPERM);
    CHECK(error_of(PT_GET_REGS, sleeper, vaddr_t(&handled)) == EPERM);
    for (int request : {-1, 3, 6, 28, 32, 37, 0x7fffffff})
        CHECK(error_of(request, sleeper) == EINVAL);

    CHECK(chmod("/bin/hello", 0711) == 0);
    expect_success(in_child([=] {
        CHECK(setuid(USER) == 0);
        CHECK(error_of(PT_ATTACH, changed) == EPERM); /* it may still know what it learnt before */
        execve("/bin/tracing", arguments, arguments + 2);
        CHECK(!"started");
    }));
    CHECK(chmod("/bin/hello", 0755) == 0);
    /* A debugger may be one that he cannot read. */
    CHECK(chmod("/bin/tracing", 0711) == 0);
    expect_success(in_child([] {
        setuid(USER);
        execve("/bin/tracing", debugger, debugger + 2);
        CHECK(!"started");
    }));
    CHECK(chmod("/bin/tracing", 0755) == 0);
    /* One that stands still for its own debugger, and for nobody else. */
    const traced child = start_traced([] { return 0; });
    expect_success(in_child([=] {
        CHECK(child.go_on() == EBUSY && child.ask(PT_KILL) == EBUSY);
        CHECK(child.ask(PT_ATTACH) == EBUSY);
    }));
    CHECK(child.next_stop() == ended_with(0));
    end_child(sleeper);
    end_child(changed);
}

/* Neither side's addresses may lead into the kernel. */
static void ask_for_bad_memory()
{
    static unsigned char bytes[2 * 8192];
    constexpr unsigned top = 0x80000000;
    const traced child = start_traced([] { return 0; });

    for (vaddr_t address : {top, 0x80020000u, 0xc0000000u, 0xfffffffcu, top - 2}) {
        errno = 0;
        CHECK(ptrace(PT_READ_DATA, child.pid(), address, 0) == -1 && errno != 0);
        CHECK(child.ask(PT_WRITE_DATA, address, 1) != 0);
        ptrace_io io = {PIOD_READ_DATA, address, vaddr_t(bytes), sizeof(bytes)};
        CHECK(child.ask(PT_IO, &io) != 0 || io.piod_len == 0);
        io = {PIOD_READ_DATA, vaddr_t(bytes), address, sizeof(bytes)};
        CHECK(child.ask(PT_IO, &io) != 0);
        for (int request : {PT_GET_REGS, PT_SET_REGS, PT_GET_FPREGS, PT_GET_SIGINFO, PT_IO})
            CHECK(child.ask(request, address, request == PT_GET_SIGINFO ? 136 : 0) != 0);
    }

    /* Over the end of a page it is one transfer. */
    memset(bytes, 7, sizeof(bytes));
    ptrace_io io = {PIOD_WRITE_DATA, vaddr_t(bytes), vaddr_t(bytes), sizeof(bytes)};
    CHECK(child.ask(PT_IO, &io) == 0 && io.piod_len == sizeof(bytes));
    CHECK(child.read(vaddr_t(bytes + 8190) & ~3u) == 0x07070707);
    io = {PIOD_READ_DATA, vaddr_t(bytes), vaddr_t(bytes), 0};
    CHECK(child.ask(PT_IO, &io) == EINVAL);

    /* The auxiliary vector ends where it ends. */
    io = {PIOD_READ_AUXV, 0, vaddr_t(bytes), sizeof(bytes)};
    CHECK(child.ask(PT_IO, &io) == 0 && io.piod_len > 0 && io.piod_len <= 1152);
    char **own = environ;
    while (*own++) {
    }
    CHECK(memcmp(bytes, own, 2 * sizeof(*own)) == 0);
    io = {PIOD_READ_AUXV, 1153, vaddr_t(bytes), 4};
    CHECK(child.ask(PT_IO, &io) == EIO);
    CHECK(child.ask(PT_CONTINUE, 0) == EINVAL); /* nothing is there */
    CHECK(child.next_stop() == ended_with(0));
}

static int let_threads_end = 0;

static int has_threads()
{
    static thread threads[2];
    for (thread &t : threads)
        if (start_thread(
                &t,
                [](int) {
                    while (!load(let_threads_end))
                        give_way();
                },
                0))
            return 1;
    for (const thread &t : threads)
        join_thread(&t);
    return 0;
}

static void choose_threads()
{
    const traced child = start_traced(has_threads);
    CHECK(child.get(29999).pc() == child.get().pc()); /* there is only one yet */
    unsigned events = PTRACE_LWP_CREATE | PTRACE_LWP_EXIT, now = 0;
    CHECK(child.ask(PT_SET_EVENTS, &events) == 0 && child.ask(PT_GET_EVENTS, &now) == 0);
    CHECK(now == events);
    for (int i = 0; i < 2; i++)
        CHECK(child.next_stop() == SIGTRAP && child.reason()._code == TRAP_LWP);

    /* Floating-point registers, the last word being the control word. */
    unsigned numbers[33] = {}, back[33] = {};
    numbers[5] = 0x40490fdb;
    CHECK(child.ask(PT_SET_FPREGS, vaddr_t(numbers)) == 0);
    CHECK(child.ask(PT_GET_FPREGS, vaddr_t(back)) == 0);
    CHECK(memcmp(numbers, back, sizeof(back)) == 0);

    lwpid_t ids[4] = {};
    int count = 0;
    ptrace_lwpinfo info = {};
    while (child.ask(PT_LWP_INFO, &info) == 0 && info.pl_lwpid && count < 4)
        ids[count++] = info.pl_lwpid;
    CHECK(count == 3);
    ptrace_lwpstatus status = {};
    status.pl_lwpid = ids[0];
    CHECK(child.ask(PT_LWP_NEXT_STATUS, &status) == 0 && status.pl_lwpid == ids[1]);
    status.pl_lwpid = 29999;
    CHECK(child.ask(PT_LWP_STATUS, &status) == ESRCH);

    /* Somebody has to go on. */
    for (int i = 0; i < 3; i++)
        CHECK(child.ask(PT_SUSPEND, 0, ids[i]) == 0);
    CHECK(child.go_on() == EDEADLK && child.go_on(-ids[1]) == EDEADLK);
    CHECK(child.go_on(-29999) == ESRCH && child.go_on(NSIG) == EINVAL);
    CHECK(child.ask(PT_DETACH, PT_HERE, -ids[1]) == EINVAL);
    for (int i = 0; i < 3; i++)
        CHECK(child.ask(PT_RESUME, 0, ids[i]) == 0);

    child.write(vaddr_t(&let_threads_end), 1);
    for (int i = 0; i < 2; i++) {
        CHECK(child.next_stop() == SIGTRAP && child.reason()._code == TRAP_LWP);
        ptrace_state state;
        CHECK(child.ask(PT_GET_STATE, &state) == 0 && state.pe_report_event == PTRACE_LWP_EXIT);
    }
    CHECK(child.next_stop() == ended_with(0));
}

/* What the debugger has suspended goes on without it. */
static void leave_suspended_thread()
{
    const traced child = start_traced(has_threads);
    unsigned events = PTRACE_LWP_CREATE;
    CHECK(child.ask(PT_SET_EVENTS, &events) == 0 && child.next_stop() == SIGTRAP);
    ptrace_state state;
    CHECK(child.ask(PT_GET_STATE, &state) == 0);
    CHECK(child.ask(PT_SUSPEND, 0, state.pe_other) == 0);
    child.write(vaddr_t(&let_threads_end), 1);
    CHECK(child.ask(PT_DETACH, PT_HERE) == 0 && child.wait() == ended_with(0));
}

/* It is stopped, all its threads are, and further signals wait: it ends all the same. */
static void kill_stopped_process()
{
    for (const bool by_debugger : {true, false}) {
        const traced child = start_traced(has_threads);
        CHECK(child.go_on() == 0 && child.ask(PT_CONTINUE, PT_HERE) == EBUSY);
        CHECK(child.ask(PT_STOP) == 0 && child.wait() == SIGSTOP);
        ptrace_lwpinfo info = {};
        while (child.ask(PT_LWP_INFO, &info) == 0 && info.pl_lwpid)
            CHECK(child.ask(PT_SUSPEND, 0, info.pl_lwpid) == 0);
        kill(child.pid(), SIGINT);
        CHECK((by_debugger ? child.ask(PT_KILL) : kill(child.pid(), SIGKILL)) == 0);
        CHECK(child.wait() == killed_by(SIGKILL));
    }
}

/* A picture of the process, which goes on. */
static void dump_core()
{
    static const char name[] = "/picture";
    const traced child = start_traced([] { return 3; });
    char magic[4] = {};

    CHECK(child.ask(PT_DUMP_CORE, vaddr_t(name), sizeof(name)) == 0);
    CHECK(child.ask(PT_DUMP_CORE, vaddr_t(name), 1024) == EINVAL);
    const int fd = open(name, O_RDONLY);
    CHECK(read(fd, magic, 4) == 4 && memcmp(magic, "\177ELF", 4) == 0);
    close(fd);
    CHECK(unlink(name) == 0);
    CHECK(child.next_stop() == ended_with(3));
}

int main(int, char **arguments)
{
    if (arguments[1] && strcmp(arguments[1], "user") == 0) {
        trace_as_user();
        return failed_checks != 0;
    }
    if (arguments[1] && strcmp(arguments[1], "debugger") == 0)
        return start_traced([] { return 0; }).next_stop() != ended_with(0);
    see_every_signal();
    replace_signal();
    see_news_of_files();
    lose_debugger();
    lose_parent();
    wait_for_lent_child();
    trace_and_ignore();
    lose_awaited_child();
    trace_failing_spawn();
    change_debuggers();
    trace_parent();
    ask_without_right();
    ask_for_bad_memory();
    choose_threads();
    leave_suspended_thread();
    kill_stopped_process();
    dump_core();
    return failed_checks != 0;
}
