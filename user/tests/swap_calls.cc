/* Programs add files to swap, are told of them, and take them away again. */
#include "abi/swap.h"
#include "check.h"
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

extern "C" int swapctl(int command, const void *argument, int misc);

constexpr int SIZE = 1 << 20;
constexpr int PAGE = 8192;

static swapent entries[3];

static void add_and_remove()
{
    const char *const paths[] = {"/tmp/second", "/tmp/first"};

    for (const char *path : paths) {
        const int fd = open(path, O_RDWR | O_CREAT, 0600);
        CHECK(fd >= 0 && ftruncate(fd, SIZE) == 0 && close(fd) == 0);
    }
    CHECK(swapctl(SWAPCTL_ON, paths[0], 5) == 0);
    CHECK(swapctl(SWAPCTL_ON, paths[1], 2) == 0);
    CHECK(swapctl(SWAPCTL_ON, paths[1], 2) == -1 && errno == EBUSY);
    CHECK(swapctl(SWAPCTL_NSWAP, nullptr, 0) == 2);
    CHECK(swapctl(SWAPCTL_STATS, entries, 3) == 2);
    CHECK(strcmp(entries[0].se_path, paths[1]) == 0 && entries[0].se_priority == 2);
    CHECK(strcmp(entries[1].se_path, paths[0]) == 0 && entries[1].se_nblks == SIZE / 512);
    CHECK(entries[0].se_flags == (SWD_INUSE | SWD_ENABLED));

    CHECK(swapctl(SWAPCTL_CTL, paths[1], 9) == 0);
    CHECK(swapctl(SWAPCTL_STATS, entries, 1) == 1);
    CHECK(strcmp(entries[0].se_path, paths[0]) == 0);
    for (const char *path : paths) {
        CHECK(swapctl(SWAPCTL_OFF, path, 0) == 0);
        CHECK(unlink(path) == 0);
    }
    CHECK(swapctl(SWAPCTL_NSWAP, nullptr, 0) == 0);
}

static void refuse()
{
    const struct {
        int command;
        const char *path;
        int error;
    } cases[] = {
        {SWAPCTL_ON, "/tmp/nothing", ENOENT}, {SWAPCTL_ON, "/tmp", ENXIO},
        {SWAPCTL_OFF, "/tmp", ENXIO},         {SWAPCTL_CTL, "/tmp", ENOENT},
        {SWAPCTL_DUMPDEV, "/tmp", ENOTBLK},   {77, "/tmp", EINVAL},
    };
    for (const auto &each : cases) {
        errno = 0;
        CHECK(swapctl(each.command, each.path, 0) == -1 && errno == each.error);
    }
    CHECK(swapctl(SWAPCTL_STATS, entries, -1) == -1 && errno == EINVAL);
    if (fork() == 0) {
        setuid(1000);
        _exit(swapctl(SWAPCTL_ON, "/tmp", 0) == -1 && errno == EPERM);
    }
    int status;
    wait(&status);
    CHECK(WIFEXITED(status) && WEXITSTATUS(status) == 1);
}

int main()
{
    add_and_remove();
    refuse();
    return failed_checks != 0;
}
