/*
 * Page tables of two levels: a segment table of 128 pointers, and pages of entries. The TLB
 * refill reads them without a lock; an entry changes by one store.
 *
 * Their pages belong to the map's object, but are only on its lists, not in its tree. A page
 * of entries stays until the map is destroyed, so a pointer to an entry stays good.
 */
#include "kern/base/assert.h"
#include "lib/libkern/rounding.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pmap/impl.h"

alignas(512) constinit pmap_segtab pmap_kern_segtab = {};
constinit vaddr_t pmap_curmaxkvaddr = 0;

/* Pages that were tables, all zeroes but for the first word, which links them. */
struct table_stack {
    void **top;
    unsigned count;
};

/*
 * For the next maps. A program that is forked, or begins, needs some tables at once, and zeroing
 * them would cost more than all else about them.
 */
static constinit struct {
    table_stack free_segtab;
    table_stack free_entries;
} pmap_segtab_info = {};
static constinit kmutex pmap_segtab_lock = {};

static constexpr unsigned MAX_FREE_ENTRIES = 8; /* pages; segment tables are never given back */

static void *segtab_pop(table_stack &stack)
{
    mutex_spin_guard guard(pmap_segtab_lock);
    void **table = stack.top;
    if (table) {
        stack.top = static_cast<void **>(*table);
        stack.count--;
        *table = nullptr;
    }
    return table;
}

/* False: there are enough. */
static bool segtab_push(table_stack &stack, void *table, unsigned limit)
{
    mutex_spin_guard guard(pmap_segtab_lock);
    if (stack.count == limit)
        return false;
    auto link = static_cast<void **>(table);
    *link = stack.top;
    stack.top = link;
    stack.count++;
    return true;
}

unsigned pmap_segtab_kept()
{
    return pmap_segtab_info.free_segtab.count + pmap_segtab_info.free_entries.count;
}

/*
 * Nobody else knows the pages of tables. There is one CPU, so with preemption off a map's lists
 * need no lock.
 */
static void attach_page(pmap *map, vm_page *pg, pglist &list, vaddr_t va) HAS_IT_ALONE
{
    list.push_back(pg);
    map->pm_uobject.uo_npages++;
    KASSERTMSG(pg->uobject == NULL, "pg %p pg->uobject %p", static_cast<void *>(pg),
               static_cast<void *>(pg->uobject));
    pg->uobject = &map->pm_uobject;
    pg->offset = va; /* so that its place is found again */
}

static vm_page *page_of(const void *table)
{
    vm_page *pg = uvm_phys_to_vm_page(pmap_md_pool_vtophys(vaddr_t(table)));
    KASSERT(pg != NULL);
    return pg;
}

static vm_page *detach_page(pmap *map, const void *table, pglist &list) HAS_IT_ALONE
{
    vm_page *pg = page_of(table);

    KASSERTMSG_TEXT(pg->uobject == &map->pm_uobject, "pg->uobject == uobj",
                    "pg->uobject %p vs uobj %p", static_cast<void *>(pg->uobject),
                    static_cast<void *>(&map->pm_uobject));
    list.remove(pg);
    map->pm_uobject.uo_npages--;
    pg->uobject = nullptr;
    pg->offset = 0;
    return pg;
}

/* For the addresses from `va` on. Null: no page is free. */
static void *alloc_table(pmap *map, pglist &list, vaddr_t va, table_stack &recycled)
{
    if (void *table = segtab_pop(recycled)) {
        attach_page(map, page_of(table), list, va);
        return table;
    }
    vm_page *pg = pmap_md_alloc_poolpage(PGA_USE_RESERVE | PGA_ZERO);
    if (!pg)
        return nullptr;
    vaddr_t table = pmap_md_map_poolpage(uvm_vm_page_to_phys(pg), PAGE_SIZE);
    attach_page(map, pg, list, va);
    return reinterpret_cast<void *>(table);
}

