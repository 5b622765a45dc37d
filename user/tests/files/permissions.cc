/*
 * Who may do what: the same questions, asked by the superuser and by an ordinary user, about
 * themselves and about processes of others.
 */
#include "abi/fileinfo.h"
#include "check.h"
#include <errno.h>
#include <grp.h>
#include <initializer_list>
#include <netinet/in.h>
#include <signal.h>
#include <sys/module.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/sysctl.h>
#include <sys/time.h>
#include <sys/timex.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

extern "C" {
int __setlogin(const char *name);
}

constexpr uid_t USER = 1000, STRANGER = 2000;
constexpr int NOT_ASKED = -1; /* it would be done */

/* Processes to ask about; they do nothing. */
static pid_t sibling;  /* of the ordinary user */
static pid_t stranger; /* of somebody else, in the same session */
static pid_t outsider; /* the same, in a session of its own */
static pid_t servant;  /* of the superuser, acting for the ordinary user */

// Has to wrap the system call directly, since a later call may overwrite errno. Anything but -1
// counts as success, so a new descriptor from socket gives 0 as well.
static int error_of(int result)
{
    return result == -1 ? errno : 0;
}

// A fork that fails gives its errno, and waitpid is not called then. Otherwise the child ends at
// once and is reaped, so nothing is left behind.
static int fork_one()
{
    const pid_t pid = fork();
    if (pid == 0)
        _exit(0);
    return error_of(pid == -1 ? -1 : waitpid(pid, nullptr, 0));
}

static int set_limit(int which, std::uint64_t soft, std::uint64_t hard)
{
    const rlimit limit = {soft, hard};
    return error_of(setrlimit(which, &limit));
}

// CORENAME, SOFT and BYFILE can all be 1, because each is a number below a different node.
enum : int { CORENAME = 1, LIMIT = 2, STOPFORK = 3, SOFT = 1, KERN_FILE2 = 77, BYFILE = 1 };

/* Set a value below proc.<pid>. */
template <class T, class... Number>
static int set_of_process(pid_t pid, const T &value, Number... path)
{
    // The numbers of the caller follow the process: LIMIT, RLIMIT_NOFILE + 1, SOFT makes a path of
    // 2 + 3 = 5 numbers.
    const int name[] = {CTL_PROC, pid, path...};
    // The type of the value decides how many bytes are passed. For "/tmp/core" T is an array of 10
    // characters, its final zero included; a limit has to come as std::uint64_t, since a plain 10
    // would pass only an int.
    return error_of(sysctl(name, 2 + sizeof...(path), nullptr, nullptr, &value, sizeof(value)));
}

// A name that cannot be found gives -1, which is no error number. As the exit status of a child it
// becomes 255, and no question expects that.
static int set(const char *name, int value)
{
    int path[CTL_MAXNAME];
    sysctlnode node;
    const int length = find_setting(name, path, &node);
    return length < 0 ? -1
                      : error_of(sysctl(path, length, nullptr, nullptr, &value, sizeof(value)));
}

/* To a port of this machine. */
static int bind_to(int port)
{
    const sockaddr_in address = {.sin_family = AF_INET, .sin_port = in_port_t(port)};
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    return error_of(bind(fd, reinterpret_cast<const sockaddr *>(&address), sizeof(address)));
}

/* Others than the superuser see a number that says nothing. */
static int see_kernel_address()
{
    // The last two numbers are the size of a record and how many are wanted, so one record is
    // enough for the answer and fits into info.
    const int name[] = {CTL_KERN, KERN_FILE2, BYFILE, 0, sizeof(kinfo_file), 1};
    kinfo_file info = {};
    std::size_t size = sizeof(info);
    if (sysctl(name, 6, &info, &size, nullptr, 0) != 0)
        return errno;
    // The call itself succeeds for everybody. EPERM is made up here, so that a concealed address
    // looks like any other refusal in the table.
    return info.ki_fileaddr >= 0x80000000 && info.ki_fileaddr <= 0xffffffff ? 0 : EPERM;
}

