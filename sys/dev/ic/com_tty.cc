/* The serial port as a terminal: opening, closing, settings, and the start of output. */
#include "abi/errno.h"
#include "dev/ic/com_impl.h"
#include "dev/switch/conf.h"
#include "dev/switch/devsw.h"
#include "io/tty/ldisc.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/sched/softint.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "lib/libkern/minmax.h"
#include "vfs/vnode/vnode.h"
#include <utility>

// Connects the terminal layer to the chip: device calls come in through com_cdevsw, and reads,
// writes and polls go on to the line discipline. New settings are first worked out in the softc,
// and com_apply() then loads them into the chip, or puts that off while output is under way. The
// first open enables and sets up the hardware, and com_shutdown() undoes this once nobody has the
// terminal open or waits for it. Terminal state is under tty_lock and chip state under sc_lock;
// where locks nest, the order is tty_lock, sc_lock, timecounter_lock.
static constexpr unsigned COM_UNIT_MASK = 0x3ffff;

static com_softc *softc_of(dev_t dev)
{
    // Minor bits outside the mask do not choose the unit; comopen() tests COM_DIALOUT_MASK on the
    // whole minor number.
    return static_cast<com_softc *>(device_lookup_private(&com_cd, minor(dev) & COM_UNIT_MASK));
}

static com_softc *softc_of(tty *tp)
{
    return static_cast<com_softc *>(tp->t_softc);
}

bool com_usable(const com_softc *sc)
{
    return sc->sc_enabled && device_is_active(sc->sc_dev);
}

/* Settings. */

int com_divisor(int speed, int frequency, int tolerance)
{
    if (speed == 0)
        return 0;
    if (speed < 0)
        return -1;
    // Computed at twice its size so that adding 1 and halving rounds to the nearest divisor. With
    // 1843200 Hz and 9600 baud, twice is 24 and the divisor 12.
    const int twice = frequency / 16 * 2 / speed;
    if (twice <= 0 || twice > 2 * UINT16_MAX) /* the chip has 16 bits for it */
        return -1;
    const int divisor = (twice + 1) / 2;
    // The real speed against the wanted one, again doubled for rounding, in 64 bits because the
    // frequency times 1000 overflows an int. At 1843200 Hz, 230400 baud gives twice = 1, divisor 1
    // and permille 1000, so the error is 500 - 1000 = -500: half the wanted speed.
    const std::int64_t permille = std::int64_t{frequency} * 1000 / 16 * 2 / speed / divisor;
    const int error = int((permille + 1) / 2) - 1000;
    return error < -tolerance || error > tolerance ? -1 : divisor;
}

int comspeed(int speed, int frequency, com_type)
{
    return com_divisor(speed, frequency, board_com.tolerance);
}

std::uint8_t cflag2lcr(std::uint32_t cflag)
{
    std::uint8_t lcr = (cflag & CSIZE) >> 8; /* LCR_5BITS for CS5, and so on */

    // Parity is even unless PARODD is set: seven bits with PARENB alone give 0x02 | 0x08 | 0x10 =
    // 0x1a.
    if (cflag & PARENB)
        lcr |= cflag & PARODD ? LCR_PENAB : LCR_PENAB | LCR_PEVEN;
    if (cflag & CSTOPB)
        lcr |= LCR_STOPB;
    return lcr;
}

// Puts the whole set of soft registers into the chip. Interrupts are off from the start, and IER
// comes last, so none arrives while the chip is half set up.
void com_loadchannelregs(com_softc *sc)
{
    const com_regs *r = &sc->sc_regs;

    com_iflush(sc);
    com_write(r, COM_REG_IER, 0);
    if (sc->sc_hwflags & COM_HW_FLOW) {
        // EFR can be reached only while LCR holds this special value; the next write to LCR ends
        // that.
        com_write(r, COM_REG_LCR, LCR_EERS);
        com_write(r, COM_REG_EFR, sc->sc_efr);
    }
    // With DLAB set, the divisor takes the place of the data and interrupt enable registers. It
    // must be cleared again before IER is written, or that value would land in the divisor.
    com_write(r, COM_REG_LCR, sc->sc_lcr | LCR_DLAB);
    com_write(r, COM_REG_DLBL, sc->sc_dlbl);
    com_write(r, COM_REG_DLBH, sc->sc_dlbh);
    com_write(r, COM_REG_LCR, sc->sc_lcr);
    com_write(r, COM_REG_MCR, sc->sc_mcr_active = sc->sc_mcr);
    com_write(r, COM_REG_FIFO, sc->sc_fifo);
    com_write(r, COM_REG_IER, sc->sc_ier);
}

