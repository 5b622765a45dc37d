#include "dev/mem.h"
#include "abi/ioctl.h"
#include "abi/ttycom.h"
#include "io/descriptor/syscalls.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/sync/mutex.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "machine/copy.h"
#include "machine/physical.h"
#include "uvm/map/km.h"
#include "uvm/pager/ubc.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uio.h"
#include "vfs/file/vnops.h"
#include "vfs/vnode/dead.h"

static constinit char *dev_zero_page = nullptr; /* read-only, for everybody who reads zeroes */

static int mm_open(dev_t, int, int, lwp *l)
{
    proc *p = l->l_proc;
    mutex_guard guard(*p->p_lock);
    p->p_flag |= PK_KMEM;
    return 0;
}

static vm_prot_t access_of(const uio *uio)
{
    return uio->uio_rw == UIO_READ ? VM_PROT_READ : VM_PROT_WRITE;
}

static std::size_t rest_of_page(const uio *uio)
{
    return min(uio->uio_resid, std::size_t(PAGE_SIZE - (vaddr_t(uio->uio_offset) & PAGE_MASK)));
}

/* A page that the direct map does not show, or not in the lines where its contents are. */
static int move_through_mapping(uvm_paddr_t page, unsigned color, std::size_t length, uio *uio)
{
    const vm_prot_t access = access_of(uio);
    const vaddr_t va = uvm_km_alloc(kernel_map, PAGE_SIZE, color,
                                    UVM_KMF_VAONLY | UVM_KMF_WAITVA | unsigned{UVM_KMF_COLORMATCH});
    pmap_kenter_pa(va, page, access, 0);
    pmap_update(pmap_kernel());
    const vaddr_t offset = vaddr_t(uio->uio_offset) & PAGE_MASK;
    const int error = uiomove(reinterpret_cast<void *>(va + offset), length, uio);
    pmap_kremove(va, PAGE_SIZE);
    pmap_update(pmap_kernel());
    uvm_km_free(kernel_map, va, PAGE_SIZE, UVM_KMF_VAONLY);
    return error;
}

static bool has_address(const uio *uio)
{
    return std::uint64_t(uio->uio_offset) <= UINT32_MAX;
}

static int move_physical(uio *uio)
{
    if (!has_address(uio))
        return EFAULT;
    const uvm_paddr_t page = trunc_page(vaddr_t(uio->uio_offset));
    if (int error = mm_md_physacc(page, access_of(uio)))
        return error;

    const std::size_t length = rest_of_page(uio);
    unsigned color;
    vaddr_t va;
    if (!mm_md_page_color(page, &color) || !mm_md_direct_mapped_phys(page, &va))
        return move_through_mapping(page, color, length, uio);
    va += vaddr_t(uio->uio_offset) & PAGE_MASK;
    return uiomove(reinterpret_cast<void *>(va), length, uio);
}

static int move_kernel(uio *uio)
{
    if (!has_address(uio))
        return EFAULT;
    const vaddr_t va = vaddr_t(uio->uio_offset);
    const std::size_t length = rest_of_page(uio);
    bool handled;
    if (int error = mm_md_kernacc(va, access_of(uio), &handled))
        return error;
    if (!handled && (ubc_is_window(va) || !uvm_kernacc(va, length, access_of(uio))))
        return EFAULT;
    return uiomove(reinterpret_cast<void *>(va), length, uio);
}

static int read_zeroes(uio *uio)
{
    return uiomove(dev_zero_page, min(std::size_t(uio->uio_iov->iov_len), std::size_t{PAGE_SIZE}),
                   uio);
}

static int swallow(uio *uio)
{
    uio->uio_resid = 0;
    return 0;
}

/* One step, which ends at the end of a page or of a piece. */
static int mm_move(unsigned which, uio *uio)
{
    const bool write = uio->uio_rw == UIO_WRITE;
    switch (which) {
    case DEV_MEM:
        return move_physical(uio);
    case DEV_KMEM:
        return move_kernel(uio);
    case DEV_FULL:
        return write ? ENOSPC : read_zeroes(uio);
    case DEV_ZERO:
        return write ? swallow(uio) : read_zeroes(uio);
    case DEV_NULL:
        return swallow(uio);
    default:
        return ENXIO;
    }
}

/*
 * Files of null and zero pass by the vnode: there is no place to keep, and nobody to wait for. A
 * revoked vnode answers for itself.
 */
static constinit fileops null_fileops = {}, zero_fileops = {};

static bool is_revoked(const file *fp)
{
    return static_cast<const vnode *>(fp->f_data)->v_op == dead_vnodeop_p;
}

static int swallow_file(file *fp, off_t *offset, uio *uio, kauth_cred *cred, int flags)
{
    if (is_revoked(fp))
        return vnops.fo_write(fp, offset, uio, cred, flags);
    return swallow(uio);
}

