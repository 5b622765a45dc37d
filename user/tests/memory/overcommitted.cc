/*
 * Programs write three times the memory there is, with swap on the first disk, which may fail now
 * and then. What they read is what they wrote, or they end; and short commands are carried out
 * meanwhile.
 */
#include "abi/disk.h"
#include "children.h"
#include "disk_label.h"
#include "measure.h"
#include <errno.h>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/swap.h>

static constexpr unsigned PAGE = 8192, WORDS = PAGE / sizeof(unsigned);
static constexpr int WORKERS = 3;

/* In ms, what others may feel of it: somebody who only sleeps, and a command that is started. */
static constexpr int LONGEST_STANDSTILL = 800, LONGEST_COMMAND = 3000;

struct delays {
    int standstill, command;
};

static unsigned sign(int worker, unsigned page, unsigned word)
{
    return (unsigned(worker + 1) << 24 | page << 11 | word) * 2654435761u;
}

static void work(int worker, unsigned pages)
{
    auto *memory = static_cast<volatile unsigned *>(
        mmap(nullptr, pages * PAGE, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0));
    for (unsigned page = 0; page < pages; page++)
        for (unsigned word = 0; word < WORDS; word += 61)
            memory[page * WORDS + word] = sign(worker, page, word);
    for (unsigned page = 0; page < pages; page++)
        for (unsigned word = 0; word < WORDS; word += 61)
            if (memory[page * WORDS + word] != sign(worker, page, word)) {
                print("worker ", worker, ": page ", page, " is another");
                _exit(1);
            }
}

static void run_command()
{
    const pid_t pid = started(fork());
    if (pid == 0) {
        char name[] = "command";
        char *const words[] = {name, nullptr};
        execve("/bin/overcommitted", words, words + 1);
        _exit(1);
    }
    expect_success(pid);
}

/* Do something again and again, and write down how long it took at most. */
template <class Deed>
static void measure(volatile int *longest, Deed deed)
{
    CHECK(mlockall(MCL_CURRENT) == 0); /* the disk may lose what is the workers' */
    while (failed_checks == 0) {
        const timespec moment = {0, 10'000'000};
        const long long start = milliseconds();
        deed();
        const int took = int(milliseconds() - start);
        if (took > *longest)
            *longest = took;
        nanosleep(&moment, nullptr);
    }
}

/* All of the disk but the label is swap. */
static void add_swap()
{
    disklabel label = {};
    mknod("/dev/rsd0c", S_IFCHR | 0600, 8 << 8 | 2);
    mknod("/dev/sd0b", S_IFBLK | 0600, 8 << 8 | 1);
    const int fd = open("/dev/rsd0c", O_RDWR);
    CHECK(ioctl(fd, DIO_GETLABEL, &label) == 0);
    label.d_partitions[1] = {
        .p_size = label.d_secperunit - 16, .p_offset = 16, .p_fstype = FS_SWAP};
    seal(&label);
    CHECK(ioctl(fd, DIO_SETLABEL, &label) == 0);
    CHECK(swapctl(SWAPCTL_ON, "/dev/sd0b", 0) == 0);
    close(fd);
}

int main(int argc, char **argv)
{
    if (argc == 1)
        return 0;
    unsigned pages = 0; /* that there are */
    for (const char *digit = argv[1]; *digit; digit++)
        pages = pages * 10 + unsigned(*digit - '0');
    /* Core files would be in memory, and so would all the room for stacks that are locked. */
    const rlimit nothing = {}, little = {4 * PAGE, 4 * PAGE};
    CHECK(setrlimit(RLIMIT_CORE, &nothing) == 0 && setrlimit(RLIMIT_STACK, &little) == 0);
    pid_t workers[WORKERS];
    int whole = 0;

    add_swap();
    auto *longest = static_cast<volatile delays *>(
        mmap(nullptr, PAGE, PROT_READ | PROT_WRITE, MAP_ANON | MAP_SHARED, -1, 0));
    CHECK(mlockall(MCL_CURRENT) == 0);
    const pid_t others[] = {in_child([=] {
                                measure(&longest->standstill, [] {
                                    const timespec moment = {0, 10'000'000};
                                    nanosleep(&moment, nullptr);
                                });
                            }),
                            in_child([=] { measure(&longest->command, run_command); })};
    for (int i = 0; i < WORKERS; i++)
        workers[i] = in_child([=] { work(i, pages); });
    for (const pid_t worker : workers) {
        int status = -1;
        CHECK(waitpid(worker, &status, 0) == worker);
        CHECK(WIFSIGNALED(status) || status == 0);
        whole += status == 0;
    }
    for (const pid_t other : others)
        end_child(other);
    print(whole, " programs have all they wrote; others stood still for ", longest->standstill,
          " ms, and a command took ", longest->command, " ms");
    CHECK(whole > 0);
    CHECK(longest->standstill < LONGEST_STANDSTILL);
    CHECK(longest->command < LONGEST_COMMAND);
    CHECK(swapctl(SWAPCTL_OFF, "/dev/sd0b", 0) == 0);
    return failed_checks != 0;
}
