/*
 * An ordinary user takes all that he can get, in one way after the other. Meanwhile another user
 * and the superuser start a command and rename a file again and again: nothing fails, none waits
 * long, and a large program of the other user goes on.
 *
 * usage: greedy MILLISECONDS LONGEST_WAIT THREADS [WAY]...
 */
#include "children.h"
#include "measure.h"
#include "threads.h"
#include <errno.h>
#include <fcntl.h>
#include <mqueue.h>
#include <poll.h>
#include <spawn.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/event.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

static constexpr unsigned PAGE = 8192, MUCH = 1700u << 20, PAGES_OF_OTHER = (20 << 20) / PAGE;
static constexpr uid_t GREEDY = 1000, OTHER = 1001;

[[noreturn]] static void keep()
{
    for (;;)
        poll(nullptr, 0, -1);
}

static char *map(unsigned size, int flags)
{
    void *at = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_ANON | flags, -1, 0);
    return at == MAP_FAILED ? nullptr : static_cast<char *>(at);
}

/* Each has a part of it, so that none is larger than the program of the other user. */
static void take_pages()
{
    while (fork() != 0)
        sleep_a_moment(1);
    if (char *memory = map(4 << 20, MAP_PRIVATE))
        for (unsigned at = 0; at < 4 << 20; at += PAGE)
            memory[at] = 1;
    keep();
}

static void take_one_large_program()
{
    while (char *memory = map(1 << 20, MAP_PRIVATE))
        for (unsigned at = 0; at < 1 << 20; at += PAGE)
            memory[at] = 1;
}

/* All have the same memory, which is free when the last one has ended, and threads of their own. */
static void share_large_program()
{
    static char stacks[40][PAGE];
    static thread last;
    for (char *stack : stacks) {
        if (thread_call(SYS___clone, int{CLONE_VM} | SIGCHLD, stack + PAGE - 32) != 0)
            continue;
        for (int i = 0; i < 50; i++)
            start_thread(&last, nullptr, 0, LWP_SUSPENDED);
        keep();
    }
    take_one_large_program();
    keep();
}

/* There is always a copy that could end in its place. */
static void take_and_copy()
{
    static thread taker;
    start_thread(&taker, [](int) { take_one_large_program(); }, 0);
    for (;;) {
        if (fork() == 0) {
            sleep_a_moment(10);
            _exit(0);
        }
        wait(nullptr);
    }
}

/* One page in each piece that has a table of its own. */
static void take_page_tables()
{
    while (fork() != 0)
        sleep_a_moment(1);
    const int program = open("/bin/ls", O_RDONLY);
    for (unsigned at = 0x20000000; at < 0x70000000; at += PAGE * PAGE / 4) {
        void *page =
            mmap(reinterpret_cast<void *>(at), PAGE, PROT_READ, MAP_SHARED | MAP_FIXED, program, 0);
        if (page != MAP_FAILED)
            static_cast<void>(*static_cast<volatile char *>(page));
    }
    keep();
}

static void take_sockets()
{
    static constexpr char message[2000] = {};
    static constexpr int size = 200000;
    for (;;) {
        int ends[2];
        while (socketpair(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0, ends) == 0) {
            setsockopt(ends[0], SOL_SOCKET, SO_SNDBUF, &size, sizeof(size));
            setsockopt(ends[1], SOL_SOCKET, SO_RCVBUF, &size, sizeof(size));
            while (write(ends[0], message, sizeof(message)) > 0)
                continue;
        }
        if (fork() != 0)
            keep();
        for (int fd = 3; fd < 200; fd++)
            close(fd);
    }
}

/* Connections that nobody accepts stay with who listens, though the clients have gone. */
static void leave_connections()
{
    sockaddr_un name = {};
    name.sun_family = AF_UNIX;
    strcpy(name.sun_path, "/tmp/aaaa");
    const auto at = reinterpret_cast<const sockaddr *>(&name);
    for (unsigned number = 0;;) {
        const int listening = socket(AF_UNIX, SOCK_STREAM, 0);
        if (listening == -1) {
            if (fork() != 0)
                keep();
            for (int fd = 3; fd < 200; fd++)
                close(fd);
            continue;
        }
        for (unsigned i = 5, rest = number++; i < 9; i++, rest /= 26)
            name.sun_path[i] = char('a' + rest % 26);
        if (bind(listening, at, sizeof(name)) != 0 || listen(listening, 128) != 0)
            keep();
        for (int client; (client = socket(AF_UNIX, SOCK_STREAM, 0)) != -1; close(client))
            if (connect(client, at, sizeof(name)) != 0) {
                close(client);
                break;
            }
    }
}

