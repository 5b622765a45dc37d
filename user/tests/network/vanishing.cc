/*
 * Files that go away under those who use them: revoked, unmounted, renamed or out of reach. The
 * users must get an answer, and nothing may be left behind.
 */
#include "abi/sysctl.h"
#include "children.h"
#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <stdio.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/sysctl.h>
#include <sys/wait.h>
#include <unistd.h>

static char buffer[2000];

static void make_file(const char *path)
{
    const int fd = open(path, O_RDWR | O_CREAT, 0644);
    CHECK(fd >= 0 && write(fd, "text", 4) == 4);
    close(fd);
}

/* In a read, in a write, in an open, and polling. */
static void revoke_fifo()
{
    mkfifo("fifo", 0600);
    mkfifo("lonely", 0600);
    const int both = open("fifo", O_RDWR);
    const pid_t sleepers[] = {
        in_child([both] { CHECK(read(both, buffer, 10) == 0); }),
        in_child([] { CHECK(open("lonely", O_RDONLY) == -1); }),
        in_child([] { CHECK(open("lonely", O_RDONLY) == -1); }),
        in_child([both] {
            pollfd entry = {both, POLLIN, 0};
            CHECK(poll(&entry, 1, -1) == 1);
        }),
    };
    sleep_a_moment(50);
    CHECK(revoke("fifo") == 0 && revoke("lonely") == 0);
    for (pid_t pid : sleepers)
        expect_success(pid);
    CHECK(write(both, "x", 1) == -1);
    close(both);

    /* The name is as good as new. */
    const int in = open("fifo", O_RDONLY | O_NONBLOCK), out = open("fifo", O_WRONLY);
    CHECK(write(out, "x", 1) == 1 && read(in, buffer, 10) == 1);
    close(in);
    const pid_t writer = in_child([out] {
        signal(SIGPIPE, SIG_IGN);
        CHECK(write(out, buffer, sizeof(buffer)) == -1);
    });
    expect_success(writer);
    close(out);
    CHECK(unlink("fifo") == 0 && unlink("lonely") == 0);
}

static void revoke_file()
{
    struct stat st;
    make_file("file");
    const int fd = open("file", O_RDWR);
    CHECK(revoke("file") == 0);
    CHECK(read(fd, buffer, 4) <= 0 && write(fd, "x", 1) == -1 && fstat(fd, &st) == -1);
    CHECK(close(fd) == 0);
    CHECK(stat("file", &st) == 0 && st.st_size == 4 && unlink("file") == 0);
}

/* While others ask how much is in a FIFO, and move a file from one directory to another. */
static void revoke_in_use()
{
    static constexpr const char *names[] = {"from", "to", "fifo"};
    mkfifo("fifo", 0600);
    mkdir("from", 0755);
    mkdir("to", 0755);
    make_file("from/file");
    pid_t pids[4];
    for (int i = 0; i < 3; i++)
        pids[i] = in_child([i] {
            for (;;)
                revoke(names[i]);
        });
    pids[3] = in_child([] {
        for (int count;;) {
            const int fd = open("fifo", O_RDWR);
            while (ioctl(fd, FIONREAD, &count) == 0)
                ;
            close(fd);
        }
    });
    for (int round = 0; round < 1000; round++) {
        rename("from/file", "to/file");
        rename("to/file", "from/file");
    }
    for (const pid_t pid : pids)
        end_child(pid);
    CHECK((unlink("from/file") == 0) != (unlink("to/file") == 0));
    CHECK(rmdir("from") == 0 && rmdir("to") == 0 && unlink("fifo") == 0);
}

/* Somebody is inside, with a file and a directory open. */
static void unmount_in_use()
{
    struct stat st;
    mkdir("mount", 0755);
    for (int round = 0; round < 10; round++) {
        CHECK(mount("memfs", "mount", 0, nullptr, 0) == 0);
        CHECK(chdir("mount") == 0 && mkdir("d", 0755) == 0 && chdir("d") == 0);
        make_file("file");
        const int fd = open("file", O_RDWR), directory = open("..", O_RDONLY);
        CHECK(unmount("../../mount", 0) == -1 && errno == EBUSY);
        CHECK(read(fd, buffer, 10) == 4);
        const pid_t looking = in_child([&st] {
            while (stat("/tmp/v/mount/d/file", &st) == 0 || errno != ENOENT) {
            }
        });
        sleep_a_moment(round);
        CHECK(unmount("/tmp/v/mount", MNT_FORCE) == 0);
        expect_success(looking);
        CHECK(lseek(fd, 0, SEEK_SET) <= 0 && read(fd, buffer, 10) <= 0 && write(fd, "x", 1) == -1);
        CHECK(fstat(fd, &st) == -1 && stat("file", &st) == -1 && stat("..", &st) == -1);
        CHECK(open("new", O_RDWR | O_CREAT, 0644) == -1 && get_directory(buffer, 1000) == -1);
        CHECK(fchdir(directory) == -1);
        CHECK(close(fd) == 0 && close(directory) == 0 && chdir("/tmp/v") == 0);
    }
    CHECK(rmdir("mount") == 0);
}

