/*
 * Reads directories through the buffer cache and gives programs offsets from which they can go on.
 * nfs_readdir cuts the request to whole fragments and passes it through nfs_bioread to
 * nfs_read_directory, which takes one block after the other with read_block. That looks the offset
 * up in the cookie cache, which tells the block and the number of the record in it, and has the
 * records copied from there. While copying, the position behind the last record is entered in the
 * cookie cache, and this is how the next call finds its way. The nfsnode keeps the cookie of the
 * end once it is known.
 */
#include "nfs/io/readdir.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/thread/lwp.h"
#include "nfs/io/buffer.h"
#include "nfs/io/io.h"
#include "nfs/node/nfsnode.h"
#include "nfs/rpc/request.h"
#include "uvm/map/map.h"
#include "uvm/uio.h"

// Either flag means that the contents can be used without asking the server.
static constexpr unsigned HAS_DATA = BO_DONE | BO_DELWRI;

namespace
{
/* An entry of the cookie cache, with its reference. */
class known_position
{
public:
    known_position(vnode *vp, nfs_dcentry *dc) : np_(VTONFS(vp)), dc_(dc) {}
    ~known_position()
    {
        if (dc_)
            nfs_putdircache(np_, dc_);
    }
    // A copy would give the same reference back twice.
    known_position(const known_position &) = delete;
    known_position &operator=(const known_position &) = delete;

    nfs_dcentry *operator->() const { return dc_; }

private:
    nfsnode *np_;
    nfs_dcentry *dc_;
};

/* The records of a block. */
class block_walk
{
public:
    // Records end where the reply did: a block of 8192 bytes with a `b_resid` of 1024 is walked up
    // to 7168.
    explicit block_walk(const buf *bp)
        : at_(static_cast<char *>(bp->b_data)), end_(at_ + bp->b_bcount - bp->b_resid)
    {
    }

    /* Null: that was the last one. */
    dirent *entry() const { return at_ < end_ ? reinterpret_cast<dirent *>(at_) : nullptr; }
    char *at() const { return at_; }
    int passed() const { return passed_; }
    std::uint64_t last_cookie() const { return last_cookie_; } /* behind the last one passed */
    // Not to be called behind the last record. The cookie is taken first, since entry() means
    // another record as soon as `at_` has moved.
    void step()
    {
        last_cookie_ = nfs_end_of(entry())->cookie;
        at_ += entry()->d_reclen;
        passed_++;
    }

private:
    char *at_, *end_;
    int passed_ = 0;
    std::uint64_t last_cookie_ = 0;
};
} // namespace

// The end is the cookie that block_reader::run stored in the nfsnode; without NDIREOFKNOWN that
// field is not looked at.
static bool is_end(vnode *vp, std::uint64_t cookie)
{
    const nfsnode *np = VTONFS(vp);
    return np->n_flag & NDIREOFKNOWN && cookie == std::uint64_t(np->n_direofoffset);
}

// On success `block` holds a buffer with contents. On failure there is nothing left in it to
// release.
static int get_block(vnode *vp, std::uint64_t cookie, buf_guard *block)
{
    buf *bp = *block->out() = nfs_getcacheblk(vp, daddr_t(cookie), NFS_DIRBLKSIZ, curlwp);

    if (!bp)
        return EINTR;
    if (bp->b_oflags & HAS_DATA)
        return 0;
    bp->b_flags |= B_READ;
    // Tells the read where to start. Afterwards the field holds the cookie of the next block, so
    // it must not be set on a buffer that has data.
    bp->b_dcookie = std::int64_t(cookie);
    const int error = nfs_doio(bp);
    if (error)
        block->release(BC_INVAL);
    // The blocks that are cached are dropped too, but the program still gets the error. The buffer
    // was released before, as it is one of those.
    if (error == EINVAL) /* the server does not know the position any more */
        nfs_vinvalbuf(vp, 0, curlwp->l_cred, curlwp, true);
    return error;
}

/*
 * Not with READDIRPLUS: what it tells of files may have to wait for their pages, which the same
 * thread is to transfer next.
 */
