/*
 * Adds up a protocol's counters over the CPUs by a cross call, and shows the sums through sysctl
 * from a temporary array.
 */
#include "net/interface/netstat.h"
#include "kern/alloc/kmem.h"
#include "kern/cpu/xcall.h"
#include "machine/ipl.h"

static void add_counters(void *copy, void *argument, cpu_info *)
{
    // There must be no more sums than counters on a CPU.
    auto counters = static_cast<const std::uint64_t *>(copy);
    for (std::uint64_t &sum : *static_cast<std::span<std::uint64_t> *>(argument))
        sum += *counters++;
}

void netstat_sum(percpu *counters, std::span<std::uint64_t> sums)
{
    // The callbacks add to what is there: 5 and 7 give 12 only from 0.
    for (std::uint64_t &sum : sums)
        sum = 0;
    percpu_foreach_xcall(counters, XC_HIGHPRI | xc_encode_ipl(IPL_SOFTNET), add_counters, &sums);
}

int netstat_sysctl(percpu *counters, unsigned count, const sysctl_request *r,
                   const sysctlnode *node)
{
    std::span<std::uint64_t> sums(kmem_alloc_array<std::uint64_t>(count), count);
    netstat_sum(counters, sums);

    int error = sysctl_lookup_memory(r, node, sums.data(), sums.size_bytes());
    kmem_free_array(sums.data(), count);
    return error;
}
