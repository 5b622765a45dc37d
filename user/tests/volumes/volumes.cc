/*
 * Volumes from the second disk, one after the other: each is copied to the first disk, mounted,
 * used and copied back. They may be damaged, and the disk may fail: then calls fail, but whatever
 * was said to be on the volume is on it afterwards. The files in /kept nobody touches.
 */
#include "abi/disk.h"
#include "check.h"
#include "measure.h"
#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <signal.h>
#include <stdio.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <time.h>
#include <unistd.h>

#ifndef MOUNT_FLAGS
// Only the first mount in use() takes these flags, and a build may set others; the second mount
// there is read-only whatever they are.
#define MOUNT_FLAGS 0
#endif

static constexpr int KEPT = 6;
static constexpr int PIECE = 64 * 1024;
// Shared by nearly everything here, so what one function leaves in it is gone after the next read,
// write_file() or copy().
static char data[PIECE];
// A failed call adds to `errors` and is tolerated; a broken promise adds to `wrong`. main() clears
// both for each volume, and sums up only `wrong`.
static int errors, wrong;
// `work` is unit 0, which gets mounted, and `store` is unit 1. wait_for_disk() may give `work` a
// new descriptor at any time, so nobody should keep a copy of it.
static int work, store; /* the disks */

// Leaves errno alone, so that callers can still look at it after a failure.
static bool worked(int result)
{
    errors += result < 0;
    return result >= 0;
}

static char byte_of(int file, unsigned offset)
{
    // 7 * 256 is a multiple of 256, so without the last term every 256 bytes would look the same,
    // and a block in the wrong place could go unnoticed. With it, file 1 has 13 at offset 0 and 14
    // at offset 256.
    return char(offset * 7 + file * 13 + (offset >> 8));
}

/* "/mnt/", a letter and two digits. */
class path
{
public:
    // The number has to be from 0 to 99, 7 becoming "07", and the folder short enough for the 80
    // bytes: neither is checked.
    path(const char *folder, char kind, int number)
    {
        char *to = text_;
        for (const char *from : {"/mnt/", folder})
            while (*from)
                *to++ = *from++;
        *to++ = kind;
        *to++ = char('0' + number / 10);
        *to++ = char('0' + number % 10);
        *to = '\0';
    }
    // The pointer is good as long as the object. A temporary lives until the end of the full
    // expression, so it can be handed straight to a call.
    operator const char *() const { return text_; }

private:
    char text_[80];
};

/* Not only in the disk's cache, which it loses when somebody pulls it out. */
static bool sync_file(int fd)
{
    // A length of 0 from offset 0 means the whole file.
    return worked(fsync_range(fd, FFILESYNC | FDISKSYNC, 0, 0));
}

/* True when all of it is on the disk. */
static bool write_file(const char *name, int file, unsigned size, unsigned from = 0)
{
    // Without O_TRUNC, because /mnt/large is continued at 70001 and has to keep what is before
    // that.
    const int fd = open(name, O_RDWR | O_CREAT, 0644);
    if (!worked(fd))
        return false;
    // Beyond the end of a new file this leaves a hole, as in /mnt/sparse.
    lseek(fd, from, 0);
    bool good = true;
    for (unsigned at = from; at < size && good;) {
        const unsigned count = size - at < 10000 ? size - at : 10000;
        for (unsigned i = 0; i < count; i++)
            data[i] = byte_of(file, at + i);
        good = worked(write(fd, data, count));
        at += count;
    }
    // The sync comes first in the expression, so it is done even after a failed write, and its own
    // failure is counted too.
    good = sync_file(fd) && good;
    close(fd);
    return good;
}

// True only when the new length has been synced as well; each step is tried only if the one before
// it worked.
static bool shorten(const char *name, off_t size)
{
    const int fd = open(name, O_RDWR);
    const bool good = worked(fd) && worked(ftruncate(fd, size)) && sync_file(fd);
    close(fd);
    return good;
}

