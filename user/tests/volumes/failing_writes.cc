/*
 * The disk refuses single writes or reads, when this program says so on the console. Whatever a
 * call returns then has to be true, and nothing is forgotten.
 */
#include "on_disk.h"
#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <time.h>

static char data[300000];

static void sleep_for(int milliseconds)
{
    const timespec time = {0, milliseconds * 1000000};
    nanosleep(&time, nullptr);
}

/* Of those to come, once nothing is waiting to be written. */
static void fail_write(int number)
{
    sync();
    sleep_for(500);
    print("the disk refuses write ", number);
    sleep_for(50); /* for who listens */
}

static int make_file(const char *name, int size)
{
    for (int i = 0; i < size; i++)
        data[i] = char(i * 7 + (i >> 8));
    const int fd = open(name, O_CREAT | O_RDWR, 0600);
    CHECK(write(fd, data, size) == size && fsync(fd) == 0);
    return fd;
}

static struct stat status(int fd)
{
    struct stat st;
    CHECK(fstat(fd, &st) == 0);
    return st;
}

/* The inode or the indirect block still names the blocks, so nobody else may have them. */
static void cut()
{
    const int fd = make_file("cut", 100000);
    const auto blocks = status(fd).st_blocks;
    fail_write(1);
    CHECK(ftruncate(fd, 16384) == -1 && errno == EIO);
    CHECK(status(fd).st_size == 100000 && status(fd).st_blocks == blocks);
    fail_write(1);
    CHECK(ftruncate(fd, 81920) == -1 && errno == EIO && status(fd).st_blocks == blocks);
    CHECK(ftruncate(fd, 81920) == 0 && status(fd).st_blocks < blocks);
    CHECK(close(fd) == 0);
}

/* The blocks are still those of the removed file, until somebody else has let go of it. */
static void let_go()
{
    static char handle[1024];
    unsigned size = 0;
    struct stat st;
    const int fd = make_file("gone", 100000);
    CHECK(getfh("gone", handle, &size) == -1 && getfh("gone", handle, &size) == 0);
    CHECK(unlink("gone") == 0);
    fail_write(1);
    close(fd);
    CHECK(fhstat(handle, size, &st) == 0 && st.st_size == 100000 && st.st_nlink == 0);
    CHECK(fhstat(handle, size, &st) == -1 && errno == ESTALE);
}

/* The inode cannot be written when the file is to be as short again as before. */
static void take_back()
{
    constexpr int old_size = 8192, size = 49152, page = 8192;
    const int fd = make_file("back", old_size);
    const auto blocks = status(fd).st_blocks;
    auto *more = static_cast<char *>(
        mmap(nullptr, size + page, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0));
    CHECK(munmap(more + size, page) == 0);
    fail_write(2); /* after the indirect block */
    /* So little is written without a look whether all of it is there. */
    CHECK(pwrite(fd, more + size - page / 2, page / 2 + 1, size) == -1 && errno == EFAULT);
    CHECK(status(fd).st_size == old_size && status(fd).st_blocks == blocks);
    CHECK(munmap(more, size) == 0 && close(fd) == 0);
}

/* What was refused when nobody waited for it is written again by then. */
static void write_behind()
{
    const int fd = make_file("behind", sizeof(data));
    memset(data, 'x', sizeof(data));
    fail_write(1);
    CHECK(pwrite(fd, data, sizeof(data), 0) == sizeof(data));
    sync();
    CHECK(fsync(fd) == 0);
    void *pages = mmap(nullptr, sizeof(data), PROT_READ, MAP_SHARED, fd, 0);
    CHECK(msync(pages, sizeof(data), MS_SYNC | MS_INVALIDATE) == 0);
    CHECK(memcmp(pages, data, sizeof(data)) == 0);
    CHECK(munmap(pages, sizeof(data)) == 0 && close(fd) == 0);
}

