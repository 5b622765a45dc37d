/* Opening and closing terminals, and the carrier that both depend on. */
#include "abi/errno.h"
#include "io/descriptor/open_flags.h"
#include "io/tty/impl.h"
#include "io/tty/ldisc.h"
#include "io/tty/start.h"
#include "kern/print/kprintf.h"
#include "kern/process/proc.h"
#include "kern/sync/pserialize.h"
#include "machine/atomic.h"

// Lets openers in, closes terminals, and acts on the carrier. ttyopen() decides who may enter, and
// waits for a line if need be; ttylopen() then marks the terminal as open. On the way out
// ttylclose() drains or discards the output, and ttyclose() resets the state and waits until the
// last reference has gone. ttymodem() and nullmodem() record the carrier under the same tty_lock,
// and ttymodem() wakes those who wait in ttyopen().
int ttyopen(tty *tp, int dialout, int nonblock)
{
    mutex_spin_guard guard(tty_lock);

    if (dialout) {
        if ((tp->t_state & (TS_ISOPEN | TS_DIALOUT)) == TS_ISOPEN)
            return EBUSY;
        tp->t_state |= TS_DIALOUT;
        return 0;
    }
    if (nonblock)
        return tp->t_state & TS_DIALOUT ? EBUSY : 0;

    while ((tp->t_state & TS_DIALOUT) || !ttyconnected(tp)) {
        tp->t_wopen++;
        const int error = ttysleep(tp, &tp->t_rawcv, true, 0);
        tp->t_wopen--;
        if (error != 0)
            return error;
    }
    return 0;
}

int ttylopen(dev_t dev, tty *tp)
{
    {
        mutex_spin_guard guard(tty_lock);
        tp->t_dev = dev;
        if (tp->t_state & TS_ISOPEN)
            return 0;
        tp->t_state |= TS_ISOPEN;
    }
    if (tp->t_qsize != tty_qsize)
        tty_set_qsize(tp, tty_qsize); /* or keep the old ones */
    return 0;
}

int ttylclose(tty *tp, int flags)
{
    // A close that must not block gives up the output; the other kind waits for it to drain.
    if (flags & FNONBLOCK) {
        mutex_spin_guard guard(tty_lock);
        ttyflush(tp, FREAD | FWRITE);
    } else {
        ttywflush(tp);
    }
    return 0;
}

int ttyclose(tty *tp)
{
    /* Who prints to the console may still be on the way here. */
    atomic_cas_ptr(&constty, tp, nullptr);
    pserialize_perform(constty_psz);

    mutex_enter(&proc_lock);
    {
        mutex_spin_guard guard(tty_lock);
        tp->t_gen++; /* of which flushing tells the event queues */
        ttyflush(tp, FREAD | FWRITE);
        tty_set_foreground(tp, nullptr);
        tp->t_state = 0;
        cv_broadcast(&tp->t_cancv); /* flushing has woken all others */
    }
    if (session *s = tp->t_session)
        session_leave_terminal(s); /* releases the lock */
    else
        mutex_exit(&proc_lock);

    mutex_spin_guard guard(tty_lock);
    // Waiting lets go of tty_lock, so that the holders of references can get in to drop them.
    while (tp->t_refcnt > 0)
        cv_wait(&ttyref_cv, &tty_lock);
    return 0;
}

int ttymodem(tty *tp, int carrier)
{
    mutex_spin_guard guard(tty_lock);

    if (carrier) {
        if (!(tp->t_state & TS_CARR_ON)) {
            tp->t_state |= TS_CARR_ON;
            ttwakeup(tp);
        }
        return 1;
    }
    if (!(tp->t_state & TS_CARR_ON))
        return 1;
    tp->t_state &= ~TS_CARR_ON;
    // Losing the carrier means nothing to a terminal that is not open, or that still counts as
    // connected without it.
    if (!(tp->t_state & TS_ISOPEN) || ttyconnected(tp))
        return 1;
    ttysig(tp, TTYSIG_LEADER, SIGHUP);
    ttyflush(tp, FREAD | FWRITE);
    return 0;
}

int nullmodem(tty *tp, int carrier)
{
    // Unlike ttymodem(), this wakes nobody when the carrier comes, and flushes nothing when it
    // goes.
    mutex_spin_guard guard(tty_lock);

    if (carrier) {
        tp->t_state |= TS_CARR_ON;
        return 1;
    }
    tp->t_state &= ~TS_CARR_ON;
    if (ttyconnected(tp))
        return 1;
    ttysig(tp, TTYSIG_LEADER, SIGHUP);
    return 0;
}