/* What cannot be read is an error, and what is read has to be right. */
static void verify(const char *name, int file, unsigned size, unsigned hole = 0)
{
    const int fd = open(name, O_RDONLY);
    if (!worked(fd)) {
        // Callers ask only for files that must exist, so a missing one is wrong, while any other
        // failure to open is merely an error.
        if (errno == ENOENT) {
            print(name, " is gone");
            wrong++;
        }
        return;
    }
    unsigned at = 0;
    for (;;) {
        const int count = read(fd, data, PIECE);
        if (!worked(count))
            break;
        // Bytes before `hole` have to be zero, those after it follow the pattern. A hole as long
        // as the file means zeros throughout.
        for (int i = 0; i < count; i++)
            if (data[i] != (at + i < hole ? '\0' : byte_of(file, at + i))) {
                print(name, " is wrong at ", at + i);
                wrong++;
                // Leaves only the inner loop: there is one message for each piece at most, and the
                // next piece is still compared.
                break;
            }
        at += count;
        // The second condition ends the reading of a file whose damaged length would go on and on.
        if (count == 0 || at > size + PIECE) {
            if (at != size) {
                print(name, " has ", at, " bytes, not ", size);
                wrong++;
            }
            break;
        }
    }
    close(fd);
}

static void verify_kept()
{
    // The lengths are 0, 997, 7976, 26919, 63808 and 124625 bytes, so the last one takes more than
    // one piece to read.
    for (int i = 0; i < KEPT; i++)
        verify(path("kept/", 'f', i), i, i * i * i * 997);
}

static int open_disk(int unit)
{
    const char name[] = {'r', char('0' + unit), '\0'};
    constexpr unsigned SD = 8, WHOLE_DISK = 2;
    // The result does not matter: when the disk is opened again, the node is there already. With
    // 16 partitions to a disk, unit 1 would get minor number 18.
    mknod(name, S_IFCHR | 0600, SD << 8 | (unit * MAXPARTITIONS + WHOLE_DISK));
    return open(name, O_RDWR);
}

// 0 stands for a disk that does not answer, which is how wait_for_disk() notices that it is gone.
static off_t size_of(int disk)
{
    off_t size;
    return ioctl(disk, DIO_GETMEDIASIZE, &size) == 0 ? size : 0;
}

/* Somebody may have pulled the first disk out, and puts it back. */
static void wait_for_disk()
{
    // A disk that still answers costs nothing but this, so it can be called after any failure,
    // whatever the reason was.
    if (size_of(work))
        return;
    print("plug it in");
    close(work);
    // Tries ten times a second, without limit, and puts the new descriptor into `work` for
    // everybody.
    for (const timespec moment = {0, 100000000}; (work = open_disk(0)) < 0;)
        nanosleep(&moment, nullptr);
}

/* Whoever is in the directory gets into the volume. */
static bool mount_it(int flags)
{
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    chdir("/mnt");
    const bool mounted = worked(mount("ffs", "/mnt", flags, &args, sizeof(args)));
    // Out again, since a working directory inside the volume would keep it busy when it is to be
    // unmounted.
    chdir("/");
    return mounted;
}

/* Whoever has a root of his own does not get at what has the same name outside. */
static void keep_from_jailed()
{
    mkdir("/jail", 0755);
    // In the jail there is no /mnt, so the only right answer is ENOENT. If unmount() succeeded or
    // failed otherwise, the name would have been looked up outside.
    if (started(fork()) == 0)
        _exit(chroot("/jail") == 0 && unmount("/mnt", 0) == -1 && errno == ENOENT ? 0 : 1);
    int status = -1;
    wait(&status);
    wrong += status != 0;
}

/* Whatever fails: nobody else uses it. */
static void unmount_it()
{
    for (int tries = 0; tries < 3; tries++) {
        if (worked(unmount("/mnt", 0)))
            return;
        // By now every file should be closed, so a busy volume means that some failed call has
        // kept hold of something.
        wrong += errno == EBUSY;
    }
    // By force, so that the next volume finds the place free.
    worked(unmount("/mnt", MNT_FORCE));
}

