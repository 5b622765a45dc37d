/*
 * Names go, or become others.
 *
 * The server keeps no file for those who have it open: when its name is removed, or given to
 * another file, it gets a hidden one in the same directory. That goes when nobody here uses the
 * file any more.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/actions.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/entropy/cprng.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "nfs/io/io.h"
#include "nfs/node/change.h"
#include "nfs/node/ops.h"
#include "nfs/rpc/request.h"
#include "vfs/name/namecache.h"

/*
 * The first request may have been carried out and its reply lost. Then the next one fails with
 * `done`, because there is nothing left to do.
 */
static int outcome(int error, const nfs_reply &reply, int done)
{
    if (reply.error())
        return reply.error();
    return error == done && reply.repeated ? 0 : error;
}

static int remove_name(nfs_procedure procedure, vnode *dvp, const char *name, std::size_t length,
                       kauth_cred *cred, lwp *l)
{
    nfs_call call(VTONFS(dvp), procedure);
    nfs_reply reply;

    call.name(name, length);
    const int error = nfs_request(call, cred, l, &reply);
    nfs_directory_changed(dvp, reply, error);
    return outcome(error, reply, ENOENT);
}

int nfs_removerpc(vnode *dvp, const char *name, std::size_t length, kauth_cred *cred, lwp *l)
{
    return remove_name(NFSPROC_REMOVE, dvp, name, length, cred, l);
}

int nfs_removeit(const nfssillyrec *moved)
{
    return nfs_removerpc(moved->sr_dvp, moved->sr_name, moved->sr_namelen, moved->sr_cred, nullptr);
}

static int nfs_renamerpc(vnode *fdvp, const char *from, std::size_t from_length, vnode *tdvp,
                         const char *to, std::size_t to_length, kauth_cred *cred, lwp *l)
{
    nfs_call call(VTONFS(fdvp), NFSPROC_RENAME);
    nfs_reply reply;

    call.name(from, from_length);
    call.handle(VTONFS(tdvp));
    call.name(to, to_length);
    const int error = nfs_request(call, cred, l, &reply);
    nfs_directory_changed(fdvp, reply, error);
    nfs_directory_changed(tdvp, reply, error);
    return outcome(error, reply, ENOENT);
}

static int nfs_linkrpc(vnode *dvp, vnode *vp, const char *name, std::size_t length,
                       kauth_cred *cred, lwp *l)
{
    const bool version3 = VFSTONFS(vp->v_mount)->version3();
    nfs_call call(VTONFS(vp), NFSPROC_LINK);
    nfs_reply reply;

    call.handle(VTONFS(dvp));
    call.name(name, length);
    const int error = nfs_request(call, cred, l, &reply);
    if (!reply || !version3 || !nfsm_postop_attributes(reply, vp, NAC_CHANGED))
        nfs_invalidate_attributes(VTONFS(vp));
    nfs_directory_changed(dvp, reply, error);
    return outcome(error, reply, EEXIST);
}

/* A name that is free in the directory, and that no other machine chooses meanwhile. */
static int choose_hidden_name(nfssillyrec *moved)
{
    const unsigned pid = curlwp->l_proc->p_pid & 0xffff, random = cprng_fast32();

    for (char letter = 'A'; letter <= 'z'; letter++) {
        moved->sr_namelen = snprintf(moved->sr_name, sizeof(moved->sr_name), ".nfs%c%04x%08x4.4",
                                     letter, pid, random);
        const int error = nfs_lookitup(moved->sr_dvp, moved->sr_name, moved->sr_namelen,
                                       moved->sr_cred, curlwp, nullptr);
        if (error)
            return error == ENOENT ? 0 : error;
    }
    return EINVAL;
}

/*
 * Give the file its hidden name: instead of the one that it has, or, to keep that until another
 * file takes it, as a second one. Not all servers have links.
 */
