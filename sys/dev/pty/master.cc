/* The master: the program that is the slave's line. */
#include "abi/errno.h"
#include "dev/pty/pty.h"
#include "io/tty/ldisc.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/signal/in_sleep.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"
#include "vfs/vnode/vnode.h"
#include <utility>

// Data passes through a buffer of this size on the stack, as the lock has to be let go for each
// copy to or from the user.
static constexpr std::size_t PIECE = 100;

/* One user could have all of them, and nobody could log in over the network any more. */
static constinit volatile unsigned open_masters = 0;

static int ptcopen(dev_t dev, int, int, lwp *l)
{
    if (int error = pty_check(minor(dev)))
        return error;
    pt_softc *pti = pty_of(dev);
    tty *tp = pti->pt_tty;
    {
        mutex_spin_guard guard(tty_lock);
        // A start routine in t_oproc marks the pseudo-terminal as taken. It is set below and
        // cleared by ptcclose, both under the lock, so a second master gets EIO.
        if (tp->t_oproc)
            return EIO;
        // The place is counted for the user and in open_masters. The user is kept in pt_user,
        // because ptcclose has to give the place back to the same one, whoever closes.
        pti->pt_user =
            uid_take_place(l->l_cred, &uidinfo::ui_ptycnt, &open_masters, pty_maxptys(0, 0));
        if (!pti->pt_user)
            return ENXIO;
        pti->pt_has_modes = !(tp->t_state & TS_ISOPEN);
        if (pti->pt_has_modes) { /* a slave that waits for its master has its own */
            tp->t_dev = dev;
            pty_set_defaults(tp);
        }
        tp->t_oproc = ptsstart;
    }
    tp->t_ldisc->l_modem(tp, 1);

    mutex_spin_guard guard(tty_lock);
    tp->t_termios.c_lflag &= ~EXTPROC;
    // Modes and pending messages of the previous master must not reach this one.
    pti->pt_flags = 0;
    pti->pt_send = pti->pt_ucntl = 0;
    return 0;
}

static int ptcclose(dev_t dev, int, int, lwp *)
{
    tty *tp = ptytty(dev);
    clist unread;
    queue_charge charge;

    tp->t_ldisc->l_modem(tp, 0);
    {
        mutex_spin_guard guard(tty_lock);
        // From here on another master may open this device, as soon as the lock is free.
        tp->t_oproc = nullptr;
        uid_give_place(pty_of(dev)->pt_user, &uidinfo::ui_ptycnt, &open_masters);
        tp->t_state &= ~TS_CARR_ON;
        // What is left is taken out under the lock and given back after it has been released,
        // further down.
        unread = std::exchange(pty_of(dev)->pt_last, {});
        charge = std::exchange(pty_of(dev)->pt_charge, {});
        if (tp->t_state & TS_ISOPEN)
            ttyflush(tp, FREAD | FWRITE); /* with CLOCAL nobody else has woken the slave's users */
        cv_broadcast(&tp->t_cancv);
    }
    tty_line_ends(tp, dev);
    clfree(&unread);
    tty_uncharge(charge);
    if (!(tp->t_state & TS_ISOPEN))
        shorten_queues(tp);
    return 0;
}

static bool is_dead(const tty *tp)
{
    return !(tp->t_state & TS_ISOPEN);
}

/* The slave may be closed meanwhile. What a program types for it can go on for ever. */
static int copy_unlocked(void *buffer, std::size_t size, uio *uio) LETS_GO(tty_lock)
{
    // Copying may fault and sleep, which is not allowed with a spin lock held. Whatever the caller
    // knew about the terminal has to be looked at again afterwards.
    mutex_spin_exit(&tty_lock);
    const int error = killed_at_preempt_point() ? EINTR : uiomove(buffer, size, uio);
    mutex_spin_enter(&tty_lock);
    return error;
}