/*
 * One file has blocks behind its end, with something in them that must not come back when it grows;
 * the indirect blocks of another lead back to themselves, and still it has to go. So has one with
 * very many pointers that lead nowhere, which are worth no time.
 */
static void use_crafted()
{
    constexpr int LONGER = 900000;
    const int fd = open("/mnt/short", O_RDWR);
    // Volumes without this file are not crafted ones, so it is no error.
    if (fd < 0)
        return;
    const off_t end = lseek(fd, 0, SEEK_END);
    if (worked(ftruncate(fd, LONGER))) {
        lseek(fd, end, SEEK_SET);
        int count, all = 0, old = 0;
        for (; (count = read(fd, data, PIECE)) > 0; all += count)
            for (int i = 0; i < count; i++)
                old += data[i] != 0;
        // All from the old end on must be there and be zero: with an end of 100, that is 899900
        // bytes to read.
        if (old || end + all != LONGER) {
            print("after ", end, " there are ", all, " bytes, ", old, " of them old");
            wrong++;
        }
    } else {
        wrong++;
    }
    close(fd);
    wrong += !worked(unlink("/mnt/loop"));
    // Processor time, not time on the clock, so a slow disk does not count.
    const long long begin = nanoseconds(CLOCK_PROCESS_CPUTIME_ID);
    wrong += !worked(unlink("/mnt/astray"));
    const int took = int((nanoseconds(CLOCK_PROCESS_CPUTIME_ID) - begin) / 1000000);
    if (took > 2000) {
        print("pointers that lead nowhere take ", took, " ms");
        wrong++;
    }
    print("crafted files are done");
}

/* Whatever the file may be by now. */
static void use_file(const char *path)
{
    const int fd = open(path, O_RDWR | O_NONBLOCK);
    if (!worked(fd))
        return;
    for (int pieces = 0; pieces < 5 && worked(read(fd, data, PIECE)); pieces++)
        ;
    const off_t end = lseek(fd, 0, SEEK_END);
    // Overwrites, grows and cuts: a file of 9000 bytes gets 3000 at 4500, grows to 21000 and is
    // cut to 3000.
    worked(pwrite(fd, data, 3000, end / 2));
    worked(pwrite(fd, data, 12000, end));
    worked(ftruncate(fd, end / 3));
    close(fd);
}

/* The damage may have made the tree endless. */
static int names_left;

/* The next name, which the folder may not be able to tell. */
static dirent *next_entry(DIR *folder)
{
    // readdir() returns null at the end as well as on failure, and only errno tells them apart.
    errno = 0;
    dirent *entry = readdir(folder);
    worked(errno ? -1 : 0);
    return entry;
}

/* Uses, renames and removes all below the folder. `path` has room for more. */
static void use_up(char *path, unsigned length, int depth)
{
    // Less than the 640 bytes that use() provides. The 2 added below are for the slash and the
    // terminator.
    constexpr unsigned ROOM = 600;
    DIR *folder = opendir(path);
    if (!worked(folder ? 0 : -1))
        return;
    while (dirent *entry = names_left > 0 ? next_entry(folder) : nullptr) {
        const unsigned more = strlen(entry->d_name);
        struct stat status;
        if (strcmp(entry->d_name, ".") == 0 || strcmp(entry->d_name, "..") == 0 ||
            length + more + 2 > ROOM)
            continue;
        names_left--;
        path[length] = '/';
        strcpy(path + length + 1, entry->d_name);
        // Not stat(), which would follow a link to somewhere else.
        if (worked(lstat(path, &status))) {
            if (S_ISDIR(status.st_mode) && depth > 0)
                use_up(path, length + 1 + more, depth - 1);
            else if (S_ISREG(status.st_mode))
                use_file(path);
            else if (S_ISLNK(status.st_mode))
                worked(readlink(path, data, PIECE));
        }
        const char *other = "/mnt/renamed";
        // When the rename fails, the name is still the old one and is removed under that. A
        // directory refuses unlink() and goes by rmdir(); only if both fail is it an error.
        if (names_left % 2 && worked(rename(path, other)))
            worked(unlink(other) == 0 ? 0 : rmdir(other));
        else
            worked(unlink(path) == 0 ? 0 : rmdir(path));
        path[length] = '\0';
    }
    closedir(folder);
}

