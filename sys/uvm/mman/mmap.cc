/*
 * Turns requests for new memory into map entries. A request on behalf of a process gets its
 * address, protection and wiring limit in map_for_process and then passes through uvm_mmap, which
 * enters the mapping and, if it is pinned or the map wires everything, wires it in a second step.
 * A reference to an object travels with the request: a failed entry drops it, while a failed
 * wiring unmaps the range. The checks of alignment and address space also serve mremap.
 */
#include "uvm/mman/mmap.h"
#include "abi/errno.h"
#include "abi/mman.h"
#include "kern/process/life/emul.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "uvm/map/wiring.h"
#include "uvm/pager/device.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

// Rounds outward to whole pages: with pages of 4096 bytes, address 0x1ffe and length 4 give 0x1000
// to 0x3000. The range is written only on success.
bool find_user_range(const vm_map *map, user_ptr<void> address, std::uint32_t length,
                     user_range *range)
{
    const vaddr_t start = trunc_page(address.address());
    std::uint64_t end = start;

    // Added in 64 bits, because a 32-bit sum could wrap to a small end and pass the check against
    // the top of the map.
    if (length != 0)
        end = (std::uint64_t{address.address()} + length + PAGE_MASK) & ~std::uint64_t{PAGE_MASK};
    if (start < vm_map_min(map) || end > vm_map_max(map))
        return false;
    *range = {start, vaddr_t(end)};
    return true;
}

// A fixed address is only checked, and align stays 0; otherwise align is left for the search to
// honour. With a shift of 16, a fixed 0x20000 passes and 0x21000 gives EINVAL.
int mmap_alignment(const vm_map *map, int flags, vaddr_t address, vsize_t *align)
{
    const unsigned shift = unsigned(flags) >> MAP_ALIGNMENT_SHIFT;

    *align = 0;
    if (shift == 0)
        return 0;
    if (shift < PAGE_SHIFT || shift >= 32)
        return EINVAL;
    const vsize_t wanted = vsize_t{1} << shift;
    if (wanted >= vm_map_max(map))
        return ENOMEM;
    if (!(flags & MAP_FIXED))
        *align = wanted;
    else if (address & (wanted - 1))
        return EINVAL;
    return 0;
}

/* How a mapping treats writes and children. */
static uvm_flag_t mapping_flags(const uvm_mmap_request &request, int *inherit)
{
    const bool shared = request.flags & MAP_SHARED;

    *inherit = shared ? UVM_INHERIT_SHARE : UVM_INHERIT_COPY;
    if (!shared)
        return UVM_FLAG_COW;
    /* All who share memory without an object share its amap, from the start. */
    return request.uobj ? 0 : uvm_flag_t{UVM_FLAG_AMAPNOW};
}

// One hold of the map's lock covers both the limit check and the wiring, so no other wiring of
// this map comes between them. On failure the new mapping is removed again.
static int wire_new_mapping(vm_map *map, vaddr_t address, const uvm_mmap_request &request)
{
    const vsize_t size = request.size;
    int error = 0;

    vm_map_lock(map);
    if (!uvm_may_wire(map, size, request.locklimit))
        error = ENOMEM;
    else
        error = uvm_map_pageable(map, address, address + size, false, UVM_LK_IN | UVM_LK_OUT);
    vm_map_unlock(map);
    if (error)
        uvm_unmap1(map, address, address + size, 0);
    return error;
}

// With 10 pages mapped, 1 stack page used of 2 kept, and 3 pages wanted, 10 + 1 + 3 - 2 = 12 pages
// are held against the limit.
bool may_map_more(const proc *p, vsize_t size)
{
    const vmspace *vm = p->p_vmspace;
    const std::uint64_t wanted =
        std::uint64_t{read_unlocked(vm->vm_map_.size)} + ptoa(vm->vm_stackpages) + size;
    /* Of the room that is kept for the stack, only the part that it has used counts. */
    const vsize_t kept = ptoa(vm->vm_istackpages);
    // The first test keeps the unsigned subtraction from wrapping below zero.
    return wanted <= kept || wanted - kept <= p->p_limit->pl_rlimit[RLIMIT_AS].rlim_cur;
}

