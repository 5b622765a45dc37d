/*
 * The driver of a USB bus, on top of a host controller. It attaches the root hub, and then its
 * event thread walks the tree of hubs whenever one of them says that something has changed.
 */
#include "dev/usb/usb.h"
#include "abi/errno.h"
#include "dev/power/pmf.h"
#include "dev/tree/autoconf.h"
#include "dev/usb/bus/bus.h"
#include "dev/usb/bus/event.h"
#include "dev/usb/bus/usbdev.h"
#include "dev/usb/device/enumerate.h"
#include "dev/usb/transfer/pipe.h"
#include "kern/base/debugger.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/sched/preempt.h"
#include "kern/sched/softint.h"
#include "kern/sched/switch.h"
#include "kern/sync/once.h"
#include "kern/thread/kthread.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/ratecheck.h"
#include "machine/machdep.h"
#include <utility>

// The event thread walks the bus this often even if no hub reports anything. usb_detach() uses the
// same time between its reminders to the thread.
static constexpr int USB_EXPLORE_INTERVAL = 60; /* seconds */

// Indexed by `usb_revision`, so the order must follow that enumeration.
static constexpr const char *usbrev_str[] = {"unknown", "pre 1.0", "1.0", "1.1",
                                             "2.0",     "3.0",     "3.1"};

int usbctlprint(void *, const char *parent)
{
    // Autoconfiguration gives the parent's name only when no driver has taken the bus; otherwise
    // the driver's own message is enough.
    if (parent)
        aprint_normal("usb at %s", parent);
    return UNCONF;
}

bool usb_in_event_thread(device *dev)
{
    // While the system is cold the answer is yes for any device, even for one that is on no USB
    // bus.
    if (cold)
        return true;
    while (dev && !device_is_a(dev, "usb"))
        dev = device_parent(dev);
    if (!dev)
        return false;
    const auto *sc = static_cast<const usb_softc *>(device_private(dev));
    // The thread that attaches the root hub counts as well, because it configures devices before
    // there is an event thread.
    return curlwp == sc->sc_event_thread || curlwp == sc->sc_attach_thread;
}

/* Delays. */

void usb_delay_ms_locked(usbd_bus *bus, unsigned ms, kmutex *lock)
{
    // The busy loop keeps `lock`, whereas kpause() gives it up while it sleeps. Ticks are rounded
    // up, and one is added because the current one has partly passed: 25 ms at 100 ticks a second
    // give 3 + 1 = 4.
    if (bus->ub_usepolling || cold)
        delay((ms + 1) * 1000);
    else
        kpause("usbdly", false, int((ms * hz + 999) / 1000) + 1, lock);
}

void usb_delay_ms(usbd_bus *bus, unsigned ms)
{
    usb_delay_ms_locked(bus, ms, nullptr);
}

void usbd_delay_ms_locked(usbd_device *dev, unsigned ms, kmutex *lock)
{
    usb_delay_ms_locked(dev->ud_bus, ms, lock);
}

void usbd_delay_ms(usbd_device *dev, unsigned ms)
{
    usb_delay_ms_locked(dev->ud_bus, ms, nullptr);
}

/* Messages and the end of a device. */

