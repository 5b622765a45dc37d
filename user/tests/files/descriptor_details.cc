/* What only this system does with descriptors and pipes, or only this way. */
#include "abi/pathconf.h"
#include "children.h"
#include "measure.h"
#include "settings.h"
#include "threads.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <sched.h>
#include <signal.h>
#include <stdio.h>
#include <string.h>
#include <sys/event.h>
#include <sys/eventfd.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/select.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/timerfd.h>
#include <time.h>
#include <unistd.h>

extern "C" {
long long two_results() asm("pipe"); /* both registers */
int fpathconf(int fd, int name);
int posix_fadvise(int fd, int pad, long long offset, long long length, int advice);
}

static int size_of_buffer(int fd)
{
    struct stat status;
    CHECK(fstat(fd, &status) == 0 && S_ISFIFO(status.st_mode));
    return status.st_blksize;
}

static int number(int fd, unsigned long command)
{
    int value = -1;
    CHECK(ioctl(fd, command, &value) == 0);
    return value;
}

static void pipes()
{
    static char bytes[20000];
    const long long ends = two_results();
    const int input = ends >> 32, output = int(ends);

    CHECK(input >= 3 && output == input + 1);
    CHECK(number(output, FIONSPACE) == 16384 && number(output, FIONREAD) == 0);
    CHECK(write(output, bytes, 5) == 5 && number(input, FIONREAD) == 5);
    CHECK(number(output, FIONWRITE) == 5 && size_of_buffer(output) == 16384);
    CHECK(read(input, bytes, 100) == 5);
    /* A large write makes it grow. */
    CHECK(write(output, bytes, sizeof(bytes)) == int(sizeof(bytes)));
    CHECK(size_of_buffer(input) == 65536 && number(input, FIONREAD) == int(sizeof(bytes)));
    CHECK(fpathconf(input, PC_PIPE_BUF) == 512);
    CHECK(fpathconf(input, PC_NAME_MAX) == -1 && errno == EINVAL);
    CHECK(posix_fadvise(input, 0, 0, 0, POSIX_FADV_NORMAL) == ESPIPE);

    CHECK(flock(input, LOCK_EX) == -1 && errno == EOPNOTSUPP);

    int fds[2];
    CHECK(pipe2(fds, O_APPEND) == -1 && errno == EINVAL);
    const int before = fcntl(0, F_MAXFD);
    CHECK(pipe2(reinterpret_cast<int *>(16), 0) == -1 && errno == EFAULT);
    CHECK(fcntl(0, F_MAXFD) == before);

    /* Nobody reads: a signal, unless it is not wanted. */
    signal(SIGPIPE, SIG_DFL);
    CHECK(fcntl(output, F_SETNOSIGPIPE, 1) == 0 && fcntl(output, F_GETNOSIGPIPE) == 1);
    CHECK(fcntl(output, F_SETFL, O_NONBLOCK) == 0);
    close(input);
    CHECK(write(output, bytes, 1) == -1 && errno == EPIPE);
}

/* Few bytes go a short way, which ends where a page is missing; nothing is lost or comes twice. */
static void missing_pages()
{
    alignas(8192) static char untouched[5][8192];
    char *const nowhere = reinterpret_cast<char *>(16), *const kernel = nowhere - 0x40000000 * 2u;
    char got[100];
    int fds[2];

    CHECK(pipe2(fds, O_NONBLOCK) == 0);
    for (int size : {1, 2, 100}) {
        for (char *bad : {nowhere, kernel})
            CHECK(write(fds[1], bad, size) == -1 && errno == EFAULT);
        CHECK(read(fds[0], got, size) == -1 && errno == EAGAIN);
        CHECK(write(fds[1], "abc", 3) == 3);
        for (char *bad : {nowhere, kernel})
            CHECK(read(fds[0], bad, size) == -1 && errno == EFAULT);
        CHECK(read(fds[0], got, sizeof(got)) == 3 && memcmp(got, "abc", 3) == 0);
    }
    CHECK(write(fds[1], untouched[0], 1) == 1 && write(fds[1], untouched[1], 100) == 100);
    CHECK(write(fds[1], "de", 2) == 2);
    CHECK(read(fds[0], untouched[2], 1) == 1 && read(fds[0], untouched[3], 101) == 101);
    CHECK(read(fds[0], untouched[4], 1) == 1);
    CHECK(untouched[2][0] == 0 && untouched[3][100] == 'd' && untouched[4][0] == 'e');
    close(fds[0]);
    close(fds[1]);
}