/* The volume can have attributes, and the file `named` may have damaged ones. */
static bool use_named()
{
    char names[600], value[600];
    int size = listxattr("/mnt/named", names, sizeof(names));
    if (size < 0 && (errno == ENOTSUP || errno == ENOENT))
        return false;
    worked(size);
    // The names follow each other, each with its terminator: after "ab" the next one is 3 further.
    for (int at = 0; at < size; at += int(strlen(names + at)) + 1) {
        worked(getxattr("/mnt/named", names + at, value, sizeof(value)));
        worked(setxattr("/mnt/named", names + at, value, 77, 0));
    }
    worked(setxattr("/mnt/named", "new", value, 300, 0));
    if (size > 0)
        worked(removexattr("/mnt/named", names));
    worked(unlink("/mnt/named"));
    return true;
}

/* Whatever becomes of a second value, the file has either that or the first one. */
static constexpr int OWNERS = 10;
static path owner(int i)
{
    // With 'a', so as not to meet the files with 'f' that use() moves to the same folder.
    return path("two/", 'a', i);
}

static void set_attributes(bool *sure)
{
    for (int i = 0; i < OWNERS; i++) {
        // Sure means that file and first value both succeeded. The second value has the same
        // length but capital letters, and its failure takes nothing back.
        sure[i] = write_file(owner(i), i, 100);
        memset(data, 'a' + i, 5000);
        sure[i] = sure[i] && worked(setxattr(owner(i), "a", data, 400 + i * 500, 0));
        memset(data, 'A' + i, 5000);
        worked(setxattr(owner(i), "a", data, 400 + i * 500, 0));
    }
}

static void verify_attributes(const bool *sure)
{
    for (int i = 0; i < OWNERS; i++) {
        // -2 is for owners nobody is sure of, as getxattr() itself returns -1.
        const int size = sure[i] ? getxattr(owner(i), "a", data, 5000) : -2;
        // A missing attribute is not skipped: it was promised, so its size of -1 makes it wrong
        // below. Other failures are only errors.
        if (size == -2 || (!worked(size) && errno != ENOATTR))
            continue;
        bool good = size == 400 + i * 500 && (data[0] == 'a' + i || data[0] == 'A' + i);
        // One letter throughout, as a mixture of both values would be wrong too: owner 2 has 1400
        // times 'c' or 1400 times 'C'.
        for (int at = 0; at < size; at++)
            good = good && data[at] == data[0];
        if (!good) {
            print("attribute of ", owner(i), " is wrong, ", size, " bytes");
            wrong++;
        }
    }
}

static void list_endless()
{
    DIR *folder = opendir("/mnt/fields/endless");
    while (readdir(folder))
        ;
}

static void search_endless()
{
    struct stat status;
    stat("/mnt/fields/endless/name", &status);
}

// The child gets 300 ms to be in the midst of its call, and after the kill it has to be gone
// within a second. If it ended by itself, WIFSIGNALED is false and so is the result.
static bool ends_when_killed(void (*work)())
{
    const pid_t child = started(fork());
    if (child == 0) {
        work();
        _exit(0);
    }
    const timespec moment = {0, 300000000};
    nanosleep(&moment, nullptr);
    const int begin = milliseconds();
    int status = 0;
    // For use_fields(), which prints errno: a child that is merely too slow sets none.
    errno = ETIMEDOUT;
    return kill(child, SIGKILL) == 0 && waitpid(child, &status, 0) == child &&
           WIFSIGNALED(status) && milliseconds() - begin < 1000;
}

