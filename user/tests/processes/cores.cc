/*
 * Core files, on the volume of a disk. Who may leave one, where, and how large it may be; what is
 * in them is for the debuggers of this machine to say, for which the last run leaves some.
 */
#include "as_user.h"
#include "on_disk.h"
#include "threads.h"
#include <fcntl.h>
#include <signal.h>
#include <stdio.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/sysctl.h>

static constexpr uid_t USER = 1000;

/* How a process ends, as wait() tells it. */
static constexpr int CRASHED = SIGSEGV, DUMPED = SIGSEGV | 0x80;

/* Of a file; -1: there is none. */
static long long size_of(const char *path)
{
    struct stat status;
    return stat(path, &status) == 0 ? status.st_size : -1;
}

/* To be found by their names in the core file, and with their arguments. */
extern "C" {
[[gnu::noinline]] void sleeping_thread(int number)
{
    sleep_milliseconds(1000000 + number);
    asm volatile("" ::"r"(number));
}

static volatile int counter;
[[gnu::noinline]] void busy_thread(int)
{
    for (;;)
        counter = counter + 1;
}

[[gnu::noinline]] void touch(volatile int *nowhere)
{
    *nowhere = 1;
}

[[gnu::noinline]] void crashing_thread(int address)
{
    while (load(counter) < 1000)
        give_way();
    touch(reinterpret_cast<volatile int *>(address));
    asm volatile(""); /* so that the call is none at the end */
}
}

static int end_of(void (*deed)())
{
    const pid_t pid = started(fork());
    if (pid == 0) {
        deed();
        _exit(0);
    }
    int status = -1;
    CHECK(waitpid(pid, &status, 0) == pid);
    return status;
}

static void crash()
{
    touch(nullptr);
}

static void set(const char *setting, const void *value, unsigned size)
{
    int path[CTL_MAXNAME];
    sysctlnode node;
    const int length = find_setting(setting, path, &node);
    CHECK(length > 0 && sysctl(path, length, nullptr, nullptr, value, size) == 0);
}

/* For the next core files of the process and its children. */
static void set_template(const char *name)
{
    set("proc.curproc.corename", name, strlen(name) + 1);
}

static void crash_with_threads()
{
    static thread threads[3];
    CHECK(start_thread(&threads[0], sleeping_thread, 7) == 0);
    CHECK(start_thread(&threads[1], busy_thread, 0) == 0);
    CHECK(start_thread(&threads[2], crashing_thread, 0x1230) == 0);
    for (;;)
        sleep_milliseconds(1000);
}

static void every_thread_is_in_the_file()
{
    set_template("threads.core");
    CHECK(end_of(crash_with_threads) == DUMPED);
    CHECK(size_of("threads.core") > 0);
}

static void names()
{
    char name[64];

    set_template("%n.core");
    CHECK(end_of(crash) == DUMPED && size_of("cores.core") > 0);
    CHECK(unlink("cores.core") == 0);

    /* The process number is not known before. */
    mkdir("dir", 0755);
    set_template("dir/%x%%n.%p.core");
    const pid_t pid = started(fork());
    if (pid == 0)
        crash();
    CHECK(waitpid(pid, nullptr, 0) == pid);
    snprintf(name, sizeof(name), "dir/%%x%%%%n.%d.core", pid);
    CHECK(size_of(name) > 0);
    unlink(name);

    set_template("nowhere/core");
    CHECK(end_of(crash) == CRASHED);
    set_template("%n.core");
}

static void crash_with(unsigned size)
{
    auto memory = static_cast<char *>(
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0));
    for (unsigned i = 0; i < size; i += 4096)
        memory[i] = 1;
    crash();
}

static void crash_with_much_memory()
{
    crash_with(4 << 20);
}

/* A file that would be too large is not begun, and the one from before stays. */
static void limits()
{
    rlimit before;
    getrlimit(RLIMIT_CORE, &before);
    CHECK(end_of(crash) == DUMPED);
    const long long size = size_of("cores.core");

    for (unsigned limit : {0u, 1u << 20}) {
        const rlimit wanted = {limit, before.rlim_max};
        CHECK(setrlimit(RLIMIT_CORE, &wanted) == 0);
        CHECK(end_of(crash_with_much_memory) == CRASHED);
        CHECK(size_of("cores.core") == size);
    }
    CHECK(setrlimit(RLIMIT_CORE, &before) == 0);
}

/* Who does not want to wait for a long core file need not: others run while it is written. */
static void killing_who_writes_one()
{
    constexpr int SIZE = 12 << 20;
    const long long before = size_of("cores.core");
    const pid_t pid = started(fork());
    if (pid == 0)
        crash_with(SIZE);
    while (size_of("cores.core") == before)
        sleep_milliseconds(1);
    CHECK(kill(pid, SIGKILL) == 0);
    int status = -1;
    CHECK(waitpid(pid, &status, 0) == pid && status == CRASHED);
    CHECK(size_of("cores.core") < SIZE / 2);
}

