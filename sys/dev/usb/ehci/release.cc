/*
 * Getting queue heads back from the controller. It may work from copies for a while after they
 * were unlinked: of those in the ring until it answers the doorbell, of those in the tree until
 * two frames have begun.
 */
#include "dev/usb/ehci/ehci.h"
#include "kern/base/printf.h"
#include "kern/time/clock/ticks.h"
#include "machine/machdep.h"

static void ring_doorbell(ehci_softc *sc)
{
    ehci_write(sc, EHCI_USBCMD, ehci_read(sc, EHCI_USBCMD) | EHCI_CMD_IAAD);
}

/* For a moment in which nothing can sleep. */
static void poll_doorbell(ehci_softc *sc)
{
    ring_doorbell(sc);
    for (int ms = 0; ms < 1000 && (ehci_read(sc, EHCI_USBCMD) & EHCI_CMD_IAAD); ms++)
        delay(1000);
}

/* Waits for others who ring. A controller that is being halted takes no ring, but may go on. */
static bool takes_ring(ehci_softc *sc) LETS_GO(usb_lock)
{
    while (!sc->sc_dying && !ehci_has_halted(sc)) {
        if (sc->sc_doorbelllwp && !sc->sc_bus.ub_usepolling)
            cv_wait(&sc->sc_doorbell, lock_of(sc));
        else if (ehci_read(sc, EHCI_USBCMD) & EHCI_CMD_ASE)
            return true;
        else
            usb_delay_ms_locked(&sc->sc_bus, 1, lock_of(sc));
    }
    return false;
}

void ehci_sync_hc(ehci_softc *sc)
{
    KASSERT(mutex_owned(&sc->sc_lock) || sc->sc_bus.ub_usepolling);
    const unsigned start = getticks();
    if (!takes_ring(sc))
        return;
    if (sc->sc_bus.ub_usepolling)
        return poll_doorbell(sc);

    sc->sc_doorbelllwp = curlwp;
    ring_doorbell(sc);
    while (sc->sc_doorbelllwp == curlwp) {
        const int left = int(start + hz - getticks());
        if (left > 0 && cv_timedwait(&sc->sc_doorbell, lock_of(sc), left) == 0)
            continue;
        if (sc->sc_doorbelllwp != curlwp)
            break;
        sc->sc_doorbelllwp = nullptr;
        cv_broadcast(&sc->sc_doorbell);
        printf("ehci_sync_hc: timed out\n");
    }
}

void ehci_doorbell(void *softc)
{
    auto *sc = static_cast<ehci_softc *>(softc);
    mutex_guard guard(*lock_of(sc));
    sc->sc_doorbelllwp = nullptr;
    cv_broadcast(&sc->sc_doorbell);
}

unsigned ehci_frames_since(const ehci_softc *sc, unsigned frame)
{
    return ((ehci_read(sc, EHCI_FRINDEX) >> 3) - frame) % EHCI_FRAMES;
}

void ehci_wait_for_frames(ehci_softc *sc)
{
    const unsigned start = ehci_frames_since(sc, 0);
    for (int tries = 0; tries < 100; tries++) {
        if (sc->sc_dying || ehci_has_halted(sc))
            return;
        if (ehci_frames_since(sc, start) >= 2)
            return;
        usb_delay_ms_locked(&sc->sc_bus, 2, lock_of(sc));
    }
}
