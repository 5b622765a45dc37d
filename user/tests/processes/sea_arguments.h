/*
 * What random calls are made with: the open files, memory, names, times and relatives that a
 * process has. Its threads share all of them.
 */
#pragma once

#include "abi/lwp.h"
#include "abi/procinfo.h"
#include "abi/ptrace.h"
#include "loopback.h"
#include "random.h"
#include "threads.h"
#include <aio.h>
#include <fcntl.h>
#include <initializer_list>
#include <mqueue.h>
#include <poll.h>
#include <semaphore.h>
#include <signal.h>
#include <spawn.h>
#include <string.h>
#include <sys/event.h>
#include <sys/eventfd.h>
#include <sys/file.h>
#include <sys/ktrace.h>
#include <sys/mman.h>
#include <sys/random.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/sysctl.h>
#include <sys/time.h>
#include <sys/timerfd.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

/* Where both users meet: files "a" to "h", FIFOs "i" to "l", and sockets "m" to "p". */
inline constexpr char PLACE[] = "/tmp/sea";
inline constexpr int FIRST_PORT = 5000, PORTS = 4;

namespace sea
{
using row = unsigned; /* of random numbers, each thread's own */

inline constexpr int THREADS = 3, LAST_FD = 48, REQUESTS = 8, SEMAPHORES = 4;
inline constexpr unsigned PAGE = 8192, PAGES = 256;
inline constexpr vaddr_t MEMORY = 0x20000000;

static thread threads[THREADS];
static aiocb requests[REQUESTS];
static std::uint32_t semaphores[SEMAPHORES];
static timer_t timers[2];

enum kind : unsigned char { ANY, FILE, PIPE, SOCKET, LISTENER, TERMINAL, QUEUE, COUNTER, MESSAGES };
static kind kinds[LAST_FD];

inline bool one_in(row &r, unsigned count)
{
    return next_below(r, count) == 0;
}

template <class T, unsigned COUNT>
static T &one_of(row &r, T (&all)[COUNT])
{
    return all[next_below(r, COUNT)];
}

/* --- Arguments. --- */

/* An open file of this kind if there is one. */
static int any(row &r, kind wanted)
{
    const int first = next_below(r, LAST_FD);
    for (int i = 0; i < LAST_FD && !one_in(r, 200); i++) {
        const int fd = (first + i) % LAST_FD;
        if (kinds[fd] == wanted)
            return fd;
    }
    return first;
}

/* Of any kind, but no number for nothing. */
static int any(row &r)
{
    const int first = next_below(r, LAST_FD);
    for (int i = 0; i < LAST_FD; i++)
        if (kinds[(first + i) % LAST_FD] != ANY)
            return (first + i) % LAST_FD;
    return first;
}

static void note(int fd, kind what)
{
    if (fd >= 0 && fd < LAST_FD)
        kinds[fd] = what;
}

static char *memory(row &r)
{
    const unsigned page = next_below(r, PAGES) * PAGE;
    return reinterpret_cast<char *>(MEMORY + page + (one_in(r, 2) ? 0 : next_below(r, PAGE)));
}

static char *page(row &r)
{
    return reinterpret_cast<char *>(MEMORY + next_below(r, PAGES) * PAGE);
}

static unsigned length(row &r)
{
    static constexpr unsigned most[] = {1, 8, 100, 5000, PAGE, 5 * PAGE, 12 * PAGE};
    return 1 + next_below(r, one_of(r, most));
}

static unsigned pages(row &r)
{
    return (1 + next_below(r, 8)) * PAGE;
}

static timespec moment(row &r)
{
    return {0, int(next_below(r, 40)) * 1000000};
}

/* Null now and then: for as long as it takes. */
static const timespec *limit(row &r, const timespec &some)
{
    return one_in(r, 4) ? nullptr : &some;
}

static timespec soon(row &r)
{
    timespec time;
    thread_call(SYS_clock_gettime, CLOCK_REALTIME, &time);
    time.tv_nsec += next_below(r, 40) * 1000000;
    if (time.tv_nsec >= 1000000000) {
        time.tv_sec++;
        time.tv_nsec -= 1000000000;
    }
    return time;
}

struct path {
    path(row &r, char first, int count)
    {
        strlcpy(text, PLACE, sizeof(text));
        text[sizeof(PLACE) - 1] = '/';
        text[sizeof(PLACE)] = char(first + next_below(r, count));
    }
    operator const char *() const { return text; }
    char text[sizeof(PLACE) + 2] = {};
};

static path file_name(row &r)
{
    return path(r, 'a', 8);
}

static sockaddr_un local_name(row &r)
{
    sockaddr_un name = {.sun_len = sizeof(name), .sun_family = AF_LOCAL};
    strlcpy(name.sun_path, path(r, 'm', 4), sizeof(name.sun_path));
    return name;
}

static sockaddr_in port(row &r)
{
    sockaddr_in name = at(FIRST_PORT + next_below(r, PORTS));
    name.sin_len = sizeof(name);
    return name;
}

static int any_signal(row &r)
{
    static constexpr int often[] = {SIGSTOP, SIGCONT, SIGTSTP, SIGUSR1, SIGCHLD,
                                    SIGALRM, SIGCONT, SIGTTOU, 40};
    if (!one_in(r, 8))
        return one_of(r, often);
    const int sig = 1 + next_below(r, NSIG - 1);
    return sig == SIGKILL && !one_in(r, 4) ? SIGCONT : sig;
}

static sigset_t signals(row &r)
{
    sigset_t set = {};
    for (int i = next_below(r, 3) * 4; i > 0; i--)
        sigaddset(&set, any_signal(r));
    return set;
}

/* Numbers are given out one after the other: mostly it is somebody who takes part. */
static pid_t any_process(row &r)
{
    const pid_t self = thread_call(SYS_getpid);
    return self - 20 + pid_t(next_below(r, 40));
}

/* But for the first one of `threads`, which keeps the others going. */
static lwpid_t any_thread(row &r)
{
    return one_in(r, 2) ? 1 : threads[1 + next_below(r, THREADS - 1)].id;
}
} // namespace sea