/* What has not reached the disk is still to be written. */
static void change_mode()
{
    const int fd = make_file("mode", 10);
    fail_write(1);
    CHECK(fchmod(fd, 0640) == 0);
    CHECK(fsync(fd) == -1 && errno == EIO);
    CHECK(fsync(fd) == 0 && close(fd) == 0);
}

static bool exists(const char *name)
{
    struct stat st;
    return lstat(name, &st) == 0;
}

static int create()
{
    const int fd = open("new", O_CREAT | O_EXCL | O_RDWR, 0600);
    return fd < 0 ? -1 : close(fd);
}

/* Each either does its work or has not begun. */
static void change_names(void (*fail)(int), int number)
{
    static char text[200];
    static constexpr struct {
        const char *what;
        int (*change)();
        const char *comes, *goes;
    } changes[] = {
        {"create", create, "new"},
        {"mkdir", [] { return mkdir("dir", 0700); }, "dir"},
        {"symlink", [] { return symlink(text, "link"); }, "link"},
        {"link", [] { return link("cut", "cut2"); }, "cut2"},
        {"rename", [] { return rename("dir", "dir2"); }, "dir2", "dir"},
        {"rmdir", [] { return rmdir("dir2"); }, nullptr, "dir2"},
        {"unlink", [] { return unlink("cut2"); }, nullptr, "cut2"},
    };
    memset(text, 'x', sizeof(text) - 1);
    for (const auto &[what, change, comes, goes] : changes) {
        fail(number);
        for (int error = EIO; error == EIO;) {
            error = change() == 0 ? 0 : errno;
            const bool done = error == 0;
            const bool good = (!comes || exists(comes) == done) && (!goes || exists(goes) != done);
            if (!good || (error && error != EIO))
                print(what, " has returned ", error, good ? "" : ", which is not true");
            CHECK(good && (done || error == EIO));
        }
    }
    /* A write that was to fail may not have come until now. */
    for (const char *name : {"new", "link"})
        CHECK(unlink(name) == 0 || (errno == EIO && unlink(name) == 0));
}

/* The disk refuses all for a while, in which somebody syncs twice: that costs nothing. */
static void refuse_all_for_a_while()
{
    constexpr int size = 8192;
    const int fd = make_file("patient", size), other = make_file("other", size);
    memset(data, 'x', size);
    print("the disk refuses all");
    sleep_for(50);
    CHECK(pwrite(fd, data, size, 0) == size);
    for (int i = 0; i < 2; i++) {
        sync();
        sleep_for(500);
    }
    for (int good = 0; good < 5; good = fsync(other) == 0 ? good + 1 : 0)
        pwrite(other, data, size, 0);
    CHECK(fsync(fd) == 0);
    void *page = mmap(nullptr, size, PROT_READ, MAP_SHARED, fd, 0);
    CHECK(msync(page, size, MS_SYNC | MS_INVALIDATE) == 0 && memcmp(page, data, size) == 0);
    CHECK(munmap(page, size) == 0 && close(fd) == 0 && unlink("patient") == 0);
    CHECK((close(other) == 0 || errno == EIO) && unlink("other") == 0);
}

/* Nobody has the file any more when the disk refuses its data once too often. */
static void lose()
{
    constexpr int most = 4, size = 4096;
    const timespec disk_time = {0, 500000000};
    const int fd = make_file("lost", size);
    void *page = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    for (int write = 1; write <= most; write++)
        fail_write(write);
    memset(page, 'x', size);
    CHECK(msync(page, size, MS_ASYNC) == 0 && munmap(page, size) == 0 && close(fd) == 0);
    nanosleep(&disk_time, nullptr);
    CHECK(revoke("lost") == 0 && unlink("lost") == 0);
    CHECK(chdir("/") == 0 && unmount("/mnt", 0) == -1 && errno == EIO && chdir("/mnt") == 0);
}

static int refuse()
{
    refuse_all_for_a_while();
    cut();
    let_go();
    write_behind();
    change_mode();
    for (int write : {1, 2, 3})
        change_names(fail_write, write);
    take_back();
    lose();
    return 0;
}

