/* Queue heads and transfer descriptors. */
#include "dev/usb/ehci/ehci.h"
#include "lib/libkern/string.h"

// Hands out queue heads and transfer descriptors from two free lists and takes them back. Each is
// cleared when it is handed out, not when it is returned, and a queue head starts outside the
// interrupt tree. Whoever gives one back must hold sc_lock.
ehci_soft_qh *ehci_alloc_sqh(ehci_softc *sc)
{
    ehci_soft_qh *sqh = sc->sc_freeqhs.get(sc->sc_lock, sc->sc_dmatag);
    if (!sqh)
        return nullptr;
    memset(static_cast<void *>(&sqh->qh), 0, sizeof(sqh->qh));
    sqh->sqtd = nullptr;
    sqh->islot = -1;
    return sqh;
}

ehci_soft_qtd *ehci_alloc_sqtd(ehci_softc *sc)
{
    ehci_soft_qtd *sqtd = sc->sc_freeqtds.get(sc->sc_lock, sc->sc_dmatag);
    if (!sqtd)
        return nullptr;
    memset(static_cast<void *>(&sqtd->qtd), 0, sizeof(sqtd->qtd));
    sqtd->xfer = nullptr;
    sqtd->len = 0;
    return sqtd;
}

void ehci_free_sqh(ehci_softc *sc, ehci_soft_qh *sqh)
{
    KASSERT(mutex_owned(&sc->sc_lock));
    sc->sc_freeqhs.put(sqh);
}

void ehci_free_sqtd(ehci_softc *sc, ehci_soft_qtd *sqtd)
{
    KASSERT(mutex_owned(&sc->sc_lock));
    sc->sc_freeqtds.put(sqtd);
}
