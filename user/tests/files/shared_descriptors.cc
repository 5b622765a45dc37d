/* Threads and processes that use the same descriptors, while one of them closes or takes away. */
#include "children.h"
#include "measure.h"
#include "settings.h"
#include "threads.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <pty.h>
#include <signal.h>
#include <string.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

static constexpr char path[] = "/tmp/shared";

static int lock_first_byte(int fd, int command, short type = F_WRLCK)
{
    struct flock lock = {};
    lock.l_type = type;
    lock.l_len = 1;
    return fcntl(fd, command, &lock) == 0 ? lock.l_type : -errno;
}

/* The locks of a process end with it, though nobody closes what it had open. */
static void locks_of_the_dead()
{
    const int fd = open(path, O_RDWR | O_CREAT, 0600);
    expect_success(beside_us([fd] { CHECK(lock_first_byte(fd, F_SETLK) == F_WRLCK); }));
    CHECK(lock_first_byte(fd, F_GETLK) == F_UNLCK);
    CHECK(lock_first_byte(fd, F_SETLKW) == F_WRLCK);
    close(fd);
}

/* Who opens a file with a lock empties it when he has that, and not before. */
static void empty_with_lock()
{
    constexpr int flags = O_RDWR | O_TRUNC | O_EXLOCK | O_NONBLOCK;
    const int fd = open(path, O_RDWR | O_EXLOCK);
    CHECK(write(fd, "data", 4) == 4);
    CHECK(open(path, flags) == -1 && errno == EAGAIN && lseek(fd, 0, SEEK_END) == 4);
    CHECK(close(fd) == 0);
    const int next = open(path, flags);
    CHECK(next >= 0 && lseek(next, 0, SEEK_END) == 0 && close(next) == 0);
}

/* Those of a file that is revoked go at once, and who waits for one hears of it. */
static void locks_on_revoked_files()
{
    for (int (*lock)(int) : {+[](int fd) { return lock_first_byte(fd, F_SETLKW); },
                             +[](int fd) { return flock(fd, LOCK_EX) == 0 ? F_WRLCK : -errno; }}) {
        const int fd = open(path, O_RDWR);
        CHECK(lock(fd) == F_WRLCK);
        const pid_t waiter = in_child([lock] { CHECK(lock(open(path, O_RDWR)) == -EBADF); });
        sleep_milliseconds(50);
        CHECK(revoke(path) == 0);
        expect_success(waiter);
        expect_success(in_child([lock] { CHECK(lock(open(path, O_RDWR)) == F_WRLCK); }));
        close(fd);
    }
}

static unsigned cost_of_lock(int fd)
{
    constexpr int ROUNDS = 100;
    const unsigned start = instructions();
    for (int i = 0; i < ROUNDS; i++)
        for (const short type : {F_UNLCK, F_WRLCK})
            CHECK(lock_first_byte(fd, F_SETLK, type) == type);
    return (instructions() - start) / ROUNDS;
}

/* The first of many locks costs hardly more than the only one. */
static void have_many_locks()
{
    const int fd = open(path, O_RDWR);
    const unsigned alone = cost_of_lock(fd);
    struct flock lock = {};
    lock.l_type = F_WRLCK;
    lock.l_len = 1;
    for (int i = 4000; i > 0; i--) {
        lock.l_start = 2 * i;
        CHECK(fcntl(fd, F_SETLK, &lock) == 0);
    }
    const unsigned first = cost_of_lock(fd);
    if (first >= 2 * alone)
        print("the only lock: ", alone, ", the first of many: ", first);
    CHECK(first < 2 * alone);
}

static int fds[2], waits_with, to_open;

/* Each waits by way of a descriptor, and has to be told what happened to it only at the end. */
static constexpr struct {
    const char *what;
    int (*prepare)();
    void (*wait)(int);
    void (*end)();
} waits[] = {
    {"opening a FIFO below a directory",
     [] {
         unlink("/tmp/fifo");
         CHECK(mkfifo("/tmp/fifo", 0600) == 0);
         return open("/tmp", O_RDONLY);
     },
     [](int) { CHECK(thread_call(SYS_openat, waits_with, "fifo", O_RDONLY) >= 0); },
     [] { open("/tmp/fifo", O_WRONLY); }},
    {"reading from a FIFO",
     [] {
         to_open = open("/tmp/fifo", O_RDWR);
         return open("/tmp/fifo", O_RDONLY);
     },
     [](int) {
         char c;
         CHECK(thread_call(SYS_read, waits_with, &c, 1) == 1);
     },
     [] { write(to_open, "x", 1); }},
    {"waiting for a lock",
     [] {
         to_open = open(path, O_RDWR);
         CHECK(flock(to_open, LOCK_EX) == 0);
         return open(path, O_RDWR);
     },
     [](int) { CHECK(thread_call(SYS_flock, waits_with, LOCK_EX) == 0); },
     [] { CHECK(flock(to_open, LOCK_UN | LOCK_NB) == 0); }},
    {"reading from a terminal",
     [] {
         CHECK(openpty(&fds[0], &fds[1], nullptr, nullptr, nullptr) == 0);
         return fds[1];
     },
     [](int) {
         char text[9];
         CHECK(thread_call(SYS_read, waits_with, text, sizeof(text)) == 2);
     },
     [] { write(fds[0], "x\n", 2); }},
    {"reading from one's own terminal",
     [] {
         CHECK(openpty(&fds[0], &fds[1], nullptr, nullptr, nullptr) == 0);
         CHECK(setsid() == getpid() && ioctl(fds[1], TIOCSCTTY, 0) == 0);
         return open("/dev/tty", O_RDWR);
     },
     [](int) {
         char text[9];
         CHECK(thread_call(SYS_read, waits_with, text, sizeof(text)) == 2);
     },
     [] { write(fds[0], "x\n", 2); }},
};

