/*
 * Turns the counter's value at a pulse into a time of day. pps_capture() notes the count together
 * with the clock snapshot it belongs to; pps_ref_event() then picks a count, converts it by that
 * same snapshot and stores the stamp, which pps_ioctl() hands to programs. If the snapshot has
 * been replaced in between, its generation differs and the event is dropped. The caller holds
 * timecounter_lock throughout each call, and a capture has to come before its event.
 */
#include "kern/time/clock/pps.h"
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timehands.h"

// The driver has set the capture bits in `ppscap` beforehand: an edge that can be captured can
// also have an offset added to its stamp.
void pps_init(pps_state *pps)
{
    KASSERT(mutex_owned(&timecounter_lock));
    pps->ppscap |= PPS_TSFMT_TSPEC;
    if (pps->ppscap & PPS_CAPTUREASSERT)
        pps->ppscap |= PPS_OFFSETASSERT;
    if (pps->ppscap & PPS_CAPTURECLEAR)
        pps->ppscap |= PPS_OFFSETCLEAR;
}

int pps_ioctl(unsigned long command, void *data, pps_state *pps)
{
    KASSERT(mutex_owned(&timecounter_lock));
    KASSERT(pps != NULL);
    switch (command) {
    case PPS_IOC_CREATE:
    case PPS_IOC_DESTROY:
        return 0;
    case PPS_IOC_SETPARAMS: {
        const auto *wanted = static_cast<const pps_params_t *>(data);
        // One bit beyond the capabilities refuses the whole request, and the old parameters stay.
        if (wanted->mode & ~pps->ppscap)
            return EINVAL;
        pps->ppsparam = *wanted;
        return 0;
    }
    // SETPARAMS stored whatever version the program gave, so the version is written anew.
    case PPS_IOC_GETPARAMS:
        pps->ppsparam.api_version = PPS_API_VERS_1;
        *static_cast<pps_params_t *>(data) = pps->ppsparam;
        return 0;
    case PPS_IOC_GETCAP:
        *static_cast<int *>(data) = pps->ppscap;
        return 0;
    case PPS_IOC_FETCH:
        pps->ppsinfo.current_mode = pps->ppsparam.mode;
        *static_cast<pps_info_t *>(data) = pps->ppsinfo;
        return 0;
    case PPS_IOC_KCBIND:
        return EOPNOTSUPP;
    default:
        // The command is not one of these; the driver may know it.
        return EPASSTHROUGH;
    }
}

static std::uint64_t read_count(const timehands *th)
{
    // Widened before the addition, so that the sum carries beyond 32 bits.
    return std::uint64_t{counts_since(*th)} + th->th_offset_count;
}

void pps_capture(pps_state *pps)
{
    KASSERT(mutex_owned(&timecounter_lock));
    KASSERT(pps != NULL);
    pps->capth = current_timehands();
    // The generation is read before the count and compared after it. If it changed, count and
    // snapshot may not match, and 0 marks the capture as useless.
    pps->capgen = pps->capth->th_generation;
    pps->capcount = read_count(pps->capth);
    if (pps->capgen != pps->capth->th_generation)
        pps->capgen = 0;
}

/* False: there is no count that belongs to the capture's snapshot. */
static bool choose_count(const pps_state *pps, int source, std::uint64_t *count)
{
    if (source == PPS_REFEVNT_CAPTURE) {
        *count = pps->capcount;
        return true;
    }
    // The source is one value, not a set: two of its bits together are refused as well.
    if (source != PPS_REFEVNT_CURRENT && source != PPS_REFEVNT_CAPCUR)
        return false;

    const timehands *now = current_timehands();
    const unsigned generation = now->th_generation;
    *count = read_count(now);
    // A count read now will be converted by the capture's snapshot, so both readings must belong
    // to the same, unchanged generation.
    if (generation == 0 || generation != now->th_generation || generation != pps->capgen ||
        pps->capgen != pps->capth->th_generation)
        return false;
    if (source == PPS_REFEVNT_CAPCUR)
        *count = pps->capcount + (*count - pps->capcount) / 2;
    return true;
}

static bintime time_of_count(const timehands *th, std::uint64_t count)
{
    // The counts since the snapshot, scaled, are added to its uptime; the time of boot makes that
    // a time of day.
    bintime time = th->th_offset;
    const bintime boot = time_of_boot();

    add_counts(&time, th->th_scale, std::uint32_t(count - th->th_offset_count));
    bintime_add(&time, &boot);
    return time;
}

/* The event was as far from a whole second as the reference is before it. */
static void correct_by_reference(bintime *time, const bintime *reference)
{
    // An event at 10.30 with a reference at 10.05 is 0.25 s behind it. The event's time is rounded
    // to 10, and the result is 10.25.
    bintime distance = *time;

    bintime_sub(&distance, reference);
    // The top bit of the fraction is worth half a second: from there on, round up.
    if (time->frac >> 63)
        time->sec++;
    time->frac = 0;
    bintime_add(time, &distance);
}

static void add_offset(timespec *time, const timespec &offset)
{
    // One carry is enough if both parts are below a second in size. 5.3 s and {-1, 900000000} give
    // 4 s and 1,200,000,000 ns, which becomes 5.2 s.
    time->tv_sec += offset.tv_sec;
    time->tv_nsec += offset.tv_nsec;
    if (time->tv_nsec >= 1000000000) {
        time->tv_nsec -= 1000000000;
        time->tv_sec++;
    } else if (time->tv_nsec < 0) {
        time->tv_nsec += 1000000000;
        time->tv_sec--;
    }
}

void pps_ref_event(pps_state *pps, int event, const bintime *reference, int mode)
{
    const bool assert = event == PPS_CAPTUREASSERT;
    std::uint64_t &last = pps->ppscount[assert ? 0 : 1];
    std::uint64_t count;

    KASSERT(mutex_owned(&timecounter_lock));
    KASSERT(pps != NULL);
    if (!choose_count(pps, mode & PPS_REFEVNT_SOURCE, &count))
        return;
    // Counts of two counters cannot be compared, so the first event on a new one just records
    // where it stands: no stamp, and no step in the sequence.
    if (pps->ppstc != pps->capth->th_counter) {
        pps->ppstc = pps->capth->th_counter;
        pps->capcount = last = pps->ppscount[2] = count;
        return;
    }
    pps->capcount = count;
    bintime time = time_of_count(pps->capth, count);
    if (!(mode & PPS_REFEVNT_PPS) && reference)
        correct_by_reference(&time, reference);
    timespec stamp = bintime2timespec(&time);
    // Checked after the conversion and before anything is published: a stamp made from a replaced
    // snapshot leaves the last good one and its sequence number alone.
    if (pps->capgen == 0 || pps->capgen != pps->capth->th_generation)
        return;

    last = count;
    pps_info_t &info = pps->ppsinfo;
    if (pps->ppsparam.mode & (assert ? PPS_OFFSETASSERT : PPS_OFFSETCLEAR))
        add_offset(&stamp, assert ? pps->ppsparam.assert_offset : pps->ppsparam.clear_offset);
    (assert ? info.assert_sequence : info.clear_sequence)++;
    (assert ? info.assert_timestamp : info.clear_timestamp) = stamp;
}

// The plain case: the count is the captured one, and no reference corrects it.
void pps_event(pps_state *pps, int event)
{
    pps_ref_event(pps, event, nullptr, PPS_REFEVNT_PPS | PPS_REFEVNT_CAPTURE);
}
