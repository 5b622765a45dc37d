/*
 * The kernel's own memory.
 *
 * The kernel map covers all mapped kernel addresses. Its first part holds what was mapped at
 * boot; behind that lies the range of the `kmem` arena, which pools and kmem take what is
 * larger than a page from without looking at the map. Single pages never get an address of
 * their own: they are used through the direct map.
 */
#include "uvm/map/km.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/alloc/vmem_impl.h"
#include "kern/base/system.h"
#include "uvm/object/aobj.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pmap/pmap.h"

constinit vm_map *kernel_map = nullptr;
constinit uvm_object *uvm_kernel_object = nullptr;
// End of the kernel addresses that pmap_growkernel() has prepared; nothing beyond it may be
// entered in the pmap.
constinit vaddr_t uvm_maxkaddr = 0;
constinit vmem *kmem_arena = nullptr;
constinit vmem *kmem_va_arena = nullptr;

static constinit int nkmempages = 0;
static constinit vaddr_t kmembase = 0;
static constinit vsize_t kmemsize = 0;

/* Needed before there is anything to allocate records with. */
static constinit vm_map kernel_map_store = {};
static constinit vm_map_entry kernel_image_mapent_store = {};
static constinit vm_map_entry kernel_kmem_mapent_store = {};
static constinit vmem kmem_arena_store = {};
static constinit vmem kmem_va_arena_store = {};

static constexpr int NKMEMPAGES_MIN = 1024;
static constexpr int NKMEMPAGES_MAX = 16384;
static constexpr vsize_t KMEM_LARGE = 64 * 1024 * 1024;

// A quarter of physical memory, within the two bounds, worked out once. 2000 pages give 500,
// raised to 1024; 20000 give 5000; 100000 give 25000, cut to 16384.
int kmeminit_nkmempages()
{
    if (nkmempages == 0) {
        std::uint64_t pages = physmem / 4;
        nkmempages = pages < NKMEMPAGES_MIN   ? NKMEMPAGES_MIN
                     : pages > NKMEMPAGES_MAX ? NKMEMPAGES_MAX
                                              : int(pages);
    }
    return nkmempages;
}

/* Part of the kernel map that the map itself never gives out. */
static int reserve_kernel_range(vaddr_t start, vaddr_t end, vm_map_entry *entry)
{
    uvm_map_args args;
    const uvm_flag_t flags =
        UVM_MAPFLAG(VM_PROT_ALL, VM_PROT_ALL, UVM_INHERIT_NONE, UVM_ADVICE_RANDOM, UVM_FLAG_FIXED);

    int error = uvm_map_prepare(&kernel_map_store, start, end - start, nullptr, UVM_UNKNOWN_OFFSET,
                                0, flags, &args);
    if (error)
        return error;
    // entry_from_args() leaves `flags` alone, so they can be set beforehand. The request itself
    // does not forbid joining: the second reservation stays apart because the first entry already
    // carries UVM_MAP_NOJOIN.
    entry->flags = UVM_MAP_STATIC | UVM_MAP_NOJOIN;
    return uvm_map_enter(&kernel_map_store, &args, entry);
}

