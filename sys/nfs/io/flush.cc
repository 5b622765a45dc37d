/* What is cached of a file, and how it goes when the server has something else. */
#include "abi/errno.h"
#include "kern/base/vm_param.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "nfs/io/io.h"
#include "nfs/node/attributes.h"
#include "nfs/rpc/transport.h"
#include <utility>

namespace
{
/* One thread at a time flushes a file. */
class flush
{
public:
    flush(vnode *vp, lwp *l, bool interruptible)
        : vp_(vp), np_(VTONFS(vp)), nmp_(VFSTONFS(vp->v_mount)), l_(l),
          interruptible_(interruptible && nmp_->nm_flag & NFSMNT_INTR)
    {
        if (interruptible_)
            timeout_ = 2 * hz;
        else if (nmp_->nm_flag & NFSMNT_SOFTMNT)
            timeout_ = nmp_->nm_maxtries * nmp_->nm_timeout;
    }

    int begin();
    int run(int flags, kauth_cred *);

private:
    bool is_interrupted() const { return nfs_sigintr(nmp_, nullptr, l_) != 0; }
    void finish(int first_error, int error);

    vnode *vp_;
    nfsnode *np_;
    nfsmnt *nmp_;
    lwp *l_;
    bool interruptible_;
    int timeout_ = 0;
};
} // namespace

int flush::begin()
{
    mutex_guard guard(*vp_->v_interlock);

    while (np_->n_flag & NFLUSHINPROG) {
        np_->n_flag |= NFLUSHWANT;
        if (mtsleep(&np_->n_flag, PVM, "nfsvinval", timeout_, vp_->v_interlock) && interruptible_ &&
            is_interrupted())
            return EINTR;
    }
    np_->n_flag |= NFLUSHINPROG;
    return 0;
}

void flush::finish(int first_error, int error)
{
    mutex_guard guard(*vp_->v_interlock);

    /* What a signal kept from being written is there still. */
    if (first_error && first_error != EINTR) {
        np_->n_error = first_error;
        np_->n_flag |= NWRITEERR;
    }
    if (!error)
        np_->n_flag &= ~NMODIFIED;
    if (np_->n_flag & NFLUSHWANT)
        wakeup(&np_->n_flag);
    np_->n_flag &= ~(NFLUSHINPROG | NFLUSHWANT);
}

/* Pages that the server refuses are gone the next time, so this ends. */
int flush::run(int flags, kauth_cred *cred)
{
    const int first_error = vinvalbuf(vp_, flags, cred, l_, interruptible_, 0);
    int error = first_error;

    while (error) {
        if ((interruptible_ || error == EINTR) && is_interrupted()) {
            error = EINTR;
            break;
        }
        kpause("nfsvinval", false, 1, nullptr);
        error = vinvalbuf(vp_, flags, cred, l_, false, timeout_);
    }
    finish(first_error, error);
    return error;
}

int nfs_vinvalbuf(vnode *vp, int flags, kauth_cred *cred, lwp *l, bool interruptible)
{
    flush flush(vp, l, interruptible);

    if (int error = flush.begin())
        return error;
    return flush.run(flags, cred);
}

static int forget_all(vnode *vp, kauth_cred *cred, lwp *l)
{
    if (vp->v_type == VDIR)
        nfs_invaldircache(vp, 0);
    return nfs_vinvalbuf(vp, V_SAVE, cred, l, true);
}

int nfs_flushstalebuf(vnode *vp, kauth_cred *cred, lwp *l, int flags)
{
    nfsnode *np = VTONFS(vp);
    const bool modified = np->n_flag & NMODIFIED;
    vattr va;

    /* What others have changed meanwhile is noticed when all of this is with the server. */
    if (modified && flags & NFS_FLUSHSTALEBUF_MYWRITE && vp->v_type == VREG)
        return VOP_GETATTR(vp, &va, cred);
    if (modified) {
        if (int error = forget_all(vp, cred, l))
            return error;
        nfs_invalidate_attributes(np);
    }
    if (int error = VOP_GETATTR(vp, &va, cred))
        return error;
    if (!modified) {
        if (nfs_same_time(va.va_mtime, np->n_mtime))
            return 0;
        if (int error = forget_all(vp, cred, l))
            return error;
    }
    np->n_mtime = va.va_mtime;
    return 0;
}
