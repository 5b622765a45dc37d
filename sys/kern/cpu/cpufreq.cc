/*
 * Stands between the kernel and the one driver that can change CPU frequencies. cpufreq_init()
 * allocates an empty backend, and cpufreq_register() fills it with the driver's functions and a
 * cleaned list of states, fastest first. Frequencies are read and set by cross-calls that run the
 * driver's functions on the CPUs concerned, and `cpufreq_lock` is held until they finish.
 * `cf_init` tells whether a driver is present; the public calls test it before they use the rest.
 */
#include "kern/cpu/cpufreq.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/system.h"
#include "kern/sync/mutex.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "lib/libkern/string.h"

static constexpr std::uint32_t FASTEST_POSSIBLE = 9999;
/* Drivers that turn a frequency above the normal one on and off give it one of these. */
static constexpr std::uint32_t FIRST_MARKER = 0xfffffffe;
static constexpr int MEASUREMENTS = 10;

static constinit kmutex cpufreq_lock = {};
static constinit cpufreq *cf_backend = nullptr;

void cpufreq_init()
{
    mutex_init(&cpufreq_lock, MUTEX_DEFAULT, IPL_NONE);
    cf_backend = kmem_new<cpufreq>();
}

static void check_backend() REQUIRES(cpufreq_lock)
{
    KASSERT(mutex_owned(&cpufreq_lock) != 0);
    KASSERT_TEXT(cf_backend->cf_init, "cf->cf_init != false");
}

static std::uint32_t cpufreq_get_raw(cpu_info *ci) REQUIRES(cpufreq_lock)
{
    std::uint32_t frequency = 0;

    check_backend();
    // The other CPU writes to a variable on this stack, so the call must be waited for before
    // returning.
    xc_wait(xc_unicast(0, cf_backend->cf_get_freq, cf_backend->cf_cookie, &frequency, ci));
    return frequency;
}

static void cpufreq_set_raw(cpu_info *ci, std::uint32_t frequency) REQUIRES(cpufreq_lock)
{
    check_backend();
    xc_wait(xc_unicast(0, cf_backend->cf_set_freq, cf_backend->cf_cookie, &frequency, ci));
}

static void cpufreq_set_all_raw(std::uint32_t frequency) REQUIRES(cpufreq_lock)
{
    check_backend();
    xc_wait(xc_broadcast(0, cf_backend->cf_set_freq, cf_backend->cf_cookie, &frequency));
}

static std::uint32_t cpufreq_get_max()
{
    return cf_backend->cf_state[0].cfs_freq;
}

static std::uint32_t cpufreq_get_min()
{
    // Needs at least one state, since a count of 0 would wrap around; registration refuses an
    // empty list.
    return cf_backend->cf_state[cf_backend->cf_state_count - 1].cfs_freq;
}

/*
 * Keep the states that have a sensible frequency, each lower than all that the driver names first.
 */
static void copy_states(const cpufreq *from)
{
    std::uint32_t lowest = UINT32_MAX;
    std::uint32_t kept = 0;

    for (std::uint32_t i = 0; i < from->cf_state_count; i++) {
        const cpufreq_state &state = from->cf_state[i];
        const std::uint32_t frequency = state.cfs_freq;
        const bool sensible =
            frequency != 0 && (frequency <= FASTEST_POSSIBLE || frequency >= FIRST_MARKER);
        // From 2000, 1000, 1500, 500 this keeps 2000, 1000 and 500, numbered 0 to 2. The first
        // state needs its own test because a marker of 0xffffffff is not below the initial
        // `lowest`.
        if (sensible && (i == 0 || frequency < lowest)) {
            cf_backend->cf_state[kept] = {
                .cfs_freq = frequency, .cfs_power = state.cfs_power, .cfs_index = kept};
            kept++;
        }
        if (frequency < lowest)
            lowest = frequency;
    }
    cf_backend->cf_state_count = kept;
}

/* The average time of a change to the state, in µs; 0: it cannot be measured. */
static std::uint32_t measure_latency(const cpufreq_state &state) REQUIRES(cpufreq_lock)
{
    // Starts from the far end of the list, so that with two or more states each measured step is a
    // real change.
    const std::uint32_t other = state.cfs_index == 0 ? cpufreq_get_min() : cpufreq_get_max();
    std::uint64_t sum = 0;

    for (int i = 0; i < MEASUREMENTS; i++) {
        timespec before, after;

        cpufreq_set_all_raw(other);
        nanotime(&before);
        cpufreq_set_all_raw(state.cfs_freq);
        nanotime(&after);
        const timespec took = after - before;
        // Ten changes of 25900 ns add 25 each and give 25. A change that takes a second or longer
        // adds nothing, though the divisor remains ten. An average under 1 µs comes out as 0,
        // which makes registration fail.
        if (took.tv_sec == 0)
            sum += took.tv_nsec / 1000;
    }
    return sum / MEASUREMENTS;
}