/* A status byte, and what it announces. */
static int read_packet_status(pt_softc *pti, std::uint8_t status, uio *uio) LETS_GO(tty_lock)
{
    struct {
        std::uint8_t status;
        std::uint8_t modes[sizeof(termios)];
    } message;
    std::size_t size = 1;

    message.status = status;
    // The number of a user command comes through here as well and may have the same bit set, so
    // the mode is tested too.
    if ((pti->pt_flags & PF_PKT) && (status & TIOCPKT_IOCTL)) {
        memcpy(message.modes, &pti->pt_tty->t_termios, sizeof(message.modes));
        // The status byte and the modes follow each other without a gap. A reader with a smaller
        // buffer gets the beginning, at least the status byte.
        size = min(uio->uio_resid, sizeof(message));
    }
    return copy_unlocked(&message, size, uio);
}

static bool has_output(const tty *tp) REQUIRES(tty_lock)
{
    return tp->t_outq.c_count > 0 && !(tp->t_state & TS_TTSTOP);
}

static int pass_output(pt_softc *pti, clist *output, uio *uio) LETS_GO(tty_lock)
{
    std::uint8_t piece[PIECE];
    int error = 0;

    // In these modes a first byte of 0 says that output follows, in contrast to a status. A reader
    // that asked for a single byte gets just this 0, and the output stays queued.
    if (pti->pt_flags & (PF_PKT | PF_UCNTL)) {
        piece[0] = 0;
        error = copy_unlocked(piece, 1, uio);
    }
    while (error == 0 && uio->uio_resid > 0) {
        // The characters leave the queue before the lock is let go in the copy, so two readers do
        // not get the same ones.
        const int count = q_to_b(output, piece, min(uio->uio_resid, PIECE));
        if (count == 0)
            break;
        error = copy_unlocked(piece, count, uio);
    }
    ttypull(pti->pt_tty);
    return error;
}

static int ptcread(dev_t dev, uio *uio, int flags)
{
    pt_softc *pti = pty_of(dev);
    tty *tp = pti->pt_tty;

    if (uio->uio_resid == 0)
        return EINVAL;
    mutex_spin_guard guard(tty_lock);
    for (;;) {
        // What pt_last holds can be read even when the slave is closed, so this comes before the
        // test for a dead slave.
        if (pti->pt_last.c_count > 0)
            return pass_output(pti, &pti->pt_last, uio);
        if (!is_dead(tp)) {
            // A status goes before the output. The exchange clears it under the lock, so it is
            // delivered to one reader only.
            if ((pti->pt_flags & PF_PKT) && pti->pt_send != 0)
                return read_packet_status(pti, std::exchange(pti->pt_send, 0), uio);
            if ((pti->pt_flags & PF_UCNTL) && pti->pt_ucntl != 0)
                return read_packet_status(pti, std::exchange(pti->pt_ucntl, 0), uio);
            if (has_output(tp))
                return pass_output(pti, &tp->t_outq, uio);
        }
        // Without carrier nothing more is expected: the read ends with 0 bytes, the end of the
        // file. A slave that is closed while the carrier is still on is waited for.
        if (!(tp->t_state & TS_CARR_ON))
            return 0;
        if (flags & IO_NDELAY)
            return EWOULDBLOCK;
        if (int error = cv_wait_sig(&tp->t_outcvf, &tty_lock))
            return error;
    }
}

/* What a writer has handed over, and the slave has not taken yet. */
struct input {
    std::uint8_t chars[PIECE];
    // Points into chars of the same object, so a copy of this structure would point into the old
    // one.
    const std::uint8_t *at;
    // Already taken from the uio but not delivered; ptcwrite adds it back to uio_resid.
    int left;
    int delivered;
};

enum class step { done, block, failed };

