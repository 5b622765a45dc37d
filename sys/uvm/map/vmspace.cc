/*
 * Address spaces of processes.
 *
 * A fork copies the entries, not the pages: both sides refer to the same amaps, and the first
 * one to write gets a copy of the slots, and then of the page.
 */
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"
#include "kern/sched/preempt.h"
#include "kern/signal/in_sleep.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "uvm/amap/amap.h"
#include "uvm/glue.h"
#include "uvm/object/aobj.h"
#include "uvm/pmap/pmap.h"

/* The kernel's threads run on the kernel's own tables. */
constinit vmspace vmspace0 = {.vm_map_ = {.pmap = &kernel_pmap_store}};

static std::uint64_t next_number()
{
    static constinit std::uint64_t last = 0;
    interrupts_off closed;
    return ++last;
}

void uvmspace_init(vmspace *vm, pmap *pm, vaddr_t min, vaddr_t max, bool topdown)
{
    memset(vm, 0, sizeof(*vm));
    uvm_map_setup(&vm->vm_map_, min, max,
                  VM_MAP_PAGEABLE | (topdown ? unsigned(VM_MAP_DOWNWARD) : 0u));
    if (pm)
        pmap_reference(pm);
    else
        pm = pmap_create();
    vm->vm_map_.pmap = pm;
    vm->vm_refcnt = 1;
    vm->vm_number = next_number();
}

vmspace *uvmspace_alloc(vaddr_t min, vaddr_t max, bool topdown)
{
    vmspace *vm = pool_cache_get(uvm_vmspace_cache, PR_WAITOK);
    uvmspace_init(vm, nullptr, min, max, topdown);
    return vm;
}

void uvmspace_addref(vmspace *vm)
{
    KASSERT_TEXT((vm->vm_map_.flags & VM_MAP_DYING) == 0, "(vm->vm_map.flags & VM_MAP_DYING) == 0");
    KASSERT(vm->vm_refcnt > 0);
    atomic_inc_uint(&vm->vm_refcnt);
}

void uvmspace_share(proc *p1, proc *p2)
{
    uvmspace_addref(p1->p_vmspace);
    p2->p_vmspace = p1->p_vmspace;
}

/* Nobody runs on the map, or it is about to be filled again. */
static void unmap_all(vm_map *map)
{
    vm_map_entry *dead = nullptr;
    int flags = pmap_remove_all(map->pmap) ? int{UVM_FLAG_NOPAGES} : 0;

    {
        map_guard guard(map);
        map->flags |= VM_MAP_DYING;
        uvm_unmap_all(map, &dead, flags);
        KASSERT(map->nentries == 0);
        KASSERT(map->size == 0);
    }
    if (dead)
        uvm_unmap_detach(dead, 0);
}

/*
 * Another mapping shows the same, mostly in another process, so that no memory would come free; or
 * it is a file's, whose pages the page daemon takes when it needs them.
 */
static bool is_shared(const vm_map_entry *entry)
{
    const uvm_object *uobj = entry->object.uvm_obj;
    const vm_amap *amap = entry->aref.ar_amap;

    if ((entry->entry_type & UVM_ET_COPYONWRITE) && entry->inheritance != UVM_INHERIT_SHARE)
        return false;
    if (amap)
        return amap_refs(amap) > 1;
    return uobj && (uobj->pgops != &aobj_pager || uobj->uo_refs > 1);
}

void uvmspace_keep_shared(vmspace *vm)
{
    vm_map *map = &vm->vm_map_;
    vm_map_entry *dead = nullptr, **last = &dead;

    {
        map_guard guard(map);
        map->flags |= VM_MAP_ONLY_SHARED;
        for (vm_map_entry *entry = map->header.next, *next; entry != &map->header; entry = next) {
            next = entry->next;
            preempt_point();
            if (is_shared(entry))
                continue;
            uvm_unmap_remove(map, entry->start, entry->end, last, 0);
            while (*last)
                last = &(*last)->next;
        }
    }
    if (dead)
        uvm_unmap_detach(dead, 0);
}

void uvmspace_free(vmspace *vm)
{
    vm_map *map = &vm->vm_map_;

    membar_release();
    if (atomic_dec_uint_nv(&vm->vm_refcnt) > 0)
        return;
    membar_acquire();
    unmap_all(map);
    mutex_destroy(&map->wait_lock);
    cv_destroy(&map->wait_cv);
    rw_destroy(&map->lock);
    pmap_destroy(map->pmap);
    pool_cache_put(uvm_vmspace_cache, vm);
}

