/*
 * Programs that are stopped in the middle of a call: others need not wait for them, and after
 * SIGCONT the call ends as if nothing had happened.
 */
#include "children.h"
#include "loopback.h"
#include "measure.h"
#include "threads.h"
#include <aio.h>
#include <errno.h>
#include <fcntl.h>
#include <mqueue.h>
#include <poll.h>
#include <pty.h>
#include <string.h>
#include <sys/event.h>
#include <sys/eventfd.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

// Stops a program in the middle of a call that sleeps, and checks that it neither holds up others
// nor loses the call. An entry of the tables names a function that puts descriptors into fds, the
// call to be stopped, and what another program does meanwhile or afterwards. An entry runs in a
// child of its own, whose exit status comes back to the loop, which prints the entry's name and
// counts it in failures. The remaining tests check directly and are counted in failed_checks. The
// shared word has to be mapped before the first child begins.
static int failures;
// As a rule the call under test sleeps at fds[0], and fds[1] is the other end or a duplicate.
// Where the test writes a lot or connects, it uses fds[1].
static int fds[2];
// The tests rely on this being more than a pipe, a terminal or a connection holds, so that writing
// all of it sleeps until somebody reads. It is also the place to read into.
static char bytes[200000];
static int *word; /* which all see */

/* In ms. */
static constexpr int MOMENT = 30, LIMIT = 200, SLACK = 60;
static constexpr timespec limit = {0, LIMIT * 1000000}; /* nobody can write here */

static void have_pipe()
{
    CHECK(pipe(fds) == 0);
}

static void have_sockets()
{
    CHECK(socketpair(AF_LOCAL, SOCK_STREAM, 0, fds) == 0);
}

// The counter begins at 0, so a read of its 8 bytes sleeps. The duplicate keeps the counter itself
// open when fds[0] is closed.
static void have_counter()
{
    fds[0] = eventfd(0, 0);
    fds[1] = dup(fds[0]);
}

// One byte is there where the call asks for two with MSG_WAITALL, so recv has something in hand
// and sleeps for the rest. After the shutdown it has to return that 1, not an error.
static void have_half_a_message()
{
    CHECK(socketpair(AF_LOCAL, SOCK_STREAM, 0, fds) == 0 && write(fds[1], "x", 1) == 1);
}

static void have_queue()
{
    fds[0] = kqueue();
    fds[1] = dup(fds[0]);
}

static void have_message_queue()
{
    fds[0] = mq_open("/stops.test", O_RDWR | O_CREAT, 0600, nullptr);
    fds[1] = dup(fds[0]);
    // The two descriptors keep the queue, so the name can go at once and a later entry creates a
    // new, empty one.
    mq_unlink("/stops.test");
}

// Takes bind or connect, which have the same parameters, so that both sides use the same name.
static int at_name(int (*call)(int, const sockaddr *, socklen_t), int fd)
{
    static constexpr sockaddr_un name = {.sun_family = AF_LOCAL, .sun_path = "stops.test"};
    return call(fd, reinterpret_cast<const sockaddr *>(&name), sizeof(name));
}

/* One end listens, and connections to it wait until they are accepted. */
static void have_server()
{
    const int on = 1;
    // A name left by an earlier entry or run would make bind fail.
    unlink("stops.test");
    fds[0] = socket(AF_LOCAL, SOCK_STREAM, 0);
    fds[1] = socket(AF_LOCAL, SOCK_STREAM, 0);
    CHECK(at_name(bind, fds[0]) == 0 && listen(fds[0], 1) == 0);
    CHECK(setsockopt(fds[1], SOL_LOCAL, LOCAL_WAITACCEPT, &on, sizeof(on)) == 0);
}

// The pipe is empty and has a writer, so the read sleeps until its descriptor is closed or
// replaced. Even if another file has the number by then, the answer has to be EBADF.
static void read_closed()
{
    CHECK(read(fds[0], bytes, 1) == -1 && errno == EBADF);
}

