/* What reading and writing files costs on a volume, with everything in memory; in instructions. */
#include "measure.h"
#include "on_disk.h"
#include <fcntl.h>

// Aligned, with one more byte so that 64 KiB also fit behind the odd address buffer + 1.
alignas(8192) static char buffer[65536 + 1];
static constexpr int LONG = 65536;

static int measure_files()
{
    const int fd = open("file", O_CREAT | O_RDWR, 0644);
    // Makes the file 256 KiB long. The reads below go back to the start in time, as at its end
    // they would return 0 and cost less.
    for (int i = 0; i < 4; i++)
        CHECK(write(fd, buffer, LONG) == LONG);
    auto at_start = [fd] { lseek(fd, 0, SEEK_SET); };
    measure("lseek", 500, [&](int) { at_start(); });
    measure("read a byte", 1000, [&](int) { read(fd, buffer, 1); });
    at_start();
    measure("write a byte", 1000, [&](int) { write(fd, buffer, 1); });
    at_start();
    // 100 rounds move on by about 50 KiB, well within the file, so no seek has to be measured with
    // them.
    measure("read 512 bytes", 100, [&](int) { read(fd, buffer, 512); });
    at_start();
    measure("write 512 bytes", 100, [&](int) { write(fd, buffer, 512); });
    measure("read 4 KiB", 500, [&](int i) {
        // Sixteen times 4 KiB are 64 KiB, so the same first quarter of the file is used again and
        // again, with a seek in one round of sixteen.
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
        read(fd, buffer, LONG);
    });
    measure("read 64 KiB", 100, [&](int i) {
        // Four reads of 64 KiB are the whole file; a fifth would find its end.
        if (i % 4 == 0)
            at_start();
        read(fd, buffer, LONG);
    });
    measure("lseek and read 64 KiB, to an odd address", 100, [&](int) {
        at_start();
        read(fd, buffer + 1, LONG);
    });
    measure("lseek, read 64 KiB and write to each page", 100, [&](int) {
        at_start();
        read(fd, buffer, LONG);
        // 65536 / 8192 makes eight writes, one for each page of the buffer.
        for (int at = 0; at < LONG; at += 8192)
            buffer[at]++;
    });
    measure("lseek and write 64 KiB", 100, [&](int) {
        at_start();
        write(fd, buffer, LONG);
    });
    measure("lseek, read and write 64 KiB", 100, [&](int) {
        at_start();
        read(fd, buffer, LONG);
        at_start();
        write(fd, buffer, LONG);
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
