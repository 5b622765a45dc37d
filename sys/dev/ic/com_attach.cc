/* Finding out which UART it is, and making a terminal of it. */
#include "abi/errno.h"
#include "dev/ic/com_impl.h"
#include "dev/power/pmf.h"
#include "dev/switch/cons.h"
#include "dev/switch/devsw.h"
#include "dev/tree/autoconf.h"
#include "io/tty/tty.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/sched/softint.h"
#include "libprop/prop.h"
#include "machine/machdep.h"
#include "vfs/vnode/vnode.h"
#include <initializer_list>

/* A device's property; `otherwise` if nobody has set it. */
static bool device_setting(device *dev, const char *name, bool otherwise)
{
    // Not initialised, as it is read only if the lookup succeeded.
    bool value;
    return prop_dictionary_get_bool(device_properties(dev), name, &value) ? value : otherwise;
}

/* The autoconfiguration has found the console, or is told that this is it. */
static void attach_console(com_softc *sc, bool force)
{
    // A forced console takes the registers recorded for the console in place of those from its
    // front end. Otherwise com_is_console() has already matched the port's own.
    if (force)
        sc->sc_regs = comcons_info.regs;
    comconsattached = true;
    // Sets up the console only if there is none yet. A failure is reported, and attaching goes on.
    if (!cn_tab && comcnattach1(&sc->sc_regs, comcons_info.rate, comcons_info.frequency,
                                comcons_info.type, comcons_info.cflag) != 0)
        printf("can't re-init serial console @%lx\n",
               static_cast<unsigned long>(sc->sc_regs.cr_iobase));
    delay(10000); /* for what is still being sent */
    // Has to come before com_detect_chip(), which resets the receive FIFO and would lose what is
    // waiting there.
    com_save_input(&sc->sc_regs);
    // With "is_console" set to false the port goes without the flag, so com_attach_subr() makes it
    // neither the console's device nor com_console.
    if (device_setting(sc->sc_dev, "is_console", true))
        sc->sc_hwflags |= COM_HW_CONSOLE;
    sc->sc_swflags |= COM_SW_SOFTCAR;
}

/* A 16650 has registers behind those of the 16550, which no other chip shows. */
static const char *look_for_16650(com_softc *sc)
{
    const com_regs *r = &sc->sc_regs;
    // Kept to be written back at the end: while the special values are in this register, other
    // registers appear at some of the usual offsets.
    const std::uint8_t lcr = com_read(r, COM_REG_LCR);
    const char *name = "ns16550a";

    com_write(r, COM_REG_LCR, LCR_EERS);
    com_write(r, COM_REG_EFR, 0);
    // The register must give back the 0 just written. It is then read again with only DLAB set:
    // another 0 means that the FIFO is not to be used, anything else that the chip is a good
    // 16650.
    if (com_read(r, COM_REG_EFR) == 0) {
        com_write(r, COM_REG_LCR, lcr | LCR_DLAB);
        if (com_read(r, COM_REG_EFR) == 0) {
            name = "st16650, broken fifo";
            sc->sc_hwflags &= ~COM_HW_FIFO;
            // Counts as 1 when sending; without COM_HW_FIFO the length is not announced either.
            sc->sc_fifolen = 0;
        } else {
            name = "st16650a";
            sc->sc_hwflags |= COM_HW_FLOW;
            sc->sc_fifolen = 32;
        }
    }
    com_write(r, COM_REG_LCR, lcr);
    return name;
}

