/* Threads: how they begin, end, stop, and are told apart. */
#include "threads.h"
#include "abi/lwpctl.h"
#include "children.h"
#include "measure.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <signal.h>
#include <string.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

// Checks threads by calling the system directly: thread_call gives a negative error number where a
// call fails. Threads are started in these static places, and main steers them by stage, sleeps
// and signals, then reads what they left in results or handled_by. Tests join or detach what they
// start, which others rely on when they expect that nobody is left to wait for. The handler for
// SIGUSR1 set by signals_for_one_thread stays and serves the later tests, so the order in main
// matters. What would disturb the rest of the process happens in a child.
static thread threads[6];
static thread &first = threads[0], &second = threads[1];
// Set to 0 before threads start that wait for it, and to 1 to let them go on.
static int stage;

static int self()
{
    return thread_call(SYS__lwp_self);
}

// Signal 0 is not sent; the call just looks for the thread. One that has ended counts as gone even
// before somebody has joined it.
static bool is_gone(const thread &t)
{
    return thread_call(SYS__lwp_kill, t.id, 0) == -ESRCH;
}

// Serves as the body of a thread that ends at once and as a handler.
static void nothing(int) {}

// Waits for exactly this value, so a stage that passes by within 10 ms could be missed.
static void wait_for_stage(int wanted)
{
    while (load(stage) != wanted)
        sleep_milliseconds(10);
}

static void check_pointer(int number)
{
    // The threads give way to one another a hundred times, so a pointer that is not changed along
    // with the thread would be noticed.
    for (int i = 0; i < 100; i++) {
        CHECK(this_thread() == &threads[number] && this_thread()->id == self());
        give_way();
    }
    CHECK(thread_call(SYS__lwp_getprivate) == int(&threads[number]));
    // Comes last, as this_thread() no longer points to a thread afterwards. The result is compared
    // and not followed.
    CHECK(thread_call(SYS__lwp_setprivate, &stage) == 0);
    CHECK(this_thread() == reinterpret_cast<thread *>(&stage));
}

static void every_thread_has_its_pointer()
{
    int number = 0, departed;

    for (thread &t : threads)
        CHECK(start_thread(&t, check_pointer, number++) == 0);
    // 0 stands for any thread, so one wait per started thread collects them all in whatever order
    // they end. One wait more has to find nobody.
    for (int i = 0; i < number; i++)
        CHECK(thread_call(SYS__lwp_wait, 0, &departed) == 0 && departed != self());
    CHECK(thread_call(SYS__lwp_wait, 0, &departed) == -ESRCH);
}

/* Nothing is left of a thread whose creator could not be told its number. */
static void failed_creation()
{
    ucontext_t context = {};

    // The flags are still 0, so the context holds no registers to start with, which is refused.
    CHECK(thread_call(SYS__lwp_create, &context, 0, &first.id) == -EINVAL);
    CHECK(thread_call(SYS__lwp_create, 16, 0, &first.id) == -EFAULT);
    context.uc_flags = _UC_CPU;
    // Now the context is accepted, but the number of the new thread cannot be stored at address
    // 16. If a thread were left over from one of the five attempts, the wait below would find it.
    for (int i = 0; i < 5; i++)
        CHECK(thread_call(SYS__lwp_create, &context, 0, 16) == -EFAULT);
    CHECK(thread_call(SYS__lwp_wait, 0, nullptr) == -ESRCH);
}

