/*
 * Files take the space of others that are gone, and are synced in each way; tests/data_first_test
 * looks at the order in which the disk gets that.
 */
#include "on_disk.h"
#include <fcntl.h>
#include <string.h>

static int replace_files()
{
    static constexpr int (*syncs[])(int) = {fsync, fdatasync, fsync, [](int) { return 0; }};
    static constexpr int flags[] = {0, 0, 0, O_SYNC, O_DSYNC};
    static char data[6000];

    memset(data, 'x', sizeof(data));
    for (unsigned i = 0; i < 5; i++) {
        int fd = open("file", O_CREAT | O_EXCL | O_RDWR | flags[i], 0644);
        CHECK(fsync(fd) == 0);
        CHECK(write(fd, data, sizeof(data)) == int(sizeof(data)));
        if (i == 2) { /* from now on the record waits to be written */
            close(fd);
            fd = open("file", O_RDWR);
        }
        CHECK(syncs[i < 3 ? i : 3](fd) == 0);
        close(fd);
        CHECK(unlink("file") == 0);
    }
    return 0;
}

int main()
{
    return run_on_disk(replace_files, 0, "/mnt", false);
}
