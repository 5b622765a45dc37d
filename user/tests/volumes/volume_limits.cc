/*
 * What a volume has at its limits: files through all levels of indirect blocks, no space and no
 * inodes left with several processes at work, and mounts that change or end while files are open.
 */
#include "children.h"
#include "measure.h"
#include "on_disk.h"
#include "threads.h"
#include <fcntl.h>
#include <initializer_list>
#include <string.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <unistd.h>

static char data[32768];

static int number_of(char *text, int n)
{
    text[0] = char('0' + n / 100);
    text[1] = char('0' + n / 10 % 10);
    text[2] = char('0' + n % 10);
    text[3] = '\0';
    return n;
}

static bool has(int fd, off_t offset, char byte)
{
    char found = 'x';
    return lseek(fd, offset, 0) == offset && read(fd, &found, 1) == 1 && found == byte;
}

/* Bytes around the places where another level begins, then cuts at such places. */
static void try_levels()
{
    constexpr off_t block = 4096;
    const int fd = open("deep", O_RDWR | O_CREAT, 0644);
    CHECK(fd >= 0);
    for (const off_t pointers : {512, 1024}) {
        const off_t single = 12, two = single + pointers, three = two + pointers * pointers;
        const off_t places[] = {
            0, single, two, two + pointers, three - pointers - 1, three, three + 5 * pointers + 3};
        constexpr int count = sizeof(places) / sizeof(*places);
        for (int cut = 0; cut < count; cut++) {
            for (const off_t place : places)
                for (const off_t at : {place * block, place * block + block + 1}) {
                    lseek(fd, at, 0);
                    CHECK(write(fd, "y", 1) == 1);
                }
            const off_t length = places[cut] * block + (cut % 2 ? 1 : 0);
            CHECK(ftruncate(fd, length) == 0);
            CHECK(ftruncate(fd, length + 10 * pointers * block) == 0);
            for (int i = 0; i < count; i++) {
                const off_t first = places[i] * block, second = first + block + 1;
                if (first < length + 10 * pointers * block)
                    CHECK(has(fd, first, first < length ? 'y' : '\0'));
                if (second < length + 10 * pointers * block)
                    CHECK(has(fd, second, second < length ? 'y' : '\0'));
            }
            CHECK(ftruncate(fd, 0) == 0);
        }
    }
    CHECK(close(fd) == 0);
    CHECK(unlink("deep") == 0);
}

/* Until nothing fits any more; what was written is there, and half of it goes. */
static int fill(int who)
{
    char name[] = "p0-000";
    name[1] = char('0' + who);
    int sizes[400] = {}, failures = 0;
    for (int round = 0; round < 3; round++) {
        failures = 0;
        for (int i = 0; i < 400 && failures < 5; i++) {
            if (sizes[i])
                continue;
            number_of(name + 3, i);
            const int size = 1 + (i * 7919 + who * 331) % int(sizeof(data));
            memset(data, i + who, size);
            const int fd = open(name, O_RDWR | O_CREAT | O_TRUNC, 0644);
            if (fd < 0) {
                CHECK(errno == ENOSPC);
                failures++;
                continue;
            }
            const int written = write(fd, data, size);
            CHECK(written == size || (written == -1 && errno == ENOSPC));
            close(fd);
            if (written == size) {
                sizes[i] = size;
            } else {
                failures++;
                CHECK(unlink(name) == 0);
            }
        }
        for (int i = 0; i < 400; i++) {
            if (!sizes[i])
                continue;
            number_of(name + 3, i);
            const int fd = open(name, O_RDWR);
            CHECK(fd >= 0);
            CHECK(read(fd, data, sizeof(data)) == sizes[i]);
            CHECK(data[0] == char(i + who) && data[sizes[i] - 1] == char(i + who));
            if (i % 3 == round)
                CHECK(ftruncate(fd, sizes[i] / 2) == 0 || errno == ENOSPC);
            close(fd);
            if (i % 2 == round % 2 || i % 3 == round || round == 2) {
                CHECK(unlink(name) == 0);
                sizes[i] = 0;
            }
        }
    }
    return failed_checks != 0;
}

static void try_crowd()
{
    constexpr int PROCESSES = 4;
    for (int i = 0; i < PROCESSES; i++)
        if (started(fork()) == 0)
            _exit(fill(i));
    for (int i = 0; i < PROCESSES; i++) {
        int status = 1;
        CHECK(wait(&status) > 0);
        CHECK(status == 0);
    }
}

