/* Memory that a driver shares with its device all the time, and the tags of buses. */
#include "abi/errno.h"
#include "arch/mips/bus/dma.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/options.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "lib/libkern/minmax.h"
#include "machine/physical.h"
#include "uvm/map/km.h"
#include "uvm/pmap/pmap.h"

// Provides pages that driver and device use together, and derives bus tags with a narrower reach.
// Memory goes through allocation, mapping, unmapping and freeing in that order, and the list of
// physical segments filled by the first step is what the others work from. Mapping prefers the
// processor's fixed windows and takes kernel addresses only when one window cannot show
// everything, and unmapping tells the two apart by address. A derived tag is either the old one
// with another reference or a copy, and ends with its last reference.
int _bus_dmamem_alloc(bus_dma_tag *t, bus_size_t size, bus_size_t alignment, bus_size_t boundary,
                      bus_dma_segment *segs, int nsegs, int *rsegs, int flags)
{
    // Both limits are inclusive for the page allocator, while avail_end and _bounce_alloc_hi are
    // exclusive; hence the subtraction of 1.
    const uvm_paddr_t low = t->_bounce_alloc_lo;
    uvm_paddr_t high = pmap_limits.avail_end - 1;
    if (t->_bounce_alloc_hi)
        high = min(high, uvm_paddr_t{t->_bounce_alloc_hi - 1});

    pglist pages;
    if (int error = uvm_pglistalloc(round_page(vsize_t(size)), low, high, alignment, boundary,
                                    &pages, nsegs, !(flags & BUS_DMA_NOWAIT)))
        return error;

    int segment = -1;
    for (vm_page &pg : pages) {
        const uvm_paddr_t pa = uvm_vm_page_to_phys(&pg);
        if (pa < low || pa > high) {
            printf("uvm_pglistalloc returned non-sensical address 0x%llx\n",
                   static_cast<unsigned long long>(pa));
            panic("_bus_dmamem_alloc");
        }
        // Pages that follow on share a segment: 0x4000, 0x5000 and 0x8000 give one of 0x2000 bytes
        // and one of 0x1000, with 4 KiB pages. The addresses stay physical, because freeing looks
        // the pages up by them.
        if (segment >= 0 && pa == segs[segment].ds_addr + segs[segment].ds_len)
            segs[segment].ds_len += PAGE_SIZE;
        else
            segs[++segment] = {pa, PAGE_SIZE, 0};
    }
    *rsegs = segment + 1;
    return 0;
}

/* Call the function for the address of each page. */
template <class Function>
static void for_each_page(const bus_dma_segment *segs, int nsegs, Function function)
{
    for (int i = 0; i < nsegs; i++)
        for (bus_size_t done = 0; done < segs[i].ds_len; done += PAGE_SIZE)
            function(uvm_paddr_t{segs[i].ds_addr + done});
}

// The page list is built anew from the segments, so they must be just as the allocation returned
// them.
void _bus_dmamem_free(bus_dma_tag *, bus_dma_segment *segs, int nsegs)
{
    pglist pages;
    for_each_page(segs, nsegs, [&](uvm_paddr_t pa) { pages.push_back(uvm_phys_to_vm_page(pa)); });
    uvm_pglistfree(&pages);
}

/* What the last owner wrote would be written back over what the device and we put there. */
static void flush_segments(const bus_dma_segment *segs, int nsegs)
{
    // Pages outside the direct mapping have no address to flush through and are passed over.
    for_each_page(segs, nsegs, [](uvm_paddr_t pa) {
        vaddr_t va;
        if (mm_md_direct_mapped_phys(pa, &va))
            bus_dma_flush_caches(va, PAGE_SIZE);
    });
}

int _bus_dmamem_map(bus_dma_tag *, bus_dma_segment *segs, int nsegs, std::size_t size,
                    void **result, int flags)
{
    size = round_page(size);
    // Asking for coherent memory costs the cache only where the hardware does not keep it coherent
    // itself.
    const bool uncached =
        (flags & BUS_DMA_COHERENT) && !(mips_options.mips_cpu_flags & CPU_MIPS_D_CACHE_COHERENT);
    // Must happen before the first uncached access, as a dirty line could later be written over
    // it.
    if (uncached)
        flush_segments(segs, nsegs);
    // One segment within the window needs no page tables: physical 0x01230000 becomes 0x81230000
    // cached or 0xa1230000 uncached. The segment's end is exclusive, so it may equal the mask plus
    // one.
    if (nsegs == 1 && segs[0].ds_addr + segs[0].ds_len <= MIPS_PHYS_MASK + 1ull) {
        const vaddr_t window = uncached ? MIPS_KSEG1_START : MIPS_KSEG0_START;
        *result = reinterpret_cast<void *>(window | vaddr_t(segs[0].ds_addr));
        return 0;
    }

    // Reserves addresses alone; the pages are already there.
    const vaddr_t start =
        uvm_km_alloc(kernel_map, size, 0,
                     flags & BUS_DMA_NOWAIT ? UVM_KMF_VAONLY | UVM_KMF_NOWAIT : UVM_KMF_VAONLY + 0);
    if (start == 0)
        return ENOMEM;
    vaddr_t va = start;
    for_each_page(segs, nsegs, [&](uvm_paddr_t pa) {
        // The segments may not hold more pages than size covers, or the mapping would run into
        // addresses that belong to others.
        if (va == start + size)
            panic("_bus_dmamem_map: size botch");
        pmap_kenter_pa(va, pa, VM_PROT_READ | VM_PROT_WRITE, uncached * PMAP_NOCACHE);
        va += PAGE_SIZE;
    });
    pmap_update(pmap_kernel());
    *result = reinterpret_cast<void *>(start);
    return 0;
}

