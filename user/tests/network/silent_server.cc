/*
 * A file server that has still to get some data says nothing. Disks, descriptors, memory and new
 * programs are seen to as ever.
 */
#include "abi/quota.h"
#include "as_user.h"
#include "children.h"
#include "on_server.h"
#include "settings.h"
#include "sockets/rights.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <span>
#include <stdio.h>
#include <sys/mman.h>
#include <sys/swap.h>

extern "C" int syscall(int number, ...);

using text = char[40];
static constexpr text mark = "this has to be on the disk by and by";
static constexpr text urgent_mark = "and this at once";
static constexpr char LOCAL_PROGRAM[] = "/bin/overcommitted"; /* does nothing without a word */
static constexpr unsigned OWED = 8 << 20, BLOCK = 65536;

static int file_with_mark(const char *path, const text &mark = ::mark)
{
    const int fd = open(path, O_RDWR | O_CREAT | O_TRUNC, 0644);
    CHECK(write(fd, mark, sizeof(mark)) == sizeof(mark));
    return fd;
}

static bool is_on_disk(const text &mark = ::mark)
{
    static char sectors[65536];
    const int disk = open("/dev/rsd0c", O_RDONLY);
    bool found = false;
    for (int size; !found && (size = read(disk, sectors, sizeof(sectors))) > 0;)
        for (int at = 0; at < size; at += 512)
            found |= memcmp(sectors + at, mark, sizeof(mark)) == 0;
    close(disk);
    return found;
}

