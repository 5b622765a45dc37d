/*
 * The console of the first messages. It needs nothing but the UART as the boot loader left
 * it, and waits for the hardware by looking at it.
 */
#include "arch/mips/atheros/soc.h"
#include "dev/switch/cons.h"

static constexpr std::uint32_t DATA = 0x00;
static constexpr std::uint32_t LINE_STATUS = 0x14;
static constexpr std::uint32_t RECEIVED = 0x01;
static constexpr std::uint32_t ROOM_TO_SEND = 0x20;
static constexpr std::uint32_t ALL_SENT = 0x40;

static volatile std::uint32_t &uart(std::uint32_t offset)
{
    return soc_register(platformsw->apsw_uart0_base + offset);
}

static void wait_for(std::uint32_t status)
{
    while (!(uart(LINE_STATUS) & status))
        continue;
}

static int earlycons_getc(dev_t)
{
    wait_for(RECEIVED);
    return int(uart(DATA) & 0xff);
}

static void earlycons_putc(dev_t, int c)
{
    wait_for(ROOM_TO_SEND);
    uart(DATA) = std::uint32_t(c);
}

static void earlycons_flush(dev_t)
{
    wait_for(ALL_SENT);
}

static constinit consdev earlycons_cn = {
    .cn_probe = nullptr,
    .cn_init = nullptr,
    .cn_getc = earlycons_getc,
    .cn_putc = earlycons_putc,
    .cn_pollc = nullcnpollc,
    .cn_bell = nullptr,
    .cn_halt = nullptr,
    .cn_flush = earlycons_flush,
    .cn_dev = 0,
    .cn_pri = CN_EARLY,
};

void atheros_early_consinit()
{
    cn_tab = &earlycons_cn;
}

/* The serial driver takes over the UART; without it the early console goes on. */
void atheros_consinit()
{
    com_arbus_cnattach(platformsw->apsw_uart0_base, atheros_get_uart_freq());
}
