/*
 * Declares reading and steering the kernel's clock discipline for time synchronisation.
 */
#pragma once

#include "abi/timex.h"

extern "C" {
int ntp_adjtime(timex *);
int ntp_gettime(ntptimeval *);
}
