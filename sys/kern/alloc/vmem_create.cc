/* Creating and destroying resource arenas, and those that the allocators live on. */
#include "kern/alloc/kmem.h"
#include "kern/alloc/vmem_impl.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "machine/cache_line.h"
#include "uvm/map/km.h"
#include <bit>
#include <new>

// Builds arenas and takes them apart. vmem_init() fills a record, the caller's or a fresh one,
// sets up its quantum caches and first span, and puts it on `vmem_list` only once that has worked.
// vmem_destroy() goes the other way: off the list, then caches, tags, hash table and lock. The
// quantum caches draw their pages from the very arena they serve. vmem_subsystem_init() chains two
// static arenas behind the given one, then sets up the tag pool.
constinit list<vmem, &vmem::vm_alllist> vmem_list;
constinit kmutex vmem_list_lock = {};
constinit vmem *kmem_va_meta_arena = nullptr;
constinit vmem *kmem_meta_arena = nullptr;

static constinit bool vmem_bootstrapped = false;
static constinit vmem kmem_va_meta_arena_store = {};
static constinit vmem kmem_meta_arena_store = {};

/* A quantum cache is a cache of addresses: its pages are ranges of the arena itself. */
static void *qc_poolpage_alloc(pool *pp, unsigned prflags)
{
    vmem *vm = static_cast<vmem_qcache *>(pp->pr_qcache)->qc_vmem;
    vmem_addr_t address;

    KASSERT((prflags & ~(PR_LIMITFAIL | PR_WAITOK | PR_NOWAIT)) == 0);
    unsigned flags = (prflags & PR_WAITOK ? VM_SLEEP : VM_NOSLEEP) | VM_INSTANTFIT;
    // A page is larger than `vm_qcache_max`, so this request is met from the arena's spans and
    // does not come back to a cache.
    if (vmem_alloc(vm, pp->pr_alloc->pa_pagesz, flags, &address) != 0)
        return nullptr;
    return reinterpret_cast<void *>(address);
}

static void qc_poolpage_free(pool *pp, void *page)
{
    vmem *vm = static_cast<vmem_qcache *>(pp->pr_qcache)->qc_vmem;
    vmem_free(vm, reinterpret_cast<vmem_addr_t>(page), pp->pr_alloc->pa_pagesz);
}

/* Sizes of which as many fit on a page share a cache. */
static void create_qcaches(vmem *vm, vmem_size_t qcache_max, int ipl)
{
    KASSERT((qcache_max & vm->vm_quantum_mask) == 0);
    vmem_size_t most = vmem_size_t{VMEM_QCACHE_IDX_MAX} << vm->vm_quantum_shift;
    if (qcache_max > most)
        qcache_max = most;
    vm->vm_qcache_max = qcache_max;
    if (qcache_max == 0)
        return;

    pool_allocator *pa = &vm->vm_qcache_allocator;
    pa->pa_alloc = qc_poolpage_alloc;
    pa->pa_free = qc_poolpage_free;
    // A power of two above three times the largest size, so at least three of those fit: 65536
    // gives 196609, rounded up to 262144.
    pa->pa_pagesz = std::bit_ceil(3 * qcache_max + 1);

    vmem_qcache *larger = nullptr;
    for (unsigned i = qcache_max >> vm->vm_quantum_shift; i > 0; i--) {
        vmem_qcache *qc = &vm->vm_qcache_store[i - 1];
        vmem_size_t size = vmem_size_t{i} << vm->vm_quantum_shift;
        // Going from large to small, a size can borrow the cache before it, whose items are big
        // enough. With pages of 262144 and a quantum of 4096, 13 to 16 quanta fit four times and
        // share a cache; 12 quanta fit five times and get their own.
        if (larger && pa->pa_pagesz / size == larger->qc_cache->pc_pool.pr_itemsperpage) {
            vm->vm_qcache[i - 1] = larger;
            continue;
        }
        qc->qc_vmem = vm;
        snprintf(qc->qc_name, sizeof(qc->qc_name), "%s-%zu", vm->vm_name, std::size_t(size));
        qc->qc_cache = pool_cache_init(size, {.name = qc->qc_name,
                                              .align = vm->vm_quantum_mask + 1,
                                              .flags = PR_NOALIGN | PR_NOTOUCH | PR_RECURSIVE,
                                              .allocator = pa,
                                              .ipl = ipl});
        qc->qc_cache->pc_pool.pr_qcache = qc;
        vm->vm_qcache[i - 1] = larger = qc;
    }
}

static void destroy_qcaches(vmem *vm)
{
    // An entry that borrows a larger cache has no `qc_cache` of its own, so each cache is
    // destroyed once.
    for (vmem_qcache &qc : vm->vm_qcache_store)
        if (qc.qc_cache)
            pool_cache_destroy(qc.qc_cache);
}

/* What is left of an arena that nobody can find any more. */
static void vmem_dismantle(vmem *vm) HAS_IT_ALONE
{
    // Pages of the caches are busy ranges of this arena. They have to go back first, or the check
    // for busy tags would fail.
    destroy_qcaches(vm);
    mutex_enter(&vm->vm_lock);
    KASSERTMSG(vm->vm_nbusytag == 0, "vmem %s is in use", vm->vm_name);
    while (vmem_btag *bt = vm->vm_seglist.first()) {
        KASSERT(bt->bt_type != BT_TYPE_SPAN);
        // A free tag hangs on the list for its size by `bt_list`, the link that bt_free() needs
        // for the spare ones, so it comes off first.
        if (bt->bt_type == BT_TYPE_FREE)
            vmem_btag_list::remove(bt);
        vm->vm_seglist.remove(bt);
        bt_free(vm, bt);
    }
    // Gives back all spare tags and releases `vm_lock`, so the table is freed without it.
    bt_freetrim(vm, 0);
    if (vm->vm_hashlist != &vm->vm_hash0)
        kmem_free_array(vm->vm_hashlist, vm->vm_hashsize);
    cv_destroy(&vm->vm_cv);
    mutex_destroy(&vm->vm_lock);
}

