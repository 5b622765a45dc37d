/*
 * Gives a user's buffer a second address in the kernel for a raw transfer, and takes it away
 * again. vmapbuf reserves a range of phys_map, enters the user's pages there and points b_data at
 * it. vunmapbuf needs the same length to find the same range, and restores b_data from b_saveaddr.
 */
#include "machine/raw_buffer.h"
#include "abi/errno.h"
#include "arch/mips/cpu/startup.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"
#include "uvm/glue.h"
#include "uvm/map/km.h"
#include "uvm/pager/buf.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

/* The cache must not hold one page at two places: both addresses get the same colour. */
int vmapbuf(buf *bp, std::size_t length)
{
    if (!(bp->b_flags & B_PHYS))
        panic("vmapbuf");

    // With 8 KiB pages, 8 bytes at 0x3ffc touch two: uva is 0x2000 and size 0x4000.
    const auto address = reinterpret_cast<vaddr_t>(bp->b_data);
    const vaddr_t uva = trunc_page(address);
    const vsize_t size = round_page(address + length) - uva;
    const vaddr_t kva = uvm_km_alloc(phys_map, size, atop(uva) & unsigned(uvmexp.colormask),
                                     UVM_KMF_VAONLY | UVM_KMF_WAITVA | UVM_KMF_COLORMATCH);
    KASSERT((atop(kva ^ uva) & uvmexp.colormask) == 0);

    if (!uvm_vslock_kenter(bp->b_uproc->p_vmspace, bp->b_data, length, kva)) {
        // b_data still has the user's address here, so only the reservation goes back.
        uvm_km_free(phys_map, kva, size, UVM_KMF_VAONLY);
        return EFAULT;
    }
    pmap_update(pmap_kernel());
    bp->b_saveaddr = bp->b_data;
    bp->b_data = reinterpret_cast<void *>(kva + (address - uva));
    return 0;
}

void vunmapbuf(buf *bp, std::size_t length)
{
    if (!(bp->b_flags & B_PHYS))
        panic("vunmapbuf");

    const auto address = reinterpret_cast<vaddr_t>(bp->b_data);
    const vaddr_t kva = trunc_page(address);
    const vsize_t size = round_page(address + length) - kva;
    pmap_kremove(kva, size);
    pmap_update(pmap_kernel());
    uvm_km_free(phys_map, kva, size, UVM_KMF_VAONLY);
    bp->b_data = bp->b_saveaddr;
    bp->b_saveaddr = nullptr;
}
