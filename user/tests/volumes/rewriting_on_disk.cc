/*
 * Several processes change all that a volume has had: the files f0 to f11, which keep what is
 * written to them, and g0 to g39, which go. One file is kept. Snapshots of the volume must not
 * notice.
 */
#include "children.h"
#include "on_disk.h"
#include "random.h"
#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/swap.h>

static constexpr int CHILDREN = 4, FILES = 12, GOING = 40, LONGEST = 200000, ROUNDS = 60;

/* What the files should have; all processes see it. */
struct contents {
    int size;
    char bytes[LONGEST];
};
static contents *files;
static char data[LONGEST];

class name
{
public:
    name(char kind, int number)
        : text_{kind, char('0' + number / 10), char('0' + number % 10), '\0'}
    {
    }
    operator const char *() const { return text_; }

private:
    char text_[4];
};

static void read_all(int number, char *to, int *size)
{
    const int fd = open(name('f', number), O_RDONLY);
    int count, all = 0;
    while ((count = read(fd, to + all, std::size_t(LONGEST - all))) > 0)
        all += count;
    CHECK(fd >= 0 && count == 0 && close(fd) == 0);
    *size = all;
}

static void write_part(int fd, contents &file, int from, int length, char letter)
{
    for (int i = 0; i < length; i++)
        file.bytes[from + i] = char(letter + i);
    CHECK(pwrite(fd, file.bytes + from, std::size_t(length), from) == length);
    file.size = file.size > from + length ? file.size : from + length;
}

static void write_to_memory(int fd, contents &file, int from, int length, char letter)
{
    char *memory = static_cast<char *>(
        mmap(nullptr, std::size_t(file.size), PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    CHECK(memory != MAP_FAILED);
    memset(memory + from, letter, std::size_t(length));
    memset(file.bytes + from, letter, std::size_t(length));
    CHECK(munmap(memory, std::size_t(file.size)) == 0);
}

static void change(int number, unsigned &state)
{
    contents &file = files[number];
    const name path('f', number), other('h', number);
    const int fd = open(path, O_RDWR);
    const int from = int(next_below(state, unsigned(file.size) + 1));
    const int most = LONGEST - from < 40000 ? LONGEST - from : 40000;
    const int length = int(next_below(state, unsigned(most) + 1));
    const char letter = char(next_below(state, 256));
    const int rest = file.size - from;
    switch (next_below(state, 8)) {
    case 0:
        CHECK(rename(path, other) == 0 && mkdir(path, 0755) == 0);
        CHECK(rmdir(path) == 0 && rename(other, path) == 0);
        break;
    case 1:
        CHECK(ftruncate(fd, from) == 0);
        memset(file.bytes + from, 0, std::size_t(rest));
        file.size = from;
        break;
    case 2:
        CHECK(fsync(fd) == 0);
        break;
    case 3:
    case 4:
        if (rest > 0)
            write_to_memory(fd, file, from, length < rest ? length : rest, letter);
        break;
    default:
        write_part(fd, file, from, length, letter);
    }
    CHECK(close(fd) == 0);
}

static int verify()
{
    for (int i = 0; i < FILES; i++) {
        int size;
        read_all(i, data, &size);
        CHECK(size == files[i].size && memcmp(data, files[i].bytes, std::size_t(size)) == 0);
    }
    return 0;
}

/* What programs can still get, in bytes. */
static std::int64_t available(int fd)
{
    struct statvfs volume;
    CHECK(fstatvfs1(fd, &volume, MNT_WAIT) == 0);
    return volume.f_bavail * volume.f_frsize;
}

/*
 * Snapshots need space for what they have shared with a file that goes. The first time it goes at
 * once, the second time there is a journal, and it goes in steps.
 */
static void remove_from_full_volume(const char *large)
{
    const int fd = open("full", O_WRONLY | O_CREAT, 0644);
    const std::int64_t room = available(fd);
    for (std::size_t size = sizeof(data); size > 0;)
        if (write(fd, data, size) <= 0)
            size /= 2;
    CHECK(errno == ENOSPC);
    CHECK(available(fd) == 0 && lseek(fd, 0, SEEK_CUR) <= room);
    CHECK(unlink(large) == 0 && close(fd) == 0 && unlink("full") == 0);
}

static int rewrite()
{
    set_longest_wait(2000); /* a file takes longer to go, and lets others in between its blocks */
    for (const char *large : {"large0", "large1"})
        if (access(large, F_OK) == 0) {
            remove_from_full_volume(large);
            break;
        }
    struct stat before;
    const bool has_second = stat("second", &before) == 0;
    CHECK(has_second || stat("first", &before) == 0);
    /* Pages would go where the file has its blocks, and the snapshots need what is there. */
    CHECK(swapctl(SWAPCTL_ON, "kept", 0) == -1 && errno == EINVAL);
    for (int i = 0; i < FILES; i++)
        read_all(i, files[i].bytes, &files[i].size);
    pid_t children[CHILDREN];
    for (int child = 0; child < CHILDREN; child++)
        children[child] = in_child([child] {
            unsigned state = unsigned(child) + 1;
            for (int round = 0; round < ROUNDS; round++)
                change(child + CHILDREN * int(next_below(state, FILES / CHILDREN)), state);
        });
    for (int i = 0; i < GOING; i++)
        CHECK(unlink(name('g', i)) == 0 || errno == ENOENT);
    /* A snapshot cannot be changed, nor read in the usual way, but it can be removed. */
    struct stat st;
    if (has_second) {
        CHECK(open("second", O_RDONLY) == -1 && errno == EPERM);
        CHECK(truncate("second", 0) == -1 && errno == EPERM);
        CHECK(chmod("second", 0644) == -1 && errno == EPERM);
        CHECK(unlink("first") == 0 || errno == ENOENT);
    }
    for (const pid_t child : children)
        expect_success(child);
    CHECK(stat(has_second ? "second" : "first", &st) == 0 &&
          memcmp(&st.st_mtim, &before.st_mtim, sizeof(st.st_mtim)) == 0);
    return verify();
}

int main()
{
    files = static_cast<contents *>(mmap(nullptr, FILES * sizeof(*files), PROT_READ | PROT_WRITE,
                                         MAP_SHARED | MAP_ANON, -1, 0));
    return run_on_disk(rewrite) || run_on_disk(verify, MNT_RDONLY);
}
