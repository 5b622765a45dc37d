/*
 * Pages on their way to the server.
 *
 * A page may be forgotten only when the server has its bytes on its disk. So a page that somebody
 * waits for, or that is about to be freed, is written there at once. Others are sent in unstable
 * writes, and committed when their turn comes again.
 */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"
#include "nfs/io/buffer.h"
#include "nfs/io/io.h"
#include "nfs/io/transfer.h"
#include "nfs/node/commit.h"
#include "nfs/rpc/protocol.h"
#include "nfs/rpc/request.h"
#include "nfs/rpc/transport.h"
#include "uvm/pager/pager.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uio.h"

constinit unsigned long nfs_commitsize = 0;

namespace
{
/* The pages behind a buffer. They are busy. */
class written_pages
{
public:
    explicit written_pages(const buf *bp);

    /* The server has all of them, in its memory at least. */
    bool are_sent() const;
    /* Nobody will write them once more: they are to be freed, or not the file's own but swap. */
    bool are_leaving() const { return leaving_; }

    /*
     * They cannot change any more. The result is how many bytes of the file they hold: it may have
     * grown since the buffer was made.
     */
    off_t set_sent(off_t length);
    void clear_sent();
    void keep_dirty(); /* their turn comes again */
    void drop();       /* what the server refused is not the file's contents */

private:
    template <class Change>
    void each(Change change)
    {
        if (foreign_)
            return;
        const rw_write_guard guard(*vp_->v_uobj.vmobjlock);
        for (int i = 0; i < count_; i++)
            change(pages_[i]);
    }

    vnode *vp_;
    vm_page *pages_[MAXPHYS / PAGE_SIZE];
    int count_;
    bool foreign_ = false, leaving_ = false;
};
} // namespace

written_pages::written_pages(const buf *bp)
    : vp_(bp->b_vp), count_(int(atop(round_page(vsize_t(bp->b_bcount)))))
{
    const off_t offset = off_t(bp->b_blkno) * DEV_BSIZE;
    const rw_read_guard guard(*vp_->v_uobj.vmobjlock);

    KASSERT(count_ <= int(MAXPHYS / PAGE_SIZE));
    for (int i = 0; i < count_; i++) {
        vm_page *pg = uvm_pageratop(vaddr_t(bp->b_data) + ptoa(i));
        KASSERT(pg->flags & PG_BUSY);
        pages_[i] = pg;
        foreign_ |= pg->uobject != &vp_->v_uobj || pg->offset != offset + off_t(ptoa(i));
        leaving_ |= foreign_ || pg->flags & (PG_RELEASED | PG_PAGEOUT);
    }
}

bool written_pages::are_sent() const
{
    const rw_read_guard guard(*vp_->v_uobj.vmobjlock);

    for (int i = 0; i < count_; i++)
        if (!(pages_[i]->flags & PG_NEEDS_COMMIT))
            return false;
    return true;
}

off_t written_pages::set_sent(off_t length)
{
    each([](vm_page *pg) {
        pg->flags |= PG_NEEDS_COMMIT | PG_RDONLY;
        pmap_page_protect(pg, VM_PROT_READ | VM_PROT_EXECUTE);
    });
    return max(length, min(off_t(ptoa(count_)), vp_->v_writesize - pages_[0]->offset));
}

void written_pages::clear_sent()
{
    each([](vm_page *pg) { pg->flags &= ~(PG_NEEDS_COMMIT | PG_RDONLY); });
}

void written_pages::keep_dirty()
{
    each([](vm_page *pg) {
        pg->flags &= ~(PG_RELEASED | PG_FAILURES); /* the server has not refused it */
        uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
    });
}

void written_pages::drop()
{
    each([](vm_page *pg) {
        pg->flags |= PG_FAILURES; /* so that nobody tries again */
        if (pg->wire_count > 0 || pg->flags & PG_PAGEOUT)
            return;
        pmap_page_protect(pg, VM_PROT_NONE);
        pg->flags |= PG_RELEASED;
    });
}

namespace
{
/* One buffer with pages, and the part of the file that it stands for. */
class write_back
{
public:
    explicit write_back(buf *bp)
        : bp_(bp), vp_(bp->b_vp), np_(VTONFS(vp_)), nmp_(VFSTONFS(vp_->v_mount)),
          offset_(off_t(bp->b_blkno) * DEV_BSIZE), length_(bp->b_bcount)
    {
    }

    int run();

private:
    int try_once();
    int commit(const written_pages &);
    int send(bool unstable, bool *is_safe);
    void note_unstable_write();
    int fail(written_pages &, int error);

