/*
 * Every system call with random arguments and with those at the edges, for an hour: the
 * kernel must refuse what it does not like and go on, and lose nothing on the way.
 *
 * The calls are made by processes that are killed after some seconds, with all that they
 * have started. Most of them have no privileges.
 */
#include "abi/syscall.h"
#include "children.h"
#include "random.h"
#include <errno.h>
#include <fcntl.h>
#include <signal.h>
#include <string.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

extern "C" int syscall(int number, ...);

constexpr int PAGE = 8192;
constexpr int CALLS = 2000;
constexpr int WAKEUPS = 50; /* while a process makes its calls */

/* Of 32 bits. */
static unsigned random_number()
{
    random_below(1);
    return random_state;
}

alignas(PAGE) static unsigned char buffers[4 * PAGE];

/* Of files that the calls may do anything with. */
static char paths[][24] = {
    "a", "b",  "c",  "dir", "dir/a",    "dir/b",    "dir/dir", "dir/dir/a", "link",    "link/a",
    ".", "..", "a/", "",    "dir/../a", "dir/link", "./dir",   "user.x",    "system.x"};
static bool has_files = false;

/* An address: good ones, ends of memory, the kernel's, and what is not aligned. */
static unsigned random_address()
{
    const unsigned buffer = unsigned(&buffers[random_below(sizeof(buffers) / 4) * 4]);

    if (has_files && random_below(2))
        return unsigned(paths[random_below(sizeof(paths) / sizeof(paths[0]))]);
    switch (random_below(12)) {
    case 0:
        return 0;
    case 1:
        return buffer + 1 + random_below(3);
    case 2:
        return unsigned(&buffers[sizeof(buffers)]) - random_below(64);
    case 3:
        return 0x80000000 - random_below(64);
    case 4:
        return 0x80000000 + random_below(0x1000000);
    case 5:
        return 0xc0000000 + random_below(0x1000000);
    case 6:
        return 0xffffffff - random_below(32);
    case 7:
        return unsigned(&random_address); /* not writable */
    default:
        return buffer;
    }
}

static unsigned random_argument()
{
    static constexpr unsigned edges[] = {
        0,  1,       0xffffffff, 0x7fffffff, 0x80000000, 0x80000001, 0x7ffffffe, 63,
        64, 0x10000, 0x1fff,     0x2000,     0x3fffffff, 0x40000001, 1000000000};
    switch (random_below(4)) {
    case 0:
        return edges[random_below(sizeof(edges) / sizeof(edges[0]))];
    case 1:
        return random_below(70);
    case 2:
        return random_address();
    default:
        if (has_files && random_below(2))
            return random_address();
        return random_below(3) == 0 ? random_number() : random_below(8);
    }
}

/* Records that look like something: addresses, small numbers, and zeros in between. */
static void fill_buffers()
{
    unsigned word[4];
    for (unsigned &w : word)
        w = random_below(2) ? 0 : random_argument();
    for (unsigned i = 0; i < 64; i++)
        memcpy(&buffers[random_below(sizeof(buffers) / 16) * 16], word, sizeof(word));
}

/* The calls that take names, attributes, handles and places in files. */
static bool is_of_files(int number)
{
    static constexpr struct {
        int first, last;
    } ranges[] = {{SYS_read, SYS_close},
                  {SYS_link, SYS_unlink},
                  {SYS_chdir, SYS_fchdir},
                  {SYS_chown, SYS_chown},
                  {SYS_access, SYS_fchflags},
                  {SYS_revoke, SYS_chroot},
                  {SYS_readv, SYS_fchmod},
                  {SYS_rename, SYS_rename},
                  {SYS_mkfifo, SYS_mkfifo},
                  {SYS_mkdir, SYS_rmdir},
                  {SYS_pread, SYS_pwrite},
                  {SYS_lseek, SYS_ftruncate},
                  {SYS_extattrctl, SYS_fremovexattr},
                  {SYS_linkat, SYS_futimens}};
    for (const auto &[first, last] : ranges)
        if (number >= first && number <= last)
            return true;
    return false;
}