static bool measure_states() REQUIRES(cpufreq_lock)
{
    for (std::uint32_t i = 0; i < cf_backend->cf_state_count; i++) {
        cpufreq_state &state = cf_backend->cf_state[i];
        state.cfs_latency = measure_latency(state);
        if (state.cfs_latency == 0)
            return false;
    }
    return true;
}

int cpufreq_register(const cpufreq *cf)
{
    // Measuring uses cross-calls and waits for them, which cannot be done while the system is
    // cold.
    if (cold)
        return EBUSY;
    KASSERT(cf != NULL);
    KASSERT(cf_backend != NULL);
    KASSERT(cf->cf_get_freq != NULL);
    KASSERT(cf->cf_set_freq != NULL);
    KASSERT(cf->cf_state_count > 0);
    KASSERT(cf->cf_state_count < CPUFREQ_STATE_MAX);

    mutex_guard guard(cpufreq_lock);
    if (cf_backend->cf_init)
        return EALREADY;
    // Must be set before the measurements, because check_backend() asserts it. The failures below
    // clear the whole backend again, so that another driver may register.
    cf_backend->cf_init = true;
    cf_backend->cf_mp = cf->cf_mp;
    cf_backend->cf_cookie = cf->cf_cookie;
    cf_backend->cf_get_freq = cf->cf_get_freq;
    cf_backend->cf_set_freq = cf->cf_set_freq;
    strlcpy(cf_backend->cf_name, cf->cf_name, sizeof(cf_backend->cf_name));
    copy_states(cf);
    if (cf_backend->cf_state_count == 0) {
        *cf_backend = {};
        return EINVAL;
    }
    if (!measure_states()) {
        *cf_backend = {};
        return EMSGSIZE;
    }
    // The measurements leave the CPUs at whichever state was tried last; this brings all of them
    // to the fastest.
    cpufreq_set_all_raw(cpufreq_get_max());
    return 0;
}

void cpufreq_deregister()
{
    mutex_guard guard(cpufreq_lock);
    *cf_backend = {};
}

std::uint32_t cpufreq_get(cpu_info *ci)
{
    mutex_guard guard(cpufreq_lock);
    // 0 stands for no driver, as copy_states() admits no state with that frequency.
    return cf_backend->cf_init ? cpufreq_get_raw(ci) : 0;
}

void cpufreq_set(cpu_info *ci, std::uint32_t frequency)
{
    mutex_guard guard(cpufreq_lock);
    if (cf_backend->cf_init)
        cpufreq_set_raw(ci, frequency);
}

void cpufreq_set_all(std::uint32_t frequency)
{
    mutex_guard guard(cpufreq_lock);
    if (cf_backend->cf_init)
        cpufreq_set_all_raw(frequency);
}

void cpufreq_suspend(cpu_info *ci)
{
    mutex_guard guard(cpufreq_lock);
    if (!cf_backend->cf_init)
        return;
    // There is one saved frequency for the backend, not one for each CPU, so a later suspend
    // replaces it.
    cf_backend->cf_state_saved = cpufreq_get_raw(ci);
    cpufreq_set_raw(ci, cpufreq_get_min());
}

void cpufreq_resume(cpu_info *ci)
{
    mutex_guard guard(cpufreq_lock);
    // 0 means that nothing was saved since the driver registered.
    if (cf_backend->cf_init && cf_backend->cf_state_saved != 0)
        cpufreq_set_raw(ci, cf_backend->cf_state_saved);
}

int cpufreq_get_backend(cpufreq *cf)
{
    mutex_guard guard(cpufreq_lock);
    if (!cf_backend->cf_init || !cf)
        return ENODEV;
    *cf = *cf_backend;
    return 0;
}

int cpufreq_get_state(std::uint32_t frequency, cpufreq_state *state)
{
    mutex_guard guard(cpufreq_lock);
    if (!cf_backend->cf_init || !state)
        return ENODEV;

    // Binary search in a falling list, so a higher frequency lies at a lower index. Without an
    // exact match the state looked at last is returned, which may lie on either side: with 2000,
    // 1000 and 500, asking for 1500 gives 2000, and asking for 700 gives 500.
    std::uint32_t low = 0, high = cf_backend->cf_state_count, i = 0;
    while (low < high) {
        i = (low + high) / 2;
        const std::uint32_t found = cf_backend->cf_state[i].cfs_freq;
        if (found == frequency)
            break;
        if (frequency > found)
            high = i;
        else
            low = i + 1;
    }
    *state = cf_backend->cf_state[i];
    return 0;
}

int cpufreq_get_state_index(std::uint32_t index, cpufreq_state *state)
{
    mutex_guard guard(cpufreq_lock);
    if (!cf_backend->cf_init || !state)
        return ENODEV;
    // Indexes count the states that were kept, which may be fewer than the driver listed.
    if (index >= cf_backend->cf_state_count)
        return EINVAL;
    *state = cf_backend->cf_state[index];
    return 0;
}
