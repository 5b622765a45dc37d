/* Anonymous objects: from creation to the last reference, and their pager. */
#include "uvm/object/aobj.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/signal/in_sleep.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/minmax.h"
#include "machine/atomic.h"
#include "uvm/object/aobj_impl.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pager/swap.h"
#include "uvm/pmap/pmap.h"

static int uao_get(uvm_object *, voff_t, vm_page **, int *npages, int center, vm_prot_t, int advice,
                   int flags);
static int uao_put(uvm_object *, voff_t start, voff_t end, int flags);

constinit const uvm_pagerops aobj_pager = {
    .pgo_reference = uao_reference,
    .pgo_detach = uao_detach,
    .pgo_get = uao_get,
    .pgo_put = uao_put,
};

static constinit kmutex uao_list_lock = {};
static constinit list<aobj, &aobj::u_aobjlink> uao_list = {};

/* The kernel's object is needed before locks can be allocated. */
static constinit aobj kernel_object_store = {};
static constinit krwlock bootstrap_kernel_object_lock = {};
static constinit int kobj_alloced = 0;

void uao_init()
{
    static constinit bool uao_initialized = false;

    if (uao_initialized)
        return;
    uao_initialized = true;
    mutex_init(&uao_list_lock, MUTEX_DEFAULT, IPL_NONE);
    uao_slots_init();
}

static uvm_object *create_kernel_object(std::uint64_t pages)
{
    aobj *ao = &kernel_object_store;

    KASSERT(!kobj_alloced);
    kobj_alloced = UAO_FLAG_KERNOBJ;
    ao->u_pagecount = pages;
    ao->u_aflags = UAO_FLAG_SWAPLESS;
    ao->u_freelistidx = VM_NFREELIST;
    uvm_obj_init(&ao->u_obj, &aobj_pager, false, UVM_OBJ_KERN);
    rw_init(&bootstrap_kernel_object_lock);
    ao->u_obj.vmobjlock = &bootstrap_kernel_object_lock;
    uao_list.push_front(ao);
    return &ao->u_obj;
}

static uvm_object *make_kernel_object_swappable()
{
    aobj *ao = &kernel_object_store;

    KASSERT(kobj_alloced == UAO_FLAG_KERNOBJ);
    kobj_alloced = UAO_FLAG_KERNSWAPINIT;
    uao_slots_create(ao);
    ao->u_obj.vmobjlock = rw_obj_alloc();
    rw_destroy(&bootstrap_kernel_object_lock);
    ao->u_aflags &= ~UAO_FLAG_SWAPLESS;
    return &ao->u_obj;
}

uvm_object *uao_create(std::uint64_t size, int flags)
{
    const std::uint64_t pages = atop(size + PAGE_MASK);

    if (flags & UAO_FLAG_KERNOBJ)
        return create_kernel_object(pages);
    if (flags & UAO_FLAG_KERNSWAPINIT)
        return make_kernel_object_swappable();

    auto *ao = kmem_new<aobj>();
    ao->u_pagecount = pages;
    ao->u_freelistidx = VM_NFREELIST;
    uao_slots_create(ao);
    uvm_obj_init(&ao->u_obj, &aobj_pager, true, 1);
    mutex_guard guard(uao_list_lock);
    uao_list.push_front(ao);
    return &ao->u_obj;
}

void uao_set_pgfl(uvm_object *uobj, int free_list)
{
    KASSERTMSG(free_list >= 0 && free_list <= VM_NFREELIST, "invalid freelist %d", free_list);
    uao_of(uobj)->u_freelistidx = free_list;
}

void uao_reference(uvm_object *uobj)
{
    if (uobj->uo_refs != UVM_OBJ_KERN)
        atomic_inc_uint(&uobj->uo_refs);
}

/* Others run now, also those who need the object: the page daemon, for one. */
static void let_others_run(uvm_object *uobj, uvm_page_array *pages) LETS_GO(uobj->vmobjlock)
{
    if (!preempt_needed())
        return;
    rw_exit(uobj->vmobjlock);
    preempt_point();
    uvm_page_array_clear(pages);
    rw_enter(uobj->vmobjlock, RW_WRITER);
}

