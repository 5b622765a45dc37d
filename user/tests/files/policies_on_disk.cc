/*
 * The policies that can be switched on: each gives users a right that they do not have, or takes
 * one.
 */
#include "abi/procinfo.h"
#include "as_user.h"
#include "on_disk.h"
#include <fcntl.h>
#include <string.h>
#include <sys/sysctl.h>

extern "C" int _sched_setaffinity(pid_t, int thread, std::size_t size, const unsigned *cpus);

constexpr uid_t USER = 1000;

// The unmounting happens only if the mounting succeeded, and leaves the directory free for the
// next question. The result is that of the first step that fails.
static int mount_disk(const char *where, int flags)
{
    ufs_mount_args args = {as_user_ptr("/dev/sd0a")};
    return mount("ffs", where, flags, &args, sizeof(args)) ?: unmount(where, 0);
}

// A process that is hidden is no error for sysctl, which then just returns no data. The size of 0
// is turned into -1 with ESRCH, so that it can be expected like other errors.
static int see(pid_t pid)
{
    const int path[] = {CTL_KERN, KERN_PROC2, KERN_PROC_PID, pid, sizeof(kproc2), 1};
    static kproc2 record;
    std::size_t size = sizeof(record);
    if (sysctl(path, 6, &record, &size, nullptr, 0) != 0)
        return -1;
    errno = ESRCH;
    return size == 0 ? -1 : 0;
}

static int use_cpu_0()
{
    // One bit for each CPU, the lowest for CPU 0.
    const unsigned cpus = 1;
    return _sched_setaffinity(0, 0, sizeof(cpus), &cpus);
}

// The new name goes at once, so that the next question can use it again.
static int link_and_unlink(const char *path)
{
    return link(path, "shared/new") ?: unlink("shared/new");
}

struct question {
    const char *policy, *what;
    int (*ask)();
    uid_t uid;
    // The error numbers with the policy at 0 and at 1, where 0 is success. Equal numbers mean that
    // the policy must not matter in this case.
    int off, on; /* what the user gets */
};

static constexpr question questions[] =
    {
        {"vfs.generic.usermount", "mount on a directory of one's own",
         [] { return mount_disk("/own", MNT_NODEV | MNT_NOSUID); }, USER, EPERM, 0},
        {"vfs.generic.usermount", "mount on another's",
         [] { return mount_disk("/others", MNT_NODEV | MNT_NOSUID); }, USER, EPERM, EPERM},
        {"vfs.generic.usermount", "mount with devices",
         [] { return mount_disk("/own", MNT_NOSUID); }, USER, EPERM, EPERM},
        {"security.curtain", "see a process of another", [] { return see(1); }, USER, 0, ESRCH},
        {"security.curtain", "see oneself", [] { return see(getpid()); }, USER, 0, 0},
        {"security.curtain", "see everybody", [] { return see(1); }, 0, 0, 0},
        {"security.models.extensions.user_set_cpu_affinity", "choose a CPU", use_cpu_0, USER, EPERM,
         0},
},
                          questions_on_disk[] = {
                              {"security.models.extensions.hardlink_check_uid",
                               "link to another's file", [] { return link_and_unlink("others"); },
                               USER, 0, EACCES},
                              {"security.models.extensions.hardlink_check_uid", "link to one's own",
                               [] { return link_and_unlink("own"); }, USER, 0, 0},
                              {"security.models.extensions.hardlink_check_uid", "link to any",
                               [] { return link_and_unlink("own"); }, 0, 0, 0},
                              {"security.models.extensions.hardlink_check_gid",
                               "link to another group's", [] { return link_and_unlink("others"); },
                               USER, 0, EACCES},
                              {"security.models.extensions.hardlink_check_gid",
                               "link to one's group's",
                               [] { return link_and_unlink("shared/group"); }, USER, 0, 0},
};

template <class Questions>
static void ask_all(const Questions &questions)
{
    // Expects the policy to be off and leaves it off, so rows with the same policy do not depend
    // on each other. The names are bound in the order of the members of question.
    for (const auto &[policy, what, ask, uid, off, on] : questions) {
        expect_error(uid, what, ask, off);
        set(policy, 1);
        expect_error(uid, what, ask, on);
        set(policy, 0);
    }
}

static int link_on_disk()
{
    // The chmod is needed because the umask takes bits away from the mode given to mkdir.
    CHECK(mkdir("shared", 0777) == 0 && chmod("shared", 0777) == 0);
    for (const char *path : {"own", "others", "shared/group"})
        CHECK(close(open(path, O_WRONLY | O_CREAT, 0644)) == 0);
    // "shared/group" belongs to the superuser but to the user's group, so it passes the check of
    // groups. "others" keeps the owner and group it was made with and fails both checks.
    CHECK(chown("own", USER, USER) == 0 && chown("shared/group", 0, USER) == 0);
    ask_all(questions_on_disk);
    for (const char *path : {"own", "others", "shared/group"})
        CHECK(unlink(path) == 0);
    CHECK(rmdir("shared") == 0);
    return 0;
}

int main()
{
    CHECK(mkdir("/own", 0755) == 0 && chown("/own", USER, USER) == 0);
    // Everybody may write here, so a refusal to mount must come from who owns it.
    CHECK(mkdir("/others", 0777) == 0);
    CHECK(mknod("/dev/sd0a", S_IFBLK | 0666, 8 << 8) == 0);
    // The group is changed while this is still the superuser, and processes started later inherit
    // it. The row about one's group's file needs that.
    CHECK(chmod("/dev/sd0a", 0666) == 0 && setgid(USER) == 0);
    ask_all(questions);
    CHECK(rmdir("/own") == 0 && rmdir("/others") == 0);
    const int status = run_on_disk(link_on_disk);
    CHECK(unlink("/dev/sd0a") == 0);
    return status || failed_checks;
}