/* Times are those of the last clock tick. */
static void times()
{
    const timespec moment = {0, 50000000};
    struct stat made, used;
    int fds[2];

    CHECK(pipe(fds) == 0 && fstat(fds[0], &made) == 0);
    nanosleep(&moment, nullptr);
    CHECK(write(fds[1], "x", 1) == 1 && fstat(fds[0], &used) == 0);
    const auto since = [&](const timespec &time) {
        return (time.tv_sec - made.st_mtim.tv_sec) * 1000000000ll + time.tv_nsec -
               made.st_mtim.tv_nsec;
    };
    CHECK(since(used.st_mtim) >= 40000000 && since(used.st_atim) == 0);
    close(fds[0]);
    close(fds[1]);
}

static void owners()
{
    static int signals = 0, told;
    int fds[2];

    CHECK(pipe(fds) == 0);
    struct sigaction action = {};
    action.sa_sigaction = [](int, siginfo_t *info, void *) {
        signals++;
        told = info->_info._reason._poll._fd;
    };
    action.sa_flags = SA_SIGINFO;
    CHECK(sigaction(SIGIO, &action, nullptr) == 0);
    CHECK(fcntl(fds[0], F_SETOWN, getpid()) == 0 && fcntl(fds[0], F_GETOWN) == getpid());
    CHECK(fcntl(fds[0], F_SETFL, O_ASYNC) == 0 && (fcntl(fds[0], F_GETFL) & O_ASYNC));
    write(fds[1], "x", 1);
    CHECK(signals == 1 && told == fds[0]);
    CHECK(fcntl(fds[0], F_SETFL, 0) == 0);
    write(fds[1], "x", 1);
    CHECK(signals == 1);

    /* Who writes hears of the room that a reader makes. */
    char byte;
    CHECK(fcntl(fds[1], F_SETOWN, getpid()) == 0 && fcntl(fds[1], F_SETFL, O_ASYNC) == 0);
    CHECK(read(fds[0], &byte, 1) == 1 && signals == 2 && told == fds[1]);
    CHECK(fcntl(fds[1], F_SETFL, 0) == 0 && read(fds[0], &byte, 1) == 1 && signals == 2);

    /* An open can ask for it, too. */
    CHECK(mkfifo("details.test", 0600) == 0);
    const int fifo = open("details.test", O_RDWR | O_ASYNC);
    CHECK(fcntl(fifo, F_SETOWN, getpid()) == 0 && write(fifo, "x", 1) == 1 && signals == 3);
    CHECK(close(fifo) == 0 && unlink("details.test") == 0);
}

/* Of several files that have news while the signal waits, the program hears of the last one. */
static void owner_of_several()
{
    constexpr int SEVERAL = 3;
    static int signals = 0, told;
    int fds[SEVERAL][2];
    struct kevent event = {SIGIO, EVFILT_SIGNAL, EV_ADD};
    const int queue = kqueue();
    struct sigaction action = {};
    sigset_t mask;

    CHECK(kevent(queue, &event, 1, nullptr, 0, nullptr) == 0);
    for (auto &ends : fds)
        CHECK(pipe(ends) == 0 && fcntl(ends[0], F_SETOWN, getpid()) == 0 &&
              fcntl(ends[0], F_SETFL, O_ASYNC) == 0);
    const auto write_to_all = [&] {
        for (const auto &ends : fds)
            CHECK(write(ends[1], "x", 1) == 1);
    };
    sigemptyset(&mask);
    sigaddset(&mask, SIGIO);
    action.sa_sigaction = [](int, siginfo_t *info, void *) {
        signals++;
        told = info->_info._reason._poll._fd;
    };
    action.sa_flags = SA_SIGINFO;
    CHECK(sigaction(SIGIO, &action, nullptr) == 0 && sigprocmask(SIG_BLOCK, &mask, nullptr) == 0);
    write_to_all();
    CHECK(signals == 0 && sigprocmask(SIG_UNBLOCK, &mask, nullptr) == 0);
    CHECK(signals == 1 && told == fds[SEVERAL - 1][0]);

    /* It waits though it does nothing by default, as somebody may be about to wait for it. */
    signal(SIGIO, SIG_DFL);
    CHECK(sigprocmask(SIG_BLOCK, &mask, nullptr) == 0);
    write_to_all();
    siginfo_t info;
    const timespec now = {};
    CHECK(sigtimedwait(&mask, &info, &now) == SIGIO);
    CHECK(info._info._reason._poll._fd == fds[SEVERAL - 1][0]);
    CHECK(sigtimedwait(&mask, &info, &now) == -1);

    /* Of one file the last news: that an answer has come, and not that the question was read. */
    int ends[2];
    char byte;
    CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
    CHECK(fcntl(ends[0], F_SETOWN, getpid()) == 0 && fcntl(ends[0], F_SETFL, O_ASYNC) == 0);
    for (const bool between : {false, true}) {
        CHECK(write(ends[0], "?", 1) == 1 && read(ends[1], &byte, 1) == 1);
        CHECK(!between || kill(getpid(), SIGIO) == 0);
        CHECK(write(ends[1], "!", 1) == 1 && sigtimedwait(&mask, &info, &now) == SIGIO);
        CHECK(info._info._code == POLL_IN && info._info._reason._poll._fd == ends[0]);
    }
    CHECK(fcntl(ends[0], F_SETFL, 0) == 0);
    CHECK(close(ends[0]) == 0 && close(ends[1]) == 0);
    CHECK(sigprocmask(SIG_UNBLOCK, &mask, nullptr) == 0);
    write_to_all();

    /* An event queue counts all. */
    CHECK(kevent(queue, nullptr, 0, &event, 1, &now) == 1 && event.data == 3 * SEVERAL + 5);
    close(queue);
    for (const auto &ends : fds)
        CHECK(close(ends[0]) == 0 && close(ends[1]) == 0);
}