/* However long the others wait. */
static void close_what_others_wait_for()
{
    for (const auto &w : waits) {
        static thread waiter;
        waits_with = w.prepare();
        start_thread(&waiter, w.wait, 0);
        sleep_milliseconds(50);
        const pid_t watch = in_child([&w] {
            sleep_milliseconds(5000);
            print(w.what, ": the descriptor cannot be closed");
            kill(getppid(), SIGKILL);
        });
        CHECK(close(waits_with) == 0 && fcntl(waits_with, F_GETFD) == -1);
        end_child(watch);
        w.end();
        join_thread(&waiter);
    }
}

/* Who wants a number that another process's open has, which lasts, can be killed. */
static void wait_for_reserved_number()
{
    const pid_t child = in_child([] {
        beside_us([] { open("/tmp/fifo", O_RDONLY); });
        sleep_milliseconds(50);
        const int taken = open("/dev/null", O_RDONLY) - 1;
        dup2(0, taken);
    });
    int status = 0;
    sleep_milliseconds(200);
    kill(child, SIGKILL);
    CHECK(becomes_true([&] { return waitpid(child, &status, WNOHANG) == child; }));
    CHECK(WIFSIGNALED(status));
    close(open("/tmp/fifo", O_WRONLY)); /* which lets the other one go */
}

/* Each user gets half of the files at most, and three together not the last ones. */
static void take_all_files()
{
    const staying_children<3> takers([] {
        rlimit limit;
        getrlimit(RLIMIT_NOFILE, &limit);
        limit.rlim_cur = limit.rlim_max;
        setrlimit(RLIMIT_NOFILE, &limit);
        CHECK(setuid(7 + getpid() % 3) == 0); /* their numbers follow each other */
        while (open("/dev/null", O_RDONLY) >= 0)
            continue;
        for (int i = 0; i < 20; i++)
            CHECK(open("/dev/null", O_RDONLY) == -1);
    });
    const int fd = open("/tmp", O_RDONLY);
    CHECK(fd >= 0 && close(fd) == 0);
    const int complaints = times_logged("file: table is full");
    CHECK(complaints > 0 && complaints < 4);
}

/* A signal that all threads block waits for one of them, though it would do nothing by default. */
static void signals_after_a_thread_has_ended()
{
    static thread short_lived;
    sigset_t child = {};
    sigaddset(&child, SIGCHLD);
    start_thread(&short_lived, [](int) {}, 0);
    sleep_milliseconds(20);
    sigprocmask(SIG_BLOCK, &child, nullptr);
    const pid_t pid = in_child([] {});
    sleep_milliseconds(50);
    const timespec now = {};
    siginfo_t info;
    CHECK(sigtimedwait(&child, &info, &now) == SIGCHLD);
    CHECK(waitpid(pid, nullptr, 0) == pid);
    join_thread(&short_lived);
    sigprocmask(SIG_UNBLOCK, &child, nullptr);
}

/* It is another program that closes a descriptor of the same file. */
static void write_all_beside_a_close()
{
    static constexpr int (*open_two[])(int *) = {
        pipe, [](int *fds) { return socketpair(AF_LOCAL, SOCK_STREAM, 0, fds); }};
    static char bytes[200000];
    static int fds[2];
    for (const auto open_one : open_two) {
        CHECK(open_one(fds) == 0);
        const pid_t staying =
            in_child([] { CHECK(write(fds[1], bytes, sizeof(bytes)) == sizeof(bytes)); });
        sleep_a_moment(30);
        const pid_t leaving =
            beside_us([] { CHECK(write(fds[1], bytes, 1) == -1 && errno == EBADF); });
        sleep_a_moment(30);
        CHECK(close(fds[1]) == 0);
        expect_success(leaving);
        while (read(fds[0], bytes, sizeof(bytes)) > 0)
            continue;
        expect_success(staying);
        close(fds[0]);
    }
}

int main()
{
    locks_of_the_dead();
    empty_with_lock();
    locks_on_revoked_files();
    expect_success(in_child(have_many_locks));
    expect_success(in_child(close_what_others_wait_for));
    write_all_beside_a_close();
    wait_for_reserved_number();
    expect_success(in_child(take_all_files));
    expect_success(in_child(signals_after_a_thread_has_ended));
    unlink("/tmp/fifo");
    unlink(path);
    return failed_checks;
}
