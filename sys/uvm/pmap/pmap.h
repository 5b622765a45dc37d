/*
 * Physical maps: the hardware's view of an address space.
 *
 * The core tells this layer which page stands at which address; it keeps the page tables
 * that the TLB is refilled from, an address-space number while the map is in use, and for
 * every page the list of its mappings.
 */
#pragma once

#include "kern/sync/rwlock.h"
#include "uvm/object/object.h"
#include "uvm/page/page.h"

struct lwp;

using pmap_printer = void (*)(const char *, ...);

/* A segment table: 128 pages of entries, 16 MiB each. */
inline constexpr unsigned SEGSHIFT = 24;
inline constexpr vsize_t NBSEG = vsize_t{1} << SEGSHIFT;
inline constexpr unsigned NPTEPG = NBSEG / PAGE_SIZE;

struct pmap_segtab {
    pt_entry_t *seg_tab[128];
};

/* Usable physical memory, and the kernel's mapped addresses. */
struct pmap_limits {
    uvm_paddr_t avail_start;
    uvm_paddr_t avail_end;
    vaddr_t virtual_start;
    vaddr_t virtual_end;
};

struct pmap_asid_info {
    list_link<pmap_asid_info> pai_link;
    std::uint32_t pai_asid; /* 0: none */
};

struct pmap {
    uvm_object pm_uobject; /* owns the pages of the tables; its reference count is the map's */
    krwlock pm_obj_lock GUARDS("pm_uobject");
    pglist pm_ppg_list;
    pglist pm_segtab_pglist;
    pmap_segtab *pm_segtab;
    unsigned pm_flags;
    struct {
        int resident_count;
        int wired_count;
    } pm_stats;
    vaddr_t pm_minaddr;
    vaddr_t pm_maxaddr;
    pmap_asid_info pm_pai[1];
};

/* pmap_remove_all() took the map from the CPU; pmap_update() is to give it back. */
inline constexpr unsigned PMAP_DEFERRED_ACTIVATE = 0x1;

/* Beside the access that caused it, the flags of an entered mapping. */
enum : unsigned {
    PMAP_WIRED = 0x10,
    PMAP_CANFAIL = 0x20,
    PMAP_KMPAGE = 0x40,
    PMAP_NOCACHE = 0x100,
};

/* In the physical address of an entered mapping. */
inline constexpr uvm_paddr_t PMAP_PA_NOCACHE = uvm_paddr_t{1} << 62;
inline constexpr uvm_paddr_t PMAP_PA_DEVICE = uvm_paddr_t{1} << 61;

extern "C" {
extern pmap kernel_pmap_store;

/*
 * Roots for the TLB refill, which tests neither of a CPU's two for null: the kernel's, and
 * the user's while no user address space is active. Aligned to their size.
 */
extern pmap_segtab pmap_kern_segtab;
extern pmap_segtab pmap_empty_segtab;
extern struct pmap_limits pmap_limits;

extern vaddr_t pmap_curmaxkvaddr; /* end of the kernel's page tables */
extern bool pmap_initialized;

void pmap_bootstrap();
void pmap_init();
void pmap_virtual_space(vaddr_t *start, vaddr_t *end);
vaddr_t pmap_steal_memory(vsize_t, vaddr_t *start, vaddr_t *end);
vaddr_t pmap_growkernel(vaddr_t maximum);

pmap *pmap_create();
void pmap_reference(pmap *);
void pmap_destroy(pmap *);
void pmap_activate(lwp *);
void pmap_deactivate(lwp *);
void pmap_switch(lwp *); /* part of a switch: the CPU goes on with the current thread's map */
bool pmap_remove_all(pmap *);
void pmap_update(pmap *);

/*
 * Map a page, in place of whatever stands at the address. ENOMEM only with PMAP_CANFAIL:
 * without it the call waits for memory. A page of main memory is read-only until it is
 * stored to, so that the first store to it is noticed.
 */
int pmap_enter(pmap *, vaddr_t, uvm_paddr_t, vm_prot_t, unsigned flags);

/* Mappings of the kernel that nobody takes away from it. Also for interrupt handlers. */
void pmap_kenter_pa(vaddr_t, uvm_paddr_t, vm_prot_t, unsigned flags);
void pmap_remove(pmap *, vaddr_t start, vaddr_t end);
void pmap_kremove(vaddr_t, vsize_t);
void pmap_protect(pmap *, vaddr_t start, vaddr_t end, vm_prot_t);
void pmap_unwire(pmap *, vaddr_t);
bool pmap_is_wired(pmap *, vaddr_t); /* false also when nothing is mapped there */
bool pmap_extract(pmap *, vaddr_t, uvm_paddr_t *);
/* Which of up to 32 pages are mapped; bit 0 is the first one. */
std::uint32_t pmap_mapped_pages(pmap *, vaddr_t first, int npages);
void pmap_copy(pmap *to, pmap *from, vaddr_t, vsize_t, vaddr_t);
void pmap_prefer(voff_t, vaddr_t *, vsize_t, bool topdown);

vaddr_t pmap_map_poolpage(uvm_paddr_t);
uvm_paddr_t pmap_unmap_poolpage(vaddr_t);
pt_entry_t *pmap_pte_lookup(pmap *, vaddr_t); /* null: no page table there */
void pmap_zero_page(uvm_paddr_t);
void pmap_copy_page(uvm_paddr_t from, uvm_paddr_t to);

void pmap_page_protect(vm_page *, vm_prot_t);
unsigned pmap_page_wired_mappings(vm_page *);
bool pmap_clear_modify(vm_page *);
bool pmap_clear_reference(vm_page *);
bool pmap_is_modified(vm_page *);
bool pmap_is_referenced(vm_page *);
void pmap_set_modified(uvm_paddr_t);

void pmap_db_pmap_print(pmap *, pmap_printer);
void pmap_db_mdpg_print(vm_page_md *, pmap_printer);
}

inline pmap *pmap_kernel()
{
    return &kernel_pmap_store;
}
inline int pmap_resident_count(const pmap *map)
{
    return map->pm_stats.resident_count;
}
inline int pmap_wired_count(const pmap *map)
{
    return map->pm_stats.wired_count;
}
