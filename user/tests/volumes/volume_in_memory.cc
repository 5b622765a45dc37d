/*
 * The first disk's volume is copied to memory and mounted from there. Whatever happens to the
 * process that serves it, the volume stays sound; in the end it goes back to the disk, for a check.
 */
#include "abi/disk.h"
#include "children.h"
#include "settings.h"
#include "threads.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/stat.h>

static constexpr std::size_t SIZE = 4 << 20, PAGE = 8192;
static constexpr int FILE_SIZE = 300000;
static char *image;
static char data[FILE_SIZE], found[FILE_SIZE];

static mfs_mount_args arguments()
{
    return {as_user_ptr("memory"), {}, as_user_ptr(image), SIZE};
}

static int mount_image(int flags = 0)
{
    mfs_mount_args args = arguments();
    return mount("mfs", "/memory", flags, &args, sizeof(args)) == 0 ? 0 : errno;
}

static bool is_mounted()
{
    struct stat status;
    return stat("/memory", &status) == 0 && (status.st_dev >> 8 & 0xfff) == 255;
}

static pid_t start_server()
{
    const pid_t server = in_child([] { CHECK(mount_image(MNT_LOG) == 0); });
    CHECK(becomes_true(is_mounted));
    return server;
}

static void expect_end(pid_t server, int wanted)
{
    int status = -1;
    CHECK(waitpid(server, &status, 0) == server && status == wanted);
    CHECK(!is_mounted());
}

static void refuse_wrong_arguments()
{
    mfs_mount_args args = arguments();
    CHECK(mount("mfs", "/memory", 0, &args, sizeof(args) - 1) == -1 && errno == EINVAL);
    args.fspec = user_ptr<const char>(16);
    CHECK(mount("mfs", "/memory", 0, &args, sizeof(args)) == -1 && errno == EFAULT);
    args = arguments();
    args.size = SIZE / 2;
    CHECK(mount("mfs", "/memory", 0, &args, sizeof(args)) == -1 && errno == EINVAL);
    args = arguments();
    args.base = user_ptr<char>(16);
    CHECK(mount("mfs", "/memory", 0, &args, sizeof(args)) == -1 && errno == EFAULT);
    CHECK(!is_mounted());
}

static void verify_file()
{
    const int fd = open("/memory/file", O_RDONLY);
    memset(found, 0, FILE_SIZE);
    CHECK(read(fd, found, FILE_SIZE) == FILE_SIZE && memcmp(found, data, FILE_SIZE) == 0);
    close(fd);
}

/* The disk's partition table may say that a volume which looks like ours is another one's. */
static void refuse_foreign_wedge(int disk)
{
    for (const char *kind : {"ffs", "appleufs"}) {
        dkwedge_info wedge = {.wname = "test", .size = SIZE / 512};
        strcpy(wedge.ptype, kind);
        CHECK(ioctl(disk, DIO_ADDWEDGE, &wedge) == 0 && strcmp(wedge.devname, "dk0") == 0);
        CHECK(mknod("/dev/dk0", S_IFBLK | 0600, 168 << 8) == 0);
        ufs_mount_args args = {as_user_ptr("/dev/dk0")};
        if (strcmp(kind, "ffs") == 0)
            CHECK(mount("ffs", "/memory", 0, &args, sizeof(args)) == 0 &&
                  unmount("/memory", 0) == 0);
        else
            CHECK(mount("ffs", "/memory", 0, &args, sizeof(args)) == -1 && errno == EINVAL);
        CHECK(unlink("/dev/dk0") == 0 && ioctl(disk, DIO_DELWEDGE, &wedge) == 0);
    }
}

static void mount_disk(const char *where)
{
    mknod("/dev/sd0a", S_IFBLK | 0600, 8 << 8);
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    CHECK(mount("ffs", where, MNT_RDONLY, &args, sizeof(args)) == 0);
}

/* Nobody would get to a volume that is mounted below one that has gone. */
static void refuse_to_strand(const char *where)
{
    mount_disk(where);
    CHECK(unmount("/memory", MNT_FORCE) == -1 && errno == EBUSY);
    CHECK(unmount(where, 0) == 0);
}

/* The volume has a node for the disk, and knows nothing of how long the disk is. */
static void write_to_mapped_disk(int disk)
{
    CHECK(mknod("/memory/disk", S_IFBLK | 0600, 8 << 8) == 0);
    const int fd = open("/memory/disk", O_RDWR);
    auto *page = static_cast<char *>(
        mmap(nullptr, PAGE, PROT_READ | PROT_WRITE, MAP_SHARED, fd, SIZE - PAGE));
    memcpy(page, data, PAGE);
    CHECK(msync(page, PAGE, MS_SYNC) == 0);
    CHECK(pread(disk, found, PAGE, SIZE - PAGE) == PAGE && memcmp(found, data, PAGE) == 0);
    CHECK(munmap(page, PAGE) == 0 && close(fd) == 0 && unlink("/memory/disk") == 0);
}