static int hide(nfssillyrec *moved, vnode *vp, const componentname *cnp, bool link_first)
{
    vnode *dvp = moved->sr_dvp;

    if (int error = choose_hidden_name(moved))
        return error;
    if (link_first) {
        const int error =
            nfs_linkrpc(dvp, vp, moved->sr_name, moved->sr_namelen, moved->sr_cred, curlwp);
        if (error != ENOTSUP)
            return error;
    }
    moved->sr_instead = true;
    return nfs_renamerpc(dvp, cnp->cn_nameptr, cnp->cn_namelen, dvp, moved->sr_name,
                         moved->sr_namelen, cnp->cn_cred, curlwp);
}

static void forget_moved_name(nfssillyrec *moved)
{
    vrele(moved->sr_dvp);
    kauth_cred_free(moved->sr_cred);
    kmem_delete(moved);
}

static int nfs_sillyrename(vnode *dvp, vnode *vp, const componentname *cnp, bool link_first)
{
    auto *moved = kmem_new<nfssillyrec>();
    nfsnode *np = VTONFS(vp);

    cache_purge1(dvp, nullptr, 0, PURGE_PARENTS | PURGE_CHILDREN);
    moved->sr_cred = kauth_cred_dup(cnp->cn_cred);
    moved->sr_dvp = dvp;
    vref(dvp);
    if (int error = hide(moved, vp, cnp, link_first)) {
        forget_moved_name(moved);
        return error;
    }
    /* Some servers make handles from names. */
    nfs_lookitup(dvp, moved->sr_name, moved->sr_namelen, moved->sr_cred, curlwp, &np);
    np->n_sillyrename = moved;
    return 0;
}

/* Nothing came of it: the file has its old name back, if that is possible. */
static void show_again(vnode *dvp, vnode *vp, const componentname *cnp)
{
    nfsnode *np = VTONFS(vp);
    nfssillyrec *moved = np->n_sillyrename;

    if (!moved->sr_instead ||
        nfs_renamerpc(dvp, moved->sr_name, moved->sr_namelen, dvp, cnp->cn_nameptr, cnp->cn_namelen,
                      cnp->cn_cred, curlwp) != 0)
        return;
    np->n_sillyrename = nullptr;
    forget_moved_name(moved);
}

/* The file has lost a name. How many are left to it, as far as is known. */
static int count_remaining_names(vnode *vp)
{
    nfsnode *np = VTONFS(vp);
    const nfssillyrec *moved = np->n_sillyrename;
    int left = 0;
    vattr va;

    if (nfs_getattrcache(vp, &va) == 0) {
        left = int(va.va_nlink) - 1 - (moved && !moved->sr_instead);
        if (left <= 0)
            np->n_flag |= NREMOVED;
    }
    nfs_invalidate_attributes(np);
    return left;
}

static int remove_file(vnode *dvp, vnode *vp, const componentname *cnp)
{
    const bool in_use = namei_others_use(cnp, vp);
    vattr va;

    if (vp->v_type == VDIR)
        return EPERM;
    if (in_use && !VTONFS(vp)->n_sillyrename)
        return nfs_sillyrename(dvp, vp, cnp, false);
    if (in_use) {
        if (int error = VOP_GETATTR(vp, &va, cnp->cn_cred))
            return error;
        /* This is its hidden name, which will go in time. */
        if (va.va_nlink <= 1)
            return 0;
    }
    cache_purge1(vp, nullptr, 0, PURGE_PARENTS | PURGE_CHILDREN);
    return nfs_removerpc(dvp, cnp->cn_nameptr, cnp->cn_namelen, cnp->cn_cred, curlwp);
}

int nfs_remove(vop_remove_args *ap)
{
    vnode *vp = ap->a_vp;

    const int error = remove_file(ap->a_dvp, vp, ap->a_cnp);
    if (error)
        nfs_invalidate_attributes(VTONFS(vp));
    else
        ap->a_nlink = count_remaining_names(vp);
    if (vp == ap->a_dvp)
        vrele(vp);
    else
        vput(vp);
    return error;
}

