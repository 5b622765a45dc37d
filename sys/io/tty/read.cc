/* Programs read from a terminal. */
#include "abi/errno.h"
#include "io/tty/impl.h"
#include "kern/process/proc.h"
#include "kern/signal/signal.h"
#include "kern/thread/head.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "uvm/uio.h"
#include "vfs/vnode/vnode.h"
#include <initializer_list>

/*
 * VMIN and VTIME. The clock of a read starts when the read does, or with VMIN when there is a
 * first character, and then again with every other.
 */
struct read_clock {
    bool runs = false;
    unsigned since = 0; /* in ticks */
    int seen = 0;       /* characters, when it was started */
};

/* A background process is stopped until it is in the foreground. */
static int wait_for_foreground(tty *tp) LETS_GO(tty_lock)
{
    lwp *l = curlwp;
    const proc *p = proc_of(l);

    while (isbackground(p, tp)) {
        if (sigismasked(l, SIGTTIN) || (p->p_lflag & PL_PPWAIT) || p->p_pgrp->pg_jobc == 0)
            return EIO;
        if (int error = tty_signal_background(tp, SIGTTIN))
            return error;
    }
    return 0;
}

/* Ticks until a read without ICANON takes what there is; 0: without end; negative: now. */
static int ticks_to_wait(const tty *tp, read_clock &clock) REQUIRES(tty_lock)
{
    const int count = tp->t_rawq.c_count;
    const int wanted = tp->t_termios.c_cc[VMIN], time = tp->t_termios.c_cc[VTIME];

    if (count >= max(wanted, 1) || (wanted == 0 && time == 0))
        return -1;
    if (time == 0 || (wanted > 0 && count == 0))
        return 0;
    if (!clock.runs || count > clock.seen) {
        clock.runs = true;
        clock.since = getticks();
        clock.seen = count;
    }
    /* The tick in which it has started is not a whole one. */
    const int left = (time * hz + 9) / 10 + 1 - int(getticks() - clock.since);
    return left > 0 ? left : -1;
}

/* Until the caller can read; `found` is false at the end of the file. */
static int wait_for_input(tty *tp, int flags, bool *found) LETS_GO(tty_lock)
{
    read_clock clock;

    *found = true;
    for (;;) {
        if (tp->t_termios.c_lflag & PENDIN)
            ttypend(tp);
        if (int error = wait_for_foreground(tp))
            return error;

        int ticks = 0;
        if (tp->t_termios.c_lflag & ICANON) {
            if (tp->t_canq.c_count > 0)
                return 0;
        } else if ((ticks = ticks_to_wait(tp, clock)) < 0) {
            return 0;
        }
        if (!ttyconnected(tp) && (tp->t_state & TS_ISOPEN)) {
            *found = false;
            return 0;
        }
        if (ticks == 0 && (flags & IO_NDELAY))
            return EWOULDBLOCK;
        const int error = ttysleep(tp, &tp->t_rawcv, true, ticks);
        if (error != 0 && error != EWOULDBLOCK)
            return error;
    }
}

namespace
{

enum class ending { none, line, suspend };

struct taken {
    int count;
    ending end; /* of the read */
};

/* What a read does not pass over. */
class stop_characters
{
public:
    explicit stop_characters(const tty *tp)
    {
        const termios &t = tp->t_termios;
        const std::uint32_t delayed = IEXTEN | ISIG;

        if (t.c_lflag & ICANON) {
            add('\n');
            for (int which : {VEOF, VEOL, VEOL2})
                add(t.c_cc[which]);
        }
        suspends_ = (t.c_lflag & delayed) == delayed && t.c_cc[VDSUSP] != _POSIX_VDISABLE;
        if (suspends_)
            add(t.c_cc[VDSUSP]);
    }

    bool suspends() const { return suspends_; }

    /* How many characters stand before the first of them. */
    int before(const std::uint8_t *chars, int limit) const
    {
        int n = 0;
        while (n < limit && !(set_[chars[n] / 32] >> chars[n] % 32 & 1))
            n++;
        return n;
    }

private:
    void add(std::uint8_t c) { set_[c / 32] |= 1u << c % 32; }

    std::uint32_t set_[8] = {};
    bool suspends_;
};

} // namespace

/* Characters up to one that ends the read. */
static taken take_characters(tty *tp, std::uint8_t *to, int room) REQUIRES(tty_lock)
{
    const bool canonical = tp->t_termios.c_lflag & ICANON;
    const stop_characters stops(tp);
    clist *q = canonical ? &tp->t_canq : &tp->t_rawq;
    int count = 0;

    while (count < room && q->c_count > 0) {
        const int piece = min(room - count, ndqb(q, 0));
        const int run = maybe_quoted(q, piece) ? 0 : stops.before(q->c_first, piece);
        if (run > 0) {
            count += q_to_b(q, to + count, run);
            continue;
        }
        const int c = getc(q);
        if (stops.suspends() && is_cc(tp, VDSUSP, c))
            return {count, ending::suspend};
        if (canonical && is_cc(tp, VEOF, c))
            return {count, ending::line};
        to[count++] = c;
        if (canonical && ends_line(tp, c))
            return {count, ending::line};
    }
    return {count, ending::none};
}

/* A VEOF right behind what fills the buffer ended that, and is not an end of file of its own. */
static void drop_end_of_line(tty *tp) REQUIRES(tty_lock)
{
    int next;

    if ((tp->t_termios.c_lflag & ICANON) && firstc(&tp->t_canq, &next) && is_cc(tp, VEOF, next))
        getc(&tp->t_canq);
}

int ttread(tty *tp, uio *uio, int flags)
{
    const std::size_t wanted = uio->uio_resid;
    std::uint8_t chars[100];
    bool found;

    if (wanted == 0)
        return 0;
    mutex_spin_enter(&tty_lock);
again:
    int error = wait_for_input(tp, flags, &found);
    while (error == 0 && found && uio->uio_resid > 0) {
        const taken t = take_characters(tp, chars, min(uio->uio_resid, sizeof(chars)));
        if (t.count > 0) {
            mutex_spin_exit(&tty_lock);
            error = uiomove(chars, t.count, uio);
            mutex_spin_enter(&tty_lock);
        }
        if (t.end == ending::suspend) {
            ttysig(tp, TTYSIG_PG1, SIGTSTP);
            if (uio->uio_resid == wanted) {
                if ((error = ttypause(tp, hz)) != 0)
                    break;
                goto again;
            }
        }
        if (t.end != ending::none || t.count == 0)
            break;
        if (uio->uio_resid == 0)
            drop_end_of_line(tp);
    }
    tty_unblock_input(tp);
    mutex_spin_exit(&tty_lock);
    return error;
}

int ttnread(tty *tp)
{
    const termios &t = tp->t_termios;

    KASSERT(mutex_owned(&tty_lock));
    if (t.c_lflag & PENDIN)
        ttypend(tp);
    int count = tp->t_canq.c_count;
    if (!(t.c_lflag & ICANON)) {
        count += tp->t_rawq.c_count;
        if (count < t.c_cc[VMIN] && t.c_cc[VTIME] == 0)
            count = 0;
    }
    return count;
}
