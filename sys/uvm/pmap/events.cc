/*
 * Builds the table of counter records from the shared list at compile time, so that each record
 * stands at its enumerator's index.
 */
#include "uvm/pmap/events.h"
#include <string_view>

static constexpr evcnt event(std::string_view name)
{
    return {
        .ev_type = EVCNT_TYPE_MISC,
        .ev_grplen = 4,
        .ev_namelen = std::uint8_t(name.size()),
        .ev_group = "pmap",
        .ev_name = name.data(),
    };
}

#define PMAP_EVENT_RECORD(name, text) event(text),
constinit evcnt pmap_evcnts[unsigned(pmap_event::COUNT)] = {PMAP_EVENTS(PMAP_EVENT_RECORD)};
#undef PMAP_EVENT_RECORD
