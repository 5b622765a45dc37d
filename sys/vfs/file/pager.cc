/* The pager of files, which passes everything on to the file system. */
#include "abi/errno.h"
#include "abi/vmentry.h"
#include "kern/base/assert.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pager/readahead.h"
#include "uvm/pager/ubc.h"
#include "uvm/uvm.h"
#include "vfs/file/pages.h"
#include "vfs/mount/mount.h"
#include "vfs/name/cwd.h"
#include "vfs/vnode/losses.h"
#include "vfs/vnode/syncer.h"
#include <utility>

/* A vnode begins with its object. */
static vnode *vnode_of(uvm_object *uobj)
{
    return record_of<vnode, &vnode::v_uobj>(uobj);
}

static void uvn_reference(uvm_object *uobj)
{
    vref(vnode_of(uobj));
}

static void uvn_detach(uvm_object *uobj)
{
    vrele(vnode_of(uobj));
}

void uvn_detach_later(uvm_object *uobj)
{
    vrele_async(vnode_of(uobj));
}

/* Null: there is no memory for it. */
static uvm_ractx *readahead_context(vnode *vp) LETS_GO(vp->v_uobj.vmobjlock)
{
    if (vp->v_ractx)
        return vp->v_ractx;
    // The lock is given up for the allocation. Another thread may store its context meanwhile, so
    // the field is looked at again and the spare one is freed.
    rw_exit(vp->v_uobj.vmobjlock);
    uvm_ractx *ra = uvm_ra_allocctx();
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    if (!vp->v_ractx)
        vp->v_ractx = std::exchange(ra, nullptr);
    if (ra)
        uvm_ra_freectx(ra);
    return vp->v_ractx;
}

/* The object is the vnode's, and so is its lock. */
static int uvn_get(uvm_object *uobj, voff_t offset, vm_page **pages, int *npages, int center,
                   vm_prot_t access, int advice, int flags) UNCHECKED_LOCKS
{
    vnode *vp = vnode_of(uobj);
    // Read-ahead may drop the object's lock, which PGO_LOCKED forbids, and pages about to be
    // overwritten need not be read.
    if (vp->v_type == VREG && !(flags & (PGO_LOCKED | PGO_WILLOVERWRITE)))
        uvm_ra_request(readahead_context(vp), advice, uobj, offset,
                       std::size_t(*npages) * PAGE_SIZE, access & VM_PROT_WRITE);
    const int error = VOP_GETPAGES(vp, offset, pages, npages, center, access, advice, flags);
    KASSERT(!(flags & PGO_LOCKED) || rw_lock_held(uobj->vmobjlock));
    return error;
}

/*
 * The page daemon has no reference, and the vnode may lose its file while the object is unlocked.
 * The object's lock is the vnode's.
 */
static int uvn_put(uvm_object *uobj, voff_t start, voff_t end, int flags) UNCHECKED_LOCKS
{
    vnode *vp = vnode_of(uobj);
    const bool unreferenced = curlwp == uvm.pagedaemon_lwp;

    KASSERT(rw_write_held(uobj->vmobjlock));
    // The hold must span the whole call, as the vnode is still used after the object's lock has
    // been dropped.
    if (unreferenced)
        vhold(vp);
    const int error = VOP_PUTPAGES(vp, start, end, flags);
    if (unreferenced)
        holdrele(vp);
    return error;
}

static void uvn_markdirty(vm_page *pg)
{
    vnode *vp = vnode_of(pg->uobject);
    KASSERT(rw_write_held(vp->v_uobj.vmobjlock));
    mutex_guard guard(*vp->v_interlock);
    // Looked at under the interlock, so that two threads dirtying pages do not both put the vnode
    // on the list.
    if (!(vp->v_iflag & VI_ONWORKLST))
        vn_syncer_add_to_worklist(vp, filedelay);
}

