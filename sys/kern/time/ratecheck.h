/* For messages that must not come too often. */
#pragma once

#include "abi/types.h"

extern "C" {
/* Nonzero, and `last` becomes now, when the interval has passed since then. */
int ratecheck(timeval *last, const timeval *interval);
}
