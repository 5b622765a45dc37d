/*
 * Whatever somebody does with his terminals, signals and endings, others still get at the files of
 * the volume and can start programs.
 */
#include "children.h"
#include "on_disk.h"
#include "threads.h"
#include <fcntl.h>
#include <poll.h>
#include <pty.h>
#include <signal.h>
#include <spawn.h>
#include <stdio.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <time.h>
#include <unistd.h>

/* Did the child end, before long? */
static bool ends(pid_t pid, int milliseconds)
{
    int status;
    // Looks once every 20 ms: 50 times for 1000, a single time for 20. True also means that the
    // child has been reaped.
    for (; milliseconds > 0; milliseconds -= 20) {
        if (waitpid(pid, &status, WNOHANG) == pid)
            return true;
        sleep_milliseconds(20);
    }
    return false;
}

static void use_files()
{
    struct stat info;
    char name[20];
    snprintf(name, sizeof(name), "%d", getpid());
    CHECK(mkdir(name, 0755) == 0);
    CHECK(rmdir(name) == 0);
    // The node need not be there, so the result doesn't matter, only that the lookup comes back.
    stat("terminal", &info);
}

static constexpr char self[] = "/bin/hindrance_on_disk";
static constexpr const char *do_nothing[] = {self, "nothing", nullptr};
static constexpr const char *no_environment[] = {nullptr};

static void start_program()
{
    CHECK(setuid(7) == 0);
    // Returns only on failure. The negated string below is false, so that CHECK then fails.
    execve(self, do_nothing, no_environment);
    CHECK(!"the program starts");
}

/* Open until all who take part in a scene have ended. Who writes there says that it went wrong. */
static int helpers[2];

// Each open_terminal() overwrites it without closing the last one, so a loop must close it itself,
// as revoke_for_ever() does.
static int master;

/* A terminal that was opened by way of a node on the volume. */
static int open_terminal()
{
    int slave = -1;
    struct stat info;
    CHECK(openpty(&master, &slave, nullptr, nullptr, nullptr) == 0);
    CHECK(fstat(slave, &info) == 0);
    unlink("terminal");
    CHECK(mknod("terminal", S_IFCHR | 0666, info.st_rdev) == 0);
    const int fd = open("terminal", O_RDWR | O_NOCTTY);
    CHECK(fd >= 0);
    // Only now, so that the slave side stays open without a break. What is left is the opening by
    // way of the volume's node.
    close(slave);
    return fd;
}

// The caller must lead a session, or TIOCSCTTY fails. The reader gets a group of its own, which
// isn't the terminal's foreground, so read() brings SIGTTIN and stops it, unless `stop` arranges
// something else.
static void leave_reader_that_stops(void (*stop)(int))
{
    const int fd = open_terminal();
    CHECK(ioctl(fd, TIOCSCTTY, 0) == 0);
    const pid_t reader = in_child([fd, stop] {
        char text[20];
        setpgid(0, 0);
        stop(fd);
        read(fd, text, sizeof(text));
    });
    int status;
    CHECK(waitpid(reader, &status, WUNTRACED) == reader && WIFSTOPPED(status));
}

/* `cat &`, then `exit`. */
static void leave_background_reader()
{
    leave_reader_that_stops([](int) {});
}

/* Another thread takes the signal while the reader in the foreground sleeps. */
static void leave_stopped_threads()
{
    static thread stopper;
    leave_reader_that_stops([](int fd) {
        const auto stop_all = [](int) {
            sleep_milliseconds(50);
            kill(getpid(), SIGTSTP);
        };
        sigset_t signals = {};
        // Started before the signals are blocked, so that SIGTSTP can still reach this thread. The
        // reader blocks SIGTTOU too, or tcsetpgrp() from the background would stop it before it
        // ever sleeps in read().
        start_thread(&stopper, stop_all, 0);
        sigaddset(&signals, SIGTSTP);
        sigaddset(&signals, SIGTTOU);
        sigprocmask(SIG_BLOCK, &signals, nullptr);
        tcsetpgrp(fd, getpid());
    });
}

static void use_volume_for_ever()
{
    const int fd = open("long", O_RDWR | O_CREAT, 0600);
    static char text[60000];
    // Starts at 0 and cuts the file each time, so it never grows past 60000 bytes. A short write
    // ends the loop.
    while (lseek(fd, 0, SEEK_SET) == 0 && write(fd, text, sizeof(text)) == sizeof(text))
        ftruncate(fd, 0);
}

static void revoke_for_ever()
{
    for (;;) {
        const int fd = open_terminal();
        revoke("terminal");
        close(fd);
        close(master);
    }
}

static void revoke_between_signals()
{
    in_child(use_volume_for_ever);
    in_child(use_volume_for_ever);
    // The handler does nothing, but without one the first SIGALRM would end the process. The timer
    // fires every 10000 µs, 100 times a second.
    signal(SIGALRM, [](int) {});
    const itimerval often = {{0, 10000}, {0, 10000}};
    CHECK(setitimer(ITIMER_REAL, &often, nullptr) == 0);
    revoke_for_ever();
}