static void uvn_lost(uvm_object *uobj, int error)
{
    vnode *vp = vnode_of(uobj);
    mutex_guard guard(*vp->v_interlock);
    vn_note_loss(vp, error);
}

static int uvn_settle(uvm_object *uobj, voff_t start, voff_t end)
{
    vnode *vp = vnode_of(uobj);
    const int error =
        vn_fsync(vp, curlwp->l_cred, FSYNC_WAIT | FSYNC_DATAONLY | FSYNC_CACHE, start, end);
    // Taken after the flush, so that a loss noted while it ran counts as well. An earlier loss is
    // reported even if this flush went well, and comes before the flush's own error.
    const int lost = vn_take_loss(vp);
    return lost ? lost : error;
}

constinit const uvm_pagerops uvm_vnodeops = {
    .pgo_reference = uvn_reference,
    .pgo_detach = uvn_detach,
    .pgo_get = uvn_get,
    .pgo_put = uvn_put,
    .pgo_markdirty = uvn_markdirty,
    .pgo_lost = uvn_lost,
    .pgo_settle = uvn_settle,
};

bool uvn_text_p(uvm_object *uobj)
{
    return vnode_of(uobj)->v_iflag & VI_EXECMAP;
}

void uvn_markexec(uvm_object *uobj)
{
    vn_markexec(vnode_of(uobj));
}

bool uvn_noexec_p(uvm_object *uobj)
{
    const vnode *vp = vnode_of(uobj);
    // A vnode without a mount counts as one that allows execution.
    return vp->v_mount && vp->v_mount->mnt_flag & MNT_NOEXEC;
}

// Each call with `any` takes a hold and each one without drops it, so the two must alternate: call
// it when the first page comes and when the last one goes, not for every page.
void uvn_has_pages(uvm_object *uobj, bool any)
{
    vnode *vp = vnode_of(uobj);
    mutex_guard guard(*vp->v_interlock);
    if (any) {
        vholdl(vp);
        vp->v_iflag |= VI_PAGES;
    } else {
        // The flag goes before the hold, since the hold may be what keeps the vnode.
        vp->v_iflag &= ~VI_PAGES;
        holdrelel(vp);
    }
}

void uvn_describe(uvm_object *uobj, lwp *l, kinfo_vmentry *record)
{
    vnode *vp = vnode_of(uobj);
    vattr va;
    vn_lock(vp, LK_SHARED | LK_RETRY);
    // If the attributes cannot be had, their fields in the record stay as the caller left them;
    // the path is still tried.
    if (VOP_GETATTR(vp, &va, l->l_cred) == 0) {
        record->kve_vn_fileid = va.va_fileid;
        record->kve_vn_size = va.va_size;
        record->kve_vn_fsid = va.va_fsid;
        record->kve_vn_rdev = va.va_rdev;
        record->kve_vn_type = vp->v_type;
        record->kve_vn_mode = va.va_mode;
    }
    VOP_UNLOCK(vp);
    if (vnode_to_path(record->kve_path, sizeof(record->kve_path), vp, l, l->l_proc))
        record->kve_path[0] = '\0';
}

namespace
{

/* A walk over the slots and over the object's pages together. */
struct page_search {
    uvm_object *uobj;
    uvm_page_array *array;
    unsigned flags;

    void relock() ACQUIRES(uobj->vmobjlock)
    {
        // The array remembers pages found under the lock. While it was open they may have been
        // freed or replaced, so they must be looked up again.
        uvm_page_array_clear(array);
        rw_enter(uobj->vmobjlock, RW_WRITER);
    }
};

} // namespace