// Sleeps only while the word is 0, which it stays, as nobody stores to it. So the wait ends by a
// wake-up, with 0, or by its time, with -ETIMEDOUT in the result and not in errno.
static int wait_for_word(const timespec *longest)
{
    return futex(word, FUTEX_WAIT, 0, longest);
}

/* What a program is stopped in, and what another one then does with the same descriptors. */
static constexpr struct {
    const char *what;
    void (*prepare)();
    void (*call)();
    void (*other)();
} obstacles[] = {
    {"a reader leaves a full pipe", have_pipe,
     [] {
         // Otherwise the signal would end the program before it could see EPIPE.
         signal(SIGPIPE, SIG_IGN);
         // A write that had put some bytes into the pipe before the reader left may still return
         // their number. The next one then fails, and the loop ends.
         while (write(fds[1], bytes, sizeof(bytes)) > 0)
             continue;
         CHECK(errno == EPIPE);
     },
     [] { CHECK(close(fds[0]) == 0); }},
    {"the socket is shut down", have_half_a_message,
     [] { CHECK(recv(fds[0], bytes, 2, MSG_WAITALL) == 1); },
     [] { CHECK(shutdown(fds[0], SHUT_RD) == 0); }},
    {"the descriptor is closed", have_pipe, read_closed, [] { CHECK(close(fds[0]) == 0); }},
    {"it becomes another one", have_pipe, read_closed,
     [] { CHECK(dup2(fds[1], fds[0]) == fds[0]); }},
    {"an event queue is closed", have_queue,
     [] {
         struct kevent event;
         // Running out of time would give 0, so -1 with EBADF shows that the close ended the wait.
         CHECK(kevent(fds[0], nullptr, 0, &event, 1, &limit) == -1 && errno == EBADF);
     },
     [] { CHECK(close(fds[0]) == 0); }},
    {"a message queue is closed", have_message_queue,
     [] { CHECK(mq_receive(fds[0], bytes, sizeof(bytes), nullptr) == -1 && errno == EBADF); },
     [] { CHECK(close(fds[0]) == 0); }},
    {"a socket is closed that connects", have_server,
     [] { CHECK(at_name(connect, fds[1]) == -1 && errno == EBADF); },
     [] { CHECK(close(fds[1]) == 0); }},
    {"another socket takes its place", have_server,
     [] { CHECK(at_name(connect, fds[1]) == -1 && errno == EBADF); },
     [] { CHECK(close(fds[1]) == 0 && socket(AF_LOCAL, SOCK_STREAM, 0) == fds[1]); }},
    {"only one is woken", have_pipe, [] { CHECK(wait_for_word(&limit) == -ETIMEDOUT); },
     [] {
         // Two programs now wait at the word, the first of them stopped. The single wake-up has to
         // reach the second one: if the stopped one used it up, the second would sleep on without
         // a limit, and the first would not see its ETIMEDOUT.
         const pid_t second = in_child([] { CHECK(wait_for_word(nullptr) == 0); });
         sleep_a_moment(MOMENT);
         CHECK(futex(word, FUTEX_WAKE, 1) == 1);
         expect_success(second);
     }},
};

// Gives the program a moment to get into its call, then sends the signal and waits until the stop
// is reported. Without that wait, the caller's next step could come before the program stands
// still. The program has to be a child of the caller, and must not have ended, as the exact status
// is checked.
static void stop(pid_t pid, int sig = SIGSTOP)
{
    int status = -1;
    sleep_a_moment(MOMENT);
    CHECK(kill(pid, sig) == 0);
    CHECK(waitpid(pid, &status, WUNTRACED) == pid && status == W_STOPCODE(sig));
}

