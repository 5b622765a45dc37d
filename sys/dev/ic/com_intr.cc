/* The two halves of the serial driver's work: the hardware's interrupt, and the soft one. */
#include "dev/ic/com_impl.h"
#include "dev/switch/cons.h"
#include "dev/tree/device.h"
#include "io/tty/ldisc.h"
#include "kern/base/debugger.h"
#include "kern/base/printf.h"
#include "kern/sched/softint.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"

/* True: the character or BREAK completes the console's magic sequence. */
static bool is_magic(com_softc *sc, int code)
{
    // Ports other than the console never feed the magic state, so their input cannot disturb a
    // sequence begun on the console.
    return (sc->sc_hwflags & COM_HW_CONSOLE) && cn_check_magic(&com_cnm_state, code);
}

void com_write_burst(com_softc *sc)
{
    // At least 1, since a FIFO length of 0 would send nothing and the transfer would never end.
    // With 100 bytes to go and a FIFO of 16, this sends 16 and leaves 84.
    const unsigned count = min(sc->sc_tbc, max(sc->sc_fifolen, 1u));

    sc->sc_regs.cr_write_multi(&sc->sc_regs, COM_REG_TXDATA, sc->sc_tba, count);
    sc->sc_tba += count;
    sc->sc_tbc -= count;
}

static void set_interrupts(com_softc *sc, std::uint8_t ier) REQUIRES(sc->sc_lock)
{
    // sc_ier mirrors the chip's register, so the slow write is left out when nothing changes.
    if (ier != sc->sc_ier)
        com_write(&sc->sc_regs, COM_REG_IER, sc->sc_ier = ier);
}

static void keep_character(com_softc *sc, std::uint8_t byte, std::uint8_t lsr) REQUIRES(sc->sc_lock)
{
    *sc->sc_rbput = {byte, lsr};
    // The put pointer wraps at the end of the ring. Callers make sure that sc_rbavail is above 0,
    // or the oldest character would be overwritten and the count would wrap.
    if (++sc->sc_rbput == sc->sc_ebuf)
        sc->sc_rbput = sc->sc_rbuf;
    sc->sc_rbavail--;
}

/*
 * A 0 stands for it. The chip must not have that one any more when the debugger begins to read, or
 * a character that somebody types there is taken for it afterwards.
 */
static void receive_break(com_softc *sc, std::uint8_t lsr) REQUIRES(sc->sc_lock)
{
    const std::uint8_t byte = com_read(&sc->sc_regs, COM_REG_RXDATA);

    // A BREAK that finds the ring full is dropped, but its 0 has already been read out of the
    // chip.
    if (is_magic(sc, CNC_BREAK) || sc->sc_rbavail == 0)
        return;
    keep_character(sc, byte, lsr);
    // While the terminal is refusing input, the soft interrupt could deliver nothing, so it is not
    // asked for.
    if (!(sc->sc_rx_flags & RX_TTY_OVERFLOWED))
        sc->sc_rx_ready = true;
}

/*
 * From the chip into the ring, as long as there are characters and places. Returns the line status
 * as it was read last: reading it again could lose the errors of the next character.
 */
static std::uint8_t receive_characters(com_softc *sc, std::uint8_t lsr) REQUIRES(sc->sc_lock)
{
    const com_regs *r = &sc->sc_regs;

    // The status read before a character describes that character, so the two are stored together
    // and the status is read afresh for the next one.
    while ((lsr & LSR_RCV_MASK) && sc->sc_rbavail > 0) {
        const std::uint8_t byte = com_read(r, COM_REG_RXDATA);
        if (!is_magic(sc, byte))
            keep_character(sc, byte, lsr);
        lsr = com_read(r, COM_REG_LSR);
    }
    if (!(sc->sc_rx_flags & RX_TTY_OVERFLOWED))
        sc->sc_rx_ready = true;
    // sc_r_hiwat counts free places, not used ones: the other end is told to stop when fewer than
    // that are left. The flag keeps this from being repeated for every character.
    if (sc->sc_rbavail < sc->sc_r_hiwat && !(sc->sc_rx_flags & RX_IBUF_BLOCKED)) {
        sc->sc_rx_flags |= RX_IBUF_BLOCKED;
        com_hwiflow(sc);
    }
    // With no place left, the receive interrupt must go off, or its cause would stay pending and
    // comintr would loop. The rest waits in the chip until com_rxsoft has made room.
    if (sc->sc_rbavail == 0) {
        sc->sc_rx_flags |= RX_IBUF_OVERFLOWED;
        set_interrupts(sc, sc->sc_ier & ~IER_ERXRDY);
    }
    return lsr;
}

