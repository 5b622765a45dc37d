/* What the physical-map layer's files share. */
#pragma once

#include "kern/sched/preempt.h"
#include "machine/pmap_md.h"
#include "uvm/pmap/events.h"
#include "uvm/pmap/pmap.h"

struct pool_allocator;
template <class T>
struct pool_cache_of;

/* Make a TLB entry where there is none: the address is about to be used. */
inline constexpr unsigned PMAP_TLB_INSERT = 2;

/*
 * Entries that are on no page's list. Taking one from the pool and giving it back may sleep,
 * so that is done before and after a mapping is changed, never in the middle.
 */
class pv_spares
{
public:
    pv_spares() = default;
    ~pv_spares()
    {
        if (first_ != nullptr)
            release();
    }
    pv_spares(const pv_spares &) = delete;
    pv_spares &operator=(const pv_spares &) = delete;

    bool empty() const { return first_ == nullptr; }
    bool get(); /* one from the pool; false: no memory */
    void put(pv_entry *pv)
    {
        pv->pv_next = first_;
        first_ = pv;
    }
    pv_entry *take()
    {
        pv_entry *pv = first_;
        first_ = pv->pv_next;
        return pv;
    }

private:
    void release();
    pv_entry *first_ = nullptr;
};

extern "C" {
extern pool_cache_of<pmap> pmap_pmap_cache;
extern pool_cache_of<pv_entry> pmap_pv_cache; /* of pool "pvpl" */
extern pool_allocator pmap_pv_page_allocator;

void pmap_bootstrap_common();
void pmap_segtab_bootstrap();
void pmap_pvlist_lock_init(std::size_t cache_line_size);

/* Page tables. With preemption off. */
pt_entry_t *pmap_pte_reserve(pmap *, vaddr_t, unsigned flags);
using pte_callback_t = void (*)(pmap *, vaddr_t start, vaddr_t end, pt_entry_t *, void *);
void pmap_pte_process(pmap *, vaddr_t start, vaddr_t end, pte_callback_t, void *argument);
void pmap_segtab_init(pmap *);
void pmap_segtab_destroy(pmap *);
unsigned pmap_segtab_kept(); /* pages that wait for the next maps */

/* The TLB. With preemption off. */
void pmap_tlb_asid_assign(pmap_asid_info *); /* a number, to an address space that has none */
void pmap_tlb_asid_release_all(pmap *);
int pmap_tlb_update_addr(pmap *, vaddr_t, pt_entry_t, unsigned flags);
void pmap_tlb_invalidate_addr(pmap *, vaddr_t);
void pmap_db_tlb_print(pmap *, pmap_printer);

/* Mapping lists and attributes. With preemption off. */
void pmap_page_syncicache(vm_page *);
void pmap_page_cache(vm_page_md *, bool cached) REQUIRES(pmap_pvlist_mutex);
/* For a page that is mapped: the next store is noticed. True: there may have been some. */
bool pmap_page_await_stores(vm_page *);
bool pmap_page_clear_attributes(vm_page_md *, unsigned); /* true: one of them was set */
}

void pmap_enter_pv(pmap *, vaddr_t, vm_page *, pt_entry_t *, vaddr_t flags, pv_spares &);
void pmap_remove_pv(pmap *, vaddr_t, vm_page *, bool dirty, pv_spares &);
void pmap_remove_surplus(vm_page *, pv_spares &);

/* Forget a valid entry: the counts, the table and the TLB, but not the page's list. */
void pmap_pte_unmap(pmap *, vaddr_t, pt_entry_t *);

/* Writing needs a fault from now on. True when the page was written through this mapping. */
bool pmap_pte_write_protect(pmap *, vaddr_t, pt_entry_t *);

inline void pmap_page_set_attributes(vm_page_md *md, unsigned attributes)
{
    md->mdpg_attrs |= attributes;
}

inline pt_entry_t *pmap_pte_find(pmap *map, vaddr_t va)
{
    pt_entry_t *table = map->pm_segtab->seg_tab[va >> SEGSHIFT & 127];
    return table ? table + (va >> PAGE_SHIFT & (NPTEPG - 1)) : nullptr;
}
inline pt_entry_t *pmap_pte_find_or_make(pmap *map, vaddr_t va, unsigned flags)
{
    pt_entry_t *pte = pmap_pte_find(map, va);
    return (pte != nullptr) ? pte : pmap_pte_reserve(map, va, flags);
}
inline pt_entry_t pte_invalid(const pmap *map)
{
    return map == pmap_kernel() ? PTE_G : 0;
}
