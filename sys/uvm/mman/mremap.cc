/*
 * Giving a mapping another size or place. The new range is reserved first, as a blank entry that
 * allows nothing; what is moved takes its place, and what is added continues the mapping before it.
 */
#include "abi/errno.h"
#include "abi/mman.h"
#include "kern/base/assert.h"
#include "kern/process/life/emul.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "lib/libkern/minmax.h"
#include "uvm/amap/amap.h"
#include "uvm/mman/mmap.h"
#include "uvm/mman/syscalls.h"
#include "uvm/object/aobj.h"
#include <limits>

/* Take over from the entry before all but its place and its pages. */
static int continue_entry(vm_map_entry *blank)
{
    // The caller has checked through is_blank that this entry exists, ends where the blank one
    // starts and is no submap.
    const vm_map_entry *prev = blank->prev;

    uvm_object *uobj = prev->object.uvm_obj;
    blank->entry_type = prev->entry_type;
    if (!uobj || uobj->pgops == &aobj_pager) {
        /* New memory: an anonymous object ends where its mapping did. */
        blank->entry_type &= UVM_ET_COPYONWRITE;
        if (!blank->entry_type)
            amap_or_object(blank); /* shared by those who get it from here on */
    } else {
        // Both sizes count, so that the end of the added part, not just its start, stays within
        // the range of offsets.
        const voff_t size = voff_t(entry_size(prev) + entry_size(blank));
        if (prev->offset > std::numeric_limits<voff_t>::max() - size)
            return E2BIG;
        // The added entry is one more user of the object and needs a reference of its own.
        if (uobj->pgops->pgo_reference)
            uobj->pgops->pgo_reference(uobj);
        blank->object.uvm_obj = uobj;
        blank->offset = prev->offset + voff_t(entry_size(prev));
    }
    // There is no amap here yet; the mark puts off making one until it is needed.
    if (blank->entry_type & UVM_ET_COPYONWRITE)
        blank->entry_type |= UVM_ET_NEEDSCOPY;
    // The reservation was marked against joining, which would defeat the merge that fill_reserved
    // tries next.
    blank->flags &= ~UVM_MAP_NOJOIN;
    blank->protection = prev->protection;
    blank->max_protection = prev->max_protection;
    blank->inheritance = prev->inheritance;
    blank->advice = prev->advice;
    blank->heard = prev->heard;
    blank->wired_count = 0;
    return 0;
}

// Accepts only an untouched reservation of exactly this range with a real mapping directly before
// it. The map was unlocked after the reservation, so another thread may have changed it since.
static bool is_blank(const vm_map *map, const vm_map_entry *entry, vaddr_t start, vaddr_t end)
{
    return entry->start == start && entry->end == end && !entry->object.uvm_obj &&
           !entry->aref.ar_amap && entry->protection == VM_PROT_NONE &&
           entry->prev != &map->header && entry->prev->end == start &&
           !(entry->prev->entry_type & UVM_ET_SUBMAP);
}

// Looks the reservation up again under the map's lock and turns it into a continuation of the
// entry before. On an error the range stays reserved, and the callers unmap it.
static int fill_reserved(vm_map *map, vaddr_t start, vaddr_t end)
{
    vm_map_entry *blank;

    map_guard guard(map);
    if (!uvm_map_lookup_entry(map, start, &blank))
        return ENOENT;
    if (!is_blank(map, blank, start, end))
        return EINVAL;
    if (int error = continue_entry(blank))
        return error;
    // Merging is only a saving: if the entries stay apart, the range works the same.
    uvm_mapent_trymerge(map, blank, 0);
    return 0;
}

/* ENOMEM: something is in the way. */
static int resize_in_place(vm_map *map, vaddr_t start, vsize_t oldsize, vsize_t newsize)
{
    // Shrinking just cuts off the tail: from 3 pages to 2, the third is unmapped and the rest is
    // not touched.
    if (newsize < oldsize)
        uvm_unmap1(map, start + newsize, start + oldsize, 0);
    if (newsize <= oldsize)
        return 0;

    // Only the added part is reserved, right behind the old range. The fixed flag without the
    // unmap flag makes this fail if anything is there, rather than replace it.
    const vaddr_t end = start + oldsize;
    vaddr_t added = end;
    if (!uvm_map_reserve(map, newsize - oldsize, end, 0, &added, UVM_FLAG_FIXED))
        return ENOMEM;
    KASSERT(added == end);
    const int error = fill_reserved(map, end, start + newsize);
    if (error)
        uvm_unmap1(map, end, start + newsize, 0);
    return error;
}

