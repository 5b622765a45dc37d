/*
 * A hardware counter that can keep time. Its driver owns the record, which must stay valid
 * once tc_init() has registered it; the best registered counter is used.
 */
#pragma once

#include <cstdint>

struct timecounter {
    std::uint32_t (*tc_get_timecount)(timecounter *);
    void (*tc_poll_pps)(timecounter *); /* or null */
    std::uint32_t tc_counter_mask;      /* the bits that count */
    std::uint64_t tc_frequency;
    const char *tc_name;
    int tc_quality; /* negative: never chosen by itself */
    void *tc_priv;
    timecounter *tc_next; /* null while it is not registered */
};

extern "C" void tc_init(timecounter *);
