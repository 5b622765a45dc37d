/*
 * Devices and FIFOs whose nodes lie on a server are used here, and the server does not notice. So
 * it hears of the times at the end.
 */
#include "kern/auth/cred.h"
#include "kern/time/clock/timecounter.h"
#include "miscfs/specfs/specops.h"
#include "nfs/node/ops.h"

// The times stay in the node until tell_times sends them at close. The mark is made before the
// device or FIFO is asked, so an attempt that fails counts too.
static void note_use(vnode *vp, unsigned flag, timespec *when)
{
    VTONFS(vp)->n_flag |= flag;
    getnanotime(when);
}

static void tell_times(vnode *vp, kauth_cred *cred)
{
    nfsnode *np = VTONFS(vp);
    vattr va;

    if (!np || !(np->n_flag & (NACC | NUPD)))
        return;
    np->n_flag |= NCHG;
    // While others hold the vnode nothing is sent: the flags stay set, and a later close tries
    // again.
    if (vrefcnt(vp) > 1 || vp->v_mount->mnt_flag & MNT_RDONLY)
        return;
    // Every field starts as not to be set, so after reads alone only va_atime goes out. The result
    // is dropped, because the close goes on regardless.
    vattr_null(&va);
    if (np->n_flag & NACC)
        va.va_atime = np->n_atim;
    if (np->n_flag & NUPD)
        va.va_mtime = np->n_mtim;
    VOP_SETATTR(vp, &va, cred);
}

int nfsspec_read(vop_read_args *ap)
{
    note_use(ap->a_vp, NACC, &VTONFS(ap->a_vp)->n_atim);
    return spec_read(ap);
}

int nfsspec_write(vop_write_args *ap)
{
    note_use(ap->a_vp, NUPD, &VTONFS(ap->a_vp)->n_mtim);
    return spec_write(ap);
}

int nfsspec_close(vop_close_args *ap)
{
    tell_times(ap->a_vp, ap->a_cred);
    return spec_close(ap);
}

int nfsfifo_read(vop_read_args *ap)
{
    note_use(ap->a_vp, NACC, &VTONFS(ap->a_vp)->n_atim);
    return vn_fifo_bypass(ap);
}

int nfsfifo_write(vop_write_args *ap)
{
    note_use(ap->a_vp, NUPD, &VTONFS(ap->a_vp)->n_mtim);
    return vn_fifo_bypass(ap);
}

int nfsfifo_close(vop_close_args *ap)
{
    nfsnode *np = VTONFS(ap->a_vp);

    // A FIFO's close moves the noted times forward to now, but adds none that was not noted.
    if (np && np->n_flag & NACC)
        getnanotime(&np->n_atim);
    if (np && np->n_flag & NUPD)
        getnanotime(&np->n_mtim);
    tell_times(ap->a_vp, ap->a_cred);
    return vn_fifo_bypass(ap);
}
