/* /dev/tty: each process finds its own controlling terminal behind it. */
#include "io/tty/ctty.h"
#include "abi/errno.h"
#include "io/tty/tty.h"
#include "kern/auth/cred.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "vfs/vnode/vnode.h"

namespace
{

/* The caller's terminal, which cannot go while this lives; null: it has none. */
class controlling_terminal
{
public:
    controlling_terminal()
    {
        mutex_guard guard(proc_lock);
        const proc *p = curproc();
        vp_ = p->p_lflag & PL_CONTROLT ? p->p_pgrp->pg_session->s_ttyvp : nullptr;
        if (vp_)
            vref(vp_);
    }
    ~controlling_terminal()
    {
        if (vp_)
            vrele(vp_);
    }
    controlling_terminal(const controlling_terminal &) = delete;
    controlling_terminal &operator=(const controlling_terminal &) = delete;

    operator vnode *() const { return vp_; }

private:
    vnode *vp_;
};

} // namespace

static int cttyopen(dev_t, int flags, int, lwp *)
{
    const controlling_terminal vp;

    if (!vp)
        return ENXIO;
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    const int error = VOP_OPEN(vp, flags, NOCRED);
    VOP_UNLOCK(vp);
    return error;
}

static int cttyread(dev_t, uio *uio, int flags)
{
    const controlling_terminal vp;

    if (!vp)
        return EIO;
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    const int error = VOP_READ(vp, uio, flags, NOCRED);
    VOP_UNLOCK(vp);
    return error;
}

static int cttywrite(dev_t, uio *uio, int flags)
{
    const controlling_terminal vp;

    if (!vp)
        return EIO;
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    const int error = VOP_WRITE(vp, uio, flags, NOCRED);
    VOP_UNLOCK(vp);
    return error;
}

/* A process gives up its terminal; the session's leader cannot. */
static int leave_terminal(proc *p)
{
    mutex_guard guard(proc_lock);
    if (p->p_pgrp->pg_session->s_leader == p)
        return EINVAL;
    p->p_lflag &= ~PL_CONTROLT;
    return 0;
}

static int cttyioctl(dev_t, unsigned long command, void *data, int flags, lwp *l)
{
    const controlling_terminal vp;

    if (!vp)
        return EIO;
    if (command == TIOCSCTTY)
        return EINVAL;
    if (command == TIOCNOTTY)
        return leave_terminal(proc_of(l));
    return VOP_IOCTL(vp, command, data, flags, NOCRED);
}

static int cttypoll(dev_t dev, int events, lwp *l)
{
    const controlling_terminal vp;
    return vp ? VOP_POLL(vp, events) : seltrue(dev, events, l);
}

static int cttykqfilter(dev_t, knote *kn)
{
    const controlling_terminal vp;
    return vp ? VOP_KQFILTER(vp, kn) : EPERM;
}

constinit const cdevsw ctty_cdevsw = {
    .d_open = cttyopen,
    .d_close = null_entry,
    .d_read = cttyread,
    .d_write = cttywrite,
    .d_ioctl = cttyioctl,
    .d_stop = nostop,
    .d_poll = cttypoll,
    .d_mmap = nommap,
    .d_kqfilter = cttykqfilter,
    .d_discard = no_entry,
    .d_flag = D_TTY,
};