/* A signal unmounts the volume, but not while somebody uses it, nor does one that only stops. */
static void serve_others(int disk)
{
    pid_t server = start_server();
    const int fd = open("/memory/file", O_RDWR | O_CREAT | O_TRUNC, 0644);
    CHECK(write(fd, data, FILE_SIZE / 2) == FILE_SIZE / 2);
    for (int signal : {SIGTERM, SIGKILL}) {
        kill(server, signal);
        sleep_milliseconds(1500);
        CHECK(is_mounted());
    }
    CHECK(write(fd, data + FILE_SIZE / 2, FILE_SIZE / 2) == FILE_SIZE / 2 && fsync(fd) == 0);
    close(fd);

    mfs_mount_args args;
    CHECK(mount("mfs", "/memory", MNT_GETARGS, &args, sizeof(args)) == sizeof(args));
    CHECK(args.base.pointer() == image && args.size == SIZE && !args.fspec);
    CHECK(mount_image(MNT_UPDATE | MNT_RDONLY) == 0);
    CHECK(open("/memory/new", O_RDWR | O_CREAT, 0644) == -1 && errno == EROFS);
    CHECK(mount_image(MNT_UPDATE) == 0 && mkdir("/memory/new", 0755) == 0);
    CHECK(unmount("/memory", 0) == 0);
    expect_end(server, 0);

    server = start_server();
    for (int signal : {SIGSTOP, SIGCONT}) {
        kill(server, signal);
        sleep_milliseconds(300);
        verify_file();
    }
    refuse_to_strand("/memory/new");
    write_to_mapped_disk(disk);
    CHECK(rmdir("/memory/new") == 0);
    kill(server, SIGTERM);
    expect_end(server, SIGTERM);
}

/*
 * One thread serves, and another one ends the process while files are being written. What was
 * mounted below can still be unmounted.
 */
static void die_while_serving()
{
    static thread serving;
    const pid_t server = in_child([] {
        CHECK(start_thread(&serving, [](int) { mount_image(); }, 0) == 0);
        CHECK(becomes_true(is_mounted));
        sleep_milliseconds(300);
        _exit(3);
    });
    CHECK(becomes_true(is_mounted));
    CHECK(mkdir("/memory/below", 0755) == 0);
    mount_disk("/memory/below");
    const pid_t writer = in_child([] {
        const int fd = open("/memory/other", O_RDWR | O_CREAT, 0644);
        while (pwrite(fd, data, FILE_SIZE, 0) == FILE_SIZE && fsync(fd) == 0)
            ;
    });
    expect_end(server, 3 << 8);
    expect_success(writer);
    CHECK(unmount("/memory/below", 0) == 0);

    const pid_t next = start_server();
    verify_file();
    CHECK(rmdir("/memory/below") == 0 && unmount("/memory", 0) == 0);
    expect_end(next, 0);
}

static void use_memory(std::size_t size)
{
    auto *memory = static_cast<volatile char *>(
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0));
    for (std::size_t at = 0; at < size; at += PAGE)
        memory[at] = 1;
}

/* Others wait for the process that serves, so it does not end for them, however large it is. */
static void outlive_a_shortage()
{
    const pid_t server = in_child([] {
        use_memory(40 << 20);
        CHECK(mount_image(MNT_LOG) == 0);
    });
    CHECK(becomes_true(is_mounted));
    pid_t others[6];
    for (pid_t &other : others)
        other = in_child([] {
            use_memory(30 << 20);
            for (;;)
                pause();
        });
    int status = 0;
    CHECK(wait(&status) != server && status == SIGKILL);
    verify_file();
    /* Once the server no longer serves, it is the largest of many: no shortage may last so long. */
    for (const pid_t other : others) {
        kill(other, SIGKILL);
        waitpid(other, nullptr, 0);
    }
    CHECK(unmount("/memory", 0) == 0);
    expect_end(server, 0);
}

int main()
{
    mkdir("/memory", 0755);
    mknod("/dev/rsd0c", S_IFCHR | 0600, 8 << 8 | 2);
    const int disk = open("/dev/rsd0c", O_RDWR);
    image = static_cast<char *>(
        mmap(nullptr, SIZE, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANON, -1, 0));
    for (int i = 0; i < FILE_SIZE; i++)
        data[i] = char(i * 7 + (i >> 8));
    constexpr std::size_t PIECE = 64 * 1024;
    for (std::size_t at = 0; at < SIZE; at += PIECE)
        CHECK(pread(disk, image + at, PIECE, at) > 0);

    CHECK(setting("vfs.mfs.log_changeopt") == setting("vfs.ffs.log_changeopt"));
    refuse_wrong_arguments();
    refuse_foreign_wedge(disk);
    serve_others(disk);
    die_while_serving();
    outlive_a_shortage();

    for (std::size_t at = 0; at < SIZE; at += PIECE)
        CHECK(pwrite(disk, image + at, PIECE, at) > 0);
    return failed_checks != 0;
}