static void fill_up(int fd)
{
    for (int size = sizeof(data); size >= 512; size /= 2)
        while (write(fd, data, size) == size)
            ;
}

/* What has found space stays, and the next call hears of the rest. */
static void try_long_write()
{
    constexpr int size = 10 << 20;
    const void *zeroes = mmap(nullptr, size, PROT_READ, MAP_PRIVATE | MAP_ANON, -1, 0);
    const int fd = open("long", O_RDWR | O_CREAT, 0644);
    const int written = write(fd, zeroes, size);
    CHECK(written > 0 && written < size && lseek(fd, 0, SEEK_END) == written);
    CHECK(write(fd, zeroes, size) == -1 && errno == ENOSPC);
    CHECK(close(fd) == 0 && unlink("long") == 0);
    CHECK(munmap(const_cast<void *>(zeroes), size) == 0);
}

/* The core file of a program that is larger than the volume leaves others their room. */
static void try_large_core()
{
    constexpr int size = 10 << 20;
    const pid_t child = in_child([] {
        memset(mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0), 'c',
               size);
        kill(getpid(), SIGABRT);
    });
    int status = 0;
    CHECK(waitpid(child, &status, 0) == child && WIFSIGNALED(status));
    struct stat core;
    CHECK(stat("volume_limits.core", &core) == 0 && core.st_size == 0);
    CHECK(unlink("volume_limits.core") == 0);
}

/* A file that ends in a hole from now on gives space back, and needs none. */
static void try_cut_when_full()
{
    constexpr off_t end = 1000001;
    const int sparse = open("sparse", O_RDWR | O_CREAT, 0644);
    CHECK(pwrite(sparse, data, sizeof(data), 2 * end) == sizeof(data));
    const int full = open("full", O_RDWR | O_CREAT, 0644);
    fill_up(full);
    CHECK(errno == ENOSPC);
    CHECK(ftruncate(sparse, end) == 0);
    CHECK(write(full, data, sizeof(data) / 2) == sizeof(data) / 2);
    CHECK(unlink("full") == 0);
    CHECK(close(full) == 0);
    CHECK(ftruncate(sparse, 2 * end + 1) == 0);
    CHECK(has(sparse, end - 1, '\0') && has(sparse, end, '\0') && has(sparse, 2 * end, '\0'));
    CHECK(close(sparse) == 0);
    CHECK(unlink("sparse") == 0);
}

/* The end of such a file has no space either, until somebody writes there: then it gets all. */
static void try_write_at_hole()
{
    constexpr int NEIGHBOURS = 6;
    const int sparse = open("sparse", O_RDWR | O_CREAT, 0644);
    CHECK(pwrite(sparse, data, 1, 80000) == 1);
    const int spare = open("spare", O_RDWR | O_CREAT, 0644);
    CHECK(write(spare, data, 8192) == 8192);
    const int full = open("full", O_RDWR | O_CREAT, 0644);
    fill_up(full);
    CHECK(ftruncate(sparse, 45000) == 0);
    CHECK(close(spare) == 0 && unlink("spare") == 0);
    CHECK(pwrite(sparse, "y", 1, 40960) == 1);

    char name[] = "neighbour0";
    int neighbours[NEIGHBOURS];
    for (int &fd : neighbours) {
        fd = open(name, O_RDWR | O_CREAT, 0644);
        write(fd, name, sizeof(name));
        name[9]++;
    }
    memset(data, 'z', 3000);
    CHECK(ftruncate(sparse, 0) == 0 && pwrite(sparse, data, 3000, 0) != 0 && fsync(sparse) == 0);
    for (int i = 0; i < NEIGHBOURS; i++) {
        name[9] = char('0' + i);
        void *page = mmap(nullptr, 8192, PROT_READ, MAP_SHARED, neighbours[i], 0);
        CHECK(msync(page, 8192, MS_SYNC | MS_INVALIDATE) == 0 && munmap(page, 8192) == 0);
        char found[sizeof(name)];
        if (pread(neighbours[i], found, sizeof(found), 0) > 0)
            CHECK(memcmp(found, name, sizeof(name)) == 0);
        CHECK(close(neighbours[i]) == 0 && unlink(name) == 0);
    }
    CHECK(close(sparse) == 0 && unlink("sparse") == 0);
    CHECK(close(full) == 0 && unlink("full") == 0);
}

