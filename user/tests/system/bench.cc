/* What the calls cost that programs make most, in instructions. */
#include "measure.h"
#include "threads.h"
#include <fcntl.h>
#include <initializer_list>
#include <poll.h>
#include <signal.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

constexpr int PAGE = 8192;
constexpr int PAGES = 200;
static volatile char memory[PAGES * PAGE];

/* A byte goes to another process, and one comes back. */
static void measure_pipes()
{
    int there[2], back[2];
    char byte = 0;

    pipe(there);
    pipe(back);
    if (started(fork()) == 0) {
        close(there[1]);
        while (read(there[0], &byte, 1) == 1)
            write(back[1], &byte, 1);
        _exit(0);
    }
    measure("two bytes through pipes between two processes", 500, [&](int) {
        write(there[1], &byte, 1);
        read(back[0], &byte, 1);
    });
    close(there[1]);
    wait(nullptr);
    measure("write and read a byte in one process", 500, [&](int) {
        write(back[1], &byte, 1);
        read(back[0], &byte, 1);
    });
    measure("write and read 8 KiB", 100, [&](int) {
        write(back[1], const_cast<char *>(memory), PAGE);
        read(back[0], const_cast<char *>(memory), PAGE);
    });
}

/* The same through local sockets. */
static void measure_sockets()
{
    int ends[2];
    char byte = 0;

    socketpair(AF_UNIX, SOCK_STREAM, 0, ends);
    if (started(fork()) == 0) {
        close(ends[0]);
        while (read(ends[1], &byte, 1) == 1)
            write(ends[1], &byte, 1);
        _exit(0);
    }
    measure("two bytes through a local socket between two processes", 500, [&](int) {
        write(ends[0], &byte, 1);
        read(ends[0], &byte, 1);
    });
    close(ends[0]);
    close(ends[1]);
    wait(nullptr);

    socketpair(AF_UNIX, SOCK_STREAM, 0, ends);
    for (int size : {1, 1024, 8192})
        measure("write and read through a local socket", 200, [&](int) {
            write(ends[0], const_cast<char *>(memory), size);
            read(ends[1], const_cast<char *>(memory), size);
        });
    close(ends[0]);
    close(ends[1]);
}

/* Much data from one process to another, by the kilobyte. */
static void measure_bulk(const char *what, int in, int out)
{
    constexpr int PIECE = 65536, ROUNDS = 32;

    if (started(fork()) == 0) {
        for (int round = 0; round <= ROUNDS; round++)
            for (int left = PIECE; left > 0;)
                left -= int(read(in, const_cast<char *>(memory), left));
        _exit(0);
    }
    measure(what, ROUNDS, [&](int) { write(out, const_cast<char *>(memory), PIECE); });
    wait(nullptr);
}

/* What a call costs that does nothing but to find its file and its device. */
static void measure_devices()
{
    char byte = 0;
    CHECK(mknod("/tmp/null", S_IFCHR | 0666, 0x202) == 0);
    CHECK(mknod("/tmp/zero", S_IFCHR | 0666, 0x20c) == 0);
    const int null = open("/tmp/null", O_RDWR), zero = open("/tmp/zero", O_RDWR);
    measure("read a zero", 1000, [&](int) { read(zero, &byte, 1); });
    measure("write a byte to null", 1000, [&](int) { write(null, &byte, 1); });
    measure("lseek", 1000, [&](int) { lseek(zero, 0, SEEK_SET); });
    close(null);
    close(zero);
    unlink("/tmp/null");
    unlink("/tmp/zero");
}

static void measure_poll()
{
    constexpr int PIPES = 64;
    pollfd entries[PIPES];
    rlimit limit;

    getrlimit(RLIMIT_NOFILE, &limit);
    limit.rlim_cur = 2 * PIPES + 10;
    setrlimit(RLIMIT_NOFILE, &limit);
    for (pollfd &entry : entries) {
        int ends[2];
        CHECK(pipe(ends) == 0);
        entry = {ends[0], POLLIN, 0};
    }
    measure("poll 64 idle pipes", 100, [&](int) { poll(entries, PIPES, 0); });
}

