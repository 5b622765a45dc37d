/* Times, parts of files, and a volume that somebody else has changed. */
#include "abi/procinfo.h"
#include "on_disk.h"
#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/sysctl.h>
#include <time.h>

extern "C" {
long pathconf(const char *path, int name);
}

static void wait_a_second()
{
    const timespec second = {1, 100000000};
    nanosleep(&second, nullptr);
}

static struct stat status(const char *path)
{
    struct stat st = {};
    CHECK(stat(path, &st) == 0);
    return st;
}

static void update_mount(int flags)
{
    ufs_mount_args args = {};
    CHECK(mount("ffs", "/mnt", MNT_UPDATE | flags, &args, sizeof(args)) == 0);
}

/* One second before 1970 is a time like any other. */
static void use_fifo()
{
    static constexpr timespec old[] = {{-1, 0}, {-1, 0}};
    char byte;
    CHECK(mkfifo("fifo", 0644) == 0);
    const int fd = open("fifo", O_RDWR | O_NONBLOCK);
    CHECK(futimens(fd, old) == 0 && status("fifo").st_mtim.tv_sec == -1);
    CHECK(write(fd, "x", 1) == 1);
    CHECK(status("fifo").st_mtim.tv_sec != -1 && status("fifo").st_atim.tv_sec == -1);
    CHECK(read(fd, &byte, 1) == 1 && status("fifo").st_atim.tv_sec != -1);
    CHECK(close(fd) == 0 && unlink("fifo") == 0);
}

/* Who sets the access time says so, also where nobody else changes it. */
static void set_access_time(int mount_flags)
{
    static constexpr timespec old[] = {{1000, 0}, {0, UTIME_OMIT}};
    close(open("file", O_CREAT | O_RDWR, 0644));
    const struct stat before = status("file");
    wait_a_second();
    update_mount(MNT_NOATIME | mount_flags);
    CHECK(utimensat(AT_FDCWD, "file", old, 0) == 0);
    const struct stat after = status("file");
    CHECK(after.st_atim.tv_sec == 1000 && after.st_mtim.tv_sec == before.st_mtim.tv_sec);
    CHECK(after.st_ctim.tv_sec > before.st_ctim.tv_sec);
    update_mount(mount_flags);
    CHECK(unlink("file") == 0);
}

/* Opening with O_TRUNC changes an empty file, too, also where a lock comes first. */
static void empty_with_lock()
{
    static constexpr timespec old[] = {{1000, 0}, {1000, 0}};
    close(open("file", O_CREAT | O_RDWR, 0644));
    CHECK(utimensat(AT_FDCWD, "file", old, 0) == 0);
    CHECK(close(open("file", O_RDWR | O_TRUNC | O_EXLOCK)) == 0);
    CHECK(status("file").st_mtim.tv_sec != 1000 && unlink("file") == 0);
}

/* More room helps only where the path is not too long for any. */
static void ask_for_long_path()
{
    static char name[201], path[8192];
    memset(name, 'n', sizeof(name) - 1);
    int depth = 0;
    for (; depth < 21; depth++)
        CHECK(mkdir(name, 0755) == 0 && chdir(name) == 0);
    CHECK(!getcwd(path, 4000) && errno == ERANGE);
    CHECK(!getcwd(path, sizeof(path)) && errno == ENAMETOOLONG);
    for (; depth > 0; depth--)
        CHECK(chdir("..") == 0 && rmdir(name) == 0);
}

/* `hw.iostats` has one for each disk. */
struct disk_record {
    char name[16];
    int busy, zero;
    std::uint64_t transfers, seeks, bytes;
    unsigned times[6];
    std::uint64_t read, bytes_read, written, bytes_written;
    unsigned more_times[6];
};

/* So far, on all disks. */
static std::uint64_t moved(std::uint64_t disk_record::*what)
{
    disk_record records[8];
    const int name[] = {CTL_HW, 9, sizeof(*records)};
    std::size_t size = sizeof(records);
    std::uint64_t sum = 0;
    CHECK(sysctl(name, 3, records, &size, nullptr, 0) == 0);
    for (unsigned i = 0; i < size / sizeof(*records); i++)
        sum += records[i].*what;
    return sum;
}

/* More can be read than fits the answer. */
static void ask_how_much_is_left()
{
    int left = 0;
    const int fd = open("file", O_CREAT | O_RDWR, 0644);
    CHECK(ftruncate(fd, 5ll << 30) == 0 && ioctl(fd, FIONREAD, &left) == 0 && left == 0x7fffffff);
    CHECK(close(fd) == 0 && unlink("file") == 0);
}

