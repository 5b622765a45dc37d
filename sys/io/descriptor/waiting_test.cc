/*
 * A descriptor is closed while a thread waits in its file, which lives on: the thread leaves at
 * once, and those that come later by another descriptor wait as ever.
 */
#include "abi/clock.h"
#include "abi/fcntl.h"
#include "io/descriptor/syscalls.h"
#include "io/event/scan.h"
#include "io/pipe/pipe.h"
#include "kern/test/ktest.h"
#include "kern/test/open_files.h"
#include "kern/test/threads.h"

// One call in a thread of its own. The test fills in `call` and `fd`, starts `run`, and reads
// `error` only after `ends` has come true.
struct waiting_call {
    int (*call)(int fd);
    int fd;
    int error;
    // Written by one thread while another looks at it again and again, so each look must go to
    // memory.
    volatile bool done;
    // Comes from the start of the thread, so `sleeps` can be asked only after that.
    lwp *thread;

    static void run(void *self)
    {
        auto waiting = static_cast<waiting_call *>(self);
        waiting->error = waiting->call(waiting->fd);
        // Set after `error`, which the test reads once it sees this.
        waiting->done = true;
        kthread_exit(0);
    }
    bool sleeps()
    {
        // A wait channel is asked for as well, so that the thread is known to sleep for something.
        return wait_until([this] { return thread->l_stat == LSSLEEP && thread->l_wchan; });
    }
    bool ends()
    {
        return wait_until([this] { return done; });
    }
};

static char bytes[PIPE_SIZE];

static int call_read(int fd)
{
    // 8 bytes suit all the files here: a pipe gives any number, but counters and timers give a
    // whole 64-bit one.
    const sys_read_args args = {fd, as_user_ptr(bytes), 8};
    register_t moved;
    return sys_read(curlwp, &args, &moved);
}

static int write_number(int fd, std::uint64_t number)
{
    const sys_write_args args = {fd, as_user_ptr(&number), sizeof(number)};
    register_t moved;
    return sys_write(curlwp, &args, &moved);
}

static int call_write(int fd)
{
    // Adds 1 to a counter, or puts 8 bytes into a pipe.
    return write_number(fd, 1);
}

static int scan_events(int fd)
{
    // The sink drops its events and reports success, as the test cares only whether the scan comes
    // back.
    static constexpr kevent_ops ops = {.keo_put_events = [](void *, const struct kevent *,
                                                            user_ptr<struct kevent>, std::size_t,
                                                            int) { return 0; }};
    event_sink sink = {.ops = &ops, .room = 1};
    const fd_guard fp(fd);
    return kqueue_scan(static_cast<kqueue *>(fp->f_data), &sink, nullptr, nullptr);
}

static int pipe_end(int which, int *other)
{
    int fds[2];
    KCHECK_EQ(pipe1(curlwp, fds, 0), 0);
    *other = fds[!which];
    return fds[which];
}

static int full_pipe(int *reading)
{
    const int fd = pipe_end(1, reading);
    // Exactly as much as the pipe holds, so this write goes through and the next has to wait.
    const sys_write_args args = {fd, as_user_ptr(bytes), PIPE_SIZE};
    register_t moved;
    KCHECK_EQ(sys_write(curlwp, &args, &moved), 0);
    return fd;
}

static int counter(unsigned value)
{
    int fd = -1;
    KCHECK_EQ(do_eventfd(curlwp, value, 0, &fd), 0);
    return fd;
}

static int full_counter()
{
    const int fd = counter(0);
    // A counter holds at most 2^64 - 2, which is this number. Adding 1 more must wait until
    // somebody reads.
    KCHECK_EQ(write_number(fd, ~std::uint64_t{0} - 1), 0);
    return fd;
}

static void add_event(int fd)
{
    // Adds the event and triggers it in one change, so that a waiting scan has something to
    // return.
    struct kevent kev = {
        .ident = 1, .filter = EVFILT_USER, .flags = EV_ADD | EV_CLEAR, .fflags = NOTE_TRIGGER};
    fd_guard fp(fd);
    kqueue_register(static_cast<kqueue *>(fp->f_data), &kev);
}

