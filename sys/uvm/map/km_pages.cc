/* The pages behind kernel memory: for pools and kmem, and taking them back from any range. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "machine/pmap_md.h"
#include "uvm/map/km.h"
#include "uvm/object/aobj.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

/* `pg`: the same page in memory, if it is there. */
static void drop_from_swap(uvm_object *object, voff_t at, const vm_page *pg)
    REQUIRES(object->vmobjlock)
{
    // `swpgonly` counts pages that exist in swap alone, so one that is in memory too does not
    // lower it.
    if (!pg && uao_find_swslot(object, at >> PAGE_SHIFT) > 0) {
        KASSERT(uvmexp.swpgonly > 0);
        uvmexp_add(&uvmexp.swpgonly, -1);
    }
    uao_dropswap(object, at >> PAGE_SHIFT);
}

void uvm_km_drop_swapped(vaddr_t start, vsize_t size)
{
    uvm_object *object = uvm_kernel_object;
    // Offsets in the kernel object run from the start of the kernel map, as uvm_map_prepare()
    // assigns them.
    const voff_t first = start - vm_map_min(kernel_map);

    if (uvmexp.swpgonly == 0)
        return;
    rw_write_guard guard(*object->vmobjlock);
    // Pages in memory keep their slots, as they would not be read back anyway.
    for (voff_t at = first; at < first + voff_t(size); at += PAGE_SIZE)
        if (uao_find_swslot(object, at >> PAGE_SHIFT) != 0 && !uvm_pagelookup(object, at))
            drop_from_swap(object, at, nullptr);
}

// Free pageable memory: the mappings go first, so that no address leads to a page already freed,
// then pages and swap slots, offset by offset.
void uvm_km_pgremove(vaddr_t start, vaddr_t end)
{
    uvm_object *object = uvm_kernel_object;

    KASSERT_TEXT(VM_MIN_KERNEL_ADDRESS <= start, "VM_MIN_KERNEL_ADDRESS <= startva");
    KASSERT_TEXT(start < end, "startva < endva");
    KASSERT_TEXT(end <= VM_MAX_KERNEL_ADDRESS, "endva <= VM_MAX_KERNEL_ADDRESS");

    rw_enter(object->vmobjlock, RW_WRITER);
    pmap_remove(pmap_kernel(), start, end);
    for (voff_t at = start - vm_map_min(kernel_map); at < voff_t(end - vm_map_min(kernel_map));) {
        vm_page *pg = uvm_pagelookup(object, at);
        if (pg && (pg->flags & PG_BUSY)) {
            // The wait gives up the object's lock. The page may be gone by then, so the same
            // offset is looked up again.
            uvm_pagewait(pg, object->vmobjlock, "km_pgrm");
            rw_enter(object->vmobjlock, RW_WRITER);
            continue;
        }
        drop_from_swap(object, at, pg);
        if (pg)
            uvm_pagefree(pg);
        at += PAGE_SIZE;
    }
    rw_exit(object->vmobjlock);
}

// For pages without an object, which are found through the pmap. Addresses with nothing behind
// them are skipped, so a range filled in part is accepted.
void uvm_km_pgremove_intrsafe([[maybe_unused]] vm_map *map, vaddr_t start, vaddr_t end)
{
    static constexpr int BATCH = 16;

    KASSERT_TEXT(map->pmap == pmap_kernel(), "VM_MAP_IS_KERNEL(map)");
    KASSERTMSG(vm_map_min(map) <= start, "vm_map_min(map) [%#x] <= start [%#x] (size=%#x)",
               unsigned(vm_map_min(map)), unsigned(start), unsigned(end - start));
    KASSERT(start < end);
    KASSERT(end <= vm_map_max(map));

    while (start < end) {
        uvm_paddr_t found[BATCH];
        int n = 0;
        vaddr_t va = start;

        // Physical addresses are noted before the mappings go, as they could not be found
        // afterwards. Only hits fill the batch: 40 mapped pages take rounds of 16, 16 and 8.
        for (; va < end && n < BATCH; va += PAGE_SIZE)
            if (pmap_extract(pmap_kernel(), va, &found[n]))
                n++;
        pmap_kremove(start, va - start);
        for (int i = 0; i < n; i++) {
            vm_page *pg = uvm_phys_to_vm_page(found[i]);
            KASSERT(pg);
            KASSERT(pg->uobject == NULL && pg->uanon == NULL);
            KASSERT((pg->flags & PG_BUSY) == 0);
            uvm_pagefree(pg);
        }
        start = va;
    }
}

// One page comes through the direct map, without the arena; more take a range from it and get
// pages one by one. Without VM_SLEEP it returns ENOMEM instead of waiting, but may use the page
// reserve.
int uvm_km_kmem_alloc(vmem *arena, vmem_size_t size, unsigned flags, vmem_addr_t *address)
{
    const unsigned request = flags & VM_SLEEP ? 0u : unsigned{PGA_USE_RESERVE};
    vmem_addr_t va;

    size = round_page(size);
    if (size == PAGE_SIZE) {
        vm_page *pg;
        while (!(pg = pmap_md_alloc_poolpage(request))) {
            if ((flags & VM_SLEEP) == 0)
                return ENOMEM;
            uvm_wait("plpg");
        }
        va = pmap_map_poolpage(uvm_vm_page_to_phys(pg));
        KASSERT(va != 0);
        *address = va;
        return 0;
    }

    int error = vmem_alloc(arena, size, flags, &va);
    if (error)
        return error;
    KASSERTMSG(uvm_maxkaddr >= va + size, "%#x %#x %#x", unsigned(uvm_maxkaddr), unsigned(va),
               unsigned(size));
    for (vaddr_t at = va; at < va + size; at += PAGE_SIZE) {
        KASSERTMSG_TEXT(!pmap_extract(pmap_kernel(), at, nullptr),
                        "!pmap_extract(pmap_kernel(), loopva, NULL)", "loopva=%#x vmem=%p",
                        unsigned(at), (void *)arena);
        vm_page *pg;
        while (!(pg = uvm_pagealloc(nullptr, at, nullptr, request | UVM_FLAG_COLORMATCH))) {
            if ((flags & VM_SLEEP) == 0) {
                // With the first page missing there is nothing to remove, and
                // uvm_km_pgremove_intrsafe() does not accept an empty range.
                if (at > va)
                    uvm_km_pgremove_intrsafe(kernel_map, va, at);
                vmem_free(arena, va, size);
                return ENOMEM;
            }
            uvm_wait("plpg");
        }
        pg->flags &= ~PG_BUSY;
        pmap_kenter_pa(at, uvm_vm_page_to_phys(pg), VM_PROT_READ | VM_PROT_WRITE, PMAP_KMPAGE);
    }
    pmap_update(pmap_kernel());
    *address = va;
    return 0;
}

// The rounded size alone tells which way the memory came, so it must round to the same as when it
// was allocated.
void uvm_km_kmem_free(vmem *arena, vmem_addr_t va, vmem_size_t size)
{
    size = round_page(size);
    if (size == PAGE_SIZE) {
        uvm_pagefree(uvm_phys_to_vm_page(pmap_unmap_poolpage(va)));
        return;
    }
    uvm_km_pgremove_intrsafe(kernel_map, va, va + size);
    // Old translations have to be gone before the arena can give the addresses out again.
    pmap_update(pmap_kernel());
    vmem_free(arena, va, size);
}