/* What waits about a file that was closed meanwhile does not hide news of the next one. */
static void owner_of_one_after_another()
{
    const timespec now = {};
    siginfo_t info;
    sigset_t mask;

    sigemptyset(&mask);
    sigaddset(&mask, SIGIO);
    CHECK(sigprocmask(SIG_BLOCK, &mask, nullptr) == 0);
    for (const bool overlapping : {false, true}) {
        int old[2], next[2];
        const auto open_async = [](int *ends) {
            CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
            CHECK(fcntl(ends[0], F_SETOWN, getpid()) == 0);
            CHECK(fcntl(ends[0], F_SETFL, O_ASYNC) == 0);
        };
        open_async(old);
        if (overlapping)
            open_async(next);
        CHECK(write(old[1], "x", 1) == 1 && close(old[0]) == 0 && close(old[1]) == 0);
        const int other = dup(0); /* has the old one's number */
        if (!overlapping)
            open_async(next);
        CHECK(write(next[1], "x", 1) == 1 && sigtimedwait(&mask, &info, &now) == SIGIO);
        CHECK(info._info._reason._poll._fd == next[0]);

        /* Who waits already is told the same. */
        const pid_t writer = started(fork());
        if (writer == 0) {
            sleep_a_moment(20);
            _exit(write(next[1], "x", 1) != 1);
        }
        info = {};
        CHECK(sigtimedwait(&mask, &info, nullptr) == SIGIO);
        CHECK(info._info._reason._poll._fd == next[0]);
        expect_success(writer);
        CHECK(close(other) == 0 && close(next[0]) == 0 && close(next[1]) == 0);
        sigtimedwait(&mask, &info, &now);
    }
    CHECK(sigprocmask(SIG_UNBLOCK, &mask, nullptr) == 0);
}

/* Nobody searches the descriptors of processes that do not want to know. */
static void owners_who_ignore_it()
{
    int fds[2];
    CHECK(setpgid(0, 0) == 0 && pipe(fds) == 0 && fcntl(fds[0], F_SETOWN, -getpid()) == 0 &&
          fcntl(fds[0], F_SETFL, O_ASYNC) == 0);
    const auto write_one = [&] { write(fds[1], "x", 1); };
    const unsigned alone = least_instructions(write_one);
    const staying_children<1> other([&] {
        constexpr int HIGH = 1500;
        const rlimit limit = {HIGH + 1, HIGH + 1};
        CHECK(setrlimit(RLIMIT_NOFILE, &limit) == 0 && dup2(0, HIGH) == HIGH);
        close(fds[0]);
    });
    CHECK(least_instructions(write_one) < 2 * alone);
}

static void pass_through_fifo(bool reads)
{
    char bytes[5] = {};
    const int fd = open("details.test", reads ? O_RDONLY : O_WRONLY);
    CHECK((reads ? read(fd, bytes, 5) : write(fd, bytes, 5)) == 5);
    close(fd);
}

