/* For programs that tests/second_disk_test starts, with a volume beside the one that they come
 * from. */
#pragma once

#include "check.h"
#include <errno.h>
#include <string.h>
#include <sys/mount.h>
#include <unistd.h>

inline int mount_second_disk(int flags)
{
    ufs_mount_args args = {as_user_ptr("/dev/sd1a")};
    return mount("ffs", "/mnt", flags, &args, sizeof(args));
}

/* With a "journal" or with "none". Its folder becomes the current one. The flags. */
inline int enter_second_disk(const char *journal)
{
    const int flags = strcmp(journal, "journal") == 0 ? int{MNT_LOG} : 0;
    CHECK(mount_second_disk(flags) == 0 && chdir("/mnt") == 0);
    return flags;
}

/* The program's exit status. */
inline int leave_second_disk(const char *program, int faults)
{
    CHECK(chdir("/") == 0 && unmount("/mnt", 0) == 0);
    print(program, ": ", faults + failed_checks, " faults");
    return faults + failed_checks != 0;
}
