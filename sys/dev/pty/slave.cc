/* The slave: a terminal like any other, but that its line is a program. */
#include "abi/errno.h"
#include "dev/pty/pty.h"
#include "io/tty/ldisc.h"
#include "kern/auth/kauth.h"
#include "kern/process/proc.h"
#include "kern/signal/pending.h"
#include "kern/thread/lwp.h"
#include "uvm/uio.h"
#include "vfs/vnode/vnode.h"
#include <utility>

// Carries the slave side of a pseudo-terminal: opens, reads, writes and polls go to the line
// discipline as long as tp->t_oproc is set, which stands for a master being there. In remote mode
// reads bypass the discipline and take whole blocks from t_canq. State changes travel the other
// way through the wake functions, which reach pollers and sleepers alike, and through pt_send,
// where stops, starts and flushes gather for the master. What both sides share is kept under
// tty_lock, and a close moves unread output to pt_last.
void wake_master_readers(pt_softc *pti)
{
    selnotify(&pti->pt_selr, 0, NOTE_SUBMIT);
    cv_broadcast(&pti->pt_tty->t_outcvf);
}

void wake_master_writers(pt_softc *pti)
{
    selnotify(&pti->pt_selw, 0, NOTE_SUBMIT);
    cv_broadcast(&pti->pt_tty->t_rawcvf);
}

// Takes tty_lock itself, so it must be called without it. The direction is the master's: FREAD
// wakes those who read there, FWRITE those who write.
void ptcwakeup(tty *tp, int direction)
{
    if (tp->t_dev == NODEV)
        return;
    pt_softc *pti = pty_of(tp->t_dev);
    KASSERT(pti != NULL);
    mutex_spin_guard guard(tty_lock);
    if (direction & FREAD)
        wake_master_readers(pti);
    if (direction & FWRITE)
        wake_master_writers(pti);
}

void ptsstart(tty *tp)
{
    pt_softc *pti = pty_of(tp->t_dev);

    // PF_STOPPED stays set here, so that the start is still reported once output really goes on.
    if (tp->t_state & TS_TTSTOP)
        return;
    if (pti->pt_flags & PF_STOPPED) {
        pti->pt_flags &= ~PF_STOPPED;
        // Assigned, not added: a STOP that the master has not yet fetched is replaced by the
        // START.
        pti->pt_send = TIOCPKT_START;
    }
    wake_master_readers(pti);
}

// Flags of 0 mean that output is halted; otherwise they name the queues being flushed.
void ptsstop(tty *tp, int flags)
{
    pt_softc *pti = pty_of(tp->t_dev);

    if (flags == 0) {
        pti->pt_flags |= PF_STOPPED;
        pti->pt_send |= TIOCPKT_STOP;
        flags = FREAD; /* which is to be told */
    } else {
        pti->pt_flags &= ~PF_STOPPED;
        // FREAD and FWRITE can go in as they are, because they have the same values as
        // TIOCPKT_FLUSHREAD and TIOCPKT_FLUSHWRITE.
        pti->pt_send |= flags & (FREAD | FWRITE);
        if (flags & FREAD)
            wake_master_writers(pti);
    }
    wake_master_readers(pti);
}

void pty_set_defaults(tty *tp)
{
    ttychars(tp);
    tp->t_termios.c_iflag = BRKINT | ICRNL | IXON | IXANY | IMAXBEL;
    tp->t_termios.c_oflag = OPOST | ONLCR;
    tp->t_termios.c_cflag = CREAD | CS8 | HUPCL;
    tp->t_termios.c_lflag = ECHO | ICANON | ISIG | IEXTEN | ECHOE | ECHOKE | ECHOCTL;
    tp->t_termios.c_ispeed = tp->t_termios.c_ospeed = B9600;
    // Zero rows and columns tell programs that the size is not known.
    tp->t_winsize = {};
    tp->t_flags = 0;
    ttsetwater(tp);
}

