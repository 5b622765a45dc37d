/* Pages that pools use through the direct map, the pool of mapping entries among them. */
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "uvm/pmap/impl.h"

// Lends pages to pools by their direct-map addresses, marking each with VM_PAGEMD_POOLPAGE while
// it is lent, and turns an address back into its page when the pool returns it.
static vm_page *pool_page(uvm_paddr_t pa)
{
    vm_page *pg = uvm_phys_to_vm_page(pa);
    KASSERT(pg != NULL);
    KASSERT_TEXT(!(pg->mdpage.mdpg_attrs & VM_PAGEMD_EXECPAGE), "!VM_PAGEMD_EXECPAGE_P(mdpg)");
    return pg;
}

vaddr_t pmap_map_poolpage(uvm_paddr_t pa)
{
    const vaddr_t va = pmap_md_map_poolpage(pa, PAGE_SIZE);
    pmap_page_set_attributes(&pool_page(pa)->mdpage, VM_PAGEMD_POOLPAGE);
    return va;
}

uvm_paddr_t pmap_unmap_poolpage(vaddr_t va)
{
    uvm_paddr_t pa = pmap_md_unmap_poolpage(va, PAGE_SIZE);
    pmap_page_clear_attributes(&pool_page(pa)->mdpage, VM_PAGEMD_POOLPAGE);
    return pa;
}

static void *pmap_pv_page_alloc(pool *, unsigned)
{
    // Without a free page the pool gets null; nothing has been marked by then.
    vm_page *pg = pmap_md_alloc_poolpage(PGA_USE_RESERVE);
    return pg ? reinterpret_cast<void *>(pmap_map_poolpage(uvm_vm_page_to_phys(pg))) : nullptr;
}

static void pmap_pv_page_free(pool *, void *page)
{
    // The mark is cleared on the way to the page, before the page is freed.
    uvm_pagefree(uvm_phys_to_vm_page(pmap_unmap_poolpage(vaddr_t(page))));
}

constinit pool_allocator pmap_pv_page_allocator = {pmap_pv_page_alloc, pmap_pv_page_free};
