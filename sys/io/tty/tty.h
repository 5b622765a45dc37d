/*
 * Terminals: what lies between a driver, which moves characters, and programs, which read lines.
 *
 * What arrives goes through the line discipline's `l_rint`, which edits the line in `t_rawq` and
 * puts it into `t_canq` when it is complete; without ICANON `t_rawq` is read itself. What is
 * written goes into `t_outq`, from which the driver takes it when `t_oproc` is called, and tells
 * so with ttypull().
 *
 * A terminal is allocated by its driver, which opens it (ttyopen() waits for a carrier) and hands
 * it to the discipline (ttylopen()); from then on it is TS_ISOPEN, until the last close
 * (ttyclose()), which takes all state away and makes everybody who sleeps in it return ERESTART.
 *
 * `tty_lock` guards everything here but the driver's own. It spins; whoever holds it sleeps only
 * in ttysleep() and its like, and gives it up to copy from and to programs and to send signals.
 * Order: proc_lock, tty_lock, the driver's lock.
 */
#pragma once

#include "abi/termios.h"
#include "abi/ttycom.h"
#include "abi/types.h"
#include "io/descriptor/select.h"
#include "io/tty/clist.h"
#include "kern/module/hook.h"
#include "kern/process/identity/pgrp.h"
#include "kern/sync/condvar.h"
#include "kern/time/timer/callout.h"

struct lwp;
struct proc;
struct uidinfo;
struct uio;
struct ttyldisc;

/* Errors of a received character, above its byte. */
enum : int {
    TTY_FE = 0x01000000, /* framing; with a byte of 0 a break */
    TTY_PE = 0x02000000, /* parity */
    TTY_ERRORMASK = static_cast<int>(0xff000000),
};

/* `t_state` */
enum : unsigned {
    TS_SIGINFO = 0x1, /* the next SIGINFO is sent without ISIG, too */
    TS_ASYNC = 0x2,   /* SIGIO for input */
    TS_BUSY = 0x4,    /* the driver is sending */
    TS_CARR_ON = 0x8,
    TS_DIALOUT = 0x10,
    TS_FLUSH = 0x20, /* the driver drops what it is sending */
    TS_ISOPEN = 0x40,
    TS_TBLOCK = 0x80,   /* the other end was told to stop */
    TS_TIMEOUT = 0x100, /* output waits for ttrstrt() */
    TS_TTSTOP = 0x200,  /* output was stopped */
    TS_XCLUDE = 0x400,
    TS_KERN_ONLY = 0x10000,
    TS_CANCEL = 0x20000,

    /* Editing. */
    TS_BKSL = 0x800,
    TS_CNTTB = 0x1000, /* a tab's width is being measured: nothing is shown */
    TS_ERASE = 0x2000, /* inside a printed erasure, \...\/ */
    TS_LNCH = 0x4000,  /* the next character is taken as it is */
    TS_TYPEN = 0x8000, /* pending input is being typed again */
    TS_LOCAL = 0xf800,
};

/* Whom a signal of a terminal is for. */
enum ttysigtype : unsigned {
    TTYSIG_PG1 = 0, /* the foreground group, those with a terminal */
    TTYSIG_PG2 = 1, /* the same, but all of it if the terminal has no session */
    TTYSIG_LEADER = 2,
    TTYSIG_COUNT = 3,
};

struct queue_charge {
    uidinfo *user; /* null: nobody's */
    int bytes;
};