void uvm_km_bootstrap(vaddr_t start, vaddr_t end)
{
    const vaddr_t base = VM_MIN_KERNEL_ADDRESS;

    kmemsize = vsize_t(kmeminit_nkmempages()) << PAGE_SHIFT;
    uvm_kernel_object = uao_create(VM_MAX_KERNEL_ADDRESS - base, UAO_FLAG_KERNOBJ);

    uvm_map_setup(&kernel_map_store, base, end, VM_MAP_PAGEABLE);
    kernel_map_store.pmap = pmap_kernel();
    if (start > base && reserve_kernel_range(base, start, &kernel_image_mapent_store) != 0)
        panic("uvm_km_bootstrap: could not reserve space for kernel");
    kmembase = start > base ? start : base;
    if (reserve_kernel_range(kmembase, kmembase + kmemsize, &kernel_kmem_mapent_store) != 0)
        panic("uvm_km_bootstrap: could not reserve kernel kmem");
    // Until now uvm_map_prepare() did not take this map for the kernel map, so the reservations
    // grew no page tables; that is done below for the whole `kmem` range.
    kernel_map = &kernel_map_store;

    pool_subsystem_init();
    kmem_arena = vmem_init(&kmem_arena_store, {.name = "kmem",
                                               .base = kmembase,
                                               .size = kmemsize,
                                               .quantum = PAGE_SIZE,
                                               .flags = VM_NOSLEEP | VM_BOOTSTRAP,
                                               .ipl = IPL_VM});

    // The arena gives out addresses without passing uvm_map_prepare(), which would otherwise grow
    // the page tables, so its whole range has to be ready beforehand.
    if (uvm_maxkaddr < kmembase + kmemsize)
        uvm_maxkaddr = pmap_growkernel(kmembase + kmemsize);
    KASSERTMSG(uvm_maxkaddr >= kmembase + kmemsize, "%#x %#x %#x", unsigned(uvm_maxkaddr),
               unsigned(kmembase), unsigned(kmemsize));

    vmem_subsystem_init(kmem_arena);
    // With 64 MB or more of kmem, ranges up to 16 pages go through the quantum caches, otherwise
    // up to 4.
    kmem_va_arena = vmem_init(&kmem_va_arena_store,
                              {.name = "kva",
                               .quantum = PAGE_SIZE,
                               .importfn = vmem_alloc,
                               .releasefn = vmem_free,
                               .source = kmem_arena,
                               .qcache_max = (kmemsize >= KMEM_LARGE ? 16 : 4) * PAGE_SIZE,
                               .flags = VM_NOSLEEP,
                               .ipl = IPL_VM});
}

void uvm_km_init()
{
    kmem_init();
}

// Carve a range out of a kernel map and run it as a map of its own. `*min` goes in as the hint and
// comes out as the start; a null `submap` has one allocated. Failing to get the range panics.
vm_map *uvm_km_suballoc(vm_map *map, vaddr_t *min, vaddr_t *max, vsize_t size, int flags,
                        bool fixed, vm_map *submap)
{
    // An entry of its own has exactly the bounds of the submap, and later mappings cannot join it.
    const uvm_flag_t request =
        UVM_MAPFLAG(VM_PROT_ALL, VM_PROT_ALL, UVM_INHERIT_NONE, UVM_ADVICE_RANDOM,
                    UVM_FLAG_NOJOIN | (fixed ? uvm_flag_t{UVM_FLAG_FIXED} : 0));

    KASSERT(map->pmap == pmap_kernel());
    size = round_page(size);
    if (uvm_map(map, min, size, nullptr, UVM_UNKNOWN_OFFSET, 0, request) != 0)
        panic("%s: unable to allocate space in parent map", "uvm_km_suballoc");
    *max = *min + size;

    // Both maps use one pmap, so the submap holds a reference too.
    pmap_reference(map->pmap);
    if (!submap)
        submap = kmem_new<vm_map>();
    uvm_map_setup(submap, *min, *max, flags);
    submap->pmap = map->pmap;
    if (uvm_map_submap(map, *min, *max, submap) != 0)
        panic("uvm_km_suballoc: submap allocation failed");
    return submap;
}

/* Back a range with pages, entered as the kernel's own. False: some are missing. */
static bool km_wire_pages(vaddr_t start, vsize_t size, vm_prot_t prot, uvm_flag_t flags)
{
    const unsigned request = (flags & UVM_FLAG_NOWAIT ? unsigned{PGA_USE_RESERVE} : 0u) |
                             (flags & UVM_KMF_ZEROED ? unsigned{PGA_ZERO} : 0u) |
                             unsigned{UVM_FLAG_COLORMATCH};

    for (vaddr_t va = start; va < start + size; va += PAGE_SIZE) {
        KASSERTMSG_TEXT(!pmap_extract(pmap_kernel(), va, nullptr),
                        "!pmap_extract(pmap_kernel(), loopva, NULL)", "loopva=%#x", unsigned(va));
        vm_page *pg;
        while (!(pg = uvm_pagealloc(nullptr, va, nullptr, request))) {
            if (flags & UVM_FLAG_NOWAIT)
                return false;
            // With UVM_KMF_NOSTALL it waits only while something is reclaimable; after that it
            // drains the pools, and gives up once that yields nothing.
            if (!(flags & UVM_KMF_NOSTALL) || uvm_reclaimable())
                uvm_wait("km_getwait2");
            else if (!pool_drain_all())
                return false;
        }
        // uvm_pagealloc() hands the page over busy, and uvm_km_pgremove_intrsafe() insists on
        // pages that are not.
        pg->flags &= ~PG_BUSY;
        pmap_kenter_pa(va, uvm_vm_page_to_phys(pg), prot, PMAP_KMPAGE);
    }
    pmap_update(pmap_kernel());
    return true;
}

