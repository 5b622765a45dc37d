/*
 * Everything at once: files on two disks and on a server, connections over wires that lose one
 * packet in a hundred, programs that come and go, random calls, and less memory than all of them
 * want. Somebody pulls the second disk out and puts it back, and the power may fail at any moment;
 * see tests/day_test. Between times of work nothing happens for minutes.
 */
#define main random_calls
#include "processes/random_calls.cc"
#undef main

#include "abi/disklabel.h"
#include "abi/usb.h"
#include "network/wire_stream.h"
#include "on_server.h"
#include <dirent.h>
#include <fcntl.h>
#include <stdio.h>
#include <sys/mman.h>
#include <sys/swap.h>

/* From the server's folder. */
static struct {
    unsigned start; /* how often the system has started */
    unsigned seed;
    unsigned seconds; /* after which no work begins */
    unsigned work;    /* the longest, in seconds */
    unsigned pause;   /* the longest, in minutes */
} plan;

static long long work_ends;
static unsigned *last_number; /* of a file; all processes count together */

static long long seconds_now()
{
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return time.tv_sec;
}

/* Files of which the console tells how much is safe; tests/day_test looks for it. */
struct kept_file {
    unsigned number, words;
    char path[40];
};

static void choose_path(kept_file &file, const char *place, unsigned number)
{
    file.number = number;
    snprintf(file.path, sizeof(file.path), "/%s/kept/%u", place, number);
}

static void remove_kept(kept_file &file, const char *place)
{
    print("gives up ", place, " ", file.number);
    unlink(file.path);
    file = {};
}

/* Half of what an earlier start has left there. */
static void remove_old(const char *place)
{
    char path[20];
    snprintf(path, sizeof(path), "/%s/kept", place);
    mkdir(path, 0755);
    DIR *folder = opendir(path);
    while (const dirent *entry = folder ? readdir(folder) : nullptr) {
        kept_file old;
        choose_path(old, place, unsigned(strtoul(entry->d_name, nullptr, 10)));
        if (old.number != 0 && random_below(2))
            remove_kept(old, place);
    }
    if (folder)
        closedir(folder);
}

/* True when the whole file is safe. */
static bool append_and_sync(kept_file &file, const char *place)
{
    static unsigned words[16384];
    const unsigned count = 1 + random_below(random_below(3) ? 700 : sizeof(words) / 4);
    const int fd = open(file.path, O_RDWR | O_CREAT, 0644);
    if (fd < 0)
        return false;
    for (unsigned i = 0; i < count; i++)
        words[i] = file.number * 2654435761u + file.words + i;
    bool good = pwrite(fd, words, count * 4, file.words * 4) == int(count * 4);
    if (good) {
        file.words += count;
        if (random_below(2)) {
            good = fsync(fd) == 0;
            if (good)
                print("kept ", place, " ", file.number, " ", file.words * 4);
        }
    }
    const int error = errno;
    close(fd);
    errno = error;
    return good;
}

/* Until work ends, or the disk is gone: then the answer is false. */
static bool keep_files(const char *place)
{
    kept_file files[8] = {};

    remove_old(place);
    while (seconds_now() < work_ends) {
        kept_file &file = files[random_below(8)];
        if (file.number == 0)
            choose_path(file, place, __atomic_add_fetch(last_number, 1, __ATOMIC_RELAXED));
        if (file.words > 60000 || random_below(10) == 0) {
            remove_kept(file, place);
        } else if (!append_and_sync(file, place)) {
            if (errno != ENOSPC)
                return false;
            remove_kept(file, place);
        }
    }
    return true;
}

static bool mount_disk(unsigned unit, const char *path)
{
    char device[] = "/dev/sd0a";
    device[7] = char('0' + unit);
    mkdir(path, 0755);
    mknod(device, S_IFBLK | 0600, 8 << 8 | unit * MAXPARTITIONS);
    ufs_mount_args args = {as_user_ptr(device)};
    return mount("ffs", path, MNT_LOG, &args, sizeof(args)) == 0;
}

/* It is pulled out once, and comes back. */
static void use_second_disk()
{
    const long long end = work_ends;

    CHECK(mount_disk(1, "/second"));
    const pid_t hand = in_child([] {
        sleep_a_moment(int(random_below(plan.work * 1000)));
        print("pull the plug");
    });
    work_ends += 600;
    CHECK(!keep_files("second"));
    expect_success(hand);
    work_ends = end;
    struct stat info;
    CHECK(stat("/dev/sd1a", &info) == 0); /* the node is in use, though its disk is gone */
    if (unmount("/second", 0) != 0)
        CHECK(unmount("/second", MNT_FORCE) == 0);
    print("plug it in");
    while (!mount_disk(1, "/second"))
        sleep_a_moment(100);
    CHECK(keep_files("second"));
    CHECK(unmount("/second", 0) == 0);
}

static void run(const char *program, const char *argument)
{
    expect_success(in_child([=] {
        const char *const words[] = {program, argument, nullptr};
        execve(program, words, words + 2);
        _exit(1);
    }));
}

static void let_crowd_in(const char *folder)
{
    mkdir(folder, 0755);
    CHECK(chdir(folder) == 0);
    mkdir("shared", 0755);
    while (seconds_now() < work_ends) {
        char text[40];
        const int length = snprintf(text, sizeof(text), "%u 3 60 1\n", random_below(1000000));
        const int fd = open("plan", O_RDWR | O_CREAT | O_TRUNC, 0644);
        const bool good = write(fd, text, length) == length;
        close(fd);
        if (good)
            run("/bin/crowd", "1");
    }
}

