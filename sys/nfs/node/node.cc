/* Nodes come, are used no more, and go. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "miscfs/genfs/pages.h"
#include "nfs/io/io.h"
#include "nfs/node/attributes.h"
#include "nfs/node/change.h"
#include "nfs/node/commit.h"
#include "nfs/node/ops.h"
#include "uvm/pager/pager.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uio.h"
#include "vfs/file/pages.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/losses.h"
#include "vfs/vnode/vnode_lock.h"

static constinit pool_cache_of<nfsnode> *node_cache = nullptr;
static constinit pool_cache_of<vattr> *attributes_cache = nullptr;

/* Pages may exist behind the end of what the server has. */
static void nfs_gop_size(vnode *vp, off_t size, off_t *end, int)
{
    *end = max(size, vp->v_size);
}

static int nfs_gop_alloc(vnode *, off_t, off_t, int, kauth_cred *)
{
    return 0;
}

/* Whoever writes to a page while it is on its way makes it dirty again, and has to be noticed. */
static int nfs_gop_write(vnode *vp, vm_page **pages, int npages, int flags)
{
    bool is_sent = true; /* and the server has only to keep it */

    if (VTONFS(vp)->n_flag & NCUTTING) {
        uvm_aio_aiodone_pages(pages, npages, true, ENOMEM); /* they stay as they are */
        return ENOMEM;
    }
    {
        const rw_write_guard guard(*vp->v_uobj.vmobjlock);
        for (int i = 0; i < npages; i++) {
            pmap_page_protect(pages[i], VM_PROT_READ);
            is_sent &= (pages[i]->flags & PG_NEEDS_COMMIT) != 0;
        }
    }
    if (!is_sent)
        genfs_count_transfer(vp, UIO_WRITE, !(flags & PGO_SYNCIO));
    const int error = genfs_gop_write(vp, pages, npages, flags);
    /* What a full server refuses is gone, and told as a loss: the rest still has to be written. */
    return flags & PGO_EVERYPAGE && (error == ENOSPC || error == EDQUOT) ? 0 : error;
}

static constinit const genfs_ops nfs_genfsops = {
    .gop_size = nfs_gop_size,
    .gop_alloc = nfs_gop_alloc,
    .gop_write = nfs_gop_write,
    .gop_putrange = nfs_gop_putrange,
};

int nfs_loadvnode(mount *, vnode *vp, const void *key, std::size_t length, const void **new_key)
{
    nfsnode *np = pool_cache_get(node_cache, PR_WAITOK);

    memset(static_cast<void *>(np), 0, sizeof(*np));
    np->n_fhsize = int(length);
    np->n_fhp = length <= sizeof(np->n_fh) ? np->n_fh : kmem_alloc(length, KM_SLEEP);
    memcpy(np->n_fhp, key, length);
    np->n_accstamp = -1;
    np->n_vattr = pool_cache_get(attributes_cache, PR_WAITOK);
    memset(np->n_vattr, 0, sizeof(*np->n_vattr));
    np->n_vnode = vp;
    np->n_acccred = np->n_rcred = np->n_wcred = kauth_cred_get();
    kauth_cred_hold(np->n_acccred);
    kauth_cred_hold(np->n_rcred);
    kauth_cred_hold(np->n_wcred);

    vp->v_tag = VT_NFS;
    vp->v_type = VNON;
    vp->v_op = nfsv2_vnodeop_p;
    vp->v_data = np;
    genfs_node_init(vp, &nfs_genfsops);
    uvm_vnp_setsize(vp, 0);
    *new_key = np->n_fhp;
    return 0;
}

int nfs_nget1(mount *mp, const void *handle, int size, nfsnode **npp, int lkflags)
{
    vnode *vp;

    if (int error = vcache_get(mp, handle, size, &vp))
        return error;
    if (int error = vn_lock(vp, LK_EXCLUSIVE | lkflags)) {
        vrele(vp);
        return error;
    }
    *npp = VTONFS(vp);
    return 0;
}