/* Where one field of the volume is damaged: the first call that fails tells that it was seen. */
static constexpr struct {
    const char *name;
    int (*call)();
} uses_of_fields[] = {
    {"readlink", [] { return int(readlink("/mnt/fields/link", data, PIECE)); }},
    {"list",
     [] {
         DIR *folder = opendir("/mnt/fields/list");
         if (!folder)
             return -1;
         errno = 0;
         int before = 0; /* the names that the damage does not hide */
         while (readdir(folder))
             before++;
         // closedir() could change it, and the caller prints it.
         const int error = errno;
         closedir(folder);
         errno = error;
         return error && before >= 2 ? -1 : 0;
     }},
    {"find",
     [] {
         struct stat status;
         return stat("/mnt/fields/find/second", &status);
     }},
    {"kill",
     [] {
         struct stat status;
         // Only damage that makes the directory larger than 1 MiB counts as endless; otherwise
         // there is nothing to kill.
         const bool endless = stat("/mnt/fields/endless", &status) == 0 && status.st_size > 1 << 20;
         return !endless || (ends_when_killed(list_endless) && ends_when_killed(search_endless))
                    ? 0
                    : -1;
     }},
    {"read",
     [] {
         const int fd = open("/mnt/fields/read", O_RDONLY);
         const int count = int(read(fd, data, PIECE));
         return close(fd) == 0 ? count : -1;
     }},
    {"handle",
     [] {
         static char handle[1024];
         unsigned size = 0;
         struct stat status;
         // The first call, with a size of 0, is there to learn the size; the second one gets the
         // handle.
         getfh("/mnt/fields/read", handle, &size);
         return getfh("/mnt/fields/read", handle, &size) == 0 ? fhstat(handle, size, &status) : -1;
     }},
    {"write",
     [] {
         const int fd = open("/mnt/fields/write", O_RDWR);
         const bool good = pwrite(fd, "x", 1, 5) == 1 && pwrite(fd, "x", 1, 59000) == 1;
         const int error = errno;
         close(fd);
         errno = error;
         return good ? 0 : -1;
     }},
    {"cut", [] { return truncate("/mnt/fields/cut", 0); }},
    {"create", [] { return mkdir("/mnt/fields/new", 0700); }},
    {"rename", [] { return rename("/mnt/fields/moved", "/mnt/fields/up/middle/low/moved"); }},
};

static void use_fields()
{
    // The order of the table matters: the first failure ends the loop, and nothing after it is
    // tried.
    for (const auto &[name, call] : uses_of_fields)
        if (!worked(call())) {
            print("first error: ", name, " ", errno);
            return;
        }
    print("first error: none 0");
}