/* The last who closes a disk is the last who could write what was refused. */
static int close_disk()
{
    constexpr off_t before_volume = 4096;
    char block[512];
    int disk = open("/dev/sd0a", O_RDWR);
    CHECK(pread(disk, block, sizeof(block), before_volume) == sizeof(block));
    fail_write(1);
    memset(block, 'x', sizeof(block));
    CHECK(pwrite(disk, block, sizeof(block), before_volume) == sizeof(block) && close(disk) == 0);
    disk = open("/dev/sd0a", O_RDONLY);
    CHECK(pread(disk, data, sizeof(block), before_volume) == sizeof(block) && close(disk) == 0);
    CHECK(memcmp(data, block, sizeof(block)) == 0);
    return failed_checks;
}

/* A journal that cannot begin leaves nothing behind. The tenth write would be the log's own. */
static int begin_journal()
{
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    for (int write = 1; write <= 9; write++) {
        fail_write(write);
        CHECK(mount("ffs", "/mnt", MNT_LOG, &args, sizeof(args)) == -1 && errno == EIO);
    }
    return failed_checks;
}

static int mount_anew(int flags)
{
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    return mount("ffs", "/mnt", MNT_UPDATE | flags, &args, sizeof(args));
}

/* A read that was to fail may not have come until now. */
template <class Deed>
static bool works_in_the_end(Deed deed)
{
    return deed() || (errno == EIO && deed());
}

static constexpr off_t INDIRECT = 2 << 20; /* an indirect block leads to so many bytes */
static constexpr int INDIRECT_BLOCKS = 64;

/* Where a page was not asked for, the indirect block is, and takes the place of older blocks. */
static void read_other_blocks()
{
    static int page = 0;
    char byte;
    page++;
    const int fd = open("sparse", O_RDONLY);
    for (int i = 1; i < INDIRECT_BLOCKS; i++)
        CHECK(
            works_in_the_end([&] { return pread(fd, &byte, 1, i * INDIRECT + page * 8192) == 1; }));
    close(fd);
}

/* Of those to come, once what the log had is at home, and not in memory any more. */
static void fail_read(int number)
{
    const timespec moment = {0, 50000000};
    for (const int flags : {MNT_RDONLY, MNT_LOG})
        CHECK(works_in_the_end([flags] { return mount_anew(flags) == 0; }));
    read_other_blocks();
    print("the disk refuses read ", number);
    nanosleep(&moment, nullptr);
}

/* A journal does not end with that. The new files are far from their directory's own record. */
static int refuse_reads()
{
    const int fd = open("sparse", O_CREAT | O_WRONLY, 0600);
    for (int i = 1; i <= INDIRECT_BLOCKS; i++)
        CHECK(pwrite(fd, "", 1, i * INDIRECT) == 1);
    close(fd);
    char name[] = "file a";
    for (char &last = name[5]; last <= 'z'; last++)
        CHECK(close(open(name, O_CREAT | O_WRONLY, 0600)) == 0);
    const int most = setting("vm.bufmem_hiwater");
    set("vm.bufmem_lowater", 16384);
    set("vm.bufmem_hiwater", 131072);
    for (int read = 1; read <= 6; read++)
        change_names(fail_read, read);
    set("vm.bufmem_hiwater", most);
    for (char &last = name[5]; --last >= 'a';)
        CHECK(unlink(name) == 0);
    CHECK(unlink("sparse") == 0);
    return failed_checks;
}

static int look()
{
    struct stat st;
    CHECK(stat("mode", &st) == 0 && (st.st_mode & 0777) == 0640);
    for (const char *name : {"cut", "behind", "mode"})
        CHECK(unlink(name) == 0);
    return 0;
}

int main(int, char **argv)
{
    const bool is_last_round = argv[1][0] == '2'; /* in which a log may stay */
    return run_on_disk(refuse, 0, "/mnt", false) || close_disk() || begin_journal() ||
           (is_last_round && run_on_disk(refuse_reads, MNT_LOG, "/mnt", false)) ||
           run_on_disk(look, 0, "/mnt", false);
}
