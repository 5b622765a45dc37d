/*
 * /dev/tty: each process finds its own controlling terminal behind it. Each open of it is a file
 * of its own, and while that lasts the terminal counts as open, too.
 */
#include "io/tty/ctty.h"
#include "abi/errno.h"
#include "abi/fcntl.h"
#include "abi/stat.h"
#include "dev/switch/number.h"
#include "io/descriptor/filedesc.h"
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
        // Held until the reference is taken: the flag, the group and the session's vnode must not
        // change between the look and vref().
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

// The terminal is that of the calling process at this moment, not the one in f_data. A descriptor
// that reaches a process of another session reads from that session's terminal.
static int cttyread(file *fp, off_t *, uio *uio, kauth_cred *, int)
{
    const controlling_terminal vp;

    if (!vp)
        return EIO;
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    const int error = VOP_READ(vp, uio, fp->f_flag & FNONBLOCK ? int{IO_NDELAY} : 0, NOCRED);
    VOP_UNLOCK(vp);
    return error;
}

static int cttywrite(file *fp, off_t *, uio *uio, kauth_cred *, int)
{
    const controlling_terminal vp;

    if (!vp)
        return EIO;
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    const int error = VOP_WRITE(vp, uio, fp->f_flag & FNONBLOCK ? int{IO_NDELAY} : 0, NOCRED);
    VOP_UNLOCK(vp);
    return error;
}

/* A process gives up its terminal; the session's leader cannot. */
static int leave_terminal(proc *p)
{
    // The constructor above reads the flag under the same lock. The session keeps its s_ttyvp, so
    // its other processes still find the terminal.
    mutex_guard guard(proc_lock);
    if (p->p_pgrp->pg_session->s_leader == p)
        return EINVAL;
    p->p_lflag &= ~PL_CONTROLT;
    return 0;
}

// Two commands stop here instead of going to the terminal; TIOCNOTTY changes the process, not the
// device. Without a terminal even these give EIO, since that is tested first.
static int cttyioctl(file *fp, unsigned long command, void *data)
{
    const controlling_terminal vp;

    if (!vp)
        return EIO;
    if (command == TIOCSCTTY)
        return EINVAL;
    if (command == TIOCNOTTY)
        return leave_terminal(curproc());
    return VOP_IOCTL(vp, command, data, fp->f_flag, NOCRED);
}

// Without a terminal the file counts as ready: the caller goes on to read and gets EIO there,
// instead of sleeping for input that cannot come.
static int cttypoll(file *, int events)
{
    const controlling_terminal vp;
    return vp ? VOP_POLL(vp, events) : seltrue(NODEV, events, curlwp);
}

static int cttykqfilter(file *, knote *kn)
{
    const controlling_terminal vp;
    return vp ? VOP_KQFILTER(vp, kn) : EPERM;
}

// Describes /dev/tty itself and not the terminal behind it, so it works for a process that has
// none. The owner is whoever opened the file.
static int cttystat(file *fp, struct stat *st)
{
    *st = {.st_dev = NODEV,
           .st_mode = S_IFCHR | 0666,
           .st_nlink = 1,
           .st_uid = kauth_cred_geteuid(fp->f_cred),
           .st_gid = kauth_cred_getegid(fp->f_cred),
           .st_rdev = makedev(cdevsw_lookup_major(&ctty_cdevsw), 0),
           .st_blksize = 65536};
    return 0;
}

// Takes the vnode stored by cttyopen(), not the caller's present terminal, which may be another by
// now or none: the close must meet the vnode that was opened. vput() unlocks it and drops the
// file's reference.
static int cttyclose(file *fp)
{
    auto *vp = static_cast<vnode *>(fp->f_data);

    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    const int error = VOP_CLOSE(vp, int(fp->f_flag), fp->f_cred);
    vput(vp);
    return error;
}

static constinit const fileops ctty_fileops = {
    .fo_name = "ctty",
    .fo_read = cttyread,
    .fo_write = cttywrite,
    .fo_ioctl = cttyioctl,
    .fo_fcntl = fnullop_fcntl,
    .fo_poll = cttypoll,
    .fo_stat = cttystat,
    .fo_close = cttyclose,
    .fo_kqfilter = cttykqfilter,
    .fo_restart = fnullop_restart,
};

static int cttyopen(dev_t, int flags, int, lwp *)
{
    const controlling_terminal vp;

    if (!vp)
        return ENXIO;
    file *fp;
    int fd;
    // The file comes before VOP_OPEN, so that a lack of descriptors leaves no opened terminal to
    // close again. If the open fails, fd_abort() gives the file back.
    if (int error = fd_allocfile(&fp, &fd))
        return error;
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    const int error = VOP_OPEN(vp, flags, NOCRED);
    VOP_UNLOCK(vp);
    if (error) {
        fd_abort(curproc(), fp, fd);
        return error;
    }
    // The guard's own reference ends with this function; this one belongs to the file until
    // cttyclose().
    vref(vp);
    return fd_clone(fp, fd, flags, &ctty_fileops, static_cast<vnode *>(vp));
}

constinit const cdevsw ctty_cdevsw = cloning_cdevsw(cttyopen, D_TTY);