/* A clock may be connected to the carrier line. */
static void note_pulse(com_softc *sc) REQUIRES(sc->sc_lock)
{
    pps_state *pps = &sc->sc_pps_state;

    mutex_spin_guard guard(timecounter_lock);
    if (!(pps->ppsparam.mode & (PPS_CAPTUREASSERT | PPS_CAPTURECLEAR)))
        return;
    pps_capture(pps);
    // note_modem_status has stored the new status already, so sc_msr tells which edge this was:
    // carrier now present is the assert edge.
    pps_event(pps, sc->sc_msr & MSR_DCD ? PPS_CAPTUREASSERT : PPS_CAPTURECLEAR);
}

static void note_modem_status(com_softc *sc) REQUIRES(sc->sc_lock)
{
    const std::uint8_t msr = com_read(&sc->sc_regs, COM_REG_MSR);
    // Exclusive or leaves a 1 for each line that differs from the last reading. The changes add up
    // in sc_msr_delta until com_stsoft takes them.
    const std::uint8_t changed = msr ^ sc->sc_msr;

    sc->sc_msr = msr;
    if (changed & MSR_DCD)
        note_pulse(sc);
    if (!(changed & sc->sc_msr_mask))
        return;
    sc->sc_msr_delta |= changed;
    // Only the count is dropped. sc_tba still marks how far sending got, so com_txsoft removes
    // just the bytes sent and the others stay queued.
    if (~msr & sc->sc_msr_mask)
        sc->sc_tbc = sc->sc_heldtbc = 0; /* the other end cannot take more */
    sc->sc_st_check = true;
}

static void serve_transmitter(com_softc *sc) REQUIRES(sc->sc_lock)
{
    // New settings wait until the transmitter is empty, so that they do not garble characters on
    // their way out. The count held back meanwhile then becomes the current one.
    if (sc->sc_heldchange) {
        com_loadchannelregs(sc);
        sc->sc_heldchange = false;
        sc->sc_tbc = sc->sc_heldtbc;
        sc->sc_heldtbc = 0;
    }
    if (sc->sc_tbc > 0)
        return com_write_burst(sc);
    // Nothing is left to send: the interrupt goes off, and the soft half is told once, by way of
    // sc_tx_busy, that the transfer is over.
    set_interrupts(sc, sc->sc_ier & ~IER_ETXRDY);
    if (sc->sc_tx_busy) {
        sc->sc_tx_busy = false;
        sc->sc_tx_done = true;
    }
}

/* Serve the receiver and the modem lines. Returns the line status, and the next cause in `iir`. */
static std::uint8_t serve_line(com_softc *sc, std::uint8_t *iir) REQUIRES(sc->sc_lock)
{
    const com_regs *r = &sc->sc_regs;
    std::uint8_t lsr;

    // Ends when nothing is pending or the transmitter is the cause. Reading IIR can clear the
    // transmitter's cause, so the value goes back to comintr in `iir` instead of being read again
    // there.
    do {
        lsr = com_read(r, COM_REG_LSR);
        if (lsr & LSR_BI) {
            receive_break(sc, lsr);
            lsr = com_read(r, COM_REG_LSR); /* the debugger has printed */
            // This continues with the loop's condition, which reads IIR again; the modem lines are
            // left out of this pass.
            continue;
        }
        if ((lsr & LSR_RCV_MASK) && !(sc->sc_rx_flags & RX_IBUF_OVERFLOWED)) {
            lsr = receive_characters(sc, lsr);
        } else if ((*iir & IIR_RXMASK) == IIR_RXRDY) {
            // The cause says that there is input, but none was taken above. Reading the data
            // register clears the cause, which would otherwise come back for ever.
            com_read(r, COM_REG_RXDATA);
            continue;
        }
        note_modem_status(sc);
    } while (!((*iir = com_read(r, COM_REG_IIR)) & IIR_NOPEND) && (*iir & IIR_IMASK) != IIR_TXRDY);
    return lsr;
}

int comintr(void *argument)
{
    auto sc = static_cast<com_softc *>(argument);
    const com_regs *r = &sc->sc_regs;

    if (!com_usable(sc))
        return 0;
    {
        mutex_spin_guard guard(sc->sc_lock);
        std::uint8_t iir = com_read(r, COM_REG_IIR);
        // With COM_HW_BROKEN_ETXRDY the chip may fail to name the transmitter as a cause, so the
        // line status is looked at even when nothing is pending.
        if ((iir & IIR_NOPEND) && !(sc->sc_hwflags & COM_HW_BROKEN_ETXRDY))
            return 0;
        do {
            const std::uint8_t lsr =
                iir & IIR_NOPEND ? com_read(r, COM_REG_LSR) : serve_line(sc, &iir);
            /* It may have become empty since, and then this is the only time that it says so. */
            if ((lsr & LSR_TXRDY) || (iir & IIR_IMASK) == IIR_TXRDY)
                serve_transmitter(sc);
            iir = com_read(r, COM_REG_IIR);
        } while (!(iir & IIR_NOPEND));
        // The flags are tested under the lock, and the soft interrupt is scheduled after it is
        // released.
        if (!(sc->sc_st_check || sc->sc_rx_ready || sc->sc_tx_done))
            return 1;
    }
    softint_schedule(sc->sc_si);
    return 1;
}

