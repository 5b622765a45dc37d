/* The clock that goes on while the power is off. */
#pragma once

#include "abi/types.h"

extern "C" {
void todr_init();
void inittodr(time_t from_root); /* set the time by it; a file system's time, should it be wrong */
void resettodr();                /* set it by the time */
}