/* Append a copy of a parent's entry to the child's map. */
static vm_map_entry *uvm_mapent_clone(vm_map *child, const vm_map_entry *old, int amap_flags)
    REQUIRES(child->lock)
{
    vm_map_entry *entry = uvm_mapent_copy(old);

    entry->wired_count = 0;
    if (entry->aref.ar_amap)
        amap_ref(entry->aref.ar_amap, entry->aref.ar_pageoff, int(atop(entry_size(old))),
                 amap_flags);
    uvm_object *uobj = entry->object.uvm_obj;
    if (uobj && uobj->pgops->pgo_reference)
        uobj->pgops->pgo_reference(uobj);
    uvm_mapent_append(child, entry);
    return entry;
}

static void fork_shared(vm_map *parent, vm_map *child, vm_map_entry *old)
    REQUIRES(parent->lock, child->lock)
{
    /* An amap has to be the parent's own before it can be the child's too. */
    if ((old->entry_type & UVM_ET_NEEDSCOPY) && !old->aref.ar_amap && !old->object.uvm_obj)
        amap_or_object(old);
    else if (old->entry_type & UVM_ET_NEEDSCOPY)
        amap_copy(parent, old, AMAPCOPY_WHOLE | AMAPCOPY_NOMERGE, 0, 0);
    uvm_mapent_clone(child, old, AMAP_ISSHARED);
}

/* From now on the parent's writes fault, and copy first the amap, then the page. */
static void write_protect(vm_map *parent, vm_map_entry *old)
{
    if (old->entry_type & UVM_ET_NEEDSCOPY)
        return;
    if (old->max_protection & VM_PROT_WRITE) {
        entry_guard guard(old);
        pmap_protect(parent->pmap, old->start, old->end, old->protection & ~VM_PROT_WRITE);
    }
    old->entry_type |= UVM_ET_NEEDSCOPY;
}

/* The parent goes on with its object, and others may write to that, too. */
static void take_copy(vm_map_entry *entry)
{
    uvm_object *shared = entry->object.uvm_obj;
    uvm_object *copy = uao_copy(shared, entry->offset, entry_size(entry));

    if (!copy) {
        /* Better no memory than wrong contents. */
        entry->protection = entry->max_protection = VM_PROT_NONE;
        return;
    }
    entry->object.uvm_obj = copy;
    entry->offset = 0;
    uao_detach(shared);
}

static void fork_copied(vm_map *parent, vm_map *child, vm_map_entry *old)
    REQUIRES(parent->lock, child->lock)
{
    vm_map_entry *entry = uvm_mapent_clone(child, old, 0);
    vm_amap *amap = old->aref.ar_amap;
    const uvm_object *uobj = old->object.uvm_obj;

    entry->entry_type |= UVM_ET_COPYONWRITE | UVM_ET_NEEDSCOPY;
    if (!(old->entry_type & UVM_ET_COPYONWRITE) && uobj && uobj->pgops == &aobj_pager)
        take_copy(entry);
    if (!amap)
        return;
    if (VM_MAPENT_ISWIRED(old) || uvm_is_vslocked(amap)) {
        /*
         * A program with wired memory does not expect its first write to fault. And what a device
         * writes is for the parent: the child gets the copy.
         */
        amap_copy(child, entry, AMAPCOPY_WHOLE, 0, 0);
        amap_cow_now(child, entry);
    } else if ((read_unlocked(amap->am_flags) & AMAP_ISSHARED) ||
               !(old->entry_type & UVM_ET_COPYONWRITE)) {
        /* The parent must go on with this very amap, since others may see it too. */
        amap_copy(child, entry, AMAPCOPY_WHOLE, 0, 0);
        rw_write_guard guard(*amap->am_lock);
        amap_share_protect(old, VM_PROT_READ);
    } else {
        write_protect(parent, old);
    }
}

static void fork_zeroed(vm_map *child, const vm_map_entry *old) REQUIRES(child->lock)
{
    vm_map_entry *entry = uvm_mapent_copy(old);

    entry->wired_count = 0;
    entry->entry_type = UVM_ET_COPYONWRITE | UVM_ET_NEEDSCOPY;
    entry->aref = {};
    entry->object.uvm_obj = nullptr;
    entry->offset = 0;
    uvm_mapent_append(child, entry);
}

