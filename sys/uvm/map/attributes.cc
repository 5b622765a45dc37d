/* Changing and testing what is allowed in a range of a map, and what is expected of it. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/thread/head.h"
#include "uvm/fault/fault.h"
#include "uvm/map/wiring.h"
#include "uvm/pager/readahead.h"
#include "uvm/pager/vnode.h"
#include "uvm/pmap/pmap.h"

// Reads and changes the attributes of a range of a map: protection, inheritance, advice and
// read-ahead. Walks along the entry list begin at the first entry that reaches into the range, or
// after the gap at its start, and stop at the header or the first entry at or beyond the end. The
// functions that change entries hold the map's lock, clamp the range and cut the entries at its
// edges, so nothing outside it changes. Protection takes two passes, one that only checks and one
// that changes. Those that only look at entries cut nothing, and a shared lock is enough for them.
vm_map_entry *uvm_map_first_in_range(vm_map *map, vaddr_t start)
{
    vm_map_entry *entry;

    if (!uvm_map_lookup_entry(map, start, &entry))
        return entry->next;
    return entry;
}

/* The same, with an entry that begins before the range cut in two. */
static vm_map_entry *clip_first(vm_map *map, vaddr_t start) REQUIRES(map->lock)
{
    vm_map_entry *entry = uvm_map_first_in_range(map, start);

    // The entry keeps the later part: with 0x1000-0x5000 and a start of 0x3000 it becomes
    // 0x3000-0x5000. An entry found behind a gap begins after the start and stays whole.
    if (entry != &map->header && start > entry->start)
        uvm_map_clip_start(map, entry, start);
    return entry;
}

static void clip_last(vm_map *map, vm_map_entry *entry, vaddr_t end) REQUIRES(map->lock)
{
    // The entry keeps the part below the end. The rest becomes its successor, which begins at the
    // end and so stops the caller's loop.
    if (end < entry->end)
        uvm_map_clip_end(map, entry, end);
}

// A range outside the map comes out empty, not reversed: in a map of 0x1000-0x9000, the range
// 0xa000-0xb000 becomes 0x9000-0x9000.
void uvm_map_clamp_range(const vm_map *map, vaddr_t *start, vaddr_t *end)
{
    if (*start < vm_map_min(map))
        *start = vm_map_min(map);
    if (*end > vm_map_max(map))
        *end = vm_map_max(map);
    if (*start > *end)
        *start = *end;
}

static bool backed_by_vnode(const vm_map_entry *entry)
{
    return (entry->entry_type & UVM_ET_OBJECT) && entry->object.uvm_obj->pgops == &uvm_vnodeops;
}

static int check_protection(const vm_map_entry *entry, vm_prot_t prot)
{
    if (entry->entry_type & UVM_ET_SUBMAP)
        return EINVAL;
    // This holds for a new maximum too, so the maximum can be lowered but never raised.
    if (prot & ~entry->max_protection)
        return EACCES;
    if ((prot & VM_PROT_EXECUTE) && backed_by_vnode(entry) && uvn_noexec_p(entry->object.uvm_obj))
        return EACCES;
    return 0;
}

static void enter_protection(vm_map *map, vm_map_entry *entry) REQUIRES(map->lock)
{
    /* Whatever can be used can be read too. What is copied at the first write has to fault then. */
    vm_prot_t prot = entry->protection ? entry->protection | VM_PROT_READ : VM_PROT_NONE;
    // Asked for write alone, such an entry gets read and write above and is left with read here,
    // though its own protection still allows the write.
    if (entry->entry_type & UVM_ET_COPYONWRITE)
        prot &= ~VM_PROT_WRITE;

    /* The pages lose their mappings, and are wired again when they can be used again. */
    if (VM_MAPENT_ISWIRED(entry) && prot == VM_PROT_NONE)
        uvm_fault_unwire_locked(map, entry->start, entry->end);
    {
        entry_guard guard(entry);
        pmap_protect(map->pmap, entry->start, entry->end, prot);
    }
    if ((entry->protection & VM_PROT_EXECUTE) && backed_by_vnode(entry))
        uvn_markexec(entry->object.uvm_obj);
}

static int protect_entry(vm_map *map, vm_map_entry *entry, vm_prot_t prot, bool set_max)
    REQUIRES(map->lock)
{
    const vm_prot_t old = entry->protection;

    // A lower maximum also takes away what is in use: read and write under a new maximum of read
    // becomes read. If the protection in use stays as it was, the mappings need no work.
    if (set_max) {
        entry->max_protection = prot;
        entry->protection &= prot;
    } else {
        entry->protection = prot;
    }
    if (entry->protection == old)
        return 0;
    enter_protection(map, entry);

    // Wiring goes on only if the entry allowed no access until now, and either the map wires
    // everything or the entry still has a count from before. Taking all access away unwires the
    // pages but leaves that count.
    if (!((map->flags & VM_MAP_WIREALL) || VM_MAPENT_ISWIRED(entry)) || old != VM_PROT_NONE)
        return 0;
    /* No page has been wired while the range allowed no access, and none has counted. */
    entry->wired_count = 0;
    // The limit is that of the current process, whoever owns the map. If it refuses, the new
    // protection stays and only the wiring is missing.
    if (!uvm_may_wire(map, entry_size(entry),
                      curproc()->p_limit->pl_rlimit[RLIMIT_MEMLOCK].rlim_cur))
        return ENOMEM;
    pmap_update(map->pmap);
    // False asks for wiring. The map stays locked on return, as the caller goes on walking its
    // entries.
    int error = uvm_map_pageable(map, entry->start, entry->end, false, UVM_LK_IN | UVM_LK_OUT);
    return error ? ENOMEM : 0;
}

