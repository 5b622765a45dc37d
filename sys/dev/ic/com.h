/*
 * Serial ports with a 16550 UART or a relative. A front end describes the registers, sets the clock
 * and calls com_attach_subr(); from then on the driver serves the terminal.
 *
 * The work is in two halves. comintr(), the hardware's interrupt, moves bytes between the chip and
 * memory: received ones with their line status into a ring, and those to send from the terminal's
 * output queue, where they stay until all of a run are sent. comsoft(), a soft interrupt, talks to
 * the terminal. The ring's write side belongs to the first, the read side to the second.
 *
 * `sc_lock` guards the registers and all of the record; it is taken inside tty_lock, never the
 * other way round. The polled console takes no lock: it runs at IPL_HIGH on the only CPU.
 */
#pragma once

#include "dev/ic/comreg.h"
#include "kern/sync/mutex.h"
#include "kern/time/clock/pps.h"
#include "kern/time/timer/callout.h"
#include "machine/bus_space.h"

struct cdevsw;
struct cfdriver;
struct device;
struct termios;
struct tty;

struct com_regs {
    const bus_space_tag *cr_iot;
    bus_space_handle cr_ioh;
    bus_addr_t cr_iobase;
    bus_size_t cr_nports;
    bus_size_t cr_map[COM_REG_COUNT]; /* offsets, by com_register */
    std::uint8_t (*cr_read)(const com_regs *, unsigned);
    void (*cr_write)(const com_regs *, unsigned, std::uint8_t);
    void (*cr_write_multi)(const com_regs *, unsigned, const std::uint8_t *, std::uint32_t count);
};

/* `sc_hwflags` */
enum : unsigned {
    COM_HW_NOIEN = 0x1, /* interrupts need no output to be enabled */
    COM_HW_FIFO = 0x2,
    COM_HW_BROKEN_ETXRDY = 0x4,
    COM_HW_FLOW = 0x8, /* has enhanced features */
    COM_HW_DEV_OK = 0x20,
    COM_HW_CONSOLE = 0x40,
    COM_HW_KGDB = 0x80,
    COM_HW_TXFIFO_DISABLE = 0x100,
    COM_HW_NO_TXPRELOAD = 0x200,
    COM_HW_AFE = 0x400, /* flow control in the modem control register */
};

/* `sc_swflags` */
enum : unsigned {
    COM_SW_SOFTCAR = 0x1,
    COM_SW_CLOCAL = 0x2,
    COM_SW_CRTSCTS = 0x4,
    COM_SW_MDMBUF = 0x8,
};

/* `sc_rx_flags`: why reception is held up. */
enum : std::uint8_t {
    RX_TTY_BLOCKED = 0x1,     /* the terminal asked for it */
    RX_TTY_OVERFLOWED = 0x2,  /* and refused a character */
    RX_IBUF_BLOCKED = 0x4,    /* the ring is nearly full: the line was told to stop */
    RX_IBUF_OVERFLOWED = 0x8, /* the ring is full: the chip keeps what comes */
    RX_ANY_BLOCK = 0xf,
};

/* The chips that this kernel knows how to program. */
enum com_type : int {
    COM_TYPE_NORMAL = 0,
    COM_TYPE_16650 = 9, /* look whether it is one */
};

/* What a board's configuration says of its serial ports. */
struct com_configuration {
    int tolerance;       /* of the speed, in thousandths */
    bool look_for_16650; /* whatever the bus says that it is */
};
extern const com_configuration board_com;

/* A received byte and what the line status said of it. */
struct com_received {
    std::uint8_t byte;
    std::uint8_t status;
};

inline constexpr unsigned COM_RBUF_SIZE = 2048;