static void waiting_and_detaching()
{
    CHECK(thread_call(SYS__lwp_wait, self(), nullptr) == -EDEADLK);
    CHECK(thread_call(SYS__lwp_wait, 99999, nullptr) == -ESRCH);
    CHECK(thread_call(SYS__lwp_wait, -1, nullptr) == -ESRCH);
    CHECK(thread_call(SYS__lwp_detach, 99999) == -ESRCH);

    // Keeps both threads alive while they are waited for and detached, so that the errors come
    // from their being detached and not from their having ended.
    store(stage, 0);
    CHECK(start_thread(&first, wait_for_stage, 1, LWP_DETACHED) == 0);
    CHECK(thread_call(SYS__lwp_wait, first.id, nullptr) == -EINVAL);
    CHECK(thread_call(SYS__lwp_detach, first.id) == -EINVAL);
    CHECK(start_thread(&second, wait_for_stage, 1) == 0);
    CHECK(thread_call(SYS__lwp_detach, second.id) == 0);
    CHECK(thread_call(SYS__lwp_detach, second.id) == -EINVAL);
    store(stage, 1);
    // Nobody can join a detached thread, so its end is seen only by its number being unknown.
    CHECK(becomes_true([] { return is_gone(first) && is_gone(second); }));

    /* One that has ended already. */
    CHECK(start_thread(&first, nothing, 0) == 0);
    CHECK(becomes_true([] { return is_gone(first); }));
    // Detaching a thread that has ended removes what was kept for a wait, hence ESRCH next.
    CHECK(thread_call(SYS__lwp_detach, first.id) == 0);
    CHECK(thread_call(SYS__lwp_wait, first.id, nullptr) == -ESRCH);

    /* One that itself waits for another one. */
    CHECK(start_thread(&second, sleep_milliseconds, 20) == 0);
    CHECK(start_thread(&first, [](int) { CHECK(join_thread(&second) == 0); }, 0) == 0);
    CHECK(join_thread(&first) == 0);
}

static int steps;

static void count_steps(int)
{
    while (load(stage) == 0) {
        __atomic_add_fetch(&steps, 1, __ATOMIC_SEQ_CST);
        give_way();
    }
}

static void suspend_itself(int)
{
    // Allowed here, since the first thread still runs. The stage changes only after somebody has
    // continued this one.
    CHECK(thread_call(SYS__lwp_suspend, self()) == 0);
    store(stage, 1);
}

static void suspending()
{
    // Nobody would be left to continue the only thread.
    CHECK(thread_call(SYS__lwp_suspend, self()) == -EDEADLK);
    CHECK(thread_call(SYS__lwp_suspend, 99999) == -ESRCH);
    CHECK(thread_call(SYS__lwp_continue, 99999) == -ESRCH);

    store(stage, 0);
    store(steps, 0);
    CHECK(start_thread(&first, count_steps, 0, LWP_SUSPENDED) == 0);
    sleep_milliseconds(50);
    CHECK(load(steps) == 0);
    for (int i = 0; i < 3; i++) {
        // Read before the thread goes on, so that any later step counts as progress.
        const int before = load(steps);
        CHECK(thread_call(SYS__lwp_continue, first.id) == 0);
        CHECK(becomes_true([before] { return load(steps) > before; }));
        CHECK(thread_call(SYS__lwp_suspend, first.id) == 0);
        CHECK(thread_call(SYS__lwp_suspend, first.id) == 0); /* once more is no harm */
        // Read after the suspension has returned, when the thread must already stand still. A
        // single step in the next 50 ms would be an error. The next round continues it with one
        // call, though it was suspended twice: suspensions do not add up.
        const int now = load(steps);
        sleep_milliseconds(50);
        CHECK(load(steps) == now);
    }
    // Set while the thread is suspended, so it leaves its loop when it goes on.
    store(stage, 1);
    CHECK(thread_call(SYS__lwp_continue, first.id) == 0 && join_thread(&first) == 0);

    store(stage, 0);
    CHECK(start_thread(&first, suspend_itself, 0) == 0);
    sleep_milliseconds(50);
    CHECK(load(stage) == 0);
    /* On a busy machine it may stop only after the first of these. */
    CHECK(becomes_true([] {
        thread_call(SYS__lwp_continue, first.id);
        return load(stage) == 1;
    }));
    CHECK(join_thread(&first) == 0);
}

static void names()
{
    char name[20] = "old";

    // A thread without a name has an empty one, which overwrites the "old" in the buffer.
    CHECK(thread_call(SYS__lwp_getname, 0, name, sizeof(name)) == 0 && name[0] == '\0');
    // Longer names are cut without an error: of these 22 characters 15 are kept, as the comparison
    // below shows.
    CHECK(thread_call(SYS__lwp_setname, 0, "a name of twenty-two c") == 0);
    CHECK(thread_call(SYS__lwp_getname, self(), name, sizeof(name)) == 0);
    CHECK(strcmp(name, "a name of twent") == 0);
    CHECK(thread_call(SYS__lwp_getname, self(), name, 4) == -ENAMETOOLONG);
    CHECK(thread_call(SYS__lwp_setname, self(), "short") == 0);
    // Six bytes are just enough for five letters and the final null. Four were too few for the
    // longer name.
    CHECK(thread_call(SYS__lwp_getname, 0, name, 6) == 0 && strcmp(name, "short") == 0);
    CHECK(thread_call(SYS__lwp_setname, 99999, "short") == -ESRCH);
    CHECK(thread_call(SYS__lwp_setname, 0, 16) == -EFAULT);
}

