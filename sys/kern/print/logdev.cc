/* Who reads the message buffer, and how readers learn of new text. */
#include "abi/errno.h"
#include "abi/ioctl.h"
#include "abi/signal.h"
#include "dev/switch/devsw.h"
#include "io/descriptor/file.h"
#include "io/descriptor/select.h"
#include "kern/base/system.h"
#include "kern/print/msgbuf.h"
#include "kern/process/proc.h"
#include "kern/sched/softint.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/head.h"
#include "lib/libkern/minmax.h"
#include "uvm/uio.h"
#include "vfs/vnode/vnode.h"

/*
 * At the highest level, because any interrupt handler may print, also one that
 * interrupted a reader.
 */
constinit kmutex log_lock{};
constinit kcondvar log_cv{};
// Set while the device is open. Besides keeping a second opener out, it stops vlog() and addlog()
// from copying records to the console and lets logwakeup() do its work.
constinit int log_open = 0;

static constinit pid_t log_pgid = 0; /* who gets SIGIO; a group is negative, 0 is nobody */
static constinit bool log_async = false;
static constinit void *log_sih = nullptr;
static constinit selinfo log_selp = {};

enum : int {
    KERN_MSGBUFSIZE = 31,
    KERN_MSGBUF = 53,
};

static std::int32_t write_position()
{
    mutex_spin_guard guard(log_lock);
    return msgbufp->mb_write;
}

/* The whole ring, oldest text first; what is unread stays unread. */
static int copy_ring(const sysctl_request *r, std::size_t size)
{
    user_ptr<char> to = r->oldp;
    std::size_t ring = msgbufp->mb_size;
    // The write position is where the oldest text stands. With a ring of 100 and a position of 30,
    // bytes 30 to 99 go out first, then 0 to 29. The lock is not held while copying, so text
    // printed meanwhile may show up in the copy.
    std::size_t from = write_position();

    while (size > 0) {
        std::size_t piece = size < ring - from ? size : ring - from;
        if (int error = sysctl_copyout(r->l, msgbufp->mb_text + from, to, piece))
            return error;
        to += piece;
        size -= piece;
        from = 0;
    }
    return 0;
}

static int sysctl_msgbuf(const sysctl_request *r, const sysctlnode *node)
{
    if (!msgbuf_usable())
        return ENXIO;
    if (node->sysctl_num == KERN_MSGBUFSIZE)
        return sysctl_lookup_in(r, node, msgbufp->mb_size);
    if (r->newp)
        return EPERM;

    std::size_t size = msgbufp->mb_size;
    // Without a buffer the caller only asks for the size.
    if (!r->oldp) {
        *r->oldlenp = size;
        return 0;
    }
    // A buffer that is too small gets the oldest part and no error.
    if (size > *r->oldlenp)
        size = *r->oldlenp;
    *r->oldlenp = size;
    const tree_unlocked open;
    return copy_ring(r, size);
}

/* Whoever prints may hold locks that no signal can be sent under. */
static void logsoftintr(void *)
{
    // The log may have been closed after logwakeup() scheduled this, and logclose() leaves 0 here.
    if (log_pgid != 0)
        fownsignal(log_pgid, SIGIO, 0, 0, nullptr);
}

void loginit()
{
    static constexpr sysctl_item items[] = {
        {.number = KERN_MSGBUFSIZE,
         .name = "msgbufsize",
         .type = CTLTYPE_INT,
         .handler = sysctl_msgbuf},
        {.number = KERN_MSGBUF, .name = "msgbuf", .type = CTLTYPE_INT, .handler = sysctl_msgbuf},
    };

    mutex_init(&log_lock, MUTEX_DEFAULT, IPL_HIGH);
    cv_init(&log_cv, "klog");
    selinit(&log_selp);
    log_sih = softint_establish(SOFTINT_CLOCK | SOFTINT_MPSAFE, logsoftintr, nullptr);
    sysctl_create_items(CTL_KERN, items);
}

void logwakeup()
{
    // Without an open device there is nobody to tell; this also keeps calls that come before
    // loginit() away from a lock that is not ready.
    if (cold || !log_open)
        return;
    mutex_spin_guard guard(log_lock);
    // Holding log_lock here and where readers check for text closes the gap between a look at an
    // empty buffer and going to wait. NOTE_SUBMIT reaches filt_logread() as its hint, by which
    // filter_guard learns that the lock is already held.
    selnotify(&log_selp, 0, NOTE_SUBMIT);
    if (log_async)
        softint_schedule(log_sih);
    cv_broadcast(&log_cv);
}