static void aobj_free_page(vm_page *pg)
{
    pmap_page_protect(pg, VM_PROT_NONE);
    uao_dropswap(pg->uobject, atop(pg->offset));
    uvm_pagefree(pg);
}

void uao_forget_range(uvm_object *uobj, voff_t start, voff_t end)
{
    uvm_page_array pages;

    rw_enter(uobj->vmobjlock, RW_WRITER);
    uvm_page_array_init(&pages, uobj, 0);
    while (vm_page *pg = uvm_page_array_fill_and_peek(&pages, start, 0)) {
        if (pg->offset >= end)
            break;
        uvm_page_array_advance(&pages);
        if (pg->flags & PG_BUSY) {
            pmap_page_protect(pg, VM_PROT_NONE);
            uvm_pagewait(pg, uobj->vmobjlock, "uao_det");
            uvm_page_array_clear(&pages);
            rw_enter(uobj->vmobjlock, RW_WRITER);
            continue;
        }
        aobj_free_page(pg);
        let_others_run(uobj, &pages);
    }
    uvm_page_array_fini(&pages);
    uao_dropswap_range(uobj, atop(start), atop(end));
    rw_exit(uobj->vmobjlock);
}

static void aobj_destroy(aobj *ao)
{
    uvm_object *uobj = &ao->u_obj;

    uao_forget_range(uobj, 0, voff_t(ptoa(ao->u_pagecount)));
    uao_slots_destroy(ao);
    uvm_obj_destroy(uobj, true);
    kmem_delete(ao);
}

void uao_detach(uvm_object *uobj)
{
    if (uobj->uo_refs == UVM_OBJ_KERN)
        return;
    KASSERT(uobj->uo_refs > 0);
    /* This may take long. Meanwhile, whoever empties a swap device still finds the object. */
    if (uobj->uo_refs == 1)
        uao_forget_range(uobj, 0, voff_t(ptoa(uao_of(uobj)->u_pagecount)));
    membar_release();
    if (atomic_dec_uint_nv(&uobj->uo_refs) > 0)
        return;
    membar_acquire();
    {
        mutex_guard guard(uao_list_lock);
        uao_list.remove(uao_of(uobj));
    }
    aobj_destroy(uao_of(uobj));
}

/* What is resident and not busy, without sleeping. */
static int get_resident(uvm_object *uobj, voff_t offset, vm_page **pgs, int *npages, int center)
{
    const voff_t end = offset + voff_t(ptoa(*npages));
    uvm_page_array pages;
    int found = 0;

    uvm_page_array_init(&pages, uobj, 0);
    for (voff_t at = offset; at < end;) {
        vm_page *pg = uvm_page_array_fill_and_peek(&pages, at, unsigned(atop(end - at)));
        if (!pg || pg->offset >= end)
            break;
        uvm_page_array_advance(&pages);
        at = pg->offset + PAGE_SIZE;
        vm_page **slot = &pgs[atop(pg->offset - offset)];
        if (*slot == PGO_DONTCARE || (pg->flags & PG_BUSY))
            continue;
        KASSERT_TEXT(uvm_pagegetdirty(pg) != UVM_PAGE_STATUS_CLEAN,
                     "uvm_pagegetdirty(ptmp) != UVM_PAGE_STATUS_CLEAN");
        *slot = pg;
        found++;
    }
    uvm_page_array_fini(&pages);
    *npages = found;
    return pgs[center] && pgs[center] != PGO_DONTCARE ? 0 : EBUSY;
}

static vm_page *alloc_page(uvm_object *uobj, voff_t offset, bool zero)
{
    const int free_list = uao_of(uobj)->u_freelistidx;
    const bool any = free_list == VM_NFREELIST;
    return uvm_pagealloc_strat(uobj, offset, nullptr, zero ? unsigned(PGA_ZERO) : 0u,
                               any ? PGA_STRAT_NORMAL : PGA_STRAT_ONLY, any ? 0 : free_list);
}

