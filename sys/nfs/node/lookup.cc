/* What the names in a directory stand for, and where symbolic links lead. */
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "nfs/node/change.h"
#include "nfs/node/ops.h"
#include "nfs/rpc/request.h"
#include "vfs/name/namecache.h"

/* Back from the directory above, which had to be locked first. ENOENT: this one is gone. */
static int lock_again(vnode *dvp)
{
    vn_lock(dvp, LK_EXCLUSIVE | LK_RETRY);
    return dvp->v_data ? 0 : ENOENT;
}

/* EAGAIN: the file has changed since its name was cached, and may not be the one any more. */
static int confirm_cached_name(vnode *vp, kauth_cred *cred)
{
    vattr va;

    if (vn_lock(vp, LK_SHARED))
        return EAGAIN;
    const bool good = VOP_GETATTR(vp, &va, cred) == 0 && vp->v_type != VNON &&
                      va.va_ctime.tv_sec == VTONFS(vp)->n_ctime;
    VOP_UNLOCK(vp);
    if (good)
        return 0;
    cache_purge1(vp, nullptr, 0, PURGE_PARENTS);
    return EAGAIN;
}

static int confirm_child(vnode *dvp, vnode *vp, const componentname *cnp)
{
    if (!(cnp->cn_flags & ISDOTDOT))
        return confirm_cached_name(vp, cnp->cn_cred);
    VOP_UNLOCK(dvp);
    const int error = confirm_cached_name(vp, cnp->cn_cred);
    const int gone = lock_again(dvp);
    return gone ? gone : error;
}

/* What was cached is good as long as the directory stays as it was then. */
static int confirm_directory(vnode *dvp, kauth_cred *cred)
{
    nfsnode *dnp = VTONFS(dvp);
    vattr va;

    if (int error = VOP_ACCESS(dvp, VEXEC, cred))
        return error;
    if (VOP_GETATTR(dvp, &va, cred) == 0 && nfs_same_time(va.va_mtime, dnp->n_nctime))
        return 0;
    cache_purge1(dvp, nullptr, 0, PURGE_CHILDREN);
    dnp->n_nctime = {};
    return EAGAIN;
}

/* EAGAIN: the server has to be asked. */
static int ask_cache(vnode *dvp, const componentname *cnp, vnode **vpp)
{
    vnode *vp;

    if (!cache_lookup_raw(dvp, cnp->cn_nameptr, cnp->cn_namelen, cnp->cn_flags, nullptr, &vp))
        return EAGAIN;
    KASSERT(vp != dvp);
    int error = confirm_directory(dvp, cnp->cn_cred);
    if (!vp)
        return error ? error : ENOENT;
    if (!error)
        error = confirm_child(dvp, vp, cnp);
    if (error) {
        vrele(vp);
        return error;
    }
    nfsstats.names_known++;
    *vpp = vp;
    return 0;
}

static bool is_last(const componentname *cnp, nameiop operation)
{
    return cnp->cn_flags & ISLASTCN && cnp->cn_nameiop == operation;
}

static int get_child(vnode *dvp, const componentname *cnp, nfs_reply &reply, nfsnode **npp)
{
    mount *mp = dvp->v_mount;
    int size;
    const void *handle = reply.handle(VFSTONFS(mp)->version3(), &size);

    if (!handle)
        return reply.error();
    if (nfs_is_handle_of(VTONFS(dvp), handle, size))
        return is_last(cnp, RENAME) ? EISDIR : EBADRPC;
    if (!(cnp->cn_flags & ISDOTDOT))
        return nfs_nget1(mp, handle, size, npp, 0);
    VOP_UNLOCK(dvp);
    const int error = nfs_nget1(mp, handle, size, npp, 0);
    const int gone = lock_again(dvp);
    if (!error && gone)
        vput(NFSTOV(*npp));
    return error ? error : gone;
}

static int ask_server(vnode *dvp, const componentname *cnp, vnode **vpp)
{
    const bool version3 = VFSTONFS(dvp->v_mount)->version3();
    nfs_call call(VTONFS(dvp), NFSPROC_LOOKUP);
    nfs_reply reply;
    nfsnode *np;

    nfsstats.names_missed++;
    call.name(cnp->cn_nameptr, cnp->cn_namelen);
    int error = nfs_request(call, cnp->cn_cred, curlwp, &reply);
    if (error) {
        if (reply)
            nfsm_postop_attributes(reply, dvp);
        if (error == ENOENT && cnp->cn_nameiop != CREATE)
            nfs_cache_enter(dvp, nullptr, cnp);
        return error;
    }
    error = get_child(dvp, cnp, reply, &np);
    if (error)
        return error;
    vnode *vp = NFSTOV(np);
    if (version3) {
        nfsm_postop_attributes(reply, vp);
        nfsm_postop_attributes(reply, dvp);
    } else {
        nfsm_loadattrcache(reply, vp);
    }
    error = reply.error() ? reply.error() : nfs_settle(vp, cnp->cn_cred);
    if (error) {
        vput(vp);
        return error;
    }
    if (!is_last(cnp, DELETE) && !is_last(cnp, RENAME))
        nfs_cache_enter(dvp, vp, cnp);
    VOP_UNLOCK(vp);
    *vpp = vp;
    return 0;
}