static int fetch_input(const tty *tp, input &in, std::size_t limit, uio *uio) LETS_GO(tty_lock)
{
    // Called only when nothing is left in the buffer, which is overwritten from its start.
    const int size = min(uio->uio_resid, min(limit, PIECE));
    int error = copy_unlocked(in.chars, size, uio);
    // Either end may have been closed during the copy. The piece still counts as fetched, so that
    // ptcwrite can give it back.
    if (error == 0 && (is_dead(tp) || !tp->t_oproc))
        error = EIO;
    if (error == 0 || error == EIO) { /* given back if one of the ends is gone */
        in.at = in.chars;
        in.left = size;
    }
    return error;
}

/* But for the mark of its end. */
static int room_for_block(const tty *tp) REQUIRES(tty_lock)
{
    // With a t_qsize of 1024 an empty queue has room for 1023 characters, and the last place is
    // kept for the 0.
    return tp->t_qsize - 1 - tp->t_canq.c_count;
}

/* One block into the line queue, with a 0 to mark its end. */
static step write_remote(tty *tp, input &in, uio *uio, int *error) LETS_GO(tty_lock)
{
    // One block at a time: the slave has to take the previous one before the next goes in.
    if (tp->t_canq.c_count > 0)
        return step::block;
    // A block too long for the queue is cut. With a t_qsize of 1024, a write of 2000 bytes stores
    // ten pieces of 100 and one of 23, ends the block there, and leaves 977 bytes for the caller
    // to write again.
    while ((uio->uio_resid > 0 || in.left > 0) && room_for_block(tp) > 0) {
        if (in.left == 0 && (*error = fetch_input(tp, in, room_for_block(tp), uio)) != 0)
            return step::failed;
        const int fitting = max(0, min(in.left, room_for_block(tp))); /* which may be less by now */
        const int stored = fitting - b_to_q(in.at, fitting, &tp->t_canq);
        in.at += stored;
        in.left -= stored;
        in.delivered += stored;
    }
    // Also reached without any characters: an empty write puts the mark alone into the queue.
    putc(0, &tp->t_canq);
    ttwakeup(tp);
    cv_broadcast(&tp->t_cancv);
    return step::done;
}

/* How much the slave takes before it has to read. */
static int room_for_input(const tty *tp) REQUIRES(tty_lock)
{
    const bool canonical = tp->t_termios.c_lflag & ICANON;
    const int held = tp->t_rawq.c_count + tp->t_canq.c_count;
    // In canonical mode one place is held back. With a t_qsize of 1024 and 1023 characters in the
    // raw queue the room is 0, and the rule below still grants 1 if no finished line is waiting.
    const int room = tp->t_qsize - (canonical ? 1 : 0) - held;

    if (room > 0)
        return room;
    /* A line that is too long can still be ended, or erased. */
    return canonical && tp->t_canq.c_count == 0 ? 1 : 0;
}

static step write_typed(tty *tp, input &in, uio *uio, int *error) LETS_GO(tty_lock)
{
    while (uio->uio_resid > 0 || in.left > 0) {
        if (in.left == 0 && (*error = fetch_input(tp, in, PIECE, uio)) != 0)
            return step::failed;
        // The terminal could be closed and opened again while the lock is free. Comparing the
        // generation finds that out where TS_ISOPEN alone would look unchanged.
        const std::int16_t generation = tp->t_gen;
        unsigned since = getticks();
        while (in.left > 0) {
            /*
             * A character can have a long line shown again, and others want to run meanwhile. Usual
             * text takes no tick, so that nobody else's gets in between.
             */
            if (getticks() - since > 1) {
                mutex_spin_exit(&tty_lock);
                preempt_point();
                mutex_spin_enter(&tty_lock);
                if (tp->t_gen != generation || !tp->t_oproc) { /* an end was closed meanwhile */
                    *error = EIO;
                    return step::failed;
                }
                since = getticks();
            }
            const int room = room_for_input(tp);
            if (room == 0) {
                // The queue is full, so a reader of the slave is woken before this writer goes to
                // sleep; it is the one who makes room.
                cv_broadcast(&tp->t_rawcv);
                return step::block;
            }
            int taken = 0;
            // A discipline may take a whole run of characters with the lock held. If it has no
            // such function or takes none, a single character goes the slow way, so the loop
            // always gets on.
            if (in.left > 1 && tp->t_ldisc->l_rint_run)
                taken = tp->t_ldisc->l_rint_run(tp, in.at, min(in.left, room));
            if (taken == 0) {
                const std::uint8_t c = *in.at;
                // l_rint is called without the lock, unlike l_rint_run. The character was read
                // before, while the lock was still held.
                mutex_spin_exit(&tty_lock);
                tp->t_ldisc->l_rint(c, tp);
                mutex_spin_enter(&tty_lock);
                taken = 1;
            }
            in.at += taken;
            in.left -= taken;
            in.delivered += taken;
        }
    }
    return step::done;
}

