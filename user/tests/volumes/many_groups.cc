/*
 * None of the volume's groups has enough room for a journal. A mount doesn't read all of them to
 * find that out: a large disk has thousands, and would take minutes each time.
 */
#include "children.h"
#include "on_disk.h"

int main()
{
    mkdir("/mnt", 0755);
    CHECK(mknod("/dev/sd0a", S_IFBLK | 0600, 8 << 8) == 0);
    const pid_t child = in_child([] {
        ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
        CHECK(mount("ffs", "/mnt", MNT_LOG, &args, sizeof(args)) == -1 && errno == ENOSPC);
    });
    int status;
    rusage used;
    CHECK(wait4(child, &status, 0, &used) == child && status == 0);
    CHECK(used.ru_inblock < 200);
    return failed_checks;
}