void _bus_dmamem_unmap(bus_dma_tag *, void *address, std::size_t size)
{
    const vaddr_t va = vaddr_t(address);
    if (va & PAGE_MASK)
        panic("_bus_dmamem_unmap: bad alignment on %p", address);
    // An address in the fixed windows took nothing from the kernel map, so there is nothing to
    // give back.
    if (va < MIPS_KSEG2_START)
        return;
    size = round_page(size);
    // The mappings go before the addresses are released, so that the next owner cannot meet old
    // ones.
    pmap_kremove(va, size);
    pmap_update(pmap_kernel());
    uvm_km_free(kernel_map, va, size, UVM_KMF_VAONLY);
}

// Finds the page at an offset into the segments laid end to end: with lengths 0x2000 and 0x1000,
// offset 0x2000 is the first page of the second. The result is a page number, not an address, or
// -1 past the end.
std::int64_t _bus_dmamem_mmap(bus_dma_tag *, bus_dma_segment *segs, int nsegs, off_t offset, int,
                              int flags)
{
    constexpr std::int64_t PREFETCHABLE = std::int64_t{1} << 49;
    for (int i = 0; i < nsegs; i++) {
        if (offset & PAGE_MASK)
            panic("_bus_dmamem_mmap: offset unaligned");
        if (segs[i].ds_addr & PAGE_MASK)
            panic("_bus_dmamem_mmap: segment unaligned");
        if (segs[i].ds_len & PAGE_MASK)
            panic("_bus_dmamem_mmap: segment size not multiple of page size");
        if (offset < off_t(segs[i].ds_len))
            return std::int64_t(atop(segs[i].ds_addr + offset)) |
                   (flags & BUS_DMA_PREFETCHABLE ? PREFETCHABLE : 0);
        offset -= segs[i].ds_len;
    }
    return -1;
}

// True if the tag already keeps within the range. The tag's upper limits are exclusive and
// max_addr is inclusive, hence the + 1; without a limit the end of memory counts.
static bool reaches_no_further(const bus_dma_tag *t, bus_addr_t min_addr, bus_addr_t max_addr)
{
    const bool below = t->_bounce_alloc_hi ? t->_bounce_alloc_hi <= max_addr + 1
                                           : pmap_limits.avail_end <= max_addr + 1;
    return (t->_bounce_thresh == 0 || t->_bounce_thresh <= max_addr + 1) && below &&
           t->_bounce_alloc_lo >= min_addr;
}

int _bus_dmatag_subregion(bus_dma_tag *t, bus_addr_t min_addr, bus_addr_t max_addr,
                          bus_dma_tag **result, int flags)
{
    if (reaches_no_further(t, min_addr, max_addr)) {
        // A count of 0 marks a tag that is not counted at all, and destroying leaves it alone.
        // Raising it would make the last destroy free it.
        if (t->_refcount != 0)
            t->_refcount++;
        *result = t;
        return 0;
    }
    auto *sub = kmem_new<bus_dma_tag>(flags & BUS_DMA_NOWAIT ? KM_NOSLEEP : KM_SLEEP);
    if (!sub)
        return ENOMEM;
    *sub = *t;
    // The copy brought the parent's count along; the new tag has just one holder.
    sub->_refcount = 1;
    if (sub->_bounce_thresh == 0 || max_addr < sub->_bounce_thresh)
        sub->_bounce_thresh = max_addr;
    if (sub->_bounce_alloc_hi == 0 || max_addr < sub->_bounce_alloc_hi)
        sub->_bounce_alloc_hi = max_addr;
    // Both move together, so bus addresses stay the same. With a low limit of 0, _wbase 0x40000000
    // and min_addr 0x1000000, physical 0x1234000 is 0x41234000 before and after.
    if (min_addr > sub->_bounce_alloc_lo) {
        sub->_wbase += min_addr - sub->_bounce_alloc_lo;
        sub->_bounce_alloc_lo = min_addr;
    }
    *result = sub;
    return 0;
}

// Each successful subregion call needs one of these.
void _bus_dmatag_destroy(bus_dma_tag *t)
{
    if (t->_refcount == 0)
        return;
    if (--t->_refcount == 0)
        kmem_delete(t);
}
