/* All of `files` once more, on a disk's volume. */
#define main files
#include "files.cc"
#undef main

#include <sys/mount.h>

int main()
{
    /* Left over from the first round. */
    if (mkdir("/mnt", 0755) == 0)
        CHECK(mknod("/dev/sd0a", S_IFBLK | 0600, 8 << 8) == 0);
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    if (mount("ffs", "/mnt", 0, &args, sizeof(args)) != 0) {
        print("no volume: ", errno);
        return 1;
    }
    CHECK(chdir("/mnt") == 0);
    const int status = files();
    CHECK(chdir("/") == 0);
    CHECK(unmount("/mnt", 0) == 0);
    return status || failed_checks;
}
