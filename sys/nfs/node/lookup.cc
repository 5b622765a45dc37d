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
#include "vfs/vnode/vnode_lock.h"

/*
 * Do something with what a name in the directory stands for, locked. For a folder in use the
 * directory is let go of, and then `deed` is told that it is alone. ENOENT: the directory has gone.
 */
template <class Deed>
static int with_child(vnode *dvp, vnode *vp, int how, Deed deed)
{
    // Waiting for the child with the directory locked could deadlock against a thread that takes
    // the two in the other order, so the wait comes after the directory is unlocked.
    const bool alone = vn_lock_below(vp, how | LK_RETRY) != 0;

    int error = 0;
    if (alone) {
        VOP_UNLOCK(dvp);
        error = vn_lock_unless_killed(vp, how);
    }
    if (!error) {
        error = deed(alone);
        VOP_UNLOCK(vp);
    }
    if (alone)
        vn_lock(dvp, LK_EXCLUSIVE | LK_RETRY);
    // The directory may have been reclaimed while it was unlocked. Its v_data is null then, and
    // ENOENT replaces whatever `deed` returned.
    return dvp->v_data ? error : ENOENT;
}

/* EAGAIN: the file has changed since its name was cached, and may not be the one any more. */
static int confirm_cached_name(vnode *dvp, vnode *vp, kauth_cred *cred)
{
    const int error = with_child(dvp, vp, LK_SHARED, [vp, cred](bool) {
        vattr va;
        // A failed getattr or a vnode without a type counts as a change too, so the server is
        // asked again instead of that error being returned.
        const bool good = VOP_GETATTR(vp, &va, cred) == 0 && vp->v_type != VNON &&
                          va.va_ctime.tv_sec == VTONFS(vp)->n_ctime;
        return good ? 0 : EAGAIN;
    });

    if (error == EAGAIN)
        cache_purge1(vp, nullptr, 0, PURGE_PARENTS);
    return error;
}

