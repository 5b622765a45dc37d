/* Calls that have as much to do as a program likes: others run meanwhile, and SIGKILL ends them. */
#include "abi/pcbinfo.h"
#include "abi/procinfo.h"
#include "as_user.h"
#include "children.h"
#include "measure.h"
#include "threads.h"
#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <pty.h>
#include <signal.h>
#include <spawn.h>
#include <stdlib.h>
#include <string.h>
#include <sys/event.h>
#include <sys/ioctl.h>
#include <sys/ktrace.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/sysctl.h>
#include <time.h>

static constexpr unsigned PAGE = 8192, PIECES = 10000, CHANGES = 100000;
/* In ms: two turns of somebody who computes, and what it may take to end who is killed. */
static constexpr int LONGEST_STANDSTILL = 200, LONGEST_END = 500;
/* In ms, where nobody gets urgent by sleeping in the call. */
static constexpr int SHORT_STANDSTILL = 50;

/* Sleeps again and again, and writes down how much too long that took. */
static void watch(volatile int *longest)
{
    for (;;) {
        const int start = milliseconds();
        sleep_a_moment(10);
        const int took = milliseconds() - start;
        if (took > *longest)
            *longest = took;
    }
}

static struct kevent changes[CHANGES];
static char *pieces;
static pid_t child;

/* 200 MB from another process, who writes them with one call. */
static constexpr int STREAM = 200, PART = 1 << 20;
static iovec parts[STREAM];
static int stream[2];

static void write_stream()
{
    static char data[PART];
    for (iovec &part : parts)
        part = {data, PART};
    CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, stream) == 0);
    child = in_child([] {
        close(stream[0]);
        CHECK(thread_call(SYS_writev, stream[1], parts, STREAM) == STREAM * PART);
    });
    close(stream[1]);
}

static void read_stream()
{
    msghdr message = {.msg_iov = parts, .msg_iovlen = STREAM};
    CHECK(recvmsg(stream[0], &message, MSG_WAITALL) == STREAM * PART);
    close(stream[0]);
    expect_success(child);
}

/* Has the queue watch many descriptors of one object, as far as that is allowed. */
static void watch_copies(int queue, int fd, int copies)
{
    for (int i = 0; i < copies; i++)
        changes[i] = {unsigned(dup(fd)), EVFILT_READ, EV_ADD};
    kevent(queue, changes, copies, nullptr, 0, nullptr);
}

static int lowest_queue, master;

static void nest_queues()
{
    static constexpr int copies[] = {20, 500, 600};
    int below = lowest_queue = kqueue();
    for (const int count : copies) {
        const int above = kqueue();
        watch_copies(above, below, count);
        below = above;
    }
}

static void watch_terminal()
{
    constexpr int COPIES = 1500, QUEUES = 20;
    static int slave;
    CHECK(openpty(&master, &slave, nullptr, nullptr, nullptr) == 0);
    watch_copies(kqueue(), slave, COPIES);
    for (int i = 1; i < QUEUES; i++)
        kevent(kqueue(), changes, COPIES, nullptr, 0, nullptr);
}

static void close_all()
{
    for (int fd = 3; fd < 2000; fd++)
        close(fd);
}

/* The kernel types each character of a trace, and at each ^C the terminal forgets what it has. */
static void trace_to_terminal()
{
    static char data[8000];
    for (int i = 0; i < int{sizeof(data)}; i++)
        data[i] = i % 200 == 0 ? '\3' : '\1';
    ptmget pair;
    CHECK(ioctl(open("/dev/ptm", O_RDWR), TIOCPTMGET, &pair) == 0);
    CHECK(fktrace(pair.cfd, KTROP_SET | 2 << KTR_VERSION_SHIFT, KTR_GENIO, getpid()) == 0);
    const int nowhere = open("/dev/null", O_WRONLY);
    for (int i = 0; i < 200; i++)
        CHECK(write(nowhere, data, sizeof(data)) == sizeof(data));
    sleep_a_moment(500);
    CHECK(fktrace(pair.cfd, KTROP_CLEARFILE, 0, 0) == 0);
    close_all();
}

static constexpr unsigned SHARED = 24 << 20;

static void share_memory()
{
    pieces = static_cast<char *>(
        mmap(nullptr, SHARED, PROT_READ | PROT_WRITE, MAP_ANON | MAP_SHARED, -1, 0));
    CHECK(pieces != MAP_FAILED);
    for (unsigned at = 0; at < SHARED; at += PAGE)
        pieces[at] = 1;
}