static void get_past_stopped_programs()
{
    for (const auto &o : obstacles) {
        const pid_t test = in_child([&o] {
            o.prepare();
            // The comma puts the stop between the two starts: the other program begins only when
            // the first one is known to be stopped.
            const pid_t stopped = beside_us(o.call), other = (stop(stopped), beside_us(o.other));
            int status = -1;
            // Asks again and again instead of waiting, so that another program that hangs becomes
            // a failed check and does not hang the test. In that case status is still -1, and the
            // next check fails too.
            CHECK(becomes_true([&] { return waitpid(other, &status, WNOHANG) == other; }, 100));
            CHECK(status == 0);
            // Only now can the stopped program finish its call and check the result itself.
            kill(stopped, SIGCONT);
            expect_success(stopped);
        });
        int status = -1;
        waitpid(test, &status, 0);
        if (status == 0)
            continue;
        print(o.what, ": not while somebody is stopped");
        failures++;
    }
}

static int elapsed(int since)
{
    return milliseconds() - since;
}

// Checks the result and that the call took 200 to 260 ms, stops included. go_on_after_stops
// continues the program about 60 and 120 ms after its start. A call that began its time anew at
// the second SIGCONT would end at about 120 + 200 = 320 ms, and one that ended at a stop would be
// too early.
static void wait_for_time(int (*call)(), int result, int error)
{
    const int start = milliseconds();
    // A call that succeeds is expected to leave this 0.
    errno = 0;
    CHECK(call() == result && errno == error);
    const int took = elapsed(start);
    if (took < LIMIT || took > LIMIT + SLACK)
        print("waited for ", took, " ms");
    CHECK(took >= LIMIT && took <= LIMIT + SLACK);
}

static sigset_t only(int sig)
{
    sigset_t set;
    sigemptyset(&set);
    sigaddset(&set, sig);
    return set;
}

// Used to prepare, so that the program started afterwards inherits the mask. SIGTERM then stays
// pending for a call that asks for it, instead of ending the program.
static void keep_signal_back()
{
    const sigset_t term = only(SIGTERM);
    CHECK(sigprocmask(SIG_BLOCK, &term, nullptr) == 0);
}

static void write_byte(pid_t)
{
    CHECK(write(fds[1], "x", 1) == 1);
}

static void terminate(pid_t pid)
{
    CHECK(kill(pid, SIGTERM) == 0);
}

// Makes a connection whose near end, fds[0], has unsent bytes and lingers for up to 10 seconds
// when it is closed, while nobody reads at fds[1]. It does not block while it is being filled, so
// the write returns with what found room. Then that is undone, so that a close can wait.
static void have_unread_connection()
{
    const linger patience = {1, 10};
    const sockaddr_in name = at(4711);
    have_loopback();
    const int listening = socket(AF_INET, SOCK_STREAM, 0);
    fds[0] = socket(AF_INET, SOCK_STREAM, 0);
    CHECK(bind(listening, general(name), sizeof(name)) == 0 && listen(listening, 1) == 0);
    CHECK(connect(fds[0], general(name), sizeof(name)) == 0);
    fds[1] = accept(listening, nullptr, nullptr);
    CHECK(setsockopt(fds[0], SOL_SOCKET, SO_LINGER, &patience, sizeof(patience)) == 0);
    fcntl(fds[0], F_SETFL, O_NONBLOCK);
    CHECK(write(fds[0], bytes, sizeof(bytes)) > 0);
    fcntl(fds[0], F_SETFL, 0);
}

// The system uses a request until it is done. So callers keep their copy in static storage, unless
// they wait for the end of the reading as LIO_WAIT does.
static aiocb reading_request()
{
    aiocb request = {};
    request.aio_fildes = fds[0];
    request.aio_buf = vaddr_t(bytes);
    request.aio_nbytes = 1;
    request.aio_lio_opcode = LIO_READ;
    return request;
}