/* What was cached is good as long as the directory stays as it was then. */
static int confirm_directory(vnode *dvp, kauth_cred *cred)
{
    nfsnode *dnp = VTONFS(dvp);
    vattr va;

    if (int error = VOP_ACCESS(dvp, VEXEC, cred))
        return error;
    // It is the directory's mtime that is compared, as this changes when names come or go.
    // n_nctime has to be the mtime for which the names were cached.
    if (VOP_GETATTR(dvp, &va, cred) == 0 && nfs_same_time(va.va_mtime, dnp->n_nctime))
        return 0;
    // A new mtime does not tell which name changed, so all names cached in the directory go, not
    // just the one looked up.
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
    // A cache hit without a vnode means that the name was cached as absent. That is believed only
    // if the directory is unchanged; EAGAIN sends the lookup to the server.
    if (!vp)
        return error ? error : ENOENT;
    if (!error)
        error = confirm_cached_name(dvp, vp, cnp->cn_cred);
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

static int get_child(vnode *dvp, const componentname *cnp, nfs_reply &reply, vnode **vpp)
{
    int size;
    const void *handle = reply.handle(VFSTONFS(dvp->v_mount)->version3(), &size);

    if (!handle)
        return reply.error();
    // nfs_lookup() has dealt with "." already, so the directory's own handle is not accepted as a
    // child. with_child() would otherwise lock the same vnode twice.
    if (nfs_is_handle_of(VTONFS(dvp), handle, size))
        return is_last(cnp, RENAME) ? EISDIR : EBADRPC;
    return vcache_get(dvp->v_mount, handle, size, vpp);
}

/* With the child locked. Alone: the directory may have changed since the server was asked. */
static int load_child(vnode *dvp, vnode *vp, const componentname *cnp, nfs_reply &reply, bool alone)
{
    // The child was referenced but not locked until now, so it may have been reclaimed in between.
    if (!vp->v_data)
        return ENOENT;
    if (VFSTONFS(vp->v_mount)->version3()) {
        // The reply holds the file's attributes first and then the directory's. When alone, the
        // directory is not locked, so its attributes are left unread.
        nfsm_postop_attributes(reply, vp);
        if (!alone)
            nfsm_postop_attributes(reply, dvp);
    } else {
        nfsm_loadattrcache(reply, vp);
    }
    const int error = reply.error() ? reply.error() : nfs_settle(vp, cnp->cn_cred);
    // The name is cached only if the directory stayed locked since the request, or an outdated
    // answer could be kept. DELETE and RENAME are about to make the name wrong.
    if (!error && !alone && !is_last(cnp, DELETE) && !is_last(cnp, RENAME))
        nfs_cache_enter(dvp, vp, cnp);
    return error;
}

static int ask_server(vnode *dvp, const componentname *cnp, vnode **vpp)
{
    nfs_call call(VTONFS(dvp), NFSPROC_LOOKUP);
    nfs_reply reply;
    vnode *vp;

    nfsstats.names_missed++;
    call.name(cnp->cn_nameptr, cnp->cn_namelen);
    int error = nfs_request(call, cnp->cn_cred, curlwp, &reply);
    if (error) {
        if (reply)
            nfsm_postop_attributes(reply, dvp);
        // A missing name is remembered as absent, unless the caller is about to create it.
        if (error == ENOENT && cnp->cn_nameiop != CREATE)
            nfs_cache_enter(dvp, nullptr, cnp);
        return error;
    }
    error = get_child(dvp, cnp, reply, &vp);
    if (error)
        return error;
    error = with_child(dvp, vp, LK_EXCLUSIVE,
                       [&](bool alone) { return load_child(dvp, vp, cnp, reply, alone); });
    if (error)
        vrele(vp);
    else
        *vpp = vp;
    return error;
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
    // For the last name of a create or rename, absence is no failure: EJUSTRETURN tells the caller
    // that the name is free to be made.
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

    // n_fh is overwritten between the two rekey calls, and the second one still needs the old key.
    // It gets the new key from the node's own buffer, not from `handle`, which came with the
    // reply.
    memcpy(old, np->n_fh, old_size);
    if (int error = vcache_rekey_enter(mp, vp, old, old_size, handle, size))
        return error;
    memcpy(np->n_fh, handle, size);
    np->n_fhsize = size;
    vcache_rekey_exit(mp, vp, old, old_size, np->n_fh, size);
    return 0;
}

/* With the node that has the handle. It is `found`, if that is one, and else a new file's. */
static int identify_file(vnode *dvp, nfs_reply &reply, nfsnode **found)
{
    int size;
    const void *handle = reply.handle(VFSTONFS(dvp->v_mount)->version3(), &size);

    if (!handle)
        return reply.error();
    if (*found)
        return change_handle(*found, handle, size);
    return nfs_get_new(dvp, handle, size, found);
}

int nfs_lookitup(vnode *dvp, const char *name, std::size_t length, kauth_cred *cred, lwp *l,
                 nfsnode **found)
{
    const bool version3 = VFSTONFS(dvp->v_mount)->version3();
    // Noted before identify_file() sets *found, because a later failure leaves a node that the
    // caller brought but drops one made here, with its lock and reference.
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
    // Version 3 may leave the attributes out. A known node goes on with what it has, while a new
    // one would have none and ends in ENOENT.
    if (!version3)
        nfsm_loadattrcache(reply, vp);
    else if (!nfsm_postop_attributes(reply, vp) && !is_known && !reply.error())
        error = ENOENT;
    if (reply.error())
        error = reply.error();
    if (!error || is_known)
        return error;
    *found = nullptr;
    vput(vp);
    return error;
}

int nfs_readlinkrpc(vnode *vp, uio *uio, kauth_cred *cred)
{
    const bool version3 = VFSTONFS(vp->v_mount)->version3();
    nfs_call call(VTONFS(vp), NFSPROC_READLINK);
    nfs_reply reply;

    const int error = nfs_request(call, cred, curlwp, &reply);
    // Version 3 can send the link's attributes with a failure too, so they are taken before the
    // error is returned.
    if (reply && version3)
        nfsm_postop_attributes(reply, vp);
    if (error)
        return error;
    // The length is the server's word, so it is checked before the text is copied. An overlong one
    // marks the reply as failed, with an error that depends on the version.
    const std::uint32_t length = reply.word();
    if (length > NFS_MAX_LINK_TEXT)
        reply.fail(version3 ? ENAMETOOLONG : EBADRPC);
    return reply.copy(uio, length);
}
