/* What is asked of either side of a pseudo-terminal. */
#include "abi/ioctl.h"
#include "abi/errno.h"
#include "abi/signal.h"
#include "dev/pty/ptm.h"
#include "dev/pty/pty.h"
#include "io/descriptor/open_flags.h"
#include "io/tty/ldisc.h"
#include "kern/process/proc.h"

// The commands after which a master in packet mode is told to look at the modes again, if the
// slave has left the processing to it.
static bool sets_modes(std::uint32_t command)
{
    switch (command) {
    case TIOCSETA:
    case TIOCSETAW:
    case TIOCSETAF:
    case OTIOCSETP:
    case OTIOCSETN:
    case OTIOCSETC:
    case OTIOCSLTC:
    case OTIOCLSET:
    case OTIOCLBIC:
    case OTIOCLBIS:
        return true;
    default:
        return false;
    }
}

/* A number in place of an argument: 'u', and which command of the user it is. */
static bool is_user_command(std::uint32_t command)
{
    // The low byte is the number: 0x20007503 is command 3, and ptyioctl hands on the 3.
    return (command & ~0xffu) == 0x20007500;
}

static void tell_master(pt_softc *pti, std::uint8_t status) REQUIRES(tty_lock)
{
    // Bits add up until the master reads, so several events between two reads arrive as one status
    // byte.
    pti->pt_send |= status;
    wake_master_readers(pti);
}

static void set_external_processing(pt_softc *pti, bool on)
{
    std::uint32_t &lflag = pti->pt_tty->t_termios.c_lflag;
    mutex_spin_guard guard(tty_lock);

    // Told when the flag is switched on and also when it is taken away, but not when it was off
    // and stays off. The old value is needed for this, so the test comes before the change.
    if ((on || (lflag & EXTPROC)) && (pti->pt_flags & PF_PKT))
        tell_master(pti, TIOCPKT_IOCTL);
    lflag = on ? lflag | EXTPROC : lflag & ~EXTPROC;
}

/* Packets and user commands both use the first byte of a read. */
static int set_master_mode(pt_softc *pti, int flag, int excluded, bool on)
{
    mutex_spin_guard guard(tty_lock);

    // Only switching on can fail. Switching off is allowed whatever the other mode is.
    if (on && (pti->pt_flags & excluded))
        return EINVAL;
    pti->pt_flags = on ? pti->pt_flags | flag : pti->pt_flags & ~flag;
    return 0;
}

static int send_signal(tty *tp, int signal)
{
    // Valid are 1 to NSIG - 1.
    if (signal < 1 || signal >= NSIG)
        return EINVAL;
    mutex_spin_guard guard(tty_lock);
    if (!(tp->t_termios.c_lflag & NOFLSH))
        ttyflush(tp, FREAD | FWRITE);
    tp->t_state |= TS_SIGINFO;
    ttysig(tp, TTYSIG_PG1, signal);
    return 0;
}

static int foreground_group(tty *tp)
{
    mutex_guard guard(proc_lock);
    // 0 stands for no foreground group. The lock keeps the group from going away between the test
    // and the reading of its number.
    return tp->t_pgrp ? tp->t_pgrp->pg_id : 0;
}