static int wait_for_master(tty *tp) LETS_GO(tty_lock)
{
    while (!(tp->t_state & TS_CARR_ON)) {
        // Counts this opener only while it sleeps; the count is taken back before the error is
        // looked at, so an interrupted open leaves none behind.
        tp->t_wopen++;
        const int error = ttysleep(tp, &tp->t_rawcv, true, 0);
        tp->t_wopen--;
        if (error != 0)
            return error;
    }
    return 0;
}

static int ptsopen(dev_t dev, int flags, int, lwp *l)
{
    if (int error = pty_check(minor(dev)))
        return error;
    tty *tp = ptytty(dev);
    // The first open needs no leave here; a further one does, and is told EBUSY if it is refused.
    if ((tp->t_state & TS_ISOPEN) &&
        kauth_authorize_device_tty(l->l_cred, KAUTH_DEVICE_TTY_OPEN, tp) != 0)
        return EBUSY;
    {
        mutex_spin_guard guard(tty_lock);
        if (!(tp->t_state & TS_ISOPEN)) {
            tp->t_dev = dev;
            // Without a master each first open sets the defaults and leaves pt_has_modes alone.
            // With one, the first open finds false, sets the defaults and marks it; a later reopen
            // finds true and keeps the modes.
            if (!tp->t_oproc || !std::exchange(pty_of(dev)->pt_has_modes, true))
                pty_set_defaults(tp);
        }
        // A master counts as carrier, so wait_for_master() then returns at once.
        if (tp->t_oproc)
            tp->t_state |= TS_CARR_ON;
        if (!(flags & FNONBLOCK))
            if (int error = wait_for_master(tp))
                return error;
    }
    const int error = tp->t_ldisc->l_open(dev, tp);
    // Done after the guard's block has ended, since ptcwakeup() takes tty_lock again.
    ptcwakeup(tp, FREAD | FWRITE);
    return error;
}

void shorten_queues(tty *tp)
{
    if (tp->t_qsize > tty_qsize)
        tty_set_qsize(tp, tty_qsize);
}

/*
 * What was put out belongs to the master, who reads it before he hears of the end. For what finds
 * no place here, the close waits as that of any terminal does: not long if nobody reads it.
 */
static void leave_output(pt_softc *pti)
{
    tty *tp = pti->pt_tty;
    // Both start empty so that the clean-up at the end fits every way through, whether or not the
    // swap took place.
    queue_charge charge = {};
    clist all = {};
    int size;
    {
        mutex_spin_guard guard(tty_lock);
        if (!tp->t_oproc || tp->t_outq.c_count == 0)
            return;
        size = 2 * tp->t_outq.c_size;
    }
    // Up to twice tty_qsize is not charged. A queue grown to 4 * tty_qsize asks for 8 * tty_qsize
    // and must be; if that is refused, the output stays where it is.
    if (size > 2 * tty_qsize && !tty_charge(&charge, size))
        return;
    // The allocation runs without tty_lock, so the master and the counts have to be looked at
    // again afterwards.
    if (clalloc_now(&all, size, 0)) {
        mutex_spin_guard guard(tty_lock);
        /* Without a master the next one would read it. What has no room stays in the queue. */
        if (tp->t_oproc && pti->pt_last.c_count + tp->t_outq.c_count <= all.c_size) {
            // What an earlier close left goes first, which keeps the output in the order it was
            // written.
            catq(&pti->pt_last, &all);
            catq(&tp->t_outq, &all);
            std::swap(pti->pt_last, all);
            std::swap(pti->pt_charge, charge);
        }
    }
    // After a swap this is the former buffer of pt_last, with its former charge; otherwise it is
    // the new one that was not used.
    clfree(&all);
    tty_uncharge(charge);
}

