#include "uvm/pager/pager.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "uvm/map/km.h"
#include "uvm/object/aobj.h"
#include "uvm/page/page.h"
#include "uvm/pager/device.h"
#include "uvm/pager/ubc.h"
#include "uvm/pager/vnode.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

constinit vm_map *pager_map = nullptr;
constinit const vsize_t pager_map_size = 16 * 1024 * 1024;
static constexpr int SERVER_MAPS = 8;
static constexpr vsize_t SERVER_MAP_SIZE = 2 * 1024 * 1024;
constinit const vsize_t pager_server_maps_size = SERVER_MAPS * SERVER_MAP_SIZE;

/* Pagers that have something to set up. */
static constinit const uvm_pagerops *const uvmpagerops[] = {
    &aobj_pager,
    &uvm_deviceops,
    &uvm_vnodeops,
    &ubc_pager,
};

/*
 * Addresses for transfers. A server may be silent for long, and many may wait for it: what goes
 * there has a map of its own, and keeps nothing from the disks. Mounts share one only when there
 * are more of them than maps.
 */
struct transfer_map {
    vm_map *map;
    bool is_wanted; /* somebody sleeps on it */
    int mounts;
};
static constinit transfer_map to_disks = {}, to_servers[SERVER_MAPS] = {};

/* Guards who uses a map, what is wanted, and `emerginuse`: then others sleep on `emergva`. */
static constinit kmutex pager_map_wanted_lock = {};
static constinit bool emerginuse = false;

/*
 * The page daemon must always be able to write pages out: when `pager_map` is full it uses
 * this window, for one transfer at a time. It starts at the first colour.
 */
static constinit vaddr_t emergva = 0;
static constinit int emerg_ncolors = 0;

static vm_map *make_map(vsize_t size)
{
    vaddr_t start, end;
    return uvm_km_suballoc(kernel_map, &start, &end, size, 0, false, nullptr);
}

void uvm_pager_init()
{
    to_disks.map = pager_map = make_map(pager_map_size);
    for (transfer_map &each : to_servers)
        each.map = make_map(SERVER_MAP_SIZE);
    uvm_pager_realloc_emerg();
    for (const uvm_pagerops *ops : uvmpagerops)
        if (ops->pgo_init)
            ops->pgo_init();
}

static vsize_t emerg_size(int ncolors)
{
    return ptoa(ncolors) + MAXPHYS;
}

void uvm_pager_realloc_emerg()
{
    const int ncolors = uvmexp.ncolors;
    const vaddr_t old = emergva;

    if (!pager_map || (old != 0 && emerg_ncolors >= ncolors))
        return;
    KASSERT(!emerginuse);
    vaddr_t new_emergva =
        uvm_km_alloc(kernel_map, emerg_size(ncolors), ptoa(ncolors), UVM_KMF_VAONLY);
    KASSERT(new_emergva != 0);
    emergva = new_emergva;
    if (old != 0)
        uvm_km_free(kernel_map, old, emerg_size(emerg_ncolors), UVM_KMF_VAONLY);
    emerg_ncolors = ncolors;
}

transfer_map *uvm_pager_join()
{
    mutex_guard guard(pager_map_wanted_lock);
    transfer_map *least = to_servers;
    for (transfer_map &each : to_servers)
        if (each.mounts < least->mounts)
            least = &each;
    least->mounts++;
    return least;
}

void uvm_pager_leave(transfer_map *map)
{
    mutex_guard guard(pager_map_wanted_lock);
    map->mounts--;
}

static void sleep_for(const void *channel, const char *wmesg) RELEASES(pager_map_wanted_lock)
{
    mtsleep_unlock(channel, PVM, wmesg, 0, &pager_map_wanted_lock);
}

/*
 * Wait for somebody to give addresses back. They may have come back just before the flag was
 * set: who sets it has to try once more.
 */
static void wait_for_addresses(transfer_map *from)
{
    mutex_enter(&pager_map_wanted_lock);
    if (from->is_wanted) {
        sleep_for(from, "pager_map");
        return;
    }
    from->is_wanted = true;
    mutex_exit(&pager_map_wanted_lock);
}

