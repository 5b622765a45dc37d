/* How a program is told of an event that it asked for. */
#pragma once

#include "abi/siginfo.h"

struct sigevent {
    std::int32_t sigev_notify;
    std::int32_t sigev_signo;
    sigval sigev_value;            /* comes with the signal */
    vaddr_t sigev_notify_function; /* the last two are the C library's affair */
    vaddr_t sigev_notify_attributes;
};

static_assert(sizeof(sigevent) == 20);

/* `sigev_notify`. */
enum : int {
    SIGEV_NONE = 0,
    SIGEV_SIGNAL = 1,
    SIGEV_THREAD = 2,
    SIGEV_HIGHEST = 3,
};
