/*
 * Moves file data between a `uio` and the server, one RPC at a time, and asks the server to make
 * unstable writes permanent. Reads and writes are checked against the mount's largest file size,
 * counted for its statistics, and then go on piece by piece until `uio_resid` is 0, the file ends
 * or an error comes. The `uio` is the only record of progress, so a write piece must hand back
 * what the server did not take. The verifier in the mount, guarded by `nm_lock`, ties writes and
 * commits together.
 */
#include "nfs/io/transfer.h"
#include "abi/errno.h"
#include "dev/tree/iostat.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "nfs/io/lent_pages.h"
#include "nfs/node/attributes.h"
#include "nfs/rpc/transport.h"
#include "uvm/uio.h"

namespace
{
/* One transfer, as the mount's statistics see it. */
class counted_transfer
{
public:
    counted_transfer(nfsmnt *nmp, const uio *uio) : nmp_(nmp), uio_(uio), wanted_(uio->uio_resid)
    {
        mutex_guard guard(nmp->nm_lock);
        iostat_busy(nmp->nm_iostat);
    }
    // The uio itself tells how much was moved, so this also holds after an error: of 20000 bytes
    // wanted, with 4000 left, 16000 are counted. The uio must outlive this object.
    ~counted_transfer()
    {
        mutex_guard guard(nmp_->nm_lock);
        iostat_unbusy(nmp_->nm_iostat, long(wanted_ - uio_->uio_resid), uio_->uio_rw == UIO_READ);
    }
    counted_transfer(const counted_transfer &) = delete;
    counted_transfer &operator=(const counted_transfer &) = delete;

private:
    nfsmnt *nmp_;
    const uio *uio_;
    std::size_t wanted_;
};
} // namespace

static bool is_too_far(const nfsmnt *nmp, const uio *uio)
{
    // A request may end exactly at the limit: if that is 0xffffffff, 4095 bytes at 0xfffff000 pass
    // and 4096 do not.
    return std::uint64_t(uio->uio_offset) + uio->uio_resid > nmp->nm_maxfilesize;
}

/* One READ. `*more`: the file may go on behind it. */
static int read_piece(vnode *vp, uio *uio, bool *more)
{
    const nfsmnt *nmp = VFSTONFS(vp->v_mount);
    nfsnode *np = VTONFS(vp);
    nfs_call call(np, NFSPROC_READ); /* notes the settings, so the length comes after it */
    const auto length = std::uint32_t(min(uio->uio_resid, std::size_t(nmp->nm_readsize)));
    nfs_reply reply;

    if (nmp->version3()) {
        call.wide(uio->uio_offset);
        call.word(length);
    } else {
        call.word(std::uint32_t(uio->uio_offset));
        call.word(length);
        call.word(0); /* not used */
    }
    const int error = nfs_request(call, nfs_transfer_cred(vp, &nfsnode::n_rcred), curlwp, &reply);
    if (!reply)
        return error;
    bool at_end = false;
    if (nmp->version3()) {
        nfsm_postop_attributes(reply, vp, NAC_NOTRUNC);
        if (error)
            return error;
        reply.word(); /* the length, once more */
        at_end = reply.flag();
    } else {
        nfsm_loadattrcache(reply, vp, nullptr, NAC_NOTRUNC);
    }
    const std::uint32_t count = reply.length(length);
    // Version 3 says itself where the file ends, so a short count alone does not stop the loop,
    // but a count of 0 must, or it would ask forever. Version 2 has only the count: 5000 bytes for
    // 8192 asked mean the end.
    reply.copy(uio, count);
    *more = nmp->version3() ? !at_end && count > 0 : count == length;
    return reply.error();
}

int nfs_readrpc(vnode *vp, uio *uio)
{
    nfsmnt *nmp = VFSTONFS(vp->v_mount);
    bool more = true;

    if (is_too_far(nmp, uio))
        return EFBIG;
    const counted_transfer counted(nmp, uio);
    while (more && uio->uio_resid > 0) {
        // NFSERR_SETTINGS only means another round: the next piece is built from the mount's
        // settings as they are by then.
        const int error = read_piece(vp, uio, &more);
        if (error && error != NFSERR_SETTINGS)
            return error;
    }
    return 0;
}

