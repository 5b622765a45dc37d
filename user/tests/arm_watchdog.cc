/* Arms the watchdog. The kernel keeps it from biting, for as long as it goes on itself. */
#include "abi/wdog.h"
#include <err.h>
#include <fcntl.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

int main()
{
    static constexpr wdog_mode mode = {"wdog0", 1, 5};

    mknod("/dev/watchdog", S_IFCHR | 0600, 74 << 8 | 1);
    const int watchdogs = open("/dev/watchdog", O_RDWR);
    if (ioctl(watchdogs, WDOGIOC_SMODE, &mode) != 0)
        err(1, "wdog0");
    return 0;
}