// Runs in the first thread and in another one, as both have to get a block of their own kind of
// state from the system.
static void control_blocks(int)
{
    const volatile lwpctl *block, *again;

    // Asks for a feature that does not exist.
    CHECK(thread_call(SYS__lwp_ctl, 4, &block) == -ENODEV);
    CHECK(thread_call(SYS__lwp_ctl, LWPCTL_FEATURE_CURCPU | LWPCTL_FEATURE_PCTR, &block) == 0);
    CHECK(thread_call(SYS__lwp_ctl, LWPCTL_FEATURE_CURCPU, &again) == 0 && again == block);
    CHECK(block->lc_curcpu == 0);
    // The counter changes when the thread gets the processor again. The sleep makes it give the
    // processor up, so the value has to differ afterwards.
    const unsigned before = block->lc_pctr;
    sleep_milliseconds(10);
    CHECK(block->lc_pctr != before && block->lc_curcpu == 0);
}

static int results[2];

static void sleep_and_park(int)
{
    const timespec time = {100, 0}, moment = {0, 1000000};
    const int rounds = 2;

    store(stage, 1);
    // Would last 100 seconds, so its end with -EINTR is due to the wake-up.
    results[0] = thread_call(SYS_nanosleep, &time, nullptr);
    CHECK(thread_call(SYS_nanosleep, &moment, nullptr) == 0); /* one wake-up ends one sleep */
    // The wake-up that ended the long sleep is remembered for parking too, so the first round
    // returns at once with -EALREADY. The second one really parks, until the next wake-up ends it
    // with -EINTR.
    for (int i = 0; i < rounds; i++)
        results[1] = thread_call(SYS_park, 3, 0, nullptr, 0, nullptr, nullptr);
}

static void waking_up()
{
    store(stage, 0);
    CHECK(start_thread(&first, sleep_and_park, 0) == 0);
    wait_for_stage(1);
    sleep_milliseconds(200);
    /* Out of its sleep, and past the next time that it parks. Then out of that. */
    CHECK(thread_call(SYS__lwp_wakeup, first.id) == 0);
    // Not 0 any more when the first parking has returned.
    while (load(results[1]) == 0)
        sleep_milliseconds(10);
    sleep_milliseconds(200); /* until it parks again, also on a busy machine */
    CHECK(results[0] == -EINTR && results[1] == -EALREADY);
    CHECK(thread_call(SYS__lwp_wakeup, first.id) == 0);
    CHECK(join_thread(&first) == 0 && results[1] == -EINTR);

    // The set is empty and there is no time limit, so nothing but a wake-up can end this wait.
    const auto wait_in_vain = [](int) {
        const sigset_t none = {};
        results[0] = thread_call(SYS_sigtimedwait, &none, nullptr, nullptr);
    };
    CHECK(start_thread(&first, wait_in_vain, 0) == 0);
    sleep_milliseconds(200);
    CHECK(thread_call(SYS__lwp_wakeup, first.id) == 0);
    CHECK(join_thread(&first) == 0 && results[0] == -ECANCELED);

    CHECK(thread_call(SYS__lwp_wakeup, 99999) == -ESRCH);
    // The current thread does not sleep, which is an error, but the wake-up is kept: the parking
    // in the next check returns at once instead of sleeping without end.
    CHECK(thread_call(SYS__lwp_wakeup, self()) == -ENODEV);
    CHECK(thread_call(SYS_park, 3, 0, nullptr, 0, nullptr, nullptr) == -EALREADY);
}

static void read_byte(int fd)
{
    char byte;
    results[0] = thread_call(SYS_read, fd, &byte, 1);
}

/* The reader finds out, and until then the pipe is there. */
static void closing_what_another_one_reads()
{
    int fds[2];

    // The thread sleeps in the empty pipe when its descriptor is closed. It has to wake up with
    // EBADF, or the join would hang.
    CHECK(pipe(fds) == 0 && start_thread(&first, read_byte, fds[0]) == 0);
    sleep_milliseconds(50);
    CHECK(close(fds[0]) == 0 && join_thread(&first) == 0 && results[0] == -EBADF);
    close(fds[1]);
}

