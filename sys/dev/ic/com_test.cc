/* The serial driver with a chip that does what the test wants. */
#include "dev/ic/com_impl.h"
#include "dev/switch/cons.h"
#include "dev/tree/device.h"
#include "io/tty/ldisc.h"
#include "kern/base/version.h"
#include "kern/sched/softint.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

namespace
{

// A pretended UART, whose state the tests set directly and the driver reaches through chip_read,
// chip_write and chip_write_multi. Received characters are only a count and a next value, and sent
// ones only a count. The port class below joins it to a softc, a ring and a terminal; a test then
// changes the chip, calls comintr and the soft interrupt by hand, and looks at what arrived on
// either side.
struct test_chip {
    int to_receive;     /* characters on the line: they count up */
    std::uint8_t next;  /* the first of them */
    std::uint8_t error; /* of the next one */
    std::uint8_t ier, mcr, msr;
    bool transmitter_cause;
    bool full; /* the transmitter, when its status is read */
    unsigned sent;

    bool has_data() const { return to_receive > 0; }
};

} // namespace

static constinit test_chip chip = {};

static std::uint8_t chip_read(const com_regs *, unsigned which)
{
    std::uint8_t value;

    switch (which) {
    case COM_REG_RXDATA:
        // The value wraps after 255, so a test can work out the last character from the number
        // received.
        chip.to_receive--;
        return chip.next++;
    case COM_REG_IIR:
        // Input is named before the transmitter, and each only if its interrupt is enabled.
        if ((chip.ier & IER_ERXRDY) && chip.has_data())
            return IIR_RXRDY;
        if ((chip.ier & IER_ETXRDY) && chip.transmitter_cause) {
            // The cause is shown once: whoever reads IIR and forgets the answer has lost it.
            chip.transmitter_cause = false;
            return IIR_TXRDY;
        }
        return IIR_NOPEND;
    case COM_REG_LSR:
        value = chip.full ? 0 : LSR_TXRDY | LSR_TSRE;
        value |= chip.has_data() ? LSR_RXRDY | chip.error : 0;
        // An error goes with one status reading only, so a driver that reads twice before taking
        // the character misses it.
        chip.error = 0;
        return value;
    case COM_REG_MSR:
        return chip.msr;
    default:
        return 0;
    }
}

static void chip_write(const com_regs *, unsigned which, std::uint8_t value)
{
    if (which == COM_REG_IER) {
        // Only enabling the transmitter's interrupt anew raises the cause. Writing the same value
        // again does not, as `~chip.ier` masks what was already on.
        chip.transmitter_cause |= (value & ~chip.ier & IER_ETXRDY) != 0;
        chip.ier = value;
    } else if (which == COM_REG_MCR) {
        chip.mcr = value;
    }
}

static void chip_write_multi(const com_regs *, unsigned, const std::uint8_t *, std::uint32_t count)
{
    chip.sent += count;
    // The burst counts as sent at once, so the chip is ready for the next one immediately.
    chip.transmitter_cause = true;
}

/* What reached the terminal. */
static constinit unsigned received = 0;
static constinit int last_code = 0;

static int take_character(int c, tty *)
{
    received++;
    last_code = c;
    // Never -1, so the terminal refuses nothing in these tests.
    return 0;
}

namespace
{

/* A port of the chip, open, without a place in any table. */
class port
{
public:
    explicit port(std::uint32_t cflag)
    {
        chip = {.msr = MSR_CTS | MSR_DCD};
        received = 0;
        sc = {};
        sc.sc_dev = device_find_by_xname("com0");
        sc.sc_regs = {
            .cr_read = chip_read, .cr_write = chip_write, .cr_write_multi = chip_write_multi};
        sc.sc_frequency = 40000000;
        sc.sc_enabled = true;
        sc.sc_hwflags = COM_HW_FIFO;
        sc.sc_fifolen = 16;
        // The same as the chip shows, so that the first interrupt does not see the lines change.
        sc.sc_msr = chip.msr;
        mutex_init(&sc.sc_lock, MUTEX_DEFAULT, IPL_HIGH);
        callout_init(&sc.sc_diag_callout, 0);
        // The handler does nothing: the driver may schedule it, but the soft half runs only when
        // the test calls run_soft_interrupt.
        sc.sc_si = softint_establish(SOFTINT_SERIAL, [](void *) {}, nullptr);
        sc.sc_rbuf = sc.sc_rbget = sc.sc_rbput = ring;
        sc.sc_ebuf = ring + COM_RBUF_SIZE;
        sc.sc_rbavail = COM_RBUF_SIZE;
        sc.sc_tty = tty_alloc();
        sc.sc_tty->t_softc = &sc;
        sc.sc_tty->t_oproc = comstart;
        // A private copy, so that replacing its input hooks leaves the system's discipline alone.
        discipline = *ttyldisc_default();
        discipline.l_rint = take_character;
        discipline.l_rint_run = nullptr;
        discipline.l_refcnt = 1;
        sc.sc_tty->t_ldisc = &discipline;
        // Without TS_ISOPEN, pass_input would throw the characters away before they could be
        // counted.
        sc.sc_tty->t_state = TS_ISOPEN;
        sc.sc_ier = IER_ERXRDY | IER_ERLS;

        termios t = {.c_cflag = cflag, .c_ospeed = 115200};
        KCHECK_EQ(comparam(sc.sc_tty, &t), 0);
    }
    ~port()
    {
        sc.sc_tty->t_state = 0;
        softint_disestablish(sc.sc_si);
        // The callout is stopped before it is destroyed, because a test with errors leaves it
        // pending for a minute.
        callout_halt(&sc.sc_diag_callout, nullptr);
        callout_destroy(&sc.sc_diag_callout);
        tty_free(sc.sc_tty);
    }

