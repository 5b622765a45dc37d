/*
 * A small debugger: it sets breakpoints in a program with threads, steps through it, changes its
 * registers and its memory, and follows it when it forks and when it runs another program.
 */
#include "arch/mips/trap/branch.h"
#include "threads.h"
#include "traced.h"
#include <aio.h>
#include <string.h>

static constexpr unsigned BREAKPOINT =
    0x0005000d; /* any code but 0, with which the thread goes on */

static const traced *stepped;

/* Where a branch leads is decided by the kernel's code for it, which asks for the instruction. */
extern "C" std::uint32_t mips_ufetch32(vaddr_t address)
{
    return stepped->read(address);
}

/* One instruction of one thread; the others stand still. */
static registers step(const traced &child, lwpid_t thread)
{
    const registers before = child.get(thread);
    trapframe frame;
    memcpy(frame.tf_regs, before.r, sizeof(frame.tf_regs));
    stepped = &child;
    const vaddr_t next = mips_emul_branch(&frame, before.r[37], 0);

    const unsigned replaced = child.read(next);
    child.write(next, BREAKPOINT);
    CHECK(child.ask(PT_CONTINUE, PT_HERE, -thread) == 0 && child.wait() == SIGTRAP);
    child.write(next, replaced);
    CHECK(child.stopped_thread() == thread);
    registers after = child.get(thread);
    CHECK(after.pc() == next);
    return after;
}

/* The sum of all numbers up to the argument, in a loop. */
[[gnu::noinline]] static int add_up(int count)
{
    int sum = 0;
    for (; count > 0; count--) {
        sum += count;
        asm volatile("" : "+r"(sum));
    }
    return sum;
}

constexpr int THREADS = 3, CALLS = 4;
static int sums[THREADS];

static void add_up_often(int which)
{
    for (int i = 0; i < CALLS; i++)
        sums[which] += add_up(which);
}

static int run_threads()
{
    static thread threads[THREADS];
    for (int i = 0; i < THREADS; i++)
        if (start_thread(&threads[i], add_up_often, i) != 0)
            return 1;
    for (const thread &t : threads)
        join_thread(&t);
    /* Each call has got a 10 more from the debugger. */
    for (int i = 0; i < THREADS; i++)
        if (sums[i] != CALLS * add_up(i + 10))
            return 2 + i;
    return 0;
}

static void set_breakpoints()
{
    const auto place = vaddr_t(add_up);
    const traced child = start_traced(run_threads);
    const unsigned replaced = child.read(place);
    lwpid_t seen[THREADS] = {};
    int hits = 0;

    child.write(place, BREAKPOINT);
    CHECK(child.read(place) == BREAKPOINT);
    int stop = child.next_stop();
    for (; stop == SIGTRAP && hits < THREADS * CALLS; stop = child.next_stop()) {
        const lwpid_t thread = child.stopped_thread();
        registers now = child.get(thread);
        CHECK(now.pc() == place && child.reason()._reason._fault._addr == place);
        CHECK(now.argument() < THREADS);
        seen[now.argument()] = thread;
        now.argument() += 10;
        child.set(now, thread);

        /* Out of the way for a moment, and for all others no later. */
        child.write(place, replaced);
        step(child, thread);
        if (++hits < THREADS * CALLS)
            child.write(place, BREAKPOINT);
    }
    CHECK(hits == THREADS * CALLS && stop == ended_with(0));
    CHECK(seen[0] != seen[1] && seen[1] != seen[2] && seen[2] != seen[0]);
    CHECK(add_up(3) == 6); /* the debugger runs the same code */
}

static void step_through_function()
{
    const auto place = vaddr_t(add_up);
    const traced child = start_traced([] { return add_up(5); });
    const unsigned replaced = child.read(place);

    child.write(place, BREAKPOINT);
    CHECK(child.next_stop() == SIGTRAP);
    child.write(place, replaced);
    const lwpid_t thread = child.stopped_thread();
    registers now = child.get(thread);
    const unsigned back = now.return_address();
    int steps = 0;
    while (now.pc() != back && steps < 100) {
        now = step(child, thread);
        steps++;
    }
    CHECK(steps > 10 && steps < 100 && now.result() == 15);
    now.result() = 77;
    child.set(now, thread);
    CHECK(child.next_stop() == ended_with(77));
}