void com_receive_polled(com_softc *sc, std::uint8_t lsr)
{
    /* The debugger reads what is typed itself; and a panic may come from in here. */
    if (db_active || !mutex_tryenter(&sc->sc_lock))
        return;
    if (lsr & LSR_BI)
        receive_break(sc, lsr);
    else if (sc->sc_ier & IER_ERXRDY)
        receive_characters(sc, lsr);
    // Copied while the lock is held, because the soft interrupt may clear the flag as soon as it
    // is free.
    const bool ready = sc->sc_rx_ready;
    mutex_exit(&sc->sc_lock);
    if (ready)
        softint_schedule(sc->sc_si);
}

void com_intr_poll(void *argument)
{
    auto sc = static_cast<com_softc *>(argument);

    // The poll calls the ordinary interrupt handler, then arms its callout again, so it goes on by
    // itself.
    comintr(sc);
    callout_schedule(&sc->sc_poll_callout, sc->sc_poll_ticks);
}

void com_iflush(com_softc *sc)
{
    const com_regs *r = &sc->sc_regs;
    int last = 0xffff;

    // Bounded, because a line that keeps sending, or a status stuck at ready, would otherwise hold
    // the caller here with the lock.
    for (int checks = 50000; checks > 0; checks--) {
        if (!(com_read(r, COM_REG_LSR) & LSR_RXRDY))
            return;
        last = com_read(r, COM_REG_RXDATA);
    }
    aprint_error_dev(sc->sc_dev, "com_iflush timeout %02x\n", last);
}

/* Errors are reported once a minute, all together. */
static void count_error(com_softc *sc, unsigned *kind)
{
    mutex_spin_guard guard(sc->sc_lock);
    ++*kind;
    // Only the first error since the last report starts the timer. Three overflows and one flood
    // within the minute give a single message with 3 and 1.
    if (sc->sc_errors++ == 0)
        callout_reset(&sc->sc_diag_callout, 60 * hz, comdiag, sc);
}

void comdiag(void *argument)
{
    auto sc = static_cast<com_softc *>(argument);
    unsigned overflows, floods;

    {
        // The counts are copied and cleared in one step, and printed without the lock. Clearing
        // sc_errors lets the next error start the timer again.
        mutex_spin_guard guard(sc->sc_lock);
        overflows = sc->sc_overflows;
        floods = sc->sc_floods;
        sc->sc_overflows = sc->sc_floods = sc->sc_errors = 0;
    }
    log(LOG_WARNING, "%s: %d silo overflow%s, %d ibuf flood%s\n", device_xname(sc->sc_dev),
        overflows, overflows == 1 ? "" : "s", floods, floods == 1 ? "" : "s");
}

/* Runs of bytes without errors go to the terminal together. */
static unsigned pass_run(com_softc *sc, const com_received *from, unsigned count, bool *refused)
{
    std::uint8_t run[64];
    unsigned length = 0;

    // Stops at the first byte with an error. If that is the very first, length is 0 and nothing
    // counts as refused, which tells pass_input to use pass_error.
    while (length < min(count, unsigned(sizeof(run))) && !(from[length].status & LSR_ERRORS)) {
        run[length] = from[length].byte;
        length++;
    }
    const unsigned taken = ttyldisc_input(sc->sc_tty, run, length);
    *refused = taken < length;
    return taken;
}

static bool pass_error(com_softc *sc, const com_received &received)
{
    int code = received.byte;

    // An overrun means that earlier characters were lost; this one is good and goes on without a
    // mark. A BREAK arrives as a 0 with TTY_FE.
    if (received.status & LSR_OE)
        count_error(sc, &sc->sc_overflows);
    if (received.status & (LSR_BI | LSR_FE))
        code |= TTY_FE;
    if (received.status & LSR_PE)
        code |= TTY_PE;
    return sc->sc_tty->t_ldisc->l_rint(code, sc->sc_tty) != -1;
}

