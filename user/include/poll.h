#pragma once

#include "abi/poll.h"

extern "C" int poll(pollfd *, unsigned count, int milliseconds);
