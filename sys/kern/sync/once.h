/*
 * An initialiser that the first caller runs and whose result every caller gets. An error
 * stays: it is not tried again. A record of zeroes has not run.
 */
#pragma once

#include <cstdint>

enum once_status : std::uint16_t {
    ONCE_VIRGIN = 0,
    ONCE_RUNNING = 1,
    ONCE_DONE = 2,
};

struct once_t {
    int o_error;
    std::uint16_t o_refcnt; /* inits not yet undone by a fini */
    volatile once_status o_status;
};

extern "C" {
void once_init();
int _init_once(once_t *, int (*initialise)());
void _fini_once(once_t *, void (*finalise)()); /* undoes one init; the last one runs it */
}

inline int RUN_ONCE(once_t *once, int (*initialise)())
{
    return (once->o_status == ONCE_DONE) ? once->o_error : _init_once(once, initialise);
}
