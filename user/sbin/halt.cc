/*
 * halt, or reboot: all programs are asked to end, and then the kernel writes everything back and
 * unmounts all volumes. With -d it also writes its memory to the dump device.
 */
#include "abi/procinfo.h"
#include "options.h"
#include <signal.h>
#include <stdlib.h>
#include <sys/reboot.h>
#include <sys/sysctl.h>
#include <time.h>
#include <unistd.h>

/*
 * A shell at a terminal would not end, and has nothing to save. Others than the system's own are
 * known by the ends of their names, if they lead a session: `publish` does not.
 */
static bool is_waited_for(const kproc2 &p)
{
    constexpr int ended = 5, ending = 6;
    const std::size_t length = strlen(p.kp_comm);
    const bool is_shell = length >= 2 && strcmp(p.kp_comm + length - 2, "sh") == 0 &&
                          (length == 2 || (p.kp_eflag & EPROC_SLEADER));

    return p.kp_pid > 1 && p.kp_pid != getpid() && p.kp_stat != ended && p.kp_stat != ending &&
           !(is_shell && (p.kp_eflag & EPROC_CTTY));
}

static bool somebody_runs()
{
    std::size_t size;
    auto *all = static_cast<kproc2 *>(
        read_setting("kern.proc2", &size, {KERN_PROC_ALL, 0, sizeof(kproc2), 1 << 20}));
    bool found = !all;

    for (unsigned i = 0; i < size / sizeof(kproc2); i++)
        found = found || is_waited_for(all[i]);
    free(all);
    return found;
}

/* Who does not end within ten seconds is stopped by the kernel. */
static void end_programs()
{
    const timespec pause = {.tv_nsec = 50000000};

    /* The session's server may be one of them. */
    signal(SIGHUP, SIG_IGN);
    kill(-1, SIGTERM);
    kill(-1, SIGCONT);
    for (int pauses = 200; pauses > 0 && somebody_runs(); pauses--)
        nanosleep(&pause, nullptr);
}

int main(int, char **words)
{
    const std::size_t length = strlen(words[0]);
    const bool again = length >= 6 && strcmp(words[0] + length - 6, "reboot") == 0;

    const options given(words, "d", again ? "reboot [-d]" : "halt [-d]");
    given.need(!words[1]);
    if (geteuid() == 0)
        end_programs();
    reboot((again ? 0 : HOWTO_HALT) | (given['d'] ? HOWTO_DUMP : 0), nullptr);
    err(1, "the kernel refuses");
}