/* Fill a new page, which is busy, from its slot. After an error the page is gone. */
static int aobj_read_page(uvm_object *uobj, vm_page *pg, int slot) LETS_GO(uobj->vmobjlock)
{
    const std::uint64_t index = atop(pg->offset);

    rw_exit(uobj->vmobjlock);
    int error = uvm_swap_get(pg, slot, PGO_SYNCIO);
    rw_enter(uobj->vmobjlock, RW_WRITER);
    if (error) {
        int old = uao_set_swslot(uobj, index, -1);
        if (old > 0)
            uvm_swap_markbad(old, 1);
        uvm_pagefree(pg);
    }
    return error;
}

/*
 * One page, busy. Null without an error: the object was unlocked for a while, and the page has
 * to be looked for again.
 */
static int aobj_get_page(uvm_object *uobj, voff_t offset, int flags, vm_page **result)
    LETS_GO(uobj->vmobjlock)
{
    *result = nullptr;
    if (vm_page *pg = uvm_pagelookup(uobj, offset)) {
        if (pg->flags & PG_BUSY) {
            uvm_pagewait(pg, uobj->vmobjlock, "uao_get");
            rw_enter(uobj->vmobjlock, RW_WRITER);
            return 0;
        }
        KASSERT(uvm_pagegetdirty(pg) != UVM_PAGE_STATUS_CLEAN);
        if (flags & PGO_WILLOVERWRITE)
            uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
        pg->flags |= PG_BUSY;
        *result = pg;
        return 0;
    }

    const int slot = uao_find_swslot(uobj, atop(offset));
    vm_page *pg = alloc_page(uobj, offset, slot == 0 && !(flags & PGO_WILLOVERWRITE));
    if (!pg) {
        rw_exit(uobj->vmobjlock);
        const int error = uvm_await_page("uao_getpage");
        rw_enter(uobj->vmobjlock, RW_WRITER);
        return error;
    }
    if (slot != 0) {
        if (int error = aobj_read_page(uobj, pg, slot))
            return error;
    }
    uvm_pagemarkdirty(pg,
                      flags & PGO_WILLOVERWRITE ? UVM_PAGE_STATUS_DIRTY : UVM_PAGE_STATUS_UNKNOWN);
    KASSERT((pg->flags & PG_FAKE) != 0);
    KASSERT(pg->offset == offset);
    pg->flags &= ~PG_FAKE;
    *result = pg;
    return 0;
}

/* With PGO_LOCKED the object stays locked. */
static int uao_get(uvm_object *uobj, voff_t offset, vm_page **pgs, int *npages, int center,
                   vm_prot_t access, int, int flags)
{
    KASSERT_TEXT(rw_write_held(uobj->vmobjlock) ||
                     ((flags & PGO_LOCKED) != 0 && (access & VM_PROT_WRITE) == 0),
                 "rw_write_held(uobj->vmobjlock) || ((flags & PGO_LOCKED) != 0 && "
                 "(access_type & VM_PROT_WRITE) == 0)");

    if (flags & PGO_LOCKED)
        return get_resident(uobj, offset, pgs, npages, center);
    if (!(flags & PGO_SYNCIO)) {
        rw_exit(uobj->vmobjlock);
        return 0;
    }
    /* Who asks for a whole window may mean more than there is. */
    const std::uint64_t left = uao_of(uobj)->u_pagecount - atop(offset);
    KASSERT(atop(offset) < uao_of(uobj)->u_pagecount);
    *npages = int(min(std::uint64_t(*npages), left));
    for (int i = 0; i < *npages;) {
        vm_page *pg;
        if (int error = aobj_get_page(uobj, offset + voff_t(ptoa(i)), flags, &pg)) {
            uvm_page_unbusy(pgs, i);
            rw_exit(uobj->vmobjlock);
            for (int j = 0; j < *npages; j++)
                pgs[j] = nullptr;
            return error;
        }
        if (pg)
            pgs[i++] = pg;
    }
    rw_exit(uobj->vmobjlock);
    return 0;
}

static void put_page(uvm_object *uobj, vm_page *pg, int flags)
{
    switch (flags & (PGO_CLEANIT | PGO_FREE | PGO_DEACTIVATE)) {
    case PGO_FREE:
        if (uobj->uo_refs == 1) {
            aobj_free_page(pg);
            return;
        }
        break;
    case PGO_CLEANIT | PGO_FREE:
    case PGO_CLEANIT | PGO_DEACTIVATE:
    case PGO_DEACTIVATE:
        break;
    default:
        panic("%s: impossible", "uao_put");
    }
    with_page_locked(pg, uvm_pagedeactivate);
}

