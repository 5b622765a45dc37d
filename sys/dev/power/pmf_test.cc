/*
 * Runs the power management of devices against a pseudo bus, whose devices count how often they
 * were suspended. The tests cover who holds a device suspended, the order of the levels, the order
 * within a tree, and the activity handlers of one device. Each test makes its own devices while
 * drivers_present is in scope and detaches them at the end. The requests are built by one helper
 * from a shared array of suspensors, and a resume has to name the same suspensor as the suspend it
 * takes back.
 */
#include "dev/power/pmf.h"
#include "kern/test/pseudo_bus.h"
#include <span>

using namespace pseudo_bus;

/* Each of these is the suspensor of a request on the level of its class. */
static constinit device_suspensor names[DEVICE_SUSPENSORS_MAX + 1] = {};

// The request carries the address of an entry in names, so equal numbers stand for the same
// suspensor. The highest number allowed is DEVICE_SUSPENSORS_MAX, the one entry more than a device
// has places for.
static pmf_qual by(int who, devact_level level = DEVACT_LEVEL_CLASS)
{
    return {&names[who], level};
}

KTEST(a_device_sleeps_until_the_last_suspensor_lets_go)
{
    drivers_present drivers;
    device *bus = new_bus();
    const pmf_qual one = by(0), two = by(1);

    KCHECK(pmf_device_suspend(bus, &one));
    KCHECK(pmf_device_suspend(bus, &one)); /* noted once */
    KCHECK(pmf_device_suspend(bus, &two));
    KCHECK_EQ(of(bus)->suspended, 1);
    KCHECK(!device_has_power(bus));
    // Takes back both requests made in the name of one, yet two still holds the device.
    KCHECK(pmf_device_resume(bus, &one));
    KCHECK(!device_is_active(bus));
    KCHECK(pmf_device_resume(bus, &two));
    KCHECK(device_is_active(bus));
    KCHECK_EQ(of(bus)->suspended, 0);

    for (int who = 0; who < DEVICE_SUSPENSORS_MAX; who++) {
        const pmf_qual qual = by(who);
        KCHECK(pmf_device_suspend(bus, &qual));
    }
    const pmf_qual one_too_many = by(DEVICE_SUSPENSORS_MAX);
    // Every place is taken, so this is refused although the device is suspended already.
    KCHECK(!pmf_device_suspend(bus, &one_too_many));
    for (int who = 0; who < DEVICE_SUSPENSORS_MAX; who++) {
        const pmf_qual qual = by(who);
        KCHECK(pmf_device_resume(bus, &qual));
    }
    KCHECK(device_is_active(bus));
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

KTEST(levels_follow_each_other)
{
    // These are static because the handlers are lambdas without captures, which is what lets them
    // be passed as plain function pointers.
    static constinit int calls[8] = {};
    static constinit int ncalls = 0;
    static constinit bool bus_refuses = true;
    drivers_present drivers;
    device *dev = new_bus();
    const pmf_qual qual = by(0);

    ncalls = 0;
    // Each handler notes its number and then, after the comma, gives its answer: 1 for the class,
    // 3 for the bus, negative for resuming.
    device_pmf_class_register(
        dev, nullptr, [](device *, const pmf_qual *) { return calls[ncalls++] = 1, true; },
        [](device *, const pmf_qual *) { return calls[ncalls++] = -1, true; }, nullptr);
    device_pmf_bus_register(
        dev, nullptr, [](device *, const pmf_qual *) { return calls[ncalls++] = 3, !bus_refuses; },
        [](device *, const pmf_qual *) { return calls[ncalls++] = -3, true; }, nullptr, nullptr);

    KCHECK(!pmf_device_suspend(dev, &qual));
    // The class has done its part and the bus has refused: the device is no longer active, but
    // still has power.
    KCHECK(device_has_power(dev));
    KCHECK(!device_is_active(dev));
    bus_refuses = false;
    KCHECK(pmf_device_suspend(dev, &qual)); /* goes on where it stopped */
    KCHECK(pmf_device_resume(dev, &qual));
    // The first attempt gives 1 and 3. The second gives only 3, as the class is suspended already.
    // Resuming goes backwards, with -3 and then -1.
    constexpr int expected[] = {1, 3, 3, -3, -1};
    KCHECK_EQ(ncalls, 5);
    for (int i = 0; i < 5; i++)
        KCHECK_EQ(calls[i], expected[i]);
    KCHECK_EQ(config_detach(dev, DETACH_QUIET), 0);
}

KTEST(a_subtree_is_resumed_from_the_root)
{
    drivers_present drivers;
    device *bus = new_bus(), *card = plug(bus, 0), *leaf = plug(card, 1);
    const pmf_qual qual = by(0);

    KCHECK(pmf_device_recursive_suspend(bus, &qual));
    for (device *dev : {bus, card, leaf})
        KCHECK_EQ(of(dev)->suspended, 1);
    // Asked for the leaf alone, this has to wake the bus and the card first, because the leaf
    // hangs on them.
    KCHECK(pmf_device_recursive_resume(leaf, &qual));
    for (device *dev : {bus, card, leaf})
        KCHECK(device_is_active(dev));
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

KTEST(activity_handlers_are_called_in_order)
{
    static constinit unsigned seen = 0;
    drivers_present drivers;
    device *dev = new_bus();
    void (*const handlers[])(device *, int) = {
        [](device *, int digit) { seen = seen * 10 + digit; },
        [](device *, int digit) { seen = seen * 10 + digit + 1; },
        [](device *, int digit) { seen = seen * 10 + digit + 2; },
        [](device *, int digit) { seen = seen * 10 + digit + 3; },
        [](device *, int digit) { seen = seen * 10 + digit + 4; },
    };

    KCHECK(!device_active(dev, 1));
    // Five handlers are one more than the first array holds, so the last one makes it grow, and
    // the order must survive the copying.
    for (auto *handler : handlers)
        device_active_register(dev, handler);
    KCHECK(device_active(dev, 1));
    // Every handler appends one digit: 1, 12, 123, 1234, 12345. Without the second one the digits
    // are 1, 3, 4 and 5.
    KCHECK_EQ(seen, 12345u);
    device_active_deregister(dev, handlers[1]);
    seen = 0;
    device_active(dev, 1);
    KCHECK_EQ(seen, 1345u);
    for (auto *handler : handlers)
        device_active_deregister(dev, handler);
    KCHECK(!device_active(dev, 1));
    KCHECK_EQ(config_detach(dev, DETACH_QUIET), 0);
}