static int ptcwrite(dev_t dev, uio *uio, int flags)
{
    pt_softc *pti = pty_of(dev);
    tty *tp = pti->pt_tty;
    input in;
    int error = 0;

    // With left at 0 the first step fetches a piece, which also sets at. Both survive a sleep, so
    // a piece delivered in part is continued and not fetched again.
    in.left = in.delivered = 0;
    mutex_spin_guard guard(tty_lock);
    for (;;) {
        step next = step::block;
        // While the slave is closed but the carrier is on, the writer blocks as it would for a
        // full queue.
        if (!is_dead(tp))
            next = pti->pt_flags & PF_REMOTE ? write_remote(tp, in, uio, &error)
                                             : write_typed(tp, in, uio, &error);
        if (next != step::block)
            break;
        if (!(tp->t_state & TS_CARR_ON))
            error = EIO;
        else if (flags & IO_NDELAY)
            error = in.delivered > 0 ? 0 : EWOULDBLOCK;
        else if ((error = cv_wait_sig(&tp->t_rawcvf, &tty_lock)) == 0)
            continue;
        break;
    }
    // Of 250 bytes with 180 delivered, two pieces were fetched: 50 are still in the uio and 20 in
    // the buffer. The sum of 70 makes the write count 180.
    uio->uio_resid += in.left;
    return error;
}

/* Waiting for the master. */

static bool has_status(const pt_softc *pti) REQUIRES(tty_lock)
{
    return ((pti->pt_flags & PF_PKT) && pti->pt_send != 0) ||
           ((pti->pt_flags & PF_UCNTL) && pti->pt_ucntl != 0);
}

static bool is_readable(const pt_softc *pti) REQUIRES(tty_lock)
{
    // Has to agree with the order of tests in ptcread, or a poll would promise data for which the
    // read then blocks.
    return pti->pt_last.c_count > 0 ||
           (!is_dead(pti->pt_tty) && (has_output(pti->pt_tty) || has_status(pti)));
}

static bool is_writable(const pt_softc *pti) REQUIRES(tty_lock)
{
    const tty *tp = pti->pt_tty;

    if (is_dead(tp))
        return false;
    if (pti->pt_flags & PF_REMOTE)
        return tp->t_canq.c_count == 0;
    // With a t_qsize of 1024 this holds up to 1021 waiting characters. Beyond that a canonical
    // slave without a finished line still takes input, as in room_for_input.
    return tp->t_rawq.c_count + tp->t_canq.c_count < tp->t_qsize - 2 ||
           (tp->t_canq.c_count == 0 && (tp->t_termios.c_lflag & ICANON));
}

static int ptcpoll(dev_t dev, int events, lwp *l)
{
    pt_softc *pti = pty_of(dev);
    // Held from the tests until the caller is recorded, so that a wakeup cannot fall in between
    // and be lost.
    mutex_spin_guard guard(tty_lock);
    int ready = 0;

    if (is_readable(pti))
        ready |= events & (POLLIN | POLLRDNORM);
    if (is_writable(pti))
        ready |= events & POLLOUT;
    // Reported whether it was asked for or not, as poll demands.
    if (!(pti->pt_tty->t_state & TS_CARR_ON))
        ready |= POLLHUP;
    if (ready != 0)
        return ready;
    if (events & (POLLIN | POLLRDNORM | POLLHUP))
        selrecord(l, &pti->pt_selr);
    if (events & POLLOUT)
        selrecord(l, &pti->pt_selw);
    return 0;
}