/* For an ordinary user, to whom the kernel makes other numbers of its addresses. */
static void list(const char *what, std::initializer_list<int> more)
{
    expect_success(in_child([=] {
        std::size_t size;
        CHECK(setuid(1000) == 0 && read_setting(what, &size, more));
    }));
}

/* A program that has much of something stays until this pipe has no writer any more. */
static int until[2];

static void stay()
{
    char byte;
    read(until[0], &byte, 1);
}

static void begin_program(void (*take)(), void (*end)() = nullptr)
{
    int ready[2];
    char byte;
    CHECK(pipe(ready) == 0 && pipe(until) == 0);
    child = in_child([=] {
        close(until[1]);
        take();
        write(ready[1], "", 1);
        stay();
        if (end)
            end();
    });
    CHECK(read(ready[0], &byte, 1) == 1);
    for (const int fd : {ready[0], ready[1], until[0]})
        close(fd);
}

static void end_program()
{
    close(until[1]);
    expect_success(child);
}

/* Half of them have ended, and nobody has asked for them. */
static void have_threads()
{
    constexpr int HALF = 500;
    static thread last;
    const auto end = [](int) {};
    for (int i = 0; i < HALF; i++)
        CHECK(start_thread(&last, end, 0) == 0);
    sleep_a_moment(10);
    for (int i = 0; i < HALF; i++)
        CHECK(start_thread(&last, nullptr, 0, LWP_SUSPENDED) == 0);
}

static void have_children()
{
    for (int i = 0; i < 150; i++)
        if (started(fork()) == 0) {
            stay();
            _exit(0);
        }
}

/* Of three, one goes at a call, and one when another program takes its place. */
static constexpr int PAIRS = 300, LAST_THIRD = 2 * PAIRS / 3 * 2;

static void have_full_sockets()
{
    for (int i = 0, ends[2]; i < PAIRS; i++) {
        const int type = SOCK_DGRAM | SOCK_NONBLOCK | (i % 2 ? SOCK_CLOEXEC : 0);
        CHECK(socketpair(AF_UNIX, type, 0, ends) == 0);
        while (write(ends[0], "", 1) == 1)
            continue;
    }
}

static void use_all_descriptors()
{
    while (dup(0) != -1)
        continue;
}

/* For an ordinary user, who gets other addresses than the kernel's: that takes longer. */
static int list_files()
{
    constexpr int KERN_FILE2 = 77, BY_PROCESS = 2, WORD = 4, MOST = 10000;
    static constexpr int name[] = {CTL_KERN, KERN_FILE2, BY_PROCESS, 0, WORD, MOST};
    static int words[MOST];
    std::size_t size = sizeof(words);
    return sysctl(name, 6, words, &size, nullptr, 0);
}

/* By a long way, in a child that fails in the end. */
static void open_for_a_program()
{
    constexpr unsigned FILES = 1000, DETOURS = 140;
    static posix_spawn_file_actions_entry actions[FILES + 1];
    static char way[DETOURS * 7 + sizeof("/dev/null")];
    for (unsigned i = 0; i < DETOURS; i++)
        memcpy(way + 7 * i, "/dev/..", 7);
    memcpy(way + 7 * DETOURS, "/dev/null", sizeof("/dev/null"));
    for (posix_spawn_file_actions_entry &action : actions)
        action = {FAE_OPEN, 5, {.fae_path = vaddr_t(way)}, O_RDONLY};
    actions[FILES] = {FAE_CLOSE, 6};
    const posix_spawn_file_actions_t all = {FILES + 1, FILES + 1, vaddr_t(actions)};
    static constexpr const char *nothing[] = {nullptr};
    CHECK(posix_spawn(nullptr, "/bin/long_calls", &all, nullptr, nothing, nothing) == EBADF);
}

struct long_call {
    const char *what;
    void (*prepare)();
    void (*call)();
    int longest_standstill = LONGEST_STANDSTILL;
};