/* Nobody would hear how the connection ended, and others wait for who begins a program. */
static void run_program_without_lingering()
{
    // Two ways to leave the connection to execve: a descriptor to be closed by it, and one that is
    // closed already while a read is still under way.
    static constexpr void (*leave_to_exec[])() = {
        [] { CHECK(fcntl(fds[0], F_SETFD, FD_CLOEXEC) == 0); },
        [] {
            static aiocb request = reading_request();
            CHECK(aio_read(&request) == 0 && close(fds[0]) == 0);
        },
    };

    for (const auto leave : leave_to_exec) {
        const int start = milliseconds();
        expect_success(in_child([leave] {
            // The program begins itself again with a word that makes main return 0 at once. words
            // + 2 points at the final null pointer and so serves as an empty environment.
            static constexpr const char *words[] = {"/bin/stops", "nothing", nullptr};
            have_unread_connection();
            leave();
            CHECK(execve(words[0], words, words + 2) == 0);
        }));
        // Lingering would take up to the 10 seconds set for the socket, so less than one tells the
        // two apart.
        CHECK(milliseconds() - start < 1000);
    }
}

/* Calls that are stopped and go on, and what they wait for, if it is not the time. */
static constexpr struct {
    const char *what;
    void (*prepare)();
    void (*call)();
    // Runs during the first stop and brings what ends or interrupts the call. An entry that has it
    // is stopped only once.
    void (*while_stopped)(pid_t);
    // Runs a moment after the last SIGCONT, when the call should be asleep again.
    void (*afterwards)(pid_t);
} calls[] = {
    {"nanosleep", [] {}, [] { wait_for_time([] { return nanosleep(&limit, nullptr); }, 0, 0); }},
    {"poll", have_pipe,
     [] {
         wait_for_time(
             [] {
                 pollfd entry = {fds[0], POLLIN, 0};
                 return poll(&entry, 1, LIMIT);
             },
             0, 0);
     }},
    {"poll for what comes meanwhile", have_pipe,
     [] {
         pollfd entry = {fds[0], POLLIN, 0};
         CHECK(poll(&entry, 1, -1) == 1 && entry.revents == POLLIN);
     },
     write_byte},
    {"kevent", have_queue,
     [] {
         struct kevent change = {1, EVFILT_USER, EV_ADD};
         CHECK(kevent(fds[0], &change, 1, nullptr, 0, nullptr) == 0);
         /* Made once more, it would fail. */
         wait_for_time(
             [] {
                 // The change is made and the time waited for in one call. If the whole call were
                 // repeated after a stop, the event would be gone, and kevent would report that
                 // error as an event, giving 1 instead of 0.
                 struct kevent change = {1, EVFILT_USER, EV_DELETE}, event;
                 return kevent(fds[0], &change, 1, &event, 1, &limit);
             },
             0, 0);
     }},
    {"sigtimedwait", keep_signal_back,
     [] {
         wait_for_time(
             [] {
                 const sigset_t term = only(SIGTERM);
                 return sigtimedwait(&term, nullptr, &limit);
             },
             -1, EAGAIN);
     }},
    {"sigtimedwait for what comes meanwhile", keep_signal_back,
     [] {
         const sigset_t term = only(SIGTERM);
         CHECK(sigtimedwait(&term, nullptr, nullptr) == SIGTERM);
     },
     terminate},
    {"read, which a signal ends meanwhile", have_pipe,
     [] {
         // Without SA_RESTART the handler ends the read with EINTR. It can run only after SIGCONT,
         // though the signal comes during the stop.
         const struct sigaction action = {.sa_handler = [](int) {}};
         CHECK(sigaction(SIGTERM, &action, nullptr) == 0);
         CHECK(read(fds[0], bytes, 1) == -1 && errno == EINTR);
     },
     terminate},
    {"read, which a signal does not end", have_pipe,
     [] {
         // With SA_RESTART the read has to go on after the handler and get the byte that is
         // written later.
         const struct sigaction action = {.sa_handler = [](int) {}, .sa_flags = SA_RESTART};
         CHECK(sigaction(SIGTERM, &action, nullptr) == 0);
         CHECK(read(fds[0], bytes, 1) == 1);
     },
     terminate, write_byte},
    {"recv with a time limit", have_sockets,
     [] {
         // Far longer than the entry takes: the byte comes after about 150 ms, and the stops must
         // not make the limit pass early.
         const timeval longest = {2, 0};
         CHECK(setsockopt(fds[0], SOL_SOCKET, SO_RCVTIMEO, &longest, sizeof(longest)) == 0);
         CHECK(recv(fds[0], bytes, 1, 0) == 1);
     },
     nullptr, write_byte},
    {"recv until its time is over", have_sockets,
     [] {
         const timeval longest = {0, LIMIT * 1000};
         CHECK(setsockopt(fds[0], SOL_SOCKET, SO_RCVTIMEO, &longest, sizeof(longest)) == 0);
         wait_for_time([] { return int(recv(fds[0], bytes, 1, 0)); }, -1, EAGAIN);
     }},
    {"sigsuspend", [] {},
     [] {
         const sigset_t none = {};
         // The changed number proves that the handler ran before sigsuspend returned. SIGTERM is
         // sent only after both stops, so a return caused by one of them would find no 77.
         signal(SIGTERM, [](int) { fds[0] = 77; });
         CHECK(sigsuspend(&none) == -1 && errno == EINTR && fds[0] == 77);
     },
     nullptr, terminate},
    {"parking", [] {},
     [] {
         timespec left = limit;
         const int start = milliseconds();
         // The time that is left is written back, and has to be 0 when the call ends by its limit,
         // however often it was stopped.
         CHECK(thread_call(SYS_park, CLOCK_MONOTONIC, 0, &left, 0, 0, 0) == -ETIMEDOUT);
         CHECK(elapsed(start) >= LIMIT && elapsed(start) <= LIMIT + SLACK && left.tv_nsec == 0);
     }},
    {"futex", [] {},
     [] {
         const int start = milliseconds();
         CHECK(wait_for_word(&limit) == -ETIMEDOUT);
         CHECK(elapsed(start) >= LIMIT && elapsed(start) <= LIMIT + SLACK);
     }},
    {"aio_suspend", have_pipe,
     [] {
         wait_for_time(
             [] {
                 // Nobody writes, so the request is still pending when aio_suspend gives up, and
                 // has to outlive this function.
                 static aiocb request = reading_request();
                 static const aiocb *const list[] = {&request};
                 CHECK(aio_read(&request) == 0);
                 return aio_suspend(list, 1, &limit);
             },
             -1, EAGAIN);
     }},
    {"lio_listio", have_pipe,
     [] {
         aiocb request = reading_request();
         aiocb *const list[] = {&request};
         CHECK(lio_listio(LIO_WAIT, list, 1, nullptr) == 0);
     },
     nullptr, write_byte},
    {"mq_receive", have_message_queue,
     [] { CHECK(mq_receive(fds[0], bytes, sizeof(bytes), nullptr) == 1); }, nullptr,
     [](pid_t) { CHECK(mq_send(fds[1], "x", 1, 0) == 0); }},
    {"connect", have_server, [] { CHECK(at_name(connect, fds[1]) == 0); }, nullptr,
     [](pid_t) { CHECK(accept(fds[0], nullptr, nullptr) >= 0); }},
    {"accept with other signals blocked",
     [] {
         have_server();
         keep_signal_back();
     },
     [] {
         const sigset_t none = {};
         sigset_t blocked;
         // SIGTERM is let through only for the duration of the call. The next check makes sure
         // that the stops do not keep the former mask from coming back.
         CHECK(paccept(fds[0], nullptr, nullptr, &none, 0) >= 0);
         CHECK(sigprocmask(SIG_BLOCK, nullptr, &blocked) == 0 && sigismember(&blocked, SIGTERM));
     },
     nullptr, [](pid_t) { CHECK(at_name(connect, fds[1]) == 0); }},
    {"close, which lingers", have_unread_connection, [] { CHECK(close(fds[0]) == 0); }, nullptr,
     [](pid_t) {
         // Taking all the bytes lets the lingering close finish. The loop ends when the other side
         // is closed.
         while (read(fds[1], bytes, sizeof(bytes)) > 0)
             continue;
     }},
    {"waitpid", [] {}, [] { expect_success(in_child([] { sleep_a_moment(LIMIT); })); }},
};

