/*
 * What time it is, in any context and without a lock. Uptime never goes back; the time of
 * day is uptime plus the time of the start, which setting the clock changes.
 *
 * The plain forms read the counter. Those in `get` tell the time of the last clock tick,
 * which costs a few loads.
 */
#pragma once

#include "abi/types.h"
#include "kern/sync/mutex.h"
#include "kern/time/clock/bintime.h"

extern "C" {
extern volatile time_t time_second; /* time of day */
extern volatile time_t time_uptime;

/* Moves on when the `get` forms have something new to tell. */
extern volatile unsigned time_readings;

void inittimecounter();

void binuptime(bintime *);
void nanouptime(timespec *);
void microuptime(timeval *);
void bintimeofday(bintime *);
void nanotime(timespec *);
void microtime(timeval *);

void getbinuptime(bintime *);
void getnanouptime(timespec *);
void getmicrouptime(timeval *);
void getbintime(bintime *);
void getnanotime(timespec *);
void getmicrotime(timeval *);

void getbinboottime(bintime *);
void getnanoboottime(timespec *);
void getmicroboottime(timeval *);

extern kmutex timecounter_lock; /* setting the clock, and the choice of its counter */
void tc_setclock(const timespec *);
void tc_ticktock(); /* a clock tick */
}

/* When something last happened that happens often, by getnanotime(): mostly it is right already. */
struct last_time : timespec {
    void set_now()
    {
        const unsigned now = time_readings;
        if (reading != now) {
            getnanotime(this);
            reading = now;
        }
    }

private:
    unsigned reading;
};