struct com_softc {
    device *sc_dev;
    void *sc_si;
    tty *sc_tty;
    callout sc_diag_callout;
    callout sc_poll_callout;
    timeval sc_hup_pending; /* it may not be opened again before; 0: it may */
    std::uint32_t sc_frequency;
    com_regs sc_regs;
    unsigned sc_overflows GUARDED_BY(sc_lock); /* since the last report, as the next two */
    unsigned sc_floods GUARDED_BY(sc_lock);
    unsigned sc_errors GUARDED_BY(sc_lock);
    unsigned sc_hwflags;
    unsigned sc_swflags;
    unsigned sc_fifolen;                     /* how much is written at once; 0 is 1 */
    unsigned sc_r_hiwat GUARDED_BY(sc_lock); /* in free places of the ring; 0: no flow control */
    unsigned sc_r_lowat GUARDED_BY(sc_lock);
    com_received *sc_rbget;
    com_received *sc_rbput GUARDED_BY(sc_lock);
    unsigned sc_rbavail WRITES_GUARDED_BY(sc_lock);
    com_received *sc_rbuf;
    com_received *sc_ebuf;
    std::uint8_t *sc_tba WRITES_GUARDED_BY(sc_lock);
    unsigned sc_tbc GUARDED_BY(sc_lock);
    unsigned sc_heldtbc GUARDED_BY(sc_lock);
    std::uint8_t sc_rx_flags GUARDED_BY(sc_lock);
    bool sc_tx_busy GUARDED_BY(sc_lock);
    bool sc_tx_done GUARDED_BY(sc_lock);
    bool sc_tx_stopped;
    bool sc_st_check GUARDED_BY(sc_lock);
    bool sc_rx_ready GUARDED_BY(sc_lock);
    bool sc_heldchange GUARDED_BY(sc_lock); /* registers are loaded when the transmitter is empty */
    std::uint8_t sc_msr WRITES_GUARDED_BY(sc_lock);
    std::uint8_t sc_msr_delta GUARDED_BY(sc_lock);
    std::uint8_t sc_msr_mask GUARDED_BY(sc_lock);
    std::uint8_t sc_mcr GUARDED_BY(sc_lock);
    std::uint8_t sc_mcr_active GUARDED_BY(sc_lock);
    std::uint8_t sc_lcr GUARDED_BY(sc_lock);
    std::uint8_t sc_ier GUARDED_BY(sc_lock);
    std::uint8_t sc_fifo GUARDED_BY(sc_lock);
    std::uint8_t sc_dlbl GUARDED_BY(sc_lock);
    std::uint8_t sc_dlbh GUARDED_BY(sc_lock);
    std::uint8_t sc_efr GUARDED_BY(sc_lock);
    /* Which modem lines serve as which in the current mode of flow control. */
    std::uint8_t sc_mcr_dtr GUARDED_BY(sc_lock);
    std::uint8_t sc_mcr_rts WRITES_GUARDED_BY(sc_lock);
    std::uint8_t sc_msr_cts WRITES_GUARDED_BY(sc_lock);
    std::uint8_t sc_msr_dcd WRITES_GUARDED_BY(sc_lock);
    com_type sc_type;
    int sc_poll_ticks;             /* 0: it has an interrupt */
    int (*sc_enable)(com_softc *); /* turns the power on; or null */
    void (*sc_disable)(com_softc *);
    bool sc_enabled;
    pps_state sc_pps_state GUARDED_BY(timecounter_lock);
    kmutex sc_lock;
};

extern const cdevsw com_cdevsw;
extern cfdriver com_cd;

extern "C" {
/* Registers as they are on a chip of its own; or each so many bytes apart, and so wide. */
void com_init_regs(com_regs *, const bus_space_tag *, bus_space_handle, bus_addr_t);
void com_init_regs_stride(com_regs *, const bus_space_tag *, bus_space_handle, bus_addr_t,
                          unsigned shift);
void com_init_regs_stride_width(com_regs *, const bus_space_tag *, bus_space_handle, bus_addr_t,
                                unsigned shift, unsigned width);
bool com_probe_subr(const com_regs *);
bool comprobe1(const bus_space_tag *, bus_space_handle);

void com_attach_subr(com_softc *);
int com_detach(device *, int flags);
int comintr(void *softc);

/* For those who tell the power framework of the port. */
bool com_suspend(device *, const struct pmf_qual *);
bool com_resume(device *, const struct pmf_qual *);
bool com_cleanup(device *, int how);

/* The console. 0 or ENOMEM. */
int comcnattach1(const com_regs *, int speed, int frequency, com_type, std::uint32_t cflag);
int comcnattach(const bus_space_tag *, bus_addr_t, int speed, int frequency, com_type,
                std::uint32_t cflag);
/* Is it there, and no device yet? */
bool com_is_console(const bus_space_tag *, bus_addr_t, bus_space_handle *);
}