static void go_on_after_stops()
{
    for (const auto &c : calls) {
        const pid_t test = in_child([&c] {
            c.prepare();
            const pid_t pid = beside_us(c.call);
            // Two stops show that a call can be continued more than once. With while_stopped there
            // is one, as the call may be over after it, and stop would then meet a program that
            // has ended.
            for (int i = 0; i < 2; i++) {
                stop(pid);
                if (i == 0 && c.while_stopped)
                    c.while_stopped(pid);
                sleep_a_moment(MOMENT);
                CHECK(kill(pid, SIGCONT) == 0);
                if (c.while_stopped)
                    break;
            }
            sleep_a_moment(MOMENT);
            if (c.afterwards)
                c.afterwards(pid);
            expect_success(pid);
        });
        int status = -1;
        waitpid(test, &status, 0);
        if (status == 0)
            continue;
        print(c.what, " does not go on");
        failures++;
    }
}

/* How long all its threads had the processor. The process ends by this. */
static int worked(pid_t pid)
{
    // The sum of the bit and a process number names that process's clock. It is read first, as the
    // process does not outlive end_child.
    const int result = int(nanoseconds(CLOCK_PROCESS_CPUTIME_BIT + pid) / 1000000);
    end_child(pid);
    return result;
}

/* Who waits at the same file as one whose descriptor is closed may be woken, but not for long. */
static void sleep_on_beside_a_close()
{
    static constexpr struct {
        void (*prepare)();
        void (*call)();
    } waits[] = {
        {have_pipe, [] { read(fds[0], bytes, 1); }},
        {have_sockets, [] { read(fds[0], bytes, 1); }},
        {have_counter, [] { read(fds[0], bytes, 8); }},
        {have_message_queue, [] { mq_receive(fds[0], bytes, sizeof(bytes), nullptr); }},
    };

    for (const auto &w : waits) {
        w.prepare();
        // The two that stay have descriptors of their own, which the close below does not touch.
        // The one that leaves shares ours and has to return.
        const pid_t staying[] = {in_child(w.call), in_child(w.call)}, leaving = beside_us(w.call);
        sleep_a_moment(MOMENT);
        CHECK(close(fds[0]) == 0);
        expect_success(leaving);
        // Somebody woken over and over would compute for most of these 200 ms. Less than 50 are
        // allowed.
        sleep_a_moment(LIMIT);
        for (const pid_t pid : staying)
            CHECK(worked(pid) < LIMIT / 4);
        close(fds[1]);
    }
}