static void cut_mappings()
{
    for (;;) {
        char *pieces = map(MUCH, MAP_PRIVATE);
        for (unsigned at = 0; at < MUCH; at += 2 * PAGE)
            if (!pieces || mprotect(pieces + at, PAGE, PROT_READ) != 0)
                break;
        if (fork() != 0)
            keep();
    }
}

/* A private mapping that is shared gets a place for each page that may be written. */
static void fill_tables()
{
    constexpr int INHERIT_SHARE = 0;
    const int program = open("/bin/ls", O_RDONLY);
    for (;;) {
        void *at = mmap(nullptr, MUCH, PROT_READ | PROT_WRITE, MAP_PRIVATE, program, 0);
        if (at == MAP_FAILED || minherit(at, MUCH, INHERIT_SHARE) != 0 || fork() != 0)
            keep();
        munmap(at, MUCH);
    }
}

static void note_events()
{
    static struct kevent changes[1000];
    const int queue = kqueue();
    for (unsigned number = 0;;) {
        for (struct kevent &change : changes)
            change = {number++, EVFILT_USER, EV_ADD};
        if (kevent(queue, changes, 1000, nullptr, 0, nullptr) != 0)
            keep();
    }
}

static void raise_limit(int resource)
{
    rlimit limit;
    getrlimit(resource, &limit);
    limit.rlim_cur = limit.rlim_max;
    setrlimit(resource, &limit);
}

/* Each has a page in the kernel, and none of its program's: all write the same to one stack. */
static void start_threads(void (*function)(int), unsigned flags = 0)
{
    static thread last;
    raise_limit(RLIMIT_NTHR);
    while (start_thread(&last, function, 0, flags) == 0)
        continue;
    take_pages();
}

static void make_threads()
{
    start_threads(nullptr, LWP_SUSPENDED);
}

/* As many as the test is told. All do the same, on one stack. */
static int threads_wanted;

static void start_crew(void (*function)(int), unsigned flags = 0, const sigset_t *mask = nullptr)
{
    static thread last;
    raise_limit(RLIMIT_NTHR);
    for (int i = 0; i < threads_wanted; i++)
        start_thread(&last, function, 0, flags, mask);
}

static void compute_a_moment()
{
    constexpr unsigned MUCH_WORK = 20000000;
    for (const unsigned start = instructions(); instructions() - start < MUCH_WORK;)
        continue;
}

[[noreturn]] static void compute(int)
{
    for (;;)
        compute_a_moment();
}

static void compute_in_threads()
{
    start_crew(compute);
    compute(0);
}

/* They end soon, and there are always new ones. */
static void compute_in_new_threads()
{
    for (;;) {
        start_crew([](int) { compute_a_moment(); }, LWP_DETACHED);
        give_way();
    }
}

static void compute_in_children_of_threads()
{
    start_crew([](int) {
        for (;;)
            if (fork() == 0) {
                compute_a_moment();
                _exit(0);
            } else {
                waitpid(-1, nullptr, 0);
            }
    });
    keep();
}

/* Nobody collects them but the first process, who pays for them. */
static void compute_in_orphans()
{
    for (;;) {
        const pid_t parent = fork();
        if (parent == 0) {
            if (fork() == 0)
                compute_a_moment();
            _exit(0);
        }
        if (parent == -1)
            sleep_a_moment(1);
        wait(nullptr);
    }
}

/* All sleep until what they have used is forgotten. */
static void compute_in_waves()
{
    while (fork() > 0)
        continue;
    for (;;) {
        sleep_a_moment(3000 - milliseconds() % 3000);
        compute_a_moment();
    }
}

template <class Deed>
[[noreturn]] static void end_again_and_again(Deed deed)
{
    for (;;) {
        int ready[2];
        char byte;
        pipe(ready);
        const pid_t child = fork();
        if (child == 0)
            deed(ready[1]);
        close(ready[1]);
        read(ready[0], &byte, 1);
        close(ready[0]);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
    }
}