/* Files in a directory two levels down, so that no lookup is the one before. */
static void measure_names()
{
    constexpr int FILES = 16;
    static char names[FILES][16] = {};
    struct stat st;
    CHECK(mkdir("/tmp/a", 0755) == 0 && mkdir("/tmp/a/b", 0755) == 0 && chdir("/tmp") == 0);
    for (int i = 0; i < FILES; i++) {
        memcpy(names[i], "a/b/file.", 9);
        names[i][9] = char('a' + i);
        CHECK(close(open(names[i], O_CREAT | O_RDWR, 0644)) == 0);
    }
    measure("stat", 500, [&](int i) { stat(names[i % FILES], &st); });
    measure("stat of a path with five names", 500, [&](int) { stat("/tmp/a/b/../b/file.a", &st); });
    measure("open and close", 500, [](int i) { close(open(names[i % FILES], O_RDONLY)); });
    for (const char *name : names)
        unlink(name);
    CHECK(chdir("/") == 0 && rmdir("/tmp/a/b") == 0 && rmdir("/tmp/a") == 0);
}

static thread partner;
static int turn;

static void answer(int)
{
    while (turn >= 0) {
        futex(&turn, FUTEX_WAIT | FUTEX_PRIVATE_FLAG, 0);
        if (turn == 1) {
            turn = 0;
            futex(&turn, FUTEX_WAKE | FUTEX_PRIVATE_FLAG, 1);
        }
    }
}

static void answer_parked(int first)
{
    while (turn == 0)
        thread_call(SYS_park, 3, 0, nullptr, first, nullptr, nullptr);
}

static void measure_threads()
{
    static const int self = thread_call(SYS__lwp_self);

    measure("start and join a thread", 100, [](int) {
        start_thread(&partner, [](int) {}, 0);
        join_thread(&partner);
    });
    measure("wake nobody", 500, [](int) { futex(&turn, FUTEX_WAKE | FUTEX_PRIVATE_FLAG, 1); });

    start_thread(&partner, answer, 0);
    measure("a word there and back by futexes", 500, [](int) {
        turn = 1;
        futex(&turn, FUTEX_WAKE | FUTEX_PRIVATE_FLAG, 1);
        while (turn == 1)
            futex(&turn, FUTEX_WAIT | FUTEX_PRIVATE_FLAG, 1);
    });
    turn = -1;
    futex(&turn, FUTEX_WAKE | FUTEX_PRIVATE_FLAG, 1);
    join_thread(&partner);

    turn = 0;
    start_thread(&partner, answer_parked, self);
    measure("unpark and park there and back", 500,
            [](int) { thread_call(SYS_park, 3, 0, nullptr, partner.id, nullptr, nullptr); });
    turn = -1;
    thread_call(SYS__lwp_unpark, partner.id, nullptr);
    join_thread(&partner);
}

int main()
{
    measure("null call", 1000, [](int) { getppid(); });
    measure("zero-filled page of 8 KiB", PAGES - 1, [](int i) { memory[i * PAGE] = 1; });
    measure("mapping and unmapping 1 MiB", 500, [](int) {
        void *mapped =
            mmap(nullptr, 1 << 20, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0);
        munmap(mapped, 1 << 20);
    });
    measure("the same with a page touched", 500, [](int) {
        void *mapped =
            mmap(nullptr, 1 << 20, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0);
        *static_cast<volatile char *>(mapped) = 1;
        munmap(mapped, 1 << 20);
    });
    static int caught = 0;
    static const pid_t me = getpid();
    signal(SIGUSR1, [](int) { caught++; });
    measure("signal to oneself", 1000, [](int) { kill(me, SIGUSR1); });
    CHECK(caught == 1001);
    measure("fork, exit, wait", 50, [](int) {
        if (started(fork()) == 0)
            _exit(0);
        wait(nullptr);
    });
    measure("fork, exec, exit, wait", 50, [](int) {
        static constexpr const char *arguments[] = {"exec", "nothing", nullptr};
        if (started(fork()) == 0)
            execve("/bin/exec", arguments, arguments + 2);
        wait(nullptr);
    });
    measure_pipes();
    measure_sockets();
    int ends[2];
    pipe(ends);
    measure_bulk("64 KiB through a pipe", ends[0], ends[1]);
    close(ends[0]);
    close(ends[1]);
    socketpair(AF_UNIX, SOCK_STREAM, 0, ends);
    measure_bulk("64 KiB through a local socket", ends[0], ends[1]);
    close(ends[0]);
    close(ends[1]);
    measure_devices();
    measure_poll();
    measure_threads();
    measure_names();
    return failed_checks != 0;
}
