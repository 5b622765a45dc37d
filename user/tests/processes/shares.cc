/*
 * One user takes all that he gets of what ordinary users share, with as many processes as it takes.
 * Another one still gets a third as much, and there are some places left for the superuser.
 */
#include "children.h"
#include "settings.h"
#include "sockets/rights.h"
#include <aio.h>
#include <fcntl.h>
#include <initializer_list>
#include <semaphore.h>
#include <sys/event.h>
#include <sys/eventfd.h>
#include <sys/ktrace.h>
#include <sys/resource.h>

static constexpr int MOST_PROCESSES = 100;
static constexpr int ANSWER = 3,
                     END = 4; /* descriptors: how much it was, and when all is given back */

static void await_end()
{
    char byte;
    CHECK(read(END, &byte, 1) == 0);
}

static int take_processes()
{
    int count = 0;
    for (pid_t pid; (pid = fork()) != -1; count++) {
        if (pid == 0) {
            await_end();
            _exit(0);
        }
    }
    return count;
}

static int take_files()
{
    int count = 0;
    while (eventfd(0, 0) != -1)
        count++;
    return count;
}

/* A process has one. */
static int take_trace_file()
{
    constexpr int WHAT = KTROP_SET | 2 << KTR_VERSION_SHIFT;
    return fktrace(eventfd(0, 0), WHAT, KTR_USER, getpid()) == 0;
}

static int take_requests()
{
    static aiocb requests[600];
    static char byte;
    int empty[2], count = 0;
    CHECK(pipe(empty) == 0);
    for (aiocb &request : requests) {
        request = {.aio_buf = vaddr_t(&byte), .aio_nbytes = 1, .aio_fildes = empty[0]};
        count += aio_read(&request) == 0;
    }
    return count;
}

static int semaphores = 0;

/* A name of its own for each one of this process. */
static const char *semaphore_name(int number)
{
    static char name[] = "/aaaaaa";
    unsigned rest = unsigned(getpid()) * 256 + number;
    for (int i = 1; i < 7; i++, rest /= 26)
        name[i] = char('a' + rest % 26);
    return name;
}

static int take_semaphores()
{
    while (sem_open(semaphore_name(semaphores), O_CREAT | O_EXCL, 0600) != SEM_FAILED)
        semaphores++;
    return semaphores;
}

static int take_timers()
{
    const int queue = kqueue();
    struct kevent timer = {0, EVFILT_TIMER, EV_ADD, 0, 1000000};
    while (kevent(queue, &timer, 1, nullptr, 0, nullptr) == 0)
        timer.ident++;
    return int(timer.ident);
}

/* Two descriptors, again and again, in messages that nobody reads. */
static int take_places_in_messages()
{
    constexpr int SIZE = 200000;
    int ends[2], count = 0;
    CHECK(socketpair(AF_LOCAL, SOCK_STREAM, 0, ends) == 0);
    CHECK(setsockopt(ends[0], SOL_SOCKET, SO_SNDBUF, &SIZE, sizeof(SIZE)) == 0);
    while (pass(ends[0], ends, 2) == 1)
        count += 2;
    return count;
}

static int take_terminals()
{
    int count = 0;
    while (open("/dev/ptmx", O_RDWR) != -1)
        count++;
    return count;
}

static constexpr struct {
    const char *name;
    int (*take)();
} shared_things[] = {
    {"processes", take_processes},
    {"open files", take_files},
    {"trace files", take_trace_file},
    {"requests", take_requests},
    {"semaphores", take_semaphores},
    {"timers", take_timers},
    {"places in messages", take_places_in_messages},
    {"terminals", take_terminals},
};

/* In a program of the user's own, which stays. */
static int take_and_stay(int number)
{
    const int taken = shared_things[number].take();
    write(ANSWER, &taken, sizeof(taken));
    await_end();
    while (semaphores > 0)
        CHECK(sem_unlink(semaphore_name(--semaphores)) == 0);
    while (wait(nullptr) > 0)
        continue;
    return failed_checks != 0;
}

static int take_as(uid_t uid, char number, int end)
{
    int answer[2], count = -1;
    CHECK(pipe2(answer, O_CLOEXEC) == 0);
    in_child([&] {
        for (const int resource : {RLIMIT_NPROC, RLIMIT_NOFILE}) {
            rlimit limit;
            CHECK(getrlimit(resource, &limit) == 0);
            limit.rlim_cur = limit.rlim_max;
            CHECK(setrlimit(resource, &limit) == 0);
        }
        const int to_parent = dup(answer[1]), from_parent = dup(end);
        CHECK(dup2(to_parent, ANSWER) == ANSWER && dup2(from_parent, END) == END);
        close(to_parent);
        close(from_parent);
        CHECK(setuid(uid) == 0);
        const char argument[] = {number, '\0'};
        const char *const words[] = {"shares", argument, nullptr};
        execve("/bin/shares", words, words + 2);
    });
    close(answer[1]);
    CHECK(read(answer[0], &count, sizeof(count)) == sizeof(count));
    close(answer[0]);
    return count;
}

static int take_all_as(uid_t uid, char number, int end)
{
    int all = 0, more;
    for (int i = 0; i < MOST_PROCESSES && (more = take_as(uid, number, end)) > 0; i++)
        all += more;
    return all;
}

int main(int argc, char **words)
{
    if (argc == 2 && words[1][1] == '\0')
        return take_and_stay(words[1][0] - '0');
    set("kern.maxptys", 128); /* as many as /dev has */
    char number = '0';
    for (const auto &thing : shared_things) {
        int end[2], status;
        CHECK(pipe2(end, O_CLOEXEC) == 0);
        const int taken = take_all_as(1000, number, end[0]);
        const int others = take_all_as(1001, number, end[0]);
        const int last = take_as(0, number++, end[0]);
        print(thing.name, ": ", taken, ", and another user gets ", others, ", the superuser ",
              last);
        CHECK(taken > 10 && others > taken / 4 && last > 0);
        close(end[1]);
        while (wait(&status) > 0)
            CHECK(status == 0);
        close(end[0]);
    }
    return failed_checks != 0;
}
