/* Registers of a 16550 UART and its relatives. */
#pragma once

#include <cstdint>

/* Several share an address: its meaning depends on the line control and on reading or writing. */
enum com_register : int {
    COM_REG_RXDATA = 0,
    COM_REG_TXDATA = 1,
    COM_REG_DLBL = 2,
    COM_REG_DLBH = 3,
    COM_REG_IER = 4,
    COM_REG_IIR = 5,
    COM_REG_FIFO = 6,
    COM_REG_TCR = 7,
    COM_REG_EFR = 8,
    COM_REG_TLR = 9,
    COM_REG_LCR = 10,
    COM_REG_MCR = 11,
    COM_REG_LSR = 12,
    COM_REG_MSR = 13,
    COM_REG_MDR1 = 14,
    COM_REG_USR = 15,
    COM_REG_TFL = 16,
    COM_REG_RFL = 17,
    COM_REG_HALT = 18,
    COM_REG_COUNT = 19,
};

enum : std::uint8_t {
    /* Interrupt enable. */
    IER_ERXRDY = 0x01,
    IER_ETXRDY = 0x02,
    IER_ERLS = 0x04, /* line status */
    IER_EMSC = 0x08, /* modem status */

    /* Interrupt identification. */
    IIR_IMASK = 0x0f,
    IIR_NOPEND = 0x01,
    IIR_TXRDY = 0x02,
    IIR_RXRDY = 0x04, /* a time-out, too, when only these two bits are looked at */
    IIR_RXMASK = 0x06,
    IIR_FIFO_MASK = 0xc0,

    /* FIFO control. */
    FIFO_ENABLE = 0x01,
    FIFO_RCV_RST = 0x02,
    FIFO_XMT_RST = 0x04,
    FIFO_TRIGGER_4 = 0x40,
    FIFO_TRIGGER_8 = 0x80,
    FIFO_TRIGGER_14 = 0xc0,

    /* Line control. */
    LCR_5BITS = 0x00,
    LCR_6BITS = 0x01,
    LCR_7BITS = 0x02,
    LCR_8BITS = 0x03,
    LCR_STOPB = 0x04,
    LCR_PENAB = 0x08,
    LCR_PEVEN = 0x10,
    LCR_SBREAK = 0x40,
    LCR_DLAB = 0x80,
    LCR_EERS = 0xbf, /* the enhanced registers */

    /* Modem control. */
    MCR_DTR = 0x01,
    MCR_RTS = 0x02,
    MCR_IENABLE = 0x08,
    MCR_AFE = 0x20,

    /* Line status. */
    LSR_RXRDY = 0x01,
    LSR_OE = 0x02,
    LSR_PE = 0x04,
    LSR_FE = 0x08,
    LSR_BI = 0x10,
    LSR_ERRORS = 0x1e,
    LSR_RCV_MASK = 0x1f,
    LSR_TXRDY = 0x20, /* the FIFO is empty */
    LSR_TSRE = 0x40,  /* and the last bit is on the line */

    /* Modem status. */
    MSR_TERI = 0x04,
    MSR_CTS = 0x10,
    MSR_DSR = 0x20,
    MSR_RI = 0x40,
    MSR_DCD = 0x80,

    /* Enhanced features. */
    EFR_AUTORTS = 0x40,
    EFR_AUTOCTS = 0x80,
};
