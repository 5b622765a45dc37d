/* Processes as kern.proc2 lists them: living, stopped, ended, and too many for the buffer. */
#include "abi/procinfo.h"
#include "check.h"
#include <errno.h>
#include <initializer_list>
#include <signal.h>
#include <string.h>
#include <sys/sysctl.h>
#include <sys/wait.h>
#include <unistd.h>

static constexpr int STOPPED = 4, ENDED = 5; /* kp_realstat */

static kproc2 records[8];
static std::size_t size; /* of what came */

static int list(int what, int which, int element = sizeof(kproc2), int count = 8,
                std::size_t room = sizeof(records))
{
    const int path[] = {CTL_KERN, KERN_PROC2, what, which, element, count};
    memset(records, 0x5a, sizeof(records));
    size = room;
    return sysctl(path, 6, records, &size, nullptr, 0);
}

static const kproc2 &only_one(int what, int which)
{
    CHECK(list(what, which) == 0 && size == sizeof(kproc2));
    return records[0];
}

static void look_at_self()
{
    const kproc2 &self = only_one(KERN_PROC_PID, getpid());
    CHECK(self.kp_pid == getpid() && self.kp_ppid == getppid() && self.kp_pgid == getpgrp());
    CHECK(self.kp_uid == getuid() && strcmp(self.kp_comm, "process_list") == 0);
    CHECK(self.kp_nlwps == 1 && self.kp_vm_rssize > 0 && self.kp_uvalid == 1);
    CHECK((self.kp_flag & KP_INMEM) && (self.kp_sigcatch.bits[0] & 1u << (SIGUSR1 - 1)));
    CHECK(self.kp_wmesg[0] == '\0'); /* it runs */
}

static void look_at_children()
{
    int status;
    const pid_t child = started(fork());
    if (child == 0) {
        setpgid(0, 0);
        kill(getpid(), SIGSTOP);
        _exit(3);
    }
    CHECK(waitpid(child, &status, WUNTRACED) == child && WIFSTOPPED(status));
    CHECK(only_one(KERN_PROC_PGRP, child).kp_realstat == STOPPED);
    CHECK(records[0].kp_ppid == getpid());

    /* Until it is collected it can be seen, but has neither memory nor times. */
    kill(child, SIGCONT);
    siginfo_t information;
    sigset_t ends = {};
    sigaddset(&ends, SIGCHLD);
    while (only_one(KERN_PROC_PID, child).kp_realstat != ENDED) {
        const timespec moment = {0, 10'000'000, 0};
        sigtimedwait(&ends, &information, &moment);
    }
    CHECK(records[0].kp_xstat == 0x300 && records[0].kp_uvalid == 0);
    CHECK(records[0].kp_vm_rssize == 0 && records[0].kp_nrlwps == 0);
    CHECK(waitpid(child, &status, 0) == child);
    CHECK(list(KERN_PROC_PID, child) == 0 && size == 0);
}

static void ask_for_sizes()
{
    const auto *bytes = reinterpret_cast<const unsigned char *>(records);

    /* The first 0x78 bytes of a record end with its number; what follows is left alone. */
    CHECK(list(KERN_PROC_PID, getpid(), 0x78) == 0 && size == 0x78);
    CHECK(records[0].kp_pid == getpid() && bytes[0x78] == 0x5a);
    CHECK(list(KERN_PROC_PID, getpid(), sizeof(kproc2) + 8) == 0 && size == sizeof(kproc2) + 8);
    CHECK(bytes[sizeof(kproc2)] == 0x5a);

    /* As many as fit, and an error. There are at least this process, the first, and the kernel. */
    CHECK(list(KERN_PROC_ALL, 0, sizeof(kproc2), 8, 2 * sizeof(kproc2) + 1) == -1);
    CHECK(errno == ENOMEM && size == 2 * sizeof(kproc2) && bytes[size] == 0x5a);
    CHECK(list(KERN_PROC_ALL, 0, sizeof(kproc2), 1) == -1 && size == sizeof(kproc2));

    for (int what : {-1, KERN_PROC_RGID + 1})
        CHECK(list(what, 0) == -1 && errno == EINVAL);
    for (int element : {0, -1})
        CHECK(list(KERN_PROC_ALL, 0, element) == -1 && errno == EINVAL);
}

int main()
{
    signal(SIGUSR1, [](int) {});
    look_at_self();
    look_at_children();
    ask_for_sizes();
    return failed_checks != 0;
}
