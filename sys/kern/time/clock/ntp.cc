/*
 * Works out by how much the clock is corrected in each second. ntp_adjtime1() takes in offsets, a
 * frequency and status bits; ntp_update_second() turns them into one adjustment, the sum of a
 * share of the offset, the frequency and a slew for adjtime(), and moves the second itself for a
 * leap. An offset is used up as it is applied, while the frequency stays until it is changed.
 * timecounter_lock guards this state: ntp_update_second() expects its caller to hold it, while the
 * calls that set or read the state for programs take it themselves.
 */
#include "kern/time/clock/ntp.h"
#include "abi/timex.h"
#include "kern/base/assert.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"

static constexpr std::int64_t MAX_PHASE = 500'000'000; /* ns */
static constexpr std::int64_t MAX_FREQUENCY = 500'000; /* ns/s */
static constexpr int MAX_TIME_CONSTANT = 10;
static constexpr int PHASE_LOOP_SHIFT = 4;
static constexpr int FREQUENCY_LOOP_SHIFT = 2;
static constexpr time_t MIN_FREQUENCY_INTERVAL = 256;
static constexpr time_t MAX_FREQUENCY_INTERVAL = 2048;
static constexpr int TOLERANCE = 32'500'000;      /* 500 ppm * 65 * 1000 */
static constexpr std::int32_t ERROR_GROWTH = 500; /* µs a second, while nobody looks */
static constexpr time_t DAY = 86400;

/* Numbers with 32 bits behind the point. All rounding is towards zero. */
using fixed_point = std::int64_t;

static constexpr fixed_point fixed(std::int64_t whole)
{
    // The whole part must stay within 32 signed bits; the largest one here, 500'000'000, does.
    return whole * (std::int64_t{1} << 32);
}

static constexpr std::int64_t whole_part(fixed_point value)
{
    return value / (std::int64_t{1} << 32);
}

static constexpr fixed_point divided(fixed_point value, int shift)
{
    // Shifting a negative number directly would round down: -1 >> 4 is -1, so a small negative
    // offset would never shrink to 0.
    return value < 0 ? -(-value >> shift) : value >> shift;
}

// In µs, what adjtime() still has to get; each second takes its part off.
constinit std::int64_t time_adjtime = 0;

static constinit int time_state = TIME_OK;
static constinit int time_status = STA_UNSYNC;
static constinit std::int32_t time_tai = 0;     /* s that atomic time is ahead */
static constinit std::int32_t time_monitor = 0; /* ns, the last offset that was given */
static constinit std::int32_t time_constant = 0;
static constinit std::int32_t time_maxerror = 500'000; /* µs */
static constinit std::int32_t time_esterror = 500'000;
// 0 means that no offset has come since the clock was set.
static constinit time_t time_reftime = 0;     /* of the last offset */
static constinit fixed_point time_offset = 0; /* ns, still to be applied */
static constinit fixed_point time_freq = 0;   /* ns/s */

void ntp_init()
{
    time_freq = 0;
    time_offset = 0;
}

// What was left to correct was measured against the old time and is dropped. The frequency is
// kept, as setting the time does not change how fast the clock runs.
void ntp_clock_is_set()
{
    time_adjtime = 0;
    time_offset = 0;
    time_reftime = 0;
}

static void limit_frequency()
{
    time_freq = clamp(time_freq, fixed(-MAX_FREQUENCY), fixed(MAX_FREQUENCY));
}

/* An offset that built up over so many seconds. Too much of it is as good as the limit. */
static fixed_point over_seconds(fixed_point offset, time_t seconds)
{
    fixed_point result;

    if (__builtin_mul_overflow(offset, seconds, &result))
        return (offset < 0) == (seconds < 0) ? fixed(2 * MAX_FREQUENCY) : fixed(-2 * MAX_FREQUENCY);
    // Twice the limit is enough to go from one end of the frequency range to the other: -500'000 +
    // 1'000'000 = 500'000. It also keeps the sum in hardupdate() from overflowing.
    return clamp(result, fixed(-2 * MAX_FREQUENCY), fixed(2 * MAX_FREQUENCY));
}