/* What was taken from a request that consists of one piece goes back. */
static void take_back(uio *uio, std::size_t length)
{
    // This works on the first iovec only, which is why nfs_writerpc() insists on exactly one. If
    // 5000 of 8192 bytes sent from offset 16384 were taken, 3192 go back and the offset falls from
    // 24576 to 21384.
    iovec *iov = uio->uio_iov;

    iov->iov_base = user_ptr<void>(iov->iov_base.address() - length);
    iov->iov_len += std::uint32_t(length);
    uio->uio_offset -= off_t(length);
    uio->uio_resid += length;
}

/*
 * Has the server restarted since the last one? That is said once, and then all that it may have
 * lost is in doubt until nfs_clearcommit() has seen to it.
 */
static bool is_new_verifier(nfsmnt *nmp, const void *verifier) REQUIRES(nmp->nm_lock)
{
    const bool known = nmp->nm_state & NMS_HAVEVERF;

    if (nmp->nm_state & NMS_STALEVERF ||
        (known && memcmp(verifier, nmp->nm_verifier, sizeof(nmp->nm_verifier)) == 0))
        return false;
    memcpy(nmp->nm_verifier, verifier, sizeof(nmp->nm_verifier));
    // The first verifier is only remembered, as there is nothing to compare it with. A different
    // one replaces it and sets NMS_STALEVERF, and while that is set nothing more is compared or
    // stored.
    nmp->nm_state |= known ? NMS_STALEVERF : NMS_HAVEVERF;
    return known;
}

/* What the server did with a WRITE. */
struct write_result {
    std::uint32_t count;
    int stability;
    bool restarted;
};

static int read_write_result(nfs_reply &reply, vnode *vp, int error, std::uint32_t length,
                             write_result *result)
{
    nfsmnt *nmp = VFSTONFS(vp->v_mount);
    nfsnode *np = VTONFS(vp);

    if (!nmp->version3()) {
        nfsm_loadattrcache(reply, vp, nullptr, NAC_NOTRUNC);
        *result = {length, NFS_WRITE_FILESYNC, false};
        return reply.error();
    }
    /* A change of our own is no reason to distrust what is cached. */
    if (nfsm_wcc_data(reply, vp, NAC_NOTRUNC, error == 0)) {
        mutex_guard guard(*vp->v_interlock);
        np->n_mtime = np->n_vattr->va_mtime;
    }
    if (error)
        return error;
    result->count = reply.length(length);
    result->stability = int(reply.length(NFS_WRITE_FILESYNC));
    const void *verifier = reply.bytes(sizeof(nmp->nm_verifier));
    if (reply.error())
        return reply.error();
    mutex_guard guard(nmp->nm_lock);
    result->restarted = is_new_verifier(nmp, verifier);
    // Success with no bytes taken would make write_all() send the same piece forever.
    return result->count > 0 ? 0 : EIO;
}

/* One WRITE. What the server did not take is the request's again. */
static int write_piece(vnode *vp, uio *uio, int stability, lent_pages *pages, write_result *result)
{
    const nfsmnt *nmp = VFSTONFS(vp->v_mount);
    nfsnode *np = VTONFS(vp);
    nfs_call call(np, NFSPROC_WRITE,
                  pages ? int{MLEN} : int(min(uio->uio_resid, std::size_t{MCLBYTES})));
    const auto length = std::uint32_t(min(uio->uio_resid, std::size_t(nmp->nm_writesize)));
    nfs_reply reply;

    if (nmp->version3()) {
        call.wide(uio->uio_offset);
        call.word(length);
        call.word(stability);
    } else {
        // Version 2 has a beginning offset before the real one and a total count after it, both of
        // which servers ignore. The length that counts is the one before the data.
        for (std::uint32_t word : {std::uint32_t(uio->uio_offset), std::uint32_t(uio->uio_offset)})
            call.word(word);
        call.word(length);
    }
    call.word(length);
    if (pages)
        call.append(pages->lend(uio, int(length)), int(length));
    else if (int error = call.data(uio, int(length)))
        return error;

    int error = nfs_request(call, nfs_transfer_cred(vp, &nfsnode::n_wcred), curlwp, &reply);
    if (reply)
        error = read_write_result(reply, vp, error, length, result);
    // After an error the whole piece goes back, so that write_all() can simply repeat it after
    // NFSERR_SETTINGS.
    take_back(uio, error ? length : length - result->count);
    return error;
}

