/* Programs write to a terminal. */
#include "abi/errno.h"
#include "io/tty/char_type.h"
#include "io/tty/impl.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/thread/head.h"
#include "lib/libkern/minmax.h"
#include "uvm/uio.h"
#include "vfs/vnode/vnode.h"

namespace
{

/* A piece of what is written; from `at` on it is not in the output queue yet. */
struct piece {
    // Filled by one uiomove and then used up from the front. `at` means nothing while `left` is 0.
    std::uint8_t chars[100];
    const std::uint8_t *at;
    int left;
};

enum class progress { done, full, failed };

} // namespace

/* How many characters in front go out as they are. */
static int unchanged(const tty *tp, const piece &p)
{
    // Without OPOST the whole rest goes out raw. Otherwise the run stops at the first character of
    // another class, and a result of 0 makes queue_piece pass that one to ttyoutput.
    if (!(tp->t_termios.c_oflag & OPOST))
        return p.left;
    int n = 0;
    while (n < p.left && (char_type[p.at[n]] & CLASS_MASK) == ORDINARY)
        n++;
    return n;
}

/* The queue turned out to be smaller than its mark. */
static bool out_of_room(const tty *tp, int *hiwat) REQUIRES(tty_lock)
{
    *hiwat = tp->t_outq.c_count - 1;
    return false;
}

/* False: the output queue has had enough. */
static bool queue_piece(tty *tp, piece &p, int *hiwat) REQUIRES(tty_lock)
{
    while (p.left > 0) {
        const int run = unchanged(tp, p);
        tp->t_echocount = 0;
        if (run == 0) {
            if (ttyoutput(*p.at, tp) >= 0)
                return out_of_room(tp, hiwat);
            p.at++;
            p.left--;
        } else {
            const int stored = run - b_to_q(p.at, run, &tp->t_outq);
            p.at += stored;
            p.left -= stored;
            tp->t_column += stored;
            tp->t_outcc += stored;
            tk_nout += stored;
            if (stored < run)
                return out_of_room(tp, hiwat);
        }
        if (tp->t_termios.c_lflag & FLUSHO)
            return true;
        if (tp->t_outq.c_count > *hiwat)
            return false;
    }
    return true;
}

static progress queue_all(tty *tp, uio *uio, piece &p, int *hiwat, int *error)
{
    // The copy from the user runs without tty_lock, so the generation is noted first and compared
    // once the lock is held.
    const auto generation = read_unlocked(tp->t_gen);

    while (uio->uio_resid > 0 || p.left > 0) {
        if (tp->t_termios.c_lflag & FLUSHO) {
            uio->uio_resid = p.left = 0;
            return progress::done;
        }
        if (read_unlocked(tp->t_outq).c_count > *hiwat)
            return progress::full;
        if (p.left == 0) {
            const int size = min(uio->uio_resid, sizeof(p.chars));
            *error = killed_at_preempt_point() ? EINTR : uiomove(p.chars, size, uio);
            if (*error != 0)
                return progress::failed;
            p.at = p.chars;
            p.left = size;
        }
        // Taken only after uiomove, which can sleep on a page fault; a spin mutex must not be held
        // across that.
        mutex_spin_guard guard(tty_lock);
        if (tp->t_gen != generation) { /* closed meanwhile */
            *error = ERESTART;
            return progress::failed;
        }
        const bool go_on = queue_piece(tp, p, hiwat);
        ttstart(tp);
        if (!go_on)
            return progress::full;
    }
    return progress::done;
}

/* Until the caller may write here. */
static int wait_to_write(tty *tp, int flags) LETS_GO(tty_lock)
{
    lwp *l = curlwp;
    const proc *p = proc_of(l);

    // A sleep lets the lock go, so connection, foreground and signal mask are all looked at again
    // before 0 is returned.
    for (;;) {
        int error;
        if (!ttyconnected(tp)) {
            if (tp->t_state & TS_ISOPEN)
                return EIO;
            if (flags & IO_NDELAY)
                return EWOULDBLOCK;
            error = ttysleep(tp, &tp->t_rawcv, true, 0);
        } else if (isbackground(p, tp) && (tp->t_termios.c_lflag & TOSTOP) &&
                   !(p->p_lflag & PL_PPWAIT) && !sigismasked(l, SIGTTOU)) {
            // Nobody is left to continue an orphaned process group after a stop, so the write
            // fails instead.
            if (p->p_pgrp->pg_jobc == 0)
                return EIO;
            error = tty_signal_background(tp, SIGTTOU);
        } else {
            return 0;
        }
        if (error != 0)
            return error;
    }
}

/* Until the output queue takes more. */
static int wait_for_room(tty *tp, int hiwat, int flags) LETS_GO(tty_lock)
{
    ttstart(tp);
    if (tp->t_outq.c_count <= hiwat)
        return 0;
    if (flags & IO_NDELAY)
        return EWOULDBLOCK;
    // A wakeup does not promise room; ttwrite goes round again and queue_all compares the count
    // with the mark.
    return ttysleep(tp, &tp->t_outcv, true, 0);
}

int ttwrite(tty *tp, uio *uio, int flags)
{
    piece p;
    // A copy, since out_of_room may lower it for the rest of this call. If storing fails with 500
    // characters queued, the mark becomes 499; wait_for_room then sees 500 > 499 and sleeps, where
    // the old mark could let the loop spin.
    int hiwat = tp->t_hiwat;
    int error;

    p.left = 0;
    for (;;) {
        {
            mutex_spin_guard guard(tty_lock);
            error = wait_to_write(tp, flags);
        }
        if (error != 0 || queue_all(tp, uio, p, &hiwat, &error) != progress::full)
            break;
        mutex_spin_guard guard(tty_lock);
        if ((error = wait_for_room(tp, hiwat, flags)) != 0)
            break;
    }
    // uiomove took the whole piece off uio_resid, so what was not queued is added back. Of 150
    // characters with 40 queued when a signal ends the sleep, 50 + 60 = 110 are reported as left.
    uio->uio_resid += p.left;
    return error;
}
