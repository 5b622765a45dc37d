/*
 * Who maps a page, and what is known of it. One lock guards all lists: a walk over a list
 * holds it from the first mapping to the last.
 */
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "uvm/pmap/impl.h"

// Keeps the list of mappings of each page, whose first record is embedded in the page while the
// others come from a pool, and the page's marks. Records travel in a pv_spares, so that a walk
// under the lock only moves them and leaves the pool alone. Calls on a page go through its list to
// the entries in each map's tables and change them there; the instruction cache is synchronised
// with the lock released. An embedded record without a pmap means that nothing maps the page.
constinit kmutex pmap_pvlist_mutex = {};
constinit pool_cache_of<pv_entry> pmap_pv_cache = {};

void pmap_pvlist_lock_init(std::size_t)
{
    mutex_init(&pmap_pvlist_mutex, MUTEX_DEFAULT, IPL_HIGH);
}

bool pv_spares::get()
{
    pv_entry *pv = pool_cache_get(&pmap_pv_cache, PR_NOWAIT);
    if (pv)
        put(pv);
    return pv;
}

void pv_spares::release()
{
    while (first_)
        pool_cache_put(&pmap_pv_cache, take());
}

static bool pv_matches(const pv_entry *pv, const pmap *map, vaddr_t va)
{
    // The low bits of pv_va hold flags such as PV_KENTER, so they are cut off first. `va` has to
    // be page aligned, or nothing matches.
    return pv->pv_pmap == map && trunc_page(pv->pv_va) == va;
}

static bool is_listed(const pv_entry *pv, const pmap *map, vaddr_t va)
{
    while (pv && !pv_matches(pv, map, va))
        pv = pv->pv_next;
    return pv;
}

static void pv_unlink(vm_page_md *md, pv_entry **link, pv_spares &spares)
{
    // Afterwards the link already points to the next record, so a loop that unlinks must not
    // advance too. mdpg_more counts the records beside the embedded one.
    pv_entry *pv = *link;

    *link = pv->pv_next;
    spares.put(pv);
    md->mdpg_more--;
    pmap_count(pmap_event::unmappings);
}

/* The embedded entry's mapping is gone; the next one takes its place. */
static void remove_first(vm_page_md *md, pv_spares &spares)
{
    pv_entry *first = &md->mdpg_first;

    // Moving the second record up keeps the embedded one filled while any mapping remains: A, B, C
    // becomes B, C, and the record that held B goes to the spares.
    if (const pv_entry *next = first->pv_next) {
        first->pv_pmap = next->pv_pmap;
        first->pv_va = next->pv_va;
        pv_unlink(md, &first->pv_next, spares);
    } else {
        // pv_va stays, because pmap_enter_pv compares its colour with that of the page's next
        // mapping.
        first->pv_pmap = nullptr;
        pmap_count(pmap_event::primary_unmappings);
        pmap_count(pmap_event::unmappings);
    }
}

/* Kernel mappings stand in front, but for the embedded entry. */
static void pv_insert(vm_page_md *md, pv_entry *pv)
{
    pv_entry *before = &md->mdpg_first;

    if (pv->pv_pmap != pmap_kernel())
        while (before->pv_pmap == pmap_kernel() && before->pv_next)
            before = before->pv_next;
    pv->pv_next = before->pv_next;
    before->pv_next = pv;
    md->mdpg_more++;
}

void pmap_enter_pv(pmap *map, vaddr_t va, vm_page *pg, pt_entry_t *pte, vaddr_t flags,
                   pv_spares &spares)
{
    vm_page_md *md = &pg->mdpage;
    pv_entry *first = &md->mdpg_first;
    mutex_spin_guard guard(pmap_pvlist_mutex);

    if (!first->pv_pmap) {
        KASSERT_TEXT(!(md->mdpg_attrs & VM_PAGEMD_UNCACHED), "VM_PAGEMD_CACHED_P(mdpg)");
        // The XOR leaves the bits in which the old and the new address differ. With a mask of
        // 0x4000, say, 0x2000 and 0x6000 differ in colour, while 0x2000 and 0xa000 do not.
        if ((va ^ first->pv_va) & pmap_page_colormask)
            pmap_md_vca_clean(md);
        first->pv_pmap = map;
        first->pv_va = va | flags;
        pmap_count(pmap_event::primary_mappings);
        pmap_count(pmap_event::mappings);
        return;
    }
    if (pmap_md_cache_aliases())
        pmap_md_vca_add(md, va, pte);
    /* Whoever has brought no record knows that the page is there. The kernel always brings one. */
    if (spares.empty() || (map == pmap_kernel() && is_listed(first, map, va))) {
        pmap_count(pmap_event::remappings);
        return;
    }
    pv_entry *pv = spares.take();
    pv->pv_pmap = map;
    pv->pv_va = va | flags;
    pv_insert(md, pv);
    pmap_count(pmap_event::mappings);
}

