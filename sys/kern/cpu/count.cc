/* Event counts of the CPUs and their sums. */
#include "kern/cpu/count.h"
#include "kern/base/system.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "machine/ipl.h"

constinit std::int64_t cpu_counts[CPU_COUNT_MAX] = {};

void cpu_count(unsigned counter, std::int64_t delta)
{
    // Keeps the thread on this CPU and interrupt handlers out between reading the counter and
    // writing it back.
    const interrupts_off closed;
    curcpu()->ci_data.cpu_counts[counter] += delta;
}

/* What the machine's code counts in words of their own. */
static void take_over_counts(cpu_data *data)
{
    // These are assignments, not additions, so taking the counts over repeatedly counts nothing
    // twice.
    data->cpu_counts[CPU_COUNT_CTXSWITCH] = data->cpu_nswtch;
    data->cpu_counts[CPU_COUNT_SYSCALLS] = data->cpu_nsyscall;
    data->cpu_counts[CPU_COUNT_TRAPS] = data->cpu_ntrap;
    data->cpu_counts[CPU_COUNT_INTRS] = data->cpu_nintr;
    data->cpu_counts[CPU_COUNT_SOFTINTS] = data->cpu_nsoft;
}

void cpu_count_sync(bool poll)
{
    static constinit unsigned last = 0;

    // Until then the boot CPU's counts are the whole sum, and a copy will do.
    if (!mp_online) {
        take_over_counts(&curcpu()->ci_data);
        memcpy(cpu_counts, curcpu()->ci_data.cpu_counts, sizeof(cpu_counts));
        return;
    }

    spl_guard guard(IPL_VM);
    const unsigned now = getticks();
    membar_consumer();
    if (poll && now == last)
        return;

    // Counted before the adding up, so that the new sums include this call.
    curcpu()->ci_data.cpu_counts[CPU_COUNT_SYNCALL]++;
    for (int i = 0; i < ncpu; i++)
        take_over_counts(&cpu_lookup(i)->ci_data);
    for (unsigned counter = 0; counter < CPU_COUNT_MAX; counter++) {
        std::int64_t sum = 0;
        for (int i = 0; i < ncpu; i++)
            sum += cpu_lookup(i)->ci_data.cpu_counts[counter];
        cpu_counts[counter] = sum;
    }
    // The sums must be stored before the tick that declares them current, or a polling caller
    // could accept old ones.
    membar_producer();
    last = now;
}