static int protect_range(vm_map *map, vaddr_t start, vaddr_t end, vm_prot_t prot, bool set_max)
    REQUIRES(map->lock)
{
    uvm_map_clamp_range(map, &start, &end);
    vm_map_entry *const first = clip_first(map, start);
    for (vm_map_entry *entry = first; entry != &map->header && entry->start < end;
         entry = entry->next) {
        // The lock is held through both passes, so one entry that refuses leaves the protection of
        // the whole range as it was.
        if (int error = check_protection(entry, prot))
            return error;
    }

    int result = 0;
    for (vm_map_entry *entry = first; entry != &map->header && entry->start < end;
         entry = entry->next) {
        clip_last(map, entry, end);
        // A failure to wire does not end the walk: later entries still get their protection, and
        // the last error is returned.
        if (int error = protect_entry(map, entry, prot, set_max))
            result = error;
        preempt_point();
    }
    pmap_update(map->pmap);
    return result;
}

int uvm_map_protect(vm_map *map, vaddr_t start, vaddr_t end, vm_prot_t prot, bool set_max)
{
    map_guard guard(map);
    return protect_range(map, start, end, prot, set_max);
}

int uvm_map_protect_user(lwp *l, vaddr_t start, vaddr_t end, vm_prot_t prot)
{
    return uvm_map_protect(&proc_of(l)->p_vmspace->vm_map_, start, end, prot, false);
}

int uvm_map_inherit(vm_map *map, vaddr_t start, vaddr_t end, int inheritance)
{
    // Tested before the lock is taken and before any entry is cut, so a bad value leaves the map
    // untouched.
    switch (inheritance) {
    case UVM_INHERIT_SHARE:
    case UVM_INHERIT_COPY:
    case UVM_INHERIT_NONE:
    case UVM_INHERIT_ZERO:
        break;
    default:
        return EINVAL;
    }

    map_guard guard(map);
    uvm_map_clamp_range(map, &start, &end);
    for (vm_map_entry *entry = clip_first(map, start); entry != &map->header && entry->start < end;
         entry = entry->next) {
        clip_last(map, entry, end);
        entry->inheritance = inheritance;
        preempt_point();
    }
    return 0;
}

int uvm_map_advice(vm_map *map, vaddr_t start, vaddr_t end, int advice)
{
    map_guard guard(map);
    uvm_map_clamp_range(map, &start, &end);
    for (vm_map_entry *entry = clip_first(map, start); entry != &map->header && entry->start < end;
         entry = entry->next) {
        clip_last(map, entry, end);
        // As unsigned, a negative value is a large one, so one comparison covers both ends. The
        // test is made per entry: a range without entries gives 0 for any advice.
        if (unsigned(advice) > UVM_ADVICE_SEQUENTIAL)
            return EINVAL;
        entry->advice = std::uint8_t(advice);
        preempt_point();
    }
    return 0;
}

int uvm_map_willneed(vm_map *map, vaddr_t start, vaddr_t end)
{
    map_read_guard guard(map);
    uvm_map_clamp_range(map, &start, &end);
    for (vm_map_entry *entry = uvm_map_first_in_range(map, start);
         entry != &map->header && entry->start < end; entry = entry->next) {
        KASSERT(start < entry->end);
        // Only plain objects are read ahead. An entry with an amap may have pages of its own in
        // place of the object's.
        if (!(entry->entry_type & UVM_ET_OBJECT) || entry->aref.ar_amap)
            continue;
        vaddr_t from = start > entry->start ? start : entry->start;
        vaddr_t to = end < entry->end ? end : entry->end;
        // An entry at 0x10000 with offset 0x2000, asked for 0x12000-0x14000, reads 0x2000 bytes
        // from offset 0x4000.
        uvm_readahead(entry->object.uvm_obj, entry->offset + voff_t(from - entry->start),
                      to - from);
        preempt_point();
    }
    return 0;
}

// The caller holds the map's lock. A start that lies in no entry fails, even for an empty range.
bool uvm_map_checkprot(vm_map *map, vaddr_t start, vaddr_t end, vm_prot_t prot)
{
    vm_map_entry *entry;

    if (!uvm_map_lookup_entry(map, start, &entry))
        return false;
    // The start moves to the end of each entry that passes, so a hole shows as a next entry that
    // begins beyond it.
    for (; start < end; start = entry->end, entry = entry->next)
        if (entry == &map->header || start < entry->start || (prot & ~entry->protection))
            return false;
    return true;
}

bool uvm_kernacc(vaddr_t address, std::size_t length, vm_prot_t prot)
{
    // Whole pages are tested: with pages of 0x1000, 0x20 bytes at 0x1ff0 become 0x1000-0x3000. A
    // sum that wraps around gives an end below the address and is refused.
    const vaddr_t end = round_page(address + length);

    if (end < address)
        return false;
    map_read_guard guard(kernel_map);
    return uvm_map_checkprot(kernel_map, trunc_page(address), end, prot);
}
