/*
 * Some write long files, others make and remove many, databases change pages here and there and
 * have them written: with a journal, nobody else waits long for them.
 */
#include "children.h"
#include "measure.h"
#include "on_disk.h"
#include "settings.h"
#include <fcntl.h>
#include <pty.h>
#include <stdio.h>
#include <sys/mman.h>

static constexpr int PAGE = 8192;
/* In ms. Now and then a disk takes 50 for a command, and who suspends a volume waits for several.
 */
static constexpr int LONGEST_WAIT = 500;
static char data[65536];

/* --- Those who keep the disk busy. --- */

static void write_long_file()
{
    for (;;) {
        const int fd = open("long", O_CREAT | O_RDWR | O_TRUNC, 0644);
        for (int i = 0; i < 320; i++)
            CHECK(write(fd, data, sizeof(data)) == sizeof(data));
        CHECK(close(fd) == 0 && unlink("long") == 0);
    }
}

static void write_by_way_of_memory()
{
    constexpr int size = 20 << 20;
    for (;;) {
        const int fd = open("long", O_CREAT | O_RDWR | O_TRUNC, 0644);
        CHECK(ftruncate(fd, size) == 0);
        void *pages = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
        for (int at = 0; at < size; at += PAGE)
            static_cast<char *>(pages)[at] = 1;
        CHECK(munmap(pages, size) == 0 && close(fd) == 0 && unlink("long") == 0);
    }
}

static void make_many_files()
{
    char name[8];
    for (int i = 0;; i = (i + 1) % 1000) {
        snprintf(name, sizeof(name), "m%d", i % 500);
        const int fd = i < 500 ? open(name, O_CREAT | O_RDWR, 0644) : -1;
        CHECK(i < 500 ? write(fd, data, 3000) == 3000 && close(fd) == 0 : unlink(name) == 0);
    }
}

static constexpr int DATABASE = 16 << 20;

static void make_database()
{
    const int fd = open("database", O_CREAT | O_RDWR, 0644);
    for (int at = 0; at < DATABASE; at += int{sizeof(data)})
        CHECK(write(fd, data, sizeof(data)) == sizeof(data));
    CHECK(fsync(fd) == 0 && close(fd) == 0);
}

/* Whoever does it again and again does not wait for the disk each time. */
static void write_over_beginning()
{
    const int fd = open("database", O_RDWR), start = milliseconds();
    for (int i = 0; i < 512; i++)
        CHECK(pwrite(fd, data, sizeof(data), i % 64 * int{sizeof(data)}) == sizeof(data));
    const int took = milliseconds() - start;
    if (took >= 1000)
        print("writing 32 MiB over 4 MiB: ", took, " ms");
    CHECK(took < 1000 && close(fd) == 0);
}

/* Every other page, and there is a new one at the end. */
static int change_database()
{
    const int fd = open("database", O_RDWR);
    for (int at = 0; at < DATABASE; at += 2 * PAGE)
        CHECK(pwrite(fd, &at, sizeof(at), at) == sizeof(at));
    CHECK(lseek(fd, 0, SEEK_END) >= DATABASE && write(fd, data, PAGE) == PAGE);
    return fd;
}

static void sync_file()
{
    const int fd = change_database();
    CHECK(fsync(fd) == 0);
}

