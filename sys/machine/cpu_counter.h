/* The processor's own counter, for measuring short stretches: cpu_counter32(). */
#pragma once

#include "arch/mips/cpu/cp0.h"

inline constexpr unsigned CYCLES_PER_COUNT = 2;
