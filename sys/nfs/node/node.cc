/* Nodes come, are used no more, and go. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "nfs/io/io.h"
#include "nfs/node/attributes.h"
#include "nfs/node/commit.h"
#include "nfs/node/ops.h"
#include "uvm/pager/pager.h"
#include "uvm/pmap/pmap.h"
#include "vfs/file/pages.h"
#include "vfs/mount/fstrans.h"

static constinit pool_cache_of<nfsnode> *node_cache = nullptr;
static constinit pool_cache_of<vattr> *attributes_cache = nullptr;

/*
 * Hidden names that are to go. Each keeps its directory, and so the mount, in use. As a server may
 * be silent, the queue only hands them on to a thread for each server, which lives as long as it
 * has some to remove.
 */
static constinit workqueue *removals = nullptr;
static constinit kmutex removals_lock = {};
static constinit kcondvar removals_cv = {};
static constinit list<nfssillyrec, &nfssillyrec::sr_link> removals_due GUARDED_BY(removals_lock);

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
    if (VTONFS(vp)->n_flag & NCUTTING) {
        uvm_aio_aiodone_pages(pages, npages, true, ENOMEM); /* they stay as they are */
        return ENOMEM;
    }
    {
        const rw_write_guard guard(*vp->v_uobj.vmobjlock);
        for (int i = 0; i < npages; i++)
            pmap_page_protect(pages[i], VM_PROT_READ);
    }
    return genfs_gop_write(vp, pages, npages, flags);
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
    np->n_rcred = np->n_wcred = kauth_cred_get();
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

int nfs_inactive(vop_inactive_args *ap)
{
    vnode *vp = ap->a_vp;
    nfsnode *np = VTONFS(vp);

    nfs_delayedtruncate(vp);
    nfssillyrec *moved = std::exchange(np->n_sillyrename, nullptr);
    *ap->a_recycle = np->n_flag & NREMOVED;
    /* Nobody will read it again. */
    if (*ap->a_recycle)
        nfs_vinvalbuf(vp, 0, np->n_wcred, curlwp, true);
    np->n_flag &= NFLUSHWANT | NFLUSHINPROG | NMODIFIED | NTRUNCDELAYED | NDIREOFKNOWN;
    if (vp->v_type == VDIR)
        nfs_invaldircache(vp, NFS_INVALDIRCACHE_FORCE | NFS_INVALDIRCACHE_KEEPEOF);
    /* The directory cannot be locked here: it comes before what is in it. */
    if (moved) {
        mutex_guard guard(removals_lock);
        removals_due.push_front(moved);
        workqueue_enqueue(removals, &moved->sr_work, nullptr);
    }
    return 0;
}

static nfssillyrec *find_removal(const mount *mp, removal state) REQUIRES(removals_lock)
{
    for (nfssillyrec &moved : removals_due)
        if (moved.sr_mount == mp && moved.sr_state == state)
            return &moved;
    return nullptr;
}

/* Answers the next one of the same server, if there is one. */
static nfssillyrec *remove_hidden(nfssillyrec *moved)
{
    vnode *dvp = moved->sr_dvp;
    nfssillyrec *next;

    if (int error = vn_lock(dvp, LK_EXCLUSIVE)) {
        printf("%s: vp=%p error=%d\n", __func__, static_cast<void *>(dvp), error);
        vrele(dvp);
    } else {
        nfs_removeit(moved);
        vput(dvp);
    }
    fstrans_lwp_dtor(curlwp); /* or a mount that goes would stay until the next removal */
    {
        mutex_guard guard(removals_lock);
        removals_due.remove(moved);
        next = find_removal(moved->sr_mount, removal::READY);
        if (next)
            next->sr_state = removal::GOING;
        cv_broadcast(&removals_cv);
    }
    kauth_cred_free(moved->sr_cred);
    kmem_delete(moved);
    return next;
}

static void remove_all_hidden(nfssillyrec *moved)
{
    while (moved)
        moved = remove_hidden(moved);
}

static void removal_thread(void *moved)
{
    remove_all_hidden(static_cast<nfssillyrec *>(moved));
    kthread_exit(0);
}

/* Without memory for another thread, all others wait for this one. */
static void nfs_sillyworker(work *item, void *)
{
    auto moved = record_of<nfssillyrec, &nfssillyrec::sr_work>(item);
    {
        mutex_guard guard(removals_lock);
        const bool has_thread = find_removal(moved->sr_mount, removal::GOING);
        moved->sr_state = has_thread ? removal::READY : removal::GOING;
        if (has_thread)
            return;
    }
    if (kthread_create({.function = removal_thread, .argument = moved, .flags = KTHREAD_MPSAFE},
                       nullptr, "nfssilly"))
        remove_all_hidden(moved);
}

static bool has_removals(const mount *mp) REQUIRES(removals_lock)
{
    for (const nfssillyrec &moved : removals_due)
        if (moved.sr_mount == mp)
            return true;
    return false;
}

void nfs_await_removals(mount *mp)
{
    constexpr int patience = 5; /* seconds: the server may be silent */
    mutex_guard guard(removals_lock);

    while (has_removals(mp))
        if (cv_timedwait_sig(&removals_cv, &removals_lock, patience * hz))
            return;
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
    cv_init(&removals_cv, "nfssilly");
    if (workqueue_create(&removals, {.name = "nfssilly", .function = nfs_sillyworker}))
        panic("nfs_node_init");
}

void nfs_node_done()
{
    workqueue_destroy(removals);
    {
        mutex_guard guard(removals_lock);
        while (!removals_due.empty())
            cv_wait(&removals_cv, &removals_lock);
    }
    pool_cache_destroy(attributes_cache);
    pool_cache_destroy(node_cache);
}