/* Nobody uses it any more, but it has not been written back. */
static void leave_changed_file()
{
    const int fd = open("mapped", O_RDWR | O_CREAT, 0644);
    CHECK(ftruncate(fd, 1) == 0);
    void *memory = mmap(nullptr, 1, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    close(fd);
    *static_cast<char *>(memory) = 'x';
    CHECK(munmap(memory, 1) == 0);
}

/* Whoever has a local file locked and loses it in a message gives the lock back. */
static bool lock_ends()
{
    lose(open("/locked", O_RDWR | O_CREAT | O_EXLOCK, 0644));
    for (int tries = 0; tries < 100; tries++) {
        const int again = open("/locked", O_RDWR | O_EXLOCK | O_NONBLOCK);
        if (again >= 0)
            return close(again) == 0 && unlink("/locked") == 0;
        poll(nullptr, 0, 100);
    }
    return false;
}

/* Pages that have to go to the server before anybody else can have them. */
static volatile char *owe_memory(const char *path, unsigned size)
{
    const int fd = open(path, O_RDWR | O_CREAT, 0644);
    CHECK(ftruncate(fd, size) == 0);
    auto *memory = static_cast<volatile char *>(
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    close(fd);
    for (unsigned at = 0; at < size; at += 8192)
        memory[at] = 'x';
    return memory;
}

static void want_more_than_there_is()
{
    static volatile char memory[100 << 20];
    for (unsigned at = 0; at < sizeof(memory); at += 8192)
        memory[at] = 1;
}

/* How it ended; -1: not within so many seconds. */
static int end_of(pid_t pid, int seconds)
{
    int status = -1;
    for (int tries = 10 * seconds; waitpid(pid, &status, WNOHANG) == 0; tries--) {
        if (tries == 0)
            return -1;
        poll(nullptr, 0, 100);
    }
    return status;
}

static void copy_program(const char *from, const char *to)
{
    static char bytes[65536];
    const int source = open(from, O_RDONLY), copy = open(to, O_WRONLY | O_CREAT, 0755);
    for (int size; (size = read(source, bytes, sizeof(bytes))) > 0;)
        CHECK(write(copy, bytes, size) == size);
    close(source);
    CHECK(close(copy) == 0);
}

static void run_program(const char *path)
{
    const char *const words[] = {"program", nullptr};
    execve(path, words, words + 1);
    CHECK(!"started");
}

static pid_t start_as_user(const char *program)
{
    return in_child([=] {
        CHECK(setuid(100) == 0);
        run_program(program);
    });
}

/* On its way to the next program, after some seconds, it closes a file that has changed. */
static pid_t start_and_close()
{
    return in_child([] {
        const int fd = open("closed", O_RDWR | O_CREAT | O_CLOEXEC, 0644);
        CHECK(write(fd, "changed", 7) == 7);
        poll(nullptr, 0, 3000);
        run_program(LOCAL_PROGRAM);
    });
}

/* After some seconds, a file that has changed is in a message that nobody reads. */
static pid_t start_and_lose()
{
    return in_child([] {
        const int fd = file_with_mark("lost");
        poll(nullptr, 0, 3000);
        lose(fd);
    });
}

/* Each of them has addresses where its data is to arrive. */
static void wait_for_data(int fd, std::span<pid_t> readers)
{
    static char data[BLOCK];
    off_t offset = 0;
    for (pid_t &reader : readers) {
        reader = in_child([=] { CHECK(pread(fd, data, BLOCK, offset) == BLOCK); });
        offset += BLOCK;
    }
}

static int mount_disk(const char *device, int flags = 0)
{
    ufs_mount_args args = {as_user_ptr(device)};
    return mount("ffs", "/disk", flags, &args, sizeof(args));
}

static int ask_for_quota(const char *key)
{
    constexpr int NUMBER = 473;
    quotactl_args args = {QUOTACTL_DEL, {std::uint32_t(reinterpret_cast<std::uintptr_t>(key))}};
    return syscall(NUMBER, "/disk", &args);
}

/* Meanwhile somebody waits for what he has to say of the volume, which is on the server. */
static void unmount_by_force(int (*call)(const char *words), int error)
{
    static constexpr text device = "/dev/sd0a";
    const int fd = file_with_mark("words", device), again = open("words", O_RDWR);
    void *words = mmap(nullptr, 1, PROT_READ, MAP_SHARED, again, 0);
    CHECK(mount_disk("/dev/sd0a") == 0);
    command("loss 1");
    const pid_t waiting =
        in_child([=] { CHECK(call(static_cast<const char *>(words)) == -1 && errno == error); });
    CHECK(end_of(waiting, 1) == -1);
    CHECK(unmount("/disk", MNT_FORCE) == 0);
    command("loss 0");
    expect_success(waiting);
    CHECK(munmap(words, 1) == 0 && close(fd) == 0 && close(again) == 0 && unlink("words") == 0);
}

/*
 * Meanwhile the system asks whether there is room for more records. Whoever ends waits for his to
 * be written, until there is no accounting any more.
 */
static void lose_accounting()
{
    const served_folder gone("/gone");
    CHECK(close(open("/gone/records", O_RDWR | O_CREAT, 0644)) == 0 && acct("/gone/records") == 0);
    command("loss 1");
    poll(nullptr, 0, 16000);
    const pid_t ending = in_child([] {});
    CHECK(end_of(ending, 1) == -1);
    const pid_t stopping = in_child([] { CHECK(acct(nullptr) == 0); });
    poll(nullptr, 0, 100);
    CHECK(end_of(in_child([] {}), 1) == 0);
    CHECK(unmount("/gone", MNT_FORCE) == 0);
    command("loss 0");
    expect_success(ending);
    expect_success(stopping);
    CHECK(unlink("records") == 0);
}

/* Others are still told what swap there is. */
static void look_for_swap()
{
    command("loss 1");
    const pid_t looking =
        in_child([] { CHECK(swapctl(SWAPCTL_ON, "nowhere", 0) == -1 && errno == ENOENT); });
    CHECK(end_of(looking, 1) == -1);
    for (const int question : {SWAPCTL_STATS, SWAPCTL_GETDUMPDEV})
        CHECK(end_of(in_child([=] {
                         static swapent answer;
                         CHECK(swapctl(question, &answer, 1) == 0);
                     }),
                     1) == 0);
    command("loss 0");
    expect_success(looking);
}

/* Not even the first of them has to wait for the server, nor those who wait for him. */
static void kill_who_waits()
{
    command("loss 1");
    pid_t waiting[4];
    for (pid_t &pid : waiting) {
        pid = in_child([&] {
            struct stat status;
            if (&pid == waiting) /* with the folder locked */
                open("unknown", O_RDONLY);
            else
                lstat(&pid == &waiting[1] ? "." : "unknown", &status);
            CHECK(!"answered");
        });
        CHECK(end_of(pid, 1) == -1);
    }
    for (const pid_t pid : {waiting[2], waiting[3]}) {
        int status = 0;
        CHECK(kill(pid, SIGSTOP) == 0 && waitpid(pid, &status, WUNTRACED) == pid);
        CHECK(WIFSTOPPED(status));
    }
    CHECK(kill(waiting[2], SIGCONT) == 0 && end_of(waiting[2], 1) == -1);
    for (int i = 3; i >= 0; i--)
        CHECK(kill(waiting[i], SIGKILL) == 0 && end_of(waiting[i], 20) == SIGKILL);
    command("loss 0");
}

/* While the folders are in use, and others want to rename, too. */
static void stop_who_renames()
{
    CHECK(mkdir("busy", 0755) == 0 && mkdir("other", 0755) == 0);
    pid_t users[7];
    for (pid_t &pid : users)
        pid = in_child([&] {
            for (;;)
                if (&pid != users) {
                    chmod("busy", 0755);
                } else {
                    mkdir("new", 0755);
                    rename("new", "busy");
                }
        });
    for (int delay = 0; delay < 20; delay++) {
        int status = 0;
        poll(nullptr, 0, delay);
        CHECK(kill(users[0], SIGSTOP) == 0 && waitpid(users[0], &status, WUNTRACED) == users[0]);
        CHECK(end_of(in_child([] {
                         CHECK(rename("other", "another") == 0 && rename("another", "other") == 0);
                     }),
                     5) == 0);
        CHECK(kill(users[0], SIGCONT) == 0);
    }
    for (const pid_t pid : users)
        CHECK(kill(pid, SIGKILL) == 0 && end_of(pid, 20) == SIGKILL);
    rmdir("new");
    CHECK(rmdir("busy") == 0 && rmdir("other") == 0);
}

static int use_both()
{
    mkdir("/disk", 0755);
    mknod("/dev/sd0a", S_IFBLK | 0600, 8 << 8);
    mknod("/dev/rsd0c", S_IFCHR | 0600, 8 << 8 | 2);
    unmount_by_force([](const char *device) { return mount_disk(device, MNT_UPDATE); }, ENOENT);
    unmount_by_force(ask_for_quota, EOPNOTSUPP);
    lose_accounting();
    look_for_swap();
    kill_who_waits();
    stop_who_renames();
    CHECK(mount_disk("/dev/sd0a") == 0);

    static pid_t readers[280];
    const int served = file_with_mark("file");
    leave_changed_file();
    volatile char *const owed = owe_memory("owed", OWED);
    const int unread = open("unread", O_RDWR | O_CREAT, 0644);
    CHECK(ftruncate(unread, sizeof(readers) / sizeof(*readers) * BLOCK) == 0);
    /* Its name and attributes are known there, but nothing of its contents. */
    copy_program(LOCAL_PROGRAM, "program");
    expect_success(
        in_child([] { CHECK(setuid(100) == 0 && access("/other/program", X_OK) == 0); }));
    pid_t waiting[20], closing[20];
    for (pid_t &pid : closing)
        pid = start_and_close();
    const pid_t losing = start_and_lose();
    poll(nullptr, 0, 1000);
    volatile char *const revoked = owe_memory("revoked", 1);
    mkdir("/memory", 0755);
    command("loss 1");
    const pid_t revoking = in_child([] { CHECK(revoke("revoked") == 0 || errno == EBUSY); });
    poll(nullptr, 0, 500);
    const pid_t mounting = in_child(
        [] { CHECK(mount("memfs", "/memory", 0, nullptr, 0) == 0 && unmount("/memory", 0) == 0); });
    CHECK(end_of(mounting, 5) == 0);
    /* Where the new name would be, only the server knows. */
    for (const char *name : {"/local", "/lost"})
        close(open(name, O_RDWR | O_CREAT, 0644));
    const pid_t renaming =
        in_child([] { CHECK(rename("/local", "unknown") == -1 && errno == EXDEV); });
    poll(nullptr, 0, 500);
    CHECK(end_of(in_child([] { CHECK(revoke("/lost") == 0); }), 5) == 0);
    for (pid_t &pid : waiting)
        pid = start_as_user("/other/program");
    poll(nullptr, 0, 3000);
    CHECK(end_of(start_as_user(LOCAL_PROGRAM), 10) == 0);
    const int greedy = end_of(in_child(want_more_than_there_is), 60);
    CHECK(WIFSIGNALED(greedy) && WTERMSIG(greedy) == SIGKILL);
    wait_for_data(unread, readers);
    poll(nullptr, 0, 40000); /* by now somebody waits for the server */
    const int local = file_with_mark("/disk/file");
    CHECK(!is_on_disk());
    poll(nullptr, 0, 70000);
    CHECK(is_on_disk());
    const int urgent = file_with_mark("/disk/urgent", urgent_mark);
    const pid_t syncing = in_child(sync);
    poll(nullptr, 0, 3000);
    CHECK(is_on_disk(urgent_mark));
    /* As few files as possible stay in memory, and then as many as before. */
    const int most = setting("kern.maxvnodes");
    change_setting("kern.maxvnodes", 1);
    CHECK(change_setting("kern.maxvnodes", most) == 0);
    expect_success(losing);
    CHECK(lock_ends());
    command("loss 0");

    expect_success(syncing);
    expect_success(revoking);
    expect_success(renaming);
    CHECK(unlink("/local") == 0 && unlink("/lost") == 0);
    CHECK(munmap(const_cast<char *>(revoked), 1) == 0);
    for (const pid_t pid : waiting)
        expect_success(pid);
    for (const pid_t pid : closing)
        expect_success(pid);
    for (const pid_t pid : readers)
        expect_success(pid);
    CHECK(munmap(const_cast<char *>(owed), OWED) == 0);
    for (const int fd : {served, local, urgent, unread})
        close(fd);
    CHECK(unlink("file") == 0 && unlink("mapped") == 0 && unlink("lost") == 0 &&
          unlink("owed") == 0 && unlink("program") == 0 && unlink("unread") == 0 &&
          unlink("closed") == 0 && unlink("revoked") == 0 && unlink("/disk/file") == 0 &&
          unlink("/disk/urgent") == 0 && unmount("/disk", 0) == 0);
    return failed_checks;
}

int main()
{
    return run_on_server(use_both);
}