/* How a thread comes to wait, and what lets it go on. */
static constexpr struct {
    const char *what;
    // Returns the descriptor to wait at. `other` is set for pipes alone and stays -1 elsewhere.
    int (*open)(int *other);
    int (*call)(int fd);
    // Gets a descriptor that is still open, which need not be the one that was opened first.
    void (*satisfy)(int fd, int other);
} cases[] = {
    {"an empty pipe", [](int *other) { return pipe_end(0, other); }, call_read,
     [](int, int other) { call_write(other); }},
    {"a full pipe", full_pipe, call_write,
     [](int, int other) {
         // Takes out all PIPE_SIZE bytes, 8 at a time; as that many are there, none of these reads
         // has to wait.
         for (unsigned i = 0; i < PIPE_SIZE / 8; i++)
             call_read(other);
     }},
    {"a counter of nothing", [](int *) { return counter(0); }, call_read,
     [](int fd, int) { call_write(fd); }},
    {"a full counter", [](int *) { return full_counter(); }, call_write,
     [](int fd, int) { call_read(fd); }},
    {"a timer that is not set",
     [](int *) {
         int fd = -1;
         KCHECK_EQ(do_timerfd_create(curlwp, CLOCK_MONOTONIC, 0, &fd), 0);
         return fd;
     },
     call_read,
     [](int fd, int) {
         // No interval, and a first expiry after 1000000 ns: the timer runs out once, 1 ms from
         // now.
         const itimerspec moment = {{}, {0, 1000000}};
         KCHECK_EQ(do_timerfd_settime(curlwp, fd, 0, &moment, nullptr, nullptr), 0);
     }},
    {"a queue without events",
     [](int *) {
         int fd = -1;
         KCHECK_EQ(kqueue1(curlwp, 0, &fd), 0);
         return fd;
     },
     scan_events, [](int fd, int) { add_event(fd); }},
};

KTEST(closing_a_descriptor_sends_waiters_away)
{
    own_table table;

    for (auto &c : cases) {
        test_threads threads;
        int other = -1, copy;
        const int fd = c.open(&other);
        {
            // The guard has to be gone before `close_fd`, which would otherwise wait for this very
            // thread to let go.
            fd_guard fp(fd);
            // The second descriptor keeps the file alive after the first is closed.
            KCHECK_EQ(fd_dup(fp, 0, &copy, false), 0);
        }
        waiting_call first = {.call = c.call, .fd = fd}, second = {.call = c.call, .fd = copy};
        first.thread = threads.start(waiting_call::run, &first);
        KCHECK(first.sleeps());
        KCHECK_EQ(close_fd(fd), 0);
        KCHECK(first.ends());
        // The call is to begin again, and would then find its descriptor closed.
        KCHECK_EQ(first.error, ERESTART);

        second.thread = threads.start(waiting_call::run, &second);
        KCHECK(second.sleeps());
        // Gives the second thread 5 ticks in which it could leave wrongly, if the sending off
        // still had an effect on it.
        kpause("test", false, 5, nullptr);
        KCHECK(!second.done);
        c.satisfy(copy, other);
        KCHECK(second.ends());
        KCHECK_EQ(second.error, 0);
    }
}

// Lets the test's own call go on, but not before the thread that was sent off has left.
struct late_help {
    const waiting_call *leaving;
    void (*satisfy)(int fd, int other);
    int fd, other;

    static void run(void *self)
    {
        auto help = static_cast<late_help *>(self);
        wait_until([help] { return help->leaving->done; });
        help->satisfy(help->fd, help->other);
        kthread_exit(0);
    }
};

/* A thread that asked again and again would keep less urgent ones from ever leaving. */
KTEST(who_comes_while_waiters_are_sent_away_sleeps)
{
    own_table table;

    for (auto &c : cases) {
        test_threads threads;
        int other = -1;
        const int fd = c.open(&other);
        waiting_call leaving = {.call = c.call, .fd = fd};
        late_help help = {&leaving, c.satisfy, fd, other};
        leaving.thread = threads.start(waiting_call::run, &leaving);
        KCHECK(leaving.sleeps());
        // Started before the test itself goes to sleep in the call below, since nobody else would
        // wake it.
        threads.start(late_help::run, &help);
        {
            // `sleep` gives ERESTART only while somebody waits for users of a descriptor, so that
            // has to be so here.
            const close_in_progress others;
            fd_guard fp(fd);
            // Called directly, without a close, so that the descriptor can be used again in the
            // next line.
            fp->f_ops->fo_restart(fp);
            // Comes after the sending off and must sleep, though the first thread may not have
            // left yet. It returns when the helper satisfies it, which happens only after that
            // thread is done.
            c.call(fd);
        }
        KCHECK(leaving.done);
    }
}

/* An open in progress has reserved a number and may take long. */
KTEST(closing_all_from_one_on_passes_by_what_is_reserved)
{
    own_table table;
    int fds[2], reserved, more[2];
    register_t result;

    KCHECK_EQ(pipe1(curlwp, fds, 0), 0);
    // Lies between the two pipes, as numbers are given out from the lowest free one; so the
    // closing has to get past it to reach `more`.
    KCHECK_EQ(fd_alloc(&proc0, 0, &reserved), 0);
    KCHECK_EQ(pipe1(curlwp, more, 0), 0);
    const sys_fcntl_args args = {fds[1], F_CLOSEM, nullptr};
    KCHECK_EQ(sys_fcntl(curlwp, &args, &result), 0);
    // With `more` closed the reserved number is the highest left: it was neither closed nor waited
    // for.
    KCHECK_EQ(curlwp->l_fd->fd_lastfile, reserved);
    KCHECK(fd_isused(curlwp->l_fd, fds[0]) && !fd_isused(curlwp->l_fd, fds[1]));
    // Gives the number back, as no file was ever put there.
    fd_abort(&proc0, nullptr, reserved);
}
