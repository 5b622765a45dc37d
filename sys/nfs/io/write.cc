#include "abi/errno.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "nfs/io/io.h"
#include "nfs/node/attributes.h"
#include "nfs/node/ops.h"
#include "nfs/rpc/request.h"
#include "uvm/map/map.h"
#include "uvm/pager/ubc.h"
#include "uvm/uio.h"
#include "vfs/file/pages.h"
#include "vfs/file/vnops.h"
#include <utility>

static int put_pages(vnode *vp, off_t from, off_t to, int flags)
{
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    return VOP_PUTPAGES(vp, trunc_page(from), round_page(to), flags);
}

/* Whole pages need not be read first. As much as can be moved like that, or 0. */
static vsize_t whole_pages(const vnode *vp, const uio *uio)
{
    const std::size_t left = uio->uio_resid;

    if (uio->uio_offset & PAGE_MASK)
        return 0;
    if (!(vp->v_vflag & VV_MAPPED) && left > PAGE_SIZE)
        return trunc_page(left);
    return (left & PAGE_MASK) == 0 && uio->uio_offset >= vp->v_size ? left : 0;
}

/* The file is as long as what was written to it, also after an error. */
static void set_end(vnode *vp, std::uint64_t old_size, off_t written, int error)
{
    const off_t end = max(vp->v_size, written);

    if (error) {
        VTONFS(vp)->n_size = max(old_size, std::uint64_t(written));
        uvm_vnp_setwritesize(vp, end);
        put_pages(vp, round_page(end), 0, PGO_FREE); /* and wait for nothing that is on its way */
    }
    if (vp->v_size < end)
        uvm_vnp_setsize(vp, end);
}

static int write_part(vnode *vp, uio *uio)
{
    nfsnode *np = VTONFS(vp);
    const off_t from = uio->uio_offset, block = VFSTONFS(vp->v_mount)->nm_writesize;
    const std::uint64_t old_size = np->n_size;
    const vsize_t whole = whole_pages(vp, uio);
    /* What goes to the server next should not have the beginning of another block with it. */
    const vsize_t count = whole ? whole : min(uio->uio_resid, std::size_t(block - from % block));

    nfsstats.writes++;
    np->n_flag |= NMODIFIED;
    np->n_size = max(old_size, std::uint64_t(from) + count);
    if (vp->v_size < from + off_t(count))
        uvm_vnp_setwritesize(vp, from + off_t(count));
    const int error = ubc_uiomove(&vp->v_uobj, uio, count, UVM_ADVICE_RANDOM,
                                  UBC_WRITE | UBC_STOPONERR | (whole ? int{UBC_BUSYPAGES} : 0));
    set_end(vp, old_size, uio->uio_offset, error);
    if (error)
        return error;

    /* What is complete begins its way to the server. */
    const off_t begun = from - from % block, complete = uio->uio_offset - uio->uio_offset % block;
    return begun < complete ? put_pages(vp, begun, complete, PGO_CLEANIT) : 0;
}

int nfs_write(vop_write_args *ap)
{
    vnode *vp = ap->a_vp;
    uio *uio = ap->a_uio;
    nfsnode *np = VTONFS(vp);
    nfsmnt *nmp = VFSTONFS(vp->v_mount);

    if (uio->uio_rw != UIO_WRITE)
        panic("nfs_write mode");
    if (vp->v_type != VREG)
        return EIO;
    if (nmp->version3() && !(nmp->nm_state & NMS_FSINFODONE))
        nfs_fsinfo(nmp, vp, ap->a_cred, curlwp);
    if (ap->a_ioflag & IO_APPEND) {
        nfs_invalidate_attributes(np);
        if (int error = nfs_flushstalebuf(vp, ap->a_cred, curlwp, NFS_FLUSHSTALEBUF_MYWRITE))
            return error;
        uio->uio_offset = off_t(np->n_size);
        /* What the system itself writes down has no limit. */
        if (uio->uio_vmspace != &vmspace0)
            if (int error = enforce_rlimit_fsize(vp, uio, 0))
                return error;
    }
    if (uio->uio_offset < 0)
        return EINVAL;
    if (std::uint64_t(uio->uio_offset) + uio->uio_resid > nmp->nm_maxfilesize)
        return EFBIG;

    const off_t from = uio->uio_offset;
    int error = 0;
    nfs_delayedtruncate(vp);
    if (vp->v_vflag & VV_MAPPED)
        error = uvm_vnp_clear_gap(vp, from);
    while (error == 0 && uio->uio_resid > 0)
        error = write_part(vp, uio);
    if (!(ap->a_ioflag & IO_SYNC) || from == uio->uio_offset)
        return error;
    /* What is not safe has not been written. */
    if (int failed = put_pages(vp, from, uio->uio_offset, PGO_CLEANIT | PGO_SYNCIO)) {
        uio->uio_resid += std::size_t(uio->uio_offset - from);
        uio->uio_offset = from;
        return failed;
    }
    return error;
}
