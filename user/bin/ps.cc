/*
 * ps: all processes, what they wait for, the time that they have computed, and their memory, also
 * for those who ask for that with aux or -ef
 */
#include "abi/procinfo.h"
#include "options.h"
#include <stdio.h>
#include <stdlib.h>
#include <sys/sysctl.h>

int main(int, char **words)
{
    options(words, "Aaeflux", "ps [aux]")
        .need(!words[1] || words[1][strspn(words[1], "aeflux")] == '\0');
    static constexpr const char *states[] = {"",     "new",  "runs",   "sleeps",   "stopped",
                                             "dead", "dead", "on CPU", "suspended"};
    std::size_t size;
    auto *all = static_cast<kproc2 *>(
        read_setting("kern.proc2", &size, {KERN_PROC_ALL, 0, sizeof(kproc2), 1 << 20}));
    if (!all)
        err(1, "kern.proc2");

    const unsigned count = size / sizeof(kproc2);
    qsort(all, count, sizeof(kproc2), [](const void *a, const void *b) {
        return static_cast<const kproc2 *>(a)->kp_pid - static_cast<const kproc2 *>(b)->kp_pid;
    });
    printf("  PID  PPID GROUP  USER STATE     WAITS       TIME    KiB NAME\n");
    for (const kproc2 *p = all; p != all + count; p++) {
        const unsigned state = p->kp_stat;
        printf("%5d %5d %5d %5u %-9s %-8.8s %4u.%02u %6d %s\n", p->kp_pid, p->kp_ppid, p->kp_pgid,
               p->kp_uid, state < 9 ? states[state] : "?", p->kp_wmesg, p->kp_rtime_sec,
               p->kp_rtime_usec / 10000, p->kp_vm_rssize * 8, p->kp_comm);
    }
    return 0;
}