/* ENOMEM: there is no memory, and none will come or nobody may wait for it. EAGAIN: look again. */
static int make_page(page_search &search, voff_t offset, vm_page **slot)
    LETS_GO(search.uobj->vmobjlock)
{
    if (search.flags & UFP_NOALLOC)
        return ENOENT;
    vm_page *pg = uvm_pagealloc(search.uobj, offset, nullptr, 0);
    if (pg) {
        KASSERTMSG(uvm_pagegetdirty(pg) == UVM_PAGE_STATUS_CLEAN, "page %p not clean",
                   static_cast<void *>(pg));
        *slot = pg;
        return 0;
    }
    if (search.flags & UFP_NOWAIT)
        return ENOMEM;
    // Another thread may make this very page while the lock is open. EAGAIN therefore sends the
    // caller back to the lookup and not straight to another allocation. The lock is taken again
    // even if the wait fails.
    rw_exit(search.uobj->vmobjlock);
    /* Were everybody to wait for a page of a file, nobody would end and give any back. */
    const int error = uvm_await_page("uvnfp1");
    search.relock();
    return error ? error : EAGAIN;
}

// EAGAIN means that the lock was open and the lookup must be repeated; any other error leaves the
// slot empty. Pages that are skipped are also passed in the array, so that the next slot does not
// meet them again.
static int take_page(page_search &search, vm_page *pg, vm_page **slot)
    LETS_GO(search.uobj->vmobjlock)
{
    if (search.flags & UFP_SKIPCACHED) {
        uvm_page_array_advance(search.array);
        return EEXIST;
    }
    if (pg->flags & PG_BUSY) {
        if (search.flags & UFP_NOWAIT) {
            uvm_page_array_advance(search.array);
            return EBUSY;
        }
        uvm_pagewait(pg, search.uobj->vmobjlock, "uvnfp2");
        search.relock();
        return EAGAIN;
    }
    if (search.flags & UFP_SKIPRDONLY && pg->flags & PG_RDONLY) {
        uvm_page_array_advance(search.array);
        return EROFS;
    }
    // The array is not advanced here: a clean page ends the search of uvn_findpages().
    if (search.flags & UFP_DIRTYPAGES && !uvm_pagecheckdirty(pg, false))
        return ENOENT;
    if (!(search.flags & UFP_NOBUSY))
        pg->flags |= PG_BUSY;
    uvm_page_array_advance(search.array);
    *slot = pg;
    return 0;
}

/* Has the slot got its page? */
static bool uvn_findpage(page_search &search, voff_t offset, vm_page **slot, unsigned nleft)
    LETS_GO(search.uobj->vmobjlock)
{
    // A slot filled by the caller is left alone and not counted, but the walk has to pass its page
    // to stay in step with the slots.
    if (*slot) {
        vm_page *next = uvm_page_array_peek(search.array);
        if (next && next->offset == offset)
            uvm_page_array_advance(search.array);
        return false;
    }
    int error;
    do {
        // The walk yields the nearest page in its direction, not necessarily the one wanted. With
        // pages of 4 KiB at 0 and 8192, a search for 4096 yields the one at 8192, which means a
        // hole, and make_page() is asked.
        vm_page *pg = uvm_page_array_fill_and_peek(search.array, offset, nleft);
        error = pg && pg->offset == offset ? take_page(search, pg, slot)
                                           : make_page(search, offset, slot);
    } while (error == EAGAIN);
    return error == 0;
}

