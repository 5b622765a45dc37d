/* Waiting for terminals, by poll and by event queues. */
#include "abi/errno.h"
#include "dev/switch/devsw.h"
#include "io/tty/impl.h"
#include <utility>

// Answers whether a terminal can be read or written, for poll and for event queues from the same
// tests: ttnread(), the low mark of the output queue, and the connection. If nothing is ready,
// ttpoll() records the caller in `t_rsel` or `t_wsel`, where ttykqfilter() also puts its notes;
// ttwakeup() and the output side notify them. Looking and recording happen under one hold of
// tty_lock, so that no wakeup is lost between them.
static bool takes_output(const tty *tp) REQUIRES(tty_lock)
{
    return tp->t_outq.c_count <= tp->t_lowat;
}

int ttpoll(tty *tp, int events, lwp *l)
{
    mutex_spin_guard guard(tty_lock);
    int ready = 0;

    if ((events & (POLLIN | POLLRDNORM)) && ttnread(tp) > 0)
        ready |= events & (POLLIN | POLLRDNORM);
    if ((events & POLLOUT) && takes_output(tp))
        ready |= POLLOUT;
    if ((events & POLLHUP) && !ttyconnected(tp))
        ready |= POLLHUP;
    if (ready != 0)
        return ready;

    // A hangup is waited for among the readers, whom ttyflush() wakes when the line goes.
    if (events & (POLLIN | POLLRDNORM | POLLHUP))
        selrecord(l, &tp->t_rsel);
    if (events & POLLOUT)
        selrecord(l, &tp->t_wsel);
    return 0;
}

static void tty_detach_reader(knote *kn)
{
    mutex_spin_guard guard(tty_lock);
    selremove_knote(&static_cast<tty *>(kn->kn_hook)->t_rsel, kn);
}

/*
 * The note is of the terminal's generation `kn_hookid`. Whoever still has it after the terminal was
 * closed has lost the terminal, and is told once: what happens there now is others' business.
 */
static constexpr int LOST = -1 << 16; /* no generation, as they begin anew some day */

template <int (*Look)(knote *, tty *)>
static int tty_event(knote *kn, long hint)
{
    const filter_guard guard(tty_lock, hint);
    auto tp = static_cast<tty *>(kn->kn_hook);

    if (kn->kn_hookid == tp->t_gen)
        return Look(kn, tp);
    // The first look after the close swaps in LOST and reports the note. Later notifications find
    // LOST there and report nothing, while a look with a hint of 0 still finds the end.
    const bool known = std::exchange(kn->kn_hookid, LOST) == LOST;
    kn->kn_kevent.data = 0;
    knote_set_eof(kn, 0);
    return hint == 0 || !known;
}

/* Has its line gone? */
static bool tell_end(knote *kn, const tty *tp) REQUIRES(tty_lock)
{
    if (ttyconnected(tp))
        knote_clear_eof(kn);
    else
        knote_set_eof(kn, 0);
    return !ttyconnected(tp);
}

static int look_at_input(knote *kn, tty *tp) REQUIRES(tty_lock)
{
    kn->kn_kevent.data = ttnread(tp);
    return tell_end(kn, tp) || kn->kn_kevent.data > 0;
}

static void tty_detach_writer(knote *kn)
{
    mutex_spin_guard guard(tty_lock);
    selremove_knote(&static_cast<tty *>(kn->kn_hook)->t_wsel, kn);
}

static int look_at_output(knote *kn, tty *tp) REQUIRES(tty_lock)
{
    // `data` is the room in the queue, but room alone does not make the note ready: the queue must
    // be down to its low mark.
    kn->kn_kevent.data = tp->t_outq.c_size - tp->t_outq.c_count;
    return tell_end(kn, tp) || takes_output(tp);
}

static constexpr filterops ttyread_filtops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_attach = nullptr,
    .f_detach = tty_detach_reader,
    .f_event = tty_event<look_at_input>,
    .f_touch = nullptr,
};
static constexpr filterops ttywrite_filtops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_attach = nullptr,
    .f_detach = tty_detach_writer,
    .f_event = tty_event<look_at_output>,
    .f_touch = nullptr,
};

int ttykqfilter(dev_t dev, knote *kn)
{
    tty *tp = cdev_tty(dev);
    selinfo *sip;

    if (!tp)
        return ENXIO;
    switch (kn->kn_kevent.filter) {
    case EVFILT_READ:
        sip = &tp->t_rsel;
        kn->kn_fop = &ttyread_filtops;
        break;
    case EVFILT_WRITE:
        sip = &tp->t_wsel;
        kn->kn_fop = &ttywrite_filtops;
        break;
    default:
        return EINVAL;
    }
    kn->kn_hook = tp;
    mutex_spin_guard guard(tty_lock);
    // Read under the same lock that records the note, so that a close cannot come between and
    // leave it with an old generation unnoticed.
    kn->kn_hookid = tp->t_gen;
    return selrecord_knote(sip, kn);
}
