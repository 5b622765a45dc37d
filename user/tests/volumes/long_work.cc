/*
 * What one call of a user can do for long. Others use the volume meanwhile, and hang up terminals,
 * for which it is suspended: nobody waits for long, as the test image itself finds out.
 */
#include "children.h"
#include "measure.h"
#include "on_disk.h"
#include "settings.h"
#include "threads.h"
#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <stdlib.h>
#include <sys/mman.h>
#include <sys/socket.h>

static char *map(unsigned size)
{
    return static_cast<char *>(
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0));
}

static void read_a_long_hole()
{
    constexpr int pieces = 100, size = 2 << 20;
    static iovec into[pieces];
    char *buffer = map(size);
    for (iovec &piece : into)
        piece = {buffer, size};
    const int fd = open("hole", O_CREAT | O_RDWR, 0644);
    CHECK(ftruncate(fd, off_t(pieces) * size) == 0);
    CHECK(thread_call(SYS_readv, fd, into, pieces) == pieces * size);
    CHECK(close(fd) == 0 && unlink("hole") == 0);
}

static void write_much_at_once()
{
    constexpr int size = 20 << 20;
    char *data = map(size);
    const int fd = open("long", O_CREAT | O_RDWR, 0644);
    CHECK(write(fd, data, size) == size);
    CHECK(fsync(fd) == 0);
    CHECK(close(fd) == 0 && unlink("long") == 0);
}

/* Folders so deep that no path leads there, and the last of them. */
static constexpr int LEVELS = 520;
static int far_below;

static void dig()
{
    CHECK(mkdir("low", 0755) == 0 && mkdir("low/moved", 0755) == 0 && chdir("low") == 0);
    for (int i = 0; i < LEVELS; i++)
        CHECK(mkdir("a", 0755) == 0 && chdir("a") == 0);
    far_below = open(".", O_RDONLY);
    CHECK(far_below >= 0 && chdir("/mnt") == 0);
}

static void rename_far_below()
{
    CHECK(fchdir(far_below) == 0);
    CHECK(mkdir("b", 0755) == 0 && rename("b", "c") == 0);
    for (int i = 0; i < 10; i++)
        CHECK(rename("/mnt/low/moved", "d") == 0 && rename("d", "/mnt/low/moved") == 0);
    CHECK(rename("c", "/mnt/low/c") == 0 && rmdir("/mnt/low/c") == 0);
}

static void fill_up()
{
    CHECK(fchdir(far_below) == 0 && close(far_below) == 0);
    for (int i = 0; i < LEVELS; i++)
        CHECK(chdir("..") == 0 && rmdir("a") == 0);
    CHECK(chdir("/mnt") == 0 && rmdir("low/moved") == 0 && rmdir("low") == 0);
}

/* It has so many blocks that freeing them takes long. The volume has it from the beginning. */
static void cut_huge_file()
{
    struct stat before, after;
    CHECK(stat("huge", &before) == 0 && truncate("huge", before.st_size / 2) == 0);
    CHECK(stat("huge", &after) == 0 && after.st_size == before.st_size / 2);
    CHECK(after.st_blocks < before.st_blocks * 5 / 9);
}

/* Somebody comes between the steps in which the file is cut. */
static void cut_huge_file_until(int refusal, void (*come_between)())
{
    const pid_t cutter = in_child([=] { CHECK(truncate("huge", 0) == -1 && errno == refusal); });
    sleep_a_moment(10);
    come_between();
    expect_success(cutter);
}

static void revoke_huge_file()
{
    CHECK(revoke("huge") == 0);
}

static int remount(int flags)
{
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    return mount("ffs", "/mnt", MNT_UPDATE | flags, &args, sizeof(args));
}

static void forbid_changes()
{
    struct stat before, after;
    CHECK(remount(MNT_RDONLY) == 0 && stat("huge", &before) == 0);
    sleep_a_moment(100);
    CHECK(stat("huge", &after) == 0 && after.st_size == before.st_size);
}

static void remove_huge_file()
{
    CHECK(unlink("huge") == 0);
}

static void use_volume()
{
    static char data[4000];
    /* Beside it, a kernel thread may free a memory full of pages: slow work in this image. */
    const int most = longest_wait() + 150;
    for (int i = 0;; i++) {
        const int start = milliseconds();
        const int fd = open("new", O_CREAT | O_RDWR, 0644);
        CHECK(write(fd, data, sizeof(data)) == sizeof(data) && close(fd) == 0);
        CHECK(rename("new", "old") == 0 && unlink("old") == 0);
        const int took = milliseconds() - start;
        if (took > most)
            print("somebody has waited for ", took, " ms");
        CHECK(took <= most);
        sleep_a_moment(10);
    }
}

/* For which the volume is suspended. */
static void revoke_file()
{
    for (;;) {
        const int fd = open("revoked", O_CREAT | O_RDWR, 0644);
        CHECK(revoke("revoked") == 0);
        CHECK(close(fd) == 0);
        sleep_a_moment(10);
    }
}

/* One after the other, while others use the volume. */
static void work_beside_others(std::initializer_list<void (*)()> deeds)
{
    const pid_t others[] = {in_child(use_volume), in_child(revoke_file)};
    for (auto deed : deeds)
        expect_success(in_child(deed));
    for (const pid_t other : others)
        end_child(other);
}

static int move_data()
{
    cut_huge_file_until(EROFS, forbid_changes);
    CHECK(remount(MNT_LOG) == 0);
    cut_huge_file_until(ENOENT, revoke_huge_file);
    work_beside_others({write_much_at_once, read_a_long_hole, cut_huge_file});
    return 0;
}

static int rename_folders()
{
    dig();
    work_beside_others({rename_far_below, remove_huge_file});
    fill_up();
    return 0;
}

int main()
{
    set_longest_wait(longest_wait());
    const int status = run_on_disk(move_data, MNT_LOG);
    return status | run_on_disk(rename_folders, 0, "/mnt", false);
}