static int read_null_file(file *fp, off_t *offset, uio *uio, kauth_cred *cred, int flags)
{
    return is_revoked(fp) ? vnops.fo_read(fp, offset, uio, cred, flags) : 0;
}

/* Up to a page of them. */
static int give_zeroes(user_ptr<void> to, std::size_t length)
{
    return length == 1 ? ustore_char(to.as<unsigned char>(), 0)
                       : copyout(dev_zero_page, to, length);
}

static int read_zero_file(file *fp, off_t *offset, uio *uio, kauth_cred *cred, int flags)
{
    const std::size_t length = uio->uio_resid;
    if (is_revoked(fp) || length > PAGE_SIZE || uio->uio_iovcnt != 1 ||
        uio->uio_vmspace == &vmspace0)
        return vnops.fo_read(fp, offset, uio, cred, flags);
    KASSERT(uio->uio_vmspace == curproc()->p_vmspace);
    const int error = give_zeroes(uio->uio_iov->iov_base, length);
    if (error == 0)
        uio->uio_resid = 0;
    return error;
}

static int swallow_call(file *fp, const sys_write_args *args, off_t *offset, register_t *result)
{
    if (is_revoked(fp) || *offset < 0)
        return file_write(fp, args, offset, result);
    *result = args->nbyte;
    return 0;
}

static int read_zero_call(file *fp, const sys_read_args *args, off_t *offset, register_t *result)
{
    if (is_revoked(fp) || args->nbyte > PAGE_SIZE || *offset < 0)
        return file_read(fp, args, offset, result);
    *result = args->nbyte;
    return give_zeroes(args->buf, args->nbyte);
}

static void set_up_fileops()
{
    null_fileops = zero_fileops = vnops;
    null_fileops.fo_read = read_null_file;
    zero_fileops.fo_read = read_zero_file;
    null_fileops.fo_write = zero_fileops.fo_write = swallow_file;
    null_fileops.fo_read_call = file_read;
    zero_fileops.fo_read_call = read_zero_call;
    null_fileops.fo_write_call = zero_fileops.fo_write_call = swallow_call;
}

void mm_init()
{
    set_up_fileops();
    const vaddr_t pg = uvm_km_alloc(kernel_map, PAGE_SIZE, 0, UVM_KMF_WIRED | UVM_KMF_ZEROED);
    KASSERT(pg != 0);
    pmap_protect(pmap_kernel(), pg, pg + PAGE_SIZE, VM_PROT_READ);
    pmap_update(pmap_kernel());
    dev_zero_page = reinterpret_cast<char *>(pg);
}

static const fileops *mm_fileops(dev_t dev)
{
    switch (minor(dev)) {
    case DEV_NULL:
        return &null_fileops;
    case DEV_ZERO:
        return &zero_fileops;
    default:
        return &vnops;
    }
}

static int mm_readwrite(dev_t dev, uio *uio, int)
{
    if (minor(dev) == DEV_NULL && uio->uio_rw == UIO_READ)
        return 0;
    while (uio->uio_resid > 0) {
        if (uio->uio_iov->iov_len == 0) {
            uio->uio_iov++;
            uio->uio_iovcnt--;
            KASSERT(uio->uio_iovcnt >= 0);
            continue;
        }
        if (int error = mm_move(minor(dev), uio))
            return error;
        if (killed_at_preempt_point())
            return EINTR;
    }
    return 0;
}

static std::int64_t mm_mmap(dev_t dev, off_t offset, int protection)
{
    if (minor(dev) != DEV_MEM || mm_md_physacc(uvm_paddr_t(offset), protection & VM_PROT_ALL) != 0)
        return -1;
    return std::int64_t(atop(std::uint64_t(offset)));
}

static int mm_ioctl(dev_t, unsigned long command, void *data, int, lwp *)
{
    switch (command) {
    case FIONBIO:
        return 0;
    case FIOASYNC:
        return *static_cast<int *>(data) == 0 ? 0 : EOPNOTSUPP;
    case FIOSETOWN:
    case FIOGETOWN:
    case TIOCSPGRP:
    case TIOCGPGRP:
    case TIOCGETA: /* asked by those who want to know whether it is a terminal */
        return ENOTTY;
    default:
        return EOPNOTSUPP;
    }
}

constinit const cdevsw mem_cdevsw = {
    .d_open = mm_open,
    .d_close = null_entry,
    .d_read = mm_readwrite,
    .d_write = mm_readwrite,
    .d_ioctl = mm_ioctl,
    .d_stop = nostop,
    .d_poll = seltrue,
    .d_mmap = mm_mmap,
    .d_kqfilter = seltrue_kqfilter,
    .d_discard = no_entry,
    .d_fileops = mm_fileops,
    .d_flag = D_OTHER | D_MPSAFE,
};
