/*
 * Declares giving up the processor, beside the scheduler's constants and types.
 */
#pragma once

#include "abi/sched.h"
#include "abi/sched_class.h"

extern "C" int sched_yield();
