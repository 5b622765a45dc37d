/*
 * What threads do next where several things want something of them at once: signals, stops,
 * suspension, a debugger, vfork, core files, an exec and the end of the process.
 */
#include "abi/lwpctl.h"
#include "children.h"
#include "threads.h"
#include "traced.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <string.h>
#include <sys/select.h>

/* The status of a child that changes soon, or -1. One that does not is ended. */
static int status_soon(pid_t pid, int options = 0)
{
    int status = -1;
    for (int i = 0; i < 100; i++) {
        if (waitpid(pid, &status, options | WNOHANG) != 0)
            return status;
        sleep_milliseconds(10);
    }
    kill(pid, SIGKILL);
    sleep_milliseconds(100);
    CHECK(waitpid(pid, &status, WNOHANG) == pid);
    return -1;
}

/* Like in_child(), in a group that its parent guards, so that a terminal may stop it. */
template <class Deed>
static pid_t in_group(Deed deed)
{
    return in_child([=] {
        CHECK(setpgid(0, 0) == 0);
        deed();
    });
}

/* A terminal's stop is held back from the child while its parent waits. */
static void wait_with_stop_held_back()
{
    const pid_t pid = in_group([] {
        const pid_t child = started(vfork());
        if (child == 0) {
            static const timespec moment = {0, 1000000};
            static const sigset_t none = {};
            kill(getpid(), SIGTSTP);
            pselect(0, nullptr, nullptr, nullptr, &moment, &none);
            _exit(5);
        }
        int status = -1;
        CHECK(waitpid(child, &status, 0) == child && status == 5 << 8);
    });
    CHECK(status_soon(pid) == 0);
}

static thread others[3];

static void sleep_for_ever(int)
{
    for (;;)
        sleep_milliseconds(100000);
}

static void run_for_ever(int)
{
    for (;;)
        give_way();
}

static void run_for(int nanoseconds)
{
    timespec begin, now;
    clock_gettime(CLOCK_MONOTONIC, &begin);
    do
        clock_gettime(CLOCK_MONOTONIC, &now);
    while ((now.tv_sec - begin.tv_sec) * 1000000000 + now.tv_nsec - begin.tv_nsec < nanoseconds);
}

/* The child, whose parent waits, has asked to be traced. */
static void kill_traced_vfork_child()
{
    static int pids[2];
    CHECK(pipe(pids) == 0);
    const pid_t pid = in_child([] {
        const pid_t child = started(vfork());
        if (child == 0) {
            const pid_t self = getpid();
            ptrace(PT_TRACE_ME, 0, 0, 0);
            start_thread(&others[0], run_for_ever, 0);
            start_thread(&others[1], sleep_for_ever, 0);
            write(pids[1], &self, sizeof(self));
            run_for_ever(0);
        }
        int status = -1;
        CHECK(waitpid(child, &status, 0) == child && status == SIGKILL);
    });
    pid_t child;
    CHECK(read(pids[0], &child, sizeof(child)) == sizeof(child));
    kill(child, SIGSTOP);
    sleep_milliseconds(50);
    kill(child, SIGKILL);
    CHECK(status_soon(pid) == 0);
    close(pids[0]);
    close(pids[1]);
}

/* The same program once more, with many arguments. */
static void become(const char *what)
{
    static char text[1000];
    static const char *arguments[200] = {"fates"};
    arguments[1] = what;
    memset(text, 'x', sizeof(text) - 1);
    for (int i = 2; i < 199; i++)
        arguments[i] = text;
    execve("/bin/fates", arguments, arguments + 199);
}

static void stay_on()
{
    become("stay");
}

/* It was held back until the child had a memory of its own. */
static void stop_after_vfork()
{
    const pid_t pid = in_group([] {
        const pid_t child = started(vfork());
        if (child == 0) {
            kill(getpid(), SIGTSTP);
            stay_on();
        }
        CHECK(status_soon(child, WUNTRACED) == W_STOPCODE(SIGTSTP));
        kill(child, SIGKILL);
        CHECK(status_soon(child) == SIGKILL);
    });
    CHECK(status_soon(pid) == 0);
}

