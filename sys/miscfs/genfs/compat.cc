/*
 * Pages of a file system that knows no blocks: it moves what is in them with its own VOP_READ() and
 * VOP_WRITE().
 */
#include "abi/errno.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"
#include "miscfs/genfs/node.h"
#include "miscfs/genfs/pages.h"
#include "uvm/pager/buf.h"
#include "uvm/pager/pager.h"
#include "uvm/uio.h"
#include "vfs/file/pages.h"
#include "vfs/mount/mount.h"

/* Behind the end of the file there is nothing to read. */
static int read_page(vnode *vp, char *to, off_t offset)
{
    buffer_uio uio(UIO_READ, to, PAGE_SIZE, offset);
    const int error = VOP_READ(vp, &uio, 0, curlwp->l_cred);
    // What was not read is at the end of the page. If the file ends 100 bytes into it, uio_resid
    // is PAGE_SIZE - 100, and zeros start at byte 100.
    memset(to + PAGE_SIZE - uio.uio_resid, 0, uio.uio_resid);
    return error;
}

static int read_missing(vnode *vp, vm_page **pages, unsigned count)
{
    const vaddr_t address =
        uvm_pagermapin(pages, int(count), PAGERMAP_READ | PAGERMAP_WAITOK, transfer_map_of(vp));
    int error = 0;
    // Only pages still marked PG_FAKE are read. The others have their contents already, and a read
    // would overwrite changes not yet written.
    for (unsigned i = 0; i < count && error == 0; i++)
        if (pages[i]->flags & PG_FAKE)
            error = read_page(vp, reinterpret_cast<char *>(address + ptoa(i)), pages[i]->offset);
    uvm_pagermapout(address, int(count));
    return error;
}

/* The flags say what is locked before and afterwards. */
int genfs_compat_getpages(vop_getpages_args *ap) UNCHECKED_LOCKS
{
    vnode *vp = ap->a_vp;
    uvm_object *uobj = &vp->v_uobj;
    unsigned count = unsigned(*ap->a_count);
    // The caller keeps the lock, so nothing here may sleep or allocate: only pages already present
    // are found.
    if (ap->a_flags & PGO_LOCKED) {
        uvn_findpages(uobj, ap->a_offset, &count, ap->a_m, nullptr,
                      UFP_NOWAIT | UFP_NOALLOC | UFP_NOBUSY |
                          (ap->a_access_type & VM_PROT_WRITE ? unsigned{UFP_SKIPRDONLY} : 0));
        return ap->a_m[ap->a_centeridx] ? 0 : EBUSY;
    }
    const bool is_behind = ap->a_offset + off_t{ap->a_centeridx} * PAGE_SIZE >= vp->v_size;
    if (is_behind || !(ap->a_flags & PGO_SYNCIO)) {
        rw_exit(uobj->vmobjlock);
        return is_behind ? EINVAL : 0;
    }
    uvn_findpages(uobj, ap->a_offset, &count, ap->a_m, nullptr, 0);
    // VOP_READ() may sleep, so the lock goes first; the pages stay busy and thus ours.
    rw_exit(uobj->vmobjlock);

    const int error = read_missing(vp, ap->a_m, count);
    rw_write_guard guard(*uobj->vmobjlock);
    if (error) {
        genfs_rel_pages(ap->a_m, count);
        return error;
    }
    for (unsigned i = 0; i < count; i++) {
        ap->a_m[i]->flags &= ~PG_FAKE;
        // A page may later be changed through a mapping, so whether it is dirty is left to be
        // found out from there.
        uvm_pagemarkdirty(ap->a_m[i], UVM_PAGE_STATUS_UNKNOWN);
        with_page_locked(ap->a_m[i], uvm_pageactivate);
    }
    return 0;
}

int genfs_compat_gop_write(vnode *vp, vm_page **pages, int npages, int)
{
    const vaddr_t address = uvm_pagermapin(pages, npages, PAGERMAP_WAITOK, transfer_map_of(vp));
    if (address == 0) {
        // The pages must be completed even when they could not be mapped, or they would stay busy.
        uvm_aio_aiodone_pages(pages, npages, true, ENOMEM);
        return ENOMEM;
    }
    const std::size_t length = std::size_t(npages) * PAGE_SIZE;
    const off_t offset = pages[0]->offset;
    /* What the last page has behind the file's end does not make it longer. */
    const off_t rest = clamp(vp->v_size - offset, off_t{0}, off_t(length));
    buffer_uio uio(UIO_WRITE, reinterpret_cast<void *>(address), std::size_t(rest), offset);
    const int error = VOP_WRITE(vp, &uio, 0, curlwp->l_cred);
    {
        mutex_guard guard(*vp->v_interlock);
        // Counted before the completion below, which counts it down again.
        vp->v_numoutput++;
    }
    // The write is already over. The buffer only carries its result and the mapping through the
    // usual completion, with the length of whole pages, not the shorter one written. It is not
    // touched after uvm_aio_aiodone().
    buf *bp = getiobuf(vp, true);
    buf_set_flags(bp, BC_BUSY | BC_AGE);
    bp->b_lblkno = offset >> vp->v_mount->mnt_fs_bshift;
    bp->b_data = reinterpret_cast<void *>(address);
    bp->b_bufsize = bp->b_bcount = int(length);
    bp->b_error = error;
    const int s = splvm();
    uvm_aio_aiodone(bp);
    splx(s);
    return error;
}