static constexpr long_call calls[] = {
    {"changing events",
     [] {
         for (struct kevent &change : changes)
             change = {1, EVFILT_USER, EV_ADD};
     },
     [] { CHECK(kevent(kqueue(), changes, CHANGES, nullptr, 0, nullptr) == 0); }},
    {"taking a map to pieces",
     [] {
         pieces = static_cast<char *>(mmap(nullptr, 2 * PIECES * PAGE, PROT_READ | PROT_WRITE,
                                           MAP_ANON | MAP_PRIVATE, -1, 0));
         CHECK(pieces != MAP_FAILED);
         for (unsigned i = 0; i < PIECES; i++)
             CHECK(mprotect(pieces + 2 * i * PAGE, PAGE, PROT_READ) == 0);
     },
     [] { CHECK(mprotect(pieces, 2 * PIECES * PAGE, PROT_READ) == 0); }},
    {"copying them", [] {},
     [] {
         child = started(fork());
         if (child == 0)
             _exit(0);
     }},
    {"unmapping them",
     [] {
         if (child)
             waitpid(child, nullptr, 0);
     },
     [] { CHECK(munmap(pieces, 2 * PIECES * PAGE) == 0); }},
    {"reading a stream", write_stream, read_stream},
    {"an event that passes through many queues", nest_queues,
     [] {
         const int queue = kqueue();
         const struct kevent note = {unsigned(queue), EVFILT_READ, EV_ADD},
                             event = {1, EVFILT_USER, EV_ADD, NOTE_TRIGGER};
         CHECK(kevent(lowest_queue, &note, 1, nullptr, 0, nullptr) == 0);
         CHECK(kevent(queue, &event, 1, nullptr, 0, nullptr) == 0);
         close_all();
     }},
    {"typing at a terminal that many queues watch", watch_terminal,
     [] {
         CHECK(write(master, "\n\n\n\n\n\n\n\n\n\n", 10) == 10);
         close_all();
     }},
    {"tracing to a terminal", [] {}, trace_to_terminal},
    {"giving up shared memory", share_memory,
     [] { CHECK(madvise(pieces, SHARED, MADV_DISCARD) == 0 && munmap(pieces, SHARED) == 0); },
     SHORT_STANDSTILL},
    {"unmapping shared memory", share_memory, [] { CHECK(munmap(pieces, SHARED) == 0); },
     SHORT_STANDSTILL},
    {"listing sockets",
     [] {
         while (socket(AF_INET, SOCK_DGRAM, 0) != -1)
             continue;
         close(3);
     },
     [] {
         list("net.inet.udp.pcblist", {0, 0, sizeof(pcbinfo), 10000});
         close_all();
     },
     SHORT_STANDSTILL},
    {"listing threads", [] { begin_program(have_threads); },
     [] { list("kern.lwp", {-1, sizeof(kinfo_lwp), 10000}); }, SHORT_STANDSTILL},
    {"ending them", [] {}, end_program, SHORT_STANDSTILL},
    {"listing processes", [] { begin_program(have_children); },
     [] { list("kern.proc2", {KERN_PROC_ALL, 0, sizeof(kproc2), 10000}); }, SHORT_STANDSTILL},
    {"ending a program with sockets",
     [] {
         end_program();
         begin_program(have_full_sockets, [] {
             static constexpr const char *words[] = {"hello", nullptr};
             CHECK(fcntl(LAST_THIRD, F_CLOSEM) == 0);
             execve("/bin/hello", words, words + 1);
             CHECK(false);
         });
     },
     end_program, SHORT_STANDSTILL},
    {"listing open files", use_all_descriptors,
     [] {
         CHECK(error_as(100, list_files) == 0);
         close_all();
     }},
    {"opening files for a program", [] {}, open_for_a_program},
};

/* 2 GB from or to one buffer. */
static void transfer_much(int call, int fd)
{
    static char data[PART];
    static iovec much[1024];
    for (iovec &part : much)
        part = {data, PART};
    much[0].iov_len--;
    thread_call(call, fd, much, 1024);
}

/* These go on for minutes. */
static constexpr long_call endless[] = {
    {"reading zeroes", [] {}, [] { transfer_much(SYS_readv, open("/dev/zero", O_RDONLY)); }},
    {"typing what nobody reads",
     [] {
         static ptmget pair;
         CHECK(ioctl(open("/dev/ptm", O_RDWR), TIOCPTMGET, &pair) == 0);
         child = pair.cfd;
     },
     [] { transfer_much(SYS_writev, child); }},
};

