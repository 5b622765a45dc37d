/*
 * What `exec` does with files of its own, on a disk's volume; and volumes whose programs count
 * less.
 */
#define main exec
#include "exec.cc"
#undef main

#include "on_disk.h"

static int distrust_programs()
{
    ufs_mount_args same = {};
    copy_self("/tmp/privileged", 04755);
    CHECK(run_as_somebody("/tmp/privileged", "rights") == 0);
    CHECK(mount("ffs", "/tmp", MNT_UPDATE | MNT_NOSUID, &same, sizeof(same)) == 0);
    CHECK(run_as_somebody("/tmp/privileged", "rights") == 3);
    CHECK(mount("ffs", "/tmp", MNT_UPDATE | MNT_NOEXEC, &same, sizeof(same)) == 0);
    CHECK(run("/tmp/privileged", "nothing") == -EACCES);
    write_file("/tmp/script", "#!/tmp/privileged\n", 18);
    CHECK(run("/tmp/script", "nothing") == -EACCES);
    return 0;
}

int main()
{
    const int status = run_on_disk(try_everything, 0, "/tmp");
    return status || run_on_disk(distrust_programs, 0, "/tmp");
}