/* With one file, and what is left in pieces with small ones; their number. */
static int fill_completely()
{
    const int full = open("full", O_RDWR | O_CREAT, 0644);
    fill_up(full);
    CHECK(fsync(full) == 0 && close(full) == 0);
    char name[] = "piece-000";
    for (int i = 0;; i++) {
        number_of(name + 6, i);
        const int fd = open(name, O_RDWR | O_CREAT, 0644);
        const bool fits = fd >= 0 && (write(fd, data, 16384) > 0 || write(fd, data, 512) > 0);
        fsync(fd);
        close(fd);
        if (!fits)
            return i + 1;
    }
}

static void give_back(int pieces)
{
    char name[] = "piece-000";
    for (; pieces > 0; pieces--) {
        number_of(name + 6, pieces - 1);
        unlink(name);
    }
    CHECK(unlink("full") == 0);
}

/* Space that had something before, and a file that did not get all of it, but grows later. */
static void try_old_data()
{
    memset(data, 'q', sizeof(data));
    give_back(fill_completely());
    const int fd = open("small", O_RDWR | O_CREAT, 0644);
    CHECK(write(fd, data, 100) == 100);
    const int pieces = fill_completely();
    CHECK(write(fd, data, sizeof(data)) == -1 && errno == ENOSPC);
    give_back(pieces);
    CHECK(fsync(fd) == 0 && ftruncate(fd, sizeof(data)) == 0);
    CHECK(pread(fd, data, sizeof(data), 0) == sizeof(data));
    int old = 0;
    for (unsigned i = 100; i < sizeof(data); i++)
        old += data[i] != 0;
    CHECK(old == 0);
    CHECK(close(fd) == 0 && unlink("small") == 0);
}

static int update(int flags, const char *device = nullptr)
{
    ufs_mount_args args = {as_user_ptr(device)};
    return mount("ffs", "/mnt", MNT_UPDATE | flags, &args, sizeof(args));
}

