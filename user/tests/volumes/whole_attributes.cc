/*
 * Two attributes get one value after the other, with the letters of the alphabet. Whenever the
 * system stops, the next one finds both whole, and none older than it can be.
 */
#include "on_disk.h"
#include <fcntl.h>
#include <initializer_list>
#include <string.h>
#include <sys/xattr.h>

#ifndef MOUNT_FLAGS
#define MOUNT_FLAGS 0
#endif

static char value[8000];

static int size_of(char letter)
{
    return 1 + (letter - 'a') * 4999 % int(sizeof(value));
}

static char letter_of(const char *name)
{
    const int size = getxattr("file", name, value, sizeof(value));
    if (size < 0) {
        CHECK(errno == ENOATTR || errno == ENOENT);
        return 'a' - 1;
    }
    CHECK(size == size_of(value[0]));
    for (int i = 0; i < size; i++)
        if (value[i] != value[0]) {
            print(name, " is wrong at ", i);
            failed_checks++;
            break;
        }
    return value[0];
}

static int verify()
{
    const char first = letter_of("first"), second = letter_of("second");
    CHECK(second == first || second == first - 1);
    print("found ", first - 'a' + 1, " values, ", failed_checks, " failures");
    return 0;
}

static int change()
{
    const int fd = open("file", O_RDWR | O_CREAT, 0644);
    for (char letter = 'a'; letter <= 'z'; letter++) {
        /* A journal would keep all of them back. */
        CHECK(!(MOUNT_FLAGS & MNT_LOG) || fsync(fd) == 0);
        for (const char *name : {"first", "second"}) {
            memset(value, letter, sizeof(value));
            CHECK(setxattr("file", name, value, std::size_t(size_of(letter)), 0) == 0);
        }
    }
    return close(fd);
}

int main()
{
    return run_on_disk(verify, MNT_RDONLY) || run_on_disk(change, MOUNT_FLAGS, "/mnt", false);
}
