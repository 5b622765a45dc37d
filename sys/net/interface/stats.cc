/*
 * Allocates, frees and adds up the counters that each CPU keeps for an interface. For a sum, a
 * callback visits each CPU's copy and adds it to one common result.
 */
#include "net/interface/stats.h"
#include "kern/cpu/xcall.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"
#include "net/interface/if.h"

void if_stats_init(ifnet *ifp)
{
    ifp->if_stats = percpu_alloc(sizeof(if_data::ifi_counters));
}

void if_stats_fini(ifnet *ifp)
{
    // The pointer is cleared after freeing, so a second call does nothing.
    if (!ifp->if_stats)
        return;
    percpu_free(ifp->if_stats, sizeof(if_data::ifi_counters));
    ifp->if_stats = nullptr;
}

struct stats_sum {
    if_data *to;
    bool zero;
};

/* Reading and clearing are one step, so that nothing is lost between them. */
static void if_stats_to_if_data_cb(void *copy, void *argument, cpu_info *)
{
    // Keeps interrupts up to this level from counting between the addition and the clearing.
    const spl_guard level(IPL_VM);
    auto counters = static_cast<std::uint64_t *>(copy);
    auto sum = static_cast<const stats_sum *>(argument);

    for (unsigned i = 0; i < IF_STAT_COUNT; i++) {
        sum->to->ifi_counters[i] += counters[i];
        if (sum->zero)
            counters[i] = 0;
    }
}

void if_stats_to_if_data(ifnet *ifp, if_data *to, bool zero)
{
    stats_sum sum = {to, zero};

    // Must come before the callbacks, which add to what is there.
    memset(to, 0, sizeof(*to));
    percpu_foreach_xcall(ifp->if_stats, XC_HIGHPRI | xc_encode_ipl(IPL_SOFTNET),
                         if_stats_to_if_data_cb, &sum);
}
