/* A file gets other attributes, or another size. */
#include "abi/errno.h"
#include "kern/thread/lwp.h"
#include "nfs/io/io.h"
#include "nfs/node/change.h"
#include "nfs/node/ops.h"
#include "nfs/rpc/transport.h"
#include "vfs/file/pages.h"

int nfs_setattrrpc(vnode *vp, const vattr *vap, kauth_cred *cred, lwp *l)
{
    const bool version3 = VFSTONFS(vp->v_mount)->version3();
    nfs_call call(VTONFS(vp), NFSPROC_SETATTR);
    nfs_reply reply;

    nfs_put_attributes(call, *vap, vp->v_type, nfs_setting::change, std::uint32_t(vap->va_size));
    if (version3)
        call.word(nfs_false); /* whatever has changed meanwhile */
    constexpr int flags = NAC_NOTRUNC | NAC_CHANGED;
    const int error = nfs_request(call, cred, l, &reply);
    if (!reply) {
        nfs_invalidate_attributes(VTONFS(vp));
        return error;
    }
    if (version3)
        nfsm_wcc_data(reply, vp, flags, false);
    else
        nfsm_loadattrcache(reply, vp, nullptr, flags);
    return error ? error : reply.error();
}

/*
 * Nothing of the file will be left, so nothing more of it goes to the server. But only when the
 * server has agreed may the pages go.
 */
static int cut_to_nothing(vnode *vp, const vattr *vap, kauth_cred *cred)
{
    nfsnode *np = VTONFS(vp);

    np->n_flag |= NCUTTING;
    int error = nfs_await_output(vp); /* it would arrive after the file was cut */
    if (!error)
        error = nfs_setattrrpc(vp, vap, cred, curlwp);
    if (!error)
        nfs_vinvalbuf(vp, 0, cred, curlwp, false);
    np->n_flag &= ~NCUTTING;
    return error;
}

static int change_size(vnode *vp, const vattr *vap, kauth_cred *cred)
{
    if (vap->va_size == 0)
        return cut_to_nothing(vp, vap, cred);
    if (int error = nfs_vinvalbuf(vp, V_SAVE, cred, curlwp, true))
        return error;
    return nfs_setattrrpc(vp, vap, cred, curlwp);
}

static int resize(vnode *vp, const vattr *vap, kauth_cred *cred)
{
    nfsnode *np = VTONFS(vp);

    genfs_node_wrlock(vp);
    const int error = change_size(vp, vap, cred);
    if (!error) {
        {
            mutex_guard guard(*vp->v_interlock);
            np->n_size = np->n_vattr->va_size = vap->va_size;
            np->n_flag &= ~NTRUNCDELAYED; /* there are no pages */
        }
        uvm_vnp_setsize(vp, off_t(vap->va_size));
    }
    genfs_node_unlock(vp);
    return error;
}

int nfs_setattr(vop_setattr_args *ap)
{
    vnode *vp = ap->a_vp;
    vattr *vap = ap->a_vap;
    const bool read_only = vp->v_mount->mnt_flag & MNT_RDONLY;
    const bool sets_owner = vap->va_uid != uid_t(VNOVAL) || vap->va_gid != gid_t(VNOVAL);
    const bool sets_others = vap->va_atime.tv_sec != VNOVAL || vap->va_mtime.tv_sec != VNOVAL ||
                             vap->va_mode != mode_t(VNOVAL);

    if (vap->va_flags != std::uint32_t(VNOVAL))
        return EOPNOTSUPP;
    if (read_only && (sets_owner || sets_others))
        return EROFS;
    if (vap->va_size != std::uint64_t(VNOVAL)) {
        if (vap->va_size > VFSTONFS(vp->v_mount)->nm_maxfilesize)
            return EFBIG;
        if (vp->v_type == VDIR)
            return EISDIR;
        if (vp->v_type == VREG || vp->v_type == VLNK)
            return read_only ? EROFS : resize(vp, vap, ap->a_cred);
        /* Devices and their like have no size. */
        if (!sets_owner && !sets_others)
            return 0;
        vap->va_size = VNOVAL;
    } else if (sets_others && vp->v_type == VREG) {
        /* Later writes would change the time again, or not be allowed any more. */
        if (nfs_vinvalbuf(vp, V_SAVE, ap->a_cred, curlwp, true) == EINTR)
            return EINTR;
    }
    return nfs_setattrrpc(vp, vap, ap->a_cred, curlwp);
}