static int forks()
{
    int status = 0;
    const pid_t child = started(fork());
    if (child == 0)
        _exit(5);
    return waitpid(child, &status, 0) == child ? WEXITSTATUS(status) : 1;
}

static ptrace_state state_of(const traced &process)
{
    ptrace_state state = {};
    CHECK(process.ask(PT_GET_STATE, &state) == 0);
    return state;
}

static void follow_fork()
{
    const traced parent = start_traced(forks);
    unsigned events = PTRACE_FORK;
    CHECK(parent.ask(PT_SET_EVENTS, &events) == 0);
    CHECK(parent.next_stop() == SIGTRAP && parent.reason()._code == TRAP_CHLD);
    const ptrace_state state = state_of(parent);
    CHECK(state.pe_report_event == PTRACE_FORK && state.pe_other > 1);

    /* The child is the debugger's, too, and knows where it comes from. */
    const traced child(state.pe_other);
    CHECK(child.wait() == SIGTRAP && child.reason()._code == TRAP_CHLD);
    CHECK(state_of(child).pe_other == parent.pid());
    CHECK(parent.go_on() == 0);
    CHECK(child.next_stop() == ended_with(5));
    CHECK(parent.wait() == SIGCHLD);
    CHECK(parent.next_stop(SIGCHLD) == ended_with(5));
}

static void follow_program()
{
    static const char *const arguments[] = {"hello", nullptr};
    const traced child =
        start_traced([] { return execve("/bin/hello", arguments, arguments + 1); });

    CHECK(child.next_stop() == SIGTRAP && child.reason()._code == TRAP_EXEC);
    const unsigned entry = child.get().pc(); /* its first instruction */
    CHECK(child.read(entry) != 0);
    CHECK(child.next_stop() == ended_with(0));
}

/* Every call begins and ends with a stop; the debugger may answer it instead of the kernel. */
static int makes_calls()
{
    return getppid() == 12345 ? 3 : 4;
}

static void follow_calls()
{
    const traced child = start_traced(makes_calls);
    const auto to_call = [&] {
        return child.ask(PT_CONTINUE_TO_CALL, PT_HERE) ? -1 : child.wait();
    };
    int before = 0, skipped = 0;

    int stop = to_call();
    for (; stop == SIGTRAP && before < 100; stop = to_call()) {
        const siginfo_data reason = child.reason();
        if (reason._code != TRAP_SCE)
            continue;
        before++;
        if (reason._reason._syscall._sysnum != SYS_getppid)
            continue;
        skipped++;
        CHECK(child.ask(PT_SKIP_CALL) == 0);
        registers now = child.get();
        now.result() = 12345;
        now.r[7] = 0; /* no error */
        child.set(now);
    }
    CHECK(skipped == 1 && before >= 2 && stop == ended_with(3));
}

/* The worker for a program's requests is none of its threads. */
static void leave_worker_alone()
{
    static int first;
    const traced child = start_traced([] {
        static aiocb request = {.aio_buf = vaddr_t(sums), .aio_fildes = -1};
        first = thread_call(SYS__lwp_self);
        CHECK(aio_read(&request) == 0);
        kill(getpid(), SIGUSR1);
        CHECK(thread_call(SYS__lwp_suspend, first) == -EDEADLK);
        return failed_checks;
    });
    ptrace_lwpinfo info = {};

    CHECK(child.next_stop() == SIGUSR1);
    const lwpid_t thread = child.read(vaddr_t(&first));
    CHECK(child.get().pc() == child.get(thread).pc());
    CHECK(child.ask(PT_LWP_INFO, &info) == 0 && info.pl_lwpid == thread);
    CHECK(child.ask(PT_LWP_INFO, &info) == 0 && info.pl_lwpid == 0);
    CHECK(child.ask(PT_SUSPEND, 0, thread) == 0 && child.go_on() == EDEADLK);
    CHECK(child.ask(PT_RESUME, 0, thread) == 0);
    CHECK(child.next_stop(-thread) == ended_with(0)); /* while the worker stands still */
}

int main()
{
    set_breakpoints();
    step_through_function();
    follow_fork();
    follow_program();
    follow_calls();
    leave_worker_alone();
    return failed_checks != 0;
}