/* Children of vfork use the memory of a process that is gone, but not its control block. */
static void leave_control_block()
{
    int ends[2];
    char byte;
    CHECK(pipe(ends) == 0);
    const pid_t pid = in_child([] {
        static vaddr_t block;
        CHECK(thread_call(SYS__lwp_ctl, LWPCTL_FEATURE_CURCPU, &block) == 0);
        if (started(vfork()) == 0) {
            if (started(vfork()) == 0)
                for (int i = 0; i < 20; i++)
                    sleep_milliseconds(10);
            _exit(0);
        }
    });
    close(ends[1]);
    sleep_milliseconds(100);
    kill(pid, SIGKILL);
    CHECK(status_soon(pid) == SIGKILL);
    CHECK(read(ends[0], &byte, 1) == 0); /* both have ended */
    close(ends[0]);
}

static int in_exec;

/* The process stops in any case, whether it runs the new program by then or not. */
static void stop_exec()
{
    for (int i = 0; i < 10; i++) {
        const pid_t pid = in_child([i] {
            start_thread(&others[0], run_for_ever, 0);
            start_thread(
                &others[1],
                [](int) {
                    while (!load(in_exec))
                        sleep_milliseconds(1);
                    thread_call(SYS_kill, getpid(), SIGSTOP);
                    run_for_ever(0);
                },
                0);
            /* The other thread's turn comes while the arguments are copied, or before, or after. */
            sleep_milliseconds(20);
            run_for(i * 1000000);
            store(in_exec, 1);
            stay_on();
        });
        sleep_milliseconds(100);
        kill(pid, SIGSTOP);
        CHECK(status_soon(pid, WUNTRACED) == W_STOPCODE(SIGSTOP));
        kill(pid, SIGKILL);
        CHECK(status_soon(pid) == SIGKILL);
    }
}

/* By a thread that ends with the old program: the new one runs, whenever that was. */
static void suspend_exec()
{
    for (int i = 0; i < 20; i++) {
        store(in_exec, 0);
        const pid_t pid = in_child([i] {
            static lwpid_t first;
            first = thread_call(SYS__lwp_self);
            start_thread(
                &others[0],
                [](int) {
                    while (!load(in_exec))
                        sleep_milliseconds(1);
                    thread_call(SYS__lwp_suspend, first);
                    thread_call(SYS__lwp_continue, first);
                    run_for_ever(0);
                },
                0);
            sleep_milliseconds(20);
            run_for(i * 1000000);
            store(in_exec, 1);
            become("leave");
        });
        CHECK(status_soon(pid) == 0);
    }
}

static void end_in_any_case(int sig)
{
    signal(sig, SIG_DFL);
    thread_call(SYS_kill, getpid(), sig);
}

/* The signal is told to a thread that ends with the old program: then it is for the new one. */
static void end_new_program()
{
    const pid_t pid = in_child([] {
        signal(SIGTERM, end_in_any_case);
        start_thread(&others[0], run_for_ever, 0);
        sleep_milliseconds(20);
        thread_call(SYS_kill, getpid(), SIGTERM);
        stay_on();
    });
    CHECK(status_soon(pid) == SIGTERM);
}

/* The debugger wants to see each call, while a thread has a picture taken of all. */
static void stop_dumping_process()
{
    for (int i = 0; i < 5; i++) {
        const traced child = start_traced([] {
            for (thread &t : others)
                start_thread(&t, run_for_ever, 0);
            run_for_ever(0);
            return 0;
        });
        int status = W_STOPCODE(SIGTRAP);
        for (int stops = 0; WIFSTOPPED(status); stops++) {
            const int sig = stops == 20 + i ? SIGQUIT : 0;
            CHECK(child.ask(PT_CONTINUE_TO_CALL, PT_HERE, sig) == 0);
            status = status_soon(child.pid());
        }
        CHECK((status & 0x7f) == SIGQUIT);
    }
}