int nfs_get_new(vnode *dvp, const void *handle, int size, nfsnode **npp)
{
    vnode *vp;

    if (nfs_is_handle_of(VTONFS(dvp), handle, size))
        return EEXIST;
    if (int error = vcache_get(dvp->v_mount, handle, size, &vp))
        return error;
    if (int error = vn_lock_below(vp, LK_EXCLUSIVE)) {
        vrele(vp);
        return error == EBUSY ? int{EEXIST} : error;
    }
    *npp = VTONFS(vp);
    return 0;
}

/* Until then the directory, and so the mount, is in use. */
static void nfs_sillyworker(errand *removal)
{
    auto *moved = record_of<nfssillyrec, &nfssillyrec::sr_removal>(removal);
    vnode *dvp = moved->sr_dvp;

    if (int error = vn_lock(dvp, LK_EXCLUSIVE)) {
        printf("%s: vp=%p error=%d\n", __func__, static_cast<void *>(dvp), error);
        vrele(dvp);
    } else {
        nfs_removeit(moved);
        vput(dvp);
    }
    kauth_cred_free(moved->sr_cred);
    kmem_delete(moved);
}

/* The file has no name any more: nobody will read it again, nor miss what the server refused. */
static void forget_data(vnode *vp)
{
    nfs_vinvalbuf(vp, 0, VTONFS(vp)->n_wcred, curlwp, true);
    vn_take_loss(vp);
}

static bool has_hidden_name(void *, vnode *vp)
{
    const nfsnode *np = VTONFS(vp);
    return np && np->n_sillyrename;
}

/* Only the thread that unmounts gets to the files any more, so no errand can do it. */
void nfs_remove_hidden_names(mount *mp)
{
    for (vnode_walk walk(mp); vnode *vp = walk.next(has_hidden_name);) {
        vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
        nfsnode *np = VTONFS(vp);
        nfssillyrec *moved = std::exchange(np->n_sillyrename, nullptr);
        if (np->n_flag & NREMOVED)
            forget_data(vp);
        vput(vp);
        nfs_sillyworker(&moved->sr_removal);
    }
}

int nfs_inactive(vop_inactive_args *ap)
{
    vnode *vp = ap->a_vp;
    nfsnode *np = VTONFS(vp);

    nfs_delayedtruncate(vp);
    nfssillyrec *moved = std::exchange(np->n_sillyrename, nullptr);
    *ap->a_recycle = np->n_flag & NREMOVED;
    if (*ap->a_recycle)
        forget_data(vp);
    np->n_flag &= NFLUSHWANT | NFLUSHINPROG | NMODIFIED | NTRUNCDELAYED | NDIREOFKNOWN;
    if (vp->v_type == VDIR)
        nfs_invaldircache(vp, NFS_INVALDIRCACHE_FORCE | NFS_INVALDIRCACHE_KEEPEOF);
    /* The directory cannot be locked here: it comes before what is in it. */
    if (moved)
        errand_queue(vp->v_mount, &moved->sr_removal, nfs_sillyworker);
    return 0;
}

int nfs_reclaim(vop_reclaim_args *ap)
{
    vnode *vp = ap->a_vp;
    nfsnode *np = VTONFS(vp);

    VOP_UNLOCK(vp);
    if (vp->v_type == VDIR)
        nfs_donedircache(vp);
    KASSERT(!np->n_dirgens);
    if (np->n_fhp != np->n_fh)
        kmem_free(np->n_fhp, np->n_fhsize);
    if (vp->v_type == VREG)
        mutex_destroy(&np->n_commitlock);
    genfs_node_destroy(vp);
    {
        mutex_guard guard(*vp->v_interlock);
        vp->v_data = nullptr;
    }
    kauth_cred_free(np->n_acccred);
    kauth_cred_free(np->n_rcred);
    kauth_cred_free(np->n_wcred);
    pool_cache_put(attributes_cache, np->n_vattr);
    pool_cache_put(node_cache, np);
    return 0;
}

void nfs_node_init()
{
    node_cache = pool_cache_init<nfsnode>({.name = "nfsnodepl"});
    attributes_cache = pool_cache_init<vattr>({.name = "nfsvapl"});
}

void nfs_node_done()
{
    pool_cache_destroy(attributes_cache);
    pool_cache_destroy(node_cache);
}
