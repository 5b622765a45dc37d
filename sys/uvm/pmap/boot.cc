/* What physical maps offer before there are any. */
#include "kern/base/assert.h"
#include "lib/libkern/string.h"
#include "machine/pmap_md.h"
#include "uvm/page/physseg.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

constinit struct pmap_limits pmap_limits = {
    .virtual_start = VM_MIN_KERNEL_ADDRESS,
    .virtual_end = VM_MAX_KERNEL_ADDRESS,
};

void pmap_virtual_space(vaddr_t *start, vaddr_t *end)
{
    *start = pmap_limits.virtual_start;
    *end = pmap_limits.virtual_end;
}

/*
 * Pages from the start of the smallest segment that has enough, so that large ones stay
 * whole; they are used through the direct map, and no kernel addresses are spent.
 */
vaddr_t pmap_steal_memory(vsize_t size, vaddr_t *, vaddr_t *)
{
    std::size_t pages = std::size_t(atop(round_page(size)));
    uvm_physseg_t best = UVM_PHYSSEG_TYPE_INVALID;
    uvm_pfn_t best_available = 0;

    if (uvm.page_init_done)
        panic("pmap_steal_memory: called _after_ bootstrap");
    for (uvm_physseg_t seg = uvm_physseg_get_first(); uvm_physseg_valid_p(seg);
         seg = uvm_physseg_get_next(seg)) {
        uvm_pfn_t start = uvm_physseg_get_avail_start(seg);
        uvm_pfn_t available = uvm_physseg_get_avail_end(seg) - start;
        if (start != uvm_physseg_get_start(seg) || available < pages || available == 0 ||
            !pmap_md_ok_to_steal_p(seg, pages))
            continue;
        if (best == UVM_PHYSSEG_TYPE_INVALID || available < best_available) {
            best = seg;
            best_available = available;
        }
    }
    if (best == UVM_PHYSSEG_TYPE_INVALID)
        panic("pmap_steal_memory: no memory to steal %zu pages", pages);

    uvm_pfn_t first = uvm_physseg_get_avail_start(best);
    uvm_physseg_unplug(first, pages);
    vaddr_t memory = pmap_md_pool_phystov(ptoa(first));
    memset(reinterpret_cast<void *>(memory), 0, ptoa(pages));
    return memory;
}
