/* For a board whose controller does not get ready. */
#include "abi/errno.h"
#include "dev/tree/device.h"
#include "dev/usb/ehci/ehci.h"
#include "dev/usb/ohci/ohci.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/usage.h"
#include "kern/time/clock/ticks.h"

// One overload for each kind of controller lets the template below ask either.
static bool has_no_descriptors(const ehci_softc *sc)
{
    return sc->sc_freeqhs.empty() && sc->sc_freeqtds.empty();
}
static bool has_no_descriptors(const ohci_softc *sc)
{
    return sc->sc_freeeds.empty() && sc->sc_freetds.empty();
}

template <class Softc>
static void leaves_nothing(device *dev, int (*init)(Softc *))
{
    static constinit usage_count before, after;
    auto *sc = static_cast<Softc *>(device_private(dev));

    KCHECK(!device_is_enabled(dev)); /* programs see that it does nothing */
    KCHECK_EQ(sc->sc_child, nullptr);
    kpause("test", false, 10 * hz, nullptr); /* until the system has settled */
    before.take();
    // Each attempt has to fail with EIO. Repeating it makes a loss of one object per attempt show
    // as 20.
    for (int i = 0; i < 20; i++)
        KCHECK_EQ(init(sc), EIO);
    // Descriptors parked on the free lists would still hold memory, so the lists must be empty as
    // well.
    KCHECK(has_no_descriptors(sc));
    after.take();
    KCHECK(after.same_as(before));
}

KTEST(a_controller_that_fails_to_start_leaves_nothing)
{
    device *ehci = device_find_by_xname("ehci0"), *ohci = device_find_by_xname("ohci0");
    // Either controller will do; if the board has both, only the EHCI one is tried.
    KREQUIRE(ehci || ohci);
    if (ehci)
        leaves_nothing<ehci_softc>(ehci, ehci_init);
    else
        leaves_nothing<ohci_softc>(ohci, ohci_init);
}