static void end_with_pending_signals()
{
    end_again_and_again([](int ready) {
        constexpr sigset_t all = {{~0u, ~0u, ~0u, ~0u}};
        sigprocmask(SIG_SETMASK, &all, nullptr);
        start_crew([](int) { keep(); }, 0, &all);
        for (int signal = 1; signal < NSIG; signal++)
            if (signal != SIGKILL && signal != SIGSTOP)
                kill(getpid(), signal);
        write(ready, "", 1);
        keep();
    });
}

static void run_programs_with_threads()
{
    end_again_and_again([](int) {
        static constexpr const char *words[] = {"sleep", "0", nullptr};
        start_crew([](int) { keep(); });
        execve("/bin/sleep", words, words + 2);
        _exit(1);
    });
}

/* Each hears at once that nobody is left to end. */
static void wait_for_one_another()
{
    const auto wait_for_any = [](int) {
        for (;;)
            thread_call(SYS__lwp_wait, 0, nullptr);
    };
    start_crew(wait_for_any);
    wait_for_any(0);
}

/* All hear of each that ends. */
static void wait_for_guests()
{
    start_crew([](int) {
        for (;;)
            thread_call(SYS__lwp_wait, 0, nullptr);
    });
    for (static thread guest;;)
        start_thread(&guest, [](int) {}, 0);
}

/* What a call has copied into the kernel stays there while it waits. */
static void poll_in_threads()
{
    static pollfd entries[2772];
    memset(entries, -1, sizeof(entries));
    start_threads([](int) {
        poll(entries, 2772, -1);
        keep();
    });
}

static void send_to_full_queue()
{
    static char message[16000];
    static constexpr mq_attr attributes = {.mq_maxmsg = 1, .mq_msgsize = sizeof(message)};
    static mqd_t queue;
    queue = mq_open("/full", O_CREAT | O_WRONLY, 0600, &attributes);
    start_threads([](int) {
        while (mq_send(queue, message, sizeof(message), 0) == 0)
            continue;
        keep();
    });
}

static void send_to_full_stream(int pieces, unsigned control)
{
    static char room[8192];
    static iovec data[1024] = {{room, 1}};
    static msghdr message;
    static int ends[2];
    message = {.msg_iov = data, .msg_iovlen = pieces, .msg_controllen = control};
    if (control != 0)
        message.msg_control = room;
    socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends);
    while (write(ends[0], room, sizeof(room)) > 0)
        continue;
    fcntl(ends[0], F_SETFL, 0);
    start_threads([](int) {
        sendmsg(ends[0], &message, 0);
        keep();
    });
}

/* Each child is to open many files, and waits for the first. */
static void spawn_at_fifo()
{
    static posix_spawn_file_actions_entry files[3544];
    static char path[1000];
    memset(path, '/', sizeof(path));
    strcpy(path + sizeof(path) - 9, "tmp/fifo");
    mkfifo(path, 0600);
    for (auto &file : files)
        file.fae_path = vaddr_t(path);
    const posix_spawn_file_actions_t actions = {3544, 3544, vaddr_t(files)};
    raise_limit(RLIMIT_NOFILE);
    for (;;)
        if (fork() == 0)
            posix_spawn(nullptr, "/bin/ls", &actions, nullptr, nullptr, nullptr);
}

static void make_processes()
{
    for (;;)
        if (fork() == -1)
            sleep_a_moment(1);
}

/* They end at once, and there are always new ones. */
static void make_short_processes()
{
    for (int i = 0; i < 6; i++)
        if (fork() == 0)
            break;
    for (;;) {
        if (fork() == 0)
            _exit(0);
        while (waitpid(-1, nullptr, WNOHANG) > 0)
            continue;
    }
}

/* Each is the child of the one before. */
static void make_a_chain()
{
    for (int i = 0; i < 20; i++)
        if (fork() == 0)
            break;
    while (fork() != -1)
        _exit(0);
}

/* All of them work. */
static void work_in_many()
{
    while (fork() != -1)
        continue;
    for (;;)
        continue;
}