/* Nothing is written: who needs the memory pages it out. */
static int uao_put(uvm_object *uobj, voff_t start, voff_t end, int flags) RELEASES(uobj->vmobjlock)
{
    const voff_t size = voff_t(ptoa(uao_of(uobj)->u_pagecount));
    uvm_page_array pages;

    KASSERT(rw_write_held(uobj->vmobjlock));
    if (flags & PGO_EVERYPAGE) {
        start = 0;
        end = size;
    } else {
        start = trunc_page(start);
        end = end == 0 ? size : round_page(end);
        if (end > size) {
            printf("uao_put: strange, got an out of range flush %#jx > %#jx (fixed)\n",
                   std::uintmax_t(end), std::uintmax_t(size));
            end = size;
        }
    }
    if (!(flags & (PGO_DEACTIVATE | PGO_FREE))) {
        rw_exit(uobj->vmobjlock);
        return 0;
    }

    uvm_page_array_init(&pages, uobj, 0);
    while (start < end) {
        vm_page *pg = uvm_page_array_fill_and_peek(&pages, start, 0);
        if (!pg || pg->offset >= end)
            break;
        if (pg->flags & PG_BUSY) {
            uvm_pagewait(pg, uobj->vmobjlock, "uao_put");
            uvm_page_array_clear(&pages);
            rw_enter(uobj->vmobjlock, RW_WRITER);
            continue;
        }
        uvm_page_array_advance(&pages);
        start = pg->offset + PAGE_SIZE;
        put_page(uobj, pg, flags);
        let_others_run(uobj, &pages);
    }
    uvm_page_array_fini(&pages);
    rw_exit(uobj->vmobjlock);
    return 0;
}

/* Bring a page back from swap for good. True: it cannot be read, or the thread has been killed. */
static bool uao_pagein_page(uvm_object *uobj, std::uint64_t index) LETS_GO(uobj->vmobjlock)
{
    vm_page *pg = nullptr;
    int npages = 1;
    int error = uvm_obj_get(uobj, voff_t(ptoa(index)), &pg, &npages, VM_PROT_READ | VM_PROT_WRITE,
                            0, PGO_SYNCIO);
    const bool killed = killed_at_preempt_point();
    rw_enter(uobj->vmobjlock, RW_WRITER);
    if (error)
        return killed || (error != EIO && error != ERESTART);

    KASSERT((pg->flags & PG_RELEASED) == 0);
    uao_dropswap(uobj, index);
    {
        page_guard guard(pg);
        uvm_pageenqueue(pg);
        uvm_pagewakeup(pg);
    }
    pg->flags &= ~(PG_BUSY | PG_FAKE);
    uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
    return killed;
}

/* An object without references is about to go, with all its slots. */
static bool try_reference(uvm_object *uobj)
{
    for (unsigned refs = uobj->uo_refs; refs != UVM_OBJ_KERN;) {
        if (refs == 0)
            return false;
        unsigned found = atomic_cas_uint(&uobj->uo_refs, refs, refs + 1);
        if (found == refs)
            break;
        refs = found;
    }
    return true;
}

static aobj *reference_from(aobj *ao)
{
    while (ao && !try_reference(&ao->u_obj))
        ao = ao->u_aobjlink.next;
    return ao;
}

/* Both an object and the next one are held, so that the walk can go on after sleeping. */
bool uao_swap_off(int start, int end)
{
    mutex_enter(&uao_list_lock);
    aobj *ao = reference_from(uao_list.first());
    bool failed = false;

    while (ao) {
        aobj *next = failed ? nullptr : reference_from(ao->u_aobjlink.next);
        mutex_exit(&uao_list_lock);
        if (!failed) {
            rw_write_guard guard(*ao->u_obj.vmobjlock);
            std::uint64_t index;
            while (!failed && uao_find_in_swap(ao, start, end, &index))
                failed = uao_pagein_page(&ao->u_obj, index);
        }
        uao_detach(&ao->u_obj);
        ao = next;
        mutex_enter(&uao_list_lock);
    }
    mutex_exit(&uao_list_lock);
    return failed;
}
