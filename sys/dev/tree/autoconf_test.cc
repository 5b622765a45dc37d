/*
 * Drives the device tree with a made-up bus and card driver: attaching, units, walks, deferred
 * work, detaching and all of it at once from several threads. A test makes a bus, plugs cards into
 * it or into one another, and finally detaches the bus, which takes along whatever is still below.
 * Tests steer the drivers through the shared hooks on_attach and on_detach, which must be null
 * again before the next test. Where order between threads matters, a hook sleeps for 8 ticks while
 * the test looks after a few, so the state in the middle can be checked.
 */
#include "abi/errno.h"
#include "dev/root/root.h"
#include "dev/tree/autoconf.h"
#include "dev/tree/deviter.h"
#include "kern/test/processes.h"
#include "kern/test/programs.h"
#include "kern/test/pseudo_bus.h"
#include "kern/test/threads.h"
#include "kern/test/usage.h"
#include "lib/libkern/string.h"
#include <initializer_list>
#include <utility>

using namespace pseudo_bus;

// Plugs or unplugs a random slot 400 times and compares the unit with one found by a plain search
// over the cards present.
KTEST(units_are_the_lowest_free_ones)
{
    drivers_present drivers;
    device *bus = new_bus();
    device *cards[10] = {};
    bool plugged[10] = {};

    for (int step = 0; step < 400; step++) {
        const unsigned slot = ktest_random() % 10;
        if (plugged[slot]) {
            KCHECK_EQ(config_detach(cards[slot], DETACH_QUIET), 0);
            plugged[slot] = false;
            continue;
        }
        bool taken[20] = {};
        for (unsigned i = 0; i < 10; i++)
            if (plugged[i])
                taken[device_unit(cards[i])] = true;
        // Cards start at unit 2. Ten cards reach at most unit 11, so the search ends well inside
        // the array of 20.
        int lowest = 2;
        while (taken[lowest])
            lowest++;
        cards[slot] = plug(bus, int(slot));
        KREQUIRE(cards[slot] != nullptr);
        plugged[slot] = true;
        KCHECK_EQ(device_unit(cards[slot]), lowest);
        KCHECK_EQ(device_lookup(&card_cd, lowest), cards[slot]);
        KCHECK_EQ(device_find_by_xname(device_xname(cards[slot])), cards[slot]);
        // Tables start at 4 and double; unit 11, the highest possible, needs 16.
        KCHECK(card_cd.cd_ndevs == 4 || card_cd.cd_ndevs == 8 || card_cd.cd_ndevs == 16);
    }
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

KTEST(a_walk_sees_what_was_there_when_it_began)
{
    enum { BUS, CARD, BELOW, GOES };
    // BUS holds CARD and GOES, and BELOW sits under CARD. The read-write walk is the attach order
    // reversed, so children come before parents. The other two go by depth, and devices of equal
    // depth keep their attach order: leaves first gives BELOW, then CARD and GOES, then BUS.
    static constexpr struct {
        int flags;
        int expected[4];
    } cases[] = {
        {0, {BUS, CARD, BELOW, GOES}},
        {DEVITER_F_RW, {GOES, BELOW, CARD, BUS}},
        {DEVITER_F_ROOT_FIRST, {BUS, CARD, GOES, BELOW}},
        {DEVITER_F_LEAVES_FIRST, {BELOW, CARD, GOES, BUS}},
    };
    drivers_present drivers;
    device *devices[4];
    devices[BUS] = new_bus();
    devices[CARD] = plug(devices[BUS], 0);
    devices[BELOW] = plug(devices[CARD], 1);

    for (const auto &c : cases) {
        deviter before, after;
        // The card that goes is attached before the first walk begins and detached after it, while
        // the fresh one arrives in between. The first walk must therefore still show the former
        // and not the latter, and the second walk the reverse.
        devices[GOES] = plug(devices[BUS], 2);
        deviter_init(&before, c.flags);
        device *fresh = plug(devices[BUS], 3);
        KCHECK_EQ(config_detach(devices[GOES], DETACH_QUIET), 0);
        deviter_init(&after, c.flags);

        int seen = 0;
        while (device *dev = deviter_next(&before)) {
            KCHECK(dev != fresh);
            // The walk also passes the machine's real devices, which the table does not list.
            if (device_is_a(dev, "tbus") || device_is_a(dev, "tcard"))
                KCHECK_EQ(dev, devices[c.expected[seen++]]);
        }
        KCHECK_EQ(seen, 4);
        bool found = false;
        while (device *dev = deviter_next(&after)) {
            KCHECK(dev != devices[GOES]);
            found |= dev == fresh;
        }
        KCHECK(found);
        // The unit is free at once, even though the first walk still keeps the device itself in
        // memory.
        KCHECK_EQ(device_lookup(&card_cd, device_unit(devices[GOES])), nullptr);

        deviter_release(&after);
        deviter_release(&before);
        KCHECK_EQ(config_detach(fresh, DETACH_QUIET), 0);
    }
    KCHECK_EQ(config_detach(devices[BUS], DETACH_QUIET), 0);
}

/* Parents and children that all wait to be freed: none may need another. */
KTEST(a_whole_tree_goes_while_somebody_walks)
{
    drivers_present drivers;
    device *bus = new_bus();
    // Three cards, each below the one before, so four devices with the bus go in one detach.
    plug(plug(plug(bus, 0), 1), 2);
    {
        // The walk begins before the detach and ends with this block, so the devices cannot be
        // freed until then.
        all_devices walk;
        KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
    }
    bus = new_bus();
    // Unit 0 again: the old bus no longer holds it.
    KCHECK_EQ(device_unit(bus), 0);
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

/* Each walk ends only after the next one has begun, which may stand where devices have gone. */
KTEST(devices_are_freed_although_somebody_always_walks)
{
    static constexpr int flags[] = {0, DEVITER_F_RW, DEVITER_F_ROOT_FIRST, DEVITER_F_LEAVES_FIRST};
    drivers_present drivers;
    device *bus = new_bus();
    deviter walks[2];

    deviter_init(&walks[0], 0);
    for (int i = 0; i < 80; i++) {
        // The two walks swap roles each round: with i = 0 the older is the first, with i = 1 the
        // second. The newer one starts before the older is released, so there is no moment without
        // a walk.
        deviter *older = &walks[i % 2], *newer = &walks[1 - i % 2];
        device *card = plug(bus, 0);
        // The same unit in all 80 rounds, although a walk was open at each detach.
        KCHECK_EQ(device_unit(card), 2);
        // This walk began before the card was plugged and must not show it.
        while (device *dev = deviter_next(older))
            KCHECK(dev != card);
        KCHECK_EQ(config_detach(card, DETACH_QUIET), 0);
        deviter_init(newer, flags[i % 4]);
        // Takes between 0 and 19 steps, so the walk may rest on a device or at the end when the
        // next card comes and goes.
        for (unsigned steps = ktest_random() % 20; steps != 0 && deviter_next(newer); steps--)
            continue;
        deviter_release(older);
    }
    // The last round has i = 79, where the newer walk is the first one; it is the one still open.
    deviter_release(&walks[0]);
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

KTEST(a_shutdown_can_walk_again)
{
    drivers_present drivers;
    device *bus = new_bus(), *card = plug(bus, 0);
    shutdown_state state = {};

    // The second pass uses the state that the first one left at its end, and must begin again from
    // there.
    for (int pass = 0; pass < 2; pass++) {
        int seen = 0;
        for (device *dev = shutdown_first(&state); dev; dev = shutdown_next(&state))
            seen += dev == bus || dev == card;
        KCHECK_EQ(seen, 2);
    }
    // The last pass leaves its walk open, so it is ended by hand before the bus goes.
    deviter_release(&state.di);
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

KTEST(neither_a_detach_nor_a_failure_leaves_anything)
{
    // Unit 0 belongs to the bus already, so take_unit refuses this entry. The next one names an
    // attachment that does not exist and fails at the lookup, before anything is allocated.
    static cfdata same_unit = {"tbus", "tbus", 0, FSTATE_NOTFOUND, nullptr, 0, nullptr};
    static cfdata unknown = {"tbus", "other", 5, FSTATE_NOTFOUND, nullptr, 0, nullptr};
    drivers_present drivers;
    device *bus = new_bus();
    static constinit usage_count before, after;

    // Taken after the bus is made, so only what the rounds leave behind would make a difference.
    before.take();
    for (int i = 0; i < 10; i++) {
        plug(plug(bus, 0), 1);
        KCHECK_EQ(config_detach_children(bus, DETACH_QUIET), 0);
        KCHECK_EQ(config_attach_pseudo(&same_unit), nullptr);
        KCHECK_EQ(config_attach_pseudo(&unknown), nullptr);
    }
    // The entry is marked only once a device exists, so a failed attempt leaves it ready for
    // another.
    KCHECK_EQ(same_unit.cf_fstate, FSTATE_NOTFOUND);
    after.take();
    KCHECK(after.same_as(before));
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

KTEST(a_device_that_cannot_be_used_is_listed_and_nothing_else)
{
    drivers_present drivers;
    device *bus = new_bus();

    // Called by the card's attach routine, so the device fails in the middle of attaching.
    on_attach = config_attach_failed;
    device *card = plug(bus, 0);
    on_attach = nullptr;
    KCHECK_EQ(of(card)->state, 0); /* the driver's detach has run, and does not run again */
    KCHECK(!device_is_enabled(card));
    // The name still finds the device but the unit does not. The unit stays taken all the same, so
    // the next card gets 3 and not 2.
    KCHECK_EQ(device_find_by_xname("tcard2"), card);
    KCHECK_EQ(device_lookup(&card_cd, 2), nullptr);
    KCHECK_EQ(device_lookup_acquire(&card_cd, 2), nullptr);
    KCHECK_EQ(device_unit(plug(bus, 1)), 3);
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

/* Entries for certain slots, each for one card at a time. */
KTEST(a_slot_may_have_an_entry_of_its_own)
{
    // Two entries share unit 7, one for slot 3 and one for slot 4, so only one of them can have a
    // card at a time. The one for slot 5 is disabled and must never be chosen.
    static constexpr int third[] = {3}, fourth[] = {4}, fifth[] = {5};
    static constinit cfdata entries[] = {
        {"tcard", "tcard", 7, FSTATE_NOTFOUND, third, 0, &in_slot},
        {"tcard", "tcard", 7, FSTATE_NOTFOUND, fourth, 0, &in_slot}, /* wherever it is */
        {"tcard", "tcard", 8, FSTATE_DNOTFOUND, fifth, 0, &in_slot},
        {},
    };
    drivers_present drivers;
    device *bus = new_bus();

    KCHECK_EQ(config_cfdata_attach(entries, false), 0);
    // The second round works only if detaching the card has made both entries for unit 7 available
    // again.
    for (int slot : {3, 4}) {
        KCHECK_EQ(device_unit(plug(bus, 0)), 2);
        KCHECK_EQ(device_unit(plug(bus, slot)), 7);
        // Unit 7 is in use, so even slots 3 and 4 fall back to the starred entry. Unit 2 is taken
        // by the first card, so the next free units happen to equal the slot numbers 3, 4 and 5.
        for (int other = 3; other <= 5; other++)
            KCHECK_EQ(device_unit(plug(bus, other)), other);
        KCHECK_EQ(config_detach_children(bus, DETACH_QUIET), 0);
    }
    device *own = plug(bus, 3);
    KCHECK_EQ(device_lookup(&card_cd, 7), own);
    // Gets unit 2 from the starred entry, and therefore survives when the table is removed below.
    plug(bus, 5);
    KCHECK_EQ(config_cfdata_detach(entries), 0); /* with the devices that it brought */
    KCHECK_EQ(device_lookup(&card_cd, 7), nullptr);
    KCHECK(device_lookup(&card_cd, 2) != nullptr);
    // The table is no longer there to be removed.
    KCHECK_EQ(config_cfdata_detach(entries), EINVAL);
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

static constinit bool parent_is_ready = false;
static constinit int configured = 0;

KTEST(configuration_waits_for_what_it_needs)
{
    drivers_present drivers;

    // With a mounted root the functions given to config_mountroot would not wait. The old value is
    // restored before the part that needs start-up to be over.
    const bool mounted = std::exchange(root_is_mounted, false);
    parent_is_ready = false;
    configured = 0;
    // Serves the bus and the cards. The cards attach inside the bus's own routine, so their
    // deferred functions must still be waiting when both calls of plug have returned.
    on_attach = [](device *self) {
        if (device_is_a(self, "tbus")) {
            plug(self, 0);
            plug(self, 1);
            KCHECK_EQ(configured, 0);
            parent_is_ready = true;
            return;
        }
        config_defer(self, [](device *) {
            KCHECK(parent_is_ready);
            configured++;
        });
        config_mountroot(self, [](device *card) {
            // Only the card in slot 1 may get here: the one in slot 0 is detached first, and its
            // waiting function has to go with it.
            KCHECK_EQ(of(card)->slot, 1);
            configured++;
        });
    };
    device *bus = new_bus();
    // One deferred call for each of the two cards; nothing yet for the root.
    KCHECK_EQ(configured, 2);
    /* One card goes before there is a root. */
    KCHECK_EQ(config_detach(device_lookup(&card_cd, 2), DETACH_QUIET), 0);
    // Runs what waits for the root, which raises the count from 2 to 3. A second call finds
    // nothing left.
    config_deferred(bus);
    KCHECK_EQ(configured, 3);
    config_deferred(bus);
    KCHECK_EQ(configured, 3);
    root_is_mounted = mounted;

    /* Start-up is over: at once, and until there is nothing left to do. */
    KCHECK_EQ(config_finalize_register(bus, [](device *) { return int{++configured < 10}; }), 0);
    // The function starts from 3 and is called seven times: it answers 1 for 4 to 9, and 0 at 10.
    KCHECK_EQ(configured, 10);
    on_attach = nullptr;
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

KTEST(whoever_asks_for_a_device_gets_it_attached)
{
    drivers_present drivers;
    device *bus = new_bus();

    configured = 0;
    // Attaching takes 8 ticks, and the count rises only at its end.
    on_attach = [](device *) {
        kpause("test", false, 8, nullptr);
        configured++;
    };
    test_threads threads;
    threads.start(
        [](void *parent) {
            plug(static_cast<device *>(parent), 0);
            kthread_exit(0);
        },
        bus);
    // Long enough for the other thread to be inside the attach routine, so the lookup meets a
    // device that is not ready.
    kpause("test", false, 2, nullptr);
    device *card = device_lookup_acquire(&card_cd, 2);
    // Shows that the lookup slept until the attach was done, and did not answer null or hand out a
    // half-made device.
    KCHECK_EQ(configured, 1);
    KREQUIRE(card != nullptr);
    // The reference must go before the bus is detached, which would otherwise wait for it without
    // end.
    device_release(card);
    threads.join();
    on_attach = nullptr;
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

static constinit int detaches = 0;

KTEST(a_device_is_detached_once)
{
    static constexpr int third[] = {3};
    static constinit cfdata entries[] = {
        {"tcard", "tcard", 7, FSTATE_NOTFOUND, third, 0, &in_slot}, /* free again before the rest */
        {},
    };
    static constinit device *card = nullptr;
    static constinit int results[3] = {};
    drivers_present drivers;
    device *bus = new_bus();

    KCHECK_EQ(config_cfdata_attach(entries, false), 0);
    card = plug(bus, 3);
    detaches = 0;
    // Sleeps in the driver's routine, so the other two detaches and the lookup arrive while the
    // first is under way.
    on_detach = [](device *, int) {
        detaches++;
        kpause("test", false, 8, nullptr);
        return 0;
    };
    {
        test_threads threads;
        /* Those that wait get the processor as soon as they can have the device. */
        for (int &result : results) {
            threads.start(
                [](void *to) {
                    *static_cast<int *>(to) = config_detach(card, DETACH_QUIET);
                    kthread_exit(0);
                },
                &result, &result == results ? PRI_KTHREAD : PRI_KTHREAD + 10);
            // One tick between the starts, so the first thread is the one that detaches and the
            // others wait.
            kpause("test", false, 1, nullptr);
        }
        /* Whoever asks for the device meanwhile waits for the end, and gets none. */
        kpause("test", false, 1, nullptr);
        // The waiting threads have not entered the driver's routine.
        KCHECK_EQ(detaches, 1);
        KCHECK_EQ(device_lookup_acquire(&card_cd, 7), nullptr);
    }
    KCHECK_EQ(detaches, 1);
    // The first thread did the work. The others wake to a device that is gone and must notice it
    // without touching the freed memory.
    KCHECK_EQ(results[0], 0);
    KCHECK_EQ(results[1], ENOENT);
    KCHECK_EQ(results[2], ENOENT);
    on_detach = nullptr;
    KCHECK_EQ(config_cfdata_detach(entries), 0);
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

/* A detach may wait for those who are about to open the device: they must not wait for it. */
KTEST(a_device_that_will_go_is_gone_for_others)
{
    drivers_present drivers;
    device *bus = new_bus();

    plug(bus, 0);
    detaches = 0;
    // The commit comes before the sleep, so from then on the device cannot be kept, whatever else
    // the routine has to do.
    on_detach = [](device *dev, int) {
        config_detach_commit(dev);
        kpause("test", false, 8, nullptr);
        detaches++;
        return 0;
    };
    {
        test_threads threads;
        threads.start(
            [](void *parent) {
                KCHECK_EQ(config_detach_children(static_cast<device *>(parent), DETACH_QUIET), 0);
                kthread_exit(0);
            },
            bus);
        kpause("test", false, 2, nullptr);
        // Null at once, unlike in the test before, where the lookup waited for the end. The count
        // of 0 below proves it: the routine is still asleep.
        KCHECK_EQ(device_lookup_acquire(&card_cd, 2), nullptr);
        KCHECK_EQ(detaches, 0);
    }
    KCHECK_EQ(detaches, 1);
    on_detach = nullptr;
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

KTEST(a_detach_waits_for_holds_and_references)
{
    static constinit device *bus = nullptr;
    static constinit bool gone = false;
    drivers_present drivers;

    bus = new_bus();
    gone = false;
    // A hold and a reference stop the detach at two different points: the hold before the driver's
    // routine is called, the reference after it and before the device is freed.
    config_pending_incr(bus);
    device *used = device_lookup_acquire(&bus_cd, device_unit(bus));
    KCHECK_EQ(used, bus);
    test_threads threads;
    threads.start(
        [](void *) {
            KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
            gone = true;
            kthread_exit(0);
        },
        nullptr);
    kpause("test", false, 2, nullptr);
    // The hold is still there, so the driver has not been asked to detach.
    KCHECK_EQ(of(bus)->state, ALIVE);
    config_pending_decr(bus);
    kpause("test", false, 2, nullptr);
    KCHECK_EQ(of(bus)->state, 0); /* the driver has done its part */
    KCHECK(!gone);
    // The last thing the detach waits for. The device may be freed from here on, so neither
    // pointer is used again.
    device_release(used);
    threads.join();
    KCHECK(gone);
}

KTEST(a_refusal_leaves_the_device_as_it_was)
{
    drivers_present drivers;
    device *bus = new_bus(), *card = plug(bus, 0);

    // The bus itself would agree, but its children are detached first, and the card's answer comes
    // back as the result for the bus.
    on_detach = [](device *dev, int) { return device_is_a(dev, "tcard") ? EBUSY : 0; };
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), EBUSY);
    KCHECK(device_is_active(card));
    // The error differs from the hook's EBUSY, so the refusal comes before the driver is asked.
    KCHECK_EQ(config_detach(card, DETACH_SHUTDOWN), EOPNOTSUPP);
    on_detach = nullptr;
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

KTEST(deactivation_tells_the_first_error)
{
    drivers_present drivers;
    device *bus = new_bus();

    device *first = plug(bus, 0), *second = plug(first, 1);
    // The card in slot 1 sits below the one in slot 0. Both refuse, and only the error of the
    // upper one, met first, is returned.
    card_ca.ca_activate = [](device *dev, devact) {
        return of(dev)->slot == 0 ? EIO : of(dev)->slot == 1 ? EBUSY : 0;
    };
    KCHECK_EQ(config_deactivate(bus), EIO);
    // The bus has no complaint and is deactivated; a refusal keeps the two cards enabled.
    KCHECK(!device_is_enabled(bus));
    KCHECK(device_is_enabled(first));
    KCHECK(device_is_enabled(second));
    card_ca.ca_activate = nullptr;
    KCHECK_EQ(config_detach(bus, DETACH_QUIET), 0);
}

/* Devices come and go, are suspended and used, while others walk over all of them. */

static constinit device *busy_bus = nullptr;
// Read in loops by other threads, so each pass must fetch it from memory again.
static constinit volatile bool enough = false;

// Yields in one call of four; of the rest one in sixteen sleeps for a tick, which is 3 calls in
// 64.
static void pause_at_random()
{
    if (ktest_random() % 4 == 0)
        yield();
    else if (ktest_random() % 16 == 0)
        kpause("test", false, 1, nullptr);
}

// Uses its first slot and the one after it. Started with 1, 3 and 5, the threads cover slots 1 to
// 6 without sharing one, so nobody else detaches these cards and the detach must succeed. Cards
// left at the end go with the bus.
static void plug_and_unplug(void *first_slot)
{
    device *mine[2][2] = {};
    while (!enough) {
        const unsigned i = ktest_random() % 2;
        const int slot = int(reinterpret_cast<std::uintptr_t>(first_slot) + i);
        if (!mine[i][0]) {
            mine[i][0] = plug(busy_bus, slot);
            // Half of the cards get a child, which goes when its parent is detached.
            if (ktest_random() % 2)
                plug(mine[i][0], slot);
        } else {
            KCHECK_EQ(config_detach(mine[i][0], DETACH_QUIET), 0);
            mine[i][0] = nullptr;
        }
        pause_at_random();
    }
    kthread_exit(0);
}

struct walk_order {
    int flags;
};
static constinit walk_order orders[] = {{0}, {DEVITER_F_RW}, {DEVITER_F_LEAVES_FIRST}};

static void walk_and_look(void *order)
{
    while (!enough) {
        // Names and locators are read from devices that may be detached at that very moment; the
        // open walk is what keeps their memory.
        for (device *dev : all_devices(static_cast<walk_order *>(order)->flags)) {
            const char *driver = dev->dv_cfdriver->cd_name;
            KCHECK_EQ(strncmp(device_xname(dev), driver, strlen(driver)), 0);
            // Slots run from 1 to 6, so another value would mean that the locators were freed or
            // never copied.
            if (device_parent(dev) && device_is_a(dev, "tcard"))
                KCHECK(device_locator(dev, 0) >= 1 && device_locator(dev, 0) <= 6);
            pause_at_random();
        }
        kpause("test", false, 1, nullptr);
    }
    kthread_exit(0);
}

static void use_units(void *)
{
    static constinit const device_suspensor me = {nullptr, "test"};
    static constinit const pmf_qual qual = {&me, DEVACT_LEVEL_CLASS};
    while (!enough) {
        // Units 2 to 7, any of which may be missing at the time. The reference keeps the device
        // through suspend and resume, and a detach waits for its release.
        if (device *dev = device_lookup_acquire(&card_cd, 2 + ktest_random() % 6)) {
            KCHECK_EQ(strncmp(device_xname(dev), "tcard", 5), 0);
            // Resumed only if the suspend worked, so the two stay in pairs.
            if (pmf_device_suspend(dev, &qual)) {
                pause_at_random();
                pmf_device_resume(dev, &qual);
            }
            device_release(dev);
        }
        pause_at_random();
    }
    kthread_exit(0);
}

KTEST(devices_come_and_go_while_others_walk)
{
    drivers_present drivers;

    busy_bus = new_bus();
    enough = false;
    {
        test_threads threads;
        for (int slot : {1, 3, 5})
            threads.start(plug_and_unplug, reinterpret_cast<void *>(slot));
        for (walk_order &order : orders)
            threads.start(walk_and_look, &order);
        for (int i = 0; i < 2; i++)
            threads.start(use_units, nullptr);
        kpause("test", false, 100, nullptr);
        // Set inside the block, because the threads run until they see it and the block ends only
        // when they have.
        enough = true;
    }
    KCHECK_EQ(config_detach(busy_bus, DETACH_QUIET), 0);
}

/* The program "device_tree" knows that one device is suspended and another one deactivated. */
KTEST(a_program_lists_devices_that_come_and_go)
{
    drivers_present drivers;

    busy_bus = new_bus();
    // Slots 7 and 8 lie outside those of the plugging threads, so both devices keep their state
    // while the program runs.
    device *asleep = plug(busy_bus, 7);
    KCHECK(pmf_device_suspend(asleep, &PMF_Q_NONE));
    KCHECK_EQ(config_deactivate(plug(busy_bus, 8)), 0);
    enough = false;
    {
        test_threads threads;
        for (int slot : {1, 3, 5})
            threads.start(plug_and_unplug, reinterpret_cast<void *>(slot));
        run_process([] {
            // The closing null ends the arguments and, by way of arguments + 2, is also an empty
            // list for the last parameter.
            static constexpr const char *arguments[] = {"device_tree", "busy", nullptr};
            KCHECK_EQ(run_program(find_program("device_tree"), arguments, arguments + 2), 0);
        });
        enough = true;
    }
    KCHECK(pmf_device_resume(asleep, &PMF_Q_NONE));
    KCHECK_EQ(config_detach(busy_bus, DETACH_QUIET), 0);
}
