/*
 * Ordinary users fill the kernel's memory, each in a way of his own, until nothing is left. Then
 * the hoarder ends, or is refused more; the superuser's commands are carried out all the time.
 */
#include "children.h"
#include <fcntl.h>
#include <poll.h>
#include <string.h>
#include <sys/event.h>
#include <sys/mman.h>
#include <sys/socket.h>

static constexpr unsigned PAGE = 8192, MOST = 1700u << 20;
static constexpr int PATIENCE = 8; /* s */
static constexpr int INHERIT_SHARE = 0;

static long long now() /* in seconds */
{
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return time.tv_sec;
}

[[noreturn]] static void keep()
{
    for (;;)
        poll(nullptr, 0, -1);
}

static void *map(unsigned size, int flags)
{
    void *at = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_ANON | flags, -1, 0);
    return at == MAP_FAILED ? nullptr : at;
}

static void map_much()
{
    for (int i = 0; i < 40; i++) {
        if (fork() == 0) {
            map(MOST, MAP_SHARED);
            keep();
        }
    }
    keep();
}

static void note_events()
{
    static struct kevent changes[1000];
    const int queue = kqueue();
    for (unsigned number = 0;;) {
        for (struct kevent &change : changes)
            change = {number++, EVFILT_USER, EV_ADD};
        if (kevent(queue, changes, 1000, nullptr, 0, nullptr) != 0)
            return;
    }
}

static void send_messages()
{
    static constexpr char message[400] = {};
    static constexpr int size = 200000;
    int ends[2];
    while (socketpair(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0, ends) == 0) {
        CHECK(setsockopt(ends[0], SOL_SOCKET, SO_SNDBUF, &size, sizeof(size)) == 0);
        CHECK(setsockopt(ends[1], SOL_SOCKET, SO_RCVBUF, &size, sizeof(size)) == 0);
        while (write(ends[0], message, sizeof(message)) > 0) {
        }
    }
}

static void cut_maps()
{
    for (;;) {
        auto *pieces = static_cast<char *>(map(MOST, MAP_PRIVATE));
        for (unsigned at = 0; at < MOST; at += 2 * PAGE)
            if (mprotect(pieces + at, PAGE, PROT_READ) != 0)
                return;
        if (fork() != 0)
            keep();
    }
}

/*
 * Before it is shared, a private mapping gets a place for each page that may be written. The first
 * process ends when all have theirs.
 */
static void fill_tables()
{
    const int program = open("/bin/hoarders", O_RDONLY);
    int filled[2];
    char byte = 0;

    CHECK(pipe(filled) == 0);
    for (int i = 0; i < 16; i++) {
        void *at = mmap(nullptr, MOST, PROT_READ | PROT_WRITE, MAP_PRIVATE, program, 0);
        CHECK(at != MAP_FAILED && minherit(at, MOST, INHERIT_SHARE) == 0);
        if (fork() != 0) {
            if (i > 0)
                keep();
            CHECK(read(filled[0], &byte, 1) == 1);
            return;
        }
        munmap(at, MOST);
    }
    CHECK(write(filled[1], &byte, 1) == 1);
    keep();
}

static constexpr struct {
    const char *what;
    void (*hoard)();
    bool ends; /* others get what is all that they ask for */
} hoarders[] = {{"maps", map_much, false},
                {"tables", fill_tables, true},
                {"events", note_events, true},
                {"messages", send_messages, true},
                {"pieces", cut_maps, true}};

static bool command_works()
{
    const pid_t pid = fork();
    if (pid == 0) {
        char name[] = "command";
        char *const words[] = {name, nullptr};
        execve("/bin/hoarders", words, words + 1);
        _exit(1);
    }
    int status = -1;
    return pid > 0 && waitpid(pid, &status, 0) == pid && status == 0;
}

int main(int argc, char **argv)
{
    if (argc == 1)
        return 0;
    for (const auto &hoarder : hoarders) {
        if (strcmp(hoarder.what, argv[1]) != 0)
            continue;
        const pid_t pid = in_child([&] {
            setsid();
            CHECK(setuid(1000) == 0);
            hoarder.hoard();
        });
        const long long start = now();
        int status, commands = 0;
        bool ended = false;
        while (now() - start < PATIENCE && !ended) {
            const timespec moment = {0, 100'000'000};
            CHECK(command_works());
            commands++;
            nanosleep(&moment, nullptr);
            ended = waitpid(pid, &status, WNOHANG) == pid;
        }
        CHECK(ended == hoarder.ends);
        print(hoarder.what, ": ", commands, " commands in ", now() - start, " s");
        kill(-pid, SIGKILL);
        while (wait(nullptr) > 0) {
        }
    }
    return failed_checks != 0;
}
