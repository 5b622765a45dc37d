/*
 * The first process. It makes the root writable, has the kernel swap to the root's disk, gives the
 * machine the address by which it talks to itself, tells the kernel how many pseudo-terminals there
 * are, keeps a shell running on the console, and collects every process whose parent has ended. It
 * never ends itself.
 */
#include <dirent.h>
#include <err.h>
#include <errno.h>
#include <fcntl.h>
#include <net/if.h>
#include <netinet/in.h>
#include <signal.h>
#include <stdio.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/swap.h>
#include <sys/sysctl.h>
#include <sys/wait.h>
#include <termios.h>
#include <time.h>
#include <unistd.h>

/*
 * Anew for each shell: when the last one ended, its terminal was taken from all who had it open.
 * What /dev/console stands for may be redirected to another terminal, and has nothing to read then.
 */
static void open_console()
{
    for (int fd = 0; fd <= 2; fd++)
        close(fd);
    revoke("/dev/console"); /* who opened it by this name would get some of what is typed */
    if (open("/dev/constty", O_RDWR | O_NOCTTY) == 0 ||
        open("/dev/console", O_RDWR | O_NOCTTY) == 0) {
        dup(0);
        dup(0);
    }
    /* Who pastes a long text waits while nobody reads it. */
    termios settings;
    if (tcgetattr(0, &settings) == 0) {
        settings.c_iflag |= IXOFF;
        tcsetattr(0, TCSANOW, &settings);
    }
}

/* Terminals that are opened from now on take a key or a certificate that is pasted as one line. */
static void take_long_lines()
{
    const int longest = 4096;
    int path[CTL_MAXNAME];
    sysctlnode setting;

    const int length = find_setting("kern.tty.qsize", path, &setting);
    if (length != -1)
        sysctl(path, length, nullptr, nullptr, &longest, sizeof(longest));
}

/* A server has a descriptor for each customer, and few ask for more than they start with. */
static void allow_open_files()
{
    constexpr std::uint64_t usual = 1024;
    rlimit limit;

    if (getrlimit(RLIMIT_NOFILE, &limit) != 0)
        return;
    limit.rlim_cur = limit.rlim_max < usual ? limit.rlim_max : usual;
    setrlimit(RLIMIT_NOFILE, &limit);
}

/* Without a shell, somebody at the console can still put things right: by one program at a time. */
[[noreturn]] static void take_command(const char *const *environment)
{
    static constexpr char BLANKS[] = " \t\n";
    static constexpr unsigned MOST = 64;
    char line[1024], path[sizeof(line) + 5];
    const char *words[MOST + 1] = {};

    fprintf(stderr, "init: one command instead, such as chmod 755 /bin/sh: ");
    const ssize_t length = read(0, line, sizeof(line) - 1);
    line[length > 0 ? length : 0] = '\0';
    char *at = line + strspn(line, BLANKS);
    for (unsigned count = 0; *at != '\0' && count < MOST; count++) {
        words[count] = at;
        at += strcspn(at, BLANKS);
        if (*at != '\0')
            *at++ = '\0';
        at += strspn(at, BLANKS);
    }
    if (!words[0])
        _exit(0);
    strcpy(path, "/bin/");
    strcpy(path + (strchr(words[0], '/') ? 0 : 5), words[0]);
    execve(path, words, environment);
    err(1, "%s", path);
}

/* `broken`: the last one came no further than its start. */
static pid_t start_shell(bool broken)
{
    const pid_t child = fork();
    if (child != 0)
        return child;

    /* A session of its own, so that ^C and ^Z work. */
    setsid();
    ioctl(0, TIOCSCTTY, 0);
    const bool at_home = chdir("/root") == 0;
    static constexpr const char *arguments[] = {"sh", nullptr};
    const char *const environment[] = {"PATH=/bin:/sbin", "USER=root", "TERM=vt100",
                                       at_home ? "HOME=/root" : "HOME=/", nullptr};
    if (!broken) {
        execve("/bin/sh", arguments, environment);
        warn("/bin/sh");
    }
    take_command(environment);
}

/* A shell ends so if its file is damaged, as after a copy that found no room. */
static bool is_broken(int status)
{
    const int signal = WIFSIGNALED(status) ? WTERMSIG(status) : 0;
    return signal == SIGABRT || signal == SIGILL || signal == SIGBUS || signal == SIGSEGV;
}

/* What the last shell left behind took all places, and without a new one nobody could end it. */
static void make_room()
{
    const timespec pause = {.tv_sec = 1};

    kill(-1, SIGKILL);
    nanosleep(&pause, nullptr);
    while (waitpid(-1, nullptr, WNOHANG) > 0)
        continue;
}