static void forget_mapping(pmap *map, vaddr_t va, vm_page_md *md, pv_spares &spares)
{
    mutex_spin_guard guard(pmap_pvlist_mutex);

    if (pv_matches(&md->mdpg_first, map, va)) {
        pmap_count(pmap_event::remove_pv_first);
        remove_first(md, spares);
        return;
    }
    for (pv_entry **link = &md->mdpg_first.pv_next; pv_entry *pv = *link; link = &pv->pv_next) {
        pmap_count(pmap_event::remove_pv_search);
        if (pv_matches(pv, map, va)) {
            pv_unlink(md, link, spares);
            return;
        }
    }
}

/* Through a dirty one there may have been written what others run. */
static inline void mappings_are_gone(vm_page *pg, bool dirty)
{
    vm_page_md *md = &pg->mdpage;

    if (md->mdpg_attrs & VM_PAGEMD_UNCACHED)
        pmap_md_vca_remove(md);
    if (!dirty || !(md->mdpg_attrs & VM_PAGEMD_EXECPAGE))
        return;
    // While others still map the page they may run it, so it is synchronised. With no mapping left
    // the mark is dropped instead.
    if (md->mdpg_first.pv_pmap) {
        pmap_page_syncicache(pg);
        pmap_count(pmap_event::exec_synced_remove);
    } else {
        pmap_page_clear_attributes(md, VM_PAGEMD_EXECPAGE);
        pmap_count(pmap_event::exec_uncached_remove);
    }
}

void pmap_remove_pv(pmap *map, vaddr_t va, vm_page *pg, bool dirty, pv_spares &spares)
{
    KASSERT((va & PAGE_MASK) == 0);
    forget_mapping(map, va, &pg->mdpage, spares);
    mappings_are_gone(pg, dirty);
}

static pt_entry_t *entry_of(const pv_entry *pv)
{
    // A listed mapping has a table, since tables stay until their map is destroyed. The entry in
    // it may still be invalid, so callers test PTE_V where that matters.
    pt_entry_t *ptep = pmap_pte_lookup(pv->pv_pmap, trunc_page(pv->pv_va));
    KASSERT(ptep != NULL);
    return ptep;
}

static void pv_unmap(const pv_entry *pv)
{
    pt_entry_t *ptep = entry_of(pv);
    if (*ptep & PTE_V)
        pmap_pte_unmap(pv->pv_pmap, trunc_page(pv->pv_va), ptep);
}

/*
 * Mappings that a fault can bring back go, many at once, since all have to be looked at. The newest
 * stay: whoever goes on after a fault may need several.
 */
void pmap_remove_surplus(vm_page *pg, pv_spares &spares)
{
    vm_page_md *md = &pg->mdpage;
    unsigned passed = 0;
    bool dirty = false;
    {
        mutex_spin_guard guard(pmap_pvlist_mutex);
        // Starts behind the embedded record, which is neither counted nor removed. If
        // PMAP_MOST_MAPPINGS were 16, the next 8 records would stay, and from the ninth on each
        // would go unless it is wired or the kernel's.
        for (pv_entry **link = &md->mdpg_first.pv_next; pv_entry *pv = *link;) {
            const pt_entry_t pte = *entry_of(pv);
            if (passed++ < PMAP_MOST_MAPPINGS / 2 || pv->pv_pmap == pmap_kernel() ||
                pte_wired(pte)) {
                link = &pv->pv_next;
                continue;
            }
            dirty |= (pte & PTE_D) != 0;
            // The record names the map and address to unmap, so it is unlinked only afterwards;
            // the dirty bit was read before the entry went.
            pv_unmap(pv);
            pv_unlink(md, link, spares);
        }
    }
    mappings_are_gone(pg, dirty);
}

