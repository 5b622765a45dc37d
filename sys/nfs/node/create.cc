/* Files, directories, links and nodes are made. */
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "kern/entropy/cprng.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/string.h"
#include "nfs/node/change.h"
#include "nfs/node/ops.h"
#include "nfs/rpc/request.h"

/* The file that the server says it has made. Null: it does not say which. */
static int read_new_object(nfs_reply &reply, vnode *dvp, nfsnode **npp)
{
    const bool version3 = VFSTONFS(dvp->v_mount)->version3();
    nfsnode *np;
    int size;

    if (version3 && !reply.flag()) {
        if (reply.flag())
            reply.skip(sizeof(nfsv3_fattr));
        return reply.error();
    }
    const void *handle = reply.handle(version3, &size);
    if (!handle)
        return reply.error();
    if (int error = nfs_get_new(dvp, handle, size, &np))
        return error;
    if (version3)
        nfsm_postop_attributes(reply, NFSTOV(np));
    else
        nfsm_loadattrcache(reply, NFSTOV(np));
    if (reply.error())
        vput(NFSTOV(np));
    else
        *npp = np;
    return reply.error();
}

/* Nobody has written yet to what was just made. */
static bool may_be_new(const vnode *vp)
{
    return vp->v_type != VREG || VTONFS(vp)->n_size == 0;
}

/*
 * Send the call, and have the vnode, locked. It is of the type that was asked for, whatever the
 * server says: nobody asks who may open a new file, or whether a new socket has another use.
 *
 * Where the server has carried out the first of several requests, it refuses the next one because
 * the name is there: with `may_be_old`, if what has the name may be the new one, it is.
 */
static int nfs_make(nfs_call &call, vnode *dvp, const componentname *cnp, vtype type,
                    bool may_be_old, vnode **vpp)
{
    const bool has_body = call.procedure() != NFSPROC_SYMLINK || VFSTONFS(dvp->v_mount)->version3();
    nfsnode *np = nullptr;
    nfs_reply reply;

    int error = nfs_request(call, cnp->cn_cred, curlwp, &reply);
    if (!error && has_body)
        error = read_new_object(reply, dvp, &np);
    nfs_directory_changed(dvp, reply, error);
    if (!error && reply && has_body)
        error = reply.error();
    if (may_be_old && error == EEXIST && reply.repeated)
        error = 0;
    if (!error && !np) /* it was made, but nobody said what it is */
        error = nfs_lookitup(dvp, cnp->cn_nameptr, cnp->cn_namelen, cnp->cn_cred, curlwp, &np);
    if (!np)
        return error;

    vnode *vp = NFSTOV(np);
    if (!error)
        error = nfs_settle(vp, cnp->cn_cred);
    if (!error && (vp->v_type != type || (may_be_old && !may_be_new(vp))))
        error = EEXIST;
    if (error)
        vput(vp);
    else
        *vpp = vp;
    return error;
}

/* The name stands for the vnode, which is the caller's now; or, after EEXIST, for another one. */
static int conclude(int error, vnode *dvp, const componentname *cnp, vnode *vp, vnode **vpp)
{
    if (!error || error == EEXIST)
        cache_purge1(dvp, cnp->cn_nameptr, cnp->cn_namelen, 0);
    if (error)
        return error;
    nfs_cache_enter(dvp, vp, cnp);
    VOP_UNLOCK(vp);
    *vpp = vp;
    return 0;
}

static bool is_exclusive(const vattr &va)
{
    return va.va_vaflags & VA_EXCLUSIVE;
}

static int create_once(vnode *dvp, const componentname *cnp, const vattr &va, std::uint32_t how,
                       vnode **vpp)
{
    const bool version3 = VFSTONFS(dvp->v_mount)->version3();
    nfs_call call(VTONFS(dvp), NFSPROC_CREATE);

    call.name(cnp->cn_nameptr, cnp->cn_namelen);
    if (version3)
        call.word(how);
    if (version3 && how == NFS_CREATE_EXCLUSIVE) {
        /* By this the server knows the same request when it comes again. */
        call.word(cprng_fast32());
        call.word(cprng_fast32());
    } else {
        nfs_put_attributes(call, va, VREG, nfs_setting::creation, nfs_xdrneg1);
    }
    /* Version 2 has no way to say that the file must be new, and neither has who must not check. */
    const bool may_be_old = !version3 || how == NFS_CREATE_UNCHECKED ||
                            (how == NFS_CREATE_GUARDED && !is_exclusive(va));
    return nfs_make(call, dvp, cnp, VREG, may_be_old, vpp);
}

/* Where the attributes should be, the server has kept what it knows the request by. */
static int set_first_attributes(vnode *vp, vattr *vap, kauth_cred *cred)
{
    timespec now;

    getnanotime(&now);
    if (vap->va_atime.tv_sec == VNOVAL && vap->va_mtime.tv_sec == VNOVAL)
        vap->va_vaflags |= VA_UTIMES_NULL;
    if (vap->va_atime.tv_sec == VNOVAL)
        vap->va_atime = now;
    if (vap->va_mtime.tv_sec == VNOVAL)
        vap->va_mtime = now;
    return nfs_setattrrpc(vp, vap, cred, curlwp);
}