/* The kernel's entries are global even while they are invalid: see pmap_bootstrap(). */
static pt_entry_t *alloc_entries(pmap *map, vaddr_t va, unsigned flags)
{
    auto *table = static_cast<pt_entry_t *>(
        alloc_table(map, map->pm_ppg_list, va, pmap_segtab_info.free_entries));
    if (!table && !(flags & PMAP_CANFAIL))
        panic("%s: cannot allocate page table page ", "pmap_ptpage_alloc");
    if (table && map == pmap_kernel())
        for (unsigned i = 0; i < NPTEPG; i++)
            table[i] = PTE_G;
    return table;
}

pt_entry_t *pmap_pte_lookup(pmap *map, vaddr_t va)
{
    KASSERTMSG_TEXT(map != pmap_kernel() || !pmap_md_direct_mapped_vaddr_p(va),
                    "pmap != pmap_kernel() || !pmap_md_direct_mapped_vaddr_p(va)", "pmap %p va %#x",
                    static_cast<void *>(map), unsigned(va));
    return pmap_pte_find(map, va);
}

pt_entry_t *pmap_pte_reserve(pmap *map, vaddr_t va, unsigned flags)
{
    if (pt_entry_t *pte = pmap_pte_lookup(map, va))
        return pte;
    pt_entry_t *table = alloc_entries(map, va & -NBSEG, flags);
    if (!table)
        return nullptr;
    map->pm_segtab->seg_tab[va >> SEGSHIFT & 127] = table;
    return pmap_pte_find(map, va);
}

void pmap_pte_process(pmap *map, vaddr_t start, vaddr_t end, pte_callback_t callback,
                      void *argument)
{
    while (start < end) {
        vaddr_t next = (start & -NBSEG) + NBSEG; /* 0 behind the last segment */
        if (next == 0 || next > end)
            next = end;
        if (pt_entry_t *pte = pmap_pte_find(map, start))
            callback(map, start, next, pte, argument);
        start = next;
    }
}

void pmap_segtab_init(pmap *map)
{
    void *table;

    while (!(table = alloc_table(map, map->pm_segtab_pglist, 0, pmap_segtab_info.free_segtab)))
        uvm_wait("segtab");
    map->pm_segtab = static_cast<pmap_segtab *>(table);
}

void pmap_segtab_destroy(pmap *map)
{
    pmap_segtab *table = map->pm_segtab;

    KASSERT_TEXT(map != pmap_kernel(), "pmap != pmap_kernel()");
    if (!table)
        return;
    while (const vm_page *first = map->pm_ppg_list.first()) {
        pt_entry_t *&entries = table->seg_tab[first->offset >> SEGSHIFT & 127];
        if (vaddr_t(entries) & PAGE_MASK)
            panic("%s: pte entry at %p not page aligned", "pmap_segtab_release",
                  static_cast<void *>(entries));
        /* Nothing is mapped any more, so it is all zeroes. */
        vm_page *pg = detach_page(map, entries, map->pm_ppg_list);
        if (!segtab_push(pmap_segtab_info.free_entries, entries, MAX_FREE_ENTRIES))
            uvm_pagefree(pg);
        entries = nullptr;
    }
    detach_page(map, table, map->pm_segtab_pglist);
    map->pm_segtab = nullptr;
    segtab_push(pmap_segtab_info.free_segtab, table, ~0u);
}

vaddr_t pmap_growkernel(vaddr_t maximum)
{
    vaddr_t end = round_up(maximum, NBSEG);
    if (end == 0) /* in the last segment */
        end = VM_MAX_KERNEL_ADDRESS;

    kpreempt_guard guard;
    while (pmap_curmaxkvaddr < end) {
        pmap_pte_reserve(pmap_kernel(), pmap_curmaxkvaddr, 0);
        vaddr_t next = (pmap_curmaxkvaddr & -NBSEG) + NBSEG;
        pmap_curmaxkvaddr = next ? next : VM_MAX_KERNEL_ADDRESS;
    }
    return pmap_curmaxkvaddr;
}

void pmap_segtab_bootstrap()
{
    mutex_init(&pmap_segtab_lock, MUTEX_DEFAULT, IPL_HIGH);
}