static void have_terminal()
{
    termios modes;
    CHECK(openpty(&fds[0], &fds[1], nullptr, nullptr, nullptr) == 0);
    CHECK(tcgetattr(fds[1], &modes) == 0);
    // Without output processing the bytes arrive as they were written. Otherwise a newline could
    // become two characters, and the comparison would fail.
    modes.c_oflag = 0;
    CHECK(tcsetattr(fds[1], TCSANOW, &modes) == 0);
}

static ssize_t write_all()
{
    return write(fds[1], bytes, sizeof(bytes));
}

/* More than there is room for, by programs that have their descriptors to themselves. */
static void write_all_in_spite_of_stops()
{
    static constexpr struct {
        void (*prepare)();
        ssize_t (*call)();
    } calls[] = {
        {have_pipe, write_all},
        {have_pipe,
         [] {
             // The request names no open file, but aio_read has to accept it. The write then
             // happens in a program that has used asynchronous input before.
             static aiocb request = {.aio_buf = vaddr_t(bytes), .aio_fildes = -1};
             CHECK(aio_read(&request) == 0);
             return write_all();
         }},
        {have_terminal, write_all},
        {have_sockets, write_all},
        {have_sockets, [] { return send(fds[1], bytes, sizeof(bytes), 0); }},
    };

    // The values move on every two or three bytes: 0 to 2 give 0, 3 gives 21 >> 4 = 1, 16 gives 7.
    // So a piece that is out of place is likely to show in the comparison.
    for (std::size_t i = 0; i < sizeof(bytes); i++)
        bytes[i] = i * 7 >> 4;
    for (const auto &c : calls) {
        static char received[sizeof(bytes)];
        std::size_t count = 0;
        c.prepare();
        const pid_t pid = in_child([&c] { CHECK(c.call() == sizeof(bytes)); });
        // The child has its own copy. Ours has to go, or reading would not come to an end when the
        // child is done.
        close(fds[1]);
        for (int i = 0; i < 3; i++) {
            stop(pid);
            CHECK(kill(pid, SIGCONT) == 0);
            // At most 3000 bytes are taken in the three rounds, so the writer finds a little room,
            // goes on, and is stopped in the same write again.
            count += read(fds[0], received + count, 1000);
        }
        while (const ssize_t more = read(fds[0], received + count, sizeof(received) - count))
            count += more;
        CHECK(count == sizeof(bytes) && memcmp(received, bytes, sizeof(bytes)) == 0);
        close(fds[0]);
        expect_success(pid);
    }
}