struct tty {
    tailq_link<tty> t_link;
    clist t_rawq GUARDED_BY(tty_lock);
    std::int32_t t_rawcc GUARDED_BY(tty_lock);
    kcondvar t_rawcv;  /* input, or a carrier */
    kcondvar t_rawcvf; /* room for input */
    clist t_canq GUARDED_BY(tty_lock);
    std::int32_t t_cancc GUARDED_BY(tty_lock);
    kcondvar t_cancv;
    kcondvar t_cancvf;
    clist t_outq GUARDED_BY(tty_lock);
    std::int32_t t_outcc GUARDED_BY(tty_lock);
    kcondvar t_outcv;  /* room for output */
    kcondvar t_outcvf; /* output */
    callout t_restart;
    ttyldisc *t_ldisc WRITES_GUARDED_BY(tty_lock);
    dev_t t_dev WRITES_GUARDED_BY(tty_lock);
    unsigned t_state WRITES_GUARDED_BY(tty_lock);
    int t_wopen WRITES_GUARDED_BY(tty_lock); /* who waits for a carrier to open it */
    int t_flags WRITES_GUARDED_BY(tty_lock);
    int t_qsize WRITES_GUARDED_BY(tty_lock);
    queue_charge t_charge GUARDED_BY(tty_lock);
    /*
     * Of job control, which needs proc_lock, too, to change: the group in the foreground, and the
     * session that the terminal controls, whose `s_ttyp` it is and to which it holds a reference.
     * Both may be null, and there may be a group without a session.
     */
    pgrp *t_pgrp WRITES_GUARDED_BY(tty_lock);
    list_link<tty> t_foreground; /* by which the group keeps it */
    session *t_session WRITES_GUARDED_BY(tty_lock);
    selinfo t_rsel GUARDED_BY(tty_lock);
    selinfo t_wsel GUARDED_BY(tty_lock);
    termios t_termios WRITES_GUARDED_BY(tty_lock);
    winsize t_winsize WRITES_GUARDED_BY(tty_lock);
    void (*t_oproc)(tty *); /* start output; null: there is no way out */
    int (*t_setmodes)(tty *, termios *);
    int (*t_hwiflow)(tty *, int block); /* 0: the hardware cannot */
    void *t_softc;
    std::int16_t t_column GUARDED_BY(tty_lock);
    /* Characters of the current line, shown since the last other output; and where it begins. */
    int t_echocount GUARDED_BY(tty_lock);
    std::int16_t t_echocol GUARDED_BY(tty_lock);
    /* While pending input is typed: how much of lines may still be gone over for that. Or null. */
    int *t_allowance GUARDED_BY(tty_lock);
    int t_hiwat WRITES_GUARDED_BY(tty_lock);
    int t_lowat WRITES_GUARDED_BY(tty_lock);
    std::int16_t t_gen WRITES_GUARDED_BY(tty_lock); /* changes with every close */
    sigset_t t_sigs[TTYSIG_COUNT] GUARDED_BY(tty_lock);
    int t_sigcount GUARDED_BY(tty_lock);
    tailq_link<tty> t_sigqueue;
    volatile unsigned t_refcnt;
};

inline list_link<tty> &link_by(const tty *tp, tty_link)
{
    return const_cast<tty *>(tp)->t_foreground;
}

struct speedtab {
    int sp_speed; /* -1: the end */
    int sp_code;
};

extern tailq<tty, &tty::t_link> ttylist;

/*
 * Memory for queues that are longer than usual counts for the user who has it taken, and may only
 * be so much. False: it would be more.
 */
bool tty_charge(queue_charge *, int bytes);
void tty_uncharge(const queue_charge &);