static int enter_mapping(vm_map *map, vaddr_t *address, const uvm_mmap_request &request)
{
    const bool fixed = request.flags & MAP_FIXED;
    vsize_t align;
    int inherit;

    if (int error = mmap_alignment(map, request.flags, *address, &align))
        return error;
    if (!fixed)
        *address = round_page(*address);
    else if (*address & PAGE_MASK)
        return EINVAL;
    if (map->pmap != pmap_kernel() && !may_map_more(curproc(), request.size))
        return ENOMEM;
    // A fixed mapping replaces whatever lies in its range, hence the unmap flag beside the fixed
    // one.
    const uvm_flag_t flags =
        mapping_flags(request, &inherit) | (fixed ? UVM_FLAG_FIXED | UVM_FLAG_UNMAP : 0);
    return uvm_map(map, address, request.size, request.uobj,
                   request.uobj ? request.foff : UVM_UNKNOWN_OFFSET, align,
                   UVM_MAPFLAG(request.prot, request.maxprot, inherit, request.advice, flags));
}

// Takes over the caller's reference to the object, also on failure, so the caller must not drop it
// again.
int uvm_mmap(vm_map *map, vaddr_t *address, const uvm_mmap_request &request)
{
    if (int error = enter_mapping(map, address, request)) {
        if (request.uobj)
            request.uobj->pgops->pgo_detach(request.uobj);
        return error;
    }
    if (request.prot != VM_PROT_NONE &&
        ((request.flags & MAP_PINNED) || (map->flags & VM_MAP_WIREALL)))
        return wire_new_mapping(map, *address, request);
    return 0;
}

vaddr_t uvm_default_mapaddr(proc *, vaddr_t base, vsize_t size, int topdown)
{
    if (!topdown)
        return round_page(base + maxdmap);
    return trunc_page(USER_STACK_TOP - maxsmap - user_stack_guard_size - size);
}

/* At the default address if none is given. */
static int map_for_process(proc *p, vaddr_t *address, uvm_mmap_request request)
{
    vmspace *vm = p->p_vmspace;
    vm_map *map = &vm->vm_map_;

    // From here on a zero address means no preference. The default is only a hint, whereas a given
    // address becomes binding.
    if (*address == 0)
        *address = p->p_emul->e_vm_default_addr(p, vm->vm_dataaddr, request.size,
                                                map->flags & VM_MAP_DOWNWARD);
    else
        request.flags |= MAP_FIXED;
    request.prot = VM_PROT_READ | VM_PROT_WRITE;
    request.maxprot = VM_PROT_ALL;
    request.locklimit = p->p_limit->pl_rlimit[RLIMIT_MEMLOCK].rlim_cur;
    return uvm_mmap(map, address, request);
}

int uvm_mmap_anon(proc *p, vaddr_t *address, vsize_t length)
{
    if (length == 0)
        return 0;
    // A length within the last page of the address space rounds up past the top and wraps to 0.
    if (round_page(length) == 0)
        return ENOMEM;
    return map_for_process(
        p, address,
        {.size = round_page(length), .flags = MAP_PRIVATE | MAP_ANON, .advice = UVM_ADVICE_NORMAL});
}

int uvm_mmap_dev(proc *p, vaddr_t *address, vsize_t length, dev_t dev, off_t offset)
{
    const vsize_t size = round_page(length);

    // udv_attach asserts that the offset is page aligned, so a bad one has to be turned away
    // first.
    if (offset & off_t{PAGE_MASK})
        return EINVAL;
    uvm_object *uobj = udv_attach(dev, VM_PROT_READ | VM_PROT_WRITE, offset, size);
    if (!uobj)
        return EINVAL;
    // Shared, because udv_fault answers a copy-on-write entry with EIO.
    return map_for_process(p, address,
                           {.size = size,
                            .flags = MAP_SHARED,
                            .advice = UVM_ADVICE_RANDOM,
                            .uobj = uobj,
                            .foff = offset});
}