/* At moments that differ. */
static void stop_who_revokes()
{
    in_child(use_volume_for_ever);
    in_child(use_volume_for_ever);
    const pid_t revoker = in_child(revoke_for_ever);
    for (int i = 0; i < 30; i++) {
        kill(revoker, SIGSTOP);
        // If the files can't be used, the revoker stays stopped, so that hinder() meets the same
        // blockage. Otherwise it goes on for 10, 20 or 30 ms before the next stop.
        if (!ends(in_child(use_files), 1000))
            pause();
        kill(revoker, SIGCONT);
        sleep_milliseconds(10 + i % 3 * 10);
    }
}

/* When much is left to be read, the last close takes as long as the other side likes. */
static void close_slowly()
{
    static char text[600];
    int fd = open_terminal();
    for (int i = 0; i < 3; i++) {
        write(fd, text, sizeof(text));
        close(fd);
        fd = open("terminal", O_RDWR | O_NOCTTY);
    }
    CHECK(write(fd, text, sizeof(text)) == sizeof(text));
    // Parent and child share one opening, so whichever closes last has to wait for the reader.
    const pid_t closer = in_child([fd] { close(fd); });
    close(fd);
    sleep_milliseconds(100);
    // A closer that has already ended had nothing to wait for, and the scene shows nothing. The
    // byte makes hinder() read 1 instead of 0.
    if (ends(closer, 20))
        write(helpers[1], "", 1);
}

static void read_slowly()
{
    // A byte a second: the last 600 bytes alone would take ten minutes, far longer than hinder()
    // looks on.
    for (char c; read(master, &c, 1) == 1;)
        sleep_milliseconds(1000);
}

static void open_while_it_closes()
{
    close_slowly();
    in_child([] { open("terminal", O_RDWR | O_NOCTTY); });
    read_slowly();
}

static void revoke_while_it_closes()
{
    close_slowly();
    in_child([] { revoke("terminal"); });
    read_slowly();
}

/* What they do first is to wait for the other end of a FIFO. */
static void spawn_waiting_children()
{
    // Opening a FIFO to read waits for a writer, and none comes. The spawned child is thus held up
    // before it gets to the new program.
    static constexpr posix_spawn_file_actions_entry entry = {
        FAE_OPEN, 30, {.fae_path = vaddr_t("fifo")}, O_RDONLY, 0};
    const posix_spawn_file_actions_t actions = {1, 1, vaddr_t(&entry)};

    unlink("fifo");
    CHECK(mkfifo("fifo", 0666) == 0);
    CHECK(setuid(8) == 0);
    for (int i = 0; i < 20; i++)
        in_child([&actions] {
            posix_spawn(nullptr, self, &actions, nullptr, do_nothing, no_environment);
        });
    pause();
}

/* Each with a thread that waits for a child of vfork, which has no end. */
static void replace_waiting_threads()
{
    static thread waiter;

    CHECK(setuid(8) == 0);
    for (int i = 0; i < 20; i++)
        in_child([] {
            const auto wait = [](int) {
                if (vfork() == 0)
                    for (;;)
                        pause();
            };
            start_thread(&waiter, wait, 0);
            // Time for the other thread to get into vfork(), where it waits for a child that
            // neither ends nor starts a program. Then execve() has to get rid of that thread.
            sleep_milliseconds(50);
            execve(self, do_nothing, no_environment);
        });
    pause();
}

static constexpr struct {
    const char *what;
    void (*deed)();
} scenes[] = {
    {"a session ends whose terminal has a stopped reader", leave_background_reader},
    {"one whose reader was stopped by another thread", leave_stopped_threads},
    {"somebody revokes between signals", revoke_between_signals},
    {"who revokes is stopped", stop_who_revokes},
    {"a terminal is opened while it closes", open_while_it_closes},
    {"a terminal is revoked while it closes", revoke_while_it_closes},
    {"spawned children wait for a FIFO", spawn_waiting_children},
    {"programs replace threads that wait for children", replace_waiting_threads},
};

static int hinder()
{
    for (const auto &scene : scenes) {
        CHECK(pipe(helpers) == 0);
        const pid_t culprit = in_child([&scene] {
            // Makes the culprit leader of a new session and group: it can take a controlling
            // terminal, and kill(-culprit) reaches the children that stay in its group.
            setsid();
            scene.deed();
        });
        // Otherwise this process would itself keep the pipe open, and its end would never be seen.
        close(helpers[1]);
        sleep_milliseconds(500);
        bool others = true;
        for (int i = 0; i < 20 && others; i++) {
            others = ends(in_child(use_files), 1000) && ends(in_child(start_program), 1000);
            sleep_milliseconds(50);
        }
        kill(-culprit, SIGKILL);
        pollfd end = {helpers[0], POLLIN, 0};
        char complaint;
        // The pipe ends when the last process of the scene is gone, even a reader in its own
        // group, which the kill above doesn't reach. A byte instead of the end is a complaint from
        // close_slowly().
        const bool ended = ends(culprit, 10000) && poll(&end, 1, 10000) == 1 &&
                           read(helpers[0], &complaint, 1) == 0;
        close(helpers[0]);
        if (ended && others)
            continue;
        print(scene.what, ": ", ended ? "" : "it does not end; ", others ? "" : "others wait");
        _exit(1);
    }
    return 0;
}

int main(int argc, char **argv)
{
    return argc == 2 && strcmp(argv[1], "nothing") == 0 ? 0 : run_on_disk(hinder);
}
