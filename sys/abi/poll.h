/* Waiting for descriptors. */
#pragma once

#include <cstdint>

struct pollfd {
    int fd; /* negative: an entry to skip */
    std::int16_t events;
    std::int16_t revents;
};
static_assert(sizeof(pollfd) == 8);

enum : int {
    POLLIN = 0x1,
    POLLPRI = 0x2,
    POLLOUT = 0x4,
    POLLERR = 0x8, /* these three are told without being asked for */
    POLLHUP = 0x10,
    POLLNVAL = 0x20,
    POLLRDNORM = 0x40,
    POLLRDBAND = 0x80,
    POLLWRNORM = POLLOUT,
};

inline constexpr int INFTIM = -1;