/* All mappings but those that the kernel made for itself. */
static void remove_page(vm_page *pg)
{
    vm_page_md *md = &pg->mdpage;
    pv_entry *first = &md->mdpg_first;
    // Declared outside the locked block, so it keeps the records until the lock is released.
    pv_spares spares;
    kpreempt_guard preempt_guard;
    {
        mutex_spin_guard guard(pmap_pvlist_mutex);

        // Before the test for mappings, because pmap_page_protect also sends pages here that have
        // none but are still marked executable.
        if (pmap_page_clear_attributes(md, VM_PAGEMD_EXECPAGE))
            pmap_count(pmap_event::exec_uncached_remove);
        if (!first->pv_pmap)
            return;
        for (pv_entry **link = &first->pv_next; pv_entry *pv = *link;) {
            if (pv->pv_va & PV_KENTER) {
                link = &pv->pv_next;
                continue;
            }
            pv_unmap(pv);
            pv_unlink(md, link, spares);
        }
        // The embedded record comes last. Removing it moves the second one up, and by now any that
        // is left there has PV_KENTER and may stay.
        if (!(first->pv_va & PV_KENTER)) {
            pv_unmap(first);
            remove_first(md, spares);
        }
    }
    if (md->mdpg_attrs & VM_PAGEMD_UNCACHED)
        pmap_md_vca_remove(md);
}

static void write_protect_page(vm_page *pg)
{
    vm_page_md *md = &pg->mdpage;
    bool dirty = false;
    kpreempt_guard preempt_guard;
    {
        mutex_spin_guard guard(pmap_pvlist_mutex);
        if (!md->mdpg_first.pv_pmap)
            return;
        // `|=` makes the call for each record, also once `dirty` is true; a `||` would stop
        // protecting at the first dirty one.
        for (pv_entry *pv = &md->mdpg_first; pv; pv = pv->pv_next)
            if (!(pv->pv_va & PV_KENTER))
                dirty |= pmap_pte_write_protect(pv->pv_pmap, trunc_page(pv->pv_va), entry_of(pv));
    }
    if (dirty && (md->mdpg_attrs & VM_PAGEMD_EXECPAGE)) {
        pmap_page_syncicache(pg);
        pmap_count(pmap_event::exec_synced_protect);
    }
}

unsigned pmap_page_wired_mappings(vm_page *pg)
{
    unsigned count = 0;

    kpreempt_guard preempt_guard;
    mutex_spin_guard guard(pmap_pvlist_mutex);
    if (!pg->mdpage.mdpg_first.pv_pmap)
        return 0;
    for (pv_entry *pv = &pg->mdpage.mdpg_first; pv; pv = pv->pv_next)
        if (!(pv->pv_va & PV_KENTER))
            count += pte_wired(*entry_of(pv));
    return count;
}

void pmap_page_protect(vm_page *pg, vm_prot_t prot)
{
    constexpr vm_prot_t READ_WRITE = VM_PROT_READ | VM_PROT_WRITE;

    pmap_count(pmap_event::page_protects);
    // Rights are only taken away here, so keeping both changes nothing. Read alone write-protects,
    // and a value without read, VM_PROT_NONE among them, removes the mappings.
    if ((prot & READ_WRITE) == READ_WRITE)
        return;
    /* Most pages that are freed. The owner is locked, so no mapping comes meanwhile. */
    if (!pg->mdpage.mdpg_first.pv_pmap && !(pg->mdpage.mdpg_attrs & VM_PAGEMD_EXECPAGE))
        return;
    if (prot & VM_PROT_READ)
        write_protect_page(pg);
    else
        remove_page(pg);
}

