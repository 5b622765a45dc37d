/* What programs ask of a terminal, whatever driver it has. */
#include "abi/errno.h"
#include "dev/switch/devsw.h"
#include "io/tty/impl.h"
#include "io/tty/ldisc.h"
#include "kern/auth/kauth.h"
#include "kern/hook/module.h"
#include "kern/print/kprintf.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode.h"
#include <utility>

constinit module_hook<int(tty *, unsigned long, void *, int, lwp *)> tty_ttioctl_60_hook = {};
constinit module_hook<int(tty *, unsigned long, void *, int, lwp *)> tty_ttioctl_43_hook = {};

/* Only the foreground may do these. */
static bool changes_terminal(std::uint32_t command)
{
    switch (command) {
    case TIOCSTAT:
    case TIOCSTI:
    case TIOCDRAIN:
    case TIOCSTART:
    case TIOCCBRK:
    case TIOCSBRK:
    case TIOCFLUSH:
    case TIOCSETD:
    case TIOCSWINSZ:
    case TIOCSLINED:
    case TIOCSETA:
    case TIOCSETAW:
    case TIOCSETAF:
    case TIOCSQSIZE:
    case OTIOCSETD:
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

static bool is_drivers_own(std::uint32_t command)
{
    switch (command) {
    case TIOCSFLAGS:
    case TIOCGFLAGS:
    case TIOCEXT:
    case TIOCUCNTL:
    case TIOCREMOTE:
    case TIOCMGET:
    case TIOCMBIC:
    case TIOCMBIS:
    case TIOCMSET:
    case TIOCPKT:
    case TIOCGRANTPT:
    case TIOCSIG:
    case TIOCCDTR:
    case TIOCSDTR:
    case TIOCCBRK:
    case TIOCSBRK:
    case TIOCPTSNAME:
        return true;
    default:
        return strchr("cKVWv", IOCGROUP(command)) && IOCGROUP(command) != '\0';
    }
}

static int wait_for_foreground(tty *tp, lwp *l)
{
    const proc *p = proc_of(l);
    mutex_spin_guard guard(tty_lock);

    while (isbackground(p, tp) && p->p_pgrp->pg_jobc > 0 && !(p->p_lflag & PL_PPWAIT) &&
           !sigismasked(l, SIGTTOU)) {
        if (int error = tty_signal_background(tp, SIGTTOU))
            return error;
    }
    return 0;
}

static int set_hardware(tty *tp, termios *t)
{
    if (tp->t_setmodes)
        if (int error = tp->t_setmodes(tp, t))
            return error;

    mutex_spin_guard guard(tty_lock);
    tp->t_termios.c_cflag = t->c_cflag;
    tp->t_termios.c_ispeed = t->c_ispeed;
    tp->t_termios.c_ospeed = t->c_ospeed;
    if (t->c_ospeed == 0)
        ttysig(tp, TTYSIG_LEADER, SIGHUP);
    ttsetwater(tp);
    return 0;
}

/* What was typed turns from lines into characters, or the other way round. */
static void change_canonical(tty *tp, bool canonical) REQUIRES(tty_lock)
{
    if (canonical) {
        tp->t_termios.c_lflag |= PENDIN;
    } else {
        catq(&tp->t_rawq, &tp->t_canq);
        std::swap(tp->t_rawq, tp->t_canq);
        tp->t_termios.c_lflag &= ~PENDIN;
    }
    ttwakeup(tp); /* what a sleeping reader waits for is another thing now */
}

static int set_modes(tty *tp, std::uint32_t command, termios *t)
{
    if (command != TIOCSETA)
        if (int error = ttywait(tp))
            return error;

    /* Without tty_lock: the driver may call the terminal's code for its part. */
    spl_guard level(IPL_VM);
    if (!(t->c_cflag & CIGNORE))
        if (int error = set_hardware(tp, t))
            return error;

    mutex_spin_guard guard(tty_lock);
    std::uint32_t &lflag = tp->t_termios.c_lflag;
    if (command == TIOCSETAF)
        ttyflush(tp, FREAD);
    else if ((t->c_lflag ^ lflag) & ICANON)
        change_canonical(tp, t->c_lflag & ICANON);
    tp->t_termios.c_iflag = t->c_iflag;
    tp->t_termios.c_oflag = t->c_oflag;
    lflag = (t->c_lflag & ~EXTPROC) | (lflag & (EXTPROC | PENDIN));
    memcpy(tp->t_termios.c_cc, t->c_cc, sizeof(t->c_cc));
    return 0;
}

/* Consumes the reference to the new discipline. */
static int set_discipline(tty *tp, ttyldisc *wanted, int flags)
{
    if (!wanted)
        return ENXIO;
    if (wanted == tp->t_ldisc) {
        ttyldisc_release(wanted);
        return 0;
    }
    tp->t_ldisc->l_close(tp, flags);
    if (int error = wanted->l_open(tp->t_dev, tp)) {
        tp->t_ldisc->l_open(tp->t_dev, tp);
        ttyldisc_release(wanted);
        return error;
    }
    {
        mutex_spin_guard guard(tty_lock);
        std::swap(tp->t_ldisc, wanted);
    }
    ttyldisc_release(wanted);
    return 0;
}

static int simulate_input(tty *tp, std::uint8_t c, int flags, lwp *l)
{
    if (int error = kauth_authorize_device_tty(l->l_cred, KAUTH_DEVICE_TTY_STI, tp)) {
        if (!(flags & FREAD))
            return EPERM;
        mutex_guard guard(proc_lock); /* the leader may be ending, and the terminal be closed */
        const proc *p = proc_of(l);
        if (!isctty(p, tp))
            return EACCES;
        const proc *leader = p->p_pgrp->pg_session->s_leader;
        if (!leader || l->l_cred != leader->p_cred)
            return error;
    }
    tp->t_ldisc->l_rint(c, tp);
    return 0;
}

static int redirect_console(tty *tp, bool on, lwp *l)
{
    mutex_guard guard(constty_lock);

    if (!on) {
        if (constty == tp)
            constty = nullptr;
        return 0;
    }
    tty *other = constty;
    const unsigned in_use = TS_ISOPEN | TS_CARR_ON;
    if (other && other != tp && (other->t_state & in_use) == in_use)
        return EBUSY;

    vnode *console;
    if (int error = namei_simple_kernel("/dev/console", NSM_FOLLOW_TRYEMULROOT, &console))
        return error;
    vn_lock(console, LK_EXCLUSIVE | LK_RETRY);
    const int error = VOP_ACCESS(console, VREAD, l->l_cred);
    vput(console);
    if (error != 0)
        return error;

    /* Nobody else sets it, but a terminal that is closed takes itself out. */
    KASSERT_TEXT(constty == other || constty == nullptr,
                 "atomic_load_relaxed(&constty) == ctp || atomic_load_relaxed(&constty) == NULL");
    membar_release();
    constty = tp;
    return 0;
}

static int print_status(tty *tp)
{
    char text[200];

    {
        mutex_guard guard(proc_lock);
        ttygetinfo(tp, false, text, sizeof(text));
    }
    mutex_spin_guard guard(tty_lock);
    ttyputinfo(tp, text);
    return 0;
}

static void set_window(tty *tp, const winsize &size)
{
    mutex_spin_guard guard(tty_lock);
    if (memcmp(&tp->t_winsize, &size, sizeof(size)) == 0)
        return;
    tp->t_winsize = size;
    ttysig(tp, TTYSIG_PG1, SIGWINCH);
}

static int set_queue_size(tty *tp, int wanted)
{
    int size;

    if (int error = tty_get_qsize(&size, wanted))
        return error;
    return size == tp->t_qsize ? 0 : tty_set_qsize(tp, size);
}

static void set_state(tty *tp, unsigned bit, bool on)
{
    mutex_spin_guard guard(tty_lock);
    tp->t_state = on ? tp->t_state | bit : tp->t_state & ~bit;
}

static void start_output(tty *tp)
{
    mutex_spin_guard guard(tty_lock);
    if (!(tp->t_state & TS_TTSTOP) && !(tp->t_termios.c_lflag & FLUSHO))
        return;
    tp->t_state &= ~TS_TTSTOP;
    tp->t_termios.c_lflag &= ~FLUSHO;
    ttstart(tp);
}

static void stop_output(tty *tp)
{
    mutex_spin_guard guard(tty_lock);
    if (tp->t_state & TS_TTSTOP)
        return;
    tp->t_state |= TS_TTSTOP;
    cdev_stop(tp, 0);
}

/* Numbers that the terminal tells. */
static int read_number(tty *tp, std::uint32_t command, int *number)
{
    mutex_spin_guard guard(tty_lock);

    switch (command) {
    case FIONREAD:
        *number = ttnread(tp);
        return 0;
    case FIONWRITE:
    case TIOCOUTQ:
        *number = tp->t_outq.c_count;
        return 0;
    case FIONSPACE:
        *number = tp->t_outq.c_size - tp->t_outq.c_count;
        return 0;
    case TIOCGETD:
        *number = tp->t_ldisc->l_no;
        return 0;
    case TIOCGQSIZE:
        *number = tp->t_qsize;
        return 0;
    default:
        return EPASSTHROUGH;
    }
}

/* Older programs' commands. */
static int ask_hooks(tty *tp, unsigned long command, void *data, int flags, lwp *l)
{
    module_autoload("compat_60", MODULE_CLASS_EXEC);
    int error = tty_ttioctl_60_hook.call(EPASSTHROUGH, tp, command, data, flags, l);
    if (error != EPASSTHROUGH)
        return error;
    module_autoload("compat_43", MODULE_CLASS_EXEC);
    return tty_ttioctl_43_hook.call(EPASSTHROUGH, tp, command, data, flags, l);
}

static int control(tty *tp, std::uint32_t command, void *data, int flags, lwp *l)
{
    auto number = static_cast<int *>(data);
    auto name = static_cast<char *>(data);

    switch (command) {
    case TIOCGETA:
        *static_cast<termios *>(data) = tp->t_termios;
        return 0;
    case TIOCSETA:
    case TIOCSETAW:
    case TIOCSETAF:
        return set_modes(tp, command, static_cast<termios *>(data));
    case TIOCGWINSZ:
        *static_cast<winsize *>(data) = tp->t_winsize;
        return 0;
    case TIOCSWINSZ:
        set_window(tp, *static_cast<winsize *>(data));
        return 0;
    case FIONBIO:
        return 0;
    case FIOASYNC:
        set_state(tp, TS_ASYNC, *number != 0);
        return 0;
    case TIOCEXCL:
    case TIOCNXCL:
        set_state(tp, TS_XCLUDE, command == TIOCEXCL);
        return 0;
    case TIOCHPCL: {
        mutex_spin_guard guard(tty_lock);
        tp->t_termios.c_cflag |= HUPCL;
        return 0;
    }
    case TIOCFLUSH: {
        mutex_spin_guard guard(tty_lock);
        ttyflush(tp, *number == 0 ? FREAD | FWRITE : *number & (FREAD | FWRITE));
        return 0;
    }
    case TIOCSETD:
        return set_discipline(tp, ttyldisc_lookup_bynum(*number), flags);
    case TIOCGLINED:
        memset(name, 0, TTLINEDNAMELEN);
        strlcpy(name, tp->t_ldisc->l_name, TTLINEDNAMELEN);
        return 0;
    case TIOCSLINED:
        name[TTLINEDNAMELEN - 1] = '\0';
        return set_discipline(tp, ttyldisc_lookup(name), flags);
    case TIOCSTI:
        return simulate_input(tp, *static_cast<std::uint8_t *>(data), flags, l);
    case TIOCDRAIN:
        return ttywait(tp);
    case TIOCSTART:
        start_output(tp);
        return 0;
    case TIOCSTOP:
        stop_output(tp);
        return 0;
    case TIOCCONS:
        return redirect_console(tp, *number != 0, l);
    case TIOCSTAT:
        return print_status(tp);
    case TIOCSQSIZE:
        return set_queue_size(tp, *number);
    default:
        break;
    }
    int error = read_number(tp, command, number);
    return error == EPASSTHROUGH ? tty_jobcontrol_ioctl(tp, command, data, l) : error;
}

int ttioctl(tty *tp, unsigned long command, void *data, int flags, lwp *l)
{
    KASSERT(l != NULL);
    if (changes_terminal(command))
        if (int error = wait_for_foreground(tp, l))
            return error;
    if (is_drivers_own(command))
        return EPASSTHROUGH;
    const int error = control(tp, command, data, flags, l);
    return error == EPASSTHROUGH ? ask_hooks(tp, command, data, flags, l) : error;
}