// Brings the soft registers into force, at once if the transmitter is idle. Otherwise the change
// is held, since loading now would spoil characters on their way out.
void com_apply(com_softc *sc)
{
    // The load takes whatever the softc holds by then, so a further change needs nothing more.
    // Going on would also overwrite sc_heldtbc with the 0 already in sc_tbc, and the rest of the
    // output would be lost.
    if (sc->sc_heldchange)
        return;
    if (!sc->sc_tx_busy)
        return com_loadchannelregs(sc);
    // With a count of 0 no further characters are fed to the chip, so it can run empty; the
    // remainder is kept for afterwards.
    sc->sc_heldtbc = std::exchange(sc->sc_tbc, 0);
    sc->sc_heldchange = true;
}

static void set_dtr(com_softc *sc, bool on) REQUIRES(sc->sc_lock)
{
    sc->sc_mcr = on ? sc->sc_mcr | sc->sc_mcr_dtr : sc->sc_mcr & ~sc->sc_mcr_dtr;
}

static void com_modem(com_softc *sc, bool on) REQUIRES(sc->sc_lock)
{
    // With MDMBUF, DTR serves as flow control and is not free to signal that the terminal is
    // ready.
    if (sc->sc_mcr_dtr == 0)
        return;
    set_dtr(sc, on);
    com_apply(sc);
}

static void com_break(com_softc *sc, bool on) REQUIRES(sc->sc_lock)
{
    sc->sc_lcr = on ? sc->sc_lcr | LCR_SBREAK : sc->sc_lcr & ~LCR_SBREAK;
    com_apply(sc);
}

/* Which modem lines do what. */
static void choose_flow_control(com_softc *sc, std::uint32_t cflag) REQUIRES(sc->sc_lock)
{
    const std::uint8_t carrier = cflag & CLOCAL ? 0 : MSR_DCD;

    sc->sc_efr = 0;
    sc->sc_mcr &= ~MCR_AFE;
    if (cflag & CRTSCTS) {
        sc->sc_mcr_dtr = MCR_DTR;
        sc->sc_mcr_rts = MCR_RTS;
        sc->sc_msr_cts = MSR_CTS;
        sc->sc_msr_mask = MSR_CTS | carrier;
        // The chip may do RTS and CTS by itself, switched on either in MCR or in the enhanced
        // register; the unused one was cleared above.
        if (sc->sc_hwflags & COM_HW_AFE)
            sc->sc_mcr |= MCR_AFE;
        else
            sc->sc_efr = EFR_AUTORTS | EFR_AUTOCTS;
    } else if (cflag & MDMBUF) {
        // Carrier gives permission to send here, so it is watched even with CLOCAL, and sc_msr_dcd
        // below becomes 0 so that its loss is not taken for a hang-up.
        sc->sc_mcr_dtr = 0;
        sc->sc_mcr_rts = MCR_DTR;
        sc->sc_msr_cts = sc->sc_msr_mask = MSR_DCD;
    } else {
        sc->sc_mcr_dtr = MCR_DTR | MCR_RTS;
        sc->sc_mcr_rts = 0;
        sc->sc_msr_cts = 0;
        sc->sc_msr_mask = carrier;
        // DTR and RTS now move as one, so RTS is brought in line with DTR, whatever flow control
        // last did to it.
        if (sc->sc_mcr & MCR_DTR)
            sc->sc_mcr |= MCR_RTS;
        else
            sc->sc_mcr &= ~MCR_RTS;
    }
    sc->sc_msr_dcd = cflag & MDMBUF ? 0 : carrier;
}

/* The quicker characters come, the earlier the chip tells of them. */
static std::uint8_t fifo_control(const com_softc *sc, int speed)
{
    if (!(sc->sc_hwflags & COM_HW_FIFO))
        return 0;
    // Without trigger bits the chip reports from the first character. So 1200 baud gives 0x01,
    // 9600 gives 0x81 and 115200 gives 0x41; the fast speeds leave more of the FIFO free while the
    // interrupt waits.
    return speed <= 1200    ? FIFO_ENABLE
           : speed <= 38400 ? FIFO_ENABLE | FIFO_TRIGGER_8
                            : FIFO_ENABLE | FIFO_TRIGGER_4;
}

