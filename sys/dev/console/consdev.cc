/*
 * Passes the operations of the console device on to the real console or to the terminal that has
 * taken over its output. Opening a minor opens the real device's vnode and keeps it in a slot
 * until that minor is closed, under cn_lock. Reads, writes, polls and controls do not use that
 * vnode: each builds a console_target, which picks the device number and holds a redirecting
 * terminal until the operation is over. The redirection itself is the shared pointer constty,
 * which may change at any moment between operations.
 */
#include "dev/console/consdev.h"
#include "abi/errno.h"
#include "dev/switch/cons.h"
#include "io/tty/tty.h"
#include "kern/auth/kauth.h"
#include "kern/print/kprintf.h"
#include "kern/sync/pserialize.h"
#include "kern/thread/lwp.h"
#include "machine/atomic.h"
#include "vfs/vnode/vnode.h"
#include <utility>

static constexpr unsigned CONSOLE_MINORS = 2;

static constinit kmutex cn_lock = {};
static constinit vnode *cn_devvp[CONSOLE_MINORS] = {}; /* the console, opened by each minor */

static int cnopen(dev_t dev, int flags, int, lwp *)
{
    const unsigned unit = minor(dev);
    vnode *vp;

    // This check also keeps the index within cn_devvp.
    if (unit >= CONSOLE_MINORS)
        return ENODEV;
    mutex_guard guard(cn_lock);
    if (!cn_tab)
        return 0;
    if (cn_tab->cn_dev == NODEV)
        panic("cnopen: no console device");
    // Opening itself would come back here with cn_lock already held.
    if (cn_tab->cn_dev == dev)
        panic("cnopen: cn_tab->cn_dev == dev");
    // One vnode for each minor is enough, so further opens of it share the first one.
    if (cn_devvp[unit])
        return 0;

    if (int error = cdevvp(cn_tab->cn_dev, &vp)) {
        printf("cnopen: unable to get vnode reference\n");
        return error;
    }
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    const int error = VOP_OPEN(vp, flags, kauth_cred_get());
    VOP_UNLOCK(vp);
    // On success the slot takes over the reference from cdevvp(), and cnclose() gives it back. On
    // failure nobody else would, so it is dropped here.
    if (error == 0)
        cn_devvp[unit] = vp;
    else
        vrele(vp);
    return error;
}

static int cnclose(dev_t dev, int flags, int, lwp *)
{
    const unsigned unit = minor(dev);

    if (unit >= CONSOLE_MINORS)
        return ENODEV;
    mutex_guard guard(cn_lock);
    if (!cn_tab)
        return 0;
    // The slot is emptied first, so that the next open starts anew even if VOP_CLOSE() fails. It
    // is empty already if there was no console at the time of the open.
    vnode *vp = std::exchange(cn_devvp[unit], nullptr);
    if (!vp)
        return 0;
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    const int error = VOP_CLOSE(vp, flags, kauth_cred_get());
    VOP_UNLOCK(vp);
    vrele(vp);
    return error;
}

namespace
{

/* Where an operation goes, for as long as it takes. */
class console_target
{
public:
    console_target(dev_t dev, bool is_read)
    {
        const bool is_remote = cn_tab && cn_tab->cn_pri == CN_REMOTE;
        // Within this section the terminal found in constty can still be acquired. Once the
        // constructor returns, only the reference taken by tty_acquire() holds it.
        pserialize_read_guard guard;

        tty *redirect = constty;
        if (redirect && !(redirect->t_state & TS_ISOPEN)) {
            /* It was closed while it was made the console. */
            atomic_cas_ptr(&constty, redirect, nullptr);
            redirect = nullptr;
        }
        // A remote console is never redirected, and neither is any minor but 0. Those cases fall
        // through to the real device.
        if (redirect && minor(dev) == 0 && !is_remote) {
            error = 0; /* of a read: there is nothing */
            if (is_read)
                return;
            // Output, control and polling go to the terminal by its own device number. The
            // destructor releases it after the operation.
            tty_acquire(terminal_ = redirect);
            device = redirect->t_dev;
        } else if (cn_tab) {
            device = cn_tab->cn_dev;
        }
    }
    ~console_target()
    {
        if (terminal_)
            tty_release(terminal_);
    }
    console_target(const console_target &) = delete;
    console_target &operator=(const console_target &) = delete;

    explicit operator bool() const { return device != NODEV; }

    dev_t device = NODEV;
    int error = ENXIO; /* without a device */

private:
    tty *terminal_ = nullptr;
};

} // namespace

static int cnread(dev_t dev, uio *uio, int flags)
{
    const console_target to(dev, true);
    return to ? cdev_read(to.device, uio, flags) : to.error;
}

static int cnwrite(dev_t dev, uio *uio, int flags)
{
    const console_target to(dev, false);
    return to ? cdev_write(to.device, uio, flags) : to.error;
}

/* Whoever may take over the console ends a redirection. False: there is none. */
static bool end_redirection(lwp *l, int *error)
{
    mutex_guard guard(constty_lock);

    // With no redirection the caller passes TIOCCONS on like any other command.
    if (!constty)
        return false;
    *error = kauth_authorize_device_tty(l->l_cred, KAUTH_DEVICE_TTY_CONSOLE, constty);
    // If permission is refused the redirection stays, and the caller returns the error.
    if (*error == 0)
        constty = nullptr;
    return true;
}

static int cnioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    int error;
    // This must come before console_target is built, which would choose the very terminal that is
    // to lose the console. The value behind data is not looked at.
    if (command == TIOCCONS && end_redirection(l, &error))
        return error;
    const console_target to(dev, false);
    return to ? cdev_ioctl(to.device, command, data, flags, l) : to.error;
}

static int cnpoll(dev_t dev, int events, lwp *l)
{
    const console_target to(dev, false);
    // Poll answers with events and not with an error number, so a missing device is shown as a
    // hangup.
    return to ? cdev_poll(to.device, events, l) : int{POLLHUP};
}

static int cnkqfilter(dev_t dev, knote *kn)
{
    const console_target to(dev, false);
    return to ? cdev_kqfilter(to.device, kn) : to.error;
}

constinit const cdevsw cons_cdevsw = {
    .d_open = cnopen,
    .d_close = cnclose,
    .d_read = cnread,
    .d_write = cnwrite,
    .d_ioctl = cnioctl,
    .d_stop = nostop,
    .d_poll = cnpoll,
    .d_mmap = nommap,
    .d_kqfilter = cnkqfilter,
    .d_discard = no_entry,
    .d_flag = D_TTY | D_MPSAFE,
};

static int cons_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        mutex_init(&cn_lock, MUTEX_DEFAULT, IPL_NONE);
        return 0;
    case MODULE_CMD_FINI:
        return EBUSY; /* there is no system without a console */
    default:
        return ENOTTY;
    }
}

constinit const modinfo cons_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_DRIVER,
    .mi_modcmd = cons_modcmd,
    .mi_name = "cons",
    .mi_required = nullptr,
};
