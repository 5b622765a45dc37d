#pragma once

#include "abi/types.h"

extern "C" int gettimeofday(timeval *, void *zone);