// Holds off the other end while any reason in RX_ANY_BLOCK stands, and lets it send again once the
// last is gone.
void com_hwiflow(com_softc *sc)
{
    if (sc->sc_mcr_rts == 0)
        return;
    if (sc->sc_rx_flags & RX_ANY_BLOCK) {
        // The wanted and the active value both change, but the active one is written. Modem bits
        // of a held change therefore do not slip out early, and the later load does not undo the
        // flow control.
        sc->sc_mcr &= ~sc->sc_mcr_rts;
        sc->sc_mcr_active &= ~sc->sc_mcr_rts;
    } else {
        sc->sc_mcr |= sc->sc_mcr_rts;
        sc->sc_mcr_active |= sc->sc_mcr_rts;
    }
    com_write(&sc->sc_regs, COM_REG_MCR, sc->sc_mcr_active);
}

void com_schedrx(com_softc *sc)
{
    sc->sc_rx_ready = true;
    softint_schedule(sc->sc_si);
}

// Has the soft interrupt try again with input that the terminal had no room for; without this it
// would wait for the next character to arrive.
static void offer_refused(com_softc *sc) REQUIRES(sc->sc_lock)
{
    if (!(sc->sc_rx_flags & RX_TTY_OVERFLOWED))
        return;
    sc->sc_rx_flags &= ~RX_TTY_OVERFLOWED;
    com_schedrx(sc);
}

// Returns 1 if a modem line took care of the request, and 0 if there is none for it or the device
// is unusable.
int comhwiflow(tty *tp, int block)
{
    com_softc *sc = softc_of(tp);

    if (!com_usable(sc) || sc->sc_mcr_rts == 0)
        return 0;
    mutex_spin_guard guard(sc->sc_lock);
    if (block) {
        sc->sc_rx_flags |= RX_TTY_BLOCKED;
    } else {
        offer_refused(sc);
        sc->sc_rx_flags &= ~RX_TTY_BLOCKED;
    }
    com_hwiflow(sc);
    return 1;
}

static void set_thresholds(com_softc *sc, bool flow_control) REQUIRES(sc->sc_lock)
{
    // The high mark is the smaller number: a quarter of the buffer against three quarters.
    if (flow_control) {
        sc->sc_r_hiwat = COM_RBUF_SIZE / 4;
        sc->sc_r_lowat = COM_RBUF_SIZE * 3 / 4;
        return;
    }
    // Without flow control nothing would lift an old block later, so blocks are removed here and
    // refused input is offered again.
    sc->sc_r_hiwat = sc->sc_r_lowat = 0;
    offer_refused(sc);
    if (sc->sc_rx_flags & (RX_TTY_BLOCKED | RX_IBUF_BLOCKED)) {
        sc->sc_rx_flags &= ~(RX_TTY_BLOCKED | RX_IBUF_BLOCKED);
        com_hwiflow(sc);
    }
}