/* One table of pages, and a mapping for each of them. */
static void cut_what_is_there()
{
    constexpr unsigned SIZE = 16 << 20;
    char *memory = map(SIZE, MAP_PRIVATE);
    for (unsigned at = 0; at < SIZE; at += PAGE)
        memory[at] = 1;
    for (unsigned at = 0; at < SIZE; at += 2 * PAGE)
        mprotect(memory + at, PAGE, PROT_READ);
    take_pages();
}

static void share_memory()
{
    while (char *memory = map(1 << 20, MAP_SHARED)) {
        for (unsigned at = 0; at < 1 << 20; at += PAGE)
            memory[at] = 1;
        if (fork() == 0)
            keep();
    }
}

static void write_small_files_from(unsigned first)
{
    char name[] = "/tmp/aaaaa";
    for (unsigned number = first;; number++) {
        for (unsigned i = 5, rest = number; i < 10; i++, rest /= 26)
            name[i] = char('a' + rest % 26);
        const int fd = open(name, O_CREAT | O_WRONLY, 0644);
        if (fd == -1 || write(fd, name, sizeof(name)) == -1)
            sleep_a_moment(1);
        close(fd);
    }
}

static void write_small_files()
{
    write_small_files_from(0);
}

/* Many want more than there is, and many write files. */
static void write_and_take_pages()
{
    constexpr unsigned PROCESSES = 100, WRITERS = 40, SIZE = 200 << 20;
    for (unsigned i = 0; i < PROCESSES; i++) {
        if (fork() != 0)
            continue;
        if (i < WRITERS)
            write_small_files_from(i * 100000);
        char *memory = map(SIZE, MAP_PRIVATE);
        for (unsigned at = 0; memory && at < SIZE; at += PAGE)
            memory[at] = 1;
        keep();
    }
    keep();
}

static constexpr struct {
    const char *name;
    void (*take)();
    int limit; /* of others' waits, where it is not the usual one */
} ways[] = {
    {"pages", take_pages},
    {"program", take_one_large_program},
    {"copies", take_and_copy},
    {"tables", take_page_tables},
    {"sockets", take_sockets},
    {"queues", leave_connections},
    {"threads", make_threads},
    {"clones", share_large_program},
    {"crew", compute_in_threads},
    {"guests", compute_in_new_threads},
    {"families", compute_in_children_of_threads, 15000},
    {"orphans", compute_in_orphans, 15000},
    {"waves", compute_in_waves, 15000},
    {"deaf", end_with_pending_signals},
    {"programs", run_programs_with_threads},
    {"circle", wait_for_one_another},
    {"hosts", wait_for_guests, 2000},
    {"polls", poll_in_threads},
    {"senders", send_to_full_queue},
    {"pieces", [] { send_to_full_stream(1024, 0); }},
    {"controls", [] { send_to_full_stream(1, 8192); }},
    {"spawns", spawn_at_fifo},
    {"mappings", cut_mappings},
    {"places", fill_tables},
    {"cuts", cut_what_is_there},
    {"events", note_events},
    {"processes", make_processes},
    {"storm", make_short_processes},
    {"chain", make_a_chain},
    {"work", work_in_many},
    {"shared", share_memory},
    {"both", write_and_take_pages, 1000},
    {"files", write_small_files},
};

/* What comes of somebody's commands, in memory that all see. */
struct experience {
    int commands, failures, longest; /* ms */
    int start;                       /* when the last command was due */
};
static experience *experiences;

static bool command_works()
{
    const pid_t pid = fork();
    if (pid == 0) {
        static constexpr const char *words[] = {"ls", "/", nullptr};
        const int nowhere = open("/dev/null", O_WRONLY);
        dup2(nowhere, 1);
        execve("/bin/ls", words, words + 2);
        _exit(1);
    }
    int status = -1;
    return pid > 0 && waitpid(pid, &status, 0) == pid && status == 0;
}

[[noreturn]] static void give_commands(uid_t uid, experience *own)
{
    char name[] = "/tmp/others/0", moved[] = "/tmp/others/0.moved";
    CHECK(setuid(uid) == 0);
    name[12] = moved[12] = uid == 0 ? '0' : '1';
    close(open(name, O_CREAT | O_WRONLY, 0600));
    for (;;) {
        constexpr int PAUSE = 50;
        own->start = milliseconds() + PAUSE;
        sleep_a_moment(PAUSE);
        own->failures += !command_works() || rename(name, moved) != 0 || rename(moved, name) != 0;
        own->commands++;
        const int took = milliseconds() - own->start;
        if (took > own->longest)
            own->longest = took;
    }
}

