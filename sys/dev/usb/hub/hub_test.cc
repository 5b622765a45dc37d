/* A hub with a disk behind it goes as one, and comes back. */
#include "dev/scsi/sd.h"
#include "dev/usb/usb.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/test/usage.h"
#include "kern/test/wait_watch.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"

static usbd_bus *bus()
{
    return static_cast<usb_softc *>(device_private(device_find_by_xname("usb0")))->sc_bus;
}

/* The hub that is no root hub, or the disk behind it. */
static usbd_device *find_device(bool hub)
{
    // The list of devices is read under the lock of exploration. A test also uses this to learn
    // how long that lock is withheld.
    mutex_guard guard(bus()->ub_explore_lock);
    for (usbd_device *dev : bus()->ub_devices)
        if (dev && (dev->ud_hub != nullptr) == hub && dev->ud_depth > 0)
            return dev;
    return nullptr;
}

template <class Condition>
static bool wait_long_for(Condition condition)
{
    // Up to six waits in a row, for changes that may outlast a single wait_until.
    for (int i = 0; i < 6; i++)
        if (wait_until(condition))
            return true;
    return false;
}

KTEST(a_hub_takes_its_devices_along)
{
    usage_count before, after;
    for (int round = 0; round < 60; round++) {
        // The first fifty rounds are not measured. Only the last ten, 50 to 59, must leave the
        // usage as they found it.
        if (round == 50)
            before.take();
        usbd_device *hub = find_device(true);
        KREQUIRE(hub);
        // Copied now, because the hub's structure may be gone once it is detached.
        const std::uint32_t cookie = hub->ud_cookie;
        usb_needs_reattach(hub);
        // The disk must be seen to go first; otherwise the old one would satisfy the next wait.
        KREQUIRE(wait_long_for([] { return !device_lookup(&sd_cd, 0); }));
        KREQUIRE(wait_long_for([] { return device_lookup(&sd_cd, 0); }));
        KCHECK(find_device(true)->ud_cookie != cookie);
        kpause("test", false, 5, nullptr); /* the disk looks for its parts */
    }
    after.take();
    KCHECK(after.same_as(before));
}

/* New devices say nothing, for a scope. */
class silence
{
public:
    silence()
    {
        // The bus gets a copy of its methods with open replaced, and the destructor puts the usual
        // table back.
        usual_ = bus()->ub_methods;
        methods_ = *usual_;
        methods_.ubm_open = open;
        bus()->ub_methods = &methods_;
    }
    ~silence() { bus()->ub_methods = usual_; }

private:
    static usbd_status open(usbd_pipe *pipe)
    {
        if (usbd_status err = usual_->ubm_open(pipe))
            return err;
        // A device answers at address 0 until it is given its own, so pipes to devices already set
        // up are left alone.
        if (pipe->up_dev->ud_addr == 0) {
            pipe_methods_ = *pipe->up_methods;
            pipe_methods_.upm_transfer = wait_in_vain;
            pipe->up_methods = &pipe_methods_;
        }
        return USBD_NORMAL_COMPLETION;
    }
    static usbd_status wait_in_vain(usbd_xfer *xfer)
    {
        // Waiting on the condition variable releases the bus's lock, as a real transfer would. A
        // timeout of 5000 ms becomes 5 * hz ticks.
        cv_timedwait(&xfer->ux_cv, lock_of(xfer->ux_bus), int(xfer->ux_timeout / 1000) * hz);
        return USBD_TIMEOUT;
    }

    // Static, since the methods are plain functions that get no object; two of these cannot exist
    // at once.
    static inline const usbd_bus_methods *usual_ = nullptr;
    static inline usbd_bus_methods methods_ = {};
    static inline usbd_pipe_methods pipe_methods_ = {};
};

KTEST(a_silent_device_leaves_the_bus_to_others)
{
    set_longest_wait(0);
    usbd_device *disk = find_device(false);
    KREQUIRE(disk);
    {
        const silence silence;
        usb_needs_reattach(disk);
        KREQUIRE(wait_long_for([] { return !device_lookup(&sd_cd, 0); }));
        for (int i = 0; i < 2; i++) {
            // The device found is of no interest: the call measures how long the exploration lock
            // keeps others out while the silent disk is being tried.
            const time_t began = time_uptime;
            find_device(true);
            KCHECK(time_uptime - began < 10);
            kpause("test", false, hz, nullptr);
        }
    }
    KREQUIRE(wait_long_for([] { return device_lookup(&sd_cd, 0); }));
}