// The thread in which the handler for SIGUSR1 last ran. Tests set it to null before they send the
// next signal.
static thread *volatile handled_by;

static void wait_for_signal(int number)
{
    // Both are needed to leave: a signal that was handled, and the stage. So all six threads are
    // still there while the signals go round.
    while (handled_by == nullptr || load(stage) < number)
        sleep_milliseconds(10);
}

static void signals_for_one_thread()
{
    signal(SIGUSR1, [](int) { handled_by = this_thread(); });
    store(stage, 0);
    for (thread &t : threads)
        CHECK(start_thread(&t, wait_for_signal, 1) == 0);
    for (thread &t : threads) {
        handled_by = nullptr;
        CHECK(thread_call(SYS__lwp_kill, t.id, SIGUSR1) == 0);
        // None of the threads blocks the signal, so only the number given to the call decides who
        // takes it.
        CHECK(becomes_true([&t] { return handled_by == &t; }));
    }
    for (int wrong : {64, -1, -64})
        CHECK(thread_call(SYS__lwp_kill, first.id, wrong) == -EINVAL);
    store(stage, 1);
    for (thread &t : threads)
        CHECK(join_thread(&t) == 0);
    CHECK(thread_call(SYS__lwp_kill, first.id, SIGUSR1) == -ESRCH);
}

/* Whether one comes to the current thread, which blocks it, when the call fails. */
template <class... Arguments>
static void cause_signal(int signal, int error, Arguments... call)
{
    // No time to wait: the signal has to be pending already when the failed call returns.
    const timespec now = {};
    sigset_t set = {};

    sigaddset(&set, signal);
    // Runs with all signals blocked, so what the call brings stays pending for this thread and can
    // be fetched below.
    CHECK(thread_call(call...) == -error);
    CHECK(thread_call(SYS_sigtimedwait, &set, nullptr, &now) == signal);
}

static void cause_signals(int)
{
    constexpr int ABSENT = 11; /* no call has this number */
    int fds[2];

    pipe(fds);
    // A pipe without a reader makes the write fail with EPIPE.
    close(fds[0]);
    const int file = open("threads.test", O_RDWR | O_CREAT, 0600);
    cause_signal(SIGPIPE, EPIPE, SYS_write, fds[1], "x", 1);
    // Two bytes, where the caller has set a limit of one for files.
    cause_signal(SIGXFSZ, EFBIG, SYS_write, file, "xx", 2);
    cause_signal(SIGSYS, ENOSYS, ABSENT);
}

/* A thread that blocks what its own calls bring does not end the others, which do not. */
static void signals_for_ones_own_calls()
{
    expect_success(in_child([] {
        const rlimit limit = {1, 1};
        sigset_t all;
        sigfillset(&all);
        CHECK(setrlimit(RLIMIT_FSIZE, &limit) == 0);
        // Only the new thread blocks everything. If one of the signals went to the process
        // instead, the first thread would take it and the child would end by it.
        CHECK(start_thread(&first, cause_signals, 0, 0, &all) == 0 && join_thread(&first) == 0);
    }));
    CHECK(unlink("threads.test") == 0);
}

/* One that all others block waits for a thread that does not. */
static void new_thread_takes_what_is_pending()
{
    sigset_t mask, before;

    sigemptyset(&mask);
    sigaddset(&mask, SIGUSR1);
    CHECK(sigprocmask(SIG_BLOCK, &mask, &before) == 0);
    handled_by = nullptr;
    // The only thread blocks the signal, so it stays pending for the process.
    CHECK(kill(getpid(), SIGUSR1) == 0 && handled_by == nullptr);
    store(stage, 0);
    // Starts with the mask from before, so that the new thread can take the signal at once,
    // without another one being sent.
    CHECK(start_thread(&first, wait_for_stage, 1, 0, &before) == 0);
    CHECK(becomes_true([] { return handled_by == &first; }, 100));
    store(stage, 1);
    CHECK(join_thread(&first) == 0 && sigprocmask(SIG_SETMASK, &before, nullptr) == 0);
}

// The last two cannot be numbers of threads, which go from 0 to 119.
constexpr int CROWD = 120, NOBODY = -1, NO_CROWD = -2;
// The first is an order, the second the answer: who shall take the signal, and who has changed its
// mask accordingly.
static int taker, taking;