// Checks and takes over new settings, and may alter the caller's c_cflag. Nothing is changed when
// it returns an error.
int comparam(tty *tp, termios *t)
{
    com_softc *sc = softc_of(tp);

    if (!com_usable(sc))
        return EIO;
    const int divisor = comspeed(t->c_ospeed, sc->sc_frequency, sc->sc_type);
    // One divisor serves both directions, so the input speed must be 0 or equal to the output
    // speed.
    if (divisor < 0 || (t->c_ispeed != 0 && t->c_ispeed != t->c_ospeed))
        return EINVAL;
    // Such a line counts as always connected: it does not wait for carrier, and DTR is not dropped
    // at the last close.
    if ((sc->sc_swflags & COM_SW_SOFTCAR) || (sc->sc_hwflags & COM_HW_CONSOLE))
        t->c_cflag = (t->c_cflag | CLOCAL) & ~HUPCL;
    // Avoids a needless reload of the chip. open_first() sets the old speed to 0 to get past this
    // test.
    if (tp->t_termios.c_ospeed == t->c_ospeed && tp->t_termios.c_cflag == t->c_cflag)
        return 0;

    {
        mutex_spin_guard terminal_guard(tty_lock);
        mutex_spin_guard guard(sc->sc_lock);
        // A BREAK that is being sent lasts until it is ended by com_break(), whatever the new
        // settings are.
        sc->sc_lcr = cflag2lcr(t->c_cflag) | (sc->sc_lcr & LCR_SBREAK);
        // Must come before set_dtr(), which uses the sc_mcr_dtr chosen here.
        choose_flow_control(sc, t->c_cflag);
        // Going to speed 0 hangs up by dropping DTR, and leaving it raises DTR again; between two
        // real speeds DTR stays as it is.
        if (t->c_ospeed == 0 && tp->t_termios.c_ospeed != 0)
            set_dtr(sc, false);
        else if (t->c_ospeed != 0 && tp->t_termios.c_ospeed == 0)
            set_dtr(sc, true);
        if (t->c_ospeed != 0) { /* a divisor of 0 would stop the chip */
            sc->sc_dlbl = divisor;
            sc->sc_dlbh = divisor >> 8;
        }
        sc->sc_fifo = fifo_control(sc, t->c_ospeed);
        tp->t_termios.c_ispeed = 0;
        tp->t_termios.c_ospeed = t->c_ospeed;
        tp->t_termios.c_cflag = t->c_cflag;
        com_apply(sc);
        set_thresholds(sc, t->c_cflag & CHWFLOW);
    }
    tp->t_ldisc->l_modem(tp, sc->sc_msr & MSR_DCD);
    // With flow control off, no change of a modem line would start stopped output again, so it is
    // started here.
    if (!(t->c_cflag & CHWFLOW) && sc->sc_tx_stopped) {
        mutex_spin_guard guard(tty_lock);
        sc->sc_tx_stopped = false;
        comstart(tp);
    }
    return 0;
}

/* Output. */

void comstart(tty *tp)
{
    com_softc *sc = softc_of(tp);

    KASSERT(mutex_owned(&tty_lock));
    if (!com_usable(sc) || (tp->t_state & (TS_BUSY | TS_TIMEOUT | TS_TTSTOP)) ||
        sc->sc_tx_stopped || !ttypull(tp))
        return;

    mutex_spin_guard guard(sc->sc_lock);
    sc->sc_tba = tp->t_outq.c_first;
    sc->sc_tbc = ndqb(&tp->t_outq, 0);
    tp->t_state |= TS_BUSY;
    sc->sc_tx_busy = true;
    if (sc->sc_heldchange) { /* not before the new settings are in force */
        sc->sc_heldtbc = std::exchange(sc->sc_tbc, 0);
    } else if (!(sc->sc_hwflags & COM_HW_NO_TXPRELOAD) &&
               (com_read(&sc->sc_regs, COM_REG_LSR) & LSR_TXRDY)) {
        // Filling an empty transmitter now saves waiting for an interrupt to do it.
        com_write_burst(sc);
    }
    /* Last, since the chip answers at once when it has nothing to send. */
    if (!(sc->sc_ier & IER_ETXRDY)) {
        sc->sc_ier |= IER_ETXRDY;
        com_write(&sc->sc_regs, COM_REG_IER, sc->sc_ier);
    }
}

static void comstop(tty *tp, int) REQUIRES(tty_lock)
{
    com_softc *sc = softc_of(tp);

    mutex_spin_guard guard(sc->sc_lock);
    if (!(tp->t_state & TS_BUSY))
        return;
    // Nothing more is fed to the chip, not even after a held change. TS_BUSY stays, since what the
    // chip already has is still going out.
    sc->sc_tbc = sc->sc_heldtbc = 0;
    if (!(tp->t_state & TS_TTSTOP))
        tp->t_state |= TS_FLUSH;
}

/* Opening and closing. */