    buf *bp_;
    vnode *vp_;
    nfsnode *np_;
    nfsmnt *nmp_;
    off_t offset_, length_;
    bool restarted_ = false; /* the server, and nobody has seen to that yet */
};
} // namespace

/* Else another try may mend it, and it costs no data. */
static bool is_refusal(int error)
{
    return error && error != EINTR && error != ENOMEM && error != ENOBUFS &&
           error != NFSERR_STALEWRITEVERF;
}

/*
 * With one COMMIT for all that waits for one, if that includes this. EAGAIN: the server has lost
 * the pages, and must get them once more.
 */
int write_back::commit(const written_pages &pages)
{
    mutex_guard guard(np_->n_commitlock);

    /* Somebody else may have heard that they are lost. */
    if (!pages.are_sent())
        return EAGAIN;
    if (nfs_in_committed_range(vp_, offset_, length_))
        return 0;
    const bool all = nfs_in_tobecommitted_range(vp_, offset_, length_);
    const off_t from = all ? np_->n_tocommitlo : offset_;
    const off_t length = all ? np_->n_tocommithi - from : length_;
    const int error = nfs_commit(vp_, from, length, curlwp);
    if (is_refusal(error)) {
        nfs_forget_sent(vp_, from, length);
        return EAGAIN;
    }
    if (!error && all)
        nfs_merge_commit_ranges(vp_);
    else if (!error)
        nfs_add_committed_range(vp_, from, length);
    return error;
}

/* The server need not keep more and more in memory: of too much, half goes. */
void write_back::note_unstable_write()
{
    const off_t half = off_t(nfs_commitsize / 2);
    mutex_guard guard(np_->n_commitlock);

    nfs_add_tobecommitted_range(vp_, offset_, length_);
    const off_t from = np_->n_tocommitlo;
    if (np_->n_tocommithi - from <= off_t(nfs_commitsize))
        return;
    const int error = nfs_commit(vp_, from, half, curlwp);
    restarted_ |= error == NFSERR_STALEWRITEVERF;
    if (is_refusal(error))
        nfs_forget_sent(vp_, from, half);
    if (error)
        return;
    nfs_del_tobecommitted_range(vp_, from, half);
    nfs_add_committed_range(vp_, from, half);
}

int write_back::send(bool unstable, bool *is_safe)
{
    buffer_uio uio(UIO_WRITE, bp_->b_data, length_, offset_);
    int stability = unstable ? NFS_WRITE_UNSTABLE : NFS_WRITE_FILESYNC;

    nfsstats.write_transfers++;
    const int error = nfs_writerpc(vp_, &uio, &stability, unstable, &restarted_);
    bp_->b_resid = int(uio.uio_resid);
    *is_safe = stability != NFS_WRITE_UNSTABLE;
    if (error || *is_safe || unstable)
        return error;
    /* Some servers do less than they are told. */
    *is_safe = true;
    return restarted_ ? NFSERR_STALEWRITEVERF : nfs_commit(vp_, offset_, length_, curlwp);
}

int write_back::fail(written_pages &pages, int error)
{
    pages.clear_sent();
    if (is_refusal(error))
        pages.drop();
    else
        pages.keep_dirty();
    return error;
}

/*
 * NFSERR_STALEWRITEVERF: the server has restarted, and everything may be different. EAGAIN: it has
 * lost the pages.
 */
int write_back::try_once()
{
    const rw_read_guard writers(nmp_->nm_verflock);
    nfs_check_restarts(vp_);
    written_pages pages(bp_);
    bool is_safe = true;
    int error;

    if (!pages.are_leaving() && pages.are_sent()) {
        error = commit(pages);
        bp_->b_resid = 0;
    } else {
        const bool unstable = bp_->b_flags & B_ASYNC && nmp_->version3() && !pages.are_leaving();
        if (unstable)
            length_ = pages.set_sent(length_);
        error = send(unstable, &is_safe);
    }
    restarted_ |= error == NFSERR_STALEWRITEVERF;
    if (error == NFSERR_STALEWRITEVERF || error == EAGAIN)
        return error;
    if (error)
        return fail(pages, error);
    if (is_safe) {
        pages.clear_sent();
    } else {
        pages.keep_dirty();
        note_unstable_write();
    }
    return 0;
}

int write_back::run()
{
    const time_t began = time_uptime;
    int error;

    do {
        nfs_lose_patience(nmp_, began);
        error = try_once();
        if (restarted_)
            nfs_clearcommit(vp_->v_mount);
        restarted_ = false;
    } while (error == NFSERR_STALEWRITEVERF || error == EAGAIN);
    return error;
}

int nfs_write_pages(buf *bp)
{
    return write_back(bp).run();
}
