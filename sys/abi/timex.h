/* What a time daemon and the kernel tell each other about the clock. */
#pragma once

#include "abi/types.h"

/* `modes`: what is to be changed. */
enum : unsigned {
    MOD_OFFSET = 0x0001,
    MOD_FREQUENCY = 0x0002,
    MOD_MAXERROR = 0x0004,
    MOD_ESTERROR = 0x0008,
    MOD_STATUS = 0x0010,
    MOD_TIMECONST = 0x0020,
    MOD_PPSMAX = 0x0040, /* nothing here uses pulses to steer the clock */
    MOD_TAI = 0x0080,
    MOD_MICRO = 0x1000,
    MOD_NANO = 0x2000,
    MOD_CLKB = 0x4000,
    MOD_CLKA = 0x8000,
};

/* `status` */
enum : int {
    STA_PLL = 0x0001, /* offsets are taken */
    STA_PPSFREQ = 0x0002,
    STA_PPSTIME = 0x0004,
    STA_FLL = 0x0008,
    STA_INS = 0x0010, /* the day has a second more */
    STA_DEL = 0x0020, /* or less */
    STA_UNSYNC = 0x0040,
    STA_FREQHOLD = 0x0080,
    STA_PPSSIGNAL = 0x0100,
    STA_PPSJITTER = 0x0200,
    STA_PPSWANDER = 0x0400,
    STA_PPSERROR = 0x0800,
    STA_CLOCKERR = 0x1000,
    STA_NANO = 0x2000, /* offsets are nanoseconds, not microseconds */
    STA_MODE = 0x4000, /* the last one was used to lock the frequency */
    STA_CLK = 0x8000,
    STA_RONLY = 0xff00, /* the kernel's own to change */
};

/* What the calls return: how far the clock is with a leap second, or that nobody looks after it. */
enum : int {
    TIME_OK = 0,
    TIME_INS = 1,
    TIME_DEL = 2,
    TIME_OOP = 3, /* in the additional second */
    TIME_WAIT = 4,
    TIME_ERROR = 5,
};

struct timex {
    std::uint32_t modes;
    std::int32_t offset;
    std::int32_t freq; /* parts in a million * 2^16 */
    std::int32_t maxerror;
    std::int32_t esterror;
    std::int32_t status;
    std::int32_t constant;
    std::int32_t precision;
    std::int32_t tolerance;
    std::int32_t ppsfreq;
    std::int32_t jitter;
    std::int32_t shift;
    std::int32_t stabil;
    std::int32_t jitcnt;
    std::int32_t calcnt;
    std::int32_t errcnt;
    std::int32_t stbcnt;
};

static_assert(sizeof(timex) == 68);

struct ntptimeval {
    timespec time;
    std::int32_t maxerror;
    std::int32_t esterror;
    std::int32_t tai;
    std::int32_t time_state;
};

static_assert(sizeof(ntptimeval) == 32);
