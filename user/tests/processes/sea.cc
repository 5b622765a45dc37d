/*
 * Two ordinary users, each with many processes and threads, make any calls that make sense: they
 * wait for each other in all ways that there are, and stop, debug, trace and kill each other
 * meanwhile. Beside them the superuser does everyday things, each of which is over soon. After one
 * SIGKILL to each of the users' processes, nothing of them is left.
 *
 * usage: sea ROUND [SECONDS [LONGEST_WAIT [PROCESSES]]]
 * A wait is in milliseconds. With 45 processes, the users need more than 64 MiB.
 */
#include "children.h"
#include "measure.h"
#include "numbers.h"
#include "sea_calls.h"
#include "settings.h"
#include <dirent.h>
#include <errno.h>
#include <pty.h>
#include <stdio.h>
#include <stdlib.h>

static constexpr uid_t USERS[] = {1000, 1001};
static constexpr int CHILDREN = 8; /* of a user, always */
static constexpr int ZOMBIE = 5;   /* a process's state */

/* --- Everyday things. --- */

static void run_a_program()
{
    static constexpr const char *words[] = {"/bin/sea", "nothing", nullptr};
    expect_success(in_child([] { execve(words[0], words, words + 2); }));
}

static void list_processes()
{
    std::size_t size;
    void *all = read_setting("kern.proc2", &size, {KERN_PROC_ALL, 0, sizeof(kproc2), 1 << 20});
    CHECK(all);
    CHECK(size > 0);
    free(all);
}

static void write_a_file()
{
    static char text[20000], back[sizeof(text)];
    memset(text, 'x', sizeof(text));
    const int fd = open("/tmp/new", O_RDWR | O_CREAT | O_TRUNC, 0600);
    CHECK(write(fd, text, sizeof(text)) == sizeof(text) && fsync(fd) == 0);
    CHECK(rename("/tmp/new", "/tmp/text") == 0);
    CHECK(pread(fd, back, sizeof(back), 0) == sizeof(back) &&
          memcmp(text, back, sizeof(text)) == 0);
    CHECK(close(fd) == 0 && unlink("/tmp/text") == 0);
}

static void look_into_their_folder()
{
    char path[sizeof(PLACE) + 256];
    DIR *folder = opendir(PLACE);
    CHECK(folder);
    while (const dirent *entry = readdir(folder)) {
        struct stat status;
        strlcpy(path, PLACE, sizeof(path));
        strlcat(path, "/", sizeof(path));
        strlcat(path, entry->d_name, sizeof(path));
        if (stat(path, &status) != 0 || !S_ISREG(status.st_mode))
            continue;
        char byte;
        const int fd = open(path, O_RDONLY);
        read(fd, &byte, 1);
        close(fd);
    }
    closedir(folder);
}

/* Both ends, one of them with a child. */
static void talk(int (*connect)(int *ends))
{
    int ends[2];
    char word[6] = "";
    CHECK(connect(ends) == 0);
    const pid_t child = in_child([&] { CHECK(write(ends[1], "hello", 6) == 6); });
    close(ends[1]);
    CHECK(read(ends[0], word, 6) == 6 && strcmp(word, "hello") == 0);
    CHECK(read(ends[0], word, 6) == 0);
    close(ends[0]);
    expect_success(child);
}

static void use_a_pipe()
{
    talk([](int *ends) { return pipe(ends); });
}

static void use_a_local_socket()
{
    talk([](int *ends) { return socketpair(AF_LOCAL, SOCK_STREAM, 0, ends); });
}

static void use_the_network()
{
    talk([](int *ends) {
        sockaddr_in name = at(0);
        socklen_t size = sizeof(name);
        const int listener = socket(AF_INET, SOCK_STREAM, 0);
        ends[0] = socket(AF_INET, SOCK_STREAM, 0);
        CHECK(bind(listener, general(name), sizeof(name)) == 0 && listen(listener, 1) == 0);
        CHECK(getsockname(listener, reinterpret_cast<sockaddr *>(&name), &size) == 0);
        CHECK(connect(ends[0], general(name), sizeof(name)) == 0);
        ends[1] = accept(listener, nullptr, nullptr);
        close(listener);
        return ends[1] == -1 ? -1 : 0;
    });
}

static void use_a_terminal()
{
    int master = -1, slave = -1;
    char text[8];
    CHECK(openpty(&master, &slave, nullptr, nullptr, nullptr) == 0);
    CHECK(write(master, "line\n", 5) == 5 && read(slave, text, sizeof(text)) == 5);
    close(slave);
    close(master);
}

static void use_memory()
{
    constexpr unsigned size = 1 << 20;
    auto *memory = static_cast<char *>(
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0));
    CHECK(memory != MAP_FAILED);
    for (unsigned at = 0; at < size; at += sea::PAGE)
        memory[at] = 1;
    CHECK(munmap(memory, size) == 0);
}

