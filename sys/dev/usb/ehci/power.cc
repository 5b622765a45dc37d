/* An EHCI controller that is suspended, resumed, or taken out of service. */
#include "abi/errno.h"
#include "dev/usb/ehci/ehci.h"
#include "kern/base/printf.h"

// Stops the controller step by step and sets it going again from what the driver remembers.
// ehci_suspend keeps the command register in sc_cmd and ehci_resume writes it back, so they work
// as a pair. Both, like shutdown, hold sc_rhlock, which keeps root hub requests off the ports
// meanwhile. Removal goes from the child to the controller itself.
static constexpr std::uint32_t SCHEDULES = EHCI_CMD_ASE | EHCI_CMD_PSE;

static ehci_softc *softc_of(device *dev)
{
    return static_cast<ehci_softc *>(device_private(dev));
}

/* Change the ports whose register shows what is asked for. Whether there was any. */
static bool change_ports(ehci_softc *sc, std::uint32_t with, std::uint32_t clear, std::uint32_t set)
{
    bool any = false;
    for (unsigned port = 1; port <= sc->sc_noport; port++) {
        const std::uint32_t value = ehci_read(sc, EHCI_PORTSC(port));
        // All bits of `with` must be set and the port must not belong to a companion.
        if ((value & (with | EHCI_PS_PO)) != with)
            continue;
        // Change bits are written as zeros, since a one would clear them.
        ehci_write(sc, EHCI_PORTSC(port), (value & ~(EHCI_PS_CLEAR | clear)) | set);
        any = true;
    }
    return any;
}

bool ehci_suspend(device *dev, const pmf_qual *)
{
    ehci_softc *sc = softc_of(dev);
    mutex_guard guard(sc->sc_rhlock);

    change_ports(sc, EHCI_PS_PE, 0, EHCI_PS_SUSP);
    // Saved while the schedules are still on, so that resuming turns them on again.
    sc->sc_cmd = ehci_read(sc, EHCI_USBCMD);
    std::uint32_t command = sc->sc_cmd & ~SCHEDULES;
    ehci_write(sc, EHCI_USBCMD, command);
    if (!ehci_wait_status(sc, EHCI_STS_ASS | EHCI_STS_PSS, 0))
        printf("%s: reset timeout\n", device_xname(dev));
    // Only after the schedules have been given time to stop.
    command &= ~EHCI_CMD_RS;
    ehci_write(sc, EHCI_USBCMD, command);
    if (!ehci_wait_status(sc, EHCI_STS_HCH, EHCI_STS_HCH))
        printf("%s: config timeout\n", device_xname(dev));
    ehci_write(sc, EHCI_USBINTR, 0); /* nobody would acknowledge them */
    return true;
}

bool ehci_resume(device *dev, const pmf_qual *)
{
    ehci_softc *sc = softc_of(dev);
    mutex_guard guard(sc->sc_rhlock);

    /* The registers may have lost everything. */
    ehci_write(sc, EHCI_CTRLDSSEGMENT, 0);
    // The lists must be in place before the command register lets the controller run.
    ehci_write(sc, EHCI_PERIODICLISTBASE, std::uint32_t(usb_dmaaddr(&sc->sc_fldma, 0)));
    ehci_write(sc, EHCI_ASYNCLISTADDR, sc->sc_async_head->physaddr | EHCI_LINK_QH);
    ehci_enable_intrs(sc, ~EHCI_STS_PCD);
    ehci_write(sc, EHCI_USBCMD, sc->sc_cmd);

    if (change_ports(sc, EHCI_PS_SUSP, 0, EHCI_PS_FPR)) {
        // The ports signal resume during this time; USB asks for at least 20 ms.
        usb_delay_ms(&sc->sc_bus, 50);
        change_ports(sc, EHCI_PS_SUSP, EHCI_PS_FPR, 0);
    }
    ehci_write(sc, EHCI_USBCMD, sc->sc_cmd);
    ehci_enable_intrs(sc, EHCI_STS_INTRS);
    if (!ehci_wait_status(sc, EHCI_STS_HCH, 0))
        printf("%s: config timeout\n", device_xname(dev));
    return true;
}

bool ehci_shutdown(device *dev, int)
{
    ehci_softc *sc = softc_of(dev);
    mutex_guard guard(sc->sc_rhlock);
    ehci_halt(sc);
    return true;
}

void ehci_childdet(device *self, [[maybe_unused]] device *child)
{
    ehci_softc *sc = softc_of(self);
    KASSERT(sc->sc_child == child);
    sc->sc_child = nullptr;
}

int ehci_activate(device *self, devact action)
{
    if (action != DVACT_DEACTIVATE)
        return EOPNOTSUPP;
    softc_of(self)->sc_dying = true;
    return 0;
}

int ehci_detach(ehci_softc *sc, int flags)
{
    // If the child refuses to go, nothing has been changed yet.
    if (sc->sc_child)
        if (int error = config_detach(sc->sc_child, flags))
            return error;

    if (sc->sc_ncomp > 0) {
        mutex_guard guard(sc->sc_complock);
        // ehci_hand_over_done still uses the softc, so a scheduled call has to finish first.
        while (sc->sc_comp_state == CO_SCHED)
            cv_wait(&sc->sc_compcv, &sc->sc_complock);
    }
    // Routes the ports back to the companions.
    ehci_write(sc, EHCI_CONFIGFLAG, 0);
    ehci_release(sc);
    return 0;
}
