/* Calls that change or ask about what is mapped already. */
#include "abi/errno.h"
#include "abi/mman.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/thread/head.h"
#include "lib/libkern/minmax.h"
#include "machine/copy.h"
#include "uvm/amap/amap.h"
#include "uvm/map/wiring.h"
#include "uvm/mman/mmap.h"
#include "uvm/mman/syscalls.h"
#include "uvm/page/page.h"
#include "uvm/pager/device.h"
#include "uvm/uvm.h"

static vm_map *map_of(lwp *l)
{
    return &proc_of(l)->p_vmspace->vm_map_;
}

int sys_munmap(lwp *l, const sys_munmap_args *uap, register_t *)
{
    user_range range;

    if (!find_user_range(map_of(l), uap->addr, uap->len, &range))
        return EINVAL;
    if (range.size() != 0)
        uvm_unmap1(map_of(l), range.start, range.end, UVM_FLAG_MAYSTOP);
    return 0;
}

int sys_mprotect(lwp *l, const sys_mprotect_args *uap, register_t *)
{
    user_range range;

    if (!find_user_range(map_of(l), uap->addr, uap->len, &range))
        return EINVAL;
    return uvm_map_protect_user(l, range.start, range.end, uap->prot & VM_PROT_ALL);
}

int sys_minherit(lwp *l, const sys_minherit_args *uap, register_t *)
{
    user_range range;

    if (!find_user_range(map_of(l), uap->addr, uap->len, &range))
        return EINVAL;
    return uvm_map_inherit(map_of(l), range.start, range.end, uap->inherit);
}

int sys_madvise(lwp *l, const sys_madvise_args *uap, register_t *)
{
    vm_map *map = map_of(l);
    user_range range;

    if (!find_user_range(map, uap->addr, uap->len, &range))
        return EINVAL;
    switch (uap->behav) {
    case POSIX_MADV_NORMAL:
    case POSIX_MADV_RANDOM:
    case POSIX_MADV_SEQUENTIAL:
        return uvm_map_advice(map, range.start, range.end, uap->behav);
    case POSIX_MADV_WILLNEED:
        return uvm_map_willneed(map, range.start, range.end);
    case POSIX_MADV_DONTNEED:
        return uvm_map_clean(map, range.start, range.end, PGO_DEACTIVATE);
    case MADV_DISCARD:
        return uvm_map_clean(map, range.start, range.end, PGO_FREE);
    default:
        return EINVAL;
    }
}

/* The whole entry that an address lies in. */
static bool find_entry_range(vm_map *map, user_range *range)
{
    vm_map_entry *entry;

    map_read_guard guard(map);
    if (!uvm_map_lookup_entry(map, range->start, &entry))
        return false;
    *range = {entry->start, entry->end};
    return true;
}

int sys___msync13(lwp *l, const sys___msync13_args *uap, register_t *)
{
    constexpr int KNOWN = MS_ASYNC | MS_INVALIDATE | MS_SYNC;
    constexpr int WHEN = MS_ASYNC | MS_SYNC;
    vm_map *map = map_of(l);
    user_range range;

    if (uap->flags == 0 || (uap->flags & ~KNOWN) || (uap->flags & WHEN) == WHEN)
        return EINVAL;
    if (!find_user_range(map, uap->addr, uap->len, &range))
        return ENOMEM;
    if (range.size() == 0 && !find_entry_range(map, &range))
        return EINVAL;
    const bool waits = !(uap->flags & MS_ASYNC);
    if (waits)
        if (int error = uvm_map_settle(map, range.start, range.end))
            return error;
    return uvm_map_clean(map, range.start, range.end,
                         PGO_CLEANIT | (waits ? int{PGO_SYNCIO} : 0) |
                             (uap->flags & MS_INVALIDATE ? int{PGO_FREE} : 0));
}

int sys_mlock(lwp *l, const sys_mlock_args *uap, register_t *)
{
    vm_map *map = map_of(l);
    const std::uint64_t limit = proc_of(l)->p_limit->pl_rlimit[RLIMIT_MEMLOCK].rlim_cur;
    user_range range;

    if (!find_user_range(map, uap->addr, uap->len, &range))
        return ENOMEM;
    /* Others who lock some wait until these pages count. */
    map_guard guard(map);
    if (!uvm_may_wire(map, range.size(), limit))
        return EAGAIN;
    const int error = uvm_map_pageable(map, range.start, range.end, false, UVM_LK_IN | UVM_LK_OUT);
    return error == EFAULT ? ENOMEM : error;
}

int sys_munlock(lwp *l, const sys_munlock_args *uap, register_t *)
{
    user_range range;

    if (!find_user_range(map_of(l), uap->addr, uap->len, &range))
        return ENOMEM;
    return uvm_map_pageable(map_of(l), range.start, range.end, true, 0) ? ENOMEM : 0;
}

