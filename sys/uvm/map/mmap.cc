/*
 * Chooses default addresses for mappings and gives a process new anonymous memory. uvm_mmap_anon()
 * checks the limit on address space, maps the range and has wire_as_asked() wire it if the map has
 * VM_MAP_WIREALL; if wiring fails, the new range is unmapped again.
 */
#include "uvm/map/mmap.h"
#include "abi/errno.h"
#include "kern/process/emul.h"
#include "kern/process/limits.h"
#include "kern/process/proc.h"
#include "uvm/map/map.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

vaddr_t uvm_default_mapaddr(proc *, vaddr_t data_start, vsize_t size, int topdown)
{
    if (!topdown)
        return round_page(data_start + vsize_t(maxdmap));
    // Leaves room for the largest stack and its guard; `size` is subtracted because the result is
    // where the mapping starts.
    return trunc_page(USER_STACK_TOP - vaddr_t(maxsmap) - user_stack_guard_size - size);
}

/* A program that asked for it has all new memory wired; without room for that it gets none. */
static int wire_as_asked(proc *p, vaddr_t start, vsize_t size)
{
    vm_map *map = &p->p_vmspace->vm_map_;
    const std::uint64_t limit = p->p_limit->pl_rlimit[RLIMIT_MEMLOCK].rlim_cur;

    vm_map_lock(map);
    if (!(map->flags & VM_MAP_WIREALL)) {
        vm_map_unlock(map);
        return 0;
    }
    int error = ENOMEM;
    // Both the system's bound on wired pages and the process's own limit must leave room, or
    // ENOMEM stands.
    if (atop(size) + uvmexp.wired <= std::uint64_t(uvmexp.wired_max) &&
        size + ptoa(pmap_wired_count(map->pmap)) <= limit)
        error = uvm_map_pageable(map, start, start + size, false, UVM_LK_IN | UVM_LK_OUT);
    vm_map_unlock(map);
    return error;
}

int uvm_mmap_anon(proc *p, vaddr_t *address, vsize_t length)
{
    vm_map *map = &p->p_vmspace->vm_map_;
    const vsize_t size = round_page(length);
    const bool chosen = *address == 0;
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;

    if (length == 0)
        return 0;
    // A length close to the largest number wraps to 0 when rounded up. The sum is taken in 64 bits
    // so that it cannot wrap where vsize_t is narrower.
    if (size == 0 || std::uint64_t{map->size} + size > p->p_limit->pl_rlimit[RLIMIT_AS].rlim_cur)
        return ENOMEM;
    if (chosen)
        *address = p->p_emul->e_vm_default_addr(p, p->p_vmspace->vm_dataaddr, size,
                                                map->flags & VM_MAP_DOWNWARD);
    // An address given by the caller is binding and replaces what is mapped there; otherwise it is
    // only a hint.
    const uvm_flag_t flags = UVM_FLAG_COW | (chosen ? 0 : UVM_FLAG_FIXED | UVM_FLAG_UNMAP);
    if (int error =
            uvm_map(map, address, size, nullptr, UVM_UNKNOWN_OFFSET, 0,
                    UVM_MAPFLAG(rw, VM_PROT_ALL, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL, flags)))
        return error;
    int error = wire_as_asked(p, *address, size);
    if (error)
        uvm_unmap1(map, *address, *address + size, 0);
    return error;
}