static int ptsclose(dev_t dev, int flags, int, lwp *)
{
    tty *tp = ptytty(dev);

    // Must come before l_close(), so that the discipline no longer finds the moved output in
    // t_outq.
    leave_output(pty_of(dev));
    int error = tp->t_ldisc->l_close(tp, flags);
    error |= ttyclose(tp);
    ptcwakeup(tp, FREAD | FWRITE);
    shorten_queues(tp);
    return error;
}

/* A background process is stopped, as in ttread(). */
static int wait_for_foreground(tty *tp) LETS_GO(tty_lock)
{
    lwp *l = curlwp;
    const proc *p = proc_of(l);

    while (isbackground(p, tp)) {
        // SIGTTIN would not help here: it is masked, or the group is orphaned and nobody would
        // continue it, or a vfork parent is waiting for this process.
        if (sigismasked(l, SIGTTIN) || p->p_pgrp->pg_jobc == 0 || (p->p_lflag & PL_PPWAIT))
            return EIO;
        if (int error = tty_signal_background(tp, SIGTTIN))
            return error;
    }
    return 0;
}

/* Until a block is there, or the master is gone: then there will be none. */
static int wait_for_block(tty *tp, int flags) LETS_GO(tty_lock)
{
    for (;;) {
        // Asked again after each sleep, as the foreground group may have changed meanwhile.
        if (int error = wait_for_foreground(tp))
            return error;
        if (tp->t_canq.c_count > 0 || !tp->t_oproc)
            return 0;
        if (flags & IO_NDELAY)
            return EWOULDBLOCK;
        if (int error = ttysleep(tp, &tp->t_cancv, true, 0))
            return error;
    }
}

/* One block, whose last character only marks its end. */
static int read_block(tty *tp, uio *uio, int flags)
{
    mutex_spin_guard guard(tty_lock);
    int error = wait_for_block(tp, flags);

    if (error != 0)
        return error;
    // With five characters and their marker queued, a read of three leaves three. The next takes
    // two and then the marker, which never reaches the reader.
    while (error == 0 && tp->t_canq.c_count > 1 && uio->uio_resid > 0) {
        const int c = getc(&tp->t_canq);
        // Copying to the reader may fault and sleep, which is not allowed under a spin lock. The
        // loop therefore checks the count anew each time.
        mutex_spin_exit(&tty_lock);
        error = ureadc(c, uio);
        mutex_spin_enter(&tty_lock);
    }
    if (tp->t_canq.c_count == 1)
        getc(&tp->t_canq);
    return error;
}

static int ptsread(dev_t dev, uio *uio, int flags)
{
    const pt_softc *pti = pty_of(dev);
    tty *tp = pti->pt_tty;
    int error = 0;

    if (pti->pt_flags & PF_REMOTE) {
        error = read_block(tp, uio, flags);
        // The master's writers are woken only when nothing of the block is left.
        if (read_unlocked(tp->t_canq).c_count > 0)
            return error;
    } else if (tp->t_oproc) {
        error = tp->t_ldisc->l_read(tp, uio, flags);
    }
    ptcwakeup(tp, FWRITE);
    return error;
}

static int ptswrite(dev_t dev, uio *uio, int flags)
{
    tty *tp = ptytty(dev);
    // Reading without a master gives an end of file, but writing fails with EIO.
    return tp->t_oproc ? tp->t_ldisc->l_write(tp, uio, flags) : EIO;
}

static int ptspoll(dev_t dev, int events, lwp *l)
{
    tty *tp = ptytty(dev);
    return tp->t_oproc ? tp->t_ldisc->l_poll(tp, events, l) : int{POLLHUP};
}

constinit const cdevsw pts_cdevsw = {
    .d_open = ptsopen,
    .d_close = ptsclose,
    .d_read = ptsread,
    .d_write = ptswrite,
    .d_ioctl = ptyioctl,
    .d_stop = ptsstop,
    .d_tty = ptytty,
    .d_poll = ptspoll,
    .d_mmap = nommap,
    .d_kqfilter = ttykqfilter,
    .d_discard = no_entry,
    .d_flag = D_TTY,
};