    void run_soft_interrupt() { comsoft(&sc); }

    // Static, as is the ring, so only one port can exist at a time; the constructor starts it
    // afresh.
    static inline constinit com_softc sc = {};

private:
    static inline constinit com_received ring[COM_RBUF_SIZE] = {};
    static inline constinit ttyldisc discipline = {};
};

} // namespace

KTEST(speeds_have_a_tolerance)
{
    // The divisor is the clock over 16 times the speed, rounded. For 921600 at 170 MHz that is
    // 11.53, so 12, which gives 885417: 39 thousandths slow, within 50 but not within 30. The rows
    // at 100000 lie on either side of both limits. For 110 the result would be about 96590, more
    // than 16 bits hold.
    static constexpr struct {
        int speed, frequency, within_50, within_30;
    } cases[] = {
        {115200, 40000000, 22, 22},  {9600, 40000000, 260, 260},  {115200, 170000000, 92, 92},
        {921600, 170000000, 12, -1},                              /* 39 too slow */
        {100000, 1648000, 1, 1},                                  /* 30 too fast */
        {100000, 1649600, 1, -1},    {100000, 1552000, 1, 1},     /* 30 too slow */
        {100000, 1550400, 1, -1},    {100000, 1680000, 1, -1},    /* 50 too fast */
        {100000, 1681600, -1, -1},   {1000000, 40000000, -1, -1}, /* 2.5 */
        {0, 40000000, 0, 0},         {-1, 40000000, -1, -1},      {163, 170000000, 65184, 65184},
        {110, 170000000, -1, -1}, /* too slow for the chip */
    };
    for (const auto &c : cases) {
        KCHECK_EQ(com_divisor(c.speed, c.frequency, 50), c.within_50);
        KCHECK_EQ(com_divisor(c.speed, c.frequency, 30), c.within_30);
    }
}

KTEST(boards_differ)
{
    // One board insists on the narrower tolerance, so the same speed and clock yield no divisor
    // there and 12 elsewhere.
    const bool strict = strcmp(kernel_ident, "RB433UAH") == 0;
    const auto com0 = static_cast<com_softc *>(device_private(device_find_by_xname("com0")));

    KCHECK_EQ(comspeed(921600, 170000000, COM_TYPE_NORMAL), strict ? -1 : 12);
    KCHECK_EQ(com0->sc_type, strict ? COM_TYPE_NORMAL : COM_TYPE_16650);
}

/* What a chip shows while somebody finds out which it is. */
struct shown_registers {
    std::uint8_t iir, fifo;
    std::uint8_t efr, efr_at_divisor; /* the same place, for two values of LCR */
    std::uint8_t lcr = LCR_8BITS;
};

static constinit shown_registers shown = {};

static std::uint8_t read_shown(const com_regs *, unsigned which)
{
    switch (which) {
    case COM_REG_IIR:
        return shown.iir;
    case COM_REG_FIFO:
        return shown.fifo;
    case COM_REG_EFR:
        // Detection tells chips apart by whether this place changes with LCR, so the answer
        // depends on the value written last.
        return shown.lcr == LCR_EERS ? shown.efr : shown.efr_at_divisor;
    default:
        return shown.lcr;
    }
}

static void write_shown(const com_regs *, unsigned which, std::uint8_t value)
{
    if (which == COM_REG_LCR)
        shown.lcr = value;
}