/* What somebody has put there, to have it overwritten. */
static void files_of_others()
{
    const auto prepare = [] {
        unlink("cores.core");
        unlink("victim");
        const int fd = open("victim", O_CREAT | O_WRONLY, 0666);
        CHECK(write(fd, "precious", 8) == 8 && close(fd) == 0);
    };

    prepare();
    CHECK(link("victim", "cores.core") == 0);
    CHECK(end_of(crash) == CRASHED && size_of("victim") == 8);
    prepare();
    CHECK(symlink("victim", "cores.core") == 0);
    CHECK(end_of(crash) == CRASHED && size_of("victim") == 8);
    prepare();
    CHECK(rename("victim", "cores.core") == 0 && chown("cores.core", USER, 0) == 0);
    CHECK(end_of(crash) == CRASHED && size_of("cores.core") == 8);
    CHECK(unlink("cores.core") == 0 && mkdir("cores.core", 0755) == 0);
    CHECK(end_of(crash) == CRASHED && rmdir("cores.core") == 0);
}

/*
 * A program that runs with its owner's rights, or that others may only run. Its memory may show
 * what only he should see.
 */
static void crash_with_rights()
{
    const char *const arguments[] = {"cores", "crash", nullptr};
    setuid(USER);
    execve("/bin/cores", arguments, arguments + 2);
}

static void changed_identity()
{
    static constexpr struct {
        const char *setting;
        int value, before;
    } settings[] = {{"kern.coredump.setid.dump", 1, 0},
                    {"kern.coredump.setid.owner", 7, 0},
                    {"kern.coredump.setid.group", 8, 0},
                    {"kern.coredump.setid.mode", 0640, 0600}};
    static constexpr char place[] = "/mnt/rights.%n.core", usual[] = "/var/crash/%n.core";

    static constexpr struct {
        gid_t group;
        mode_t mode;
    } programs[] = {{0, 04755}, {9, 02755}, {0, 0711}};

    CHECK(chmod(".", 0777) == 0);
    for (const auto &p : programs) {
        CHECK(chown("/bin/cores", 0, p.group) == 0 && chmod("/bin/cores", p.mode) == 0);
        CHECK(end_of(crash_with_rights) == CRASHED && size_of("cores.core") == -1);
    }

    for (const auto &s : settings)
        set(s.setting, &s.value, sizeof(s.value));
    set("kern.coredump.setid.path", place, sizeof(place));
    for (const auto &p : programs) {
        CHECK(chown("/bin/cores", 0, p.group) == 0 && chmod("/bin/cores", p.mode) == 0);
        CHECK(end_of(crash_with_rights) == DUMPED && size_of("cores.core") == -1);
        struct stat status;
        CHECK(stat("rights.cores.core", &status) == 0 && status.st_size > 0);
        CHECK(status.st_uid == 7 && status.st_gid == 8 && (status.st_mode & 07777) == 0640);
        CHECK(unlink("rights.cores.core") == 0);
    }
    /* The user could have it open still, and read what gets there. */
    CHECK(close(open("rights.cores.core", O_CREAT | O_WRONLY, 0600)) == 0);
    CHECK(chown("rights.cores.core", USER, 0) == 0);
    CHECK(end_of(crash_with_rights) == CRASHED && size_of("rights.cores.core") == 0);

    for (const auto &s : settings)
        set(s.setting, &s.before, sizeof(s.before));
    set("kern.coredump.setid.path", usual, sizeof(usual));
    CHECK(unlink("rights.cores.core") == 0 && chown("/bin/cores", 0, 0) == 0);
    CHECK(chmod("/bin/cores", 0755) == 0);
}

/* The process ends all the same, and gives back what it can. */
static void full_disk()
{
    const int fd = open("filling", O_CREAT | O_WRONLY, 0644);
    static char block[65536];
    unsigned size = sizeof(block);
    while (size > 0)
        if (write(fd, block, size) != int(size))
            size /= 2;
    CHECK(end_of(crash) == CRASHED);
    CHECK(close(fd) == 0 && unlink("filling") == 0 && unlink("cores.core") == 0);
}

static int test()
{
    every_thread_is_in_the_file();
    names();
    limits();
    killing_who_writes_one();
    files_of_others();
    changed_identity();
    full_disk();
    CHECK(end_of(crash_with_much_memory) == DUMPED);
    return 0;
}

int main(int, char **argv)
{
    if (strcmp(argv[1], "crash") == 0)
        crash();
    return run_on_disk(test);
}
