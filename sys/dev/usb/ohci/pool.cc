/* Descriptors, and finding them by the addresses that the controller returns. */
#include "dev/usb/ohci/ohci.h"
#include "lib/libkern/string.h"

// Null if the pool gives none. Only the hardware's part is cleared; the software fields keep what
// an earlier use left in them.
ohci_soft_ed *ohci_alloc_sed(ohci_softc *sc)
{
    ohci_soft_ed *sed = sc->sc_freeeds.get(sc->sc_lock, sc->sc_bus.ub_dmatag);
    if (sed)
        memset(static_cast<void *>(&sed->ed), 0, sizeof(sed->ed));
    return sed;
}

ohci_soft_td *ohci_alloc_std(ohci_softc *sc)
{
    ohci_soft_td *std = sc->sc_freetds.get(sc->sc_lock, sc->sc_bus.ub_dmatag);
    if (!std)
        return nullptr;
    memset(static_cast<void *>(&std->td), 0, sizeof(std->td));
    std->xfer = nullptr;
    std->given = false;
    return std;
}

void ohci_free_sed(ohci_softc *sc, ohci_soft_ed *sed)
{
    KASSERT(mutex_owned(&sc->sc_lock));
    sc->sc_freeeds.put(sed);
}

void ohci_free_std(ohci_softc *sc, ohci_soft_td *std)
{
    // A given TD is still linked in the hash, so ohci_hash_rem_td() has to come first.
    KASSERT(!std->given);
    sc->sc_freetds.put(std);
}

static constexpr unsigned td_bucket(std::uint32_t physaddr)
{
    // The mask needs a table size that is a power of two. The shift drops the low four bits:
    // 0x12340 gives 0x1234 before the mask.
    return physaddr >> 4 & (OHCI_HASH_SIZE - 1);
}

void ohci_hash_add_td(ohci_softc *sc, ohci_soft_td *std)
{
    KASSERT(!std->given);
    ohci_soft_td *&bucket = sc->sc_hash_tds[td_bucket(std->physaddr)];
    std->hnext = bucket;
    std->given = true;
    bucket = std;
}

void ohci_hash_rem_td(ohci_softc *sc, ohci_soft_td *std)
{
    KASSERT(std->given);
    // By going from link to link, the first TD of a bucket is removed like the others. The walk
    // relies on std being in this bucket, so physaddr must not change while it is given.
    ohci_soft_td **at = &sc->sc_hash_tds[td_bucket(std->physaddr)];
    while (*at != std)
        at = &(*at)->hnext;
    *at = std->hnext;
    std->given = false;
}

ohci_soft_td *ohci_hash_find_td(const ohci_softc *sc, std::uint32_t physaddr)
{
    ohci_soft_td *std = sc->sc_hash_tds[td_bucket(physaddr)];
    while (std && std->physaddr != physaddr)
        std = std->hnext;
    return std;
}
