/* The clock's rate, as a time daemon corrects it. */
#pragma once

#include "abi/types.h"

extern "C" {
/* What adjtime() asked for and is still to be done, in microseconds; under timecounter_lock. */
extern std::int64_t time_adjtime;

/*
 * A second begins, with timecounter_lock held: set the correction for it, in ns/s * 2^32. For
 * a leap second, change the second too.
 */
void ntp_update_second(std::int64_t *adjustment, time_t *second);
}
