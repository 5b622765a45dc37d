/* Runs a test on the volume of the first disk. */
#pragma once

#include "check.h"
#include <errno.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

inline int run_on_disk(int (*test)(), int flags = 0, const char *where = "/mnt")
{
    mkdir(where, 0755);
    CHECK(mknod("/dev/sd0a", S_IFBLK | 0600, 8 << 8) == 0 || errno == EEXIST);
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    if (mount("ffs", where, flags, &args, sizeof(args)) != 0) {
        print("no volume: ", errno);
        return 1;
    }
    CHECK(chdir(where) == 0);
    const int status = test();
    CHECK(chdir("/") == 0);
    CHECK(unmount(where, 0) == 0);
    return status || failed_checks;
}