KTEST(chips_show_what_they_are)
{
    // Rows differ in as little as possible: the same registers with EFR 1 under LCR_EERS give a
    // 16550a, and with 0 a 16650, but only if the port's type allows it.
    static constexpr struct {
        com_type type;
        shown_registers shown;
        const char *name;
        unsigned fifo_length;
    } cases[] = {
        {COM_TYPE_NORMAL, {0x01, 0x01}, "ns8250 or ns16450, no fifo", 1},
        {COM_TYPE_NORMAL, {0x81, 0x81}, "ns8250 or ns16450, no fifo", 1},
        {COM_TYPE_NORMAL, {0xc1, 0x01}, "ns16550, broken fifo", 1},
        {COM_TYPE_NORMAL, {0xc1, 0xc1, 0, 1}, "ns16550a", 16},
        {COM_TYPE_16650, {0xc1, 0xc1, 1, 1}, "ns16550a", 16},
        {COM_TYPE_16650, {0xc1, 0xc1, 0, 1}, "st16650a", 32},
        {COM_TYPE_16650, {0xc1, 0xc1, 0, 0}, "st16650, broken fifo", 0},
    };
    static constinit com_softc sc = {};

    for (const auto &c : cases) {
        shown = c.shown;
        sc = {.sc_regs = {.cr_read = read_shown, .cr_write = write_shown}, .sc_type = c.type};
        KCHECK_EQ(strcmp(com_detect_chip(&sc), c.name), 0);
        KCHECK_EQ(sc.sc_fifolen, c.fifo_length);
        KCHECK_EQ((sc.sc_hwflags & COM_HW_FIFO) != 0, c.fifo_length > 1);
        // Detection has to put LCR back, or the port would be left with the wrong registers in
        // view.
        KCHECK_EQ(shown.lcr, LCR_8BITS);
    }
}

KTEST(a_full_ring_leaves_the_rest_in_the_chip)
{
    port p(CS8 | CREAD | CLOCAL);

    // A hundred more than fit, so the driver has to stop by itself.
    chip.to_receive = COM_RBUF_SIZE + 100;
    KCHECK_EQ(comintr(&p.sc), 1);
    KCHECK_EQ(chip.to_receive, 100);
    // With the receive interrupt off, the chip no longer reports the 100 as a cause, which lets
    // comintr return.
    KCHECK_EQ(chip.ier & IER_ERXRDY, 0);
    p.run_soft_interrupt();
    KCHECK_EQ(received, COM_RBUF_SIZE);
    // Emptying the ring turned the interrupt on again, and the next comintr fetches the rest.
    KCHECK_EQ(chip.ier & IER_ERXRDY, IER_ERXRDY);
    KCHECK_EQ(p.sc.sc_floods, 1);
    KCHECK_EQ(comintr(&p.sc), 1);
    p.run_soft_interrupt();
    KCHECK_EQ(received, COM_RBUF_SIZE + 100);
    // The count began at 0, so the last of COM_RBUF_SIZE + 100 characters is COM_RBUF_SIZE + 99,
    // cut to a byte.
    KCHECK_EQ(last_code, (COM_RBUF_SIZE + 99) & 0xff);
}

KTEST(what_is_typed_while_the_kernel_prints_is_kept)
{
    port p(CS8 | CREAD | CLOCAL);
    {
        spl_guard guard(IPL_HIGH); /* nobody else prints meanwhile */
        com_softc *const console = com_console;
        KCHECK(console);
        // The real console is borrowed: its registers are saved here and put back before the guard
        // ends, or later output would go to the pretended chip.
        const com_regs regs = comcons_info.regs;
        com_console = &p.sc;
        comcons_info.regs.cr_read = chip_read;
        comcons_info.regs.cr_write = chip_write;
        // Ten characters wait at each print, and polling for the transmitter moves them into the
        // ring: five times ten make the 50 expected below.
        for (int i = 0; i < 5; i++) {
            chip.to_receive = 10;
            cnputc('x');
        }
        com_console = console;
        comcons_info.regs = regs;
    }
    p.run_soft_interrupt();
    KCHECK_EQ(received, 50);
}

KTEST(the_line_is_told_before_the_ring_is_full)
{
    port p(CS8 | CREAD | CLOCAL | CRTSCTS);
    const unsigned free_at_stop = COM_RBUF_SIZE / 4;

    p.sc.sc_mcr |= MCR_RTS;
    com_hwiflow(&p.sc);
    // Leaves exactly a quarter free. The driver stops the line only below that mark, so RTS is
    // still on, and one character more turns it off.
    chip.to_receive = COM_RBUF_SIZE - free_at_stop;
    comintr(&p.sc);
    KCHECK_EQ(chip.mcr & MCR_RTS, MCR_RTS);
    chip.to_receive = 1;
    comintr(&p.sc);
    KCHECK_EQ(chip.mcr & MCR_RTS, 0);
    // The soft interrupt empties the ring, which passes the low mark and raises RTS again.
    p.run_soft_interrupt();
    KCHECK_EQ(chip.mcr & MCR_RTS, MCR_RTS);
}

