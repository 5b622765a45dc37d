/*
 * Ties processes and threads to the memory system: it hands out and takes back uareas, sets up and
 * drops address spaces at fork and exit, and sets the first resource limits. Uareas come from two
 * pool caches, one for ordinary threads and one for system threads, each with its own backing
 * allocator. uvm_uarea_init() has to run before either is used, as both pointers are null until
 * then. The idle hook clears pages while a CPU has nothing better to do, and uvm_scheduler() ends
 * as an endless loop of periodic upkeep.
 */
#include "uvm/glue.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/sched/preempt.h"
#include "kern/sched/priorities.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/sched/usage.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "machine/pmap_md.h"
#include "machine/thread.h"
#include "uvm/map/km.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/page/pgflcache.h"
#include "uvm/pmap/pmap.h"
#include "uvm/stat.h"
#include "uvm/uvm.h"

static void *uarea_poolpage_alloc(pool *, [[maybe_unused]] unsigned flags)
{
    vm_page *pg;

    // The loop below sleeps until a page is free and so cannot fail; a caller that must not sleep
    // has no place here.
    KASSERT((flags & PR_WAITOK) != 0);
    while (!(pg = pmap_md_alloc_poolpage(0)))
        uvm_wait("uarea");
    vaddr_t va = pmap_map_poolpage(uvm_vm_page_to_phys(pg));
    KASSERT(va != 0);
    return reinterpret_cast<void *>(va);
}

static void uarea_poolpage_free(pool *, void *uarea)
{
    uvm_paddr_t pa = pmap_unmap_poolpage(reinterpret_cast<vaddr_t>(uarea));
    KASSERT(pa != 0);
    uvm_pagefree(uvm_phys_to_vm_page(pa));
}

static void *uarea_system_poolpage_alloc(pool *pp, unsigned flags)
{
    // The machine's own allocator is asked first; the kernel map is only the fallback.
    if (void *uarea = cpu_uarea_alloc(true))
        return uarea;
    // Without PR_WAITOK this may neither wait for memory nor block on the map's lock, so it can
    // return null.
    const uvm_flag_t wait =
        flags & PR_WAITOK ? UVM_FLAG_WAITVA : UVM_FLAG_NOWAIT | UVM_FLAG_LOCKTRY;
    return reinterpret_cast<void *>(
        uvm_km_alloc(kernel_map, pp->pr_alloc->pa_pagesz, USPACE, UVM_KMF_WIRED | wait));
}

static void uarea_system_poolpage_free(pool *pp, void *uarea)
{
    // False means that the uarea is not one of the machine's own, so it came from uvm_km_alloc()
    // and goes back there with the same size and kind.
    if (!cpu_uarea_free(uarea))
        uvm_km_free(kernel_map, reinterpret_cast<vaddr_t>(uarea), pp->pr_alloc->pa_pagesz,
                    UVM_KMF_WIRED);
}

static constinit pool_allocator uvm_uarea_allocator = {
    .pa_alloc = uarea_poolpage_alloc, .pa_free = uarea_poolpage_free, .pa_pagesz = USPACE};
static constinit pool_allocator uvm_uarea_system_allocator = {.pa_alloc =
                                                                  uarea_system_poolpage_alloc,
                                                              .pa_free = uarea_system_poolpage_free,
                                                              .pa_pagesz = USPACE};

static constinit pool_cache *uvm_uarea_cache = nullptr;
static constinit pool_cache *uvm_uarea_system_cache = nullptr;

void uvm_uarea_init()
{
    // PR_NOTOUCH keeps the pool from storing its own bookkeeping in free uareas. Each is aligned
    // to its own size.
    uvm_uarea_cache = pool_cache_init(
        USPACE,
        {.name = "uarea", .align = USPACE, .flags = PR_NOTOUCH, .allocator = &uvm_uarea_allocator});
    uvm_uarea_system_cache = pool_cache_init(USPACE, {.name = "uareasys",
                                                      .align = USPACE,
                                                      .flags = PR_NOTOUCH,
                                                      .allocator = &uvm_uarea_system_allocator});
}

void *uvm_uarea_alloc()
{
    return pool_cache_get(uvm_uarea_cache, PR_WAITOK);
}

void uvm_uarea_free(void *uarea)
{
    pool_cache_put(uvm_uarea_cache, uarea);
}

