/* The event counters that are there from the start, in the order in which kern.evcnt tells them. */
#include "kern/alloc/vmem_impl.h"
#include "kern/base/evcnt.h"
#include "kern/exec/vmcmd.h"
#include "kern/sync/pserialize.h"
#include "uvm/pmap/events.h"

static constinit const std::span<evcnt> counters[] = {
    {&vmem_ev_static_bt_count, 1},
    {&vmem_ev_static_bt_inuse, 1},
    {&psz_ev_excl, 1},
    {&vmcmd_ev_calls, 1},
    {&vmcmd_ev_extends, 1},
    {&vmcmd_ev_kills, 1},
    pmap_evcnts,
};

constinit const std::span<const std::span<evcnt>> static_evcnts = counters;
