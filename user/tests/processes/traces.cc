/*
 * Processes whose doings are recorded, on the volume of a disk. What the records must say is in
 * tests/trace_test, which reads them on this machine.
 */
#include "abi/old_records.h"
#include "as_user.h"
#include "children.h"
#include "on_disk.h"
#include <dirent.h>
#include <fcntl.h>
#include <initializer_list>
#include <signal.h>
#include <stdio.h>
#include <string.h>
#include <sys/event.h>
#include <sys/eventfd.h>
#include <sys/ktrace.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <time.h>

extern "C" {
int getdents(int fd, char *, std::size_t) asm("__getdents30");
int compat_43_sendmsg(int fd, const msghdr43 *, int flags);
}

// With KTR_INHERIT a child made by fork is traced too, so what do_many_things() has its child do
// goes into the same trace.
static constexpr int EVERYTHING = KTR_TYPES | KTR_INHERIT;
static constexpr int VERSION = 2 << KTR_VERSION_SHIFT;
// One buffer serves as source and target everywhere, so its contents change on the way. It must
// hold more than KTR_USER_MAXLEN bytes for utrace, and the data of the longest record that is read
// back.
static char buffer[20000];

// ktrace does not make its file, as the ENOENT in refusals() shows, so it has to be there before.
// If open fails, close(-1) fails as well, and one check covers both.
static void create(const char *path)
{
    CHECK(close(open(path, O_CREAT | O_TRUNC | O_WRONLY, 0644)) == 0);
}

// A handler that does nothing lets SIGUSR1 be delivered without ending the process.
static void nothing(int) {}

/* The headers of these messages come from the kernel, whose own addresses nobody may read. */
static void send_messages()
{
    int ends[2], passed = 1;
    iovec piece = {buffer, 1};
    // The old form of a message passes descriptors as a plain array of int. Here it is one,
    // descriptor 1.
    const msghdr43 old = {.msg_iov = reinterpret_cast<vaddr_t>(&piece),
                          .msg_iovlen = 1,
                          .msg_accrights = reinterpret_cast<vaddr_t>(&passed),
                          .msg_accrightslen = sizeof(passed)};

    CHECK(socketpair(AF_UNIX, SOCK_DGRAM, 0, ends) == 0);
    CHECK(send(ends[0], buffer, 1, 0) == 1 && recv(ends[1], buffer, 1, 0) == 1);
    CHECK(compat_43_sendmsg(ends[0], &old, 0) == 1);
    // Nobody receives the last message. It goes away with the sockets, and so does the descriptor
    // in it.
    CHECK(close(ends[0]) == 0 && close(ends[1]) == 0);
}

/* In this order, which the records must keep. */
static void do_many_things()
{
    const int fd = open("data", O_CREAT | O_TRUNC | O_RDWR, 0600);
    CHECK(write(fd, buffer, sizeof(buffer)) == sizeof(buffer));
    CHECK(pread(fd, buffer, 5, 3) == 5);
    CHECK(close(fd) == 0);
    CHECK(open("/mnt/nowhere/at/all", O_RDONLY) == -1);

    const int directory = open(".", O_RDONLY);
    CHECK(getdents(directory, buffer, 4096) > 0 && close(directory) == 0);

    struct sigaction action = {};
    action.sa_handler = nothing;
    sigaction(SIGUSR1, &action, nullptr);
    CHECK(kill(getpid(), SIGUSR1) == 0);

    CHECK(utrace("a label that is far too long", "data", 4) == 0);
    // The greatest length that is allowed, then one byte more, then an address where nothing is
    // mapped.
    CHECK(utrace("most", buffer, KTR_USER_MAXLEN) == 0);
    CHECK(utrace("more", buffer, KTR_USER_MAXLEN + 1) == -1 && errno == ENOSPC);
    CHECK(utrace("nowhere", reinterpret_cast<const void *>(16), 4) == -1 && errno == EFAULT);
    send_messages();

    const pid_t pid = started(fork());
    if (pid == 0) {
        const char *const arguments[] = {"hello", "two words", nullptr};
        const char *const environment[] = {"A=1", nullptr};
        execve("/bin/hello", arguments, environment);
        _exit(1);
    }
    int status = -1;
    // Waiting here keeps the whole life of the child, up to its exit, before the point where the
    // caller ends the trace.
    CHECK(waitpid(pid, &status, 0) == pid);
}