extern "C" {
extern int tty_count;
extern int tty_qsize; /* of new terminals */
extern kmutex constty_lock;
extern std::uint64_t tk_nin, tk_nout, tk_cancc, tk_rawcc;

void tty_init();

/* For drivers: the life of a terminal. */
tty *tty_alloc();
void tty_attach(tty *);
void tty_detach(tty *);
void tty_free(tty *);

/* Wait for the line, if the terminal is opened for calls from outside. EBUSY, EINTR, ERESTART. */
int ttyopen(tty *, int dialout, int nonblock);
int ttyclose(tty *); /* the last one */
void ttychars(tty *);
void ttsetwater(tty *) REQUIRES(tty_lock);
int ttspeedtab(int speed, const speedtab *);
int tty_unit(dev_t);
int tty_try_xonxoff(tty *, unsigned char c);
std::uint8_t tty_getctrlchar(tty *, unsigned which);
void tty_setctrlchar(tty *, unsigned which, std::uint8_t) REQUIRES(tty_lock);
int ttykqfilter(dev_t, knote *);
int ttioctl(tty *, unsigned long command, void *data, int flags, lwp *); /* EPASSTHROUGH */

void ttylock(tty *) ACQUIRES(tty_lock);
void ttyunlock(tty *) RELEASES(tty_lock);
bool ttylocked(tty *);
void tty_acquire(tty *); /* its last close waits for who holds it so */
void tty_release(tty *);
void ttycancel(tty *);

int tty_get_qsize(int *size, int wanted); /* EINVAL */
int tty_set_qsize(tty *, int size);       /* EBUSY; ENOMEM: it does not wait for memory */

/* Operations of the ordinary line discipline. */
int ttylopen(dev_t, tty *);
int ttylclose(tty *, int flags);
int ttread(tty *, uio *, int flags);
int ttwrite(tty *, uio *, int flags);
int ttyinput(int c, tty *);
int ttstart(tty *);
int ttymodem(tty *, int carrier); /* 0: drop DTR */
int nullmodem(tty *, int carrier);
int ttpoll(tty *, int events, lwp *);

/* For drivers and in the terminals' own code. */
int ttyinput_wlock(int c, tty *) REQUIRES(tty_lock);
int ttyoutput(int c, tty *) REQUIRES(tty_lock); /* -1, or the character, which had no room */
void ttyflush(tty *, int direction) REQUIRES(tty_lock);
void ttwakeup(tty *) REQUIRES(tty_lock);
bool ttypull(tty *) REQUIRES(tty_lock); /* output was taken; is there more? */
int ttnread(tty *) REQUIRES(tty_lock);
void ttysig(tty *, ttysigtype, int signal) REQUIRES(tty_lock);
/* Without a condition: a pause. */
int ttysleep(tty *, kcondvar *, bool interruptible, int ticks) LETS_GO(tty_lock);
int ttypause(tty *, int ticks) LETS_GO(tty_lock);
/*
 * The caller does what only the foreground may do: its group is sent the signal, and a pause has
 * passed. EINTR, ERESTART.
 */
int tty_signal_background(tty *, int signal) LETS_GO(tty_lock);

/*
 * The characters at the beginning that need no editing, under one lock for all of them. How many
 * it took; 0: the first one is for the discipline's `l_rint`.
 */
int ttyinput_run(tty *, const std::uint8_t *, int count) REQUIRES(tty_lock);

/* Until its output is out; ticks of 0: for ever. */
int ttywait(tty *);
int ttywait_timo(tty *, int ticks);
int ttywflush(tty *);

/* A character to the terminal's output; negative when it takes none. */
int tputchar(int c, int flags, tty *);
/* Whether the output queue has room, if need be after waiting for it. */
int ttycheckoutq(tty *, int wait);
int ttycheckoutq_wlock(tty *, int wait) LETS_GO(tty_lock);
void ttyprintf_nolock(tty *, const char *format, ...) REQUIRES(tty_lock)
    __attribute__((format(printf, 2, 3)));
}

/* Commands that older programs have; they know terminals and pseudo-terminals by them. */
extern module_hook<int(tty *, unsigned long, void *, int, lwp *)> tty_ttioctl_60_hook,
    tty_ttioctl_43_hook;

/* Modes can make up for a missing carrier, but not for a line that is gone. */
inline bool ttyconnected(const tty *tp)
{
    return tp->t_oproc &&
           ((tp->t_state & TS_CARR_ON) || (tp->t_termios.c_cflag & (CLOCAL | MDMBUF)));
}

/* With a group or null. */
void tty_set_foreground(tty *, pgrp *) REQUIRES(proc_lock, tty_lock);

/* The session has no terminal any more, if it had one. */
void session_leave_terminal(session *) RELEASES(proc_lock);

/*
 * The other end of the line is gone, and who comes next is somebody else: the session that the
 * terminal controls ends as with its leader. `line`: the device that is closing.
 */
void tty_line_ends(tty *, dev_t line);

/* Is it the process's controlling terminal; and is the process not in the foreground there? */
bool isctty(const proc *, const tty *);
bool isbackground(const proc *, const tty *);