static void com_shutdown(com_softc *sc)
{
    const tty *tp = sc->sc_tty;
    {
        mutex_spin_guard guard(sc->sc_lock);
        /* What was being sent has been flushed, and nobody will hear of its end. */
        sc->sc_tx_busy = sc->sc_tx_done = sc->sc_heldchange = false;
        // With sc_tx_busy false, com_break() and com_modem() below reach the chip at once instead
        // of being held for an end of output that nobody awaits.
        sc->sc_tbc = sc->sc_heldtbc = 0;
        // Asks the other end to stop sending; the next first open clears the flag.
        sc->sc_rx_flags |= RX_IBUF_BLOCKED;
        com_hwiflow(sc);
        com_break(sc, false);
        if (tp->t_termios.c_cflag & HUPCL) {
            com_modem(sc, false);
            getmicrouptime(&sc->sc_hup_pending);
            // The line must stay down until a second from now. The closing thread does not wait
            // for that; the next open does, in wait_for_hangup().
            sc->sc_hup_pending.tv_sec++;
        }
        /* A BREAK at the console is still for the magic sequence. */
        sc->sc_ier = sc->sc_hwflags & COM_HW_CONSOLE ? IER_ERLS : 0;
        com_write(&sc->sc_regs, COM_REG_IER, sc->sc_ier);
    }
    if (sc->sc_disable) {
        if (!sc->sc_enabled)
            panic("com_shutdown: not enabled?");
        sc->sc_disable(sc);
        // From here on com_usable() is false, so other entries keep away from the registers.
        sc->sc_enabled = false;
    }
}

/* The other end must have a moment to notice that the line was hung up. */
static void wait_for_hangup(com_softc *sc) LETS_GO(sc->sc_lock)
{
    timeval now;

    if (sc->sc_hup_pending.tv_sec == 0)
        return;
    for (getmicrouptime(&now); now < sc->sc_hup_pending; getmicrouptime(&now)) {
        // The microseconds may be negative and still come out right: from 10.9 s to 11.2 s is 1000
        // - 700 = 300 ms.
        const int ms = int(sc->sc_hup_pending.tv_sec - now.tv_sec) * 1000 +
                       (sc->sc_hup_pending.tv_usec - now.tv_usec) / 1000;
        // At least one tick, because less than a millisecond left gives 0, and a timeout of 0
        // would not be a short sleep. The loop then looks at the clock again.
        kpause("ttycls", false, max(mstohz(ms), 1), &sc->sc_lock);
    }
    sc->sc_hup_pending = {};
}

// The console keeps the speed and format it was already using, so its output stays readable. Flags
// set with TIOCSFLAGS are added here, and so count from the next first open.
static termios initial_settings(const com_softc *sc)
{
    termios t = {};

    if (sc->sc_hwflags & COM_HW_CONSOLE) {
        t.c_ospeed = comcons_info.rate;
        t.c_cflag = comcons_info.cflag;
    } else {
        t.c_ospeed = B9600;
        t.c_cflag = CS8 | CREAD | HUPCL;
    }
    if (sc->sc_swflags & COM_SW_CLOCAL)
        t.c_cflag |= CLOCAL;
    if (sc->sc_swflags & COM_SW_CRTSCTS)
        t.c_cflag |= CRTSCTS;
    if (sc->sc_swflags & COM_SW_MDMBUF)
        t.c_cflag |= MDMBUF;
    return t;
}

static int open_first(dev_t dev, com_softc *sc, tty *tp)
{
    {
        mutex_spin_guard guard(tty_lock);
        tp->t_dev = dev;
        tp->t_termios.c_ospeed = 0; /* so that all settings are new */
    }
    if (sc->sc_enable && sc->sc_enable(sc) != 0) {
        aprint_error_dev(sc->sc_dev, "device enable failed\n");
        return EIO;
    }
    {
        mutex_spin_guard guard(sc->sc_lock);
        if (sc->sc_enable) {
            // Registers are programmed only after the enable hook has succeeded; com_shutdown()
            // expects this flag when it disables the device.
            sc->sc_enabled = true;
            com_config(sc);
        }
        wait_for_hangup(sc);
        sc->sc_ier = IER_ERXRDY | IER_ERLS;
        if (!(tp->t_termios.c_cflag & CLOCAL))
            sc->sc_ier |= IER_EMSC;
        com_write(&sc->sc_regs, COM_REG_IER, sc->sc_ier);
        // Gives the carrier state that comparam() passes to the line discipline a little later.
        sc->sc_msr = com_read(&sc->sc_regs, COM_REG_MSR);
        mutex_spin_guard pps_guard(timecounter_lock);
        sc->sc_pps_state = {.ppscap = PPS_CAPTUREASSERT | PPS_CAPTURECLEAR};
        pps_init(&sc->sc_pps_state);
    }

    // The speed goes from 0 to a real one here, so comparam() does not return early and loads
    // everything.
    termios t = initial_settings(sc);
    comparam(tp, &t);
    {
        mutex_spin_guard guard(tty_lock);
        tp->t_termios.c_iflag = BRKINT | ICRNL | IXON | IXANY | IMAXBEL;
        tp->t_termios.c_oflag = OPOST | ONLCR;
        tp->t_termios.c_lflag = ECHO | ICANON | ISIG | IEXTEN | ECHOE | ECHOKE | ECHOCTL;
        ttychars(tp);
        tp->t_winsize = {};
        tp->t_flags = 0;
        ttsetwater(tp);
    }

    mutex_spin_guard guard(sc->sc_lock);
    com_modem(sc, true);
    // Starts with an empty ring and drops what the chip collected before now. Clearing the flags
    // also ends the block left by com_shutdown(), and com_hwiflow() then tells the other end.
    sc->sc_rbget = sc->sc_rbput = sc->sc_rbuf;
    sc->sc_rbavail = COM_RBUF_SIZE;
    com_iflush(sc);
    sc->sc_rx_flags = 0;
    com_hwiflow(sc);
    return 0;
}