/* A thread that sleeps in a call is suspended there. */
static void suspend_sleepers()
{
    const pid_t pid = in_child([] {
        static int ends[2];
        static char byte;
        CHECK(pipe(ends) == 0);
        CHECK(start_thread(
                  &others[0],
                  [](int) {
                      if (thread_call(SYS_read, ends[0], &byte, 1) != 1)
                          failed_checks++;
                  },
                  0) == 0);
        sleep_milliseconds(20);
        CHECK(thread_call(SYS__lwp_suspend, others[0].id) == 0);
        CHECK(write(ends[1], "x", 1) == 1);
        sleep_milliseconds(20);
        CHECK(load(byte) == 0);
        CHECK(thread_call(SYS__lwp_continue, others[0].id) == 0);
        CHECK(join_thread(&others[0]) == 0 && byte == 'x');
    });
    CHECK(status_soon(pid) == 0);
}

static lwpid_t takers[8];
static int taken;

static void note_taker(int)
{
    takers[load(taken)] = thread_call(SYS__lwp_self);
    store(taken, taken + 1);
}

/* Three threads, each of which gets one signal, in turn. */
static int signal_threads()
{
    signal(SIGUSR1, note_taker);
    for (thread &t : others)
        start_thread(&t, sleep_for_ever, 0);
    sleep_milliseconds(20);
    for (int i = 0; i < 6; i++) {
        thread_call(SYS__lwp_kill, others[i % 3].id, SIGUSR1);
        sleep_milliseconds(20);
        if (load(taken) != i + 1 || takers[i] != others[i % 3].id)
            return i + 1;
    }
    return 0;
}

static void pass_signals_to_threads()
{
    const traced child = start_traced(signal_threads);
    int stop = child.next_stop();
    while (stop == SIGUSR1)
        stop = child.next_stop(SIGUSR1);
    CHECK(stop == ended_with(0));
}

/* It comes while the process tells its debugger of a call. */
static void signal_stopped_process()
{
    const traced child = start_traced([] {
        run_for_ever(0);
        return 0;
    });
    CHECK(child.ask(PT_CONTINUE_TO_CALL, PT_HERE) == 0 && child.wait() == SIGTRAP);
    kill(child.pid(), SIGUSR1);
    CHECK(child.go_on() == 0);
    CHECK(status_soon(child.pid()) == W_STOPCODE(SIGUSR1));
    CHECK(child.next_stop(SIGUSR1) == killed_by(SIGUSR1));
}

static int continues()
{
    start_thread(&others[0], [](int) { sleep_milliseconds(50); }, 0);
    start_thread(&others[1], sleep_for_ever, 0);
    run_for_ever(0);
    return 0;
}

/* Only one thread may run, and ends. */
static void stop_without_runners()
{
    const traced child = start_traced(continues);
    CHECK(child.go_on() == 0);
    sleep_milliseconds(20);
    CHECK(child.ask(PT_STOP) == 0 && child.wait() == SIGSTOP);
    CHECK(child.go_on(-int(child.read(vaddr_t(&others[0].id)))) == 0);
    sleep_milliseconds(100);
    CHECK(child.ask(PT_STOP) == 0);
    CHECK(status_soon(child.pid()) == W_STOPCODE(SIGSTOP));
    CHECK(child.ask(PT_KILL) == 0 && child.wait() == killed_by(SIGKILL));
}

/* The process has been stopped and continued before. */
static void attach_after_stop()
{
    const pid_t pid = in_child([] {
        signal(SIGCONT, note_taker);
        run_for_ever(0);
    });
    sleep_milliseconds(20);
    kill(pid, SIGSTOP);
    CHECK(status_soon(pid, WUNTRACED) == W_STOPCODE(SIGSTOP));
    kill(pid, SIGCONT);
    sleep_milliseconds(50);
    const traced child(pid);
    CHECK(child.ask(PT_ATTACH) == 0 && child.wait() == SIGSTOP);
    CHECK(child.go_on() == 0);
    sleep_milliseconds(50);
    CHECK(child.ask(PT_STOP) == 0 && child.wait() == SIGSTOP);
    CHECK(child.read(vaddr_t(&taken)) == 1);
    CHECK(child.ask(PT_KILL) == 0 && child.wait() == killed_by(SIGKILL));
}

