/*
 * Detaches ohci0 by force and checks that its child and disk unit 0 go with it, and that both
 * descriptor pools end up empty.
 */
#include "dev/scsi/sd.h"
#include "dev/tree/device.h"
#include "dev/usb/ohci/ohci.h"
#include "kern/test/ktest.h"

KTEST(a_detached_controller_takes_its_devices_along)
{
    device *ohci = device_find_by_xname("ohci0");
    KREQUIRE(ohci);
    KREQUIRE(device_lookup(&sd_cd, 0));
    auto *sc = static_cast<ohci_softc *>(device_private(ohci));
    KCHECK_EQ(ohci_detach(sc, DETACH_FORCE), 0);
    KCHECK_EQ(sc->sc_child, nullptr);
    KCHECK(!device_lookup(&sd_cd, 0));
    KCHECK(sc->sc_freeeds.empty() && sc->sc_freetds.empty());
}