// Switches the FIFO on and sees which bits the chip shows. Sets sc_fifolen and COM_HW_FIFO, and
// returns a constant string that nobody frees. COM_HW_CONSOLE must be settled before the call.
const char *com_detect_chip(com_softc *sc)
{
    const com_regs *r = &sc->sc_regs;
    const char *name;

    sc->sc_fifolen = 1;
    com_write(r, COM_REG_FIFO, FIFO_ENABLE | FIFO_RCV_RST | FIFO_XMT_RST | FIFO_TRIGGER_14);
    delay(100);
    // Both bits are set only when a working FIFO is enabled; an older chip without one does not
    // show them.
    if ((com_read(r, COM_REG_IIR) & IIR_FIFO_MASK) != IIR_FIFO_MASK) {
        name = "ns8250 or ns16450, no fifo";
    } else if ((com_read(r, COM_REG_FIFO) & FIFO_TRIGGER_14) != FIFO_TRIGGER_14) {
        name = "ns16550, broken fifo";
    } else {
        sc->sc_fifolen = 16;
        sc->sc_hwflags |= COM_HW_FIFO;
        name = sc->sc_type == COM_TYPE_16650 ? look_for_16650(sc) : "ns16550a";
    }
    // Input that came during the test would be lost when the FIFO is switched off below.
    if (sc->sc_hwflags & COM_HW_CONSOLE)
        com_save_input(r);
    com_write(r, COM_REG_FIFO, 0);
    return name;
}

static void announce_chip(com_softc *sc, const char *name)
{
    if (sc->sc_hwflags & COM_HW_FIFO)
        aprint_normal(": %s, %d-byte FIFO\n", name, sc->sc_fifolen);
    else
        aprint_normal(": %s\n", name);
    if (sc->sc_hwflags & COM_HW_TXFIFO_DISABLE) {
        // Done after the announcement, which so gives the chip's real size. COM_HW_FIFO stays set;
        // only the amount written at once shrinks to one byte.
        sc->sc_fifolen = 1;
        aprint_normal_dev(sc->sc_dev, "txfifo disabled\n");
    }
}

static void make_terminal(com_softc *sc) HAS_IT_ALONE
{
    tty *tp = tty_alloc();

    tp->t_oproc = comstart;
    tp->t_setmodes = comparam;
    tp->t_hwiflow = comhwiflow;
    tp->t_softc = sc;
    sc->sc_tty = tp;
    // com_detach() takes a null sc_rbuf as the sign that the port was never attached.
    sc->sc_rbuf = kmem_alloc_array<com_received>(COM_RBUF_SIZE);
    sc->sc_ebuf = sc->sc_rbuf + COM_RBUF_SIZE;
    sc->sc_rbget = sc->sc_rbput = sc->sc_rbuf;
    // In an empty ring and in a full one the two pointers are equal; the count of free places
    // tells them apart, and 2048 means empty.
    sc->sc_rbavail = COM_RBUF_SIZE;
    tty_attach(tp);
}

void com_config(com_softc *sc)
{
    const com_regs *r = &sc->sc_regs;

    com_write(r, COM_REG_IER, sc->sc_ier = 0);
    // Reading this register clears a transmitter interrupt that is still pending.
    com_read(r, COM_REG_IIR);
    // Other ports keep their interrupts off.
    if (!(sc->sc_hwflags & (COM_HW_CONSOLE | COM_HW_KGDB)))
        return;
    /* A BREAK can come before anybody has opened it. */
    com_write(r, COM_REG_IER, sc->sc_ier = IER_ERLS);
    // Added to what is there, because com_attach_subr() may already have put MCR_IENABLE into
    // sc_mcr.
    sc->sc_mcr |= MCR_DTR | MCR_RTS;
    com_write(r, COM_REG_MCR, sc->sc_mcr);
}

