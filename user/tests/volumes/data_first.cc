/*
 * Files take the space of others that are gone, and are synced in each way; tests/data_first_test
 * looks at the order in which the disk gets that.
 */
#include "on_disk.h"
#include <fcntl.h>
#include <string.h>
#include <sys/mman.h>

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

/* The tail of a file moves, since it has a neighbour; then somebody else gets the old place. */
static int move_tail()
{
    static char data[1024];
    int files[3];
    const char *names[] = {"tail", "neighbour", "heir"};
    memset(data, 'x', sizeof(data));
    for (int i = 0; i < 3; i++) {
        files[i] = open(names[i], O_CREAT | O_RDWR, 0644);
        CHECK(i == 2 || write(files[i], data, sizeof(data)) == int(sizeof(data)));
        CHECK(fsync(files[i]) == 0);
    }
    CHECK(write(files[0], data, sizeof(data)) == int(sizeof(data)));
    memset(data, 'y', sizeof(data));
    CHECK(write(files[2], data, sizeof(data)) == int(sizeof(data)) && fsync(files[2]) == 0);
    for (int i = 0; i < 3; i++)
        CHECK(close(files[i]) == 0 && unlink(names[i]) == 0);
    return 0;
}

/*
 * Stores get a hole its storage, or a write that is synced at once. An indirect block of the file
 * leads there.
 */
static int fill_holes()
{
    static constexpr int size = 8192, at = 14 * size;
    static char data[size];
    const int fd = open("holes", O_CREAT | O_RDWR, 0644);
    CHECK(ftruncate(fd, at + 6 * size) == 0 && fsync(fd) == 0);
    void *page = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, at);
    memset(page, 'x', size);
    CHECK(fsync(fd) == 0 && munmap(page, size) == 0);
    const int synced = open("holes", O_RDWR | O_SYNC);
    memset(data, 'y', size);
    /* Nobody waits for the first one, but the same record names both. */
    CHECK(pwrite(fd, data, size, at + 4 * size) == size && close(fd) == 0);
    CHECK(pwrite(synced, data, size, at + size) == size);
    CHECK(close(synced) == 0 && unlink("holes") == 0);
    return 0;
}

int main()
{
    return run_on_disk([] { return replace_files() + move_tail() + fill_holes(); }, 0, "/mnt",
                       false);
}