KTEST(errors_reach_the_terminal)
{
    static constexpr struct {
        std::uint8_t status;
        int code;
    } cases[] = {{LSR_BI, TTY_FE}, {LSR_FE, TTY_FE}, {LSR_PE, TTY_PE}, {LSR_OE, 0}};
    port p(CS8 | CREAD | CLOCAL);

    for (const auto &c : cases) {
        // The character itself is 0, so the code that arrives consists of the error marks alone.
        chip.next = 0;
        chip.to_receive = 1;
        chip.error = c.status;
        comintr(&p.sc);
        p.run_soft_interrupt();
        KCHECK_EQ(last_code, c.code);
    }
    // Only the LSR_OE case counts as an overflow; the other three are marked on their characters.
    KCHECK_EQ(p.sc.sc_overflows, 1);
    KCHECK(callout_pending(&p.sc.sc_diag_callout)); /* it will be reported */
    comdiag(&p.sc);
    KCHECK_EQ(p.sc.sc_overflows, 0);
}

KTEST(nothing_is_written_into_a_full_fifo)
{
    port p(CS8 | CREAD | CLOCAL);
    const std::uint8_t text[] = {'a', 'b', 'c'};

    chip.full = true; /* the kernel has just printed something */
    {
        mutex_spin_guard guard(tty_lock);
        b_to_q(text, sizeof(text), &p.sc.sc_tty->t_outq);
        ttstart(p.sc.sc_tty);
    }
    KCHECK_EQ(chip.sent, 0);
    /* It becomes empty after its status was read, and says so only once. */
    chip.to_receive = 1;
    // The first status shows a full transmitter and one character. Only after that character is
    // taken does IIR name the transmitter, and comintr must act on it although the status says
    // otherwise.
    chip.transmitter_cause = true;
    KCHECK_EQ(comintr(&p.sc), 1);
    KCHECK_EQ(chip.sent, 3);
}

KTEST(output_stops_and_goes_on_with_the_line)
{
    port p(CS8 | CREAD | CLOCAL | CRTSCTS);
    tty *tp = p.sc.sc_tty;
    std::uint8_t text[100] = {};

    {
        mutex_spin_guard guard(tty_lock);
        b_to_q(text, sizeof(text), &tp->t_outq);
        ttstart(tp);
    }
    // The first burst is one FIFO of 16; the other 84 wait for interrupts.
    KCHECK_EQ(chip.sent, 16);
    comintr(&p.sc);
    KCHECK(chip.sent > 16);
    for (int i = 0; i < 10; i++)
        comintr(&p.sc);
    // Until the soft half has run, the sent bytes are still in the queue and TS_BUSY is still set.
    p.run_soft_interrupt();
    KCHECK_EQ(chip.sent, 100);
    KCHECK_EQ(tp->t_outq.c_count, 0);
    KCHECK_EQ(tp->t_state & TS_BUSY, 0);

    /* The other end cannot take more: what was not sent stays. */
    chip.sent = 0;
    {
        mutex_spin_guard guard(tty_lock);
        b_to_q(text, sizeof(text), &tp->t_outq);
        ttstart(tp);
    }
    // CTS goes away after the first burst. The driver drops its count, but not the queue.
    chip.msr = MSR_DCD;
    comintr(&p.sc);
    comintr(&p.sc);
    p.run_soft_interrupt();
    // Sent and queued must still add up to 100, for instance 16 and 84: nothing is lost or sent
    // twice.
    KCHECK(chip.sent < 100 && tp->t_outq.c_count == int(100 - chip.sent));
    chip.msr = MSR_DCD | MSR_CTS;
    // This chip gives no cause for a modem line, so a received character has to bring comintr to
    // read the status.
    chip.to_receive = 1; /* something has to interrupt */
    comintr(&p.sc);
    // Here com_stsoft sees CTS return and starts the output again.
    p.run_soft_interrupt();
    for (int i = 0; i < 10; i++)
        comintr(&p.sc);
    p.run_soft_interrupt();
    KCHECK_EQ(chip.sent, 100);
    KCHECK_EQ(tp->t_outq.c_count, 0);
}