static void every_doing_is_recorded()
{
    create("trace");
    const pid_t pid = started(fork());
    if (pid == 0) {
        // The child traces itself, so that the calls of the test process stay out of the file.
        CHECK(ktrace("trace", KTROP_SET | VERSION, EVERYTHING, getpid()) == 0);
        do_many_things();
        CHECK(ktrace(nullptr, KTROP_CLEAR, EVERYTHING, getpid()) == 0);
        getppid(); /* which nobody hears of */
        // The child counts failures in its own copy of failed_checks, so only its exit status can
        // tell the parent of them.
        _exit(failed_checks != 0);
    }
    int status = -1;
    CHECK(waitpid(pid, &status, 0) == pid && status == 0);
}

/* Far more calls than a queue can hold. */
static void nothing_is_lost()
{
    create("many");
    const pid_t pid = started(fork());
    if (pid == 0) {
        // Process number 0 names nobody here and must be refused. The same request with a real
        // number follows.
        CHECK(ktrace("many", KTROP_SET | 1 << KTR_VERSION_SHIFT, KTR_SYSCALL | KTR_SYSRET, 0) ==
              -1);
        CHECK(ktrace("many", KTROP_SET | 1 << KTR_VERSION_SHIFT, KTR_SYSCALL | KTR_SYSRET,
                     getpid()) == 0);
        // Each call gives a record on entry and one on return, 10000 for the loop. As umask
        // returns the mask before, the record of one return matches the argument of the previous
        // call. The mask changes in the child only.
        for (int i = 0; i < 5000; i++)
            umask(i & 0777);
        _exit(failed_checks != 0);
    }
    int status = -1;
    CHECK(waitpid(pid, &status, 0) == pid && status == 0);
}

static void refusals()
{
    const int self = getpid();
    // The argument is evaluated first, so errno is still that of the call. It is looked at only if
    // the call failed.
    const auto error_of = [](int result) { return result == 0 ? 0 : errno; };

    create("refused");
    CHECK(error_of(ktrace("/mnt", KTROP_SET, KTR_SYSCALL, self)) == EISDIR || errno == EACCES);
    CHECK(error_of(ktrace("none", KTROP_SET, KTR_SYSCALL, self)) == ENOENT);
    CHECK(error_of(ktrace("refused", KTROP_SET, 0, self)) == EINVAL);
    CHECK(error_of(ktrace("refused", KTROP_SET | 3 << KTR_VERSION_SHIFT, KTR_SYSCALL, self)) ==
          EPERM);
    CHECK(error_of(ktrace("refused", KTROP_SET, KTR_SYSCALL, 99999)) == ESRCH);
    CHECK(error_of(ktrace("refused", KTROP_SET, KTR_SYSCALL, -99999)) == ESRCH);
    // The least int, whose negation does not fit into an int. As a process group it must be just
    // as unknown as the one above.
    CHECK(error_of(ktrace("refused", KTROP_SET, KTR_SYSCALL, -0x7fffffff - 1)) == ESRCH);
    const int fd = open("refused", O_RDONLY);
    CHECK(error_of(fktrace(fd, KTROP_SET, KTR_SYSCALL, self)) == EBADF && close(fd) == 0);

    const int queue = kqueue();
    CHECK(error_of(fktrace(queue, KTROP_SET, KTR_SYSCALL, self)) == EBADF && close(queue) == 0);

    // Now everybody may write to the file, so that EPERM below is about the process to be traced
    // and not about the file.
    CHECK(chmod("refused", 0666) == 0);
    expect_error(
        1000, "trace the first process",
        [] { return ktrace("refused", KTROP_SET, KTR_SYSCALL, 1); }, EPERM);
    expect_error(
        1000, "trace its parent",
        [] { return ktrace("refused", KTROP_SET, KTR_SYSCALL, getppid()); }, EPERM);
}