bool pmap_page_await_stores(vm_page *pg)
{
    bool written = false;

    // pmap_set_modified leaves this mark for the walk below; without it the walk is saved.
    if (!pmap_page_clear_attributes(&pg->mdpage, VM_PAGEMD_STORES))
        return false;
    mutex_spin_guard guard(pmap_pvlist_mutex);
    for (pv_entry *pv = &pg->mdpage.mdpg_first; pv; pv = pv->pv_next) {
        if (pv->pv_va & PV_KENTER)
            continue;
        pt_entry_t *ptep = entry_of(pv);
        if (*ptep & PTE_D) {
            written = true;
            *ptep &= ~PTE_D;
            // After the change in the table, or a miss could load the old entry again. A copy with
            // PTE_D in the TLB would let stores pass unnoticed.
            pmap_tlb_invalidate_addr(pv->pv_pmap, trunc_page(pv->pv_va));
        }
    }
    return written;
}

bool pmap_clear_modify(vm_page *pg)
{
    vm_page_md *md = &pg->mdpage;
    kpreempt_guard preempt_guard;

    pmap_count(pmap_event::clear_modifies);
    bool modified = pmap_page_clear_attributes(md, VM_PAGEMD_MODIFIED);
    if (!md->mdpg_first.pv_pmap) {
        if (pmap_page_clear_attributes(md, VM_PAGEMD_EXECPAGE))
            pmap_count(pmap_event::exec_uncached_clear_modify);
        return modified;
    }
    if (!modified)
        return false;
    if (md->mdpg_attrs & VM_PAGEMD_EXECPAGE) {
        pmap_page_syncicache(pg);
        pmap_count(pmap_event::exec_synced_clear_modify);
    }
    // The entries must lose PTE_D too, or later stores would not set the mark again.
    pmap_page_await_stores(pg);
    return true;
}

bool pmap_clear_reference(vm_page *pg)
{
    // No entry changes, so a store through one that is dirty already does not bring the mark back.
    return pmap_page_clear_attributes(&pg->mdpage, VM_PAGEMD_REFERENCED);
}

bool pmap_is_modified(vm_page *pg)
{
    return pg->mdpage.mdpg_attrs & VM_PAGEMD_MODIFIED;
}

bool pmap_is_referenced(vm_page *pg)
{
    return pg->mdpage.mdpg_attrs & VM_PAGEMD_REFERENCED;
}

void pmap_set_modified(uvm_paddr_t pa)
{
    vm_page *pg = uvm_phys_to_vm_page(pa);
    pmap_page_set_attributes(&pg->mdpage,
                             VM_PAGEMD_MODIFIED | VM_PAGEMD_REFERENCED | VM_PAGEMD_STORES);
}

bool pmap_page_clear_attributes(vm_page_md *md, unsigned attributes)
{
    unsigned before = md->mdpg_attrs;
    md->mdpg_attrs = before & ~attributes;
    return before & attributes;
}

void pmap_page_syncicache(vm_page *pg)
{
    kpreempt_guard guard;
    pmap_md_page_syncicache(&pg->mdpage);
}

void pmap_page_cache(vm_page_md *md, bool cached)
{
    KASSERT(kpreempt_disabled());
    KASSERT_TEXT(mutex_owned(&pmap_pvlist_mutex), "VM_PAGEMD_PVLIST_LOCKED_P(mdpg)");
    if (cached) {
        pmap_page_clear_attributes(md, VM_PAGEMD_UNCACHED);
        pmap_count(pmap_event::page_cache_restorations);
    } else {
        pmap_page_set_attributes(md, VM_PAGEMD_UNCACHED);
        pmap_count(pmap_event::page_cache_evictions);
    }
    if (!md->mdpg_first.pv_pmap)
        return;
    for (pv_entry *pv = &md->mdpg_first; pv; pv = pv->pv_next) {
        pt_entry_t *ptep = entry_of(pv);
        if (!(*ptep & PTE_V))
            continue;
        *ptep = (*ptep & ~PTE_CACHE) | (cached ? pte_cached() : PTE_UNCACHED);
        // The TLB gets the same value, since one page must not be reached cached and uncached at
        // once.
        pmap_tlb_update_addr(pv->pv_pmap, trunc_page(pv->pv_va), *ptep, 0);
    }
}
