/*
 * Cuts the memory of a process into pieces for a core file and hands them to a callback one at a
 * time. The walk keeps a single state, and the end of one piece is where the search for the next
 * begins. Each search takes the map's read lock, fills the state from one entry and lets the lock
 * go before the callback runs. Anonymous memory is cut further, wherever pages begin again after a
 * hole. Counting is the same walk with a callback that only counts.
 */
#include "uvm/map/segments.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "lib/libkern/minmax.h"
#include "uvm/amap/amap.h"
#include "uvm/object/aobj.h"
#include "uvm/pager/device.h"

/* Programs and their constants are in their files; memory of a device is not to be touched. */
static bool is_worth_writing(const vm_map_entry *entry)
{
    // Without an amap nothing has been changed privately, so only an object that can be written to
    // is worth it.
    if (!entry->aref.ar_amap && (!entry->object.uvm_obj || !(entry->protection & VM_PROT_WRITE)))
        return false;
    if (entry->object.uvm_obj && entry->object.uvm_obj->pgops == &uvm_deviceops)
        return false;
    return entry->protection & VM_PROT_READ;
}

static bool is_anonymous(const vm_map_entry *entry)
{
    return !entry->object.uvm_obj || entry->object.uvm_obj->pgops == &aobj_pager;
}

static bool has_page(const vm_map_entry *entry, vaddr_t address)
{
    const vsize_t offset = address - entry->start;
    if (entry->aref.ar_amap && amap_lookup(&entry->aref, offset))
        return true;
    uvm_object *uobj = entry->object.uvm_obj;
    // Only anonymous entries get here, so an object is an aobj.
    return uobj && uao_has_page(uobj, entry->offset + voff_t(offset));
}

/* Anonymous memory: the piece ends where, after pages that never were, there is one again. */
static void end_at_next_page(vm_map_entry *entry, uvm_coredump_state *state)
{
    const vaddr_t end = state->end;

    uvm_map_lock_entry(entry, RW_READER);
    // With pages 0, 1 and 4 present out of five, the first piece has contents up to page 2 and
    // ends at page 4; the next begins there. One of the two loops always moves on, so no piece is
    // empty.
    state->realend = state->start;
    while (state->realend < end && has_page(entry, state->realend))
        state->realend += PAGE_SIZE;
    state->end = state->realend;
    while (state->end < end && !has_page(entry, state->end)) {
        state->end += PAGE_SIZE;
        preempt_point(); /* there may be half a million */
    }
    uvm_map_unlock_entry(entry);
}

/* The piece that holds the address, or the next one, from there on. False: there is none. */
static bool find_segment(vmspace *vm, vaddr_t from, uvm_coredump_state *state)
{
    vm_map *map = &vm->vm_map_;
    map_read_guard guard(map);
    vm_map_entry *entry = uvm_map_first_in_range(map, from);

    if (entry == &map->header)
        return false;
    KASSERT(!(entry->entry_type & UVM_ET_SUBMAP));
    // The address may lie inside an entry, where the last piece was cut.
    state->start = max(entry->start, from);
    state->realend = state->end = entry->end;
    state->prot = entry->protection;
    state->flags = 0;
    KASSERT(state->start < VM_MAXUSER_ADDRESS && state->end <= VM_MAXUSER_ADDRESS);

    if (!is_worth_writing(entry)) {
        // The piece is still reported, with its addresses but no contents.
        state->realend = state->start;
        return true;
    }
    if (state->start >= vm->vm_stacklimit)
        state->flags |= UVM_COREDUMP_STACK;
    if (is_anonymous(entry))
        end_at_next_page(entry, state);
    return true;
}

int uvm_coredump_walkmap(proc *p, int (*function)(uvm_coredump_state *), void *cookie)
{
    uvm_coredump_state state = {.cookie = cookie};

    // The callback must leave `end` as it is, or the walk skips or repeats memory.
    while (find_segment(p->p_vmspace, state.end, &state)) {
        if (int error = function(&state))
            return error;
        preempt_point();
    }
    return 0;
}

// The map may change before a later walk, which can then find another number of pieces.
int uvm_coredump_count_segs(proc *p)
{
    int count = 0;
    uvm_coredump_walkmap(
        p,
        [](uvm_coredump_state *state) {
            ++*static_cast<int *>(state->cookie);
            return 0;
        },
        &count);
    return count;
}
