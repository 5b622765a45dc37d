/*
 * The clock that goes on while the power is off.
 *
 * A driver registers the one chip there is, with what it can do: read and set the time in seconds
 * or as a date. At start the system's time comes from the chip, checked against the time that the
 * root file system last knew; where there is no chip, that time has to do. Whoever sets the time
 * afterwards has it written to the chip.
 *
 * `todr_mutex` guards the chip, and may be held for long: chips are slow.
 */
#pragma once

#include "abi/types.h"
#include "kern/base/annotations.h"

struct clock_ymdhms;

struct todr_chip_handle {
    void *cookie;
    void *bus_cookie;
    time_t base_time; /* what the root file system knew, for chips that keep no year */

    /* All are optional, but for one way to read. They return an error. */
    int (*todr_gettime)(todr_chip_handle *, timeval *);
    int (*todr_settime)(todr_chip_handle *, const timeval *);
    int (*todr_gettime_ymdhms)(todr_chip_handle *, clock_ymdhms *);
    int (*todr_settime_ymdhms)(todr_chip_handle *, const clock_ymdhms *);
    int (*todr_setwen)(todr_chip_handle *, int enable); /* around each use of the chip */
};

extern "C" {
extern todr_chip_handle *todr_handle;
extern int rtc_offset; /* minutes from the chip's time to universal time */

void todr_init();
void todr_attach(todr_chip_handle *);

extern struct kmutex todr_mutex;
void todr_lock() ACQUIRES(todr_mutex);
void todr_unlock() RELEASES(todr_mutex);
bool todr_lock_owned();

void inittodr(time_t from_root); /* set the time; `from_root` is 0 where nobody knew any */
void resettodr();                /* set the chip by the time */

/* The same, with the chip locked. */
void todr_set_systime(time_t from_root) REQUIRES(todr_mutex);
void todr_save_systime() REQUIRES(todr_mutex);
}
