/*
 * Several processes change files on a volume with a journal, and tell what they were promised:
 * after a power cut, a synced file has its name and its data. They tell it by writing to the disk's
 * second partition, so that a record of the disk's writes has all of it in order; see
 * tests/promises_test.
 *
 * A volume on which that has happened before is only mounted.
 */
#include "children.h"
#include "on_disk.h"
#include "random.h"
#include <fcntl.h>
#include <stdio.h>
#include <string.h>

static constexpr unsigned PROCESSES = 4, FILES = 6, STEPS = 120;
static constexpr unsigned SECTOR = 512;

static unsigned self, last_number, last_name;
static int told; /* the second partition */

/* Each word of a file's data says whose it is. */
struct file {
    unsigned number; /* 0: there is none */
    unsigned size;
    char path[32];
    bool has_synced_name;
    bool has_holes;
};
static file files[FILES];
static unsigned data[16384];

/* A full volume refuses what needs space, and nothing else. */
static bool has_worked(int result)
{
    CHECK(result >= 0 || errno == ENOSPC);
    return result >= 0;
}

static void tell(const char *what, const file &file)
{
    static char sector[SECTOR];
    memset(sector, 0, sizeof(sector));
    snprintf(sector, sizeof(sector), "promise: %s %s %u %u %u\n", what, file.path, file.size,
             file.number, file.has_holes);
    CHECK(pwrite(told, sector, SECTOR, self * SECTOR) == int(SECTOR));
}

static void choose_path(file &file)
{
    static constexpr const char *folders[] = {"", "a/", "b/", "a/c/"};
    snprintf(file.path, sizeof(file.path), "%sf%u-%u", folders[random_below(4)], self, ++last_name);
}

/* fdatasync() promises nothing about names. */
static void sync_file(file &file, int fd)
{
    if ((file.has_synced_name && random_below(2) ? fdatasync(fd) : fsync(fd)) != 0)
        return;
    file.has_synced_name = true;
    tell("synced", file);
}

static int write_words(const file &file, int fd, unsigned first, unsigned count)
{
    for (unsigned i = 0; i < count; i++)
        data[i] = file.number << 16 | ((first + i) & 0xffff);
    return pwrite(fd, data, count * 4, first * 4);
}

/* Whole words, mostly at the end; what is written once more has the same data. */
static void write_file(file &file)
{
    const bool is_new = file.number == 0;
    if (is_new) {
        file = {};
        file.number = self * 1000 + ++last_number;
        choose_path(file);
    }
    const int fd = open(file.path, O_RDWR | (is_new ? O_CREAT | O_EXCL : 0), 0644);
    if (!has_worked(fd)) {
        file.number = 0;
        return;
    }
    const unsigned most = random_below(4) ? 1000 : random_below(6) ? 5000 : sizeof(data) / 4;
    const unsigned count = 1 + random_below(most), gap = random_below(3) ? 0 : random_below(8000);
    const unsigned first = random_below(2) ? file.size / 4 + gap : random_below(file.size / 4 + 1);
    if (write_words(file, fd, first, count) == int(count * 4)) {
        file.has_holes |= first * 4 > file.size;
        if (file.size < (first + count) * 4)
            file.size = (first + count) * 4;
        if (random_below(3) == 0)
            sync_file(file, fd);
    }
    close(fd);
}

static void shorten_file(file &file)
{
    tell("changes", file);
    const unsigned size = random_below(file.size / 4 + 1) * 4;
    if (truncate(file.path, size) == 0)
        file.size = size;
}

static void remove_file(file &file)
{
    tell("changes", file);
    const int fd = random_below(3) ? -1 : open(file.path, O_RDWR);
    CHECK(unlink(file.path) == 0);
    if (fd >= 0) {
        /* Without a name it grows, and lives until it is closed. */
        write_words(file, fd, file.size / 4, sizeof(data) / 16);
        close(fd);
    }
    file.number = 0;
}

/* To a new name, or to that of another file, which goes. */
static void rename_file(file &from)
{
    file &to = files[random_below(FILES)];
    file renamed = from;
    tell("changes", from);
    if (to.number != 0 && &to != &from) {
        tell("changes", to);
        memcpy(renamed.path, to.path, sizeof(renamed.path));
        to.number = 0;
    } else {
        choose_path(renamed);
    }
    const bool by_link = random_below(3) == 0 && access(renamed.path, F_OK) != 0;
    if (!has_worked((by_link ? link : rename)(from.path, renamed.path)))
        return;
    CHECK(!by_link || unlink(from.path) == 0);
    from = renamed;
    from.has_synced_name = false;
    const int fd = open(from.path, O_RDWR);
    if (random_below(2))
        sync_file(from, fd);
    close(fd);
}

/* Each process has a folder, which comes, moves from one to another, and goes. */
static void change_folder()
{
    static int where = -1;
    const char number = char('0' + self);
    const char places[2][6] = {{'a', '/', 'd', number}, {'b', '/', 'd', number}};
    if (where < 0) {
        const int first = int(random_below(2));
        where = has_worked(mkdir(places[first], 0755)) ? first : -1;
    } else if (random_below(2)) {
        where = has_worked(rename(places[where], places[1 - where])) ? 1 - where : where;
    } else {
        CHECK(rmdir(places[where]) == 0);
        where = -1;
    }
}

/* Nobody syncs the log. But as long as the disk says it is, it has its lines. */
static void add_line(file &log)
{
    const int fd = open(log.path, O_RDWR | O_CREAT, 0644);
    const int count = write_words(log, fd, log.size / 4, 1 + random_below(60));
    log.size += count > 0 ? unsigned(count) : 0;
    close(fd);
}

static void work()
{
    file log = {.number = (self + 1) * 1000};
    snprintf(log.path, sizeof(log.path), "log%u", self);
    for (unsigned step = 0; step < STEPS; step++) {
        add_line(log);
        file &file = files[random_below(FILES)];
        const unsigned what = random_below(16);
        if (file.number == 0 || what < 7)
            write_file(file);
        else if (what < 9)
            shorten_file(file);
        else if (what < 11)
            remove_file(file);
        else if (what < 14)
            rename_file(file);
        else if (what < 15)
            change_folder();
        else if (random_below(4) == 0)
            sync();
    }
}

static int work_together()
{
    const int seed = open("seed", O_RDONLY);
    if (seed < 0)
        return 0;
    CHECK(read(seed, &random_state, sizeof(random_state)) == sizeof(random_state));
    close(seed);
    CHECK(unlink("seed") == 0);
    /* Some volumes' journals have headers that go past the disk's cache from now on. */
    CHECK(change_setting("vfs.wapbl.allow_dpofua", int(random_state % 2)) == 0);
    CHECK(mkdir("a", 0755) == 0 && mkdir("b", 0755) == 0 && mkdir("a/c", 0755) == 0);
    for (self = 0; self < PROCESSES; self++) {
        random_state = (random_state + self) * 2654435761u | 1;
        if (started(fork()) == 0) {
            work();
            _exit(failed_checks != 0);
        }
    }
    for (unsigned i = 0; i < PROCESSES; i++) {
        int status = 1;
        CHECK(wait(&status) > 0 && status == 0);
    }
    return 0;
}

int main()
{
    mknod("/dev/rsd0b", S_IFCHR | 0600, 8 << 8 | 1);
    told = open("/dev/rsd0b", O_RDWR);
    CHECK(told >= 0);
    return run_on_disk(work_together, MNT_LOG) || failed_checks;
}