/* A signal does not part those who have met at a FIFO, whichever of them has waited there. */
static void disturbed_meetings()
{
    constexpr sched_param urgent = {1}, usual = {-1};
    static volatile int signals = 0;
    struct sigaction action = {};
    action.sa_handler = [](int) { signals = signals + 1; };
    CHECK(sigaction(SIGUSR1, &action, nullptr) == 0);
    CHECK(mkfifo("details.test", 0600) == 0);
    for (const bool reads : {false, true}) {
        const pid_t waiting = in_child([reads] {
            pass_through_fifo(reads);
            CHECK(signals == 1);
        });
        sleep_a_moment(50);
        /* It does not run between the signal and the other open. */
        CHECK(thread_call(SYS__sched_setparam, 0, 0, SCHED_FIFO, &urgent) == 0);
        CHECK(kill(waiting, SIGUSR1) == 0);
        pass_through_fifo(!reads);
        CHECK(thread_call(SYS__sched_setparam, 0, 0, SCHED_OTHER, &usual) == 0);
        expect_success(waiting);
    }
    CHECK(unlink("details.test") == 0);
}

/* Who sees the end of a pipe, as a program ends, finds the rest of its files given up as well. */
static void given_up_together()
{
    const int fd = open("details.test", O_RDWR | O_CREAT, 0600);
    int ends[2];
    char byte;

    CHECK(pipe(ends) == 0);
    const pid_t child = in_child([&] {
        for (int i = 0; i < 100; i++)
            CHECK(dup(0) != -1);
        CHECK(flock(open("details.test", O_RDWR), LOCK_EX) == 0 && write(ends[1], ".", 1) == 1);
        sleep_a_moment(20);
    });
    close(ends[1]);
    CHECK(read(ends[0], &byte, 1) == 1 && flock(fd, LOCK_EX | LOCK_NB) == -1);
    CHECK(read(ends[0], &byte, 1) == 0 && flock(fd, LOCK_EX | LOCK_NB) == 0);
    expect_success(child);
    CHECK(close(ends[0]) == 0 && close(fd) == 0 && unlink("details.test") == 0);
}

/* A process is not in its own way with one kind of locks when it takes the other; others are. */
static void both_kinds_of_locks()
{
    const int fd = open("details.test", O_RDWR | O_CREAT, 0600);
    const auto lock_part = [](int file, short type) {
        struct flock part = {};
        part.l_type = type;
        return fcntl(file, F_SETLK, &part);
    };
    const auto refuses_others = [&] {
        expect_success(in_child([&] {
            const int own = open("details.test", O_RDWR);
            CHECK(lock_part(own, F_WRLCK) == -1 && flock(own, LOCK_EX | LOCK_NB) == -1);
        }));
    };
    CHECK(flock(fd, LOCK_EX) == 0 && lock_part(fd, F_WRLCK) == 0);
    CHECK(flock(fd, LOCK_UN) == 0);
    refuses_others();
    CHECK(flock(fd, LOCK_EX | LOCK_NB) == 0 && lock_part(fd, F_UNLCK) == 0);
    refuses_others();
    CHECK(close(fd) == 0 && unlink("details.test") == 0);
}

static void files()
{
    const int fd = open("details.test", O_RDWR | O_CREAT, 0600), queue = kqueue();
    char path[1024];

    CHECK(fcntl(fd, F_GETPATH, path) == 0 && path[0] == '/');
    const unsigned length = strlen(path);
    CHECK(length > 12 && strcmp(path + length - 12, "details.test") == 0);
    for (const char *directory : {"/", "/dev"}) {
        const int opened = open(directory, O_RDONLY);
        CHECK(fcntl(opened, F_GETPATH, path) == 0 && strcmp(path, directory) == 0);
        close(opened);
    }
    CHECK(fcntl(queue, F_GETPATH, path) == -1 && errno == EOPNOTSUPP);
    CHECK(fpathconf(fd, PC_PATH_MAX) == 1024);
    CHECK(fpathconf(queue, PC_PIPE_BUF) == -1 && errno == EINVAL);
    for (int advice : {POSIX_FADV_NORMAL, POSIX_FADV_RANDOM, POSIX_FADV_SEQUENTIAL,
                       POSIX_FADV_DONTNEED, POSIX_FADV_NOREUSE})
        CHECK(posix_fadvise(fd, 0, 0, 0, advice) == 0);
    CHECK(posix_fadvise(fd, 0, 100, 50, POSIX_FADV_DONTNEED) == 0);
    CHECK(posix_fadvise(fd, 0, 0, 0, 6) == EINVAL);
    CHECK(posix_fadvise(fd, 0, -1, 0, 0) == EINVAL && posix_fadvise(fd, 0, 1, -1, 0) == EINVAL);
    CHECK(posix_fadvise(fd, 0, 1, 0x7fffffffffffffffll, 0) == EINVAL);
    CHECK(posix_fadvise(77, 0, 0, 0, 0) == EBADF);
    /* No file can be so large, and nobody gets a signal for that. */
    CHECK(pwrite(fd, path, 2, 0x7fffffffffffffffll) == -1 && errno == EFBIG);
    CHECK(unlink("details.test") == 0);
}

