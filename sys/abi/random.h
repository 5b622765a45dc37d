/* getrandom() */
#pragma once

enum : unsigned {
    GRND_NONBLOCK = 0x1,
    GRND_RANDOM = 0x2,   /* as few bytes as the pool can answer for */
    GRND_INSECURE = 0x4, /* whatever there is */
};