// Comparing the whole field also catches two kinds at once: wired and pageable together make 0x3,
// which equals none of the three.
static void check_type(uvm_flag_t flags)
{
    const uvm_flag_t type = flags & UVM_KMF_TYPEMASK;
    KASSERT_TEXT(type == UVM_KMF_WIRED || type == UVM_KMF_PAGEABLE || type == UVM_KMF_VAONLY,
                 "(flags & UVM_KMF_TYPEMASK) == UVM_KMF_WIRED || "
                 "(flags & UVM_KMF_TYPEMASK) == UVM_KMF_PAGEABLE || "
                 "(flags & UVM_KMF_TYPEMASK) == UVM_KMF_VAONLY");
}

// Returns 0 when there is no space or, for wired memory, not enough pages. Pageable memory gets
// its pages on first touch, and UVM_KMF_VAONLY gives addresses only.
vaddr_t uvm_km_alloc(vm_map *map, vsize_t size, vsize_t align, uvm_flag_t flags)
{
    const vm_prot_t prot = flags & UVM_KMF_EXECUTABLE ? VM_PROT_ALL : VM_PROT_READ | VM_PROT_WRITE;
    uvm_object *object = flags & UVM_KMF_PAGEABLE ? uvm_kernel_object : nullptr;
    // The kind bits must not get through: uvm_map_prepare() reads the same low bits as the
    // protection.
    const uvm_flag_t passed =
        flags & (UVM_FLAG_COLORMATCH | UVM_FLAG_WAITVA | UVM_FLAG_NOWAIT | UVM_FLAG_LOCKTRY);
    vaddr_t va = vm_map_min(map);

    check_type(flags);
    KASSERT((flags & UVM_KMF_VAONLY) != 0 || (flags & UVM_KMF_COLORMATCH) == 0);
    KASSERT(map->pmap == pmap_kernel());

    size = round_page(size);
    if (uvm_map(map, &va, size, object, UVM_UNKNOWN_OFFSET, align,
                UVM_MAPFLAG(prot, VM_PROT_ALL, UVM_INHERIT_NONE, UVM_ADVICE_RANDOM, passed)) != 0)
        return 0;
    if ((flags & UVM_KMF_WIRED) && !km_wire_pages(va, size, prot, flags)) {
        // This also works for a range filled in part, as addresses without a page are passed over.
        uvm_km_free(map, va, size, UVM_KMF_WIRED);
        return 0;
    }
    return va;
}

void uvm_km_free(vm_map *map, vaddr_t va, vsize_t size, uvm_flag_t flags)
{
    check_type(flags);
    KASSERT_TEXT((va & PAGE_MASK) == 0, "(addr & PAGE_MASK) == 0");
    KASSERT(map->pmap == pmap_kernel());

    size = round_page(size);
    // The pages go while the range is still allocated; afterwards someone else may own the
    // addresses.
    if (flags & UVM_KMF_PAGEABLE)
        uvm_km_pgremove(va, va + size);
    else if (flags & UVM_KMF_WIRED)
        uvm_km_pgremove_intrsafe(map, va, va + size);
    uvm_unmap1(map, va, va + size, UVM_FLAG_NOPAGES);
}

// Widens to whole pages: with 4 KB pages, 0x1000 bytes at 0x1800 cover 0x1000 to 0x3000.
void uvm_km_protect(vm_map *map, vaddr_t va, vsize_t size, vm_prot_t prot)
{
    uvm_map_protect(map, trunc_page(va), round_page(va + size), prot, false);
}

// Less than a tenth of the arena is free: of 64 MB, under 6.4 MB. Before there is an arena,
// nothing counts as starved.
bool uvm_km_va_starved_p()
{
    if (!kmem_arena)
        return false;
    return vmem_size(kmem_arena, VMEM_FREE) < vmem_size(kmem_arena, VMEM_ALLOC | VMEM_FREE) / 10;
}
