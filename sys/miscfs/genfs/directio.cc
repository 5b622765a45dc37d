/*
 * Large transfers between a program's memory and a file, without a copy. What does not lend itself
 * to that, the caller transfers as usual.
 */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"
#include "lib/libkern/minmax.h"
#include "miscfs/genfs/node.h"
#include "miscfs/genfs/pages.h"
#include "uvm/glue.h"
#include "uvm/map/km.h"
#include "uvm/map/map.h"
#include "uvm/pager/buf.h"
#include "uvm/pager/pager.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uio.h"
#include "uvm/uvm.h"
#include "vfs/vnode/vnode.h"

constinit int genfs_maxdio = MAXPHYS;

static constexpr std::size_t UNIT = 512;

static void genfs_dio_iodone(buf *bp)
{
    KASSERT((bp->b_flags & B_ASYNC) == 0);
    if (!(bp->b_flags & B_READ) && bp->b_cflags & BC_AGE) {
        mutex_guard guard(*bp->b_objlock);
        vwakeup(bp);
    }
    putiobuf(bp);
}

/* Whether a write finds storage that it may use. */
static bool has_blocks(vnode *vp, off_t offset, std::size_t length)
{
    const int shift = genfs_block_shifts(vp).fs;
    const daddr_t last = (offset + off_t(length) - 1) >> shift;
    for (daddr_t lbn = offset >> shift; lbn <= last;) {
        daddr_t block;
        int run;
        if (VOP_BMAP(vp, lbn, nullptr, &block, &run) || block == -1)
            return false;
        lbn += 1 + run;
    }
    return !genfs_is_shown(vp, offset, length);
}

/* The program's pages appear at kernel addresses of the same cache colour. */
static int move_chunk(vnode *vp, uio *uio, std::size_t length)
{
    const vaddr_t address = uio->uio_iov->iov_base.address(), first = trunc_page(address);
    const vsize_t size = round_page(address + length) - first;
    const bool read = uio->uio_rw == UIO_READ;
    void *user = reinterpret_cast<void *>(address);
    if (int error =
            uvm_vslock_now(user, length, read ? VM_PROT_READ | VM_PROT_WRITE : int{VM_PROT_READ}))
        return error;
    const vaddr_t kva =
        uvm_km_alloc(kernel_map, size, atop(first) & unsigned(uvmexp.colormask),
                     UVM_KMF_VAONLY | UVM_KMF_WAITVA | unsigned{UVM_KMF_COLORMATCH});
    int error = EFAULT;
    if (uvm_vslock_kenter(uio->uio_vmspace, user, length, kva)) {
        pmap_update(pmap_kernel());
        error = genfs_do_io(vp, uio->uio_offset, kva + (address - first), length, PGO_SYNCIO,
                            uio->uio_rw, genfs_dio_iodone);
        pmap_kremove(kva, size);
        pmap_update(pmap_kernel());
    }
    uvm_km_free(kernel_map, kva, size, UVM_KMF_VAONLY);
    uvm_vsunlock(uio->uio_vmspace, user, length);
    return error;
}

/* Cached copies are written back, and those that a write makes wrong are gone. */
static int flush(vnode *vp, off_t offset, std::size_t length, int flags)
{
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    return VOP_PUTPAGES(vp, trunc_page(offset), round_page(offset + off_t(length)),
                        PGO_CLEANIT | PGO_SYNCIO | flags);
}

void genfs_directio(vnode *vp, uio *uio, int ioflag)
{
    if (uio->uio_vmspace != curproc()->p_vmspace || uio->uio_vmspace == proc0.p_vmspace ||
        vp->v_vflag & VV_MAPPED)
        return;
    const bool write = uio->uio_rw == UIO_WRITE;
    /*
     * Reading begins no transaction: the program's buffer may be a file that gets its storage now,
     * which is one of its own.
     */
    const int flags =
        (ioflag & IO_JOURNALLOCKED ? int{PGO_JOURNALHELD} : 0) | (write ? int{PGO_FREE} : 0);
    while (uio->uio_resid > 0) {
        iovec *iov = uio->uio_iov;
        if (iov->iov_len == 0) {
            uio->uio_iov++;
            uio->uio_iovcnt--;
            continue;
        }
        const std::size_t length =
            min(std::size_t(iov->iov_len), std::size_t(genfs_maxdio)) & ~(UNIT - 1);
        const off_t offset = uio->uio_offset;
        if (length == 0 || offset + off_t(length) > vp->v_size || offset % off_t{UNIT} != 0 ||
            iov->iov_base.address() % UNIT != 0)
            break;
        if ((write && !has_blocks(vp, offset, length)) || flush(vp, offset, length, flags))
            break;
        const int error = move_chunk(vp, uio, length);
        /* Reading ahead takes no lock of the file, and may have found what stood there before. */
        if ((write && flush(vp, offset, length, flags)) || error)
            break;
        iov->iov_base = user_ptr<void>(iov->iov_base.address() + length);
        iov->iov_len -= length;
        uio->uio_offset += off_t(length);
        uio->uio_resid -= length;
    }
}
