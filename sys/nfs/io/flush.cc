/* What is cached of a file, and how it goes when the server has something else. */
#include "abi/errno.h"
#include "kern/base/vm_param.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "nfs/io/io.h"
#include "nfs/node/attributes.h"
#include "nfs/rpc/transport.h"
#include "vfs/vnode/vnode_impl.h"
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
    void finish();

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

void flush::finish()
{
    nfs_note_if_clean(vp_);
    /* Not before: blocks that are still being read ahead tell where the directory ends. */
    if (vp_->v_type == VDIR)
        nfs_invaldircache(vp_, 0);
    mutex_guard guard(*vp_->v_interlock);
    if (np_->n_flag & NFLUSHWANT)
        wakeup(&np_->n_flag);
    np_->n_flag &= ~(NFLUSHINPROG | NFLUSHWANT);
}

/* Pages that the server refuses are gone the next time, so this ends. */
int flush::run(int flags, kauth_cred *cred)
{
    int error = vinvalbuf(vp_, flags, cred, l_, interruptible_, 0);

    while (error) {
        if ((interruptible_ || error == EINTR) && is_interrupted()) {
            error = EINTR;
            break;
        }
        kpause("nfsvinval", false, 1, nullptr);
        error = vinvalbuf(vp_, flags, cred, l_, false, timeout_);
    }
    finish();
    return error;
}

bool nfs_note_if_clean(vnode *vp)
{
    uvm_object *uobj = &vp->v_uobj;
    const rw_read_guard guard(*uobj->vmobjlock);
    const bool is_clean = uvm_obj_clean_p(uobj) && uvm_obj_nowriteback_p(uobj);

    if (is_clean)
        VTONFS(vp)->n_flag &= ~NMODIFIED;
    return is_clean;
}

int nfs_await_output(vnode *vp)
{
    mutex_guard guard(*vp->v_interlock);

    while (vp->v_numoutput > 0) {
        if (int error = nfs_sigintr(VFSTONFS(vp->v_mount), nullptr, curlwp))
            return error;
        cv_timedwait(&vp->v_cv, vp->v_interlock, hz);
    }
    return 0;
}

int nfs_write_back(vnode *vp)
{
    if (vp->v_type != VREG)
        return 0;
    const vnode_impl *vip = VNODE_TO_VIMPL(vp);
    const unsigned losses = vip->vi_losses;
    /* Once the pages are asked for, no signal ends the wait for those that are on their way. */
    if (int error = nfs_await_output(vp))
        return error;
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    const int error = VOP_PUTPAGES(vp, 0, 0, PGO_CLEANIT | PGO_SYNCIO | PGO_EVERYPAGE);
    return error == 0 && vip->vi_losses != losses ? vip->vi_loss : error;
}

int nfs_vinvalbuf(vnode *vp, int flags, kauth_cred *cred, lwp *l, bool interruptible)
{
    flush flush(vp, l, interruptible);

    if (int error = flush.begin())
        return error;
    return flush.run(flags, cred);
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
        if (int error = nfs_vinvalbuf(vp, V_SAVE, cred, l, true))
            return error;
        nfs_invalidate_attributes(np);
    }
    if (int error = VOP_GETATTR(vp, &va, cred))
        return error;
    if (!modified) {
        if (nfs_same_time(va.va_mtime, np->n_mtime))
            return 0;
        if (int error = nfs_vinvalbuf(vp, V_SAVE, cred, l, true))
            return error;
    }
    np->n_mtime = va.va_mtime;
    return 0;
}
