/*
 * Several processes change the same files and wait until they are on the disk. Meanwhile the volume
 * goes by force, or can only be read for a moment, and comes back. Calls may fail, but they end.
 */
#include "children.h"
#include "on_disk.h"
#include "random.h"
#include <fcntl.h>
#include <stdio.h>
#include <sys/mman.h>

static constexpr int PROCESSES = 8, ROUNDS = 150;
static char data[40000];

/* So much that others get their turn in between. The system copies: no signal says what is gone. */
static void change_by_way_of_memory(int fd)
{
    constexpr int size = 300000;
    const int zeros = open("/dev/zero", O_RDONLY);
    ftruncate(fd, size);
    void *memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    if (memory != MAP_FAILED) {
        read(zeros, memory, size);
        msync(memory, size, MS_SYNC);
        munmap(memory, size);
    }
    close(zeros);
}

static void change_file()
{
    static constexpr const char *names[] = {"/mnt/a", "/mnt/b", "/mnt/c", "/mnt/d"};
    static constexpr int flags[] = {0, O_SYNC, O_DSYNC, O_SYNC | O_APPEND};
    const char *name = names[random_below(4)];
    const unsigned what = random_below(16);
    if (what == 0)
        rename(name, names[random_below(4)]);
    else if (what == 1)
        unlink(name);
    else if (what == 2)
        truncate(name, random_below(30000));
    if (what < 3)
        return;
    const int fd = open(name, O_RDWR | O_CREAT | flags[random_below(4)], 0644);
    if (what < 6)
        change_by_way_of_memory(fd);
    for (int i = 0; i < 3; i++) {
        const unsigned most = random_below(4) ? 3000 : sizeof(data);
        pwrite(fd, data, 1 + random_below(most), random_below(50000));
        if (random_below(3) == 0)
            random_below(2) ? fsync(fd) : fdatasync(fd);
    }
    close(fd);
}

static int mount_disk(int flags)
{
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    return mount("ffs", "/mnt", flags, &args, sizeof(args));
}

int main()
{
    mkdir("/mnt", 0755);
    mknod("/dev/sd0a", S_IFBLK | 0600, 8 << 8);
    mknod("/dev/zero", S_IFCHR | 0666, 2 << 8 | 12);
    CHECK(mount_disk(MNT_LOG) == 0);
    pid_t processes[PROCESSES];
    for (pid_t &process : processes) {
        random_state = random_state * 2654435761u | 1;
        process = in_child([] {
            for (;;)
                change_file();
        });
    }
    for (int round = 0; round < ROUNDS; round++) {
        sleep_a_moment(int(random_below(200)));
        const int flags = random_below(3) ? int{MNT_LOG} : 0;
        if (random_below(4) == 0) {
            CHECK(mount_disk(MNT_UPDATE | MNT_RDONLY | MNT_FORCE) == 0);
            CHECK(mount_disk(MNT_UPDATE | flags) == 0);
        } else {
            CHECK(unmount("/mnt", MNT_FORCE) == 0);
            CHECK(mount_disk(flags) == 0);
        }
    }
    for (const pid_t process : processes)
        end_child(process);
    CHECK(unmount("/mnt", 0) == 0);
    return failed_checks;
}