/* The clock is off by so many nanoseconds: learn from it what its frequency is. */
static void hardupdate(std::int64_t offset) REQUIRES(timecounter_lock)
{
    KASSERT(mutex_owned(&timecounter_lock));
    if (!(time_status & STA_PLL))
        return;

    const int pulses = time_status & STA_PPSSIGNAL;
    // While pulses set the time, an offset from a program does not replace theirs.
    if (!pulses || !(time_status & STA_PPSTIME)) {
        time_monitor = clamp(offset, -MAX_PHASE, MAX_PHASE);
        time_offset = fixed(time_monitor);
    }
    const time_t now = time_second;
    if (pulses && (time_status & STA_PPSFREQ)) {
        time_reftime = now;
        return;
    }

    // This makes `passed` 0, so the offset corrects the phase but leaves the frequency alone.
    if ((time_status & STA_FREQHOLD) || time_reftime == 0)
        time_reftime = now;
    const time_t passed = now - time_reftime;
    const int shift = (PHASE_LOOP_SHIFT + FREQUENCY_LOOP_SHIFT + time_constant) * 2;
    // With time constant 0 the shift is 12: an offset of 1'000'000 ns after 64 s adds 1'000'000 /
    // 4096 * 64 = 15'625 ns/s.
    time_freq += over_seconds(divided(fixed(time_monitor), shift), passed);
    time_status &= ~STA_MODE;
    // After a long gap the frequency is also taken from offset over time: from 256 s on if STA_FLL
    // asks for it, and in any case beyond 2048 s.
    if (passed >= MIN_FREQUENCY_INTERVAL &&
        ((time_status & STA_FLL) || passed > MAX_FREQUENCY_INTERVAL)) {
        // Offsets of 1'024'000 ns after 1024 s give 16'000 here and 16'000 / 64 = 250 ns/s below,
        // a quarter of the 1000 ns/s measured.
        const std::int64_t drift = (std::int64_t{time_monitor} << PHASE_LOOP_SHIFT) / passed;
        time_freq += divided(fixed(drift), PHASE_LOOP_SHIFT + FREQUENCY_LOOP_SHIFT);
        time_status |= STA_MODE;
    }
    time_reftime = now;
    limit_frequency();
}

static void set_status(int wanted)
{
    // Leaving the loop ends a leap second in progress and drops the read-only bits, so that the
    // line below finds none to keep.
    if ((time_status & STA_PLL) && !(wanted & STA_PLL)) {
        time_state = TIME_OK;
        time_status = STA_UNSYNC;
    }
    time_status = (time_status & STA_RONLY) | (wanted & ~STA_RONLY);
}

static void set_frequency(std::int32_t wanted)
{
    // 1 ppm is 1000 ns/s, and 16 more bits go behind the point: 65536 becomes fixed(1000).
    time_freq = std::int64_t{wanted} * 65536 * 1000; /* from ppm * 2^16 */
    limit_frequency();
}

// The order counts: hardupdate() comes last because it uses the status, time constant, unit and
// frequency that the same call may set.
static void change_clock(const timex &wanted) REQUIRES(timecounter_lock)
{
    if (wanted.modes & MOD_MAXERROR)
        time_maxerror = wanted.maxerror;
    if (wanted.modes & MOD_ESTERROR)
        time_esterror = wanted.esterror;
    if (wanted.modes & MOD_STATUS)
        set_status(wanted.status);
    if (wanted.modes & MOD_TIMECONST)
        time_constant = clamp<std::int32_t>(wanted.constant, 0, MAX_TIME_CONSTANT);
    if ((wanted.modes & MOD_TAI) && wanted.constant > 0)
        time_tai = wanted.constant;
    if (wanted.modes & MOD_NANO)
        time_status |= STA_NANO;
    if (wanted.modes & MOD_MICRO)
        time_status &= ~STA_NANO;
    if (wanted.modes & MOD_CLKB)
        time_status |= STA_CLK;
    if (wanted.modes & MOD_CLKA)
        time_status &= ~STA_CLK;
    if (wanted.modes & MOD_FREQUENCY)
        set_frequency(wanted.freq);
    // Microseconds are limited to half a second before they are multiplied, so the product cannot
    // overflow.
    if (wanted.modes & MOD_OFFSET)
        hardupdate(time_status & STA_NANO
                       ? wanted.offset
                       : clamp<std::int64_t>(wanted.offset, -500'000, 500'000) * 1000);
}