/* Loops of events want none of their descriptors to wait. Not all of them have an owner. */
static void flags_and_owners()
{
    const int queue = kqueue();
    CHECK(fcntl(queue, F_SETFL, O_NONBLOCK) == 0 && fcntl(queue, F_GETFL) & O_NONBLOCK);
    for (const int fd : {queue, open("/", O_RDONLY), eventfd(0, 0), timerfd_create(0, 0)}) {
        CHECK(fcntl(fd, F_GETOWN) == -1 && errno == ENOTTY);
        CHECK(fcntl(fd, F_SETOWN, getpid()) == -1 && errno == ENOTTY);
        close(fd);
    }
}

/* No descriptor is ready that is not there, though the table does not reach so far. */
static void select_beyond_the_table()
{
    fd_set set;
    timeval now = {};
    FD_ZERO(&set);
    FD_SET(255, &set);
    CHECK(select(256, &set, nullptr, nullptr, &now) == -1 && errno == EBADF);

    /* Who lowers the limit closes nothing. */
    int ends[2];
    CHECK(pipe2(ends, 0) == 0 && dup2(ends[0], 70) == 70);
    const int usual = setting("kern.maxfiles");
    ::set("kern.maxfiles", 32);
    FD_ZERO(&set);
    FD_SET(70, &set);
    CHECK(select(71, &set, nullptr, nullptr, &now) == 0 && !FD_ISSET(70, &set));
    ::set("kern.maxfiles", usual);
    for (const int fd : {ends[0], ends[1], 70})
        CHECK(close(fd) == 0);
}

/* A device has no end, and its descriptor's offset none either. */
static void beyond_all_offsets()
{
    constexpr off_t LAST = 0x7fffffffffffffff;
    char bytes[10] = {};
    const int fd = open("/dev/null", O_RDWR);
    CHECK(lseek(fd, LAST, SEEK_SET) == LAST);
    CHECK(write(fd, bytes, sizeof(bytes)) == sizeof(bytes));
    CHECK(close(fd) == 0);
}

/* Each byte that a program prints arrives as it is: line ends and parts of characters, too. */
static void printed_bytes()
{
    static constexpr char format[] = "%s|%260s|%-12.11s|%c";
    char all[256] = {}, expected[600], printed[600];
    int ends[2];
    for (int i = 0; i < 255; i++)
        all[i] = char(i + 1);
    CHECK(pipe(ends) == 0);

    const int length = snprintf(expected, sizeof(expected), format, all, all, all, 0x9b);
    CHECK(length == 531 && memcmp(expected, all, 255) == 0);
    CHECK(fprintf(reinterpret_cast<FILE *>(ends[1]), format, all, all, all, 0x9b) == length);
    CHECK(read(ends[0], printed, sizeof(printed)) == length);
    CHECK(memcmp(printed, expected, length) == 0);
    close(ends[0]);
    close(ends[1]);
}

int main()
{
    pipes();
    missing_pages();
    times();
    owners();
    owner_of_several();
    owner_of_one_after_another();
    expect_success(in_child(owners_who_ignore_it));
    disturbed_meetings();
    given_up_together();
    both_kinds_of_locks();
    files();
    flags_and_owners();
    select_beyond_the_table();
    beyond_all_offsets();
    printed_bytes();
    CHECK(fcntl(-1, F_CLOSEM) == -1 && errno == EBADF);
    CHECK(fcntl(3, F_CLOSEM) == 0 && fcntl(0, F_MAXFD) == 2);
    return failed_checks != 0;
}
