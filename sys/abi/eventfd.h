/* Event counters. */
#pragma once

#include "abi/fcntl.h"

enum : int {
    EFD_SEMAPHORE = 0x2, /* each read takes one */
    EFD_NONBLOCK = O_NONBLOCK,
    EFD_CLOEXEC = O_CLOEXEC,
};