/* There is nobody any more for whom the rest could be written. */
static void leave_terminal_that_is_closed()
{
    struct stat info;
    have_terminal();
    const pid_t pid = in_child([] {
        const ssize_t written = write_all();
        CHECK(written > 0 && written < ssize_t(sizeof(bytes)));
    });
    sleep_a_moment(MOMENT);
    CHECK(fstat(fds[1], &info) == 0);
    // revoke takes a name, so the terminal gets a second one here, with the same device number.
    CHECK(mknod("stops.test.tty", S_IFCHR | 0600, info.st_rdev) == 0);
    CHECK(revoke("stops.test.tty") == 0 && unlink("stops.test.tty") == 0);
    expect_success(pid);
    close(fds[0]);
    close(fds[1]);
}

/* One thread takes all signals for the others, and the terminal's stop is not for it. */
static void stop_thread_for_signals()
{
    const pid_t pid = in_child([] {
        static thread other;
        static const sigset_t taken = only(SIGTERM), stops = only(SIGTSTP);
        // SIGTSTP does not stop members of an orphaned process group. This new group has a parent
        // outside it, in the same session, and so is none.
        CHECK(setpgid(0, 0) == 0);
        // The order decides who blocks what. The other thread starts in between and inherits a
        // blocked SIGTERM, but not a blocked SIGTSTP. The first thread blocks both, so the stop
        // can come only through the other one and still has to hold for the whole process.
        sigprocmask(SIG_BLOCK, &taken, nullptr);
        start_thread(&other, [](int) { sleep_milliseconds(1000000); }, 0);
        sigprocmask(SIG_BLOCK, &stops, nullptr);
        const timespec second = {1, 0};
        CHECK(sigtimedwait(&taken, nullptr, &second) == SIGTERM);
    });
    stop(pid, SIGTSTP);
    // Sent during the stop, it stays pending, as both threads block it, and sigtimedwait takes it
    // after SIGCONT.
    terminate(pid);
    CHECK(kill(pid, SIGCONT) == 0);
    expect_success(pid);
}

int main(int count, char **words)
{
    // This is the program that run_program_without_lingering begins. It has to leave before the
    // tests, which would begin it again.
    if (count == 2 && strcmp(words[1], "nothing") == 0)
        return 0;
    word = static_cast<int *>(
        mmap(nullptr, 8192, PROT_READ | PROT_WRITE, MAP_ANON | MAP_SHARED, -1, 0));
    get_past_stopped_programs();
    go_on_after_stops();
    sleep_on_beside_a_close();
    write_all_in_spite_of_stops();
    leave_terminal_that_is_closed();
    stop_thread_for_signals();
    run_program_without_lingering();
    // The comparison makes this 0 or 1. A plain sum of 256 would look like success in an exit
    // status.
    return failures + failed_checks != 0;
}
