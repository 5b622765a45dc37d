/*
 * What a disk refuses is told to all who wrote it; see files/losses.h. The volume has a file for
 * that, and `tests/losses_test` says what fails.
 */
#include "files/losses.h"
#include "on_disk.h"
#include <sys/random.h>

static int mount_disk(int flags)
{
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    return mount("ffs", "/mnt", flags, &args, sizeof(args));
}

int main()
{
    unsigned seed = 0;
    CHECK(getrandom(&seed, sizeof(seed), 0) == sizeof(seed));
    seed %= 100000;
    set_longest_wait(0); /* the disk is busy with megabytes for each of the writers */
    mkdir("/mnt", 0755);
    CHECK(mknod("/dev/sd0a", S_IFBLK | 0600, 8 << 8) == 0);
    begin_losses();
    print("seed ", seed, seed % 2 ? ", with a journal" : "");
    CHECK(mount_disk(seed % 2 ? int{MNT_LOG} : 0) == 0);
    write_with_losses("/mnt/file", seed, 30);
    while (unmount("/mnt", 0) != 0)
        CHECK(errno == EIO);

    CHECK(mount_disk(MNT_RDONLY) == 0);
    const int fd = open("/mnt/file", O_RDONLY);
    compare_with_losses([fd](unsigned char *to, unsigned at, unsigned count) {
        CHECK(pread(fd, to, count, at) == int(count));
    });
    CHECK(close(fd) == 0 && unmount("/mnt", 0) == 0);
    return failed_checks != 0;
}