/* False: it was in use, and now it may not be, nor all of `pager_map`. */
static bool borrow_emergency_window()
{
    mutex_enter(&pager_map_wanted_lock);
    if (emerginuse) {
        sleep_for(&emergva, "emergva");
        return false;
    }
    emerginuse = true;
    mutex_exit(&pager_map_wanted_lock);
    return true;
}

/* Addresses whose colour is the first page's, so that caches see the pages where they are. */
static vaddr_t find_addresses(transfer_map *from, vsize_t size, unsigned color, int flags)
{
    const bool pdaemon = curlwp == uvm.pagedaemon_lwp;
    const uvm_flag_t request =
        UVM_MAPFLAG(VM_PROT_NONE, VM_PROT_NONE, UVM_INHERIT_SHARE, UVM_ADVICE_NORMAL,
                    UVM_FLAG_COLORMATCH | UVM_FLAG_NOJOIN | uvm_flag_t(pdaemon) * UVM_FLAG_NOWAIT);

    for (;;) {
        vaddr_t kva = 0;
        if (uvm_map(from->map, &kva, size, nullptr, UVM_UNKNOWN_OFFSET, color, request) == 0)
            return kva;
        if (pdaemon && from != &to_disks)
            return 0;
        if (pdaemon) {
            if (borrow_emergency_window()) {
                KASSERT_TEXT(size <= MAXPHYS, "npages <= (MAXPHYS >> PAGE_SHIFT)");
                return emergva + ptoa(color);
            }
        } else if (flags & PAGERMAP_WAITOK) {
            wait_for_addresses(from);
        } else {
            return 0;
        }
    }
}

vaddr_t uvm_pagermapin(vm_page **pps, int npages, int flags, transfer_map *server)
{
    const unsigned color = unsigned(atop(pps[0]->phys_addr)) & uvmexp.colormask;
    const vm_prot_t prot = VM_PROT_READ | (flags & PAGERMAP_READ ? VM_PROT_WRITE : 0);
    const vaddr_t kva = find_addresses(server ? server : &to_disks, ptoa(npages), color, flags);

    if (kva == 0)
        return 0;
    for (int i = 0; i < npages; i++) {
        vm_page *pp = pps[i];
        KASSERT(pp);
        KASSERT(pp->flags & PG_BUSY);
        pmap_kenter_pa(kva + ptoa(i), uvm_vm_page_to_phys(pp), prot, 0);
    }
    pmap_update(pmap_kernel());
    return kva;
}

static transfer_map *map_at(vaddr_t kva)
{
    for (transfer_map &each : to_servers)
        if (kva >= vm_map_min(each.map) && kva < vm_map_max(each.map))
            return &each;
    return &to_disks;
}

void uvm_pagermapout(vaddr_t kva, int npages)
{
    const vsize_t size = ptoa(npages);
    vm_map_entry *entries = nullptr;

    pmap_kremove(kva, size);
    pmap_update(pmap_kernel());

    if ((kva & ~vaddr_t(ptoa(uvmexp.colormask))) == emergva) {
        mutex_guard guard(pager_map_wanted_lock);
        KASSERT(emerginuse);
        emerginuse = false;
        wakeup(&emergva);
        return;
    }

    transfer_map *from = map_at(kva);
    {
        map_guard map(from->map);
        uvm_unmap_remove(from->map, kva, kva + size, &entries, 0);
        mutex_guard guard(pager_map_wanted_lock);
        if (from->is_wanted) {
            from->is_wanted = false;
            wakeup(from);
        }
    }
    if (entries)
        uvm_unmap_detach(entries, 0);
}

vm_page *uvm_pageratop(vaddr_t kva)
{
    uvm_paddr_t pa;
    bool rv = pmap_extract(pmap_kernel(), kva, &pa);
    KASSERT(rv);
    vm_page *pg = uvm_phys_to_vm_page(pa);
    KASSERT(pg != NULL);
    return pg;
}
