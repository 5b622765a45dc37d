/*
 * Registers a made-up driver with the cpufreq layer and checks what it then answers. The driver's
 * hardware is a single variable, running_at: one callback reads it, the other writes it after a
 * delay, and the tests look at it directly to see which frequency was really set. Registration is
 * global, so the test that succeeds in registering must also deregister.
 */
#include "abi/errno.h"
#include "kern/cpu/cpufreq.h"
#include "kern/cpu/info.h"
#include "kern/test/ktest.h"
#include "machine/cpu_counter.h"
#include <initializer_list>

static constinit std::uint32_t running_at = 0;

static void tell_frequency(void *, void *frequency)
{
    *static_cast<std::uint32_t *>(frequency) = running_at;
}

/* Takes some microseconds, as a real one does. */
static void set_frequency(void *, void *frequency)
{
    // The unsigned difference stays right when the 32-bit counter wraps during the wait. The delay
    // gives registration something to measure, which the check for a latency above 0 relies on.
    const std::uint32_t start = cpu_counter32();
    while (cpu_counter32() - start < 3000) {
    }
    running_at = *static_cast<const std::uint32_t *>(frequency);
}

static int register_states(std::initializer_list<std::uint32_t> frequencies)
{
    cpufreq driver = {
        .cf_name = "test", .cf_get_freq = tell_frequency, .cf_set_freq = set_frequency};
    for (std::uint32_t frequency : frequencies)
        driver.cf_state[driver.cf_state_count++].cfs_freq = frequency;
    return cpufreq_register(&driver);
}

KTEST(without_a_driver_there_is_no_frequency)
{
    cpufreq_state state;

    running_at = 0;
    KCHECK_EQ(cpufreq_get(curcpu()), 0);
    KCHECK_EQ(cpufreq_get_state(600, &state), ENODEV);
    KCHECK_EQ(cpufreq_get_state_index(0, &state), ENODEV);
    KCHECK_EQ(cpufreq_get_backend(nullptr), ENODEV);
    cpufreq_set_all(600);
    cpufreq_suspend(curcpu());
    cpufreq_resume(curcpu());
    KCHECK_EQ(running_at, 0);
}

KTEST(frequencies_are_chosen_from_those_of_the_driver)
{
    static cpufreq backend;
    cpufreq_state state;

    // A zero frequency and one of 12000 are both refused with EINVAL, and neither attempt may
    // leave a driver behind, or the next registration would fail.
    KCHECK_EQ(register_states({0, 600, 400}), EINVAL);
    KCHECK_EQ(register_states({12000}), EINVAL);
    // The repeated 600 is to be dropped, so four entries become the three states 800, 600 and 400.
    KREQUIRE(register_states({800, 600, 600, 400}) == 0);
    KCHECK_EQ(register_states({800}), EALREADY);
    KCHECK_EQ(cpufreq_get(curcpu()), 800);

    KCHECK_EQ(cpufreq_get_backend(&backend), 0);
    KCHECK_EQ(backend.cf_state_count, 3);
    for (std::uint32_t i = 0; i < 3; i++) {
        KCHECK_EQ(cpufreq_get_state_index(i, &state), 0);
        KCHECK_EQ(state.cfs_freq, 800 - 200 * i);
        KCHECK_EQ(state.cfs_index, i);
        KCHECK(state.cfs_latency > 0);
        KCHECK_EQ(cpufreq_get_state(800 - 200 * i, &state), 0);
        KCHECK_EQ(state.cfs_index, i);
    }
    KCHECK_EQ(cpufreq_get_state_index(3, &state), EINVAL);

    // Suspending must remember 600 and go to the lowest state, 400; resuming must bring back 600,
    // not the fastest.
    cpufreq_set(curcpu(), 600);
    cpufreq_suspend(curcpu());
    KCHECK_EQ(running_at, 400);
    cpufreq_resume(curcpu());
    KCHECK_EQ(running_at, 600);
    cpufreq_deregister();
}