// Each function runs in a child of its own, which has already become the user in question. What it
// changes about itself, such as limits, ids or priority, ends with it, but changes to settings or
// to the idle processes stay. The result must fit into an exit status, 0 to 255.
static constexpr struct {
    const char *what;
    int (*ask)();
    // In rows like "make a device" the superuser gets another error instead of 0: the request
    // cannot succeed anyway, so it leaves nothing behind, and still differs from the EPERM of the
    // user.
    int superuser, user; /* the error number that each gets */
} questions[] = {
    {"set the time of day",
     [] {
         // Setting the time that was just read hardly moves the clock when it is allowed.
         timeval now;
         gettimeofday(&now, nullptr);
         return error_of(settimeofday(&now, nullptr));
     },
     0, EPERM},
    {"set the clock",
     [] {
         timespec now;
         clock_gettime(CLOCK_REALTIME, &now);
         return error_of(clock_settime(CLOCK_REALTIME, &now));
     },
     0, EPERM},
    {"adjust the clock", [] { return error_of(adjtime(nullptr, nullptr)); }, 0, EPERM},
    {"steer the clock",
     [] {
         // The frequency is left at zero, and that is what the superuser sets. On success the call
         // returns a clock state that need not be 0, so only -1 is an error.
         timex clock = {.modes = MOD_FREQUENCY};
         return ntp_adjtime(&clock) == -1 ? errno : 0;
     },
     0, EPERM},
    {"reboot", [] { return error_of(reboot(0, nullptr)); }, NOT_ASKED, EPERM},

    {"choose a root directory", [] { return error_of(chroot("/")); }, 0, EPERM},
    {"tell the place below a closed directory",
     [] {
         char path[64];
         mkdir("/tmp/closed", 0700);
         mkdir("/tmp/closed/deep", 0700);
         // The directory is closed only after the process has moved into it; afterwards an
         // ordinary user could not get there.
         const int moved = chdir("/tmp/closed/deep") ?: chmod("/tmp/closed", 0);
         // The error is kept before the cleaning up below can change errno. If the preparation
         // fails, the answer is 0, which the row of the ordinary user does not accept.
         const int error = moved != 0 || getcwd(path, sizeof(path)) ? 0 : errno;
         // Without its permissions back, the ordinary user could not remove what lies inside.
         chmod("/tmp/closed", 0700);
         rmdir("/tmp/closed/deep");
         rmdir("/tmp/closed");
         return error;
     },
     0, EACCES},
    {"make a device", [] { return error_of(mknod("/tmp", S_IFCHR | 0600, 2 << 8)); }, EEXIST,
     EPERM},
    {"have a file's handle",
     [] {
         std::size_t size = 0;
         return error_of(getfh("/", nullptr, &size));
     },
     NOT_ASKED, EPERM},
    {"mount",
     [] {
         ufs_mount_args args = {};
         return error_of(mount("ffs", "/", 0, &args, sizeof(args)));
     },
     EINVAL, EPERM},
    {"unmount", [] { return error_of(unmount("/tmp", 0)); }, EINVAL, EPERM},
    {"load a module",
     [] {
         char name[] = "absent";
         modctl_load load = {unsigned(reinterpret_cast<std::uintptr_t>(name))};
         return error_of(modctl(MODCTL_LOAD, &load));
     },
     ENOSYS, EPERM},
    {"unload one",
     [] {
         char name[] = "absent";
         return error_of(modctl(MODCTL_UNLOAD, name));
     },
     ENOENT, EPERM},
    {"change a setting", [] { return set("vfs.generic.magiclinks", 0); }, 0, EPERM},
    {"let programs see kernel addresses", [] { return set("kern.expose_address", 1); }, 0, EPERM},
    {"let programs map address 0",
     [] { return set("vm.user_va0_disable", 0) ?: set("vm.user_va0_disable", 1); }, 0, EPERM},
    {"account for processes", [] { return error_of(acct(nullptr)); }, 0, EPERM},
    {"send any datagram", [] { return error_of(socket(AF_INET, SOCK_RAW, 200)); }, 0, EPERM},
    {"serve a reserved port", [] { return bind_to(1023); }, 0, EACCES},
    {"serve another", [] { return bind_to(1024); }, 0, 0},

    {"be nicer", [] { return error_of(setpriority(PRIO_PROCESS, 0, 5)); }, 0, 0},
    {"be less nice", [] { return error_of(setpriority(PRIO_PROCESS, 0, -1)); }, 0, EACCES},
    {"make one's other process nicer",
     [] { return error_of(setpriority(PRIO_PROCESS, sibling, 5)); }, 0, 0},
    {"make a stranger nicer", [] { return error_of(setpriority(PRIO_PROCESS, stranger, 5)); }, 0,
     EPERM},

    {"lower a hard limit", [] { return set_limit(RLIMIT_NOFILE, 10, 20); }, 0, 0},
    {"raise a hard limit",
     [] {
         // Brings the hard limit down to 20 first, which anybody may do, so that 21 is a real
         // increase.
         set_limit(RLIMIT_NOFILE, 10, 20);
         return set_limit(RLIMIT_NOFILE, 10, 21);
     },
     0, EPERM},
    {"set a stranger's limit",
     [] { return set_of_process(stranger, std::uint64_t{10}, LIMIT, RLIMIT_NOFILE + 1, SOFT); }, 0,
     EPERM},
    {"have more processes than the limit",
     [] { return set_limit(RLIMIT_NPROC, 1, 100) ?: fork_one(); }, 0, EAGAIN},

    {"join a group",
     [] {
         const gid_t group = 5;
         return error_of(setgroups(1, &group));
     },
     0, EPERM},
    {"change the group", [] { return error_of(setgid(5)); }, 0, EPERM},
    {"change the effective group", [] { return error_of(setegid(5)); }, 0, EPERM},
    {"become the superuser", [] { return error_of(setuid(0)); }, 0, EPERM},
    {"act as the superuser", [] { return error_of(seteuid(0)); }, 0, EPERM},
    {"become a stranger", [] { return error_of(setuid(STRANGER)); }, 0, EPERM},
    {"become nobody",
     [] {
         // For these four calls -1 is no valid id, while setreuid and setregid take it as "leave
         // this one alone". The first result other than EINVAL, success included, is the answer.
         for (auto become : {setuid, seteuid, setgid, setegid})
             if (const int error = error_of(become(-1)); error != EINVAL)
                 return error;
         return EINVAL;
     },
     EINVAL, EINVAL},
    {"act as oneself for a while",
     [] { return error_of(setreuid(USER, 0) ?: setreuid(-1, USER) ?: seteuid(0)); }, 0, EPERM},
    {"act as oneself for good",
     [] { return error_of(setreuid(USER, 0) ?: setreuid(USER, USER) ?: seteuid(0)); }, EPERM,
     EPERM},
    {"the same with a group",
     [] {
         // The second step replaces the saved group 6 by 5. The user id has to go after that and
         // before the last step, because the superuser may take any group. An ordinary user
         // already fails at the first step.
         return error_of(setregid(5, 6) ?: setregid(5, 5) ?: setreuid(USER, USER) ?: setegid(6));
     },
     EPERM, EPERM},
    {"log in", [] { return error_of(__setlogin("somebody")); }, 0, EPERM},

    {"see kernel addresses", see_kernel_address, 0, EPERM},
    {"see a stranger's processor time",
     [] {
         timespec used;
         return error_of(clock_gettime(CLOCK_PROCESS_CPUTIME_BIT | stranger, &used));
     },
     0, EPERM},
    {"have a stranger stop at its next fork", [] { return set_of_process(stranger, 1, STOPFORK); },
     0, EPERM},
    {"choose where a stranger's core goes",
     [] { return set_of_process(stranger, "/tmp/core", CORENAME); }, 0, EPERM},

    {"signal one's other process", [] { return error_of(kill(sibling, SIGUSR1)); }, 0, 0},
    {"signal a stranger", [] { return error_of(kill(stranger, SIGUSR1)); }, 0, EPERM},
    {"signal the superuser's servant", [] { return error_of(kill(servant, SIGUSR1)); }, 0, EPERM},
    {"signal process 1", [] { return error_of(kill(1, 0)); }, 0, EPERM},
    {"read its own processor time",
     [] {
         timespec used;
         return error_of(clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &used));
     },
     0, 0},
    {"continue a stranger in the session", [] { return error_of(kill(stranger, SIGCONT)); }, 0, 0},
    {"continue a stranger in another session", [] { return error_of(kill(outsider, SIGCONT)); }, 0,
     EPERM},
};

