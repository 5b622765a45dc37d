/* What reading and writing files costs on a volume, with everything in memory; in instructions. */
#include "measure.h"
#include "on_disk.h"
#include <fcntl.h>

static char buffer[65536];

static int measure_files()
{
    const int fd = open("file", O_CREAT | O_RDWR, 0644);
    for (int i = 0; i < 4; i++)
        CHECK(write(fd, buffer, sizeof(buffer)) == sizeof(buffer));
    auto at_start = [fd] { lseek(fd, 0, SEEK_SET); };
    measure("lseek", 500, [&](int) { at_start(); });
    measure("read a byte", 1000, [&](int) { read(fd, buffer, 1); });
    at_start();
    measure("write a byte", 1000, [&](int) { write(fd, buffer, 1); });
    at_start();
    measure("read 512 bytes", 100, [&](int) { read(fd, buffer, 512); });
    at_start();
    measure("write 512 bytes", 100, [&](int) { write(fd, buffer, 512); });
    measure("read 4 KiB", 500, [&](int i) {
        if (i % 16 == 0)
            at_start();
        read(fd, buffer, 4096);
    });
    measure("write 4 KiB", 500, [&](int i) {
        if (i % 16 == 0)
            at_start();
        write(fd, buffer, 4096);
    });
    measure("lseek and read 64 KiB", 100, [&](int) {
        at_start();
        read(fd, buffer, sizeof(buffer));
    });
    measure("lseek and write 64 KiB", 100, [&](int) {
        at_start();
        write(fd, buffer, sizeof(buffer));
    });
    close(fd);
    measure("create, close and remove a file", 200, [](int) {
        close(open("new", O_CREAT | O_RDWR, 0644));
        unlink("new");
    });
    unlink("file");
    return 0;
}

int main()
{
    return run_on_disk(measure_files, MNT_ASYNC); /* without waiting for the disk */
}
