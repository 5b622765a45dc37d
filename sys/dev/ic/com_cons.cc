/* A serial port as the console: polled, from before there are interrupts. */
#include "abi/errno.h"
#include "dev/ic/com_impl.h"
#include "dev/switch/cons.h"
#include "io/tty/tty.h"
#include "kern/base/system.h"
#include "machine/ipl.h"

// Drives a serial port by polling its registers, so that the kernel can print and read without
// interrupts. Attaching copies the register access into comcons_info, maps and sets up the chip,
// and only then puts the table of console functions into cn_tab. Input that comes at an awkward
// time waits in a small read-ahead buffer, which the reader empties before it asks the chip. Once
// com_console is set, characters seen while waiting for the transmitter go to that driver's ring
// instead.
constinit comcons_state comcons_info = {};
constinit bool comconsattached = false;
constinit com_softc *com_console = nullptr;
constinit cnm_state com_cnm_state = {};

/* More than any character takes. */
static constexpr int TRANSMIT_POLLS = 150000;

/* Characters that came while nobody asked. */
static constexpr unsigned MAX_READAHEAD = 20;
static constinit std::uint8_t com_readahead[MAX_READAHEAD] = {};
static constinit unsigned com_readaheadcount = 0;

static void wait_for_transmitter(const com_regs *r, std::uint8_t status)
{
    // The number of polls is bounded, so a chip that never becomes ready costs a delay and perhaps
    // a character, but cannot hang the kernel.
    for (int polls = TRANSMIT_POLLS; polls > 0; polls--) {
        const std::uint8_t lsr = com_read(r, COM_REG_LSR);
        if ((lsr & LSR_RCV_MASK) && com_console)
            com_receive_polled(com_console, lsr);
        if (lsr & status)
            return;
    }
}

/* The next character, if there is one; -1: none. */
static int take_character(const com_regs *r)
{
    if (!(com_read(r, COM_REG_LSR) & LSR_RXRDY))
        return -1;
    const int c = com_read(r, COM_REG_RXDATA);
    com_read(r, COM_REG_IIR); /* or the interrupt would come for nothing */
    return c;
}

void com_save_input(const com_regs *r)
{
    int c;
    // The count is tested first: with 20 characters kept, nothing more is read and the rest stays
    // in the chip.
    while (com_readaheadcount < MAX_READAHEAD && (c = take_character(r)) >= 0)
        com_readahead[com_readaheadcount++] = c;
}

static int comcngetc(dev_t)
{
    const com_regs *r = &comcons_info.regs;
    spl_guard guard(IPL_HIGH);

    if (com_readaheadcount > 0) {
        // The oldest goes first and the others move down one place, so the buffer needs no second
        // index.
        const int c = com_readahead[0];
        com_readaheadcount--;
        for (unsigned i = 0; i < com_readaheadcount; i++)
            com_readahead[i] = com_readahead[i + 1];
        return c;
    }
    const int c = take_character(r);
    if (c >= 0 && !db_active)
        cn_check_magic(&com_cnm_state, c);
    return c;
}

static void comcnputc(dev_t, int c)
{
    const com_regs *r = &comcons_info.regs;
    spl_guard guard(IPL_HIGH);

    // While cold, each character printed also rescues at most one received character, before the
    // wait below gives the line time to bring more.
    if (cold && com_readaheadcount < MAX_READAHEAD) {
        const int received = take_character(r);
        if (received >= 0) {
            cn_check_magic(&com_cnm_state, received);
            com_readahead[com_readaheadcount++] = received;
        }
    }
    wait_for_transmitter(r, LSR_TXRDY);
    com_write(r, COM_REG_TXDATA, c);
    bus_space_barrier(r->cr_iot, r->cr_ioh, 0, r->cr_nports,
                      BUS_SPACE_BARRIER_READ | BUS_SPACE_BARRIER_WRITE);
}

static void comcnpollc(dev_t, int)
{
    com_readaheadcount = 0;
}

static constinit consdev comcons = {
    .cn_probe = nullptr,
    .cn_init = nullptr,
    .cn_getc = comcngetc,
    .cn_putc = comcnputc,
    .cn_pollc = comcnpollc,
    .cn_bell = nullptr,
    .cn_halt = nullptr,
    .cn_flush = nullptr,
    .cn_dev = NODEV,
    .cn_pri = CN_NORMAL,
};

/* Whoever had the chip before may still be sending, and characters may have come for it. */
static void take_over_console(const com_regs *r)
{
    // LSR_TSRE waits for the shift register too. With LSR_TXRDY alone, the setup that follows
    // could cut off the last character.
    wait_for_transmitter(r, LSR_TSRE);
    com_save_input(r);
}

static int cominit(com_regs *r, int speed, int frequency, com_type type, std::uint32_t cflag)
{
    if (bus_space_map(r->cr_iot, r->cr_iobase, r->cr_nports, 0, &r->cr_ioh) != 0)
        return ENOMEM;
    take_over_console(r);

    const int divisor = comspeed(speed, frequency, type);
    if (divisor != -1) {
        // LCR selects which registers appear at the shared addresses, so it is written before each
        // group. A divisor of 260 goes out as 4 in the low byte and 1 in the high one. With -1 the
        // chip keeps the rate it had.
        com_write(r, COM_REG_LCR, LCR_EERS);
        com_write(r, COM_REG_EFR, 0);
        com_write(r, COM_REG_LCR, LCR_DLAB);
        com_write(r, COM_REG_DLBL, divisor);
        com_write(r, COM_REG_DLBH, divisor >> 8);
    }
    com_write(r, COM_REG_LCR, cflag2lcr(cflag));
    com_write(r, COM_REG_MCR, MCR_DTR | MCR_RTS);
    com_write(r, COM_REG_FIFO, FIFO_ENABLE | FIFO_RCV_RST | FIFO_XMT_RST);
    com_write(r, COM_REG_IER, 0);
    return 0;
}

int comcnattach1(const com_regs *regs, int speed, int frequency, com_type type, std::uint32_t cflag)
{
    // Copied before cominit, which stores the mapped handle in this copy. If the mapping fails,
    // cn_tab stays as it was.
    comcons_info.regs = *regs;
    if (int error = cominit(&comcons_info.regs, speed, frequency, type, cflag))
        return error;
    cn_tab = &comcons;
    cn_init_magic(&com_cnm_state);
    cn_set_magic(CN_MAGIC_BREAK);
    comcons_info.rate = speed;
    comcons_info.frequency = frequency;
    comcons_info.type = type;
    comcons_info.cflag = cflag;
    return 0;
}

int comcnattach(const bus_space_tag *tag, bus_addr_t base, int speed, int frequency, com_type type,
                std::uint32_t cflag)
{
    com_regs regs;
    com_init_regs(&regs, tag, 0, base);
    return comcnattach1(&regs, speed, frequency, type, cflag);
}

bool com_is_console(const bus_space_tag *tag, bus_addr_t base, bus_space_handle *handle)
{
    if (comconsattached || tag != comcons_info.regs.cr_iot || base != comcons_info.regs.cr_iobase)
        return false;
    // The caller can use the mapping that cominit made; null means that only the answer is wanted.
    if (handle)
        *handle = comcons_info.regs.cr_ioh;
    return true;
}

void com_console_detached()
{
    comconsattached = false;
    com_console = nullptr;
    cn_tab = nullptr;
}
