/* A hub with a disk behind it goes as one, and comes back. */
#include "dev/scsi/sd.h"
#include "dev/usb/usb.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/test/usage.h"

/* The one that is no root hub. */
static usbd_device *find_hub()
{
    usbd_bus *bus = static_cast<usb_softc *>(device_private(device_find_by_xname("usb0")))->sc_bus;
    mutex_guard guard(bus->ub_explore_lock);
    for (usbd_device *dev : bus->ub_devices)
        if (dev && dev->ud_hub && dev->ud_depth > 0)
            return dev;
    return nullptr;
}

template <class Condition>
static bool wait_long_for(Condition condition)
{
    return wait_until(condition) || wait_until(condition) || wait_until(condition);
}

KTEST(a_hub_takes_its_devices_along)
{
    usage_count before, after;
    for (int round = 0; round < 60; round++) {
        if (round == 50)
            before.take();
        usbd_device *hub = find_hub();
        KREQUIRE(hub);
        const std::uint32_t cookie = hub->ud_cookie;
        usb_needs_reattach(hub);
        KREQUIRE(wait_long_for([] { return !device_lookup(&sd_cd, 0); }));
        KREQUIRE(wait_long_for([] { return device_lookup(&sd_cd, 0); }));
        KCHECK(find_hub()->ud_cookie != cookie);
        kpause("test", false, 5, nullptr); /* the disk looks for its parts */
    }
    after.take();
    KCHECK(after.same_as(before));
}
