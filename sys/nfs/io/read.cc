/*
 * Reads regular files, symbolic links and directories on behalf of the vnode operations.
 * nfs_bioread checks the request, drops stale buffers where that applies, and then chooses by the
 * type of the vnode. Files are copied through mapped pages up to the size that the nfsnode holds,
 * links come from a single buffer, and directories go on to nfs_read_directory. The limit on file
 * sizes is compared only after a version 3 mount has had the chance to ask for it.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "nfs/io/buffer.h"
#include "nfs/io/io.h"
#include "nfs/io/readdir.h"
#include "nfs/node/attributes.h"
#include "nfs/node/ops.h"
#include "nfs/rpc/protocol.h"
#include "nfs/rpc/request.h"
#include "uvm/pager/ubc.h"
#include "uvm/uio.h"

static int read_file(vnode *vp, uio *uio, int ioflag)
{
    const nfsnode *np = VTONFS(vp);

    nfsstats.reads++;
    while (uio->uio_resid > 0) {
        // Done in each round and before `n_size` is looked at, because the size can change while a
        // piece is copied.
        nfs_delayedtruncate(vp);
        if (std::uint64_t(uio->uio_offset) >= np->n_size)
            break;
        // With a size of 10000, an offset of 8192 and room for 4096, this leaves 1808 bytes. The
        // next round finds the offset at 10000 and stops.
        const std::uint64_t left = np->n_size - uio->uio_offset;
        const auto count = vsize_t(min(left, std::uint64_t{uio->uio_resid}));
        const int error =
            ubc_uiomove(&vp->v_uobj, uio, count, ioflag & IO_ADV_MASK, UBC_READ | UBC_STOPONERR);
        /* The server may have said meanwhile that the file ends before that. */
        if (error)
            return std::uint64_t(uio->uio_offset) >= np->n_size ? 0 : error;
    }
    return 0;
}

// The link at the root of a mount is fetched anew on each read, into memory of its own instead of
// a buffer. That memory is freed whether or not the call succeeds.
static int read_root_link(vnode *vp, uio *uio, kauth_cred *cred)
{
    char *text = kmem_alloc_array<char>(NFS_MAX_LINK_TEXT);
    buffer_uio whole(UIO_READ, text, NFS_MAX_LINK_TEXT, 0);
    int error = nfs_readlinkrpc(vp, &whole, cred);
    if (error == 0)
        error = uiomove_under_lock(text, NFS_MAX_LINK_TEXT - whole.uio_resid, uio);
    kmem_free_array(text, NFS_MAX_LINK_TEXT);
    return error;
}

static int read_link(vnode *vp, uio *uio, kauth_cred *cred)
{
    if (vp->v_vflag & VV_ROOT)
        return read_root_link(vp, uio, cred);
    nfsstats.readlinks++;
    buf_guard bp(nfs_getcacheblk(vp, 0, NFS_MAX_LINK_TEXT, curlwp));
    if (!bp)
        return EINTR;
    // A buffer with either flag already holds the text, and the server is not asked.
    if (!(bp->b_oflags & (BO_DONE | BO_DELWRI))) {
        bp->b_flags |= B_READ;
        if (int error = nfs_doio(bp)) {
            // Thrown away, so that the next reader asks again instead of finding a failed buffer.
            bp.release(BC_INVAL);
            return error;
        }
    }
    // `b_resid` is what the text falls short of the longest one.
    const std::size_t length = NFS_MAX_LINK_TEXT - bp->b_resid;
    return uiomove_under_lock(bp.bytes(), length, uio);
}

int nfs_bioread(vnode *vp, uio *uio, int ioflag, kauth_cred *cred, int flags)
{
    nfsmnt *nmp = VFSTONFS(vp->v_mount);
    const bool is_directory = vp->v_type == VDIR;

    if (uio->uio_rw != UIO_READ)
        panic("nfs_read mode");
    if (uio->uio_resid == 0)
        return 0;
    // Offsets of directories are cookies, which may well be negative as an off_t. Neither this
    // check nor the one against the largest file applies to them.
    if (!is_directory && uio->uio_offset < 0)
        return EINVAL;
    if (nmp->version3() && !(nmp->nm_state & NMS_FSINFODONE))
        nfs_fsinfo(nmp, vp, cred, curlwp);
    if (!is_directory && std::uint64_t(uio->uio_offset) + uio->uio_resid > nmp->nm_maxfilesize)
        return EFBIG;
    if (vp->v_type != VLNK)
        if (int error = nfs_flushstalebuf(vp, cred, curlwp, NFS_FLUSHSTALEBUF_MYWRITE))
            return error;
    switch (vp->v_type) {
    case VREG:
        return read_file(vp, uio, ioflag);
    case VLNK:
        return read_link(vp, uio, cred);
    case VDIR:
        return nfs_read_directory(vp, uio, flags);
    default:
        printf(" nfsbioread: type %x unexpected\n", vp->v_type);
        return 0;
    }
}