void *uvm_uarea_system_alloc(cpu_info *)
{
    return pool_cache_get(uvm_uarea_system_cache, PR_WAITOK);
}

void uvm_uarea_system_free(void *uarea)
{
    pool_cache_put(uvm_uarea_system_cache, uarea);
}

void uvm_lwp_exit(lwp *l)
{
    void *uarea = l->l_addr;

    l->l_addr = nullptr;
    // The flag picks the cache the uarea goes back to. It has to be the one it came from, since
    // the two free their memory in different ways.
    if (l->l_flag & LW_SYSTEM)
        uvm_uarea_system_free(uarea);
    else
        uvm_uarea_free(uarea);
}

// With share, both processes use one address space, as in vfork; otherwise the child gets its own
// from uvmspace_fork(). The machine's part runs last, when the child's address space is settled.
void uvm_proc_fork(proc *parent, proc *child, bool share)
{
    if (share) {
        child->p_vmspace = nullptr;
        uvmspace_share(parent, child);
    } else {
        child->p_vmspace = uvmspace_fork(parent->p_vmspace);
    }
    cpu_proc_fork(parent, child);
}

void uvm_proc_exit(proc *p)
{
    lwp *l = curlwp;
    vmspace *old = p->p_vmspace;

    // A process can only do this for itself, since the switch below acts on the running thread.
    KASSERT(p == l->l_proc);
    KASSERT_TEXT(old, "ovm != NULL");
    // Already on the kernel's address space, so there is nothing to give up.
    if (old == proc0.p_vmspace)
        return;

    // Switch first: the thread must not go on running on an address space whose reference it has
    // dropped.
    uvmspace_switch(l, proc0.p_vmspace);
    uvmspace_free(old);
}

void uvm_init_limits(proc *p)
{
    constexpr std::uint64_t MIB = 1 << 20;
    rlimit *limits = p->p_limit->pl_rlimit;

    // Each pair is the current limit and then the highest it may be raised to.
    limits[RLIMIT_STACK] = {4 * MIB, maxsmap};
    limits[RLIMIT_DATA] = {128 * MIB, maxdmap};
    limits[RLIMIT_AS] = {RLIM_INFINITY, RLIM_INFINITY};
    // The free memory in bytes, but at most 2 GiB: with 3 GiB free the limit is 2 GiB, with 1 GiB
    // free it is 1 GiB. Only the current limit is set; the maximum stays as it was.
    limits[RLIMIT_RSS].rlim_cur = min(ptoa(uvm_availmem(false)), 2048 * MIB);
}

void uvm_lwp_fork(lwp *parent, lwp *child, const lwp_entry &entry)
{
    cpu_lwp_fork(parent, child, entry);
}

void *uvm_lwp_getuarea(const lwp *l)
{
    return l->l_addr;
}

void uvm_lwp_setuarea(lwp *l, void *uarea)
{
    l->l_addr = uarea;
}

void uvm_idle()
{
    cpu_info *ci = curcpu();

    KASSERT(kpreempt_disabled());
    if (ci->ci_want_resched == 0)
        uvmpdpol_idle(ci->ci_data.cpu_uvm);
    // One page at a time, with a look at the flag before each, so a thread that becomes ready
    // waits for one page at most. It also ends when uvm_page_clear_one() has no more to do.
    while (ci->ci_want_resched == 0 && uvm_page_clear_one(ci->ci_data.cpu_uvm))
        ;
}

// Never returns: the calling thread gives itself a fixed real-time priority and becomes the upkeep
// thread.
void uvm_scheduler()
{
    lwp *l = curlwp;
    const int priority = PRI_XCALL - 2 * schedppq;

    lwp_lock(l);
    l->l_class = SCHED_FIFO;
    // Changed through the sync object, with the thread locked, so that any queue it is on stays in
    // order.
    if (l->l_priority != priority)
        l->l_syncobj->sobj_changepri(l, priority);
    KASSERT_TEXT(l->l_priority == priority, "l->l_priority == pri");
    lwp_unlock(l);
    uvm_pgflcache_start();

    for (;;) {
        uvm_update_uvmexp();
        uvm_kick_pdaemon();
        sched_pstats();
        // Sleeps for hz ticks, so each round comes about a second after the last.
        kpause("uvm", false, hz, nullptr);
    }
}
