/*
 * Plays both the clock and the time daemon: requests go in through ntp_adjtime1(), and seconds
 * pass by calling ntp_update_second() directly, so that hours take no real time. What is checked
 * is the correction that comes back, the changed second, and the state that an empty request
 * reports. The correction's state is shared by all tests, so those that set a status, an offset or
 * a frequency end by clearing it.
 */
#include "abi/timex.h"
#include "kern/test/ktest.h"
#include "kern/time/clock/ntp.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"
#include "machine/ipl.h"
#include <initializer_list>

// One nanosecond per second in the unit of the corrections.
static constexpr std::int64_t ONE = std::int64_t{1} << 32;

// Hands back what ntp_adjtime1() wrote into the copy. An empty request, adjust({}), changes
// nothing and so serves to read the present values.
static timex adjust(timex clock)
{
    ntp_adjtime1(&clock);
    return clock;
}

// The offset goes to 0 first and the frequency after it, because an offset can itself alter the
// frequency. The second request also returns the unit to microseconds, on which later tests rely.
static void forget_everything()
{
    adjust({.modes = MOD_STATUS | MOD_NANO | MOD_TIMECONST | MOD_OFFSET, .status = STA_PLL});
    adjust({.modes = MOD_STATUS | MOD_MICRO | MOD_FREQUENCY, .status = STA_UNSYNC});
}

static std::int64_t next_second(time_t *second)
{
    std::int64_t adjustment;
    mutex_spin_guard guard(timecounter_lock);
    ntp_update_second(&adjustment, second);
    return adjustment;
}

/*
 * An oscillator that runs 200 parts in a million too fast, or slow, is measured every 16 seconds by
 * somebody who is wrong by up to 200 µs himself.
 */
