/*
 * What is in files: random writes, cuts and reads of some files of up to a few megabytes, with
 * holes. The files stay, so that they can also be compared where they are.
 */
#include "check.h"
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

static unsigned random_state = 7;

static unsigned random_number(unsigned below)
{
    random_state = random_state * 1103515245 + 12345;
    return (random_state >> 8) % below;
}

static unsigned sum;

static void note(unsigned value)
{
    sum = (sum ^ value) * 16777619;
}

/* Mostly near the start, where blocks are found in the inode, but also far behind it. */
static unsigned random_offset()
{
    return random_number(1u << (10 + random_number(13)));
}

static char buffer[40000];

static void write_at_random(int fd)
{
    const unsigned length = random_number(random_number(4) == 0 ? sizeof(buffer) : 3000);
    const unsigned first = random_number(256);
    for (unsigned i = 0; i < length; i++)
        buffer[i] = static_cast<char>(first + i * 7);
    CHECK(lseek(fd, random_offset(), SEEK_SET) >= 0);
    note(write(fd, buffer, length));
}

static void read_at_random(int fd)
{
    const unsigned length = random_number(sizeof(buffer));
    CHECK(lseek(fd, random_offset(), SEEK_SET) >= 0);
    const ssize_t count = read(fd, buffer, length);
    note(count);
    for (ssize_t i = 0; i < count; i++)
        note(static_cast<unsigned char>(buffer[i]));
}

int main()
{
    static char name[] = "data0";
    for (name[4] = '0'; name[4] < '5'; name[4]++)
        unlink(name);
    for (int step = 1; step <= 1500; step++) {
        name[4] = '0' + random_number(5);
        const int fd = open(name, O_RDWR | O_CREAT | (step % 16 == 0 ? O_SYNC : 0), 0644);
        CHECK(fd >= 0);
        switch (random_number(8)) {
        case 0:
            CHECK(ftruncate(fd, random_offset()) == 0);
            break;
        case 1:
            note(lseek(fd, 0, SEEK_END));
            note(write(fd, name, 5));
            break;
        case 2:
            CHECK(fsync(fd) == 0);
            break;
        case 3:
        case 4:
            read_at_random(fd);
            break;
        default:
            write_at_random(fd);
        }
        CHECK(close(fd) == 0);
        if (step % 250 == 0)
            print("after ", step, " steps: ", sum);
    }
    return failed_checks != 0;
}