int sys_mlockall(lwp *l, const sys_mlockall_args *uap, register_t *)
{
    if (uap->flags == 0 || (uap->flags & ~(MCL_CURRENT | MCL_FUTURE)))
        return EINVAL;
    return uvm_map_pageable_all(map_of(l), uap->flags,
                                proc_of(l)->p_limit->pl_rlimit[RLIMIT_MEMLOCK].rlim_cur);
}

int sys_munlockall(lwp *l, const void *, register_t *)
{
    uvm_map_pageable_all(map_of(l), 0, 0);
    return 0;
}

static bool is_resident(const vm_map_entry *entry, vaddr_t va)
{
    if (entry->aref.ar_amap) {
        if (const vm_anon *anon = amap_lookup(&entry->aref, va - entry->start))
            return anon->an_page;
    }
    uvm_object *uobj = entry->object.uvm_obj;
    return uobj && uvm_pagelookup(uobj, entry->offset + voff_t(va - entry->start));
}

/*
 * What mincore() says of some pages from `start` on, as far as one entry reaches. With the map
 * locked; returns how many there are. 0: an address is not mapped.
 */
static int look_for_pages(vm_map *map, vaddr_t start, vaddr_t end, std::uint8_t *resident, int most)
    REQUIRES_SHARED(map->lock)
{
    vm_map_entry *entry;

    if (!uvm_map_lookup_entry(map, start, &entry))
        return 0;
    if (entry->end < end && (entry->next == &map->header || entry->next->start > entry->end))
        return 0;
    const int count = min(most, int(atop(min(end, entry->end) - start)));
    if ((entry->entry_type & UVM_ET_OBJECT) && entry->object.uvm_obj->pgops == &uvm_deviceops) {
        for (int i = 0; i < count; i++)
            resident[i] = 1;
        return count;
    }
    uvm_map_lock_entry(entry, RW_READER);
    for (int i = 0; i < count; i++)
        resident[i] = is_resident(entry, start + ptoa(i));
    uvm_map_unlock_entry(entry);
    return count;
}

/* The answer leaves without any lock: the program's memory may have to be faulted in for it. */
int sys_mincore(lwp *l, const sys_mincore_args *uap, register_t *)
{
    vm_map *map = map_of(l);
    const vaddr_t start = uap->addr.address();
    const vaddr_t end = start + round_page(uap->len);
    user_ptr<std::uint8_t> vec = uap->vec;
    std::uint8_t resident[64];

    if ((start & PAGE_MASK) || end <= start)
        return EINVAL;
    for (vaddr_t at = start; at < end;) {
        int count;
        {
            map_read_guard guard(map);
            count = look_for_pages(map, at, end, resident, sizeof(resident));
        }
        if (count == 0)
            return ENOMEM;
        if (int error = copyout(resident, vec, std::size_t(count)))
            return error;
        vec += std::size_t(count);
        at += ptoa(count);
        if (killed_at_preempt_point())
            return EINTR;
    }
    return 0;
}

int sys_ovadvise(lwp *, const sys_ovadvise_args *, register_t *)
{
    return EINVAL;
}

/* The end of the data segment, which follows the program's data. */
int sys_obreak(lwp *l, const sys_obreak_args *uap, register_t *)
{
    proc *p = proc_of(l);
    vmspace *vm = p->p_vmspace;
    const vaddr_t wanted = round_page(uap->nsize.address());

    mutex_guard guard(p->p_auxlock);
    if (wanted == 0 || wanted < vm->vm_dataaddr)
        return ENOMEM;
    vaddr_t end = round_page(vm->vm_dataaddr + vaddr_t(ptoa(vm->vm_datapages)));
    if (wanted > end) {
        if (wanted - vm->vm_dataaddr > p->p_limit->pl_rlimit[RLIMIT_DATA].rlim_cur ||
            !may_map_more(p, wanted - end))
            return ENOMEM;
        vaddr_t start = end;
        if (int error = uvm_map(
                &vm->vm_map_, &start, wanted - end, nullptr, UVM_UNKNOWN_OFFSET, 0,
                UVM_MAPFLAG(VM_PROT_READ | VM_PROT_WRITE, VM_PROT_ALL, UVM_INHERIT_COPY,
                            UVM_ADVICE_NORMAL,
                            UVM_FLAG_AMAPNOW | UVM_FLAG_FIXED | UVM_FLAG_AMAPSLACK | UVM_FLAG_COW)))
            return error;
        vm->vm_datapages += unsigned(atop(wanted - end));
    } else if (wanted < end) {
        uvm_deallocate(&vm->vm_map_, wanted, end - wanted);
        vm->vm_datapages -= unsigned(atop(end - wanted));
    }
    return 0;
}