/* A map that is being made is locked without a lock: nobody else can find it. */
static void has_map_alone([[maybe_unused]] const vm_map *map) ASSERTS_HELD(map->lock) {}

vmspace *uvmspace_fork(vmspace *vm1)
{
    vm_map *parent = &vm1->vm_map_;

    map_guard guard(parent);
    vmspace *vm2 =
        uvmspace_alloc(vm_map_min(parent), vm_map_max(parent), parent->flags & VM_MAP_DOWNWARD);
    vm_map *child = &vm2->vm_map_;
    has_map_alone(child);
    vm2->vm_textpages = vm1->vm_textpages;
    vm2->vm_datapages = vm1->vm_datapages;
    vm2->vm_stackpages = vm1->vm_stackpages;
    vm2->vm_istackpages = vm1->vm_istackpages;
    vm2->vm_textaddr = vm1->vm_textaddr;
    vm2->vm_dataaddr = vm1->vm_dataaddr;
    vm2->vm_stacklimit = vm1->vm_stacklimit;
    vm2->vm_stacktop = vm1->vm_stacktop;

    for (vm_map_entry *old = parent->header.next; old != &parent->header; old = old->next) {
        KASSERT_TEXT(!(old->entry_type & UVM_ET_SUBMAP), "!UVM_ET_ISSUBMAP(old_entry)");
        KASSERT_TEXT((old->entry_type & UVM_ET_COPYONWRITE) ||
                         !(old->entry_type & UVM_ET_NEEDSCOPY),
                     "UVM_ET_ISCOPYONWRITE(old_entry) || !UVM_ET_ISNEEDSCOPY(old_entry)");
        switch (old->inheritance) {
        case UVM_INHERIT_NONE:
            continue;
        case UVM_INHERIT_SHARE:
            fork_shared(parent, child, old);
            break;
        case UVM_INHERIT_COPY:
            fork_copied(parent, child, old);
            break;
        case UVM_INHERIT_ZERO:
            fork_zeroed(child, old);
            break;
        default:
            KASSERT(0);
        }
        child->size += entry_size(old);
        if (killed_at_preempt_point())
            break; /* and the child goes the same way */
    }
    pmap_update(parent->pmap);
    return vm2;
}

void uvmspace_switch(lwp *l, vmspace *vm)
{
    /* The CPU must never run on a map that is gone. */
    kpreempt_guard guard;
    pmap_deactivate(l);
    proc_of(l)->p_vmspace = vm;
    pmap_activate(l);
}

/*
 * Whether a process can have its own space back, empty. From then on nobody else can refer to
 * it: that takes the process's lock.
 */
static bool vmspace_claim(proc *p, bool topdown)
{
    mutex_guard guard(*p->p_lock);
    vmspace *vm = p->p_vmspace;

    if (vm->vm_refcnt != 1 || topdown != ((vm->vm_map_.flags & VM_MAP_DOWNWARD) != 0))
        return false;
    vm->vm_map_.flags |= VM_MAP_DYING;
    return true;
}

static void vmspace_replace(lwp *l, vmspace *vm)
{
    vmspace *old = proc_of(l)->p_vmspace;
    {
        mutex_guard guard(*proc_of(l)->p_lock);
        uvmspace_switch(l, vm);
    }
    uvmspace_free(old);
}

/* Of a space that is not replaced the thread is the only user. */
void uvmspace_exec(lwp *l, vaddr_t start, vaddr_t end, bool topdown) HAS_IT_ALONE
{
    vmspace *ovm = proc_of(l)->p_vmspace;

    KASSERT(ovm != NULL);
    if (!vmspace_claim(proc_of(l), topdown)) {
        vmspace_replace(l, uvmspace_alloc(start, end, topdown));
        return;
    }

    vm_map *map = &ovm->vm_map_;
    unmap_all(map);
    ovm->vm_number = next_number();
    map->flags &= ~(VM_MAP_DYING | VM_MAP_WIREALL);
    pmap_update(map->pmap);
    KASSERT(map->header.prev == &map->header);
    map->header.end = start;
    map->header.start = end;
}