/* What only the master may ask. */
static int control_master(dev_t dev, pt_softc *pti, std::uint32_t command, int *number, lwp *l)
{
    tty *tp = pti->pt_tty;

    switch (command) {
    case TIOCGRANTPT:
        return pty_grant(l, dev);
    case TIOCPKT:
        return set_master_mode(pti, PF_PKT, PF_UCNTL, *number != 0);
    case TIOCUCNTL:
        return set_master_mode(pti, PF_UCNTL, PF_PKT, *number != 0);
    case TIOCREMOTE: {
        // Cannot fail, as no mode is excluded. Both queues are emptied afterwards, because remote
        // blocks carry an end mark in the line queue and typed input does not.
        set_master_mode(pti, PF_REMOTE, 0, *number != 0);
        mutex_spin_guard guard(tty_lock);
        ttyflush(tp, FREAD | FWRITE);
        return 0;
    }
    case TIOCSIG:
        return send_signal(tp, *number);
    case FIONREAD: {
        mutex_spin_guard guard(tty_lock);
        *number = pty_output(pti);
        return 0;
    }
    case TIOCGPGRP:
        *number = foreground_group(tp);
        return 0;
    case TIOCSETD:
    case TIOCSETA:
    case TIOCSETAW:
    case TIOCSETAF:
    case OTIOCSETP:
    case OTIOCSETN: {
        /* Who would read the output waits here: it would never be out. */
        mutex_spin_guard guard(tty_lock);
        // Drops the output that is still queued, then lets the command take the common way.
        ndflush(&tp->t_outq, tp->t_outq.c_count);
        return EPASSTHROUGH;
    }
    default:
        return EPASSTHROUGH;
    }
}

/* Whether the slave still stops and starts output by ^S and ^Q. */
static void report_flow_control(pt_softc *pti)
{
    const termios &t = pti->pt_tty->t_termios;
    const bool stops = (t.c_iflag & IXON) && t.c_cc[VSTOP] == 0x13 && t.c_cc[VSTART] == 0x11;
    mutex_spin_guard guard(tty_lock);

    // PF_NOSTOP keeps what the master was told last, so that it hears of changes only. If ^S is
    // moved to another key, stops becomes false while the flag is clear: the flag is set and
    // TIOCPKT_NOSTOP is sent.
    if (stops == !(pti->pt_flags & PF_NOSTOP))
        return;
    pti->pt_flags ^= PF_NOSTOP;
    // A message not read yet may say the opposite. It is taken out first, so that one status byte
    // does not hold both.
    pti->pt_send &= ~(TIOCPKT_NOSTOP | TIOCPKT_DOSTOP);
    tell_master(pti, stops ? TIOCPKT_DOSTOP : TIOCPKT_NOSTOP);
}

static int user_command(pt_softc *pti, std::uint8_t number)
{
    // 0 in pt_ucntl means that nothing is waiting, so command 0 succeeds without being passed on.
    // A later number replaces one that has not been read.
    if (number == 0)
        return 0;
    mutex_spin_guard guard(tty_lock);
    pti->pt_ucntl = number;
    wake_master_readers(pti);
    return 0;
}

int ptyioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    pt_softc *pti = pty_of(dev);
    tty *tp = pti->pt_tty;
    auto number = static_cast<int *>(data);

    if (command == TIOCEXT) {
        set_external_processing(pti, *number != 0);
        return 0;
    }
    if (command == TIOCPTSNAME)
        return pty_names(l, dev, static_cast<ptmget *>(data));
    // Both sides come through here; the device table tells which one is asking.
    if (cdevsw_lookup(dev) == &ptc_cdevsw) {
        const int error = control_master(dev, pti, command, number, l);
        if (error != EPASSTHROUGH)
            return error;
    }

    // The line discipline is asked first, then the common terminal code. A user command is looked
    // for only when neither knows the command, and it then skips the reports below.
    int error = tp->t_ldisc->l_ioctl(tp, command, data, flags, l);
    if (error == EPASSTHROUGH)
        error = ttioctl(tp, command, data, flags, l);
    if (error == EPASSTHROUGH && (pti->pt_flags & PF_UCNTL) && is_user_command(command))
        return user_command(pti, command & 0xff);

    if ((tp->t_termios.c_lflag & EXTPROC) && (pti->pt_flags & PF_PKT) && sets_modes(command)) {
        mutex_spin_guard guard(tty_lock);
        tell_master(pti, TIOCPKT_IOCTL);
    }
    // Asked after every command that gets this far, since the control characters and flags may
    // have been changed by any of the layers above.
    report_flow_control(pti);
    /* What changes anything may have made room for both writers. */
    if (command & IOC_IN) {
        ptcwakeup(tp, FWRITE);
        mutex_spin_guard guard(tty_lock);
        ttypull(tp);
    }
    return error;
}
