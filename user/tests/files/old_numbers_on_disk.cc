/*
 * What programs of earlier releases are told of a file whose numbers have more bits than theirs,
 * and of one that only its handle leads to.
 */
#include "abi/old_records.h"
#include "abi/statvfs.h"
#include "on_disk.h"
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <sys/mount.h>

// Entry points for old programs are called directly, with the old records, and what they tell is
// compared with what the present calls tell of the same file. Each of the three tests removes what
// it has made, and the first two can therefore use the same name. That is needed, as main() joins
// them with |, which runs all three but does not fix their order. Failures are counted by CHECK;
// the tests themselves return 0.
static constexpr const char *PATH = "large";

extern "C" {
int compat_43_fstat(int fd, stat43 *);
int compat_43_getdirentries(int fd, char *, unsigned size, std::int32_t *base);
int compat_43_lseek(int fd, int offset, int whence);
int compat_43_stat(const char *path, stat43 *);
int compat_43_truncate(const char *path, int length);
int compat_50_futimes(int fd, const timeval50 *);
int compat_50_lutimes(const char *path, const timeval50 *);
int compat_50_mknod(const char *path, mode_t, std::uint32_t device);
int compat_50_utimes(const char *path, const timeval50 *);
int compat_50___fhstat40(const void *handle, unsigned size, stat50 *);
int compat_50___stat30(const char *path, stat50 *);
int compat_90_fhstatvfs1(const void *handle, unsigned size, statvfs90 *, int flags);
}

/* A file of 5 GB from the year 2040. */
static int large_numbers()
{
    // More than 2147483647, the most that 32 bits with a sign can hold.
    constexpr time_t in_2040 = 2208988800;
    const timespec times[2] = {{in_2040, 5}, {in_2040 + 1, 7}};
    const int file = open(PATH, O_CREAT | O_RDWR, 0644);
    struct stat now;
    stat43 very_old;
    stat50 old;

    CHECK(ftruncate(file, 5000000000) == 0 && futimens(file, times) == 0);
    CHECK(fstat(file, &now) == 0);
    CHECK(compat_43_stat(PATH, &very_old) == 0 && compat_50___stat30(PATH, &old) == 0);
    // The low 32 bits of 5000000000 would be 705032704, which looks like a real size. The oldest
    // record says -2 instead; the later one has room for the number.
    CHECK(very_old.st_size == -2 && old.st_size == 5000000000);
    // The oldest record gets the latest time it can hold, while the later one gets the low 32
    // bits, here -2085978495. Both keep the nanoseconds.
    CHECK(very_old.st_mtim.tv_sec == 0x7fffffff && very_old.st_mtim.tv_nsec == 7);
    CHECK(old.st_mtim.tv_sec == std::int32_t(in_2040 + 1) && old.st_mtim.tv_nsec == 7);
    CHECK(old.st_ino == now.st_ino && very_old.st_ino == std::uint32_t(now.st_ino));
    CHECK(old.st_mode == now.st_mode && very_old.st_mode == now.st_mode);
    CHECK(old.st_nlink == 1 && very_old.st_nlink == 1);
    CHECK(old.st_blksize == now.st_blksize && very_old.st_blksize == now.st_blksize);
    CHECK(old.st_blocks == now.st_blocks && old.st_flags == now.st_flags);

    CHECK(ftruncate(file, 0xffffffff) == 0 && compat_43_fstat(file, &very_old) == 0);
    // This size still fits 32 bits without a sign, so its bits are handed over as they are and
    // read as -1, not -2.
    CHECK(very_old.st_size == -1);
    CHECK(lseek(file, (off_t{1} << 32) + 5, SEEK_SET) != -1);
    // The position is 4294967301, whose low 32 bits are 5.
    CHECK(compat_43_lseek(file, 0, SEEK_CUR) == 5 && compat_43_lseek(file, -1, SEEK_SET) == -1);
    CHECK(compat_43_truncate(PATH, 10) == 0 && fstat(file, &now) == 0 && now.st_size == 10);

    const timeval50 before_1970[2] = {{-5, 6}, {-7, 8}};
    CHECK(compat_50_utimes(PATH, before_1970) == 0 && fstat(file, &now) == 0);
    // Seconds before 1970 must keep their sign when they are widened, and 8 microseconds become
    // 8000 nanoseconds.
    CHECK(now.st_atim.tv_sec == -5 && now.st_mtim.tv_sec == -7 && now.st_mtim.tv_nsec == 8000);
    // A second has microseconds 0 to 999999 only. The bad value is in the second entry, so
    // checking the first is not enough.
    const timeval50 wrong[2] = {{0, 0}, {0, 1000000}};
    CHECK(compat_50_utimes(PATH, wrong) == -1 && errno == EINVAL);
    CHECK(compat_50_futimes(file, wrong) == -1 && errno == EINVAL);

    /* A link has times of its own. */
    const timeval50 of_link[2] = {{1, 2}, {3, 4}}, of_file[2] = {{5, 6}, {7, 8}};
    // All the values differ, so a call that followed the link, or set the wrong one of the two
    // times, would show.
    CHECK(symlink(PATH, "link") == 0 && compat_50_lutimes("link", of_link) == 0);
    CHECK(compat_50_futimes(file, of_file) == 0);
    CHECK(lstat("link", &now) == 0 && now.st_atim.tv_sec == 1 && now.st_atim.tv_nsec == 2000);
    CHECK(now.st_mtim.tv_sec == 3 && now.st_mtim.tv_nsec == 4000);
    CHECK(fstat(file, &now) == 0 && now.st_atim.tv_sec == 5 && now.st_atim.tv_nsec == 6000);
    CHECK(now.st_mtim.tv_sec == 7 && now.st_mtim.tv_nsec == 8000);
    unlink("link");

    CHECK(compat_50_mknod("old.device", S_IFCHR | 0600, 0x80000001) == 0);
    // The highest bit is set: widened as a signed number, the device would become
    // 0xffffffff80000001.
    CHECK(stat("old.device", &now) == 0 && now.st_rdev == 0x80000001);
    unlink("old.device");
    close(file);
    unlink(PATH);
    return 0;
}