static int look_up_itself(vnode *dvp, const componentname *cnp, vnode **vpp)
{
    if (int error = VOP_ACCESS(dvp, VEXEC, cnp->cn_cred))
        return error;
    if (is_last(cnp, RENAME))
        return EISDIR;
    vref(dvp);
    *vpp = dvp;
    return 0;
}

int nfs_lookup(vop_lookup_args *ap)
{
    vnode *dvp = ap->a_dvp;
    const componentname *cnp = ap->a_cnp;
    const bool read_only = dvp->v_mount->mnt_flag & MNT_RDONLY;

    *ap->a_vpp = nullptr;
    if (read_only && (is_last(cnp, DELETE) || is_last(cnp, RENAME)))
        return EROFS;
    if (dvp->v_type != VDIR)
        return ENOTDIR;
    if (cnp->cn_namelen == 1 && cnp->cn_nameptr[0] == '.')
        return look_up_itself(dvp, cnp, ap->a_vpp);

    int error = ask_cache(dvp, cnp, ap->a_vpp);
    if (error == EAGAIN)
        error = ask_server(dvp, cnp, ap->a_vpp);
    if (error == ENOENT && (is_last(cnp, CREATE) || is_last(cnp, RENAME)))
        return read_only ? EROFS : EJUSTRETURN;
    return error;
}

/* The server has another handle for the file now. EEXIST: some vnode has that one. */
static int change_handle(nfsnode *np, const void *handle, int size)
{
    vnode *vp = NFSTOV(np);
    mount *mp = vp->v_mount;
    const int old_size = np->n_fhsize;
    std::uint8_t old[NFS_MAX_HANDLE];

    memcpy(old, np->n_fh, old_size);
    if (int error = vcache_rekey_enter(mp, vp, old, old_size, handle, size))
        return error;
    memcpy(np->n_fh, handle, size);
    np->n_fhsize = size;
    vcache_rekey_exit(mp, vp, old, old_size, np->n_fh, size);
    return 0;
}

/* With the node that has the handle. It is `found`, if that is one. */
static int identify_file(vnode *dvp, nfs_reply &reply, nfsnode **found)
{
    int size;
    const void *handle = reply.handle(VFSTONFS(dvp->v_mount)->version3(), &size);

    if (!handle)
        return reply.error();
    if (*found)
        return change_handle(*found, handle, size);
    if (!nfs_is_handle_of(VTONFS(dvp), handle, size))
        return nfs_nget1(dvp->v_mount, handle, size, found, 0);
    vref(dvp);
    *found = VTONFS(dvp);
    return 0;
}

int nfs_lookitup(vnode *dvp, const char *name, std::size_t length, kauth_cred *cred, lwp *l,
                 nfsnode **found)
{
    const bool version3 = VFSTONFS(dvp->v_mount)->version3();
    const bool is_known = found && *found;
    nfs_call call(VTONFS(dvp), NFSPROC_LOOKUP);
    nfs_reply reply;

    call.name(name, length);
    int error = nfs_request(call, cred, l, &reply);
    if (error || !found)
        return error;
    error = identify_file(dvp, reply, found);
    if (error)
        return error;
    vnode *vp = NFSTOV(*found);
    if (!version3)
        nfsm_loadattrcache(reply, vp);
    else if (!nfsm_postop_attributes(reply, vp) && !is_known && !reply.error())
        error = ENOENT;
    if (reply.error())
        error = reply.error();
    if (!error || is_known)
        return error;
    *found = nullptr;
    if (vp == dvp)
        vrele(vp);
    else
        vput(vp);
    return error;
}

int nfs_readlinkrpc(vnode *vp, uio *uio, kauth_cred *cred)
{
    const bool version3 = VFSTONFS(vp->v_mount)->version3();
    nfs_call call(VTONFS(vp), NFSPROC_READLINK);
    nfs_reply reply;

    const int error = nfs_request(call, cred, curlwp, &reply);
    if (reply && version3)
        nfsm_postop_attributes(reply, vp);
    if (error)
        return error;
    const std::uint32_t length = reply.word();
    if (length > NFS_MAX_LINK_TEXT)
        reply.fail(version3 ? ENAMETOOLONG : EBADRPC);
    return reply.copy(uio, length);
}