static void read_ahead(vnode *vp, std::uint64_t cookie)
{
    const nfsmnt *nmp = VFSTONFS(vp->v_mount);

    if (nfs_numasync == 0 || nmp->nm_rablocks == 0 || nmp->nm_flag & NFSMNT_DIRPLUS ||
        VTONFS(vp)->n_flag & NDIREOFKNOWN)
        return;
    {
        // incore() needs this lock, which is given up again before a buffer is asked for.
        mutex_guard guard(bufcache_lock);
        if (incore(vp, daddr_t(cookie)))
            return;
    }
    buf_guard next(nfs_getcacheblk(vp, daddr_t(cookie), NFS_DIRBLKSIZ, curlwp));
    // Somebody else may have filled the block since incore() was asked.
    if (!next || next->b_oflags & HAS_DATA)
        return;
    next->b_flags |= B_READ | B_ASYNC;
    next->b_dcookie = std::int64_t(cookie);
    // Once it is queued, the buffer belongs to the transfer and the guard must let go of it. If it
    // cannot be queued, it is dropped without an error, since the program already has its names.
    if (nfs_asyncio(next) == 0)
        next.keep();
    else
        next.release(BC_INVAL);
}

/*
 * Copy whole records from the walk's place on, and remember where the next one is: programs come
 * back to it. With `all`, the same for those between.
 */
static int copy_records(vnode *vp, const buf *bp, block_walk *walk, uio *uio, bool all)
{
    const bool translating = nfs_translates_cookies(vp);
    const auto block = std::uint64_t(bp->b_lblkno), next_block = std::uint64_t(bp->b_dcookie);
    char *const from = walk->at();
    off_t offset = uio->uio_offset;

    for (dirent *entry = walk->entry(); entry;) {
        walk->step();
        dirent *next = walk->entry();
        const std::size_t copied = walk->at() - from;
        const bool is_last = !next || copied + next->d_reclen > uio->uio_resid;
        if (is_last || all) {
            // Behind the third record of a block, the position is that block with number 3. Behind
            // the last record it is number 0 of the next block, so that the old one need not be
            // read again.
            const known_position position(
                vp, next ? nfs_enterdircache(vp, walk->last_cookie(), block, walk->passed())
                         : nfs_enterdircache(vp, next_block, next_block, 0));
            const std::uint32_t translated = position->dc_xlatecookie;
            // Written into the buffer before the records are copied, so that the program's copy
            // has it as well.
            nfs_end_of(entry)->translated = translated;
            offset = translating ? off_t{translated} : off_t(position->dc_owncookie);
        }
        entry = is_last ? nullptr : next;
    }
    if (int error = uiomove_under_lock(from, walk->at() - from, uio))
        return error;
    // Copying has moved the offset by a number of bytes, which means nothing here; the position of
    // the next record replaces it.
    uio->uio_offset = offset;
    return 0;
}

/* From one block. `*more`: there is another one, or it has to be looked for once more. */
static int read_block(vnode *vp, uio *uio, bool all, bool *more)
{
    const auto offset = std::uint64_t(uio->uio_offset);
    nfs_dcentry *found = nfs_searchdircache(vp, offset, nfs_translates_cookies(vp));

    *more = false;
    if (!found && nfs_translates_cookies(vp))
        return EINVAL; /* nobody knows what it stands for */
    // Without translation an unknown offset is taken for a cookie of the server, and a block is
    // made to start right there.
    known_position position(vp, found ? found : nfs_enterdircache(vp, offset, offset, 0));
    const std::uint64_t cookie = position->dc_owncookie, start = position->dc_blkcookie;
    const int number = position->dc_entryno;
    // Answered without a buffer or a call.
    if (is_end(vp, cookie)) {
        nfsstats.directory_ends_known++;
        return 0;
    }

    buf_guard block;
    if (int error = get_block(vp, start, &block))
        return error;
    block_walk walk(block);
    // An empty block stands for the end and is not kept in the cache.
    if (!walk.entry() || is_end(vp, start)) {
        block.release(BC_NOCACHE);
        return 0;
    }
    while (walk.entry() && walk.passed() < number)
        walk.step();
    // The block may have been read anew since the position was remembered. The cookie of the
    // record before must still be the same one; for number 0 there is no such record, and the
    // block starts at the cookie itself.
    if (!walk.entry() || (number > 0 && walk.last_cookie() != cookie)) {
        block.release(); /* and the positions that are known do not fit to it */
        nfs_vinvalbuf(vp, 0, curlwp->l_cred, curlwp, false);
        *more = true;
        return 0;
    }
    // Nothing is copied and `*more` stays false, so the request ends with what earlier blocks
    // gave.
    if (walk.entry()->d_reclen > uio->uio_resid)
        return 0;
    // Fetched now, because the buffer is no longer ours when reading ahead starts.
    const auto next_block = std::uint64_t(block->b_dcookie);
    if (int error = copy_records(vp, block, &walk, uio, all))
        return error;
    *more = !walk.entry();
    block.release();
    // A program that got all it asked for is likely to come back for more.
    if (uio->uio_resid == 0)
        read_ahead(vp, next_block);
    return 0;
}