/* The reader of a pipe sees it soon, and when he goes, nobody is traced any more. */
static void watching_through_a_pipe()
{
    int pipes[2];
    CHECK(pipe(pipes) == 0);
    const pid_t pid = started(fork());
    if (pid == 0) {
        // If the child kept this end, the pipe would still have a reader after the parent has
        // closed its own.
        close(pipes[0]);
        CHECK(fktrace(pipes[1], KTROP_SET | VERSION, KTR_SYSCALL, getpid()) == 0);
        // The trace goes on without this descriptor, since it holds the open pipe itself.
        close(pipes[1]);
        for (;;)
            getppid();
    }
    close(pipes[1]);
    ktr_header header;
    CHECK(read(pipes[0], &header, sizeof(header)) == sizeof(header));
    CHECK(header.ktr_pid == pid && strcmp(header.ktr_comm, "traces") == 0);
    CHECK(close(pipes[0]) == 0);
    end_child(pid);
}

/* All of it, unless the file ends before. */
static bool read_whole(int fd, void *data, std::size_t size)
{
    // A pipe may give less than was asked for: of 100 bytes, 60 may come first, and then 40 are
    // read to data + 60. A size of 0 succeeds without a read, so a record without data is not
    // taken for the end.
    for (ssize_t got; size > 0; size -= got, data = static_cast<char *>(data) + got)
        if ((got = read(fd, data, size)) <= 0)
            return false;
    return true;
}

/* The process waits for whoever reads its trace, and no call is left out. */
static void a_slow_reader_gets_everything()
{
    constexpr int CALLS = 4000;
    int pipes[2];
    CHECK(pipe(pipes) == 0);
    const pid_t pid = started(fork());
    if (pid == 0) {
        close(pipes[0]);
        CHECK(fktrace(pipes[1], KTROP_SET | VERSION, KTR_SYSCALL, getpid()) == 0);
        close(pipes[1]);
        for (int i = 0; i < CALLS; i++)
            umask(i);
        _exit(failed_checks != 0);
    }
    // Otherwise the loop below would never see the end of the pipe, which comes when the last
    // writer is gone.
    close(pipes[1]);
    const timespec a_second = {1};
    // Nobody reads meanwhile, so the records pile up and the child has to wait.
    nanosleep(&a_second, nullptr);

    ktr_header header;
    int seen = 0;
    while (read_whole(pipes[0], &header, sizeof(header)) &&
           read_whole(pipes[0], buffer, header.ktr_len)) {
        std::int32_t argument;
        memcpy(&argument, buffer + sizeof(ktr_syscall_data), sizeof(argument));
        // Counts only the argument that is due next. If call 7 were missing, seen would stay at 7,
        // since 8 and all later ones differ from it, and the check after the loop would fail.
        seen += argument == seen;
    }
    CHECK(seen == CALLS && close(pipes[0]) == 0);
    CHECK(waitpid(pid, nullptr, 0) == pid);
}

