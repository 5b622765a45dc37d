/*
 * Disks as files: random ranges written to the raw and to the block device, against the bytes
 * that should be there. In the end it prints a checksum of each disk, for whoever has them, and how
 * many calls failed: a disk may fail, but what it is told to have and what it says it has is right.
 */
#include "abi/disk.h"
#include "check.h"
#include "random.h"
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

static constexpr unsigned LARGEST = 1200 * 1024;
static constexpr unsigned LONGEST = 200 * 1024;
static constexpr int SEEK_START = 0;

static unsigned char wanted[LARGEST], data[LONGEST + 64];
static int errors;

/* In as few calls as the kernel needs. What was moved, or -1. */
template <class Call, class Byte>
static int whole(Call call, int fd, unsigned at, Byte *bytes, unsigned length)
{
    CHECK(lseek(fd, at, SEEK_START) == at);
    unsigned done = 0;
    while (done < length) {
        const int n = call(fd, bytes + done, length - done);
        if (n < 0)
            return -1;
        if (n == 0)
            break;
        done += unsigned(n);
    }
    return int(done);
}

/* After a write that failed anything may be there. It can take some time to be read again. */
static void look_again(int fd, unsigned at, unsigned length)
{
    errors++;
    for (int tries = 0; whole(read, fd, at, wanted + at, length) != int(length); tries++) {
        if (tries == 5) {
            print("the disk is gone");
            _exit(3);
        }
    }
}

/* What the block device has taken may fail later. Then fsync() says so. */
static void change(int fd, unsigned size, unsigned unit, int rounds)
{
    const unsigned units = size / unit;
    int wrong = 0;
    for (int round = 0; round < rounds; round++) {
        const unsigned first = random_below(units);
        unsigned count = 1 + random_below(LONGEST / unit);
        if (count > units - first)
            count = units - first;
        const unsigned at = first * unit, length = count * unit;
        /* Any address will do, also for a device that works on the program's own memory. */
        unsigned char *bytes = data + random_below(64);
        if (random_below(2)) {
            for (unsigned i = 0; i < length; i += 1 + random_below(300))
                bytes[i] = random_below(256);
            if (whole(write, fd, at, bytes, length) == int(length))
                memcpy(wanted + at, bytes, length);
            else
                look_again(fd, at, length);
        } else if (whole(read, fd, at, bytes, length) == int(length)) {
            wrong += memcmp(bytes, wanted + at, length) != 0;
        } else {
            errors++;
        }
    }
    if (fsync(fd) != 0)
        look_again(fd, 0, size);
    else
        CHECK(wrong == 0);
}

static void try_disk(int unit)
{
    const char raw[] = {'r', char('0' + unit), '\0'}, cooked[] = {'b', char('0' + unit), '\0'};
    constexpr unsigned SD = 8, WHOLE_DISK = 2;
    const dev_t dev = SD << 8 | (unit * MAXPARTITIONS + WHOLE_DISK);
    CHECK(mknod(raw, S_IFCHR | 0600, dev) == 0);
    CHECK(mknod(cooked, S_IFBLK | 0600, dev) == 0);

    int fd = open(raw, O_RDWR);
    CHECK(fd >= 0);
    unsigned long long size = 0;
    unsigned sector = 0;
    CHECK(ioctl(fd, DIO_GETMEDIASIZE, &size) == 0);
    CHECK(ioctl(fd, DIO_GETSECTORSIZE, &sector) == 0);
    CHECK(size <= LARGEST && sector >= 512);
    if (whole(read, fd, 0, wanted, size) != int(size))
        look_again(fd, 0, size);
    change(fd, size, sector, 60);

    /* Beyond the end there is nothing, and parts of sectors cannot be had. */
    CHECK(whole(read, fd, size - sector, data, 4 * sector) == int(sector));
    CHECK(read(fd, data, sector) == 0);
    CHECK(write(fd, data, sector) == -1 && errno == ENOSPC);
    CHECK(whole(read, fd, sector, data, sector / 2) == -1 && errno == EINVAL);
    CHECK(close(fd) == 0);

    fd = open(cooked, O_RDWR);
    CHECK(fd >= 0);
    change(fd, size, 1, 60);
    CHECK(lseek(fd, size, SEEK_START) == off_t(size));
    CHECK(write(fd, data, 1) == -1 && errno == ENOSPC);
    CHECK(close(fd) == 0);

    /* What the device has taken stays, too, when it is taken from a program by another name. */
    CHECK(mknod("other", S_IFBLK | 0600, dev) == 0);
    fd = open(cooked, O_RDWR);
    CHECK(pwrite(fd, "revoked", 7, 1000) == 7);
    memcpy(wanted + 1000, "revoked", 7);
    CHECK(revoke("other") == 0 && unlink("other") == 0);
    CHECK(write(fd, data, 1) == -1);
    close(fd);

    fd = open(raw, O_RDONLY);
    CHECK(fcntl(fd, F_SETFL, O_NONBLOCK) == 0); /* as event loops do with all that they read */
    for (unsigned at = 0; at < size; at += LONGEST) {
        const unsigned length = size - at < LONGEST ? size - at : LONGEST;
        if (whole(read, fd, at, data, length) == int(length))
            CHECK(memcmp(data, wanted + at, length) == 0);
        else
            errors++;
    }
    CHECK(close(fd) == 0);

    unsigned sum = 0;
    for (unsigned i = 0; i < size; i++)
        sum = sum * 31 + wanted[i];
    print("disk ", unit, ": ", sum, ", errors: ", errors);
    CHECK(unlink(raw) == 0);
    CHECK(unlink(cooked) == 0);
}

int main()
{
    try_disk(0);
    try_disk(1);
    return failed_checks != 0;
}
