/* Programs add a disk's files to swap, are told of them, and take them away again. */
#include "abi/disk.h"
#include "abi/old_records.h"
#include "on_disk.h"
#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/swap.h>
#include <sys/wait.h>
#include <unistd.h>

// Swap is added, listed, given other priorities and removed, first in the directory that
// run_on_disk() provides, then on a volume that the tests mount themselves, last on a wedge. Each
// test that adds swap has to take it away again, because the next ones count what is in use and
// expect to start with none. The file "lost" connects three of them: lose_volume() writes it and
// leaves it on the disk, have_volume_back() adds it by that name, and use_swap() removes it at the
// start.
constexpr int SIZE = 1 << 20;

static swapent entries[3];

static void make_file(const char *path)
{
    static const char data[SIZE] = {};
    const int fd = open(path, O_RDWR | O_CREAT, 0600);

    // This gives the file a length only, so the next call has to fail. The offset is still 0, and
    // write() then provides blocks for all of it. A file that already had blocks would spoil the
    // first check.
    CHECK(ftruncate(fd, SIZE) == 0);
    CHECK(swapctl(SWAPCTL_ON, path, 0) == -1 && errno == EINVAL); /* it has no blocks */
    CHECK(write(fd, data, SIZE) == SIZE && close(fd) == 0);
}

static void add_and_remove()
{
    const char *const paths[] = {"/mnt/second", "/mnt/first"};
    swapent50 old[2] = {};

    for (const char *path : paths)
        make_file(path);
    CHECK(swapctl(SWAPCTL_ON, paths[0], 5) == 0);
    CHECK(swapctl(SWAPCTL_ON, paths[1], 2) == 0);
    CHECK(swapctl(SWAPCTL_ON, paths[1], 2) == -1 && errno == EBUSY);
    CHECK(swapctl(SWAPCTL_NSWAP, nullptr, 0) == 2);
    // There is room for three entries but only two are filled in. The lower priority comes first,
    // so "/mnt/first" with 2 is ahead of "/mnt/second" with 5, although it was added later.
    CHECK(swapctl(SWAPCTL_STATS, entries, 3) == 2);
    CHECK(swapctl(SWAPCTL_STATS, nullptr, 3) == -1 && errno == EFAULT);
    CHECK(strcmp(entries[0].se_path, paths[1]) == 0 && entries[0].se_priority == 2);
    CHECK(strcmp(entries[1].se_path, paths[0]) == 0 && entries[1].se_nblks == SIZE / 512);
    CHECK(entries[0].se_flags == (SWD_INUSE | SWD_ENABLED));
    CHECK(open(paths[0], O_WRONLY | O_TRUNC) == -1 && errno == ETXTBSY);
    CHECK(truncate(paths[0], 0) == -1 && errno == ETXTBSY);

    // From 2 to 9 puts this file behind the one with 5, and a list of one entry now holds only
    // "/mnt/second".
    CHECK(swapctl(SWAPCTL_CTL, paths[1], 9) == 0);
    CHECK(swapctl(SWAPCTL_STATS, entries, 1) == 1);
    CHECK(strcmp(entries[0].se_path, paths[0]) == 0);
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")}; /* pages are still written there */
    CHECK(mount("ffs", "/mnt", MNT_UPDATE | MNT_RDONLY, &args, sizeof(args)) == -1 &&
          errno == EBUSY);
    // The older form of the list must keep to the count as well: the second record stays as empty
    // as it was set up.
    CHECK(swapctl(SWAPCTL_STATS50, old, 1) == 1 && old[1].se_path[0] == '\0');
    CHECK(strcmp(old[0].se_path, paths[0]) == 0 && old[0].se_numbers[3] == 5);
    CHECK(old[0].se_numbers[1] == SIZE / 512);
    // Out of swap, the file can be cut, which was refused above.
    CHECK(swapctl(SWAPCTL_OFF, paths[0], 0) == 0 && truncate(paths[0], 0) == 0);
    /* This one has no name any more, or somebody else has it. */
    CHECK(rename(paths[0], paths[1]) == 0 && swapctl(SWAPCTL_OFF, paths[1], 0) == 0);
    make_file(paths[0]);
    CHECK(swapctl(SWAPCTL_ON, paths[0], 0) == 0);
    CHECK(unlink(paths[0]) == 0 && unlink(paths[1]) == 0);
    CHECK(swapctl(SWAPCTL_OFF, paths[0], 0) == 0);
    CHECK(swapctl(SWAPCTL_OFF, paths[0], 0) == -1 && errno == ENOENT);
    CHECK(swapctl(SWAPCTL_NSWAP, nullptr, 0) == 0);
}

/* A name means the file that it leads to from here, and else the one that the list has by it. */
static void call_from_elsewhere()
{
    make_file("name");
    CHECK(swapctl(SWAPCTL_ON, "name", 0) == 0);
    CHECK(chdir("/tmp") == 0 && close(open("name", O_RDWR | O_CREAT, 0600)) == 0);
    // "name" leads to the new file in /tmp, so the swap file is not touched. Once that file is
    // unlinked, the same call finds the swap file in the list.
    CHECK(swapctl(SWAPCTL_OFF, "name", 0) == -1 && errno == ENXIO);
    CHECK(swapctl(SWAPCTL_NSWAP, nullptr, 0) == 1);
    CHECK(unlink("name") == 0 && swapctl(SWAPCTL_OFF, "name", 0) == 0);
    CHECK(chdir("/mnt") == 0 && unlink("name") == 0);
}