static void let_others_run()
{
    auto longest = static_cast<volatile int *>(
        mmap(nullptr, PAGE, PROT_READ | PROT_WRITE, MAP_ANON | MAP_SHARED, -1, 0));
    const pid_t watcher = in_child([longest] { watch(longest); });
    for (const auto &c : calls) {
        c.prepare();
        sleep_a_moment(50);
        *longest = 0;
        c.call();
        sleep_a_moment(50);
        if (*longest >= c.longest_standstill)
            print(c.what, ": the others stood still for ", *longest, " ms");
        CHECK(*longest < c.longest_standstill);
    }
    end_child(watcher);
}

/* The memory has to be given back in any case. */
static void end_when_killed(const long_call &c)
{
    int ends[2];
    char ready;
    CHECK(pipe(ends) == 0);
    const pid_t busy = in_child([&] {
        calls[1].prepare();
        c.prepare();
        write(ends[1], "", 1);
        for (;;)
            c.call();
    });
    CHECK(read(ends[0], &ready, 1) == 1);
    sleep_a_moment(50);
    const int start = milliseconds();
    end_child(busy);
    const int took = milliseconds() - start;
    if (took >= LONGEST_END)
        print(c.what, ": ended after ", took, " ms");
    CHECK(took < LONGEST_END);
    close(ends[0]);
    close(ends[1]);
}

/* A process in a group of its own that is just making a child; both tell `news` of the birth. */
static pid_t begin_long_fork(int *news)
{
    int ends[2];
    char ready;
    CHECK(pipe(ends) == 0);
    const pid_t parent = in_child([=] {
        setpgid(0, 0);
        calls[1].prepare();
        close(ends[0]);
        write(ends[1], "", 1);
        const bool born = started(fork()) == 0;
        write(ends[1], born ? "c" : "p", 1);
        for (;;)
            pause();
    });
    close(ends[1]);
    CHECK(read(ends[0], &ready, 1) == 1);
    sleep_a_moment(10);
    *news = ends[0];
    return parent;
}

/* All who could tell something have ended. */
static void expect_no_news(int news)
{
    char teller;
    pollfd end = {news, POLLIN, 0};
    CHECK(poll(&end, 1, 1000) == 1 && read(news, &teller, 1) == 0);
    close(news);
}

/* Who signals a group also means the child that one of it is just making. */
static void signal_a_growing_group()
{
    int news;
    const pid_t parent = begin_long_fork(&news);
    CHECK(kill(-parent, SIGCONT) == 0 && kill(-parent, SIGSTOP) == 0);
    pollfd end = {news, POLLIN, 0};
    CHECK(poll(&end, 1, 3000) == 0); /* by then it is born */
    CHECK(kill(-parent, SIGKILL) == 0 && waitpid(parent, nullptr, 0) == parent);
    expect_no_news(news);
}

/* Its child has but a part of the memory. */
static void kill_a_parent_to_be()
{
    int news;
    const pid_t parent = begin_long_fork(&news);
    end_child(parent);
    expect_no_news(news);
}

static void list_files_of_many()
{
    use_all_descriptors();
    setuid(100);
    for (int i = 0; i < 3; i++)
        in_child([] { pause(); });
    list_files();
}

/* First who has begun it, and then all others: a program's child-to-be works alone. */
static void kill_a_busy_group(void (*work)())
{
    int news[2];
    CHECK(pipe(news) == 0);
    const pid_t first = in_child([=] {
        setpgid(0, 0);
        work();
    });
    close(news[1]);
    sleep_a_moment(100);
    char nobody;
    const int start = milliseconds();
    CHECK(kill(first, SIGKILL) == 0 && waitpid(first, nullptr, 0) == first);
    CHECK(kill(-first, SIGKILL) == 0 && read(news[0], &nobody, 1) == 0);
    CHECK(milliseconds() - start < LONGEST_END);
    close(news[0]);
}

int main()
{
    rlimit limit;
    CHECK(getrlimit(RLIMIT_NOFILE, &limit) == 0);
    limit.rlim_cur = limit.rlim_max;
    CHECK(setrlimit(RLIMIT_NOFILE, &limit) == 0);
    let_others_run();
    end_when_killed(calls[0]);
    end_when_killed(calls[3]);
    for (const long_call &c : endless)
        end_when_killed(c);
    signal_a_growing_group();
    kill_a_parent_to_be();
    kill_a_busy_group(list_files_of_many);
    kill_a_busy_group(open_for_a_program);
    return failed_checks != 0;
}