/* A handle leads to the same file and the same file system as a descriptor. */
static int handles()
{
    const int file = open(PATH, O_CREAT | O_RDWR, 0640);
    char handle[64];
    // First the room in the buffer, then the length of the handle, which the later calls must be
    // given.
    unsigned size = sizeof(handle);
    static statvfs90 by_handle;
    static struct statvfs volume;
    struct stat now;
    stat50 old;

    // With its name gone the file lives only as long as the descriptor is open, so that is closed
    // last.
    CHECK(getfh(PATH, handle, &size) == 0 && write(file, "abc", 3) == 3 && unlink(PATH) == 0);
    CHECK(fstat(file, &now) == 0 && compat_50___fhstat40(handle, size, &old) == 0);
    CHECK(old.st_ino == now.st_ino && old.st_mode == now.st_mode && old.st_size == 3);
    CHECK(old.st_mtim.tv_sec == now.st_mtim.tv_sec && old.st_mtim.tv_nsec == now.st_mtim.tv_nsec);
    CHECK(compat_90_fhstatvfs1(handle, size, &by_handle, 0) == 0);
    CHECK(fstatvfs1(file, &volume, 0) == 0);
    // The comparison stops before the free blocks, which may change between the two calls. Up to
    // there both records must have the same layout.
    CHECK(memcmp(by_handle.f_numbers, &volume, offsetof(struct statvfs, f_bfree)) == 0);
    CHECK(strcmp(by_handle.f_fstypename, volume.f_fstypename) == 0);
    CHECK(strcmp(by_handle.f_mntonname, volume.f_mntonname) == 0);
    CHECK(strcmp(by_handle.f_mntfromname, volume.f_mntfromname) == 0);
    // The same bytes with another length are refused.
    CHECK(compat_50___fhstat40(handle, 27, &old) == -1 && errno == EINVAL);
    CHECK(compat_90_fhstatvfs1(handle, 27, &by_handle, 0) == -1 && errno == EINVAL);
    close(file);
    return 0;
}

/* Read in pieces, from a file system that tells the place behind each entry. */
static int directory()
{
    constexpr int FILES = 40;
    // The buffer is far too small for 42 entries, so many calls are needed, each going on where
    // the last one stopped.
    char name[] = "file00", buffer[100];
    std::int32_t base, last = -1;
    int length, count = 0;

    CHECK(mkdir("dir", 0755) == 0 && chdir("dir") == 0);
    for (int i = 0; i < FILES; i++) {
        name[4] = '0' + i / 10;
        name[5] = '0' + i % 10;
        CHECK(close(open(name, O_CREAT | O_WRONLY, 0600)) == 0);
    }
    const int fd = open(".", O_RDONLY);
    while ((length = compat_43_getdirentries(fd, buffer, sizeof(buffer), &base)) > 0) {
        // The place must grow with each call; last begins at -1 because the first place may be 0.
        CHECK(base > last);
        last = base;
        for (int at = 0; at < length; count++)
            at += reinterpret_cast<const dirent43 *>(buffer + at)->d_reclen;
    }
    // The two more are "." and "..".
    CHECK(length == 0 && count == FILES + 2);
    close(fd);
    for (int i = 0; i < FILES; i++) {
        name[4] = '0' + i / 10;
        name[5] = '0' + i % 10;
        CHECK(unlink(name) == 0);
    }
    CHECK(chdir("..") == 0 && rmdir("dir") == 0);
    return 0;
}

int main()
{
    return run_on_disk([] { return large_numbers() | handles() | directory(); });
}