/* One page that is asked for takes its neighbours along, but not the whole file. */
static void sync_part()
{
    constexpr int SIZE = 1024 * 1024, PAGE = 8192, DATA = 0x10;
    const int fd = open("file", O_CREAT | O_RDWR, 0644);
    CHECK(ftruncate(fd, SIZE) == 0);
    auto *pages =
        static_cast<char *>(mmap(nullptr, SIZE, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    memset(pages, 'x', SIZE);
    CHECK(fsync(fd) == 0);
    memset(pages, 'y', SIZE);
    const std::uint64_t before = moved(&disk_record::bytes_written);
    CHECK(fsync_range(fd, DATA, SIZE / 2, PAGE) == 0 &&
          moved(&disk_record::bytes_written) - before < SIZE / 4);
    CHECK(fsync_range(fd, DATA, PAGE, 0x7fffffffffffffff - PAGE) == 0);
    CHECK(moved(&disk_record::bytes_written) - before >= SIZE - PAGE);
    CHECK(munmap(pages, SIZE) == 0 && close(fd) == 0 && unlink("file") == 0);
}

static char block[65536];

/* Whoever goes through a file has long parts of it read, also if he is slow, or changes it. */
static void go_through_file()
{
    constexpr int SIZE = 2 * 1024 * 1024, PIECE = 4096;
    const int fd = open("file", O_CREAT | O_RDWR, 0644);
    for (int at = 0; at < SIZE; at += int{sizeof(block)})
        CHECK(write(fd, block, sizeof(block)) == sizeof(block));
    auto *pages =
        static_cast<char *>(mmap(nullptr, SIZE, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    const auto go_through = [&](auto deed, unsigned parts = 1) {
        CHECK(msync(pages, SIZE, MS_SYNC | MS_INVALIDATE) == 0);
        const std::uint64_t before = moved(&disk_record::read);
        for (int at = 0; at < SIZE; at += PIECE)
            deed(at);
        CHECK(moved(&disk_record::read) - before < parts * 3 * SIZE / int{sizeof(block)} / 2);
    };
    go_through([&](int at) {
        const timespec work = {0, 10000000};
        CHECK(pread(fd, block, PIECE, at) == PIECE && nanosleep(&work, nullptr) == 0);
    });
    go_through([&](int at) { CHECK(pwrite(fd, block, PIECE, at) == PIECE); });
    go_through([&](int at) { pages[at] = 1; });
    const auto move_second_half = [&](int at) {
        if (at < SIZE / 2)
            CHECK(pread(fd, block, PIECE, at + SIZE / 2) == PIECE &&
                  pwrite(fd, block, PIECE, at) == PIECE);
    };
    go_through(move_second_half, 2);
    CHECK(munmap(pages, SIZE) == 0 && close(fd) == 0 && unlink("file") == 0);
}

/* Each transfer takes time, also if it is short. */
static void read_block_device()
{
    constexpr int SIZE = 1024 * 1024, SD = 8, WHOLE_DISK = 2;
    CHECK(mknod("disk", S_IFBLK | 0600, SD << 8 | WHOLE_DISK) == 0);
    const int fd = open("disk", O_RDONLY);
    const std::uint64_t before = moved(&disk_record::read);
    for (int at = 0; at < SIZE; at += int{sizeof(block)})
        CHECK(read(fd, block, sizeof(block)) == sizeof(block));
    CHECK(moved(&disk_record::read) - before < SIZE / 8192);
    CHECK(close(fd) == 0 && unlink("disk") == 0);
}

/* Who waits for a few bytes does not wait for all that is written without haste, too. */
static void sync_among_others()
{
    constexpr int FILES = 300, SIZE = 8192;
    char name[12];
    const int fd = open("file", O_CREAT | O_RDWR, 0644);
    CHECK(pwrite(fd, block, 100, 0) == 100 && fsync(fd) == 0);
    for (int i = 0; i < FILES; i++) {
        snprintf(name, sizeof(name), "%d", i);
        const int other = open(name, O_CREAT | O_RDWR, 0644);
        CHECK(write(other, block, SIZE) == SIZE && close(other) == 0);
    }
    sync();
    const std::uint64_t before = moved(&disk_record::bytes_written);
    CHECK(pwrite(fd, block, 100, 0) == 100 && fsync(fd) == 0);
    CHECK(moved(&disk_record::bytes_written) - before < FILES * SIZE / 2);
    for (int i = 0; i < FILES; i++) {
        snprintf(name, sizeof(name), "%d", i);
        CHECK(unlink(name) == 0);
    }
    CHECK(close(fd) == 0 && unlink("file") == 0);
}

/* Data that only take the place of others need no more to be safe. */
static void sync_data_alone()
{
    constexpr int TIMES = 10, SIZE = 8192;
    const int fd = open("file", O_CREAT | O_RDWR, 0644);
    CHECK(write(fd, block, SIZE) == SIZE && fsync(fd) == 0);
    const std::uint64_t before = moved(&disk_record::bytes_written);
    for (int i = 0; i < TIMES; i++)
        CHECK(pwrite(fd, block, 100, 0) == 100 && fdatasync(fd) == 0);
    const std::uint64_t written = moved(&disk_record::bytes_written) - before;
    CHECK(written >= TIMES * SIZE && written < TIMES * SIZE * 3 / 2);
    CHECK(close(fd) == 0 && unlink("file") == 0);
}

/* The next who reads gets it from the disk. */
static void forget(int fd, int size)
{
    void *pages = mmap(nullptr, size, PROT_READ, MAP_SHARED, fd, 0);
    CHECK(msync(pages, size, MS_SYNC | MS_INVALIDATE) == 0 && munmap(pages, size) == 0);
}

static bool is_full_of(char c, int fd, off_t at, int size)
{
    bool full = pread(fd, block, size, at) == size;
    for (int i = 0; i < size; i++)
        full = full && block[i] == c;
    return full;
}

/* What is overwritten whole is not read before, and not lost when there is nothing to put there. */
static void overwrite()
{
    constexpr int PIECES = 8, SIZE = PIECES * sizeof(block), PAGE = 8192;
    const int fd = open("file", O_CREAT | O_RDWR, 0644);
    for (const char c : {'a', 'b'}) {
        const std::uint64_t before = moved(&disk_record::bytes_read);
        memset(block, c, sizeof(block));
        for (int i = 0; i < PIECES; i++)
            CHECK(pwrite(fd, block, sizeof(block), i * sizeof(block)) == int(sizeof(block)));
        CHECK(moved(&disk_record::bytes_read) - before < SIZE / 4);
        forget(fd, SIZE);
    }
    auto *two_pages = static_cast<char *>(
        mmap(nullptr, 2 * PAGE, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0));
    memset(two_pages, 'c', 2 * PAGE);
    CHECK(munmap(two_pages + PAGE, PAGE) == 0);
    CHECK(pwrite(fd, two_pages, 2 * PAGE, 0) == -1 && errno == EFAULT);
    forget(fd, SIZE);
    CHECK(is_full_of('b', fd, PAGE, sizeof(block)));

    /* The data may come from the file itself. */
    forget(fd, SIZE);
    void *own = mmap(nullptr, PAGE, PROT_READ, MAP_SHARED, fd, 2 * PAGE);
    CHECK(pwrite(fd, own, PAGE, 2 * PAGE) == PAGE && pwrite(fd, own, PAGE, 3 * PAGE) == PAGE);
    CHECK(munmap(own, PAGE) == 0 && munmap(two_pages, PAGE) == 0);
    CHECK(is_full_of('b', fd, 2 * PAGE, 4 * PAGE));
    CHECK(close(fd) == 0 && unlink("file") == 0);
}

/* Finds bytes on the disk, and puts others in their place. */
static off_t replace(int disk, const char *old, const char *other, int length)
{
    for (off_t at = 0; pread(disk, block, sizeof(block), at) == int(sizeof(block));
         at += sizeof(block))
        for (unsigned i = 0; i + length <= sizeof(block); i += 4)
            if (memcmp(block + i, old, length) == 0) {
                memcpy(block + i, other, length);
                CHECK(pwrite(disk, block, sizeof(block), at) == int(sizeof(block)));
                return at + i;
            }
    return -1;
}

/* As a check of the volume does, which renames one file and clears another. */
static void reload(int mount_flags)
{
    constexpr off_t SIZE = 0x123456789;
    static constexpr char size[] = "\0\0\0\1\x23\x45\x67\x89", mode[] = "\x81\xa4\0\1";
    static char inode[256], nothing[256];
    CHECK(mknod("/dev/rsd0a", S_IFCHR | 0600, 8 << 8) == 0 || errno == EEXIST);
    close(open("old-name", O_CREAT | O_RDWR, 0644));
    int fd = open("cleared", O_CREAT | O_RDWR, 0644);
    CHECK(ftruncate(fd, SIZE) == 0 && close(fd) == 0);
    update_mount(MNT_RDONLY);
    fd = open("cleared", O_RDONLY);
    CHECK(access("old-name", F_OK) == 0 && access("new-name", F_OK) == -1);

    const int disk = open("/dev/rsd0a", O_RDWR);
    CHECK(replace(disk, "old-name", "new-name", 8) >= 0);
    const off_t record = replace(disk, size, size, 8) - 16;
    CHECK(pread(disk, block, 8192, record & -8192) == 8192);
    char *in_block = block + (record & 8191);
    CHECK(memcmp(in_block, mode, 4) == 0);
    memcpy(inode, in_block, sizeof(inode));
    memcpy(in_block, nothing, sizeof(inode));
    CHECK(pwrite(disk, block, 8192, record & -8192) == 8192);
    update_mount(MNT_RDONLY | MNT_RELOAD);
    CHECK(access("old-name", F_OK) == -1 && access("new-name", F_OK) == 0);
    struct stat st;
    CHECK(fstat(fd, &st) == -1 && close(fd) == 0 && access("cleared", F_OK) == -1);

    memcpy(in_block, inode, sizeof(inode));
    CHECK(pwrite(disk, block, 8192, record & -8192) == 8192 && close(disk) == 0);
    update_mount(MNT_RDONLY | MNT_RELOAD);
    update_mount(mount_flags);
    CHECK(unlink("new-name") == 0 && unlink("cleared") == 0);
}

static int kernel_threads()
{
    const int name[] = {CTL_KERN, KERN_PROC2, KERN_PROC_PID, 0, sizeof(kproc2), 1};
    kproc2 kernel = {};
    std::size_t size = sizeof(kernel);
    CHECK(sysctl(name, 6, &kernel, &size, nullptr, 0) == 0);
    return int(kernel.kp_nlwps);
}

/*
 * From when that is asked for, a worker tells the disk what is free. Then others may have it, and
 * nothing is missing at the end. Before a journal begins, the worker has gone.
 */
static void tell_disk_what_is_free()
{
    const int before = kernel_threads();
    for (const int next : {MNT_LOG, MNT_RDONLY}) {
        update_mount(MNT_DISCARD);
        CHECK(kernel_threads() == before + 1);
        for (int i = 0; i < 50; i++) {
            const int fd = open("file", O_CREAT | O_RDWR, 0644);
            CHECK(write(fd, block, sizeof(block)) == int(sizeof(block)) && fsync(fd) == 0);
            CHECK(close(fd) == 0 && unlink("file") == 0);
        }
        update_mount(next);
        CHECK(next != MNT_LOG || kernel_threads() == before + 1); /* the journal's own */
        update_mount(0);
    }
}

/*
 * What nobody has waited for is on the disk before nobody may write there any more, and the
 * superblock says that the volume is clean.
 */
static int end_writing()
{
    CHECK(mkdir("dir", 0755) == 0 && symlink("text", "dir/link") == 0);
    CHECK(mkfifo("dir/fifo", 0600) == 0 && chmod("dir", 0711) == 0);
    update_mount(MNT_RDONLY | MNT_ASYNC);
    constexpr int SUPERBLOCK = 65536, CLEAN = 209;
    const int disk = open("/dev/rsd0a", O_RDONLY);
    CHECK(pread(disk, block, 512, SUPERBLOCK) == 512 && block[CLEAN] == 1 && close(disk) == 0);
    return 0;
}

static int look_again()
{
    struct stat st;
    CHECK((status("dir").st_mode & 07777) == 0711);
    CHECK(lstat("dir/link", &st) == 0 && S_ISLNK(st.st_mode) &&
          S_ISFIFO(status("dir/fifo").st_mode));
    CHECK(unlink("dir/link") == 0 && unlink("dir/fifo") == 0 && rmdir("dir") == 0);
    return 0;
}

static int use()
{
    struct statvfs volume;
    const int here = open(".", O_RDONLY);
    CHECK(fstatvfs1(here, &volume, 0) == 0 && strcmp(volume.f_mntonname, "/mnt") == 0);
    close(here);
    const int flags = int(volume.f_flag) & MNT_LOG;
    CHECK(pathconf(".", 16) == 3);
    use_fifo();
    set_access_time(flags);
    empty_with_lock();
    ask_for_long_path();
    ask_how_much_is_left();
    sync_part();
    overwrite();
    go_through_file();
    read_block_device();
    sync_among_others();
    sync_data_alone();
    if (flags == 0) {
        reload(flags);
        tell_disk_what_is_free();
        CHECK(symlink("", "no-text") == 0); /* for who checks the volume */
    }
    return 0;
}

int main()
{
    return run_on_disk(use, 0, "../mnt") || /* whose name is /mnt all the same */
           run_on_disk(end_writing, MNT_ASYNC, "/mnt", false) ||
           run_on_disk(look_again, 0, "/mnt", false);
}