/* Who is traced into a pipe that nobody reads still does what signals want. */
static void signals_end_the_wait_for_a_reader()
{
    for (const int sig : {SIGTERM, SIGKILL}) {
        int pipes[2], status = -1;
        CHECK(pipe(pipes) == 0);
        const pid_t pid = started(fork());
        if (pid == 0) {
            // Both processes keep both ends open here. The pipe thus has a reader that never
            // reads, and it fills up instead of breaking.
            CHECK(fktrace(pipes[1], KTROP_SET | VERSION, EVERYTHING, getpid()) == 0);
            for (;;)
                getppid();
        }
        const timespec a_second = {1};
        timespec before, after;
        nanosleep(&a_second, nullptr);
        clock_gettime(CLOCK_MONOTONIC, &before);
        // The status of a process that a signal ended without a core dump is the bare number of
        // the signal.
        CHECK(kill(pid, sig) == 0 && waitpid(pid, &status, 0) == pid && status == sig);
        clock_gettime(CLOCK_MONOTONIC, &after);
        // In milliseconds; the second part may be negative. From 1.950 s to 2.010 s it is 1000 -
        // 940 = 60.
        CHECK((after.tv_sec - before.tv_sec) * 1000 + (after.tv_nsec - before.tv_nsec) / 1000000 <
              200);
        CHECK(close(pipes[0]) == 0 && close(pipes[1]) == 0);
    }
}

static int full_counter(int flags)
{
    // 2^64 - 2 is the most that an eventfd counter can hold, so any further write that adds to it
    // has to wait, or fails with EFD_NONBLOCK.
    const std::uint64_t most = ~std::uint64_t{0} - 1;
    const int fd = eventfd(0, flags);
    CHECK(write(fd, &most, sizeof(most)) == sizeof(most));
    return fd;
}

/* A FIFO that has its only reader at its own other end. */
static int full_fifo()
{
    mkfifo("fifo", 0600);
    // Opened for both directions, it needs no other process, and writes to it find a reader.
    const int fd = open("fifo", O_RDWR | O_NONBLOCK);
    // A write of 1000 bytes can be refused while fewer still fit. Single bytes then fill the rest.
    for (const int size : {1000, 1})
        while (write(fd, buffer, size) > 0)
            continue;
    return fd;
}

/* What waits for room for ever, and what refuses each write. */
static constexpr int (*full_files[])() = {[] { return full_counter(0); },
                                          [] { return full_counter(EFD_NONBLOCK); }, full_fifo};

/* A trace into a file that takes nothing, and that nobody else has. 0, or an error number. */
static int trace_into_nothing(int number)
{
    // The three kinds take turns: 0 is the counter that blocks, 1 the one that refuses, 2 the
    // FIFO, 3 the first again.
    const int fd = full_files[number % 3]();
    const pid_t pid = started(fork());
    if (pid == 0)
        _exit(fktrace(fd, KTROP_SET | VERSION, KTR_SYSCALL, getpid()) == 0 ? 0 : errno);
    int status = -1;
    // The traced child has ended and our descriptor is closed, so only the trace can still hold
    // the file.
    CHECK(waitpid(pid, &status, 0) == pid && close(fd) == 0);
    // The next FIFO can then be a new one under the same name. For the counters there is nothing
    // to remove, and the result does not matter.
    unlink("fifo");
    return WEXITSTATUS(status);
}

/* Their number has a limit, and no writer waits for ever. */
static void files_that_take_nothing()
{
    int count = 0, error;
    // Goes on until a trace is refused. The limit may be anything from 51 to 100 traces, as long
    // as the refusal is EAGAIN.
    while ((error = trace_into_nothing(count)) == 0 && count < 100)
        count++;
    CHECK(error == EAGAIN && count > 50);
    const timespec a_while = {61};
    nanosleep(&a_while, nullptr);
    // Fifty are fewer than the first round got, so each must succeed if the old ones have given up
    // during the pause.
    for (count = 0; count < 50; count++)
        CHECK(trace_into_nothing(count) == 0);
    nanosleep(&a_while, nullptr);
}

// The last step alone sleeps for 2 * 61 = 122 seconds. The files "trace" and "many" are left in
// place for whoever reads them afterwards.
static int test()
{
    refusals();
    every_doing_is_recorded();
    nothing_is_lost();
    watching_through_a_pipe();
    a_slow_reader_gets_everything();
    signals_end_the_wait_for_a_reader();
    files_that_take_nothing();
    return 0;
}

int main()
{
    return run_on_disk(test);
}
