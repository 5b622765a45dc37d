/*
 * Declares a counter that is used through a descriptor, starting at value.
 */
#pragma once

#include "abi/eventfd.h"

extern "C" int eventfd(unsigned value, int flags);
