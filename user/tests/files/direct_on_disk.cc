/* Transfers that go straight between a program's memory and the disk, mixed with ordinary ones. */
#include "on_disk.h"
#include <fcntl.h>
#include <initializer_list>
#include <string.h>

static char written[100000], got[100000];

static int use_direct()
{
    const int direct = open("file", O_CREAT | O_RDWR | O_DIRECT, 0600);
    const int plain = open("file", O_RDWR);
    for (unsigned i = 0; i < sizeof(written); i++)
        written[i] = static_cast<char>(i * 7 + i / 251);
    CHECK(write(plain, written, sizeof(written)) == sizeof(written));
    /* As much as is whole sectors goes the short way, the rest the long one; both see the same. */
    for (int offset : {0, 512, 8192, 8200, 65536, 99000}) {
        const int left = static_cast<int>(sizeof(written)) - offset;
        memset(got, 0, sizeof(got));
        CHECK(lseek(direct, offset, SEEK_SET) == offset);
        CHECK(read(direct, got, sizeof(got)) == left && memcmp(got, written + offset, left) == 0);

        memset(written + offset, offset / 512 + 1, left / 2);
        CHECK(lseek(direct, offset, SEEK_SET) == offset);
        CHECK(write(direct, written + offset, left / 2) == left / 2);
        CHECK(lseek(plain, 0, SEEK_SET) == 0);
        CHECK(read(plain, got, sizeof(got)) == sizeof(got));
        CHECK(memcmp(got, written, sizeof(got)) == 0);
    }
    CHECK(close(direct) == 0 && close(plain) == 0 && unlink("file") == 0);
    return 0;
}

int main()
{
    return run_on_disk(use_direct);
}