/* The superuser has a user's process leave a picture. */
static void dump_users_core()
{
    static const char name[] = "/users.core";
    const pid_t pid = in_child([] {
        CHECK(setuid(1000) == 0);
        stay_on();
    });
    sleep_milliseconds(50);
    const traced child(pid);
    char magic[4] = {};
    CHECK(child.ask(PT_ATTACH) == 0 && child.wait() == SIGSTOP);
    for (int i = 0; i < 2; i++)
        CHECK(child.ask(PT_DUMP_CORE, vaddr_t(name), sizeof(name)) == 0);
    const int fd = open(name, O_RDONLY);
    CHECK(read(fd, magic, 4) == 4 && memcmp(magic, "\177ELF", 4) == 0);
    close(fd);
    unlink(name);
    CHECK(child.ask(PT_KILL) == 0 && child.wait() == killed_by(SIGKILL));
}

/* Another signal waits already. */
static void stop_vfork_parent()
{
    const pid_t pid = in_group([] {
        signal(SIGHUP, [](int) {});
        const pid_t child = started(vfork());
        if (child == 0) {
            static const timespec while_stopped = {0, 300000000};
            nanosleep(&while_stopped, nullptr);
            _exit(0);
        }
        CHECK(waitpid(child, nullptr, 0) == child);
    });
    for (const int sig : {SIGSTOP, SIGTSTP}) {
        sleep_milliseconds(20);
        kill(pid, SIGHUP);
        sleep_milliseconds(20);
        kill(pid, sig);
        CHECK(status_soon(pid, WUNTRACED) == W_STOPCODE(sig));
        kill(pid, SIGCONT);
    }
    CHECK(status_soon(pid) == 0);
}

/* All threads of the process are suspended: one by another one, which has ended. */
static void stop_suspended_process()
{
    const pid_t pid = in_child([] {
        start_thread(&others[0], sleep_for_ever, 0);
        start_thread(&others[1], [](int) { sleep_milliseconds(30); }, 0);
        thread_call(SYS__lwp_suspend, others[0].id);
        thread_call(SYS__lwp_suspend, thread_call(SYS__lwp_self));
    });
    sleep_milliseconds(100);
    kill(pid, SIGSTOP);
    CHECK(status_soon(pid, WUNTRACED) == W_STOPCODE(SIGSTOP));
    kill(pid, SIGCONT);
    CHECK(status_soon(pid, WCONTINUED) == W_CONTINUED);
    kill(pid, SIGKILL);
    CHECK(status_soon(pid) == SIGKILL);
}

/* It was blocked during the call only, in which the process was stopped. */
static void take_signal_after_pselect()
{
    static volatile bool taken;
    const pid_t pid = in_child([] {
        const timespec limit = {0, 200000000};
        sigset_t blocked;
        sigemptyset(&blocked);
        sigaddset(&blocked, SIGTERM);
        signal(SIGTERM, [](int) { taken = true; });
        CHECK(pselect(0, nullptr, nullptr, nullptr, &limit, &blocked) == 0 && taken);
    });
    sleep_milliseconds(50);
    kill(pid, SIGSTOP);
    CHECK(status_soon(pid, WUNTRACED) == W_STOPCODE(SIGSTOP));
    kill(pid, SIGTERM);
    kill(pid, SIGCONT);
    CHECK(status_soon(pid) == 0);
}

int main(int, char **arguments)
{
    if (arguments[1] && strcmp(arguments[1], "stay") == 0)
        run_for_ever(0);
    if (arguments[1] && strcmp(arguments[1], "leave") == 0)
        return 0;
    static constexpr void (*cases[])() = {
        wait_with_stop_held_back,
        kill_traced_vfork_child,
        stop_after_vfork,
        stop_exec,
        stop_dumping_process,
        suspend_sleepers,
        pass_signals_to_threads,
        signal_stopped_process,
        stop_without_runners,
        attach_after_stop,
        dump_users_core,
        stop_vfork_parent,
        stop_suspended_process,
        take_signal_after_pselect,
        suspend_exec,
        end_new_program,
        leave_control_block,
    };
    for (const auto one : cases)
        one();
    return failed_checks != 0;
}
