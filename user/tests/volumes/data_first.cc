/*
 * Files take the space of others that are gone, and are synced in each way; tests/data_first_test
 * looks at the order in which the disk gets that.
 */
#include "on_disk.h"
#include <fcntl.h>
#include <string.h>

static int replace_files()
{
    static constexpr auto nothing = [](int) { return 0; };
    static constexpr struct {
        int (*sync)(int);
        int flags;
        bool closes_before;
    } ways[] = {
        {fsync, 0, false},        {fdatasync, 0, false},     {fsync, 0, true},
        {nothing, O_SYNC, false}, {nothing, O_DSYNC, false},
    };
    static char data[6000];

    memset(data, 'x', sizeof(data));
    for (const auto &way : ways) {
        int fd = open("file", O_CREAT | O_EXCL | O_RDWR | way.flags, 0644);
        CHECK(fsync(fd) == 0);
        CHECK(write(fd, data, sizeof(data)) == int(sizeof(data)));
        if (way.closes_before) { /* from now on the record waits to be written */
            close(fd);
            fd = open("file", O_RDWR);
        }
        CHECK(way.sync(fd) == 0);
        close(fd);
        CHECK(unlink("file") == 0);
    }
    return 0;
}

int main()
{
    return run_on_disk(replace_files, 0, "/mnt", false);
}
