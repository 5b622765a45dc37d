/* Process 1 of a system that starts from a disk: it runs the tests of `exec`, and halts. */
#include "children.h"
#include "measure.h"
#include <errno.h>
#include <fcntl.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

/*
 * It pays for what orphans have used. All the same it collects them, beside others who compute, and
 * new ones can be started.
 */
static void collect_orphans()
{
    constexpr int ORPHANS = 200;
    pid_t others[10];
    for (pid_t &other : others)
        other = in_child([] {
            for (;;)
                continue;
        });
    const int start = milliseconds();
    const pid_t maker = in_child([] {
        for (int i = 0; i < ORPHANS; i++) {
            expect_success(in_child([] {
                if (started(fork()) != 0)
                    return;
                constexpr auto used = clockid_t(CLOCK_PROCESS_CPUTIME_ID);
                for (const long long end = nanoseconds(used) + 40000000; nanoseconds(used) < end;)
                    continue;
            }));
            sleep_a_moment(50);
        }
    });
    int status;
    for (int left = ORPHANS + 1; left > 0; left--) {
        const pid_t child = wait(&status);
        CHECK(child > 0 && (child != maker || status == 0));
    }
    CHECK(milliseconds() - start < 18000);
    for (const pid_t other : others)
        end_child(other);
}

int main(int argc, char **argv)
{
    /* Nothing is open yet. */
    if (open("/dev/console", O_RDWR) != 0 || dup(0) != 1 || dup(0) != 2)
        return 1;
    CHECK(getpid() == 1 && argc == 1);
    print("process 1 is ", argv[0]);

    ufs_mount_args args = {};
    CHECK(mount("ffs", "/", MNT_UPDATE, &args, sizeof(args)) == 0);
    collect_orphans();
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
