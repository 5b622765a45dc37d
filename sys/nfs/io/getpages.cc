/*
 * Pages that somebody wants to use.
 *
 * Whoever is about to write to a page passes here first, unless it is known already that the page
 * may be written to: then it has no mark that would have to go, see nfs/node/commit.h.
 */
#include "abi/errno.h"
#include "miscfs/genfs/pages.h"
#include "nfs/io/io.h"
#include "nfs/node/commit.h"

template <class Change>
static void each_page(const vop_getpages_args *ap, int npages, Change change)
{
    for (int i = 0; i < npages; i++)
        if (ap->a_m[i] && ap->a_m[i] != PGO_DONTCARE)
            change(ap->a_m[i]);
}

/* They are no longer what the server has. */
static void prepare_writing(vnode *vp, const vop_getpages_args *ap, int npages)
    REQUIRES(VTONFS(vp)->n_commitlock, vp->v_uobj.vmobjlock)
{
    const off_t length = off_t{npages} * PAGE_SIZE;

    nfs_del_committed_range(vp, ap->a_offset, length);
    nfs_del_tobecommitted_range(vp, ap->a_offset, length);
    VTONFS(vp)->n_flag |= NMODIFIED;
    each_page(ap, npages, [](vm_page *pg) { pg->flags &= ~(PG_NEEDS_COMMIT | PG_RDONLY); });
}

/* The first one who writes to a file must be noticed. */
static void prepare_reading(vnode *vp, const vop_getpages_args *ap, int npages)
    REQUIRES(vp->v_uobj.vmobjlock)
{
    if (!(VTONFS(vp)->n_flag & NMODIFIED))
        each_page(ap, npages, [](vm_page *pg) { pg->flags |= PG_RDONLY; });
}

/*
 * Only what can be had at once: the pages' lock is held, and comes after `n_commitlock`. Also where
 * the page in the centre is missing, there may be others.
 */
static int get_resident(vop_getpages_args *ap)
{
    vnode *vp = ap->a_vp;
    const int npages = *ap->a_count;

    if (rw_write_held(vp->v_uobj.vmobjlock)) {
        if (!(ap->a_access_type & VM_PROT_WRITE)) {
            const int error = genfs_getpages(ap);
            prepare_reading(vp, ap, npages);
            return error;
        }
        if (mutex_tryenter(&VTONFS(vp)->n_commitlock)) {
            const int error = genfs_getpages(ap);
            prepare_writing(vp, ap, npages);
            mutex_exit(&VTONFS(vp)->n_commitlock);
            return error;
        }
    }
    *ap->a_count = 0;
    ap->a_m[ap->a_centeridx] = nullptr;
    return EBUSY;
}

int nfs_getpages(vop_getpages_args *ap)
{
    vnode *vp = ap->a_vp;
    const int npages = *ap->a_count;

    /* The server finds the storage. */
    ap->a_flags |= PGO_NOBLKALLOC;
    if (ap->a_flags & PGO_LOCKED)
        return get_resident(ap);
    const int error = genfs_getpages(ap);
    if (error || !ap->a_m || !(ap->a_flags & PGO_SYNCIO))
        return error;
    if (ap->a_access_type & VM_PROT_WRITE) {
        mutex_guard commits(VTONFS(vp)->n_commitlock);
        const rw_write_guard guard(*vp->v_uobj.vmobjlock);
        prepare_writing(vp, ap, npages);
    } else {
        const rw_write_guard guard(*vp->v_uobj.vmobjlock);
        prepare_reading(vp, ap, npages);
    }
    return 0;
}
