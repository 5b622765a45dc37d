/*
 * Declares random bytes from the kernel; the result counts those delivered.
 */
#pragma once

#include "abi/random.h"
#include "abi/types.h"

extern "C" ssize_t getrandom(void *, std::size_t, unsigned flags);
