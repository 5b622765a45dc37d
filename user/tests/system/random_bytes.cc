/* Writes a megabyte of random bytes to the first disk, for others to look at. */
#include "check.h"
#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

static char bytes[64 * 1024];

int main()
{
    CHECK(mknod("/dev/urandom", S_IFCHR | 0600, 39 << 8 | 1) == 0 || errno == EEXIST);
    CHECK(mknod("/dev/sd0c", S_IFBLK | 0600, 8 << 8 | 2) == 0 || errno == EEXIST);
    const int random = open("/dev/urandom", O_RDONLY), disk = open("/dev/sd0c", O_WRONLY);
    for (int i = 0; i < 16; i++) {
        CHECK(read(random, bytes, sizeof(bytes)) == sizeof(bytes));
        CHECK(write(disk, bytes, sizeof(bytes)) == sizeof(bytes));
    }
    close(random);
    CHECK(close(disk) == 0);
    return failed_checks != 0;
}
