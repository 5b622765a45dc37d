#pragma once

#include "abi/sched.h"

extern "C" int sched_yield();
