/* What the files of this room share. All of it is called with tty_lock held. */
#pragma once

#include "abi/signal.h"
#include "io/tty/tty.h"
#include "kern/signal/pending.h"

/* Does a character stand for one of the control characters? A quoted one never does. */
inline bool is_cc(const tty *tp, int which, int c)
{
    const int value = tp->t_termios.c_cc[which];
    return c == value && value != _POSIX_VDISABLE;
}
inline bool ends_line(const tty *tp, int c)
{
    return c == '\n' || is_cc(tp, VEOF, c) || is_cc(tp, VEOL, c) ||
           (is_cc(tp, VEOL2, c) && (tp->t_termios.c_lflag & IEXTEN));
}

inline bool echoes(const tty *tp)
{
    return (tp->t_termios.c_lflag & (ECHO | EXTPROC)) == ECHO;
}

/* Editing. */
void ttyecho(int c, tty *) REQUIRES(tty_lock);
void ttyrub(int c, tty *) REQUIRES(tty_lock); /* make an erased character vanish from the screen */
void ttyretype(tty *) REQUIRES(tty_lock);
void tty_erase_word(tty *) REQUIRES(tty_lock);
void tty_kill_line(tty *) REQUIRES(tty_lock);

/* Type what was there before the terminal edited lines. */
void ttypend(tty *) REQUIRES(tty_lock);

void tty_unblock_input(tty *) REQUIRES(tty_lock); /* the other end may go on, if there is room */

/* Job control's commands; EPASSTHROUGH for any other. Called without the lock. */
int tty_jobcontrol_ioctl(tty *, unsigned long command, void *data, lwp *);

extern kcondvar ttyref_cv; /* the last reference to a terminal is gone */

void tty_signals_init();
void ttysigintr(void *);
void ttysig_dequeue(tty *) REQUIRES(tty_lock); /* it has no signals any more */
void ttygetinfo(tty *, bool from_signal, char *text, std::size_t size) REQUIRES(proc_lock)
    EXCLUDES(tty_lock);
void ttyputinfo(tty *, const char *text) LETS_GO(tty_lock);