void ntp_adjtime1(timex *clock)
{
    mutex_spin_guard guard(timecounter_lock);

    change_clock(*clock);
    const bool nano = time_status & STA_NANO;
    clock->offset = whole_part(time_offset) / (nano ? 1 : 1000);
    // Dividing first keeps the product within 64 bits at the highest frequency. 1000 ns/s comes
    // out as 65536 again.
    clock->freq = whole_part(time_freq / 1000 * 65536);
    clock->maxerror = time_maxerror;
    clock->esterror = time_esterror;
    clock->status = time_status;
    clock->constant = time_constant;
    clock->precision = nano ? 1 : 0;
    clock->tolerance = TOLERANCE;
}

/* At the end of the day, a second comes twice or not at all. */
static void leap(time_t *second)
{
    switch (time_state) {
    case TIME_OK:
        // Insertion wins if both bits are set.
        if (time_status & STA_INS)
            time_state = TIME_INS;
        else if (time_status & STA_DEL)
            time_state = TIME_DEL;
        break;
    case TIME_INS:
        if (!(time_status & STA_INS)) {
            time_state = TIME_OK;
        } else if (*second % DAY == 0) {
            // Second 86400 becomes 86399 again, so the last second of the day is seen twice.
            --*second;
            time_tai++;
            time_state = TIME_OOP;
        }
        break;
    case TIME_DEL:
        if (!(time_status & STA_DEL)) {
            time_state = TIME_OK;
        } else if ((*second + 1) % DAY == 0) {
            // Second 86399 becomes 86400 at once, so the last second of the day is left out.
            ++*second;
            time_tai--;
            time_state = TIME_WAIT;
        }
        break;
    case TIME_OOP:
        time_state = TIME_WAIT;
        break;
    case TIME_WAIT:
        // Waits until both bits are cleared, or one request would bring a leap second every day.
        if (!(time_status & (STA_INS | STA_DEL)))
            time_state = TIME_OK;
        break;
    }
}

/* What adjtime() asked for is done in small steps: µs for this second. */
static std::int64_t next_slew() REQUIRES(timecounter_lock)
{
    const std::int64_t rest = time_adjtime;

    // More than a second goes at 5000 µs a second, less at 500, and the last step takes what
    // remains: 1200 is done as 500, 500 and 200.
    if (rest > 1'000'000 || rest < -1'000'000)
        return rest > 0 ? 5000 : -5000;
    return clamp<std::int64_t>(rest, -500, 500);
}

void ntp_update_second(std::int64_t *adjustment, time_t *second)
{
    KASSERT(mutex_owned(&timecounter_lock));
    // The builtin stores the wrapped sum on overflow, hence the repair.
    if (__builtin_add_overflow(time_maxerror, ERROR_GROWTH, &time_maxerror))
        time_maxerror = INT32_MAX;
    leap(second);

    // With time constant 0 this is a sixteenth: of 16'000 ns, 1000 go now and 15'000 stay for
    // later, so the steps get smaller and smaller.
    const fixed_point phase = divided(time_offset, PHASE_LOOP_SHIFT + time_constant);
    time_offset -= phase;
    const std::int64_t slew = next_slew();
    time_adjtime -= slew;
    *adjustment = phase + time_freq + fixed(slew * 1000);
}

static bool nobody_keeps_time()
{
    const int s = time_status;

    // Trouble with the pulses counts only if time or frequency is meant to come from them.
    return (s & (STA_UNSYNC | STA_CLOCKERR)) ||
           ((s & (STA_PPSFREQ | STA_PPSTIME)) && !(s & STA_PPSSIGNAL)) ||
           ((s & STA_PPSTIME) && (s & STA_PPSJITTER)) ||
           ((s & STA_PPSFREQ) && (s & (STA_PPSWANDER | STA_PPSERROR)));
}

int ntp_timestatus()
{
    mutex_spin_guard guard(timecounter_lock);
    return nobody_keeps_time() ? TIME_ERROR : time_state;
}

void ntp_gettime(ntptimeval *clock)
{
    *clock = {};
    mutex_spin_guard guard(timecounter_lock);
    // Read under the lock, so that no leap can come between the time and the state and TAI offset
    // given with it.
    nanotime(&clock->time);
    clock->maxerror = time_maxerror;
    clock->esterror = time_esterror;
    clock->tai = time_tai;
    clock->time_state = time_state;
}
