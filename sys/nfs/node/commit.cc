/*
 * Keeps two byte ranges for each node, one still to be committed and one that was, together with
 * the marks on its pages. An unstable write moves bytes out of the second range into the first,
 * and a COMMIT of all of them merges the first into the second. After a restart of the server only
 * a counter of the mount goes up; nfs_check_restarts compares it with the node's own and drops
 * ranges and marks if they differ.
 */
#include "nfs/node/commit.h"
#include "lib/libkern/minmax.h"
#include "nfs/nfsmount.h"
#include "uvm/object/object.h"
#include "uvm/page/page.h"
#include "uvm/pager/pager.h"

namespace
{
/* One of a node's two ranges: the bytes from `lo` on, up to `hi`. */
struct range {
    // References into the node: whoever changes a range changes the node at once, and needs
    // n_commitlock for as long as he uses it.
    off_t &lo, &hi;
    int &flags;
    const int valid; /* the flag that says whether there is one */

    void set(off_t from, off_t to)
    {
        lo = from;
        hi = to;
        // Both ranges have their flag in the same word, so only the own bit may change. An empty
        // range clears it: taking 100 to 200 away from itself ends here as 200 to 200.
        flags = from < to ? flags | valid : flags & ~valid;
    }

    bool is_valid() const { return flags & valid; }
    bool holds(off_t from, off_t to) const { return is_valid() && from >= lo && to <= hi; }

    void add(off_t from, off_t to)
    {
        if (is_valid())
            set(min(lo, from), max(hi, to));
        else
            set(from, to);
    }

    /* There is one range, so a piece from the middle takes one of its sides along. */
    void remove(off_t from, off_t to)
    {
        // Ends that only touch do not overlap: 200 to 300 takes nothing from 100 to 200.
        if (!is_valid() || from >= to || from >= hi || to <= lo)
            return;
        const bool keep_start = from > lo && (to >= hi || from - lo < hi - to);
        if (keep_start)
            set(lo, from);
        else
            set(min(to, hi), hi);
    }
};
} // namespace

static range committed(nfsnode *np) REQUIRES(np->n_commitlock)
{
    return {np->n_commitlo, np->n_commithi, np->n_commitflags, NFS_COMMIT_DONE_VALID};
}

static range to_be_committed(nfsnode *np) REQUIRES(np->n_commitlock)
{
    return {np->n_tocommitlo, np->n_tocommithi, np->n_commitflags, NFS_COMMIT_PUSH_VALID};
}

bool nfs_in_committed_range(vnode *vp, off_t offset, off_t length)
{
    return committed(VTONFS(vp)).holds(offset, offset + length);
}

bool nfs_in_tobecommitted_range(vnode *vp, off_t offset, off_t length)
{
    return to_be_committed(VTONFS(vp)).holds(offset, offset + length);
}

void nfs_add_committed_range(vnode *vp, off_t offset, off_t length)
{
    range done = committed(VTONFS(vp));
    const off_t end = offset + length;

    // Only pieces that overlap or touch may be joined, since add() would fill a gap with bytes
    // that no COMMIT covered. With 0 to 10 known, 20 to 25 is ignored, but 20 to 40 takes its
    // place.
    if (!done.is_valid() || (offset <= done.hi && end >= done.lo))
        done.add(offset, end);
    else if (length > done.hi - done.lo)
        done.set(offset, end);
}

void nfs_add_tobecommitted_range(vnode *vp, off_t offset, off_t length)
{
    nfs_del_committed_range(vp, offset, length);
    to_be_committed(VTONFS(vp)).add(offset, offset + length);
}

void nfs_del_committed_range(vnode *vp, off_t offset, off_t length)
{
    committed(VTONFS(vp)).remove(offset, offset + length);
}

void nfs_del_tobecommitted_range(vnode *vp, off_t offset, off_t length)
{
    to_be_committed(VTONFS(vp)).remove(offset, offset + length);
}

void nfs_merge_commit_ranges(vnode *vp)
{
    range push = to_be_committed(VTONFS(vp));

    KASSERT(push.is_valid());
    // `push` looks into the node, so it has to be read before it is emptied.
    nfs_add_committed_range(vp, push.lo, push.hi - push.lo);
    push.set(0, 0);
}

void nfs_gop_putrange(vnode *vp, off_t offset, off_t *low, off_t *high)
{
    const auto is_sent = [vp](off_t at) {
        const vm_page *pg = uvm_pagelookup(&vp->v_uobj, at);
        return pg && pg->flags & PG_NEEDS_COMMIT;
    };
    // A page that is not in memory counts as one without the mark. The range grows by up to
    // MAXPHYS to each side and ends where the mark changes.
    const bool sent = is_sent(offset);

    *low = offset;
    while (*low > 0 && offset - *low < off_t(MAXPHYS) && is_sent(*low - PAGE_SIZE) == sent)
        *low -= PAGE_SIZE;
    *high = offset + PAGE_SIZE;
    while (*high - offset < off_t(MAXPHYS) && is_sent(*high) == sent)
        *high += PAGE_SIZE;
}

/* They are dirty still, so they will go to the server once more. */
static void unmark_pages(uvm_object *uobj, voff_t offset, voff_t end)
{
    const rw_write_guard guard(*uobj->vmobjlock);
    uvm_page_array pages;

    uvm_page_array_init(&pages, uobj, 0);
    while (vm_page *pg = uvm_page_array_fill_and_peek(&pages, offset, 0)) {
        if (pg->offset >= end)
            break;
        // When the array is used up it is filled again from here, so this must already be past the
        // page just seen.
        offset = pg->offset + PAGE_SIZE;
        uvm_page_array_advance(&pages);
        pg->flags &= ~PG_NEEDS_COMMIT;
    }
    uvm_page_array_fini(&pages);
}

void nfs_forget_sent(vnode *vp, off_t offset, off_t length)
{
    nfs_del_tobecommitted_range(vp, offset, length);
    // Pages that are covered only in part lose the mark, too: with pages of 4096 bytes, 5000 to
    // 9000 unmarks those at 4096 and 8192.
    unmark_pages(&vp->v_uobj, trunc_page(offset), offset + length);
}

void nfs_check_restarts(vnode *vp)
{
    nfsnode *np = VTONFS(vp);
    const unsigned restarts = VFSTONFS(vp->v_mount)->nm_restarts;
    // The lock of the pages is taken inside this one, here as in nfs_forget_sent. Taking them the
    // other way round elsewhere could deadlock.
    mutex_guard guard(np->n_commitlock);

    if (np->n_restarts == restarts)
        return;
    np->n_restarts = restarts;
    committed(np).set(0, 0);
    to_be_committed(np).set(0, 0);
    unmark_pages(&vp->v_uobj, 0, INT64_MAX);
}

void nfs_clearcommit(mount *mp)
{
    nfsmnt *nmp = VFSTONFS(mp);
    const rw_write_guard writers(nmp->nm_verflock);
    mutex_guard guard(nmp->nm_lock);

    /* Several threads may hear of it. The first one is here after all who wrote before. */
    if (!(nmp->nm_state & NMS_STALEVERF))
        return;
    // This voids the ranges of all files of the mount without visiting a single one.
    nmp->nm_restarts++;
    nmp->nm_state &= ~NMS_STALEVERF;
}