static int write_all(vnode *vp, uio *uio, int *stability, lent_pages *pages, bool *restarted)
{
    const std::size_t wanted = uio->uio_resid;
    int weakest = NFS_WRITE_FILESYNC;

    while (uio->uio_resid > 0) {
        write_result result = {};
        const int error = write_piece(vp, uio, *stability, pages, &result);
        if (error == NFSERR_SETTINGS)
            continue;
        if (error)
            return error;
        // The constants grow with safety, so the minimum holds for all pieces. `*stability` itself
        // stays the caller's demand until everything is written.
        weakest = min(weakest, result.stability);
        // Say 24576 bytes go in three unstable pieces, and the third reply is the first with a new
        // verifier: the two before it may be lost, so all 24576 are sent again. A piece that was
        // the whole request has nothing before it.
        if (!result.restarted)
            continue;
        *restarted = true;
        /* What went before may be lost already. */
        if (weakest == NFS_WRITE_UNSTABLE && result.count < wanted)
            take_back(uio, wanted - uio->uio_resid);
    }
    *stability = weakest;
    return 0;
}

int nfs_writerpc(vnode *vp, uio *uio, int *stability, bool is_protected, bool *restarted)
{
    nfsmnt *nmp = VFSTONFS(vp->v_mount);

    if (vp->v_mount->mnt_flag & MNT_RDONLY)
        panic("writerpc readonly vp %p", static_cast<void *>(vp));
    if (uio->uio_iovcnt != 1)
        panic("nfs: writerpc iovcnt > 1");
    if (is_too_far(nmp, uio))
        return EFBIG;
    const counted_transfer counted(nmp, uio);
    if (!is_protected)
        return write_all(vp, uio, stability, nullptr, restarted);
    lent_pages pages;
    // After an error, packets may still refer to the caller's pages, so returning has to wait
    // until they let go. Each 5 seconds without that, the connection is given up.
    const int error = write_all(vp, uio, stability, &pages, restarted);
    /* A server that is gone confirms nothing. */
    while (error && !pages.wait(5 * hz))
        nfs_abandon_connection(nmp);
    return error;
}

int nfs_commit(vnode *vp, off_t offset, off_t length, lwp *l)
{
    nfsmnt *nmp = VFSTONFS(vp->v_mount);
    nfsnode *np = VTONFS(vp);
    KASSERT(nmp->version3());
    {
        mutex_guard guard(nmp->nm_lock);
        if (!(nmp->nm_state & NMS_HAVEVERF))
            return 0; /* nothing was ever written */
    }

    nfs_call call(np, NFSPROC_COMMIT);
    nfs_reply reply;
    call.wide(offset);
    // The count has only 32 bits. 5 GB cut down to that would leave most of the range uncommitted,
    // so 0 is sent instead.
    call.word(length >> 32 ? 0 /* up to the end */ : std::uint32_t(length));
    const int error = nfs_request(call, nfs_transfer_cred(vp, &nfsnode::n_wcred), l, &reply);
    if (!reply)
        return error;
    nfsm_wcc_data(reply, vp, NAC_NOTRUNC, false);
    if (error)
        return error;
    const void *verifier = reply.bytes(sizeof(nmp->nm_verifier));
    if (reply.error())
        return reply.error();
    mutex_guard guard(nmp->nm_lock);
    // The result is of no use here, since only one caller is told of a restart. The flag tells
    // everybody who commits before it is cleared.
    is_new_verifier(nmp, verifier);
    return nmp->nm_state & NMS_STALEVERF ? NFSERR_STALEWRITEVERF : 0;
}