// Nothing is asked in this process itself, since it could not come back from setuid and is needed
// as superuser for the next question.
static void ask_as(uid_t uid)
{
    for (const auto &question : questions) {
        const int expected = uid == 0 ? question.superuser : question.user;
        if (expected == NOT_ASKED)
            continue;
        const pid_t pid = started(fork());
        if (pid == 0)
            _exit(setuid(uid) == 0 ? question.ask() : 255);
        // This value does not look like a normal exit, so a failed wait is reported too.
        int status = -1;
        CHECK(waitpid(pid, &status, 0) == pid);
        // A child that could not become the user exits with 255, which matches no expected error.
        if (!WIFEXITED(status) || WEXITSTATUS(status) != expected) {
            // The status is printed as waitpid gives it, with the exit code in the second byte: an
            // unexpected EPERM, 1, appears as 256.
            print("user ", uid, ", ", question.what, ": status ", status, ", expected error ",
                  expected);
            failed_checks++;
        }
    }
}

/* A process that has become somebody else, and ignores what it is told. */
static pid_t start_idle(uid_t uid, bool own_session = false, bool for_good = true)
{
    const pid_t pid = started(fork());
    if (pid == 0) {
        // The questions send this signal, and by default it would end the process. It must be
        // ignored before the process stops and the parent goes on.
        signal(SIGUSR1, SIG_IGN);
        if (own_session)
            setsid();
        // With seteuid the real user remains the superuser, which is what makes the servant
        // different from the sibling.
        for_good ? setuid(uid) : seteuid(uid);
        // Tells the parent that everything above is done. A later SIGCONT from a question only
        // leads into the endless loop.
        kill(getpid(), SIGSTOP);
        for (;;)
            pause();
    }
    int status;
    // WUNTRACED makes waitpid return for a child that has stopped; without it, this would wait for
    // an end that does not come.
    CHECK(waitpid(pid, &status, WUNTRACED) == pid && WIFSTOPPED(status));
    return pid;
}