// An open still waiting in ttyopen() counts too, or a close or a failed open would shut the chip
// down under it.
static bool in_use(const tty *tp)
{
    return (tp->t_state & TS_ISOPEN) || tp->t_wopen > 0;
}

static int comopen(dev_t dev, int flags, int, lwp *l)
{
    com_softc *sc = softc_of(dev);

    if (!sc || !(sc->sc_hwflags & COM_HW_DEV_OK) || !sc->sc_rbuf || !device_is_active(sc->sc_dev))
        return ENXIO;
    tty *tp = sc->sc_tty;
    if ((tp->t_state & TS_KERN_ONLY) ||
        kauth_authorize_device_tty(l->l_cred, KAUTH_DEVICE_TTY_OPEN, tp) != 0)
        return EBUSY;

    int error = 0;
    if (!in_use(tp))
        error = open_first(dev, sc, tp);
    if (error != 0)
        return error;
    error = ttyopen(tp, (minor(dev) & COM_DIALOUT_MASK) != 0, (flags & FNONBLOCK) != 0);
    if (error == 0)
        error = tp->t_ldisc->l_open(dev, tp);
    // A failed open undoes open_first(), unless someone else has or awaits the terminal. Failure
    // of open_first() itself returned earlier, as there is nothing to shut down then.
    if (error != 0 && !in_use(tp))
        com_shutdown(sc);
    return error;
}

static int comclose(dev_t dev, int flags, int, lwp *)
{
    com_softc *sc = softc_of(dev);
    tty *tp = sc ? sc->sc_tty : nullptr;

    if (!tp || !(tp->t_state & TS_ISOPEN) || (tp->t_state & TS_KERN_ONLY))
        return 0;
    tp->t_ldisc->l_close(tp, flags);
    ttyclose(tp);
    // An unusable device is left alone, since its registers may be gone.
    if (com_usable(sc) && !in_use(tp))
        com_shutdown(sc);
    return 0;
}

static int comread(dev_t dev, uio *uio, int flags)
{
    com_softc *sc = softc_of(dev);
    return com_usable(sc) ? sc->sc_tty->t_ldisc->l_read(sc->sc_tty, uio, flags) : EIO;
}

static int comwrite(dev_t dev, uio *uio, int flags)
{
    com_softc *sc = softc_of(dev);
    return com_usable(sc) ? sc->sc_tty->t_ldisc->l_write(sc->sc_tty, uio, flags) : EIO;
}

static int compoll(dev_t dev, int events, lwp *l)
{
    com_softc *sc = softc_of(dev);
    return com_usable(sc) ? sc->sc_tty->t_ldisc->l_poll(sc->sc_tty, events, l) : int{POLLHUP};
}

static tty *comtty(dev_t dev)
{
    com_softc *sc = softc_of(dev);
    return sc ? sc->sc_tty : nullptr;
}

/* The modem's lines. */

static std::uint8_t tiocm_to_com(int lines)
{
    return (lines & TIOCM_DTR ? MCR_DTR : 0) | (lines & TIOCM_RTS ? MCR_RTS : 0);
}