/* All sleep until another one is to take the signal. */
static void live_in_crowd(int number)
{
    bool takes = false;
    sigset_t mask;

    sigemptyset(&mask);
    sigaddset(&mask, SIGUSR1);
    for (int now; (now = load(taker)) != NO_CROWD;) {
        // True only when the thread's part changes. With 3 chosen, thread 3 unblocks the signal
        // and reports 3; when NOBODY follows, it blocks it and reports that. The others leave both
        // alone.
        if (takes != (now == number)) {
            takes = !takes;
            thread_call(SYS_sigprocmask, takes ? SIG_UNBLOCK : SIG_BLOCK, &mask, nullptr);
            store(taking, takes ? number : NOBODY);
        }
        // Sleeps only if taker still has the value read above, so a change in between is not
        // missed.
        futex(&taker, FUTEX_WAIT, now);
    }
}

// Returns when the chosen thread has changed its mask, not just when it was told to. With NOBODY,
// it returns when the last taker blocks the signal again.
static void choose_taker(int number)
{
    store(taker, number);
    futex(&taker, FUTEX_WAKE, CROWD);
    CHECK(becomes_true([number] { return load(taking) == number; }));
}

/* Of many threads one takes the signal, and not always the same one. */
static void signals_for_one_of_many()
{
    static thread crowd[CROWD];
    sigset_t mask, before;

    sigemptyset(&mask);
    sigaddset(&mask, SIGUSR1);
    // Blocked before the crowd is started, whose threads inherit this.
    CHECK(sigprocmask(SIG_BLOCK, &mask, &before) == 0);
    taker = taking = NOBODY;
    for (int i = 0; i < CROWD; i++)
        CHECK(start_thread(&crowd[i], live_in_crowd, i) == 0);
    for (const int wanted : {3, CROWD - 1, 3, 20, 0}) {
        handled_by = nullptr;
        // Everybody blocks it, so it has to wait until a taker is chosen.
        CHECK(kill(getpid(), SIGUSR1) == 0);
        sleep_milliseconds(30);
        CHECK(handled_by == nullptr);
        choose_taker(wanted);
        for (int i = 0; i < 3; i++) {
            CHECK(becomes_true([wanted] { return handled_by == &crowd[wanted]; }, 100));
            handled_by = nullptr;
            // The first signal was sent before the loop, so two more are enough for three rounds.
            CHECK(i == 2 || kill(getpid(), SIGUSR1) == 0);
        }
        /* Whoever took the last one may compute by now: the newest thread comes first. */
        store(stage, 0);
        CHECK(start_thread(&second, wait_for_stage, 1, 0, &before) == 0);
        CHECK(kill(getpid(), SIGUSR1) == 0);
        CHECK(becomes_true([] { return handled_by == &second; }, 100));
        store(stage, 1);
        CHECK(join_thread(&second) == 0);
        // Without this the next signal would be taken at once, and a change straight from one
        // taker to another would let both write to taking.
        choose_taker(NOBODY);
    }
    // Any value but null will do. When this thread unblocks the signal it runs the handler itself,
    // and this_thread() is null in the first thread, which is what the last check sees.
    handled_by = &first;
    CHECK(kill(getpid(), SIGUSR1) == 0 && handled_by == &first);
    CHECK(sigprocmask(SIG_SETMASK, &before, nullptr) == 0 && handled_by == nullptr);
    store(taker, NO_CROWD);
    futex(&taker, FUTEX_WAKE, CROWD);
    for (const thread &t : crowd)
        CHECK(join_thread(&t) == 0);
}

/* A signal only passes over hundreds of others who hold it back. */
static void signals_for_first_of_hundreds()
{
    constexpr int EACH = 120; /* instructions, with the compiler's checks */
    const struct {
        int signal;
        void (*handler)(int);
        int how; /* to change the mask */
    } cases[] = {{SIGUSR1, nothing, SIG_UNBLOCK},
                 {SIGUSR1, SIG_IGN, SIG_BLOCK},
                 {SIGURG, SIG_DFL, SIG_UNBLOCK}};
    unsigned costs[3];
    sigset_t all;

    sigfillset(&all);
    // The second round adds 600 threads to the 20, so a signal may cost 600 * 120 = 72000
    // instructions more than in the first round, which only stores its costs.
    for (const int others : {20, 600}) {
        // These are not joined, so one place does for all of them. They end with the child in
        // which this runs.
        for (int i = 0; i < others; i++)
            CHECK(start_thread(&second, [](int) { pause(); }, 0, 0, &all) == 0);
        sleep_milliseconds(500);
        for (int i = 0; i < 3; i++) {
            signal(cases[i].signal, cases[i].handler);
            sigprocmask(cases[i].how, &all, nullptr);
            const unsigned cost = least_instructions([&] { kill(getpid(), cases[i].signal); });
            CHECK(others == 20 || cost < costs[i] + others * EACH);
            costs[i] = cost;
        }
    }
}

