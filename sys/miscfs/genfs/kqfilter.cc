/* What event queues can watch of files. */
#include "abi/errno.h"
#include "io/descriptor/file.h"
#include "kern/base/assert.h"
#include "miscfs/genfs/genfs.h"

// Gives the vnode that genfs_kqfilter() put in the hook; the event functions and the detach
// function have no other way to it.
static vnode *vnode_of(const knote *kn)
{
    return static_cast<vnode *>(kn->kn_hook);
}

static void filt_genfsdetach(knote *kn)
{
    vn_knote_detach(vnode_of(kn), kn);
}

/* A hint comes with the interlock; who only looks takes it here. */
template <class Function>
static int with_interlock(vnode *vp, long hint, Function function)
{
    if (hint == 0) {
        mutex_guard guard(*vp->v_interlock);
        return function();
    }
    KASSERT(mutex_owned(vp->v_interlock));
    return function();
}

int filt_genfsread(knote *kn, long hint)
{
    vnode *vp = vnode_of(kn);
    return with_interlock(vp, hint, [=] {
        if (hint == NOTE_REVOKE) {
            // After a revocation there is nothing more to wait for, so the event is told once and
            // the knote goes.
            knote_set_eof(kn, EV_ONESHOT);
            return 1;
        }
        // With 100 bytes and an offset of 40 this gives 60. An offset behind the end is not 0
        // either, so that counts as an event, too.
        kn->kn_kevent.data = vp->v_size - kn->kn_fp->f_offset;
        return int(kn->kn_kevent.data != 0);
    });
}

static int filt_genfswrite(knote *kn, long hint)
{
    return with_interlock(vnode_of(kn), hint, [=] {
        if (hint == NOTE_REVOKE)
            knote_set_eof(kn, EV_ONESHOT);
        else
            kn->kn_kevent.data = 0;
        return 1;
    });
}

int filt_genfsvnode(knote *kn, long hint)
{
    vnode *vp = vnode_of(kn);
    return with_interlock(vp, hint, [=] {
        if (hint == 0)
            vp->v_klist->vk_interest |= kn->kn_sfflags; /* it may have changed */
        // Somebody who asked for NOTE_WRITE and NOTE_DELETE gets only NOTE_WRITE from a hint of
        // NOTE_WRITE | NOTE_EXTEND. The bits gather from hint to hint; a hint of 0 adds none and
        // only asks what has gathered.
        kn->kn_kevent.fflags |= kn->kn_sfflags & std::uint32_t(hint);
        if (hint == NOTE_REVOKE) {
            // This is told even to those who did not ask for NOTE_REVOKE, and without EV_ONESHOT.
            knote_set_eof(kn, 0);
            return 1;
        }
        return int(kn->kn_kevent.fflags != 0);
    });
}

static constexpr int FLAGS = FILTEROP_ISFD | FILTEROP_MPSAFE;
static constinit const filterops genfsread_filtops = {
    .f_flags = FLAGS, .f_detach = filt_genfsdetach, .f_event = filt_genfsread};
static constinit const filterops genfswrite_filtops = {
    .f_flags = FLAGS, .f_detach = filt_genfsdetach, .f_event = filt_genfswrite};
static constinit const filterops genfsvnode_filtops = {
    .f_flags = FLAGS, .f_detach = filt_genfsdetach, .f_event = filt_genfsvnode};

int genfs_kqfilter(vop_kqfilter_args *ap)
{
    knote *kn = ap->a_kn;
    switch (kn->kn_kevent.filter) {
    case EVFILT_READ:
        kn->kn_fop = &genfsread_filtops;
        break;
    case EVFILT_WRITE:
        kn->kn_fop = &genfswrite_filtops;
        break;
    case EVFILT_VNODE:
        kn->kn_fop = &genfsvnode_filtops;
        break;
    default:
        return EINVAL;
    }
    // The hook has to be set before the knote is attached, because from then on an event may come
    // and look for the vnode.
    kn->kn_hook = ap->a_vp;
    return vn_knote_attach(ap->a_vp, kn);
}
