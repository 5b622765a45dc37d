/*
 * Checks the processor requests, and the processor state and counters behind them, on a machine
 * with a single processor. Requests go straight to cpuctl_ioctl(), without opening the device.
 */
#include "abi/cpuctl.h"
#include "abi/errno.h"
#include "dev/cpuctl.h"
#include "kern/cpu/count.h"
#include "kern/sync/mutex.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"
#include <initializer_list>

static int request(unsigned long command, void *data)
{
    return cpuctl_ioctl(0, command, data, 0, curlwp);
}

KTEST(device_tells_about_the_only_cpu)
{
    // The value is wrong on purpose, so that a request that stores nothing is noticed.
    int number = 7;
    KCHECK_EQ(request(IOC_CPU_GETCOUNT, &number), 0);
    KCHECK_EQ(number, 1);
    number = 0;
    KCHECK_EQ(request(IOC_CPU_MAPID, &number), 0);
    KCHECK_EQ(number, 0);

    cpustate state;
    // Filling with ones shows that the request clears what it does not set, such as the name
    // checked below.
    memset(&state, 0xff, sizeof(state));
    state.cs_id = 0;
    KCHECK_EQ(request(IOC_CPU_GETSTATE, &state), 0);
    KCHECK(state.cs_online && state.cs_intr);
    KCHECK_EQ(state.cs_intrcnt, 1u);
    KCHECK_EQ(state.cs_name[0], 0);
    // An unknown command reaches the default hook, whose answer comes back unchanged.
    KCHECK_EQ(request(0x1234, &state), ENOSYS);

    /* Whatever number a program thinks of. */
    for (int wrong : {1, 2, 31, 0x7fffffff, -1}) {
        number = wrong;
        KCHECK_EQ(request(IOC_CPU_MAPID, &number), ESRCH);
        memset(&state, 0xff, sizeof(state));
        state.cs_id = wrong;
        KCHECK_EQ(request(IOC_CPU_GETSTATE, &state), ESRCH);
        // A failed request still clears the structure, all but the number that was asked for.
        KCHECK(!state.cs_online && state.cs_hwid == 0 && state.cs_id == unsigned(wrong));
    }
}

KTEST(last_cpu_stays_in_service)
{
    // A change of state needs cpu_lock, which cpuctl_ioctl() would otherwise have taken.
    mutex_guard guard(cpu_lock);
    KCHECK_EQ(cpu_setstate(curcpu(), true), 0);
    KCHECK_EQ(cpu_setstate(curcpu(), false), EBUSY);
    KCHECK((curcpu()->ci_schedstate.spc_flags & SPCF_OFFLINE) == 0);
    KCHECK_EQ(ncpuonline, 1);
}

KTEST(only_cpu_is_first_in_everything)
{
    constexpr unsigned FIRST = SPCF_1STCLASS | SPCF_CORE1ST | SPCF_PACKAGE1ST;
    const cpu_neighbours &near = curcpu()->ci_data.cpu_topology;

    KCHECK_EQ(curcpu()->ci_schedstate.spc_flags & FIRST, FIRST);
    for (int ring = 0; ring < 3; ring++) {
        // The siblings form a ring, so a processor without any is its own neighbour.
        KCHECK_EQ(near.ct_sibling[ring], curcpu());
        KCHECK_EQ(near.ct_nsibling[ring], 1u);
    }
}

KTEST(counts_are_summed_at_most_once_a_tick_when_polled)
{
    // The last counter grows by one with each summing, which shows whether cpu_count_sync() did
    // any work.
    static constexpr unsigned SUMS = CPU_COUNT_MAX - 1, SOME = CPU_COUNT_FORKS;
    const std::int64_t before = curcpu()->ci_data.cpu_counts[SOME];

    spl_guard closed(IPL_HIGH); /* the tick stands still */
    // This summing belongs to the current tick, so the polled one that follows finds nothing due
    // and leaves the 5 uncounted. The unpolled one after it sums regardless.
    cpu_count_sync(false);
    const std::int64_t sums = cpu_counts[SUMS];
    cpu_count(SOME, 5);
    cpu_count_sync(true);
    KCHECK_EQ(cpu_counts[SUMS], sums);
    KCHECK_EQ(cpu_counts[SOME], before);
    cpu_count_sync(false);
    KCHECK_EQ(cpu_counts[SUMS], sums + 1);
    KCHECK_EQ(cpu_counts[SOME], before + 5);
    // Takes back the five forks that never happened.
    cpu_count(SOME, -5);
}