int logopen(dev_t, int, int, lwp *l)
{
    mutex_spin_guard guard(log_lock);

    if (log_open)
        return EBUSY;
    if (!msgbuf_usable())
        return ENXIO;
    log_open = 1;
    // The opener is the default receiver of SIGIO, but gets none until FIOASYNC sets log_async.
    log_pgid = proc_of(l)->p_pid;
    return 0;
}

int logclose(dev_t, int, int, lwp *)
{
    mutex_spin_guard guard(log_lock);

    log_pgid = 0;
    log_open = 0;
    log_async = false;
    return 0;
}

static int wait_for_text(int flags)
{
    mutex_spin_guard guard(log_lock);

    // Looks again after each wakeup, since another reader may have taken the text first;
    // cv_wait_sig() lets go of the lock while it sleeps.
    while (msgbuf_unread() == 0) {
        if (flags & IO_NDELAY)
            return EWOULDBLOCK;
        if (int error = cv_wait_sig(&log_cv, &log_lock))
            return error;
    }
    return 0;
}

int logread(dev_t, uio *to, int flags)
{
    char piece[128]; /* the ring moves on while the reader's memory is paged in */

    int error = wait_for_text(flags);
    // Waits only for the first text, then takes what there is, in pieces of at most 128 bytes, and
    // returns short when it runs out.
    while (!error && to->uio_resid > 0) {
        mutex_spin_enter(&log_lock);
        const std::size_t size = msgbuf_take(piece, min(sizeof(piece), to->uio_resid));
        // uiomove() may sleep for a page of the reader's memory, which is not allowed under a spin
        // lock.
        mutex_spin_exit(&log_lock);
        if (size == 0)
            break;
        error = uiomove(piece, size, to);
    }
    return error;
}

int logioctl(dev_t, unsigned long command, void *data, int, lwp *)
{
    int *value = static_cast<int *>(data);

    switch (command) {
    case FIONREAD: {
        mutex_spin_guard guard(log_lock);
        *value = int(msgbuf_unread());
        return 0;
    }
    case FIONBIO:
        return 0; /* each read says for itself whether it waits */
    case FIOASYNC:
        log_async = *value != 0;
        return 0;
    case FIOGETOWN:
    case TIOCGPGRP:
        return fgetown(log_pgid, command, data);
    case FIOSETOWN:
    case TIOCSPGRP:
        return fsetown(&log_pgid, command, data);
    default:
        return EPASSTHROUGH;
    }
}

int logpoll(dev_t, int events, lwp *l)
{
    mutex_spin_guard guard(log_lock);

    events &= POLLIN | POLLRDNORM;
    if (events == 0 || msgbuf_unread() > 0)
        return events;
    // Recorded under the lock that logwakeup() needs for selnotify(), so text that comes after the
    // check above still wakes the poller.
    selrecord(l, &log_selp);
    return 0;
}

static void filt_logrdetach(knote *kn)
{
    mutex_spin_guard guard(log_lock);
    selremove_knote(&log_selp, kn);
}

static int filt_logread(knote *kn, long hint)
{
    const filter_guard guard(log_lock, hint);
    const std::size_t unread = msgbuf_unread();

    if (unread > 0)
        kn->kn_kevent.data = unread;
    return unread > 0;
}

static constexpr filterops logread_filtops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_detach = filt_logrdetach,
    .f_event = filt_logread,
};

int logkqfilter(dev_t, knote *kn)
{
    if (kn->kn_kevent.filter != EVFILT_READ)
        return EINVAL;
    mutex_spin_guard guard(log_lock);
    kn->kn_fop = &logread_filtops;
    return selrecord_knote(&log_selp, kn);
}

constinit const cdevsw log_cdevsw = {
    .d_open = logopen,
    .d_close = logclose,
    .d_read = logread,
    .d_write = no_entry,
    .d_ioctl = logioctl,
    .d_stop = nostop,
    .d_poll = logpoll,
    .d_mmap = nommap,
    .d_kqfilter = logkqfilter,
    .d_discard = no_entry,
    .d_flag = D_OTHER | D_MPSAFE,
};