int uvn_findpages(uvm_object *uobj, voff_t offset, unsigned *npages, vm_page **pages,
                  uvm_page_array *array, unsigned flags)
{
    KASSERT(flags & UFP_NOBUSY ? rw_lock_held(uobj->vmobjlock) : rw_write_held(uobj->vmobjlock));
    // Such a caller may hold the lock as a reader. Waiting or allocating would open it and take it
    // again as a writer, so both must be ruled out.
    KASSERT(!(flags & UFP_NOBUSY) ||
            (flags & (UFP_NOWAIT | UFP_NOALLOC)) == (UFP_NOWAIT | UFP_NOALLOC));
    uvm_page_array own;
    page_search search = {uobj, array ? array : &own, flags};
    if (!array)
        uvm_page_array_init(&own, uobj,
                            (flags & UFP_DESCENDING ? int{UVM_PAGE_ARRAY_FILL_BACKWARD} : 0) |
                                (flags & UFP_DIRTYPAGES
                                     ? UVM_PAGE_ARRAY_FILL_DIRTY | UVM_PAGE_ARRAY_FILL_DENSE
                                     : 0));
    const bool descending = flags & UFP_DESCENDING;
    int found = 0;
    for (unsigned i = 0; i < *npages; i++) {
        // Descending, with 4 slots and offset 12288, slot 3 is filled first from 12288, then slot
        // 2 from 8192, and so on down to slot 0.
        vm_page **slot = &pages[descending ? *npages - 1 - i : i];
        const voff_t distance = voff_t{i} * PAGE_SIZE;
        if (uvn_findpage(search, descending ? offset - distance : offset + distance, slot,
                         *npages - i)) {
            found++;
        } else if (flags & UFP_DIRTYPAGES) {
            *npages = i;
            // `*npages` is now the length of the unbroken run. Descending, the run lies at the far
            // end of the slots: 3 found of 8 are in slots 5 to 7. Without UFP_DIRTYPAGES gaps are
            // passed over and `*npages` is unchanged.
            break;
        }
    }
    if (!array)
        uvm_page_array_fini(&own);
    return found;
}

static void check_size([[maybe_unused]] const vnode *vp, [[maybe_unused]] voff_t size)
{
    KASSERT(size != VSIZENOTSET && size >= 0);
    KASSERT(vp->v_size <= vp->v_writesize);
}

void uvm_vnp_setsize(vnode *vp, voff_t size)
{
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    check_size(vp, size);
    // While a write is under way and the two sizes differ, the end may move to the announced size
    // or back, but not to some third size beyond the old end.
    KASSERT(vp->v_size == vp->v_writesize || size == vp->v_writesize || size <= vp->v_size);
    /* Pages behind the new end go before anybody can see it. */
    const voff_t end = round_page(size);
    // Compared with `v_writesize`, because a write that failed may have left pages beyond
    // `v_size`. Shrinking from 10000 to 5000 frees from 8192 on; the page holding the new end
    // stays. `end` is negative if rounding up a huge size overflows.
    if (vp->v_writesize > end && vp->v_writesize != VSIZENOTSET && end >= 0) {
        VOP_PUTPAGES(vp, end, 0, PGO_FREE | PGO_SYNCIO);
        // VOP_PUTPAGES() comes back with the object unlocked.
        rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    }
    {
        // Sizes change under both the object's lock and the interlock, so holding either one is
        // enough to read them steadily.
        mutex_guard guard(*vp->v_interlock);
        vp->v_size = vp->v_writesize = size;
    }
    rw_exit(vp->v_uobj.vmobjlock);
}

// Announces how far a write will reach before its pages are made. `v_size` is untouched, so the
// file's visible end moves only with uvm_vnp_setsize().
void uvm_vnp_setwritesize(vnode *vp, voff_t size)
{
    rw_write_guard object_guard(*vp->v_uobj.vmobjlock);
    check_size(vp, size);
    KASSERT(vp->v_size != VSIZENOTSET && vp->v_writesize != VSIZENOTSET);
    KASSERT(vp->v_size <= size);
    mutex_guard guard(*vp->v_interlock);
    vp->v_writesize = size;
}

int uvm_vnp_clear_gap(vnode *vp, voff_t end_of_gap)
{
    // Call it before `v_size` grows, as the old end is read from there. With a size of 5000 and a
    // gap up to 20000, the 3192 bytes up to 8192 are cleared; with a gap up to 6000, 1000 bytes.
    // An end on a page boundary leaves nothing to do.
    const voff_t size = vp->v_size, end = min(round_page(size), end_of_gap);
    return size < end ? ubc_zerorange(&vp->v_uobj, size, vsize_t(end - size), 0) : 0;
}