static void sync_memory()
{
    const int fd = change_database();
    void *pages = mmap(nullptr, DATABASE, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    CHECK(msync(pages, DATABASE, MS_SYNC) == 0);
}

static void sync_all()
{
    const int fd = change_database();
    sync();
    CHECK(fsync(fd) == 0);
}

/* While somebody has all of the file written. */
template <class Deed>
static void use_database(Deed deed)
{
    int status = -1;
    const pid_t writer = in_child(sync_file);
    const int fd = open("database", O_RDWR);
    for (int i = 0; waitpid(writer, &status, WNOHANG) == 0; i++) {
        deed(fd, i);
        sleep_a_moment(10);
    }
    CHECK(status == 0 && close(fd) == 0);
}

static void cut_off_end()
{
    use_database([](int fd, int) {
        CHECK(ftruncate(fd, DATABASE + 3 * PAGE) == 0 && ftruncate(fd, DATABASE + 1000) == 0);
    });
}

static void sync_page()
{
    use_database([](int fd, int i) {
        const off_t at = off_t{i * 77 % (DATABASE / PAGE)} * PAGE;
        CHECK(pwrite(fd, &i, sizeof(i), at) == sizeof(i));
        CHECK(fsync_range(fd, FDATASYNC, at, PAGE) == 0);
    });
}

/* With what was there already, and not for long. */
static void write_over()
{
    const int fd = open("database", O_RDWR);
    for (int at = 0; at < DATABASE; at += int{sizeof(data)})
        CHECK(write(fd, data, sizeof(data)) == sizeof(data));
    CHECK(ftruncate(fd, 100) == 0 && close(fd) == 0);
    make_database();
}

/* Somebody writes over its beginning again and again, until he has it no more. */
static void revoke_used_database()
{
    const int fd = change_database();
    const pid_t writer = in_child([=] {
        for (int at = 0; pwrite(fd, data, sizeof(data), at) == sizeof(data);)
            at = (at + int{sizeof(data)}) % (1 << 20);
    });
    sleep_a_moment(300);
    CHECK(fsync(fd) == 0 && revoke("database") == 0 && close(fd) == 0);
    expect_success(writer);
}

static void leave_to_system()
{
    change_database();
    sleep_a_moment(6000);
}

/* --- Those who expect an answer at once. --- */

static void make_file()
{
    const int fd = open("new", O_CREAT | O_RDWR, 0644);
    CHECK(write(fd, data, 4000) == 4000 && close(fd) == 0 && unlink("new") == 0);
}

static void append()
{
    const int fd = open("log", O_CREAT | O_WRONLY | O_APPEND, 0644);
    CHECK(write(fd, data, 100) == 100 && close(fd) == 0);
}

static void save()
{
    const int fd = open("text.new", O_CREAT | O_RDWR, 0644);
    CHECK(write(fd, data, 4000) == 4000 && fsync(fd) == 0 && close(fd) == 0);
    CHECK(rename("text.new", "text") == 0);
}

static void look()
{
    struct stat info;
    stat("database", &info);
}

static void read_from_disk()
{
    const int fd = open("text", O_RDONLY);
    void *page = mmap(nullptr, PAGE, PROT_READ, MAP_SHARED, fd, 0);
    if (page != MAP_FAILED) {
        msync(page, PAGE, MS_ASYNC | MS_INVALIDATE); /* now memory has none of it */
        munmap(page, PAGE);
    }
    read(fd, data, PAGE);
    close(fd);
}

/* The volume is suspended for that. */
static void hang_up()
{
    int master = -1, slave = -1;
    struct stat info;
    CHECK(openpty(&master, &slave, nullptr, nullptr, nullptr) == 0 && fstat(slave, &info) == 0);
    unlink("terminal");
    CHECK(mknod("terminal", S_IFCHR | 0666, info.st_rdev) == 0);
    const int fd = open("terminal", O_RDWR | O_NOCTTY);
    CHECK(revoke("terminal") == 0);
    CHECK(close(fd) == 0 && close(slave) == 0 && close(master) == 0);
}

static constexpr struct {
    const char *what;
    void (*deed)();
} errands[] = {
    {"makes a file", make_file}, {"appends", append},   {"saves", save}, {"looks", look},
    {"reads", read_from_disk},   {"hangs up", hang_up},
};
static constexpr int ERRANDS = sizeof(errands) / sizeof(errands[0]);

/* Of each errand, since when somebody waits for it, 0 for nobody, and how long one has taken. */
struct waits {
    int began[ERRANDS], longest[ERRANDS];
};
static waits *shared;

static void end_errand(int which)
{
    const int began = shared->began[which]; /* which may end just now */
    const int took = began ? milliseconds() - began : 0;
    shared->longest[which] = took > shared->longest[which] ? took : shared->longest[which];
    shared->began[which] = 0;
}

/* Until the others have ended, or for so long. */
static void work_beside(const char *what, void (*others)(), int limit)
{
    *shared = {};
    pid_t children[ERRANDS];
    const pid_t busy = in_child(others);
    for (int i = 0; i < ERRANDS; i++)
        children[i] = in_child([i] {
            for (;; sleep_a_moment(10)) {
                shared->began[i] = milliseconds();
                errands[i].deed();
                end_errand(i);
            }
        });
    if (limit) {
        sleep_a_moment(limit);
        end_child(busy);
    } else {
        expect_success(busy);
    }
    const int most = longest_wait(LONGEST_WAIT);
    for (int i = 0; i < ERRANDS; i++) {
        end_errand(i);
        end_child(children[i]);
        if (shared->longest[i] > most)
            print(what, ": who ", errands[i].what, " has waited for ", shared->longest[i], " ms");
        CHECK(shared->longest[i] <= most);
    }
}

static int work()
{
    set_longest_wait(longest_wait(LONGEST_WAIT));
    shared = static_cast<waits *>(
        mmap(nullptr, PAGE, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANON, -1, 0));
    work_beside("a long file", write_long_file, 2000);
    work_beside("a long file in memory", write_by_way_of_memory, 2000);
    work_beside("many files", make_many_files, 2000);
    make_database();
    write_over_beginning();
    work_beside("fsync", sync_file, 0);
    work_beside("msync", sync_memory, 0);
    work_beside("sync", sync_all, 0);
    work_beside("ftruncate", cut_off_end, 0);
    work_beside("fsync_range", sync_page, 0);
    work_beside("writing over", write_over, 0);
    revoke_used_database();
    set_file_delay(1);
    work_beside("the system", leave_to_system, 0);
    set_file_delay(30);
    return 0;
}

int main()
{
    return run_on_disk(work, MNT_LOG);
}
