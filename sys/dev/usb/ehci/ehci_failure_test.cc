/* For a board whose controller does not get ready. */
#include "abi/errno.h"
#include "dev/tree/device.h"
#include "dev/usb/ehci/ehci.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/usage.h"
#include "kern/time/clock/ticks.h"

KTEST(a_controller_that_fails_to_start_leaves_nothing)
{
    static constinit usage_count before, after;
    device *dev = device_find_by_xname("ehci0");
    auto *sc = static_cast<ehci_softc *>(device_private(dev));

    KREQUIRE(sc);
    KCHECK(!device_is_enabled(dev)); /* programs see that it does nothing */
    KCHECK_EQ(sc->sc_child, nullptr);
    kpause("test", false, 10 * hz, nullptr); /* until the system has settled */
    before.take();
    for (int i = 0; i < 20; i++)
        KCHECK_EQ(ehci_init(sc), EIO);
    KCHECK(sc->sc_freeqhs.empty());
    KCHECK(sc->sc_freeqtds.empty());
    after.take();
    KCHECK(after.same_as(before));
}