/* Returns how many characters are done with; the others stay in the ring. */
static unsigned pass_input(com_softc *sc, unsigned waiting)
{
    unsigned left = waiting;

    // Nobody has the terminal open, so all that waits is skipped. From 10 places before the end,
    // skipping 30 leads to index 20.
    if (!(sc->sc_tty->t_state & TS_ISOPEN)) {
        sc->sc_rbget = sc->sc_rbuf + (sc->sc_rbget - sc->sc_rbuf + waiting) % COM_RBUF_SIZE;
        return waiting;
    }
    while (left > 0) {
        // A piece never crosses the end of the ring, so pass_run can index it as a plain array.
        const unsigned piece = min(left, unsigned(sc->sc_ebuf - sc->sc_rbget));
        bool refused;
        unsigned done = pass_run(sc, sc->sc_rbget, piece, &refused);
        if (done == 0 && !refused) {
            refused = !pass_error(sc, *sc->sc_rbget);
            done = !refused;
        }
        // If the terminal has asked for a pause, the rest stays in the ring and RX_TTY_OVERFLOWED
        // stops further soft interrupts for input. Otherwise everything left is given up, or it
        // would block the ring.
        if (refused) {
            mutex_spin_guard guard(sc->sc_lock);
            if (sc->sc_rx_flags & RX_TTY_BLOCKED)
                sc->sc_rx_flags |= RX_TTY_OVERFLOWED;
            else
                done = left; /* they are lost */
        }
        sc->sc_rbget = sc->sc_rbuf + (sc->sc_rbget - sc->sc_rbuf + done) % COM_RBUF_SIZE;
        left -= done;
        if (refused)
            break;
    }
    return waiting - left;
}

static void com_rxsoft(com_softc *sc)
{
    const unsigned waiting = COM_RBUF_SIZE - sc->sc_rbavail;

    if (waiting == COM_RBUF_SIZE)
        count_error(sc, &sc->sc_floods);
    const unsigned done = pass_input(sc, waiting);

    mutex_spin_guard guard(sc->sc_lock);
    // The places are given back only after the characters were read, since the interrupt may fill
    // them as soon as they count as free.
    sc->sc_rbavail += done;
    // Reception resumes only with sc_r_lowat places free, so that it does not switch on and off
    // around a nearly full ring.
    if (done == 0 || sc->sc_rbavail < sc->sc_r_lowat)
        return;
    if (sc->sc_rx_flags & RX_IBUF_OVERFLOWED) {
        sc->sc_rx_flags &= ~RX_IBUF_OVERFLOWED;
        set_interrupts(sc, sc->sc_ier | IER_ERXRDY);
    }
    if (sc->sc_rx_flags & RX_IBUF_BLOCKED) {
        sc->sc_rx_flags &= ~RX_IBUF_BLOCKED;
        com_hwiflow(sc);
    }
}

static void com_stsoft(com_softc *sc)
{
    std::uint8_t msr, delta;
    {
        // Status and changes are taken together, and a change that comes later starts a new delta
        // with its own request.
        mutex_spin_guard guard(sc->sc_lock);
        msr = sc->sc_msr;
        delta = sc->sc_msr_delta;
        sc->sc_msr_delta = 0;
    }
    if (delta & sc->sc_msr_dcd)
        sc->sc_tty->t_ldisc->l_modem(sc->sc_tty, msr & MSR_DCD);
    if (delta & sc->sc_msr_cts) {
        mutex_spin_guard guard(tty_lock);
        // Output is held while CTS is off; when it returns, l_start resumes with what is still
        // queued.
        sc->sc_tx_stopped = !(msr & sc->sc_msr_cts);
        if (!sc->sc_tx_stopped)
            sc->sc_tty->t_ldisc->l_start(sc->sc_tty);
    }
}

static void com_txsoft(com_softc *sc)
{
    tty *tp = sc->sc_tty;
    mutex_spin_guard guard(tty_lock);

    tp->t_state &= ~TS_BUSY;
    // Unless a flush intervened, the bytes sent leave the queue here: if sc_tba stands 40 past
    // c_first, 40 are removed and a queue of 100 keeps 60.
    if (tp->t_state & TS_FLUSH)
        tp->t_state &= ~TS_FLUSH;
    else
        ndflush(&tp->t_outq, sc->sc_tba - tp->t_outq.c_first);
    tp->t_ldisc->l_start(tp);
}

static bool take(com_softc *sc, bool *request)
{
    // The request is cleared before its work is done, so one that the interrupt makes meanwhile is
    // not lost but brings another round.
    mutex_spin_guard guard(sc->sc_lock);
    const bool asked = *request;
    *request = false;
    return asked;
}

void comsoft(void *argument)
{
    auto sc = static_cast<com_softc *>(argument);

    if (!com_usable(sc))
        return;
    if (take(sc, &sc->sc_rx_ready))
        com_rxsoft(sc);
    // The modem status comes before the finished output, so sc_tx_stopped is up to date when
    // com_txsoft starts the next transfer.
    if (take(sc, &sc->sc_st_check))
        com_stsoft(sc);
    if (take(sc, &sc->sc_tx_done))
        com_txsoft(sc);
}