static void try_updates()
{
    mknod("/dev/sd1a", S_IFBLK | 0600, 8 << 8 | 8);
    CHECK(update(0, "/dev/sd1a") == -1 && errno == EINVAL && update(0, "/dev/sd0a") == 0);
    int fd = open("kept", O_RDWR | O_CREAT, 0644);
    CHECK(write(fd, data, 5000) == 5000);
    CHECK(update(MNT_RDONLY) == -1 && errno == EBUSY);
    CHECK(write(fd, data, 5000) == 5000);
    void *mapped = mmap(nullptr, 5000, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    CHECK(close(fd) == 0);
    CHECK(update(MNT_RDONLY) == -1 && errno == EBUSY);
    CHECK(munmap(mapped, 5000) == 0);
    CHECK(update(MNT_RDONLY) == 0);
    CHECK(open("new", O_RDWR | O_CREAT, 0644) == -1 && errno == EROFS);
    fd = open("kept", O_RDONLY);
    CHECK(read(fd, data, sizeof(data)) == 10000);
    CHECK(close(fd) == 0);
    CHECK(update(0) == 0);
    fd = open("kept", O_RDWR);
    CHECK(write(fd, data, 20000) == 20000);
    CHECK(update(MNT_RDONLY | MNT_FORCE) == 0);
    CHECK(write(fd, data, 100) == -1);
    CHECK(close(fd) == 0);
    CHECK(update(0) == 0);

    /*
     * A folder that has lost its name goes when nobody has it any more and the volume can change.
     */
    CHECK(update(MNT_LOG) == 0 && unlink("kept") == 0 && mkdir("folder", 0755) == 0);
    fd = open("folder", O_RDONLY);
    CHECK(rmdir("folder") == 0);
    CHECK(update(MNT_RDONLY | MNT_FORCE) == 0);
    CHECK(update(MNT_LOG) == 0);
    CHECK(close(fd) == 0);
}

static int open_raw_disk()
{
    mknod("/dev/rsd0a", S_IFCHR | 0600, 8 << 8);
    return open("/dev/rsd0a", O_RDWR);
}

static int count_old_sectors()
{
    constexpr unsigned sector = 512;
    char old[sector];
    memset(old, 'o', sector);
    const int disk = open_raw_disk();
    int count = 0, found = 0;
    while ((count = int(read(disk, data, sizeof(data)))) > 0)
        for (int at = 0; at < count; at += sector)
            found += memcmp(data + at, old, sector) == 0;
    CHECK(close(disk) == 0);
    return found;
}

/*
 * There is one block left, and a page may need two. With a journal, what the file has got has lost
 * its old data by the time of the next commit, or a power cut would bring them back.
 */
static void try_last_block()
{
    struct stat info;
    memset(data, 'o', sizeof(data));
    give_back(fill_completely());
    const int spare = open("spare", O_RDWR | O_CREAT, 0644);
    const int sparse = open("sparse", O_RDWR | O_CREAT, 0644);
    CHECK(fstat(spare, &info) == 0 && ftruncate(sparse, 1000000) == 0);
    for (int size = int(info.st_blksize); size > 0; size -= 4096)
        CHECK(write(spare, data, 4096) == 4096);
    CHECK(fsync(spare) == 0 && fsync(sparse) == 0);
    memset(data, 'z', sizeof(data));
    const int pieces = fill_completely();
    CHECK(ftruncate(spare, 0) == 0 && fsync(spare) == 0);
    const int before = count_old_sectors();
    pwrite(sparse, "x", 1, 819200);
    CHECK(fchmod(spare, 0600) == 0 && fsync(spare) == 0);
    CHECK(count_old_sectors() < before);
    give_back(pieces);
    CHECK(close(spare) == 0 && unlink("spare") == 0);
    CHECK(close(sparse) == 0 && unlink("sparse") == 0);
}

/* The superuser has more space than others. What he removes there does not wait for the disk. */
static void try_work_in_reserve()
{
    struct stat root;
    if (stat("/mnt", &root) == 0 && root.st_blksize > 16384)
        return; /* it is short of blocks itself */
    CHECK(chmod("/mnt", 0777) == 0);
    expect_success(in_child([] {
        CHECK(setuid(1000) == 0);
        fill_up(open("others", O_RDWR | O_CREAT, 0644));
    }));
    const int start = milliseconds();
    for (int i = 0; i < 50; i++) {
        const int fd = open("work", O_RDWR | O_CREAT, 0644);
        CHECK(write(fd, data, 1000) == 1000 && close(fd) == 0 && unlink("work") == 0);
    }
    CHECK(milliseconds() - start < 400);
    CHECK(unlink("others") == 0);
}

static void change_superblock(void (*change)(char *superblock))
{
    constexpr int magic = 1372;
    const int disk = open_raw_disk();
    int found = 0;
    for (const off_t superblock : {65536, 8192}) {
        CHECK(pread(disk, data, 2048, superblock) == 2048);
        if (memcmp(data + magic, "\x19\x54\x01\x19", 4) != 0 &&
            memcmp(data + magic, "\0\x01\x19\x54", 4) != 0)
            continue;
        change(data);
        CHECK(pwrite(disk, data, 2048, superblock) == 2048);
        found++;
    }
    CHECK(found == 1 && close(disk) == 0);
}

/* Where a superblock has what. */
enum : int {
    MOUNTED_ON = 212,
    MOUNTED_ON_SIZE = 468,
    JOURNAL = 864,
    JOURNAL_SIZE = 40,
    SECTORS_OF_LOG = 880,
};

/* As if the log were that of a smaller volume: now no transaction fits in. */
static void shorten_log()
{
    change_superblock(
        [](char *superblock) { memcpy(superblock + SECTORS_OF_LOG, "\0\0\0\0\0\0\0\x80", 8); });
}

/* A volume asks for more than it has; what it says of itself steers no terminal. */
static void refuse_log()
{
    static std::uint64_t size;
    struct statvfs volume;
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    const int root = open(".", O_RDONLY);
    CHECK(fstatvfs1(root, &volume, 0) == 0 && close(root) == 0);
    if (volume.f_flag & MNT_LOG)
        return;
    size = volume.f_blocks * volume.f_frsize;
    CHECK(chdir("/") == 0 && unmount("/mnt", 0) == 0);
    change_superblock([](char *superblock) {
        memset(superblock + MOUNTED_ON, '\33', MOUNTED_ON_SIZE);
        memcpy(superblock + JOURNAL, "\0\2\0\0\0\0\0\1", 8);
        memcpy(superblock + SECTORS_OF_LOG, &size, sizeof(size));
    });
    CHECK(mount("ffs", "/mnt", MNT_LOG, &args, sizeof(args)) == -1 && errno == ENOSPC);
    CHECK(times_logged("/mnt: log not allocated") == 1 && times_logged("\33") == 0);
    change_superblock([](char *superblock) { memset(superblock + JOURNAL, 0, JOURNAL_SIZE); });
    CHECK(mount("ffs", "/mnt", 0, &args, sizeof(args)) == 0 && chdir("/mnt") == 0);
    CHECK(times_logged("file system not clean") == 0);
}

/* What the disk is told of in one piece at most comes back, although nothing else goes. */
static void try_longest_piece()
{
    constexpr int BLOCK = 4096, BLOCKS = 24; /* and the one that leads to half of them: 100 KiB */
    struct statvfs before, after;
    CHECK(statvfs1("/mnt", &before, MNT_WAIT) == 0);
    if (before.f_bsize != BLOCK || before.f_flag & MNT_LOG)
        return;
    CHECK(update(MNT_DISCARD) == 0);
    const int fd = open("piece", O_RDWR | O_CREAT, 0644);
    for (int i = 0; i < BLOCKS; i++)
        CHECK(write(fd, data, BLOCK) == BLOCK);
    CHECK(fsync(fd) == 0 && close(fd) == 0 && unlink("piece") == 0);
    sleep_milliseconds(100);
    CHECK(statvfs1("/mnt", &after, MNT_WAIT) == 0 && after.f_bfree == before.f_bfree);
    /* Until the volume goes, whatever else is freed comes back late, too. */
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    CHECK(chdir("/") == 0 && unmount("/mnt", 0) == 0);
    CHECK(mount("ffs", "/mnt", 0, &args, sizeof(args)) == 0 && chdir("/mnt") == 0);
}

/* Who waits for a lock when the volume goes hears of that. */
static pid_t wait_for_lock(int fd)
{
    CHECK(flock(fd, LOCK_EX) == 0);
    const pid_t waiter =
        in_child([] { CHECK(flock(open("open", O_RDWR), LOCK_EX) == -1 && errno == EBADF); });
    sleep_milliseconds(100);
    return waiter;
}

static int volume_limits()
{
    refuse_log();
    try_longest_piece();
    try_levels();
    try_crowd();
    try_long_write();
    try_large_core();
    try_cut_when_full();
    try_write_at_hole();
    try_old_data();
    try_updates();
    try_last_block();
    try_work_in_reserve();

    /* Files that are open, one of them removed, when the volume goes. */
    const int fd = open("open", O_RDWR | O_CREAT, 0644),
              gone = open("gone", O_RDWR | O_CREAT, 0644);
    CHECK(write(fd, data, 30000) == 30000);
    CHECK(write(gone, data, 30000) == 30000);
    CHECK(unlink("gone") == 0);
    auto *mapped = static_cast<volatile char *>(mmap(nullptr, 30000, PROT_READ, MAP_SHARED, fd, 0));
    const pid_t waiter = wait_for_lock(fd);
    CHECK(chdir("/") == 0);
    CHECK(unmount("/mnt", 0) == -1 && errno == EBUSY);
    CHECK(unmount("/mnt", MNT_FORCE) == 0);
    expect_success(waiter);
    int status = 0;
    const pid_t reader = in_child([=] { data[0] = mapped[0]; });
    CHECK(waitpid(reader, &status, 0) == reader && WIFSIGNALED(status));
    CHECK(munmap(const_cast<char *>(mapped), 30000) == 0);
    CHECK(write(fd, data, 100) == -1);
    CHECK(read(gone, data, 100) <= 0);
    CHECK(close(fd) == 0);
    CHECK(close(gone) == 0);
    shorten_log();
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    CHECK(mount("ffs", "/mnt", MNT_LOG, &args, sizeof(args)) == 0);
    CHECK(chdir("/mnt") == 0);
    CHECK(unlink("open") == 0);
    return 0;
}

/* The journal is to go, and nobody asks for another one. */
static void drop_log()
{
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    change_superblock([](char *superblock) {
        CHECK(superblock[JOURNAL] == 1);
        superblock[JOURNAL + 7] = 2;
    });
    CHECK(mount("ffs", "/mnt", 0, &args, sizeof(args)) == 0 && unmount("/mnt", 0) == 0);
    change_superblock([](char *superblock) { CHECK(superblock[JOURNAL] == 0); });
}

int main()
{
    const int status = run_on_disk(volume_limits);
    drop_log();
    return status || failed_checks;
}
