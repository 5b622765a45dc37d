/*
 * Declares waiting on several descriptors, with a limit in milliseconds.
 */
#pragma once

#include "abi/poll.h"

extern "C" int poll(struct pollfd *, unsigned count, int milliseconds);