static void take_wanted_signal(int wanted)
{
    // If the signal does not come, the wait ends with an error and the join does not hang.
    const timespec limit = {2, 0};
    sigset_t set;

    sigemptyset(&set);
    sigaddset(&set, wanted);
    results[0] = thread_call(SYS_sigtimedwait, &set, nullptr, &limit);
}

/* What does nothing by itself comes to who waits for it, though others do not block it. */
static void waiting_for_idle_signals()
{
    for (const int wanted : {SIGCHLD, SIGURG, SIGCONT}) {
        sigset_t mask;
        sigemptyset(&mask);
        sigaddset(&mask, wanted);
        results[0] = 0;
        // Only this thread blocks the signal. The first one does not, and would simply drop it.
        CHECK(start_thread(&first, take_wanted_signal, wanted, 0, &mask) == 0);
        /* On a busy machine it may wait only after the first of these. */
        CHECK(becomes_true([wanted] { return kill(getpid(), wanted) != 0 || load(results[0]); }));
        CHECK(join_thread(&first) == 0 && results[0] == wanted);
    }
}

static void end_process(int status)
{
    sleep_milliseconds(20);
    _exit(status);
}

static void read_user(int)
{
    // Asks only after the other thread has changed the user.
    wait_for_stage(1);
    results[0] = thread_call(SYS_getuid);
}

/* Whom a process runs for is true of all its threads. */
static void identity()
{
    const pid_t pid = started(fork());
    if (pid == 0) {
        stage = 0;
        start_thread(&first, read_user, 0);
        CHECK(setuid(2000) == 0); /* not 1000, whose processes busy_day kills now and then */
        store(stage, 1);
        CHECK(join_thread(&first) == 0 && results[0] == 2000);
        _exit(failed_checks);
    }
    expect_success(pid);
}

/* A process lives as long as it has a thread, and takes all along when one ends it. */
static void ends_of_processes()
{
    int status;

    pid_t pid = started(fork());
    if (pid == 0) {
        // Sleeps a little before it ends the process, so that the first thread is gone by then.
        // The status has to be that of the thread that stayed.
        start_thread(&first, end_process, 7);
        thread_call(SYS__lwp_exit);
    }
    CHECK(waitpid(pid, &status, 0) == pid && WIFEXITED(status) && WEXITSTATUS(status) == 7);

    pid = started(fork());
    if (pid == 0) {
        stage = 0;
        // The stage they wait for does not come, and one has not even begun. _exit has to end them
        // all.
        for (thread &t : threads)
            start_thread(&t, wait_for_stage, 1, &t == &second ? unsigned{LWP_SUSPENDED} : 0);
        sleep_milliseconds(20);
        _exit(8);
    }
    CHECK(waitpid(pid, &status, 0) == pid && WIFEXITED(status) && WEXITSTATUS(status) == 8);

    pid = started(fork());
    if (pid == 0) {
        // Nobody calls _exit here: the process ends with its last thread, and that counts as
        // success.
        start_thread(&first, nothing, 0);
        thread_call(SYS__lwp_exit);
    }
    expect_success(pid);
}

int main()
{
    every_thread_has_its_pointer();
    failed_creation();
    waiting_and_detaching();
    suspending();
    names();
    control_blocks(0);
    CHECK(start_thread(&first, control_blocks, 0) == 0 && join_thread(&first) == 0);
    waking_up();
    closing_what_another_one_reads();
    signals_for_one_thread();
    signals_for_ones_own_calls();
    new_thread_takes_what_is_pending();
    signals_for_one_of_many();
    // In a child, since it leaves hundreds of threads behind and changes what SIGUSR1 does.
    expect_success(in_child(signals_for_first_of_hundreds));
    waiting_for_idle_signals();
    identity();
    ends_of_processes();
    return failed_checks;
}