bool usbd_ratecheck(timeval *last)
{
    static constexpr timeval interval = {0, 250'000};
    return ratecheck(last, &interval);
}

void usb_detach_waitold(device *dev)
{
    // The device's address is the channel on which usb_detach_wakeupold() wakes the sleeper. When
    // the minute is over there is just a message, and the caller goes on.
    if (tsleep(dev, 0, "usbdet", 60 * hz))
        device_printf(dev, "usb_detach_waitold: didn't detach\n");
}

void usb_detach_wakeupold(device *dev)
{
    wakeup(dev);
}

/* Completions. */

static void usb_soft_intr(void *argument)
{
    auto *bus = static_cast<usbd_bus *>(argument);
    mutex_guard guard(*lock_of(bus));
    bus->ub_methods->ubm_softint(bus);
}

void usb_schedsoftintr(usbd_bus *bus)
{
    // There is none before usb_attach() has established it, nor once usb_detach() has taken it
    // away.
    if (!bus->ub_soft)
        return;
    // A polled bus completes its transfers right here, without taking the lock.
    if (bus->ub_usepolling) {
        bus->ub_methods->ubm_softint(bus);
        return;
    }
    kpreempt_guard no_preemption;
    softint_schedule(bus->ub_soft);
}

// Calls nest. On, on, off, off takes the count through 1, 2, 1, 0, and completions run before the
// first step and after the last. For this the count goes down before the test and up after it.
void usbd_set_polling(usbd_device *dev, bool on)
{
    usbd_bus *bus = dev->ud_bus;
    mutex_guard guard(*lock_of(bus));
    if (!on)
        bus->ub_usepolling--;
    /* Callbacks that are due give up the lock, so they must run while the bus is not polled. */
    if (bus->ub_usepolling == 0)
        bus->ub_methods->ubm_softint(bus);
    if (on)
        bus->ub_usepolling++;
}

void usbd_dopoll(usbd_interface *iface)
{
    usbd_bus *bus = iface->ui_dev->ud_bus;
    bus->ub_methods->ubm_dopoll(bus);
}

/* Exploring. */

void usb_needs_explore(usbd_device *dev)
{
    usbd_bus *bus = dev->ud_bus;
    mutex_guard guard(*lock_of(bus));
    // Set under the lock with which the event thread tests it and goes to sleep, so the thread
    // cannot miss it.
    bus->ub_needsexplore = true;
    cv_signal(&bus->ub_needsexplore_cv);
}

void usb_needs_reattach(usbd_device *dev)
{
    usbd_bus *bus = dev->ud_bus;
    mutex_guard guard(*lock_of(bus));
    // The port is marked under the same lock as the request, so the walk that follows finds the
    // mark.
    dev->ud_powersrc->up_reattach = true;
    bus->ub_needsexplore = true;
    cv_signal(&bus->ub_needsexplore_cv);
}

void usb_explore_port_later(usbd_port *up)
{
    usbd_bus *bus = up->up_parent->ud_bus;
    mutex_guard guard(*lock_of(bus));
    up->up_reattach = true;
    // Nobody is woken: the event thread, from which this is called, tests the flag when its
    // present walk is over.
    bus->ub_explorelater = true;
}

// Called and left with the bus's lock held, but gives it up for each walk. What the caller knew
// about the bus before may have changed afterwards.
static void explore_bus(const usb_softc *sc, usbd_bus *bus) LETS_GO(lock_of(bus))
{
    while ((bus->ub_needsexplore || bus->ub_explorelater) && !sc->sc_dying) {
        // Up to a fifth of a second without either lock; a request from usb_needs_explore() ends
        // it early.
        if (bus->ub_explorelater) /* whoever waits for the other lock gets it now */
            cv_timedwait(&bus->ub_needsexplore_cv, lock_of(bus), hz / 5);
        // Cleared before the walk, not after it: a change reported meanwhile sets the flag again
        // and leads to another turn, instead of being lost.
        bus->ub_needsexplore = bus->ub_explorelater = false;
        // The explore lock comes before all others, so the bus's lock has to be given up before it
        // is taken. The walk may sleep, too.
        mutex_exit(lock_of(bus));
        mutex_enter(&bus->ub_explore_lock);
        /* Whoever detaches the hub holds that lock, too. */
        usbd_device *roothub = bus->ub_roothub;
        if (roothub && roothub->ud_hub)
            roothub->ud_hub->uh_explore(roothub);
        mutex_exit(&bus->ub_explore_lock);
        mutex_enter(lock_of(bus));
    }
}

static void usb_event_thread(void *argument)
{
    auto *sc = static_cast<usb_softc *>(argument);
    usbd_bus *bus = sc->sc_bus;

    /* Slow buses are often a fast one's companion, which is to have its devices first. */
    if (bus->ub_revision < USBREV_2_0)
        usb_delay_ms(bus, 500);

    // Nothing has been reported yet, so the first walk has to be asked for here.
    mutex_enter(lock_of(bus));
    bus->ub_needsexplore = true;
    explore_bus(sc, bus);
    mutex_exit(lock_of(bus));
    // Matches the config_pending_incr() in usb_doattach(). It comes after the first walk, so that
    // start-up waits for the devices which are plugged in already.
    config_pending_decr(bus->ub_usbctl);

    mutex_enter(lock_of(bus));
    while (!sc->sc_dying) {
        explore_bus(sc, bus);
        // An error means that the time is up, and then a walk is made without a request. Whoever
        // signals has set the flag or `sc_dying` itself.
        if (!sc->sc_dying && !bus->ub_needsexplore &&
            cv_timedwait(&bus->ub_needsexplore_cv, lock_of(bus), USB_EXPLORE_INTERVAL * hz))
            bus->ub_needsexplore = true;
    }
    // This tells usb_detach() that the thread is finished. After the lock is released the bus may
    // be torn down, so nothing below may touch it.
    sc->sc_event_thread = nullptr;
    cv_signal(&bus->ub_needsexplore_cv);
    mutex_exit(lock_of(bus));
    kthread_exit(0);
}

/* Attaching. */

static constexpr db_cmd_entry usb_show_commands[] = {
    {"usbxfer", db_show_usbxfer},
    {"usbxferlist", db_show_usbxferlist},
    {nullptr},
};

// Done once for all buses together, as they share the queue of events and the task threads.
static int usb_once_init()
{
    db_register_tbl(DB_SHOW_CMD, usb_show_commands);
    usb_event_init();
    usb_start_task_threads();
    return 0;
}

// usb_attach() has already refused the revisions that would end in the panic.
static usb_speed root_speed(usb_revision revision)
{
    switch (revision) {
    case USBREV_1_0:
    case USBREV_1_1:
        return USB_SPEED_FULL;
    case USBREV_2_0:
        return USB_SPEED_HIGH;
    case USBREV_3_0:
        return USB_SPEED_SUPER;
    case USBREV_3_1:
        return USB_SPEED_SUPER_PLUS;
    default:
        panic("usb_doattach");
    }
}

static usbd_status attach_root_hub(device *self, usb_softc *sc)
{
    usbd_bus *bus = sc->sc_bus;
    mutex_guard guard(bus->ub_explore_lock);
    // Drivers that attach below the root hub in this call ask usb_in_event_thread(), which has to
    // say yes to them.
    sc->sc_attach_thread = curlwp;
    const usbd_status err =
        usbd_new_device(self, bus, 0, root_speed(bus->ub_revision), 0, &sc->sc_port);
    sc->sc_attach_thread = nullptr;
    // A root device that is no hub leaves `ub_roothub` null without an error; usb_doattach() tells
    // the two cases apart by that.
    if (!err && sc->sc_port.up_dev->ud_hub)
        bus->ub_roothub = sc->sc_port.up_dev;
    return err;
}

// The second half of attaching, put off by usb_attach() through config_interrupts(), because
// talking to the root hub needs interrupts.
static void usb_doattach(device *self)
{
    auto *sc = static_cast<usb_softc *>(device_private(self));
    usbd_bus *bus = sc->sc_bus;

    usb_bus_attached();
    bus->ub_usbctl = self;
    sc->sc_port.up_power = USB_MAX_POWER;
    usbd_add_bus_event(USBEV_BUS_ATTACH, self);

    if (usbd_status err = attach_root_hub(self, sc)) {
        aprint_error("%s: root hub problem, error=%s\n", device_xname(self), usbd_errstr(err));
        return config_attach_failed(self);
    }
    if (!bus->ub_roothub) {
        aprint_error("%s: root device is not a hub\n", device_xname(self));
        return config_attach_failed(self);
    }

    // Counted before the thread exists, since the thread takes it back after its first walk.
    config_pending_incr(self);
    if (kthread_create({.function = usb_event_thread, .argument = sc, .flags = KTHREAD_MPSAFE},
                       &sc->sc_event_thread, "%s", device_xname(self))) {
        printf("%s: unable to create event thread for\n", device_xname(self));
        panic("usb_create_event_thread");
    }
    // Without a power handler the bus still works. The flag lets usb_detach() deregister only what
    // was registered.
    if (pmf_device_register(self, nullptr, nullptr))
        sc->sc_pmf_registered = true;
    else
        aprint_error_dev(self, "couldn't establish power handler\n");
}

static int usb_match(device *, cfdata *, void *)
{
    return 1;
}

static void usb_attach(device *, device *self, void *aux)
{
    static constinit once_t init_control = {};
    auto *sc = static_cast<usb_softc *>(device_private(self));
    auto *bus = static_cast<usbd_bus *>(aux);

    sc->sc_bus = bus;
    // These three are set up before anything can fail, because usb_detach() destroys them however
    // far attaching got.
    mutex_init(&bus->ub_explore_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&bus->ub_needsexplore_cv, "usbevt");
    cv_init(&bus->ub_rhxfercv, "usbrhxfer");

    aprint_naive("\n");
    aprint_normal(": USB revision %s", usbrev_str[bus->ub_revision]);
    if (bus->ub_revision < USBREV_1_0 || bus->ub_revision > USBREV_3_1) {
        aprint_error(", not supported\n");
        return config_attach_failed(self);
    }
    aprint_normal("\n");

    bus->ub_soft = softint_establish(SOFTINT_NET | SOFTINT_MPSAFE, usb_soft_intr, bus);
    if (!bus->ub_soft) {
        aprint_error("%s: can't register softintr\n", device_xname(self));
        return config_attach_failed(self);
    }
    // The mutex belongs to the controller. After an earlier failure `ub_lock` has not been
    // fetched, and usb_detach() checks for that.
    bus->ub_methods->ubm_getlock(bus, &bus->ub_lock);
    KASSERT_TEXT(bus->ub_lock != nullptr, "sc->sc_bus->ub_lock != NULL");
    RUN_ONCE(&init_control, usb_once_init);
    config_interrupts(self, usb_doattach);
}

static int usb_detach(device *self, int flags)
{
    auto *sc = static_cast<usb_softc *>(device_private(self));
    usbd_bus *bus = sc->sc_bus;

    // The devices go first, while the event thread and completions still work. If one of them
    // refuses, the error is returned before `sc_dying` is set, and the bus carries on.
    if (sc->sc_port.up_dev) {
        mutex_guard guard(bus->ub_explore_lock);
        if (int error = usb_disconnect_port(&sc->sc_port, self, flags))
            return error;
        // Cleared under the explore lock: a walk under way has ended by then, and a later one
        // finds no hub.
        bus->ub_roothub = nullptr;
    }
    if (sc->sc_pmf_registered)
        pmf_device_deregister(self);

    if (bus->ub_lock) {
        mutex_guard guard(*lock_of(bus));
        sc->sc_dying = true;
        // Waits until the thread has cleared its pointer. Both sides use the same condition
        // variable, so the loop signals again on every turn and looks again after every wake-up.
        while (sc->sc_event_thread) {
            cv_signal(&bus->ub_needsexplore_cv);
            cv_timedwait(&bus->ub_needsexplore_cv, lock_of(bus), USB_EXPLORE_INTERVAL * hz);
        }
    }
    // The pointer is cleared before the soft interrupt goes, so usb_schedsoftintr() no longer
    // schedules it. A bus that never had one reports no departure.
    if (void *soft = std::exchange(bus->ub_soft, nullptr)) {
        softint_disestablish(soft);
        usbd_add_bus_event(USBEV_BUS_DETACH, self);
    }
    cv_destroy(&bus->ub_needsexplore_cv);
    cv_destroy(&bus->ub_rhxfercv);
    mutex_destroy(&bus->ub_explore_lock);
    return 0;
}

static int usb_activate(device *self, devact action)
{
    if (action != DVACT_DEACTIVATE)
        return EOPNOTSUPP;
    // The event thread is not woken here; it sees the flag the next time it looks, after a request
    // or at the end of its interval.
    static_cast<usb_softc *>(device_private(self))->sc_dying = true;
    return 0;
}

// Called when the root hub's driver has gone. Its slot is emptied so that no pointer to the dead
// child remains; a root hub has exactly one slot.
static void usb_childdet(device *self, device *child)
{
    usbd_device *roothub = static_cast<usb_softc *>(device_private(self))->sc_port.up_dev;
    KASSERT(roothub && roothub->ud_subdevlen == 1);
    if (roothub->ud_subdevs[0] == child)
        roothub->ud_subdevs[0] = nullptr;
}

// Autoconfiguration allocates the `usb_softc`, and detaches the bus at shutdown too, so
// usb_detach() must also work then.
constinit cfattach usb_ca = {
    .ca_name = "usb",
    .ca_devsize = sizeof(usb_softc),
    .ca_flags = DVF_PRIV_ALLOC | DVF_DETACH_SHUTDOWN,
    .ca_match = usb_match,
    .ca_attach = usb_attach,
    .ca_detach = usb_detach,
    .ca_activate = usb_activate,
    .ca_childdetached = usb_childdet,
};