int nfs_rmdir(vop_rmdir_args *ap)
{
    vnode *vp = ap->a_vp;
    const componentname *cnp = ap->a_cnp;

    if (vp == ap->a_dvp) {
        vrele(vp);
        return EINVAL;
    }
    const int error = remove_name(NFSPROC_RMDIR, ap->a_dvp, cnp->cn_nameptr, cnp->cn_namelen,
                                  cnp->cn_cred, curlwp);
    cache_purge1(vp, nullptr, 0, PURGE_PARENTS | PURGE_CHILDREN);
    vput(vp);
    return error;
}

int nfs_link(vop_link_args *ap)
{
    vnode *dvp = ap->a_dvp, *vp = ap->a_vp;
    componentname *cnp = ap->a_cnp;

    int error = vn_lock(vp, LK_EXCLUSIVE);
    if (error) {
        VOP_ABORTOP(dvp, cnp);
        return error;
    }
    error = kauth_authorize_vnode(cnp->cn_cred, KAUTH_VNODE_ADD_LINK, vp, dvp, 0);
    if (error) {
        VOP_UNLOCK(vp);
        VOP_ABORTOP(dvp, cnp);
        return error;
    }
    /* Whoever reads the file by its new name elsewhere should see all of it. */
    nfs_write_back(vp);
    error = nfs_linkrpc(dvp, vp, cnp->cn_nameptr, cnp->cn_namelen, cnp->cn_cred, curlwp);
    if (!error)
        cache_purge1(dvp, cnp->cn_nameptr, cnp->cn_namelen, 0);
    VOP_UNLOCK(vp);
    return error;
}

/* Nobody knows any more what the name stands for. */
static void purge_name(vnode *dvp, vnode *vp, const componentname *cnp)
{
    if (vp && vp->v_type == VDIR)
        cache_purge1(vp, nullptr, 0, PURGE_PARENTS | PURGE_CHILDREN);
    else
        cache_purge1(dvp, cnp->cn_nameptr, cnp->cn_namelen, 0);
}

/* The file that had the target's name, if it is in use, keeps a hidden one. */
static int rename_over(vnode *fdvp, const componentname *fcnp, vnode *tdvp, vnode *tvp,
                       const componentname *tcnp)
{
    const bool in_use = tvp && tvp->v_type != VDIR && namei_others_use(tcnp, tvp);
    const bool hidden =
        in_use && !VTONFS(tvp)->n_sillyrename && nfs_sillyrename(tdvp, tvp, tcnp, true) == 0;

    const int error = nfs_renamerpc(fdvp, fcnp->cn_nameptr, fcnp->cn_namelen, tdvp,
                                    tcnp->cn_nameptr, tcnp->cn_namelen, tcnp->cn_cred, curlwp);
    if (hidden && error)
        show_again(tdvp, tvp, tcnp);
    if (hidden && !error)
        vn_knote_post(tvp, NOTE_DELETE);
    return error;
}

int nfs_rename(vop_rename_args *ap)
{
    vnode *fdvp = ap->a_fdvp, *fvp = ap->a_fvp, *tdvp = ap->a_tdvp, *tvp = ap->a_tvp;
    int error = EXDEV;

    if (fvp->v_mount == tdvp->v_mount && (!tvp || fvp->v_mount == tvp->v_mount)) {
        const componentname *fcnp = ap->a_fcnp;
        /* Of two names for one file the first one goes. The server would leave both. */
        error = fvp == tvp
                    ? nfs_removerpc(fdvp, fcnp->cn_nameptr, fcnp->cn_namelen, fcnp->cn_cred, curlwp)
                    : rename_over(fdvp, fcnp, tdvp, tvp, ap->a_tcnp);
        if (tvp && !error)
            count_remaining_names(tvp);
        vn_knote_post(fdvp, NOTE_WRITE);
        vn_knote_post(tdvp, NOTE_WRITE);
        if (!error && fvp != tvp)
            vn_knote_post(fvp, NOTE_RENAME);
    }
    if (!error || error == EEXIST) {
        purge_name(fdvp, fvp, ap->a_fcnp);
        purge_name(tdvp, tvp, ap->a_tcnp);
    }
    if (tdvp == tvp)
        vrele(tdvp);
    else
        vput(tdvp);
    if (tvp)
        vput(tvp);
    vrele(fdvp);
    vrele(fvp);
    return error;
}