static void refuse()
{
    const struct {
        int command;
        const char *path;
        int error;
    } cases[] = {
        {SWAPCTL_ON, "/tmp/nothing", ENOENT}, {SWAPCTL_ON, "/tmp", ENXIO},
        {SWAPCTL_OFF, "/tmp", ENXIO},         {SWAPCTL_CTL, "/tmp", ENOENT},
        {SWAPCTL_DUMPDEV, "/tmp", ENOTBLK},   {77, "/tmp", EINVAL},
        {SWAPCTL_ON, "/tmp/symbols", ENXIO},
    };
    // The highest descriptor in use. It has to be the same after all the refusals, or one of them
    // has left a file open.
    const int open_before = fcntl(0, F_MAXFD);
    CHECK(mknod("/tmp/symbols", S_IFCHR | 0600, 76 << 8) == 0); /* each open is another file */
    for (const auto &each : cases) {
        errno = 0;
        CHECK(swapctl(each.command, each.path, 0) == -1 && errno == each.error);
    }
    CHECK(fcntl(0, F_MAXFD) == open_before && unlink("/tmp/symbols") == 0);
    CHECK(swapctl(SWAPCTL_STATS, entries, -1) == -1 && errno == EINVAL);
    // A child gives up its rights, since the parent could not get them back. If setuid() failed,
    // "/tmp" would be refused with ENXIO as in the table, and the exit status would show it.
    if (started(fork()) == 0) {
        setuid(1000);
        _exit(swapctl(SWAPCTL_ON, "/tmp", 0) == -1 && errno == EPERM);
    }
    int status;
    wait(&status);
    CHECK(WIFEXITED(status) && WEXITSTATUS(status) == 1);
}

/* Its path leads nowhere then. */
static void lose_volume()
{
    static constexpr char path[] = "/mnt/lost";
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};

    CHECK(mount("ffs", "/mnt", 0, &args, sizeof(args)) == 0);
    make_file(path);
    CHECK(swapctl(SWAPCTL_ON, path, 0) == 0);
    CHECK(unmount("/mnt", 0) == -1 && errno == EBUSY);
    // Swap in use stops a plain unmount but not a forced one. The entry outlives the volume and
    // can still be removed by the path it was added with.
    CHECK(unmount("/mnt", MNT_FORCE) == 0);
    CHECK(swapctl(SWAPCTL_OFF, "/mnt/other", 0) == -1 && errno == ENOENT);
    CHECK(swapctl(SWAPCTL_OFF, path, 0) == 0);
    CHECK(swapctl(SWAPCTL_NSWAP, nullptr, 0) == 0);
}

/* The name leads to a file again, which goes out of use before the one that is lost. */
static void have_volume_back()
{
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};

    // The first pass adds the file and forces the volume away; the second mounts it again, adds
    // the same file and stays there. That makes two entries called "lost", of which only one can
    // be reached through the name.
    for (const int lost : {1, 0}) {
        CHECK(mount("ffs", "/mnt", 0, &args, sizeof(args)) == 0 && chdir("/mnt") == 0);
        CHECK(swapctl(SWAPCTL_ON, "lost", 0) == 0);
        CHECK(!lost || (chdir("/") == 0 && unmount("/mnt", MNT_FORCE) == 0));
    }
    CHECK(swapctl(SWAPCTL_OFF, "lost", 0) == 0);
    // The reachable file is out of swap now. SWAPCTL_CTL does not turn to the lost entry of that
    // name, but SWAPCTL_OFF does in the next line.
    CHECK(swapctl(SWAPCTL_CTL, "lost", 0) == -1 && errno == ENOENT);
    CHECK(swapctl(SWAPCTL_OFF, "lost", 0) == 0 && swapctl(SWAPCTL_NSWAP, nullptr, 0) == 0);
    CHECK(chdir("/") == 0 && unmount("/mnt", 0) == 0);
}

/* A terabyte, as a disk's wedge may say: more than memory could keep books about. */
static void use_huge_device()
{
    // 1u << 31 blocks of 512 bytes are 2 to the 40th bytes.
    dkwedge_info wedge = {"", "huge", "sd0", 0, 1u << 31, "swap"};

    CHECK(mknod("/tmp/disk", S_IFCHR | 0600, 8 << 8 | 2) == 0);
    CHECK(mknod("/tmp/wedge", S_IFBLK | 0600, 168 << 8) == 0);
    const int disk = open("/tmp/disk", O_RDWR);
    CHECK(ioctl(disk, DIO_ADDWEDGE, &wedge) == 0);
    CHECK(swapctl(SWAPCTL_ON, "/tmp/wedge", 0) == 0);
    // Not all of it has to be used, but more than 1 << 24 blocks, which are 8 GB.
    CHECK(swapctl(SWAPCTL_STATS, entries, 1) == 1 && entries[0].se_nblks > 1 << 24);
    CHECK(swapctl(SWAPCTL_OFF, "/tmp/wedge", 0) == 0);
    CHECK(ioctl(disk, DIO_DELWEDGE, &wedge) == 0 && close(disk) == 0);
    CHECK(unlink("/tmp/disk") == 0 && unlink("/tmp/wedge") == 0);
}

static int use_swap()
{
    return run_on_disk([] {
        // An earlier run may have left this file with its blocks, and make_file() needs one
        // without any. If there is none, the failure does not matter.
        unlink("lost");
        add_and_remove();
        call_from_elsewhere();
        refuse();
        return 0;
    });
}

int main()
{
    // Has to be over before the next two tests, which mount the same disk at /mnt themselves.
    const int status = use_swap();
    lose_volume();
    have_volume_back();
    use_huge_device();
    return status || failed_checks;
}
