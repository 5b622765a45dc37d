/*
 * A hardware counter that can keep time. Its driver owns the record, which must stay valid
 * until tc_detach() returns; the best registered counter is used.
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

extern "C" {
void tc_init(timecounter *);
int tc_detach(timecounter *); /* ESRCH; sleeps until nobody can be reading it */
void tc_gonebad(timecounter *);
std::uint64_t tc_getfrequency(); /* of the counter in use */
}
