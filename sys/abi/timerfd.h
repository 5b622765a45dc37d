/* Timers that are read from a descriptor. */
#pragma once

#include "abi/fcntl.h"
#include <cstdint>

/* When a timer is made, and */
enum : int {
    TFD_NONBLOCK = O_NONBLOCK,
    TFD_CLOEXEC = O_CLOEXEC,
};

/* when it is set. */
enum : int {
    TFD_TIMER_ABSTIME = 0x1,
    TFD_TIMER_CANCEL_ON_SET = 0x2, /* reads fail once somebody has set the clock */
};

enum : std::uint32_t {
    TFD_IOC_SET_TICKS = 0x80085400, /* 64 bits: how often it has run out */
};
