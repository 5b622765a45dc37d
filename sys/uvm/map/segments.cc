#include "uvm/map/segments.h"
#include "kern/process/proc.h"
#include "lib/libkern/minmax.h"
#include "uvm/amap/amap.h"
#include "uvm/pager/device.h"

/* Programs and their constants are in their files; memory of a device is not to be touched. */
static bool is_worth_writing(const vm_map_entry *entry)
{
    if (!entry->aref.ar_amap && (!entry->object.uvm_obj || !(entry->protection & VM_PROT_WRITE)))
        return false;
    if (entry->object.uvm_obj && entry->object.uvm_obj->pgops == &uvm_deviceops)
        return false;
    return entry->protection & VM_PROT_READ;
}

/* Anonymous memory: the piece ends where, after pages that never were, there is one again. */
static void end_at_next_page(const vm_map_entry *entry, uvm_coredump_state *state)
{
    const int npages = int(atop(state->end - state->start));
    rw_read_guard guard(*entry->aref.ar_amap->am_lock);
    vm_anon *const *anons = amap_lookups(&entry->aref, state->start - entry->start, npages);
    int page = 0;

    while (page < npages && anons[page])
        page++;
    state->realend = state->start + vsize_t(ptoa(page));
    while (page < npages && !anons[page])
        page++;
    state->end = state->start + vsize_t(ptoa(page));
}

/* The piece that holds the address, or the next one, from there on. False: there is none. */
static bool find_segment(vmspace *vm, vaddr_t from, uvm_coredump_state *state)
{
    vm_map *map = &vm->vm_map_;
    map_read_guard guard(map);
    const vm_map_entry *entry = uvm_map_first_in_range(map, from);

    if (entry == &map->header)
        return false;
    KASSERT(!(entry->entry_type & UVM_ET_SUBMAP));
    state->start = max(entry->start, from);
    state->realend = state->end = entry->end;
    state->prot = entry->protection;
    state->flags = 0;
    KASSERT(state->start < VM_MAXUSER_ADDRESS && state->end <= VM_MAXUSER_ADDRESS);

    if (!is_worth_writing(entry)) {
        state->realend = state->start;
        return true;
    }
    if (state->start >= vm->vm_stacklimit)
        state->flags |= UVM_COREDUMP_STACK;
    if (!entry->object.uvm_obj)
        end_at_next_page(entry, state);
    return true;
}

int uvm_coredump_walkmap(proc *p, int (*function)(uvm_coredump_state *), void *cookie)
{
    uvm_coredump_state state = {.cookie = cookie};

    while (find_segment(p->p_vmspace, state.end, &state))
        if (int error = function(&state))
            return error;
    return 0;
}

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