static pt_softc *pty_of(const knote *kn)
{
    return static_cast<pt_softc *>(kn->kn_hook);
}

static void ptc_detach_reader(knote *kn)
{
    mutex_spin_guard guard(tty_lock);
    selremove_knote(&pty_of(kn)->pt_selr, kn);
}

static bool tell_end(knote *kn, const pt_softc *pti) REQUIRES(tty_lock)
{
    const bool ended = !(pti->pt_tty->t_state & TS_CARR_ON);

    // The mark is also taken back, since the carrier may return while the knote stays attached.
    if (ended)
        knote_set_eof(kn, 0);
    else
        knote_clear_eof(kn);
    return ended;
}

static int ptc_output_event(knote *kn, long hint)
{
    const filter_guard guard(tty_lock, hint);
    const pt_softc *pti = pty_of(kn);

    kn->kn_kevent.data = 0;
    // A waiting status counts as one byte, so the event fires for it even when there is no output.
    if (is_readable(pti))
        kn->kn_kevent.data = pty_output(pti) + has_status(pti);
    return tell_end(kn, pti) || kn->kn_kevent.data > 0;
}

static void ptc_detach_writer(knote *kn)
{
    mutex_spin_guard guard(tty_lock);
    selremove_knote(&pty_of(kn)->pt_selw, kn);
}

static int ptc_input_event(knote *kn, long hint)
{
    const filter_guard guard(tty_lock, hint);
    const pt_softc *pti = pty_of(kn);
    const tty *tp = pti->pt_tty;

    // In remote mode the whole size of the line queue is reported, and what it holds is not
    // subtracted. Whether a write may go on is decided by is_writable, not by this number.
    kn->kn_kevent.data = tp->t_canq.c_size;
    if (!(pti->pt_flags & PF_REMOTE))
        kn->kn_kevent.data -= tp->t_rawq.c_count + tp->t_canq.c_count;
    return tell_end(kn, pti) || is_writable(pti);
}

// No attach function, because ptckqfilter does that work itself when it picks this table.
static constexpr filterops ptcread_filtops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_attach = nullptr,
    .f_detach = ptc_detach_reader,
    .f_event = ptc_output_event,
    .f_touch = nullptr,
};
static constexpr filterops ptcwrite_filtops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_attach = nullptr,
    .f_detach = ptc_detach_writer,
    .f_event = ptc_input_event,
    .f_touch = nullptr,
};

static int ptckqfilter(dev_t dev, knote *kn)
{
    pt_softc *pti = pty_of(dev);
    selinfo *sip;

    switch (kn->kn_kevent.filter) {
    case EVFILT_READ:
        sip = &pti->pt_selr;
        kn->kn_fop = &ptcread_filtops;
        break;
    case EVFILT_WRITE:
        sip = &pti->pt_selw;
        kn->kn_fop = &ptcwrite_filtops;
        break;
    default:
        return EINVAL;
    }
    // Must be set before the knote is recorded: from then on the event functions may be called,
    // and they find the terminal through it.
    kn->kn_hook = pti;
    mutex_spin_guard guard(tty_lock);
    return selrecord_knote(sip, kn);
}

// The address of this table is what ptyioctl compares with to recognise the master.
constinit const cdevsw ptc_cdevsw = {
    .d_open = ptcopen,
    .d_close = ptcclose,
    .d_read = ptcread,
    .d_write = ptcwrite,
    .d_ioctl = ptyioctl,
    .d_stop = nostop,
    .d_tty = ptytty,
    .d_poll = ptcpoll,
    .d_mmap = nommap,
    .d_kqfilter = ptckqfilter,
    .d_discard = no_entry,
    .d_flag = D_TTY,
};