/* How it ends. Nobody else could continue it, if somebody there types `kill -STOP $$`. */
static int wait_for(pid_t shell)
{
    for (;;) {
        int status;
        const pid_t child = waitpid(-1, &status, WUNTRACED);
        if (child == -1 && errno == ECHILD)
            return 0;
        if (child != shell)
            continue;
        if (!WIFSTOPPED(status))
            return status;
        kill(shell, SIGCONT);
    }
}

/* That of a server is writable already. */
static void make_root_writable()
{
    static statvfs root;
    if (getvfsstat(&root, sizeof(root), MNT_WAIT) > 0 && !(root.f_flag & MNT_RDONLY))
        return;
    if (mount_volume(nullptr, "/", MNT_UPDATE) != 0)
        warn("the root stays read-only");
}

/* By the linker: where the program's text and its data begin. */
extern "C" const char __executable_start, _fdata;

/* Up to the next gap. */
static void lock_pages(std::uintptr_t address)
{
    static constexpr unsigned PAGE = 8192;
    while (mlock(reinterpret_cast<const void *>(address), 1) == 0)
        address += PAGE;
}

/*
 * Without this process the system ends, so nothing of it may get lost with a disk that is swapped
 * to. Of the stack it needs the last pages only.
 */
static void stay_in_memory()
{
    static constexpr unsigned ROOM = 4096;
    const char on_stack = 0;

    lock_pages(reinterpret_cast<std::uintptr_t>(&__executable_start));
    lock_pages(reinterpret_cast<std::uintptr_t>(&_fdata));
    lock_pages(reinterpret_cast<std::uintptr_t>(&on_stack) - ROOM);
}

/*
 * To the root's disk, if it has room for that. What the disk is called is in machdep.root_device.
 */
static void add_swap()
{
    static constexpr int SETTING[] = {CTL_MACHDEP, 3};
    char path[24] = "/dev/";
    std::size_t length = sizeof(path) - 7;

    if (sysctl(SETTING, 2, path + 5, &length, nullptr, 0) != 0)
        return;
    strcpy(path + strlen(path), "b");
    if (swapctl(SWAPCTL_ON, path, 0) != 0 && errno != ENOENT && errno != ENXIO)
        warn("%s", path);
}

/* The kernel keeps some pseudo-terminals for the superuser, if it knows how many /dev has. */
static void count_terminals()
{
    static constexpr int SETTING[] = {CTL_KERN, 55};
    int pairs = 0;

    if (DIR *devices = opendir("/dev")) {
        while (const dirent *device = readdir(devices))
            pairs += strncmp(device->d_name, "pty", 3) == 0;
        closedir(devices);
    }
    if (sysctl(SETTING, 2, nullptr, nullptr, &pairs, sizeof(pairs)) != 0)
        warn("kern.maxptys");
}

static void set_up_loopback()
{
    in_alias_request alias = {
        .ifra_name = "lo0",
        .ifra_addr = {.sin_len = sizeof(sockaddr_in), .sin_family = AF_INET},
        .ifra_mask = {.sin_len = sizeof(sockaddr_in), .sin_family = AF_INET},
    };
    alias.ifra_addr.sin_addr.s_addr = INADDR_LOOPBACK;
    alias.ifra_mask.sin_addr.s_addr = 0xff000000;

    const int network = socket(AF_INET, SOCK_DGRAM, 0);
    if (network == -1 || ioctl(network, IFIOC_ADDALIAS, &alias) != 0)
        warn("127.0.0.1");
    close(network);
}

int main()
{
    if (getpid() != 1)
        errx(2, "only the kernel starts this, and once");
    allow_open_files();
    take_long_lines();
    open_console();
    stay_in_memory();
    make_root_writable();
    add_swap();
    set_up_loopback();
    count_terminals();

    bool broken = false;
    for (int last = 0;; open_console()) {
        /* The next one has the same prompt, but not the same folder. */
        if (WIFSIGNALED(last))
            warnx("signal %d has ended the shell: here is a new one", WTERMSIG(last));
        timespec start, end;
        clock_gettime(CLOCK_MONOTONIC, &start);
        pid_t shell;
        while ((shell = start_shell(broken)) == -1) {
            warn("no shell can start, so all other processes end");
            make_room();
        }
        last = wait_for(shell);

        /* A shell that ends at once must not keep the system busy. */
        clock_gettime(CLOCK_MONOTONIC, &end);
        broken = end.tv_sec - start.tv_sec < 2 && is_broken(last);
        if (end.tv_sec - start.tv_sec < 2) {
            const timespec pause = {.tv_sec = 1};
            nanosleep(&pause, nullptr);
        }
    }
}