static int com_to_tiocm(const com_softc *sc) REQUIRES(sc->sc_lock)
{
    // DTR and RTS are the wanted values, which a held change may not yet have put on the line; the
    // inputs are as last saved in sc_msr.
    const std::uint8_t mcr = sc->sc_mcr, msr = sc->sc_msr;

    return (mcr & MCR_DTR ? TIOCM_DTR : 0) | (mcr & MCR_RTS ? TIOCM_RTS : 0) |
           (msr & MSR_DCD ? TIOCM_CD : 0) | (msr & MSR_CTS ? TIOCM_CTS : 0) |
           (msr & MSR_DSR ? TIOCM_DSR : 0) | (msr & (MSR_RI | MSR_TERI) ? TIOCM_RI : 0) |
           (sc->sc_ier & 0x0f ? TIOCM_LE : 0);
}

static void set_lines(com_softc *sc, std::uint32_t command, int lines) REQUIRES(sc->sc_lock)
{
    const std::uint8_t wanted = tiocm_to_com(lines);

    // TIOCMSET replaces both lines, the others touch just those named. With DTR and RTS on,
    // setting TIOCM_DTR clears 0x03 and leaves 0x01, while TIOCMBIC with it leaves 0x02.
    if (command == TIOCMSET)
        sc->sc_mcr &= ~(MCR_DTR | MCR_RTS);
    sc->sc_mcr = command == TIOCMBIC ? sc->sc_mcr & ~wanted : sc->sc_mcr | wanted;
    com_apply(sc);
}

/* A clock on the carrier line. */
static int pulse_ioctl(com_softc *sc, std::uint32_t command, void *data) REQUIRES(sc->sc_lock)
{
    if (command == PPS_IOC_SETPARAMS) { /* a terminal that is always there has these off */
        sc->sc_ier |= IER_EMSC;
        com_write(&sc->sc_regs, COM_REG_IER, sc->sc_ier);
    }
    // The pulse state is under this lock, taken inside sc_lock as in open_first().
    mutex_spin_guard guard(timecounter_lock);

    if (command != TIOCDCDTIMESTAMP)
        return pps_ioctl(command, data, &sc->sc_pps_state);
    const timespec &stamp = sc->sc_pps_state.ppsinfo.assert_timestamp;
    *static_cast<timeval *>(data) = {stamp.tv_sec, stamp.tv_nsec / 1000, 0};
    return 0;
}

// Offers the command to the line discipline, then to the general terminal code, and here last;
// EPASSTHROUGH means that a layer does not know it.
static int comioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    com_softc *sc = softc_of(dev);
    auto number = static_cast<int *>(data);

    if (!sc)
        return ENXIO;
    if (!com_usable(sc))
        return EIO;
    tty *tp = sc->sc_tty;
    int error = tp->t_ldisc->l_ioctl(tp, command, data, flags, l);
    if (error == EPASSTHROUGH)
        error = ttioctl(tp, command, data, flags, l);
    if (error != EPASSTHROUGH)
        return error;
    // Permission is asked before the spin lock is taken.
    if (command == TIOCSFLAGS)
        if (int denied = kauth_authorize_device_tty(l->l_cred, KAUTH_DEVICE_TTY_PRIVSET, tp))
            return denied;

    mutex_spin_guard guard(sc->sc_lock);
    switch (command) {
    case TIOCSFLAGS:
        sc->sc_swflags = *number;
        return 0;
    case TIOCGFLAGS:
        *number = sc->sc_swflags;
        return 0;
    case TIOCSBRK:
    case TIOCCBRK:
        com_break(sc, command == TIOCSBRK);
        return 0;
    case TIOCSDTR:
    case TIOCCDTR:
        com_modem(sc, command == TIOCSDTR);
        return 0;
    case TIOCMSET:
    case TIOCMBIS:
    case TIOCMBIC:
        set_lines(sc, command, *number);
        return 0;
    case TIOCMGET:
        *number = com_to_tiocm(sc);
        return 0;
    default:
        // Whatever is left goes to the pulse code, whose answer is also the one for unknown
        // commands.
        return pulse_ioctl(sc, command, data);
    }
}

constinit const cdevsw com_cdevsw = {
    .d_open = comopen,
    .d_close = comclose,
    .d_read = comread,
    .d_write = comwrite,
    .d_ioctl = comioctl,
    .d_stop = comstop,
    .d_tty = comtty,
    .d_poll = compoll,
    .d_mmap = nommap,
    .d_kqfilter = ttykqfilter,
    .d_discard = no_entry,
    .d_flag = D_TTY,
};
