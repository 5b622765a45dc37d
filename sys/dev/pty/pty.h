/*
 * Pseudo-terminals: pairs of devices with a program in place of the hardware. What is written to
 * the master is typed at the slave, and what the slave puts out is read from the master.
 *
 * A pair is made when one of its devices is opened for the first time, and stays. Its terminal has
 * a `t_oproc` exactly while the master is open, and is TS_ISOPEN while the slave is.
 *
 * `pt_softc_mutex` guards the table of pairs, tty_lock the pairs themselves.
 */
#pragma once

#include "dev/switch/devsw.h"
#include "io/tty/tty.h"

/* `pt_flags` */
enum : int {
    PF_PKT = 0x8,      /* a status byte before everything that is read */
    PF_STOPPED = 0x10, /* the reader was told that output has stopped */
    PF_REMOTE = 0x20,  /* blocks instead of lines, which nobody edits */
    PF_NOSTOP = 0x40,  /* the slave takes ^S and ^Q like any other */
    PF_UCNTL = 0x80,   /* the slave's commands are read */
};

struct pt_softc {
    tty *pt_tty;
    int pt_flags WRITES_GUARDED_BY(tty_lock);
    selinfo pt_selr; /* of the master */
    selinfo pt_selw;
    std::uint8_t pt_send GUARDED_BY(tty_lock);   /* TIOCPKT_ bits to be told */
    std::uint8_t pt_ucntl GUARDED_BY(tty_lock);  /* a command to be told */
    clist pt_last GUARDED_BY(tty_lock);          /* what a slave that is closed had put out */
    queue_charge pt_charge GUARDED_BY(tty_lock); /* for `pt_last` */
    uidinfo *pt_user GUARDED_BY(tty_lock);       /* whose place an open master takes */
    bool pt_has_modes GUARDED_BY(tty_lock);      /* of this master's time, for all its slaves */
};

extern kmutex pt_softc_mutex;
extern int npty; /* the size of the table */
extern int pts_major, ptc_major;
extern const cdevsw pts_cdevsw, ptc_cdevsw;

extern "C" {
void ptyattach(int count);
int pty_check(int number); /* there is such a pair from now on. ENXIO: there cannot be */
bool pty_isfree(int number, int lock);
int pty_find_free(); /* the lowest one, which may be the first that is not there yet */
int pty_maxptys(int wanted, int set); /* 0: it cannot be set to that */
}

pt_softc *pty_of(dev_t);
void ptcwakeup(tty *, int direction); /* the master's readers and writers */
void ptsstart(tty *) REQUIRES(tty_lock);
void ptsstop(tty *, int flags) REQUIRES(tty_lock);
tty *ptytty(dev_t);
void pty_set_defaults(tty *) REQUIRES(tty_lock); /* modes and window, for a new user */
void shorten_queues(tty *); /* when its last user closes it, as the pair stays for ever */
int ptyioctl(dev_t, unsigned long command, void *data, int flags, lwp *);

/* How much the master can read. */
inline int pty_output(const pt_softc *pti) REQUIRES(tty_lock)
{
    return pti->pt_last.c_count + pti->pt_tty->t_outq.c_count;
}

void wake_master_readers(pt_softc *) REQUIRES(tty_lock);
void wake_master_writers(pt_softc *) REQUIRES(tty_lock);