static void use()
{
    constexpr int FILES = 30;
    if (!mount_it(MOUNT_FLAGS)) {
        print("first error: mount ", errno);
        return;
    }
    // Either the volume is one of those with a damaged field, or the damage is such that not even
    // its root can be reached.
    if (access("/mnt/fields", F_OK) == 0 || access("/mnt", F_OK) != 0) {
        use_fields();
        if (access("/mnt", F_OK) != 0)
            keep_from_jailed();
        unmount_it();
        return;
    }
    verify_kept();
    use_crafted();
    char others[640] = "/mnt/others";
    names_left = 80;
    use_up(others, strlen(others), 5);
    worked(mkdir("/mnt/one", 0755));
    worked(mkdir("/mnt/two", 0755));
    // What is noted here and in the flags further down is a promise, and after the second mount
    // only promises are verified.
    bool sure[FILES] = {};
    for (int i = 0; i < FILES; i++)
        sure[i] =
            write_file(path("one/with-a-name-that-fills-directories-", 'f', i), i, i % 5 * 1777);
    // Every third file leaves: 3, 9 and so on move to the other folder, 0, 6 and so on are
    // removed. That is why the later check skips multiples of 3.
    for (int i = 0; i < FILES; i += 3) {
        const path from("one/with-a-name-that-fills-directories-", 'f', i), to("two/", 'f', i);
        if (i % 2)
            worked(rename(from, to));
        else
            worked(unlink(from));
    }
    worked(symlink("one", "/mnt/link"));
    worked(mkdir("/mnt/one/below", 0755));
    worked(rename("/mnt/one/below", "/mnt/two/below"));
    worked(rmdir("/mnt/two/below"));

    bool large = write_file("/mnt/large", 40, 150000);
    // Cut within a block and continued from there, so 90000 bytes of unbroken pattern remain. If
    // the cut fails, the length is unknown and nothing is promised.
    if (worked(truncate("/mnt/large", 70001)))
        large = write_file("/mnt/large", 40, 90000, 70001) && large;
    else
        large = false;
    const bool sparse = write_file("/mnt/sparse", 41, 6000100, 6000000);
    // The 100 bytes written lie behind the new end, so only the hole is left: 5000000 zeros.
    const bool shorter = shorten("/mnt/sparse", 5000000);
    bool sure_of_attributes[OWNERS] = {};
    if (use_named())
        set_attributes(sure_of_attributes);
    write_file("/mnt/gone", 42, 60000);
    worked(unlink("/mnt/gone"));
    unmount_it();

    wait_for_disk();
    // Read-only, so that looking changes nothing, and twice, since a failing disk may refuse only
    // once.
    if (!mount_it(MNT_RDONLY) && !mount_it(MNT_RDONLY))
        return;
    verify_kept();
    for (int i = 0; i < FILES; i++)
        if (sure[i] && i % 3)
            verify(path("one/with-a-name-that-fills-directories-", 'f', i), i, i % 5 * 1777);
    verify_attributes(sure_of_attributes);
    if (large)
        verify("/mnt/large", 40, 90000);
    if (sparse && shorter)
        verify("/mnt/sparse", 41, 5000000, 5000000);
    unmount_it();
}

// The descriptors are references because wait_for_disk() may replace `work` in the midst of the
// loop; copies would still name the closed one.
static void copy(const int &from, off_t from_offset, const int &to, off_t to_offset, off_t size)
{
    for (off_t at = 0; at < size;) {
        const int count = int(size - at < PIECE ? size - at : PIECE);
        // Sought anew each time, because a failed attempt may have moved either offset. `at`
        // advances only when a piece was both read and written in full.
        lseek(from, from_offset + at, 0);
        lseek(to, to_offset + at, 0);
        if (read(from, data, count) == count && write(to, data, count) == count)
            at += count;
        else
            wait_for_disk();
    }
    int force = 1;
    CHECK(ioctl(to, DIO_SYNCCACHE, &force) == 0);
}

int main()
{
    // Only who makes the directory makes the node as well; on a later run both are there.
    if (mkdir("/mnt", 0755) == 0)
        CHECK(mknod("/dev/sd0a", S_IFBLK | 0600, 8 << 8) == 0);
    work = open_disk(0);
    store = open_disk(1);
    const off_t size = size_of(work), all = size_of(store);
    CHECK(size > 0 && all > 0);
    int total = 0;
    // Each volume is as large as the whole first disk; a rest at the end that is smaller is left
    // out.
    for (off_t at = 0; at + size <= all; at += size) {
        copy(store, at, work, 0, size);
        errors = wrong = 0;
        print("volume ", at / size, " begins");
        const timespec moment = {0, 50000000}; /* for who listens to the console */
        nanosleep(&moment, nullptr);
        use();
        print("volume ", at / size, " ends: ", errors, " errors, ", wrong, " wrong");
        total += wrong;
        copy(work, 0, store, at, size);
    }
    print("wrong in all: ", total);
    CHECK(close(work) == 0);
    CHECK(close(store) == 0);
    return failed_checks != 0;
}
