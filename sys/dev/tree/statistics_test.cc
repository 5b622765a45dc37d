/* Event counters and I/O statistics: what they add up to, and what a program is told of them. */
#include "abi/errno.h"
#include "dev/tree/iostat.h"
#include "kern/base/evcnt.h"
#include "kern/sched/switch.h"
#include "kern/sysctl/sysctl.h"
#include "kern/test/processes.h"
#include "kern/test/programs.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"

static std::int64_t microseconds(const timeval &tv)
{
    return tv.tv_sec * 1000000 + tv.tv_usec;
}

// One request passes from waiting to busy with each iostat_busy(). In units of 10 ticks, waiting
// lasts 2 and sums to 3 + 2 = 5; being busy lasts 3 and sums to 1 + 3 + 1 = 5.
KTEST(time_counts_for_each_request)
{
    // The name is cut to 15 characters and a null, and is found under what is left.
    io_stats *stats = iostat_alloc(IOSTAT_DISK, nullptr, "a name that is too long");
    KCHECK_EQ(strcmp(stats->io_name, "a name that is "), 0);
    KCHECK_EQ(iostat_find("a name that is "), stats);

    iostat_wait(stats);
    iostat_wait(stats);
    iostat_wait(stats); /* three wait for 10 ticks, and two for 10 more */
    kpause("test", false, 10, nullptr);
    iostat_busy(stats);
    kpause("test", false, 10, nullptr);
    iostat_busy(stats);
    iostat_busy(stats); /* one is busy for 10 ticks, three for 10 more, and one for 10 */
    kpause("test", false, 10, nullptr);
    iostat_unbusy(stats, 512, true);
    iostat_unbusy(stats, 0, true);
    kpause("test", false, 10, nullptr);
    iostat_unbusy(stats, 1024, false);

    // Somebody waited for two of the four pauses, so half of that time is the measured length of
    // one. The limits suit a clock of 100 ticks a second, where 10 ticks are 100 ms.
    const std::int64_t ticks = microseconds(stats->io_waittime) / 2;
    KCHECK(ticks >= 90000 && ticks <= 130000);
    // The tolerance grows with the number of pauses: 20 ms for each, so 100 ms either way for a
    // sum of 5.
    const auto about = [=](const timeval &tv, int times) {
        const std::int64_t error = microseconds(tv) - times * ticks;
        return error > -20000 * times && error < 20000 * times;
    };
    KCHECK(about(stats->io_waitsum, 5));
    KCHECK(about(stats->io_busytime, 3));
    KCHECK(about(stats->io_busysum, 5));
    KCHECK_EQ(stats->io_wait, 0);
    KCHECK(!iostat_isbusy(stats));
    // Two reads ended, but the one with 0 bytes does not count as a transfer.
    KCHECK_EQ(stats->io_rxfer, 1u);
    KCHECK_EQ(stats->io_rbytes, 512u);
    KCHECK_EQ(stats->io_wxfer, 1u);
    KCHECK_EQ(stats->io_wbytes, 1024u);
    iostat_free(stats);
}

/* The program "devices" knows these names and numbers. */
KTEST(a_program_reads_them)
{
    static constinit evcnt busy = {}, idle = {};
    io_stats *disks[] = {iostat_alloc(IOSTAT_DISK, nullptr, "td0"),
                         iostat_alloc(IOSTAT_NFS, nullptr, "server"),
                         iostat_alloc(IOSTAT_DISK, nullptr, "td1")};

    for (io_stats *disk : disks)
        iostat_busy(disk);
    // From here on "server" remains busy, so that the program also meets a request under way.
    iostat_seek(disks[0]);
    iostat_unbusy(disks[0], 4096, true);
    iostat_unbusy(disks[2], INT32_MAX, false);
    // With the write above these make three of 2147483647 bytes, 6442450941 in all. Two would
    // still fit in 32 unsigned bits; three do not.
    for (int i = 0; i < 2; i++) {
        iostat_busy(disks[2]);
        iostat_unbusy(disks[2], INT32_MAX, false);
    }
    evcnt_attach_dynamic(&busy, EVCNT_TYPE_INTR, nullptr, "test", "busy");
    evcnt_attach_dynamic(&idle, EVCNT_TYPE_TRAP, &busy, "test", "idle");
    // This, too, needs more than 32 bits.
    busy.ev_count = 0x123456789;

    run_process([] {
        static constexpr const char *arguments[] = {"devices", nullptr};
        KCHECK_EQ(run_program(find_program("devices"), arguments, arguments + 1), 0);
    });

    // `idle` names `busy` as its parent, so it goes first.
    evcnt_detach(&idle);
    evcnt_detach(&busy);
    for (io_stats *disk : disks) {
        // Ends the request that "server" still has, so that each record is idle when it is freed.
        if (iostat_isbusy(disk))
            iostat_unbusy(disk, 0, false);
        iostat_free(disk);
    }
}