[[noreturn]] static void run_large_program(int ready)
{
    CHECK(setuid(OTHER) == 0);
    char *memory = map(PAGES_OF_OTHER * PAGE, MAP_PRIVATE);
    for (unsigned i = 0; i < PAGES_OF_OTHER; i++)
        memory[i * PAGE] = 1;
    write(ready, "", 1);
    /* It waits for a child in the same memory, which is there but once; and so does the child. */
    static char stack[PAGE];
    if (thread_call(SYS___clone, int{CLONE_VM} | SIGCHLD, stack + sizeof(stack) - 32) != 0)
        wait(nullptr);
    else if (vfork() == 0)
        keep();
    _exit(1);
}

static void end_all_of(uid_t uid)
{
    expect_success(in_child([uid] {
        CHECK(setuid(uid) == 0);
        while (kill(-1, SIGKILL) == 0)
            sleep_a_moment(10);
    }));
}

static void try_way(const char *name, void (*take)(), int duration, int limit)
{
    int ready[2];
    char byte;
    CHECK(pipe(ready) == 0);
    const pid_t large = in_child([&] { run_large_program(ready[1]); });
    close(ready[1]);
    CHECK(read(ready[0], &byte, 1) == 1);
    close(ready[0]);

    memset(experiences, 0, 2 * sizeof(experience));
    const pid_t commanders[] = {in_child([] { give_commands(OTHER, &experiences[0]); }),
                                in_child([] { give_commands(0, &experiences[1]); })};
    /* Not a child of this process, which would pay for the time that it takes. */
    expect_success(in_child([&] {
        if (fork() == 0) {
            setsid();
            CHECK(setuid(GREEDY) == 0);
            sleep_a_moment(2000); /* until what he has from his parent is forgotten */
            take();
        }
    }));
    sleep_a_moment(2000 + duration);
    const bool large_lives = waitpid(large, nullptr, WNOHANG) == 0;
    const bool commanders_live = waitpid(commanders[0], nullptr, WNOHANG) == 0 &&
                                 waitpid(commanders[1], nullptr, WNOHANG) == 0;
    for (int i = 0; i < 2; i++) { /* the last one may still wait */
        const int waits = milliseconds() - experiences[i].start;
        if (waits > experiences[i].longest)
            experiences[i].longest = waits;
    }
    const experience other = experiences[0], superuser = experiences[1];
    print(name, ": ", other.commands, " commands, ", other.failures, " failed, longest ",
          other.longest, " ms; superuser ", superuser.commands, ", ", superuser.failures,
          " failed, ", superuser.longest, " ms", large_lives ? "" : "; LARGE PROGRAM ENDED",
          commanders_live ? "" : "; COMMANDER ENDED");
    CHECK(large_lives && commanders_live);
    CHECK(other.failures == 0 && superuser.failures == 0);
    CHECK(other.longest <= limit && superuser.longest <= limit);

    end_all_of(GREEDY);
    end_all_of(OTHER);
    kill(commanders[1], SIGKILL);
    while (wait(nullptr) > 0)
        continue;
}

static int number_of(const char *text)
{
    int number = 0;
    for (; *text; text++)
        number = number * 10 + *text - '0';
    return number;
}

int main(int argc, char **words)
{
    if (argc < 4)
        return 2;
    threads_wanted = number_of(words[3]);
    const int limit = number_of(words[2]);
    experiences = reinterpret_cast<experience *>(map(PAGE, MAP_SHARED));
    CHECK(mlock(experiences, PAGE) == 0);
    CHECK(mkdir("/tmp/others", 0700) == 0 && chmod("/tmp/others", 0777) == 0);
    for (const auto &way : ways) {
        bool wanted = argc == 4;
        for (int i = 4; i < argc; i++)
            wanted |= strcmp(words[i], way.name) == 0;
        if (wanted)
            try_way(way.name, way.take, number_of(words[1]), way.limit > limit ? way.limit : limit);
    }
    print("greedy: ", failed_checks, " checks failed");
    return failed_checks != 0;
}