static void take_turns()
{
    sem_t *sem = sem_open("/superuser", O_CREAT, 0600, 0);
    CHECK(sem != SEM_FAILED);
    const pid_t child = in_child([=] { CHECK(sem_post(sem) == 0); });
    CHECK(sem_wait(sem) == 0);
    CHECK(sem_close(sem) == 0 && sem_unlink("/superuser") == 0);
    expect_success(child);
}

static void wait_for_a_time()
{
    const struct kevent timer = {1, EVFILT_TIMER, EV_ADD | EV_ONESHOT, 0, 10};
    struct kevent event;
    const int queue = kqueue();
    CHECK(kevent(queue, &timer, 1, &event, 1, nullptr) == 1);
    close(queue);
}

static void trace_a_program()
{
    const int fd = open("/tmp/trace", O_RDWR | O_CREAT | O_TRUNC, 0600);
    expect_success(in_child([=] {
        CHECK(fktrace(fd, KTROP_SET | 2 << KTR_VERSION_SHIFT, KTR_TYPES, getpid()) == 0);
        CHECK(getppid() > 0);
    }));
    close(fd);
    CHECK(unlink("/tmp/trace") == 0);
}

static constexpr struct {
    const char *name;
    void (*act)();
} everyday_things[] = {
    {"run a program", run_a_program},
    {"list processes", list_processes},
    {"write a file", write_a_file},
    {"look into their folder", look_into_their_folder},
    {"use a pipe", use_a_pipe},
    {"use a local socket", use_a_local_socket},
    {"use the network", use_the_network},
    {"use a terminal", use_a_terminal},
    {"use memory", use_memory},
    {"take turns", take_turns},
    {"wait for a time", wait_for_a_time},
    {"trace a program", trace_a_program},
    {"sync", sync},
};
static constexpr unsigned THINGS = sizeof(everyday_things) / sizeof(everyday_things[0]);

/* In memory that the test and its children see. */
static struct course {
    bool over;
    unsigned processes; /* that each user may have */
    int start;          /* of the last thing that the superuser began, */
    unsigned thing;
    int done;
    int longest[THINGS];
} *course;

static void do_everyday_things()
{
    while (!load(course->over)) {
        const unsigned thing = random_below(THINGS);
        course->thing = thing;
        store(course->start, milliseconds());
        everyday_things[thing].act();
        if (failed_checks > 0) {
            print("failed: ", everyday_things[thing].name);
            _exit(1);
        }
        const int took = milliseconds() - course->start;
        if (took > course->longest[thing])
            course->longest[thing] = took;
        store(course->start, 0);
        course->done++;
        sleep_a_moment(random_below(40));
    }
}

/* --- The users. --- */

/* One more process, which is the user's once this returns. */
static pid_t begin_process(uid_t uid)
{
    static constexpr rlimit files = {sea::LAST_FD, sea::LAST_FD};
    const rlimit processes = {course->processes, course->processes};
    int superuser[2];
    CHECK(pipe(superuser) == 0);
    const pid_t pid = started(fork());
    if (pid == 0) {
        if (setrlimit(RLIMIT_NPROC, &processes) != 0 || setrlimit(RLIMIT_NOFILE, &files) != 0 ||
            setsid() == -1 || setgid(uid) != 0 || setuid(uid) != 0 || fcntl(0, F_CLOSEM) != 0)
            _exit(1);
        sea::live_in_sea();
    }
    close(superuser[1]);
    pollfd end = {superuser[0], POLLIN};
    if (poll(&end, 1, 1000) == 0)
        kill(pid, SIGKILL); /* another one of the user's stopped it at once */
    close(superuser[0]);
    return pid;
}

/* Some are always there, and none of these for long. */
static void let_user_live(uid_t uid)
{
    pid_t children[CHILDREN] = {};
    while (!load(course->over)) {
        for (pid_t &child : children) {
            if (child == 0 || waitpid(child, nullptr, WNOHANG) == child)
                child = begin_process(uid);
            else if (random_below(50) == 0)
                kill(child, SIGKILL);
        }
        sleep_a_moment(20);
    }
}

/* What the threads of a process do, or of all processes. */
static void show_threads(pid_t pid)
{
    std::size_t size;
    auto *all =
        static_cast<kinfo_lwp *>(read_setting("kern.lwp", &size, {pid, sizeof(kinfo_lwp), 10000}));
    for (const kinfo_lwp *l = all; l < all + size / sizeof(kinfo_lwp); l++)
        print("thread ", l->l_pid, ".", l->l_lid, ": state ", l->l_stat, ", flags ", l->l_flag,
              ", waits for ", l->l_wmesg);
    free(all);
}