/* Addresses for the whole new range, which nobody may use yet. */
static bool reserve_target(const uvm_mremap_request &request, vsize_t align, vaddr_t *address)
{
    proc *const newproc = request.newproc;
    vm_map *const newmap = request.newmap;

    // No alignment is passed on, since mmap_alignment has already checked a fixed address.
    if (request.flags & MAP_FIXED) {
        const vaddr_t newva = *address;
        vaddr_t dstva = newva;
        if (!uvm_map_reserve(newmap, request.newsize, newva, 0, &dstva, UVM_FLAG_FIXED))
            return false;
        KASSERT_TEXT(dstva == newva, "!fixed || dstva == newva");
        return true;
    }
    // The default address is worked out from the new process, so the target map must be its own.
    KASSERT_TEXT(&newproc->p_vmspace->vm_map_ == newmap, "&newproc->p_vmspace->vm_map == newmap");
    *address = newproc->p_emul->e_vm_default_addr(newproc, newproc->p_vmspace->vm_dataaddr,
                                                  request.newsize, newmap->flags & VM_MAP_DOWNWARD);
    return uvm_map_reserve(newmap, request.newsize, request.oldva, align, address, 0);
}

// Works in an order that can be undone: reserve, extract, extend, and only then unmap the old
// range. Until that last step a failure costs no more than the new range, and the old mapping is
// still whole. Growing from 2 pages to 5 extracts 2 and fills the other 3; shrinking from 5 to 2
// extracts 2 but unmaps all 5 old ones.
static int move_mapping(const uvm_mremap_request &request, vsize_t align, vaddr_t *address)
{
    vm_map *const newmap = request.newmap;
    const vsize_t moved = min(request.oldsize, request.newsize);
    vaddr_t newva = *address;

    if (!reserve_target(request, align, &newva))
        return ENOMEM;
    vaddr_t dstva = newva;
    int error = uvm_map_extract(request.oldmap, request.oldva, moved, newmap, &dstva,
                                UVM_EXTRACT_PRERESERVED);
    KASSERT(dstva == newva);
    if (error == 0 && request.newsize > moved)
        error = fill_reserved(newmap, newva + moved, newva + request.newsize);
    // The whole new range goes, whether its parts are still reserved or already filled.
    if (error) {
        uvm_unmap1(newmap, newva, newva + request.newsize, 0);
        return error;
    }
    if (!(request.flags & MAP_DUPLICATE))
        uvm_unmap1(request.oldmap, request.oldva, request.oldva + request.oldsize, 0);
    *address = newva;
    return 0;
}

// The last test refuses a range that wraps, and also one that ends exactly at the top of the
// address space, where the sum becomes 0.
static bool is_range(vaddr_t start, vsize_t size)
{
    return (start & PAGE_MASK) == 0 && size != 0 && start + size > start;
}

// Tries to resize in place first and moves the mapping only if that is impossible. The address is
// written only on success.
int uvm_mremap(const uvm_mremap_request &request, vaddr_t *address)
{
    const bool fixed = request.flags & MAP_FIXED;
    const vaddr_t oldva = request.oldva;
    vsize_t align;

    if (!is_range(oldva, request.oldsize) || request.newsize == 0 ||
        (fixed && !is_range(*address, request.newsize)))
        return EINVAL;
    if (int error = mmap_alignment(request.newmap, request.flags, *address, &align))
        return error;
    // Only growth is held against the limit: from 2 pages to 3 asks for one more. A duplicate
    // leaves the old range standing, so its full new size counts.
    const vsize_t kept = request.flags & MAP_DUPLICATE ? 0 : request.oldsize;
    if (request.newsize > kept && !may_map_more(request.newproc, request.newsize - kept))
        return ENOMEM;

    // A fixed request may stay only if it names the old place. Otherwise the old address must meet
    // the alignment asked for, if there is one.
    const bool may_stay = fixed ? *address == oldva : align == 0 || (oldva & (align - 1)) == 0;
    if (request.oldmap == request.newmap && !(request.flags & MAP_DUPLICATE) && may_stay &&
        oldva + request.newsize > oldva) {
        const int error = resize_in_place(request.oldmap, oldva, request.oldsize, request.newsize);
        if (error == 0)
            *address = oldva;
        // ENOMEM means that the space behind is taken, which a move can get around unless the
        // place is fixed. Other errors are final.
        if (error != ENOMEM || fixed)
            return error;
    }
    return move_mapping(request, align, address);
}

// Both ranges lie in the caller's own map. Flags outside the known set are refused, not ignored.
int sys_mremap(lwp *l, const sys_mremap_args *uap, register_t *result)
{
    constexpr unsigned known = MAP_FIXED | MAP_DUPLICATE | 0xffu << MAP_ALIGNMENT_SHIFT;
    proc *p = proc_of(l);
    vm_map *map = &p->p_vmspace->vm_map_;
    vaddr_t address = uap->new_address.address();

    if (unsigned(uap->flags) & ~known)
        return EINVAL;
    // A size so large that rounding wraps it to 0 is turned away by uvm_mremap with EINVAL, just
    // like a size of 0.
    const int error = uvm_mremap({.oldmap = map,
                                  .oldva = uap->old_address.address(),
                                  .oldsize = round_page(uap->old_size),
                                  .newmap = map,
                                  .newsize = round_page(uap->new_size),
                                  .newproc = p,
                                  .flags = uap->flags},
                                 &address);
    if (error == 0)
        *result = register_t(address);
    return error;
}
