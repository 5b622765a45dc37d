/* What the files of the serial driver share. */
#pragma once

#include "dev/console/magic.h"
#include "dev/ic/com.h"

inline constexpr unsigned COM_DIALOUT_MASK = 0x80000; /* of a minor: the port for calling out */

struct comcons_state {
    com_regs regs;
    int rate;
    int frequency;
    com_type type;
    std::uint32_t cflag;
};

extern comcons_state comcons_info;
extern bool comconsattached;
extern com_softc *com_console; /* null: it is not attached yet */
extern cnm_state com_cnm_state;

inline std::uint8_t com_read(const com_regs *r, com_register which)
{
    return r->cr_read(r, which);
}
inline void com_write(const com_regs *r, com_register which, std::uint8_t value)
{
    r->cr_write(r, which, value);
}

/* -1: the clock cannot make it, or is further off than so many thousandths. */
int com_divisor(int speed, int frequency, int tolerance);
int comspeed(int speed, int frequency, com_type);
std::uint8_t cflag2lcr(std::uint32_t cflag);

const char *com_detect_chip(com_softc *); /* its name; sets the length of its FIFO */
bool com_usable(const com_softc *);
void com_config(com_softc *sc) REQUIRES(sc->sc_lock);

void com_loadchannelregs(com_softc *sc) REQUIRES(sc->sc_lock);
void com_apply(com_softc *sc) REQUIRES(sc->sc_lock); /* the same, when the transmitter is empty */
void com_iflush(com_softc *sc) REQUIRES(sc->sc_lock);
void com_hwiflow(com_softc *sc) REQUIRES(sc->sc_lock);
/* What the terminal refused is offered again. */
void com_schedrx(com_softc *sc) REQUIRES(sc->sc_lock);
/* As much as fits into the empty FIFO. */
void com_write_burst(com_softc *sc) REQUIRES(sc->sc_lock);

/* Hooks of the terminal. */
void comstart(tty *) REQUIRES(tty_lock);
int comparam(tty *, termios *);
int comhwiflow(tty *, int block);

/*
 * For who prints with interrupts off, which takes longer than the chip has room for what is typed:
 * it goes where the interrupt would put it.
 */
void com_receive_polled(com_softc *, std::uint8_t lsr);

void comsoft(void *);
void com_intr_poll(void *);
void comdiag(void *);

/* The console's characters that have come already, before the chip is reset. */
void com_save_input(const com_regs *);
void com_console_detached();