static int fork_until_refused()
{
    int children = 0;
    // Only the parent counts, as the children never leave their loop. They are neither ended nor
    // reaped here, which is up to the caller.
    for (pid_t pid; (pid = fork()) >= 0; children++)
        if (pid == 0)
            for (;;)
                pause();
    CHECK(errno == EAGAIN);
    return children;
}

/* When ordinary users have filled the table, there is still room for who has to clean up. */
static void use_last_places()
{
    // Set far above what is needed and inherited by the children, so that it is not this limit
    // that refuses a fork.
    CHECK(set_limit(RLIMIT_NPROC, 100000, 100000) == 0);
    for (const int user : {1000, 1001}) { /* none gets all places */
        const pid_t pid = started(fork());
        if (pid == 0) {
            setuid(user);
            fork_until_refused();
            // Keeps the places taken while the next user tries, and lets the parent go on.
            kill(getpid(), SIGSTOP);
            _exit(1);
        }
        int status = 0;
        CHECK(waitpid(pid, &status, WUNTRACED) == pid && WIFSTOPPED(status));
    }
    CHECK(fork_until_refused() == 5);
    // From the superuser this reaches everything but system processes and the caller, stopped
    // processes included. The loop then reaps children until there are none.
    kill(-1, SIGKILL);
    while (wait(nullptr) > 0) {
    }
}

/* The stack ends where the limit says, and gets its room back with the limit. */
static void move_end_of_stack()
{
    constexpr unsigned LOW = 0x20000;
    rlimit limit;
    CHECK(getrlimit(RLIMIT_STACK, &limit) == 0 && limit.rlim_cur > 4 * LOW);

    for (const bool raise_again : {false, true}) {
        const pid_t pid = started(fork());
        if (pid == 0) {
            failed_checks = 0;
            // The stack grows down, so this is 0x40000 bytes below a local variable: beyond a
            // limit of 0x20000, but within the old one, which was checked to exceed 0x80000. It is
            // volatile so that the write really happens.
            auto *deep = reinterpret_cast<volatile char *>(unsigned(&limit) - 2 * LOW);
            CHECK(set_limit(RLIMIT_STACK, LOW, limit.rlim_max) == 0);
            if (raise_again)
                CHECK(set_limit(RLIMIT_STACK, limit.rlim_cur, limit.rlim_max) == 0);
            *deep = 1;
            _exit(failed_checks);
        }
        int status = -1;
        CHECK(waitpid(pid, &status, 0) == pid);
        // With the low limit the write must end the child; with the limit raised again it must
        // succeed, and no check in the child may have failed.
        CHECK(raise_again ? status == 0 : WTERMSIG(status) == SIGSEGV);
    }
}

int main()
{
    // All four must be known before the first question, because the children get them by fork. A 0
    // left in one would mean the caller itself to setpriority, and its process group to kill.
    sibling = start_idle(USER);
    stranger = start_idle(STRANGER);
    outsider = start_idle(STRANGER, true);
    servant = start_idle(USER, false, false);
    ask_as(USER); /* first, while there is something to change */
    ask_as(0);
    move_end_of_stack();
    use_last_places(); /* ends the others, too */
    return failed_checks != 0;
}
