/* kern.sched: what can be tuned, and what the policy tells about itself. */
#include "abi/sched_class.h"
#include "kern/sched/sched.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/tree.h"
#include "kern/time/clock/ticks.h"

static constexpr std::uint32_t PERMANENT = CTLFLAG_PERMANENT;
static constexpr std::uint32_t TUNABLE = CTLFLAG_PERMANENT | CTLFLAG_READWRITE;

static const sysctlnode *create_sched_node(sysctllog **log)
{
    const sysctlnode *node = nullptr;

    sysctl_createv({.log = log,
                    .created = &node,
                    .path = {CTL_KERN, CTL_CREATE},
                    .name = "sched",
                    .type = CTLTYPE_NODE,
                    .flags = PERMANENT});
    return node;
}

void sysctl_sched_setup(sysctllog **log)
{
    static constinit const struct {
        const char *name;
        int *value;
    } tunables[] = {
        {"cacheht_time", &cacheht_time},
        {"skim_interval", &skim_interval},
        {"min_catch", &min_catch},
        {"timesoftints", &softint_timing},
        {"kpreempt_pri", &sched_kpreempt_pri},
    };
    const sysctlnode *node = create_sched_node(log);

    if (!node)
        return;
    for (const auto &tunable : tunables)
        sysctl_createv({.log = log,
                        .parent = &node,
                        .path = {CTL_CREATE},
                        .name = tunable.name,
                        .type = CTLTYPE_INT,
                        .flags = TUNABLE,
                        .data = tunable.value,
                        .size = sizeof(int)});

    /* Constants of the standard. */
    static constinit const struct {
        const char *name;
        int value;
    } constants[] = {
        {"pri_min", SCHED_PRI_MIN},
        {"pri_max", SCHED_PRI_MAX},
    };
    for (const auto &constant : constants)
        sysctl_createv({.log = log,
                        .parent = &node,
                        .path = {CTL_CREATE},
                        .name = constant.name,
                        .type = CTLTYPE_INT,
                        .flags = PERMANENT | CTLFLAG_IMMEDIATE,
                        .value = std::uint64_t(constant.value)});
    sysctl_createv({.log = log,
                    .path = {CTL_KERN, CTL_CREATE},
                    .name = "posix_sched",
                    .type = CTLTYPE_INT,
                    .flags = PERMANENT | CTLFLAG_IMMEDIATE,
                    .value = 200112});
}

/* The time slice in milliseconds. */
static int sysctl_sched_rtts(const sysctl_request *r, const sysctlnode *node)
{
    constexpr int FITS = 131072; /* times 1000, with room */
    int milliseconds = sched_rrticks < FITS ? sched_rrticks * 1000 / hz : sched_rrticks / hz * 1000;
    sysctlnode copy = *node;

    copy.sysctl_data = &milliseconds;
    return sysctl_lookup(r, &copy);
}

void sysctl_sched_4orq_setup(sysctllog **log)
{
    static char name[] = "4.4ORQ";
    const sysctlnode *node = create_sched_node(log);

    if (!node)
        return;
    sched_rrticks = hz / 10;
    sysctl_createv({.log = log,
                    .parent = &node,
                    .path = {CTL_CREATE},
                    .name = "name",
                    .type = CTLTYPE_STRING,
                    .flags = PERMANENT,
                    .data = name,
                    .size = sizeof(name)});
    sysctl_createv({.log = log,
                    .parent = &node,
                    .path = {CTL_CREATE},
                    .name = "rtts",
                    .type = CTLTYPE_INT,
                    .flags = PERMANENT,
                    .handler = sysctl_sched_rtts});
}