/* Those of the users' processes that have not ended. */
static int processes_left(bool shown = false)
{
    int left = 0;
    for (const uid_t uid : USERS) {
        std::size_t size;
        auto *all = static_cast<kproc2 *>(
            read_setting("kern.proc2", &size, {KERN_PROC_RUID, int(uid), sizeof(kproc2), 1000}));
        for (const kproc2 *p = all; p < all + size / sizeof(kproc2); p++) {
            if (p->kp_stat == ZOMBIE)
                continue;
            left++;
            if (shown)
                show_threads(p->kp_pid);
        }
        free(all);
    }
    return left;
}

/* One SIGKILL to each of them. */
static void end_all()
{
    for (const uid_t uid : USERS)
        expect_success(in_child([=] {
            CHECK(setuid(uid) == 0);
            kill(-1, SIGKILL);
        }));
    const int start = milliseconds();
    /* The image with checks is slow. */
    while (processes_left() > 0 && milliseconds() - start < 10000)
        sleep_a_moment(10);
    CHECK(processes_left(true) == 0);
}

/* A disk has nodes for 32 of them. The kernel keeps the memory of each that was ever open. */
static void make_terminals()
{
    constexpr int SLAVES = 4, MASTERS = 5, COUNT = 256;
    for (int number = 0; number < COUNT; number++) {
        char path[] = "/dev/ttyXX";
        path[8] = "pqrstuvwxyzPQRST"[number / 16];
        path[9] = "0123456789abcdef"[number % 16];
        mknod(path, S_IFCHR | 0666, SLAVES << 8 | number);
        path[5] = 'p';
        mknod(path, S_IFCHR | 0666, MASTERS << 8 | number);
        close(open(path, O_RDWR));
    }
}

static void clean_up()
{
    char path[] = "/tmp/sea/a";
    for (char &name = path[sizeof(path) - 2]; name <= 'p'; name++)
        unlink(path);
    CHECK(rmdir(PLACE) == 0);
    for (const char *name : {"/s0", "/s1", "/s2"})
        sem_unlink(name);
    for (const char *name : {"/q0", "/q1", "/q2"})
        mq_unlink(name);
}

/* Until the time is over, or something takes too long. */
static void watch_superuser(int seconds, int longest_wait)
{
    const int begin = milliseconds();
    while (milliseconds() - begin < seconds * 1000) {
        sleep_a_moment(50);
        const int start = load(course->start);
        if (start != 0 && milliseconds() - start > longest_wait) {
            print("too long: ", everyday_things[course->thing].name);
            show_threads(-1);
            failed_checks++;
            return;
        }
    }
}

int main(int count, char **words)
{
    if (count == 2 && strcmp(words[1], "nothing") == 0)
        return 0;
    if (count == 2 && strcmp(words[1], "live") == 0)
        sea::live_in_sea();

    /* In the image with checks everything takes longer. */
    long long seconds = 10, longest_wait = 3000, processes = 25;
    if (count > 2)
        read_number(words[2], 1, 100000, &seconds);
    if (count > 3)
        read_number(words[3], 1, 100000, &longest_wait);
    if (count > 4)
        read_number(words[4], CHILDREN, 1000, &processes);
    umask(0);
    mkdir("/tmp", 01777);
    CHECK(mkdir(PLACE, 0777) == 0);
    for (const char *fifo : {"/tmp/sea/i", "/tmp/sea/j", "/tmp/sea/k", "/tmp/sea/l"})
        CHECK(mkfifo(fifo, 0666) == 0);
    make_terminals();
    have_loopback();
    course = static_cast<struct course *>(
        mmap(nullptr, sea::PAGE, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANON, -1, 0));
    CHECK(mlock(course, sea::PAGE) == 0);
    course->processes = unsigned(processes);
    CHECK(getrandom(&random_state, sizeof(random_state), GRND_INSECURE) == sizeof(random_state));
    random_state |= 1;

    const pid_t superuser = in_child(do_everyday_things);
    pid_t users[2];
    for (int i = 0; i < 2; i++)
        users[i] = in_child([=] { let_user_live(USERS[i]); });
    watch_superuser(int(seconds), int(longest_wait));
    store(course->over, true);
    for (const pid_t user : users)
        expect_success(user);
    end_all();
    expect_success(superuser);

    unsigned slowest = 0;
    for (unsigned i = 0; i < THINGS; i++)
        if (course->longest[i] > course->longest[slowest])
            slowest = i;
    print(course->done, " everyday things; the longest was \"", everyday_things[slowest].name,
          "\": ", course->longest[slowest], " ms");
    CHECK(course->longest[slowest] <= longest_wait);
    CHECK(munmap(course, sea::PAGE) == 0);
    clean_up();
    wait_minutes(2); /* the last words of traces and connections */
    print("sea: ", failed_checks, " checks failed");
    return failed_checks != 0;
}
