/*
 * Sends pulses without any hardware, by capturing and reporting an event in one go, and compares
 * the stamps with nanotime() taken just before and after. One state goes through the whole test,
 * so the order counts: the first pulse makes the counter known, and each later part sets its own
 * parameters.
 */
#include "abi/errno.h"
#include "kern/test/ktest.h"
#include "kern/time/clock/pps.h"
#include "kern/time/clock/timecounter.h"

static std::int64_t nanoseconds(const timespec &time)
{
    return time.tv_sec * 1000000000 + time.tv_nsec;
}

static void pulse(pps_state *pps, int event, const bintime *reference = nullptr,
                  int mode = PPS_REFEVNT_PPS | PPS_REFEVNT_CAPTURE)
{
    // Held across both calls: a new snapshot needs this lock too, so none can come between capture
    // and event.
    mutex_spin_guard guard(timecounter_lock);
    pps_capture(pps);
    pps_ref_event(pps, event, reference, mode);
}

static int control(pps_state *pps, std::uint32_t command, void *data)
{
    mutex_spin_guard guard(timecounter_lock);
    return pps_ioctl(command, data, pps);
}

KTEST(edges_get_the_time_of_day)
{
    pps_state pps = {.ppscap = PPS_CAPTUREASSERT};
    pps_params_t params = {};
    pps_info_t info = {};
    timespec before, after;
    int capabilities;

    {
        mutex_spin_guard guard(timecounter_lock);
        pps_init(&pps);
    }
    KCHECK_EQ(control(&pps, PPS_IOC_GETCAP, &capabilities), 0);
    // 0x1 is the assert edge, 0x10 its offset, added by pps_init(), and 0x1000 the timespec
    // format.
    KCHECK_EQ(capabilities, 0x1011);
    params.mode = PPS_CAPTURECLEAR;
    KCHECK_EQ(control(&pps, PPS_IOC_SETPARAMS, &params), EINVAL);

    pulse(&pps, PPS_CAPTUREASSERT); /* the counter is new to it */
    KCHECK_EQ(pps.ppsinfo.assert_sequence, 0);
    nanotime(&before);
    pulse(&pps, PPS_CAPTUREASSERT);
    nanotime(&after);
    KCHECK_EQ(control(&pps, PPS_IOC_FETCH, &info), 0);
    KCHECK_EQ(info.assert_sequence, 1);
    KCHECK(nanoseconds(before) <= nanoseconds(info.assert_timestamp) &&
           nanoseconds(info.assert_timestamp) <= nanoseconds(after));

    params.mode = PPS_CAPTUREASSERT | PPS_OFFSETASSERT;
    params.assert_offset = {-1, 900000000}; /* a tenth of a second earlier */
    KCHECK_EQ(control(&pps, PPS_IOC_SETPARAMS, &params), 0);
    nanotime(&before);
    pulse(&pps, PPS_CAPTUREASSERT);
    nanotime(&after);
    // The tenth of a second is put back, so that the stamp must again lie between the two
    // readings.
    const std::int64_t stamp = nanoseconds(pps.ppsinfo.assert_timestamp) + 100000000;
    KCHECK(nanoseconds(before) <= stamp && stamp <= nanoseconds(after));
    // The carry must have left a proper fraction.
    KCHECK(pps.ppsinfo.assert_timestamp.tv_nsec >= 0 &&
           pps.ppsinfo.assert_timestamp.tv_nsec < 1000000000);

    /* With a reference a quarter of a second before the event: as far behind a whole second. */
    bintime reference;
    // Drops the offset, which would shift the result below.
    params.mode = PPS_CAPTUREASSERT;
    KCHECK_EQ(control(&pps, PPS_IOC_SETPARAMS, &params), 0);
    bintimeofday(&reference);
    // 2^62 of 2^64 is a quarter.
    const bintime quarter = {0, std::uint64_t{1} << 62};
    bintime_sub(&reference, &quarter);
    pulse(&pps, PPS_CAPTUREASSERT, &reference, PPS_REFEVNT_CAPTURE);
    // The time between reading the reference and the capture adds to the quarter; the division
    // ignores it while it stays under a millisecond.
    KCHECK_EQ(pps.ppsinfo.assert_timestamp.tv_nsec / 1000000, 250);
}
