/* Process accounting, on the volume of a disk; and profiles of where a program spends its time. */
#include "abi/acct.h"
#include "as_user.h"
#include "measure.h"
#include "on_disk.h"
#include <errno.h>
#include <fcntl.h>
#include <signal.h>
#include <string.h>
#include <sys/resource.h>
#include <time.h>
#include <unistd.h>

static time_t seconds()
{
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return now.tv_sec;
}

/* --- Accounts. --- */

static void run_hello()
{
    const char *const arguments[] = {"hello", nullptr};
    close(1);
    close(2);
    execve("/bin/hello", arguments, arguments + 1);
}

static void crash()
{
    kill(getpid(), SIGSEGV);
}

static void work_for_a_second()
{
    for (const int end = milliseconds() + 1000; milliseconds() < end;)
        ;
}

/* Its own files could not be that long. */
static void write_nothing()
{
    const rlimit limit = {32, 32};
    CHECK(setrlimit(RLIMIT_FSIZE, &limit) == 0);
}

/* Like a daemon that was there before. */
static void set_clock()
{
    const timespec later = {seconds() + 3600};
    CHECK(clock_settime(CLOCK_REALTIME, &later) == 0);
}

/* From the disk, whatever is in memory. */
static void read_blocks()
{
    alignas(512) static char block[8192];
    const int fd = open("blocks", O_RDONLY | O_DIRECT);
    for (int i = 0; i < 30; i++)
        CHECK(pread(fd, block, sizeof(block), 0) == sizeof(block));
}

static constexpr struct {
    void (*deed)();
    char name[16];
    int flags;
    int least_time, most_time; /* in its program or in the kernel */
    int least_transfers = 0;
} cases[] = {
    {run_hello, "hello", 0, 0, 8},
    {read_blocks, "accounts", AFORK, 0, 20, 30},
    {crash, "accounts", AFORK | ACORE | AXSIG, 0, 8},
    {work_for_a_second, "accounts", AFORK, 50, 70},
    {write_nothing, "accounts", AFORK, 0, 8},
    {set_clock, "accounts", AFORK, 0, 8},
};

static void each_process_leaves_a_record()
{
    static char old_contents[100], much[2 << 20];
    memset(much, 1, sizeof(much));
    int fd = open("blocks", O_CREAT | O_WRONLY, 0600);
    CHECK(write(fd, much, 8192) == 8192 && fsync(fd) == 0 && close(fd) == 0);
    fd = open("log", O_CREAT | O_TRUNC | O_WRONLY, 0600);
    CHECK(write(fd, old_contents, sizeof(old_contents)) == sizeof(old_contents) && close(fd) == 0);

    const time_t begin = seconds();
    CHECK(acct("log") == 0);
    for (const auto &c : cases) {
        const pid_t pid = started(fork());
        if (pid == 0) {
            c.deed();
            _exit(0);
        }
        rusage used;
        CHECK(wait4(pid, nullptr, 0, &used) == pid);
        /* What this process has is not the child's, unless all of it goes into a core file. */
        CHECK(used.ru_maxrss > 0);
        CHECK(c.flags & ACORE || used.ru_maxrss < int(sizeof(much) / 1024));
        CHECK(used.ru_inblock >= c.least_transfers);
    }
    CHECK(acct(nullptr) == 0);
    const pid_t pid = started(fork());
    if (pid == 0)
        _exit(0);
    CHECK(waitpid(pid, nullptr, 0) == pid);

    /* The first record was there, and half of another one that is gone. */
    acct_record record;
    fd = open("log", O_RDONLY);
    CHECK(read(fd, &record, sizeof(record)) == sizeof(record));
    for (const auto &c : cases) {
        CHECK(read(fd, &record, sizeof(record)) == sizeof(record));
        const int used = record.ac_utime + record.ac_stime;
        CHECK(memcmp(record.ac_comm, c.name, sizeof(c.name)) == 0 && record.ac_flag == c.flags);
        CHECK(used >= c.least_time && used <= c.most_time);
        CHECK(record.ac_etime >= used && record.ac_etime < 60 * 64);
        CHECK(record.ac_btime >= begin && record.ac_btime <= seconds());
        CHECK(record.ac_uid == 0 && record.ac_gid == 0 && record.ac_mem >= 16);
        CHECK(record.ac_io >= c.least_transfers * 64); /* too few to be rounded */
    }
    CHECK(read(fd, &record, sizeof(record)) == 0 && close(fd) == 0);
}

static void refusals()
{
    CHECK(acct("nowhere") == -1 && errno == ENOENT);
    CHECK(acct("/dev/null") == -1 && errno == EACCES);
    /* A device that is another file each time it is opened leaves none behind. */
    const int open_before = fcntl(0, F_MAXFD);
    CHECK(mknod("packets", S_IFCHR | 0600, 11 << 8) == 0);
    CHECK(acct("packets") == -1 && errno == EOPNOTSUPP);
    CHECK(fcntl(0, F_MAXFD) == open_before && unlink("packets") == 0);
    expect_error(1000, "accounting", [] { return acct("log"); }, EPERM);
    expect_error(1000, "no accounting", [] { return acct(nullptr); }, EPERM);
}

/* --- Profiles. --- */

static std::uint16_t samples[4096];

[[gnu::noinline]] static void busy()
{
    for (volatile int i = 0; i < 20000000;)
        i = i + 1;
}

static int sum(unsigned from, unsigned end)
{
    int all = 0;
    for (unsigned i = from; i < end; i++)
        all += samples[i];
    return all;
}

static void the_profile_shows_who_is_busy()
{
    constexpr unsigned TEXT = 0x400000;
    const unsigned place = (reinterpret_cast<unsigned>(busy) - TEXT) / 8;

    CHECK(profil(samples, sizeof(samples), TEXT, 0x10001) == -1 && errno == EINVAL);
    CHECK(profil(samples, sizeof(samples), TEXT, 0x4000) == 0); /* 8 bytes of code for each */
    busy();
    CHECK(profil(samples, sizeof(samples), TEXT, 0) == 0);
    const int all = sum(0, 4096);
    CHECK(all >= 20 && sum(place, place + 8) >= all - 2);
    busy();
    CHECK(sum(0, 4096) == all);

    /* Counters that are not there end it, and nothing else. */
    CHECK(profil(reinterpret_cast<std::uint16_t *>(16), 1 << 20, TEXT, 0x4000) == 0);
    busy();
    CHECK(profil(samples, 0, 0, 0) == 0);
}

static int test()
{
    refusals();
    each_process_leaves_a_record();
    the_profile_shows_who_is_busy();
    return 0;
}

/* The file goes away with its volume. Accounting ends then, and can begin again. */
static int forced_unmount()
{
    CHECK(acct("log") == 0 && chdir("/") == 0 && unmount("/mnt", MNT_FORCE) == 0);
    const pid_t pid = started(fork());
    if (pid == 0)
        _exit(0);
    CHECK(waitpid(pid, nullptr, 0) == pid);
    const timespec time = {16};
    nanosleep(&time, nullptr);

    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    CHECK(mount("ffs", "/mnt", 0, &args, sizeof(args)) == 0 && chdir("/mnt") == 0);
    CHECK(acct("log") == 0 && acct(nullptr) == 0);
    return 0;
}

int main()
{
    return run_on_disk(test) || run_on_disk(forced_unmount);
}
