/*
 * Statistics of protocols: an array of 64-bit counters on each CPU, which counts without a lock,
 * and a "stats" node that shows their sums.
 */
#pragma once

#include "kern/sync/percpu.h"
#include "kern/sysctl/sysctl.h"
#include <span>

/* Count on this CPU. */
inline void netstat_add(percpu *counters, unsigned which, std::uint64_t amount = 1)
{
    static_cast<std::uint64_t *>(percpu_getref(counters))[which] += amount;
    percpu_putref(counters);
}

void netstat_sum(percpu *, std::span<std::uint64_t> sums);

/* For the node's handler. */
extern "C" int netstat_sysctl(percpu *, unsigned counters, const sysctl_request *,
                              const sysctlnode *);
