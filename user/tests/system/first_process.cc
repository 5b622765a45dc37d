/* Process 1 of a system that starts from a disk: it runs the tests of `exec`, and halts. */
#include "check.h"
#include <errno.h>
#include <fcntl.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

int main(int argc, char **argv)
{
    /* Nothing is open yet. */
    if (open("/dev/console", O_RDWR) != 0 || dup(0) != 1 || dup(0) != 2)
        return 1;
    CHECK(getpid() == 1 && argc == 1);
    print("process 1 is ", argv[0]);

    ufs_mount_args args = {};
    CHECK(mount("ffs", "/", MNT_UPDATE, &args, sizeof(args)) == 0);
    const pid_t child = started(fork());
    if (child == 0) {
        static constexpr const char *arguments[] = {"exec", "everything", nullptr};
        execve("/bin/exec", arguments, arguments + 2);
        _exit(1);
    }
    int status;
    CHECK(waitpid(child, &status, 0) == child && status == 0);
    while (waitpid(-1, &status, 0) != -1) /* whom nobody else waits for */
        ;
    CHECK(errno == ECHILD);
    print("first process: ", failed_checks, " checks failed");
    constexpr int HALT = 8;
    reboot(HALT, nullptr);
    return 1;
}