/* EEXIST: somebody else has made the file. Who just wants to open it still has to be asked for. */
static int create_file(vnode *dvp, const componentname *cnp, vattr *vap, vnode **vpp)
{
    const bool version3 = VFSTONFS(dvp->v_mount)->version3();
    std::uint32_t how = is_exclusive(*vap) ? NFS_CREATE_EXCLUSIVE : NFS_CREATE_GUARDED;

    int error = create_once(dvp, cnp, *vap, how, vpp);
    while (version3 && error == ENOTSUP && how != NFS_CREATE_UNCHECKED)
        error = create_once(dvp, cnp, *vap, --how, vpp);
    if (error || !version3 || how != NFS_CREATE_EXCLUSIVE)
        return error;
    error = set_first_attributes(*vpp, vap, cnp->cn_cred);
    if (error) {
        if (error != ESTALE) /* somebody else may have the name by now */
            nfs_removerpc(dvp, cnp->cn_nameptr, cnp->cn_namelen, cnp->cn_cred, curlwp);
        vput(*vpp);
    }
    return error;
}

static int make_node(vnode *dvp, const componentname *cnp, const vattr &va, vnode **vpp)
{
    const vtype type = va.va_type;
    const bool version3 = VFSTONFS(dvp->v_mount)->version3();
    const bool is_device = type == VCHR || type == VBLK;
    const std::uint32_t device = is_device ? std::uint32_t(va.va_rdev) : nfs_xdrneg1;
    nfs_call call(VTONFS(dvp), NFSPROC_MKNOD);

    call.name(cnp->cn_nameptr, cnp->cn_namelen);
    if (version3)
        call.word(type); /* the numbers are the same */
    nfs_put_attributes(call, va, type, nfs_setting::creation, device);
    if (version3 && is_device) {
        call.word(device >> 8 & 0xfff);
        call.word((device >> 12 & 0xfff00) | (device & 0xff));
    }
    return nfs_make(call, dvp, cnp, type, false, vpp);
}

int nfs_create(vop_create_args *ap)
{
    vnode *vp = nullptr;
    int error;

    if (ap->a_vap->va_type == VSOCK) {
        error = make_node(ap->a_dvp, ap->a_cnp, *ap->a_vap, &vp);
    } else {
        KASSERT_TEXT(ap->a_vap->va_type == VREG, "vap->va_type == VREG");
        error = create_file(ap->a_dvp, ap->a_cnp, ap->a_vap, &vp);
    }
    return conclude(error, ap->a_dvp, ap->a_cnp, vp, ap->a_vpp);
}

int nfs_mknod(vop_mknod_args *ap)
{
    const vtype type = ap->a_vap->va_type;
    vnode *vp = nullptr;

    if (type != VCHR && type != VBLK && type != VFIFO && type != VSOCK) {
        VOP_ABORTOP(ap->a_dvp, ap->a_cnp);
        return EOPNOTSUPP;
    }
    const int error = make_node(ap->a_dvp, ap->a_cnp, *ap->a_vap, &vp);
    return conclude(error, ap->a_dvp, ap->a_cnp, vp, ap->a_vpp);
}

int nfs_mkdir(vop_mkdir_args *ap)
{
    nfs_call call(VTONFS(ap->a_dvp), NFSPROC_MKDIR);
    vnode *vp = nullptr;

    call.name(ap->a_cnp->cn_nameptr, ap->a_cnp->cn_namelen);
    nfs_put_attributes(call, *ap->a_vap, VDIR, nfs_setting::creation, nfs_xdrneg1);
    const int error = nfs_make(call, ap->a_dvp, ap->a_cnp, VDIR, true, &vp);
    return conclude(error, ap->a_dvp, ap->a_cnp, vp, ap->a_vpp);
}

int nfs_symlink(vop_symlink_args *ap)
{
    const std::size_t length = strlen(ap->a_target);
    const bool version3 = VFSTONFS(ap->a_dvp->v_mount)->version3();
    nfs_call call(VTONFS(ap->a_dvp), NFSPROC_SYMLINK);
    vnode *vp = nullptr;

    *ap->a_vpp = nullptr;
    call.name(ap->a_cnp->cn_nameptr, ap->a_cnp->cn_namelen);
    if (version3)
        nfs_put_attributes(call, *ap->a_vap, VLNK, nfs_setting::creation, nfs_xdrneg1);
    call.name(ap->a_target, length, NFS_MAX_LINK_TEXT);
    if (!version3)
        nfs_put_attributes(call, *ap->a_vap, VLNK, nfs_setting::creation, nfs_xdrneg1);
    const int error = nfs_make(call, ap->a_dvp, ap->a_cnp, VLNK, false, &vp);
    return conclude(error, ap->a_dvp, ap->a_cnp, vp, ap->a_vpp);
}
