/* Physical maps as a whole: from creation through the switches of the CPU to the end. */
#include "uvm/pmap/pmap.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/cpu/info.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "uvm/map/map.h"
#include "uvm/pmap/tlb.h"
#include "uvm/uvm.h"

/* Pv entries are also needed when memory is short: so many are always there. */
static constexpr int pmap_pv_lowat = 128;

constinit pmap kernel_pmap_store = {
    .pm_segtab = &pmap_kern_segtab,
    .pm_minaddr = VM_MIN_KERNEL_ADDRESS,
    .pm_maxaddr = VM_MAX_KERNEL_ADDRESS,
};
constinit pool_cache_of<pmap> pmap_pmap_cache = {};
constinit bool pmap_initialized = false;

static constinit const uvm_pagerops pmap_pager = {};

static void init_object(pmap *map)
{
    rw_init(&map->pm_obj_lock);
    uvm_obj_init(&map->pm_uobject, &pmap_pager, false, 1);
    uvm_obj_setlock(&map->pm_uobject, &map->pm_obj_lock);
}

void pmap_bootstrap_common()
{
    init_object(pmap_kernel());
    pmap_segtab_bootstrap();
}

void pmap_init()
{
    pool_setlowat(&pmap_pv_cache.pc_pool, pmap_pv_lowat);
    pmap_page_colormask = vaddr_t(uvmexp.colormask) << PAGE_SHIFT;
    pmap_md_init();
    pmap_initialized = true;
}

pmap *pmap_create()
{
    pmap_count(pmap_event::creates);
    pmap *map = pool_cache_get(&pmap_pmap_cache, PR_WAITOK);
    memset(map, 0, sizeof(*map));
    map->pm_maxaddr = VM_MAXUSER_ADDRESS;
    map->pm_ppg_list.init();
    map->pm_segtab_pglist.init();
    init_object(map);
    pmap_segtab_init(map);
    return map;
}

void pmap_reference(pmap *map)
{
    pmap_count(pmap_event::references);
    if (map)
        atomic_inc_uint(&map->pm_uobject.uo_refs);
}

/* The CPU's TLB refill uses the map's tables. */
static bool is_loaded(const pmap *map)
{
    return curcpu()->ci_pmap_user_segtab == map->pm_segtab;
}

static inline void use_map(std::uint32_t asid, pmap_segtab *segtab)
{
    cpu_info *ci = curcpu();

    ci->ci_pmap_asid_cur = asid;
    ci->ci_pmap_user_segtab = segtab;
    tlb_set_asid(asid);
}

static void pmap_unload()
{
    use_map(KERNEL_PID, &pmap_empty_segtab);
}

void pmap_destroy(pmap *map)
{
    membar_release();
    if (atomic_dec_uint_nv(&map->pm_uobject.uo_refs) > 0) {
        pmap_count(pmap_event::dereferences);
        return;
    }
    membar_acquire();
    pmap_count(pmap_event::destroyed);
    KASSERTMSG(map->pm_stats.resident_count == 0, "%d pages still mapped",
               map->pm_stats.resident_count);
    {
        kpreempt_guard guard;
        if (is_loaded(map))
            pmap_unload();
        pmap_tlb_asid_release_all(map);
        pmap_segtab_destroy(map);
    }
    KASSERT_TEXT(map->pm_ppg_list.empty(), "TAILQ_EMPTY(&pmap->pm_ppg_list)");
    KASSERT_TEXT(map->pm_uobject.uo_npages == 0, "pmap->pm_uobject.uo_npages == 0");
    uvm_obj_destroy(&map->pm_uobject, false);
    rw_destroy(&map->pm_obj_lock);
    pool_cache_put(&pmap_pmap_cache, map);
}

/* Null while a process has no memory of its own, and for the kernel's threads. */
static inline pmap *user_map_of(const lwp *l)
{
    const vmspace *space = proc_of(l)->p_vmspace;
    pmap *map = space ? space->vm_map_.pmap : nullptr;
    return map == pmap_kernel() ? nullptr : map;
}

static inline void pmap_load(pmap *map)
{
    pmap_count(pmap_event::activations);
    if (map->pm_pai[0].pai_asid == 0)
        pmap_tlb_asid_assign(&map->pm_pai[0]);
    use_map(map->pm_pai[0].pai_asid, map->pm_segtab);
}

/* With preemption off. */
void pmap_activate(lwp *l)
{
    KASSERT(l == curlwp);
    if (pmap *map = user_map_of(l))
        pmap_load(map);
}

void pmap_deactivate(lwp *l)
{
    pmap_count(pmap_event::deactivations);
    pmap *map = user_map_of(l);
    if (!map)
        return;
    KASSERT(l == curlwp || l->l_cpu == curlwp->l_cpu);
    pmap_unload();
}

/* Threads of one process leave the map where it is; those of the kernel use none. */
void pmap_switch(lwp *l)
{
    pmap *map = user_map_of(l);

    if (!map) {
        if (curcpu()->ci_pmap_user_segtab != &pmap_empty_segtab)
            pmap_unload();
    } else if (!is_loaded(map)) {
        pmap_load(map);
    }
}

/*
 * All mappings are about to go. Without a number there is nothing in the TLB that each of
 * them would have to be looked for.
 */
bool pmap_remove_all(pmap *map)
{
    KASSERT_TEXT(map != pmap_kernel(), "pmap != pmap_kernel()");
    kpreempt_guard guard;
    if (is_loaded(map)) {
        pmap_unload();
        map->pm_flags |= PMAP_DEFERRED_ACTIVATE;
    }
    pmap_tlb_asid_release_all(map);
    return false;
}

void pmap_update(pmap *map)
{
    pmap_count(pmap_event::updates);
    if (!(map->pm_flags & PMAP_DEFERRED_ACTIVATE))
        return;
    kpreempt_guard guard;
    map->pm_flags &= ~PMAP_DEFERRED_ACTIVATE;
    if (user_map_of(curlwp) == map)
        pmap_activate(curlwp);
}