void com_attach_subr(com_softc *sc) HAS_IT_ALONE
{
    aprint_naive("\n");
    const bool force_console = device_setting(sc->sc_dev, "force_console", false);

    callout_init(&sc->sc_diag_callout, 0);
    callout_init(&sc->sc_poll_callout, 0);
    callout_setfunc(&sc->sc_poll_callout, com_intr_poll, sc);
    mutex_init(&sc->sc_lock, MUTEX_DEFAULT, IPL_HIGH);
    if (board_com.look_for_16650)
        sc->sc_type = COM_TYPE_16650;
    // No interrupt may come while the chip is probed and neither ring nor soft interrupt exists.
    com_write(&sc->sc_regs, COM_REG_IER, sc->sc_ier = 0);

    // Comes before the chip is detected, since com_detect_chip() saves input only for a port
    // already marked as the console.
    if (force_console || com_is_console(sc->sc_regs.cr_iot, sc->sc_regs.cr_iobase, nullptr))
        attach_console(sc, force_console);
    const char *name = com_detect_chip(sc);
    /* Its FIFO stays off until somebody opens the port. */
    delay(10);
    announce_chip(sc, name);
    make_terminal(sc);
    // Changes only the copy in memory. com_config() writes it to a console's chip, so this has to
    // be done before that call.
    if (!(sc->sc_hwflags & COM_HW_NOIEN))
        sc->sc_mcr |= MCR_IENABLE;

    if (sc->sc_hwflags & COM_HW_CONSOLE) {
        const dev_t dev = makedev(cdevsw_lookup_major(&com_cdevsw), device_unit(sc->sc_dev));
        cn_tab->cn_dev = dev;
        {
            // tty_attach() has already made the terminal known to others, hence the lock.
            mutex_spin_guard guard(tty_lock);
            sc->sc_tty->t_dev = dev;
        }
        aprint_normal_dev(sc->sc_dev, "console\n");
    }
    // Must be there before com_config() lets a console interrupt.
    sc->sc_si = softint_establish(SOFTINT_SERIAL, comsoft, sc);
    // Without a function to turn the power on, the port counts as powered from the start.
    if (!sc->sc_enable)
        sc->sc_enabled = true;
    com_config(sc);
    if (sc->sc_hwflags & COM_HW_CONSOLE)
        com_console = sc;
    sc->sc_hwflags |= COM_HW_DEV_OK;
    if (sc->sc_poll_ticks > 0)
        callout_schedule(&sc->sc_poll_callout, sc->sc_poll_ticks);
}

int com_detach(device *self, int flags)
{
    auto sc = static_cast<com_softc *>(device_private(self));

    if (sc->sc_hwflags & COM_HW_KGDB)
        return EBUSY;
    // The console can go only when the system shuts down; a port of the kernel debugger stays even
    // then.
    if (sc->sc_hwflags & COM_HW_CONSOLE) {
        if (!(flags & DETACH_SHUTDOWN))
            return EBUSY;
        com_console_detached();
    }
    if (sc->sc_disable && sc->sc_enabled) {
        sc->sc_disable(sc);
        sc->sc_enabled = false;
    }
    if (!sc->sc_rbuf) { /* it was never attached */
        if (sc->sc_tty)
            tty_free(sc->sc_tty);
        return 0;
    }

    const int major = cdevsw_lookup_major(&com_cdevsw), unit = device_unit(self);
    // Revokes the open vnodes of both device nodes, the plain one and the dial-out one, before the
    // ring and the terminal they use are freed.
    vdevgone(major, unit, unit, VCHR);
    vdevgone(major, unit | COM_DIALOUT_MASK, unit | COM_DIALOUT_MASK, VCHR);
    kmem_free_array(sc->sc_rbuf, COM_RBUF_SIZE);
    tty_detach(sc->sc_tty);
    tty_free(sc->sc_tty);
    softint_disestablish(sc->sc_si);
    for (callout *c : {&sc->sc_diag_callout, &sc->sc_poll_callout}) {
        callout_halt(c, nullptr);
        callout_destroy(c);
    }
    mutex_destroy(&sc->sc_lock);
    return 0;
}

bool com_suspend(device *self, const pmf_qual *)
{
    auto sc = static_cast<com_softc *>(device_private(self));
    // Clears only the chip's register. Unlike in com_config(), sc_ier keeps its value, so that
    // what was enabled is still known on resume.
    com_write(&sc->sc_regs, COM_REG_IER, 0);
    com_read(&sc->sc_regs, COM_REG_IIR);
    return true;
}

bool com_resume(device *self, const pmf_qual *)
{
    auto sc = static_cast<com_softc *>(device_private(self));
    // sc_lock guards the registers and their copies, so it is held while they are loaded again.
    mutex_spin_guard guard(sc->sc_lock);
    com_loadchannelregs(sc);
    return true;
}

bool com_cleanup(device *self, int)
{
    auto sc = static_cast<com_softc *>(device_private(self));
    // Leaves the FIFO off, as com_detect_chip() does; a chip without a usable one is not touched.
    if (sc->sc_hwflags & COM_HW_FIFO)
        com_write(&sc->sc_regs, COM_REG_FIFO, 0);
    return true;
}