static void keep_time(int wrong_ppm)
{
    constexpr int hours = 4;
    const spl_guard no_clock_interrupts(IPL_HIGH); /* they would set time_second */
    // It starts 30 ms ahead.
    std::int64_t ahead = 30'000'000 * ONE;         /* ns * 2^32 that the clock is */
    std::int64_t worst = 0;
    time_t second = 1'000'000;

    adjust({.modes = MOD_STATUS | MOD_NANO | MOD_TIMECONST, .status = STA_PLL, .constant = 2});
    for (int i = 0; i < hours * 3600; i++) {
        time_second = ++second;
        // 200 ppm are 200,000 ns gained in each second; the correction for that second, negative
        // if the clock is ahead, is added to it.
        ahead += std::int64_t{wrong_ppm} * 1000 * ONE + next_second(&second);
        if (i % 16 == 0) {
            const int jitter = int(ktest_random() % 400'000) - 200'000;
            // The offset is what the clock lacks, hence the minus: 30 ms ahead is reported as
            // -30,000,000 ns, give or take the jitter.
            adjust({.modes = MOD_OFFSET, .offset = std::int32_t(-ahead / ONE) + jitter});
        }
        // The first hour is left for settling. After it the error must stay below 1 ms.
        if (i > 3600)
            worst = max(worst, ahead < 0 ? -ahead : ahead);
    }
    KCHECK(worst / ONE < 1'000'000);
    // Frequencies are in ppm * 65536. An oscillator 200 ppm too fast must have led to a value
    // between -205 and -195 ppm.
    const int found = adjust({}).freq / 65536;
    KCHECK(found >= -wrong_ppm - 5 && found <= -wrong_ppm + 5);
    forget_everything();
}

KTEST(a_wrong_oscillator_is_steered)
{
    keep_time(200);
    keep_time(-200);
}

KTEST(a_day_has_a_second_more_or_less)
{
    // STA_INS makes the day a second longer, STA_DEL a second shorter.
    static constexpr struct {
        int status;
        int change; /* of the day's length */
    } cases[] = {{0, 0}, {STA_INS, 1}, {STA_DEL, -1}};
    constexpr time_t midnight = 86400 * 20000;

    for (auto &c : cases) {
        ntptimeval before, after;
        time_t second = midnight - 10;
        int length = 0;

        adjust({.modes = MOD_STATUS, .status = c.status});
        ntp_gettime(&before);
        // Each turn is one real second. An inserted second sets `second` back once, so that
        // reaching midnight from ten seconds before takes 11 turns; a deleted one skips a second,
        // and 9 are enough.
        for (; second < midnight; length++)
            next_second(&++second);
        KCHECK_EQ(length, 10 + c.change);
        ntp_gettime(&after);
        KCHECK_EQ(after.tai - before.tai, c.change);

        next_second(&++second); /* it happens once, and then waits for the word to be taken back */
        KCHECK_EQ(second, midnight + 1);
        KCHECK_EQ(ntp_timestatus(), c.change ? TIME_WAIT : TIME_OK);
        // Status 0 takes the announcement back, and the next second leaves TIME_WAIT.
        adjust({.modes = MOD_STATUS});
        next_second(&++second);
        KCHECK_EQ(ntp_timestatus(), TIME_OK);
    }
    forget_everything();
}

KTEST(wild_requests_are_limited)
{
    constexpr int ppm = 65536;

    // 500 ppm is the limit either way; INT32_MIN also shows that the most negative value is
    // handled.
    KCHECK_EQ(adjust({.modes = MOD_FREQUENCY, .freq = 600 * ppm}).freq, 500 * ppm);
    KCHECK_EQ(adjust({.modes = MOD_FREQUENCY, .freq = INT32_MIN}).freq, -500 * ppm);
    KCHECK_EQ(adjust({.modes = MOD_TIMECONST, .constant = 15}).constant, 10);
    KCHECK_EQ(adjust({.modes = MOD_TIMECONST, .constant = -3}).constant, 0);

    // Without MOD_NANO the offset is in microseconds, so the limit of half a second reads 500,000
    // here and 500,000,000 in nanoseconds below.
    const timex locked = {.modes = MOD_STATUS | MOD_OFFSET, .offset = INT32_MAX, .status = STA_PLL};
    KCHECK_EQ(adjust(locked).offset, 500'000);
    KCHECK_EQ(adjust({.modes = MOD_NANO | MOD_OFFSET, .offset = -2'000'000'000}).offset,
              -500'000'000);

    /* Years since the last measurement, forwards and backwards. */
    const spl_guard no_clock_interrupts(IPL_HIGH);
    // The first and last steps go far forwards, the middle one back to 5. However long the
    // interval seems, the frequency must keep to its limits.
    for (time_t then : {time_t{1} << 40, time_t{5}, time_t{1} << 50}) {
        time_second = then;
        const int freq = adjust({.modes = MOD_OFFSET, .offset = 500'000'000}).freq;
        KCHECK(freq >= -500 * ppm && freq <= 500 * ppm);
    }
    forget_everything();
}

/* What it was wrong by before, and the time by which it jumps, do not make it wrong again. */
KTEST(a_clock_that_is_set_stays_right)
{
    constexpr int off = 100'000'000;
    const timex offset = {
        .modes = MOD_STATUS | MOD_NANO | MOD_OFFSET, .offset = off, .status = STA_PLL};

    for (const int step : {5000, -5000}) {
        timespec now;

        adjust(offset);
        // Clears what the offset may have taught about the frequency, so that the last check sees
        // just the effect of the offset after the step.
        adjust({.modes = MOD_FREQUENCY});
        time_adjtime = 2'000'000;
        nanotime(&now);
        now.tv_sec += step;
        tc_setclock(&now);
        KCHECK_EQ(time_adjtime, 0);
        KCHECK_EQ(adjust({}).offset, 0);
        // If the 5000 seconds of the step counted as time since the last measurement, this offset
        // would yield a frequency.
        KCHECK_EQ(adjust(offset).freq, 0);
    }
    forget_everything();
}

KTEST(adjtime_is_done_in_small_steps)
{
    time_t second = 100;
    int seconds = 0;

    // The rest falls from 1,010,700 µs by 5000 a second to 995,700, and from there by 500. The
    // exact comparison needs an offset and a frequency of 0, as the tests before leave them.
    time_adjtime = 1'010'700;
    const int steps[] = {5000, 5000, 5000, 500, 500};
    for (int step : steps)
        KCHECK_EQ(next_second(&second), step * 1000 * ONE);
    while (time_adjtime > 0) {
        next_second(&second);
        seconds++;
    }
    KCHECK_EQ(seconds, 1990); /* 994,700 µs, 500 at a time */
    KCHECK_EQ(next_second(&second), 0);
}
