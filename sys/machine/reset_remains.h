/*
 * What a reset left in the processor, cpu_reset_remains(): any number, but the same one until
 * the next reset. On a simulated board its seed decides.
 */
#pragma once

#include "arch/mips/cpu/cp0.h"
