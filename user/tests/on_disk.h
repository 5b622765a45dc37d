/* Runs a test on the volume of the first disk. */
#pragma once

#include "check.h"
#include "settings.h"
#include <errno.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/sysctl.h>
#include <unistd.h>

/* How long somebody may wait for others, in ms. An RB433UAH's disk moves a megabyte in a second. */
inline int longest_wait(int with_fast_disk = 300)
{
    std::size_t size = 0;
    auto *model = static_cast<char *>(read_setting("hw.model", &size));
    const bool has_slow_disk = model && strcmp(model, "Atheros AR7161") == 0;
    free(model);
    return has_slow_disk ? 3000 : with_fast_disk;
}

/* Every test runs twice: the second time with a journal, unless it says otherwise. */
inline int run_on_disk(int (*test)(), int flags = 0, const char *where = "/mnt",
                       bool may_have_journal = true)
{
    mkdir(where, 0755);
    const bool first = mknod("/dev/sd0a", S_IFBLK | 0600, 8 << 8) == 0;
    CHECK(first || errno == EEXIST);
    if (!first && may_have_journal && !(flags & MNT_RDONLY))
        flags |= MNT_LOG;
    if (!(flags & MNT_LOG))
        set_longest_wait(5000); /* names wait for the disk, and who is last, for several of them */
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