// Only for arenas from vmem_create() or vmem_xcreate(), as the record is freed too. Once off the
// list, the rehash thread can't find it.
void vmem_destroy(vmem *vm)
{
    mutex_enter(&vmem_list_lock);
    vmem_list.remove(vm);
    mutex_exit(&vmem_list_lock);
    vmem_dismantle(vm);
    kmem_delete(vm);
}

// Only the first arena does the work; running vmem_tags_init() again would put static tags on
// their list twice.
static void vmem_bootstrap_arena()
{
    if (vmem_bootstrapped)
        return;
    mutex_init(&vmem_list_lock, MUTEX_DEFAULT, IPL_NONE);
    vmem_tags_init();
    vmem_bootstrapped = true;
}

vmem *vmem_init(vmem *store, const vmem_setup &setup) HAS_IT_ALONE
{
    const vmem_size_t quantum = setup.quantum;
    const unsigned flags = setup.flags;

    KASSERT(!(flags & VM_SLEEP) != !(flags & VM_NOSLEEP));
    KASSERT(quantum > 0);
    KASSERT_TEXT(std::has_single_bit(quantum), "ORDER2SIZE(vm->vm_quantum_shift) == quantum");
    vmem_bootstrap_arena();

    vmem *vm = store ? new (store) vmem{} : kmem_new<vmem>(flags & (VM_SLEEP | VM_NOSLEEP));
    if (!vm)
        return nullptr;
    cv_init(&vm->vm_cv, "vmem");
    mutex_init(&vm->vm_lock, MUTEX_DEFAULT, setup.ipl);
    vm->vm_flags = flags;
    vm->vm_importfn = setup.importfn;
    vm->vm_releasefn = setup.releasefn;
    vm->vm_arg = setup.source;
    vm->vm_quantum_mask = quantum - 1;
    vm->vm_quantum_shift = std::countr_zero(quantum);
    vm->vm_hashsize = 1;
    vm->vm_hashlist = &vm->vm_hash0;
    strncpy(vm->vm_name, setup.name, VMEM_NAME_MAX);
    create_qcaches(vm, setup.qcache_max, setup.ipl);

    // The arena is not on the list yet, so a failure is undone without `vmem_list_lock`. A store
    // stays with the caller.
    if (setup.size != 0 && vmem_add(vm, setup.base, setup.size, flags) != 0) {
        vmem_dismantle(vm);
        if (!store)
            kmem_delete(vm);
        return nullptr;
    }
    // Spare tags are fetched now, ahead of the first allocation. bt_refill() takes `vm_lock`
    // itself, so it must not be held here.
    if (flags & VM_BOOTSTRAP)
        bt_refill(vm);

    mutex_guard guard(vmem_list_lock);
    vmem_list.push_front(vm);
    return vm;
}

vmem *vmem_create(const vmem_setup &setup)
{
    KASSERT_TEXT((setup.flags & VM_XIMPORT) == 0, "(flags & (VM_XIMPORT)) == 0");
    return vmem_init(nullptr, setup);
}

vmem *vmem_xcreate(const vmem_setup &setup, vmem_ximport_t *importfn)
{
    KASSERT_TEXT((setup.flags & VM_XIMPORT) == 0, "(flags & (VM_XIMPORT)) == 0");
    vmem *vm = vmem_init(nullptr, setup);
    if (vm) {
        // The flag tells which member of the union is valid, so both change together. An
        // `importfn` from the setup is overwritten.
        vm->vm_flags |= VM_XIMPORT;
        vm->vm_ximportfn = importfn;
    }
    return vm;
}

int vmem_add(vmem *vm, vmem_addr_t addr, vmem_size_t size, unsigned flags)
{
    mutex_guard guard(vm->vm_lock);
    return vmem_add1(vm, addr, size, BT_TYPE_SPAN_STATIC, flags);
}

void vmem_subsystem_init(vmem *kmem)
{
    // vmem_alloc() and vmem_free() have the signatures of import and release functions, so one
    // arena can feed another directly.
    kmem_va_meta_arena =
        vmem_init(&kmem_va_meta_arena_store, {.name = "vmem-va",
                                              .quantum = PAGE_SIZE,
                                              .importfn = vmem_alloc,
                                              .releasefn = vmem_free,
                                              .source = kmem,
                                              .flags = VM_NOSLEEP | VM_BOOTSTRAP | VM_LARGEIMPORT,
                                              .ipl = IPL_VM});
    kmem_meta_arena = vmem_init(&kmem_meta_arena_store, {.name = "vmem-meta",
                                                         .quantum = PAGE_SIZE,
                                                         .importfn = uvm_km_kmem_alloc,
                                                         .releasefn = uvm_km_kmem_free,
                                                         .source = kmem_va_meta_arena,
                                                         .flags = VM_NOSLEEP | VM_BOOTSTRAP,
                                                         .ipl = IPL_VM});
    // The refills above come before this pool is ready. They get by on static tags, up to five for
    // each arena.
    pool_init(&vmem_btag_pool, {.name = "vmembt",
                                .align = coherency_unit,
                                .flags = PR_PHINPAGE,
                                .allocator = &pool_allocator_vmem_meta,
                                .ipl = IPL_VM});
}