/* Calls that would end the test and not show a fault. */
static bool is_left_out(int number, bool privileged)
{
    if (has_files && !is_of_files(number) && random_below(20) != 0)
        return true;
    switch (number) {
    case SYS_syscall: /* would get around what follows */
    case SYS___syscall:
        return true;
    case SYS_exit:
    case SYS__lwp_exit:
    case SYS_settimeofday: /* prints a message */
    case SYS_compat_50_settimeofday:
    case SYS___setlogin:
        return random_below(50) != 0;
    case SYS_fork:
    case SYS_vfork:
    case SYS___vfork14:
    case SYS___clone:
    case SYS__lwp_create: /* a thread that does what it likes, and takes the others' signals */
        return random_below(20) != 0;
    case SYS_reboot:
    case SYS_kill:
    case SYS_compat_43_killpg:
    case SYS_sigqueueinfo:
    case SYS__sched_setparam: /* nobody gets past a real-time thread that never sleeps */
    case SYS_unmount:         /* of the volume that all of this happens on */
    case SYS_ktrace:          /* could be of process 1, which goes on with it */
    case SYS_fktrace:
        return privileged;
    case SYS_setuid:
    case SYS_seteuid:
    case SYS_setreuid:
        return privileged; /* the kernel remembers every user it has seen */
    }
    return false;
}

[[noreturn]] static void make_calls(bool privileged)
{
    signal(SIGSYS, SIG_IGN);     /* numbers without a call */
    signal(SIGUSR1, [](int) {}); /* gets the process out of a call that waits */
    /* What is done to an open file or a socket is done to all processes that have it. */
    if (fcntl(0, F_CLOSEM) != 0 || chroot("/tmp") != 0 || (!privileged && setuid(1000) != 0))
        _exit(1);

    static bool absent[SYS_NSYSENT + 8];
    for (int i = 0; i < CALLS; i++) {
        const int number = random_below(sizeof(absent));
        if (absent[number] || is_left_out(number, privileged))
            continue;
        if (i % 8 == 0)
            fill_buffers();
        unsigned a[8];
        for (unsigned &argument : a)
            argument = random_argument();
        /* The console: reading from it waits for a key, and writing to it hides other output. */
        if (a[0] < 3 && (number == SYS_read || number == SYS_write || number == SYS_readv ||
                         number == SYS_writev))
            continue;
        if (syscall(number, a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7]) == -1)
            absent[number] = errno == ENOSYS;
    }
    _exit(0);
}

static void collect_all()
{
    kill(-1, SIGKILL);
    while (wait(nullptr) > 0) {
    }
}

/* As many processes as there can be. */
static void fill_process_table()
{
    int children = 0;
    for (pid_t pid; (pid = fork()) >= 0; children++)
        if (pid == 0)
            for (;;)
                pause();
    CHECK(errno == EAGAIN && children > 100);
    collect_all();
}

int main(int, char **argv)
{
    const int minutes = argv[1][0] == '1' ? 1 : 60;
    timespec start, now;
    int processes = 0;

    fill_process_table();
    CHECK(mount("memfs", "/tmp", 0, nullptr, 0) == 0); /* goes with all files that are made */
    clock_gettime(CLOCK_MONOTONIC, &start);
    do {
        const pid_t pid = started(fork());
        if (pid == 0) {
            /* When the test begins depends on the board's seed. */
            random_state = 0x9e3779b9u * (processes + 1) ^ unsigned(start.tv_nsec) ?: 1;
            make_calls(processes % 8 == 0);
        }
        if (++processes % 50 == 0) /* the board stops a kernel that says nothing */
            print("still alive after ", processes, " processes");
        for (int i = 0; i < WAKEUPS; i++) {
            sleep_a_moment(100);
            kill(pid, SIGUSR1);
        }
        collect_all();
        clock_gettime(CLOCK_MONOTONIC, &now);
    } while (now.tv_sec - start.tv_sec < minutes * 60);
    CHECK(unmount("/tmp", MNT_FORCE) == 0);
    print(processes, " processes");
    return failed_checks != 0;
}