int nfs_read_directory(vnode *vp, uio *uio, int flags)
{
    bool more = true;

    while (more && uio->uio_resid > 0) {
        nfsstats.readdirs++;
        if (int error = read_block(vp, uio, flags & NFSBIO_CACHECOOKIES, &more))
            return error;
    }
    return 0;
}

/* The positions behind the records, for those who pass them on. */
static void collect_cookies(vnode *vp, char *from, const char *end, off_t **cookies, int *count)
{
    // Gone through twice, first to count and then to fill an array of just that size. The caller
    // gets the array.
    const auto each = [from, end](auto visit) {
        for (char *at = from; at < end; at += reinterpret_cast<dirent *>(at)->d_reclen)
            visit(nfs_end_of(reinterpret_cast<dirent *>(at)));
    };
    const bool translating = nfs_translates_cookies(vp);

    *count = 0;
    each([count](nfs_dirent_end *) { ++*count; });
    off_t *next = *cookies = kmem_alloc_array<off_t>(*count);
    each([&next, translating](const nfs_dirent_end *position) {
        *next++ = translating ? off_t{position->translated} : off_t(position->cookie);
    });
}

int nfs_readdir(vop_readdir_args *ap)
{
    vnode *vp = ap->a_vp;
    uio *uio = ap->a_uio;
    // A request for 1300 bytes is read as 1024, and 276 are cut. As no record crosses a fragment,
    // whole fragments can be filled to the last byte.
    const std::size_t cut = uio->uio_resid % NFS_DIRFRAGSIZ, wanted = uio->uio_resid - cut;

    if (vp->v_type != VDIR)
        return EPERM;
    if (wanted == 0)
        return EINVAL;
    // collect_cookies reads the records again through a plain pointer, which takes kernel memory
    // in one piece.
    if (ap->a_ncookies && (uio->uio_vmspace != &vmspace0 || uio->uio_iovcnt != 1))
        panic("nfs_readdir: lost in space");
    // Kept from before the read, which moves `iov_base` on.
    char *const records = static_cast<char *>(uio->uio_iov->iov_base.pointer());

    uio->uio_resid = wanted;
    // With cookies wanted, copy_records has to translate the position behind every record it
    // copies, not just the last.
    const int error =
        nfs_bioread(vp, uio, 0, ap->a_cred, ap->a_ncookies ? int{NFSBIO_CACHECOOKIES} : 0);
    const std::size_t got = wanted - uio->uio_resid;
    // The caller sees the part that was cut as room not used.
    uio->uio_resid += cut;
    if (ap->a_ncookies) {
        *ap->a_cookies = nullptr;
        *ap->a_ncookies = 0;
    }
    if (ap->a_eofflag)
        *ap->a_eofflag = !error && got == 0;
    if (error)
        return error;
    if (got == 0)
        nfsstats.directory_ends_missed++;
    else if (ap->a_ncookies)
        collect_cookies(vp, records, records + got, ap->a_cookies, ap->a_ncookies);
    return 0;
}

// Looks at the first cookie that is not zero. 0x0000000500000000 has its halves exchanged; 5 and
// 0x8000000700000001 are left as they are.
void nfs_cookieheuristic(vnode *vp, int *flags, lwp *l, kauth_cred *cred)
{
    char *const records = kmem_alloc_array<char>(NFS_DIRFRAGSIZ);
    buffer_uio uio(UIO_READ, records, NFS_DIRFRAGSIZ, 0);
    std::uint64_t cookie = 0;
    int at_end;

    if (VOP_READDIR(vp, &uio, cred, &at_end, nullptr, nullptr) == 0) {
        const char *const end = records + NFS_DIRFRAGSIZ - uio.uio_resid;
        dirent *entry;
        for (char *at = records; cookie == 0 && at < end; at += entry->d_reclen) {
            entry = reinterpret_cast<dirent *>(at);
            if (entry->d_fileno)
                cookie = nfs_end_of(entry)->cookie;
        }
    }
    kmem_free_array(records, NFS_DIRFRAGSIZ);
    /* No directory is so long, and so round, behind its first entry. */
    if (cookie >> 32 == 0 || std::uint32_t(cookie) != 0)
        return;
    *flags |= NMS_SWAPCOOKIE;
    // What was just read is cached under cookies in the wrong order, and would not fit to those
    // that in_wire_order gives from now on.
    nfs_vinvalbuf(vp, 0, cred, l, true);
}
