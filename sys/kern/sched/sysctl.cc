/* kern.sched: what can be tuned, and what the policy tells about itself. */
#include "abi/sched_class.h"
#include "kern/sched/sched.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/tree.h"
#include "kern/time/clock/ticks.h"

// The value is kept in the item itself, so the node needs no variable behind it.
static constexpr sysctl_item constant(const char *name, int value)
{
    return {.number = CTL_CREATE,
            .name = name,
            .type = CTLTYPE_INT,
            .flags = CTLFLAG_IMMEDIATE,
            .value = std::uint64_t(value)};
}

void sysctl_sched_setup(sysctllog **)
{
    static constexpr sysctl_item items[] = {
        sysctl_number<0>(CTL_CREATE, "cacheht_time", &cacheht_time),
        sysctl_number<0>(CTL_CREATE, "skim_interval", &skim_interval),
        sysctl_number<0>(CTL_CREATE, "min_catch", &min_catch),
        sysctl_switch(CTL_CREATE, "timesoftints", &softint_timing),
        sysctl_number<0>(CTL_CREATE, "kpreempt_pri", &sched_kpreempt_pri),
        constant("pri_min", SCHED_PRI_MIN),
        constant("pri_max", SCHED_PRI_MAX),
    };

    sysctl_create_group({.path = {CTL_KERN, CTL_CREATE}, .name = "sched"}, items);
    // This one goes right under kern, not into the group.
    sysctl_create_item({CTL_KERN, CTL_CREATE}, constant("posix_sched", 200112));
}

/* The time slice in milliseconds. */
static int sysctl_sched_rtts(const sysctl_request *r, const sysctlnode *node)
{
    constexpr int FITS = 131072; /* times 1000, with room */
    // Short slices are multiplied first to keep the fraction: 10 ticks at hz 100 give 100 ms. From
    // 131072 ticks on the division comes first, which keeps the product small but drops parts of a
    // second: at hz 100 that is 1310000 ms, not 1310720.
    int milliseconds = sched_rrticks < FITS ? sched_rrticks * 1000 / hz : sched_rrticks / hz * 1000;

    return sysctl_lookup_in(r, node, milliseconds);
}

void sysctl_sched_4orq_setup(sysctllog **)
{
    // Static, because the constant table below holds its address. The size includes the final
    // zero: 7 bytes.
    static char name[] = "4.4ORQ";
    static constexpr sysctl_item items[] = {
        {.number = CTL_CREATE,
         .name = "name",
         .type = CTLTYPE_STRING,
         .data = name,
         .size = sizeof(name)},
        {.number = CTL_CREATE, .name = "rtts", .type = CTLTYPE_INT, .handler = sysctl_sched_rtts},
    };

    // A tenth of a second in whole ticks, rounded down: hz 1024 gives 102, which rtts then shows
    // as 99 ms.
    sched_rrticks = hz / 10;
    sysctl_create_group({.path = {CTL_KERN, CTL_CREATE}, .name = "sched"}, items);
}