/* Directories change places while others walk through them. */
static void rename_under_lookups()
{
    constexpr int walkers = 2;
    pid_t pids[walkers + 1];
    mkdir("a", 0755);
    mkdir("a/b", 0755);
    mkdir("a/b/c", 0755);
    mkdir("x", 0755);
    make_file("a/b/c/file");
    for (int i = 0; i < walkers; i++)
        pids[i] = in_child([i] {
            static constexpr const char *paths[] = {"a/b/c/file", "x/b/c/../c/file",
                                                    "a/b/../../x/b/c/file"};
            struct stat st;
            int found = 0;
            for (int round = 0; round < 1000; round++) {
                if (stat(paths[(round + i) % 3], &st) == 0) {
                    CHECK(st.st_size == 4);
                    found++;
                } else {
                    CHECK(errno == ENOENT);
                }
                if (round % 50 == 0 && chdir(round % 100 ? "/tmp/v" : "a/b/c") == 0)
                    CHECK(get_directory(buffer, sizeof(buffer)) > 0 || errno == ENOENT);
                chdir("/tmp/v");
            }
            CHECK(found > 0);
        });
    pids[walkers] = in_child([] {
        for (int round = 0; round < 700; round++)
            CHECK(rename("a/b", "x/b") == 0 && rename("x/b", "a/b") == 0);
    });
    for (pid_t pid : pids)
        expect_success(pid);
    CHECK(unlink("a/b/c/file") == 0 && rmdir("a/b/c") == 0 && rmdir("a/b") == 0);
    CHECK(rmdir("a") == 0 && rmdir("x") == 0);
}

static bool same_directory(const char *a, const char *b)
{
    struct stat first, second;
    return stat(a, &first) == 0 && stat(b, &second) == 0 && first.st_ino == second.st_ino &&
           first.st_dev == second.st_dev;
}

/* From far below, and with a directory from outside, there is no way out of a root. */
static void stay_in_root()
{
    constexpr int levels = 600;
    mkdir("jail", 0755);
    make_file("outside");
    const int outside = open(".", O_RDONLY);
    const pid_t pid = in_child([outside] {
        struct stat st;
        CHECK(chdir("jail") == 0);
        for (int i = 0; i < levels; i++)
            CHECK(mkdir("d", 0755) == 0 && chdir("d") == 0);
        const int deep = open(".", O_RDONLY);
        CHECK(chroot("/tmp/v/jail") == 0);
        CHECK(fchdir(outside) == -1 && errno == EPERM);
        CHECK(fchdir(deep) == 0);
        for (int i = 0; i < levels + 10; i++)
            CHECK(chdir("..") == 0);
        CHECK(same_directory(".", "/") && stat("outside", &st) == -1 && stat("d", &st) == 0);
        CHECK(stat("/../../outside", &st) == -1 && stat("d/../../outside", &st) == -1);

        /* Another root further down: what was the way up is outside now. */
        CHECK(mkdir("inner", 0755) == 0 && fchdir(deep) == 0 && chroot("/inner") == 0);
        CHECK(same_directory(".", "/") && same_directory("..", "/"));
        CHECK(fchdir(deep) == -1 && errno == EPERM);
    });
    expect_success(pid);
    close(outside);

    CHECK(chdir("jail") == 0 && rmdir("inner") == 0);
    for (int i = 0; i < levels; i++)
        CHECK(chdir("d") == 0);
    for (int i = 0; i < levels; i++)
        CHECK(chdir("..") == 0 && rmdir("d") == 0);
    CHECK(chdir("..") == 0 && rmdir("jail") == 0 && unlink("outside") == 0);
}

static int set_vnodes(int number)
{
    const int name[] = {1, 5}; /* kern.maxvnodes */
    int old = 0;
    std::size_t size = sizeof(old);
    CHECK(sysctl(name, 2, &old, &size, &number, sizeof(number)) == 0);
    return old;
}

/* More files than there are vnodes for. */
static void few_vnodes()
{
    constexpr int files = 150;
    char name[] = "f000";
    auto for_each = [&name](auto deed) {
        for (int i = 0; i < files; i++) {
            name[1] = char('0' + i / 100);
            name[2] = char('0' + i / 10 % 10);
            name[3] = char('0' + i % 10);
            deed();
        }
    };
    const int normal = set_vnodes(40);
    for_each([&name] { make_file(name); });
    pid_t pids[3];
    for (pid_t &pid : pids)
        pid = in_child([for_each, &name] {
            struct stat st;
            for (int round = 0; round < 3; round++)
                for_each([&] { CHECK(stat(name, &st) == 0 && st.st_size == 4); });
        });
    for (pid_t pid : pids)
        expect_success(pid);
    for_each([&name] { CHECK(unlink(name) == 0); });
    set_vnodes(normal);
}

int main()
{
    CHECK(mkdir("/tmp/v", 0755) == 0 && chdir("/tmp/v") == 0);
    revoke_fifo();
    revoke_file();
    revoke_in_use();
    unmount_in_use();
    rename_under_lookups();
    stay_in_root();
    few_vnodes();
    CHECK(chdir("/") == 0 && rmdir("/tmp/v") == 0);
    return failed_checks != 0;
}
