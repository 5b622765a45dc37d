/*
 * Whether something that may come in masses, like a warning, shall happen now. The caller
 * keeps the state, zeroes at first, and serialises calls where a miscount matters.
 */
#pragma once

#include "abi/types.h"

extern "C" {
int ratecheck(timeval *last, const timeval *minimum_interval);

/* So often a second; negative: as often as it likes. */
int ppsratecheck(timeval *last, int *count, int limit);
}

/*
 * Of messages that programs, packets or devices can cause as often as they like. What strangers can
 * cause must not share a limit with what tells of an attack or of lost data: that has one of its
 * own, in the record of the disk, volume or file where there is one. allows() is asked last.
 */
struct message_limit {
    timeval last;
    int count;

    bool allows() { return ppsratecheck(&last, &count, 2); } /* now */
};
