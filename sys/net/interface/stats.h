/*
 * An interface's counters. Each CPU counts for itself, without a lock; who wants to know adds them
 * up with if_stats_to_if_data().
 */
#pragma once

#include "abi/if.h"
#include "kern/sync/percpu.h"

struct ifnet;

extern "C" {
void if_stats_init(ifnet *);
void if_stats_fini(ifnet *);
/* The other members are cleared. `zero`: the counters begin again. */
void if_stats_to_if_data(ifnet *, if_data *, bool zero);
}

/* This CPU's counters, for a scope that must not sleep. */
class if_counters
{
public:
    explicit if_counters(percpu *stats)
        : stats_(stats), counters_(static_cast<std::uint64_t *>(percpu_getref(stats)))
    {
    }
    ~if_counters() { percpu_putref(stats_); }
    if_counters(const if_counters &) = delete;
    if_counters &operator=(const if_counters &) = delete;

    std::uint64_t &operator[](if_counter which) { return counters_[which]; }

private:
    percpu *stats_;
    std::uint64_t *counters_;
};