static void start_programs()
{
    static constexpr const char *programs[] = {"/bin/threads", "/bin/fifos", "/bin/local_streams",
                                               "/bin/signals"};
    mkdir("/cores", 0755);
    CHECK(mount("memfs", "/cores", 0, nullptr, 0) == 0 && chdir("/cores") == 0);
    while (seconds_now() < work_ends)
        run(programs[random_below(sizeof(programs) / sizeof(*programs))], "1");
    CHECK(chdir("/") == 0 && unmount("/cores", 0) == 0);
}

static void talk()
{
    while (seconds_now() < work_ends) {
        there_and_back(connect_to_far_end(ECHO_PORT), 1 + long(random_below(200000)), 1);
        greeted();
    }
}

/* An ordinary user's programs, which go with all that they have started. */
static void make_random_calls()
{
    CHECK(mount("memfs", "/tmp", 0, nullptr, 0) == 0);
    while (seconds_now() < work_ends) {
        const unsigned seed = random_number();
        const pid_t pid = started(fork());
        if (pid == 0) {
            random_state = seed;
            make_calls(false);
        }
        for (int i = 0; i < WAKEUPS; i++) {
            sleep_a_moment(100);
            kill(pid, SIGUSR1);
        }
        expect_success(in_child([] {
            CHECK(setuid(1000) == 0);
            kill(-1, SIGKILL);
        }));
        CHECK(waitpid(pid, nullptr, 0) == pid);
    }
    CHECK(unmount("/tmp", MNT_FORCE) == 0);
}

/* Sometimes more than there is. Then the kernel may end the process, but what it reads is right. */
static void need_memory()
{
    while (seconds_now() < work_ends) {
        const unsigned pages = ((30 + random_below(100)) << 20) / PAGE;
        const pid_t pid = in_child([=] {
            auto *memory = static_cast<unsigned *>(
                mmap(nullptr, pages * PAGE, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0));
            unsigned used = 0;
            for (unsigned round = 0; round < 2; round++)
                for (unsigned i = 0; i < pages && seconds_now() < work_ends; i++) {
                    unsigned &word = memory[i * (PAGE / 4) + i % (PAGE / 4)];
                    CHECK(word == (i < used ? i : 0));
                    word = i;
                    used += i == used;
                }
        });
        int status = -1;
        CHECK(waitpid(pid, &status, 0) == pid);
        CHECK(status == 0 || (WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL));
        sleep_a_moment(1000);
    }
}

static constexpr void (*deeds[])() = {
    [] { CHECK(keep_files("disk")); },
    [] { CHECK(keep_files("server")); },
    use_second_disk,
    [] { let_crowd_in("/disk/crowd"); },
    [] { let_crowd_in("/server/crowd"); },
    start_programs,
    talk,
    make_random_calls,
    need_memory,
};
static constexpr int DEEDS = sizeof(deeds) / sizeof(*deeds);

static void work()
{
    pid_t workers[DEEDS];

    work_ends = seconds_now() + 1 + random_below(plan.work);
    for (int i = 0; i < DEEDS; i++) {
        const unsigned seed = random_number();
        workers[i] = in_child([=] {
            random_state = seed;
            deeds[i]();
            print("deed ", i, " ends ", seconds_now() - work_ends, " s late");
        });
    }
    for (int i = 0; i < DEEDS; i++) {
        int status = -1;
        CHECK(waitpid(workers[i], &status, 0) == workers[i]);
        if (status != 0) {
            print("deed ", i, " ends with ", status);
            failed_checks++;
        }
    }
}

/* Without encryption, which would take most of the time. */
static void start_swapping()
{
    int path[CTL_MAXNAME];
    sysctlnode node;
    const int length = find_setting("vm.swap_encrypt", path, &node);
    constexpr bool encrypt = false;
    CHECK(sysctl(path, length, nullptr, nullptr, &encrypt, sizeof(encrypt)) == 0);
    mknod("/dev/sd0b", S_IFBLK | 0600, 8 << 8 | 1);
    CHECK(swapctl(SWAPCTL_ON, "/dev/sd0b", 0) == 0);
}

/* Devices came and went, and the kernel keeps the news for whoever reads them. */
static void read_usb_events()
{
    usb_event event;
    mknod("/dev/usb", S_IFCHR | 0600, 45 << 8 | 255);
    const int fd = open("/dev/usb", O_RDONLY | O_NONBLOCK);
    CHECK(fd >= 0);
    while (read(fd, &event, sizeof(event)) == int(sizeof(event))) {
    }
    close(fd);
}

static void busy_day(unsigned round)
{
    set_longest_wait(30000); /* the server is another machine's, and disks have much to do */
    const served_folder server("/server");
    const int fd = open("/server/plan", O_RDONLY);
    CHECK(read(fd, &plan, sizeof(plan)) == sizeof(plan));
    close(fd);
    random_state = (plan.seed * 1000 + plan.start * 10 + round) * 2654435761u | 1;
    last_number = static_cast<unsigned *>(
        mmap(nullptr, PAGE, PROT_READ | PROT_WRITE, MAP_ANON | MAP_SHARED, -1, 0));
    *last_number = plan.start << 20 | round << 16;

    const long long begin = seconds_now();
    command("loss 100");
    CHECK(mount_disk(0, "/disk"));
    start_swapping();
    do {
        work();
        print("at work for ", seconds_now() - begin, " s");
        wait_minutes(int(random_below(plan.pause + 1)));
    } while (seconds_now() - begin < plan.seconds && failed_checks == 0);
    CHECK(swapctl(SWAPCTL_OFF, "/dev/sd0b", 0) == 0);
    CHECK(unmount("/disk", 0) == 0);
    command("loss 0");
    read_usb_events();
}

int main(int, char **argv)
{
    const both_wires wires;
    busy_day(unsigned(argv[1][0] - '0'));
    forget_connections(); /* that with the server, too */
    return failed_checks != 0;
}
