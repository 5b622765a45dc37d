/*
 * Buffers of programs that stay where they are while something is done with their pages, mostly
 * by a device.
 *
 * Other threads of the program may change the map meanwhile: the range may be unmapped, or get
 * other pages after a fork. So it is the pages themselves that are remembered, and who owns
 * them: an anon or an object, which is held too.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"
#include "lib/libkern/minmax.h"
#include "machine/copy.h"
#include "uvm/amap/amap.h"
#include "uvm/fault/fault.h"
#include "uvm/glue.h"
#include "uvm/page/page.h"
#include "uvm/pager/device.h"
#include "uvm/pager/vnode.h"
#include "uvm/pmap/pmap.h"

struct locked_page {
    vm_page *page; /* null: a device shows it, and nobody here owns it */
    vm_anon *anon;
    uvm_object *uobj; /* if no anon has it */
};

struct locked_buffer {
    list_link<locked_buffer> link;
    const vmspace *space;
    vaddr_t start;
    unsigned npages;
    const lwp *locker;
    bool written; /* by what is done with the pages */
    locked_page *pages;
};

static constinit kmutex buffers_lock = {};
static constinit list<locked_buffer, &locked_buffer::link> buffers;

/* Will a store to the page reach the program, and nobody else? A file may have a hole there. */
static bool can_be_written(const vm_map_entry *entry, const vm_page *pg)
{
    if (entry->entry_type & UVM_ET_NEEDSCOPY)
        return false;
    return pg->uobject ? !(entry->entry_type & UVM_ET_COPYONWRITE) && !(pg->flags & PG_RDONLY)
                       : pg->uanon->an_ref == 1;
}

/* False: since the page was faulted in, it has changed, or what the program may do to it. */
static bool lock_page(vm_map *map, vaddr_t va, vm_prot_t access, locked_page *locked)
    REQUIRES_SHARED(map->lock)
{
    vm_map_entry *entry;
    uvm_paddr_t pa;

    if (!uvm_map_lookup_entry(map, va, &entry) || (access & ~entry->protection))
        return false;
    {
        entry_guard guard(entry);
        if (!pmap_extract(map->pmap, va, &pa))
            return false;
        const uvm_object *uobj = entry->object.uvm_obj;
        *locked = {};
        if (uobj && uobj->pgops == &uvm_deviceops)
            return true;
        vm_page *pg = locked->page = uvm_phys_to_vm_page(trunc_page(vaddr_t(pa)));
        if ((pg->flags & PG_BUSY) || pg->loan_count != 0 ||
            ((access & VM_PROT_WRITE) && !can_be_written(entry, pg)))
            return false;
        uvm_pagehold(pg);
        if (!pg->uobject) {
            locked->anon = pg->uanon;
            uvm_anon_hold(pg->uanon);
            return true;
        }
    }
    /* Its mapping keeps the object while the map is locked. */
    locked->uobj = locked->page->uobject;
    locked->uobj->pgops->pgo_reference(locked->uobj);
    return true;
}

/*
 * What was written since the page was locked counts as a change now: meanwhile its file may have
 * been synced, and the page tables know nothing of a device.
 */
static void unlock_page(const locked_page &locked, bool written)
{
    vm_page *pg = locked.page;

    if (!pg)
        return;
    {
        rw_write_guard guard(locked.anon ? *locked.anon->an_lock : *locked.uobj->vmobjlock);
        if (written && (pg->uobject || pg->uanon)) {
            uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
            pg->flags &= ~PG_PAGER1; /* what its pager noted was of the old contents */
        }
        uvm_pageletgo(pg);
    }
    if (locked.anon)
        uvm_anon_let_go(locked.anon);
    else if (locked.uobj->pgops == &uvm_vnodeops)
        uvn_detach_later(locked.uobj); /* a transaction of the journal may be going on */
    else
        locked.uobj->pgops->pgo_detach(locked.uobj);
}

/* Where a page goes again at once, it is looked for once more. */
static int bring_and_lock(vm_map *map, vaddr_t va, vm_prot_t access, locked_page *locked)
{
    for (;;) {
        if (int error = uvm_fault_internal(map, trunc_page(va), access, FAULT_FLAG_OWN_PAGE))
            return error;
        map_read_guard guard(map);
        if (lock_page(map, trunc_page(va), access, locked))
            return 0;
    }
}

/* A byte of the buffer is written to itself, by which the page is known to have changed. */
static int lock_at_once(vm_map *map, vaddr_t va, vm_prot_t access, locked_page *locked)
{
    char byte;

    if (copyin_now(user_ptr<const void>(va), &byte, 1) != 0 ||
        ((access & VM_PROT_WRITE) && copyout_now(&byte, user_ptr<void>(va), 1) != 0))
        return EFAULT;
    map_read_guard guard(map);
    return lock_page(map, trunc_page(va), access, locked) ? 0 : EFAULT;
}

/* Others may have locked the same range, at times when it had other pages. */
static locked_buffer *find_buffer(const lwp *locker, const vmspace *vm, vaddr_t start,
                                  unsigned npages)
{
    mutex_guard guard(buffers_lock);
    locked_buffer *buffer = buffers.first();
    while (buffer && (buffer->locker != locker || buffer->space != vm || buffer->start != start ||
                      buffer->npages != npages))
        buffer = buffers.next(buffer);
    KASSERT(buffer != NULL);
    return buffer;
}

/* Only the first pages have been locked, if one could not be. */
static void unlock_buffer(locked_buffer *buffer, unsigned count, bool written)
{
    {
        mutex_guard guard(buffers_lock);
        buffers.remove(buffer);
    }
    while (count > 0)
        unlock_page(buffer->pages[--count], written);
    kmem_free_array(buffer->pages, buffer->npages);
    kmem_delete(buffer);
}

bool uvm_is_vslocked(const vm_amap *amap)
{
    if (buffers.empty())
        return false;
    mutex_guard guard(buffers_lock);
    for (const locked_buffer &buffer : buffers)
        for (unsigned i = 0; buffer.written && i < buffer.npages; i++)
            if (const vm_anon *anon = buffer.pages[i].anon; anon && anon->an_lock == amap->am_lock)
                return true;
    return false;
}

/* `lock` gets an address in each page, which lies in the buffer. */
template <auto lock>
static int lock_buffer(vmspace *vm, void *address, std::size_t length, vm_prot_t access)
{
    const auto first = reinterpret_cast<vaddr_t>(address);
    const vaddr_t start = trunc_page(first);

    if (first + length < first || round_page(first + length) < start)
        return EFAULT;
    const unsigned npages = unsigned(atop(round_page(first + length) - start));
    if (npages == 0)
        return 0;

    auto *buffer = kmem_new<locked_buffer>();
    *buffer = {.space = vm,
               .start = start,
               .npages = npages,
               .locker = curlwp,
               .written = (access & VM_PROT_WRITE) != 0,
               .pages = kmem_zalloc_array<locked_page>(npages)};
    {
        mutex_guard guard(buffers_lock);
        buffers.push_front(buffer);
    }
    for (unsigned i = 0; i < npages; i++) {
        const vaddr_t page = start + ptoa(i);
        if (int error = lock(&vm->vm_map_, max(page, first), access, &buffer->pages[i])) {
            unlock_buffer(buffer, i, false);
            return error;
        }
    }
    return 0;
}

int uvm_vslock(vmspace *vm, void *address, std::size_t length, vm_prot_t access)
{
    return lock_buffer<bring_and_lock>(vm, address, length, access);
}

int uvm_vslock_now(void *address, std::size_t length, vm_prot_t access)
{
    return lock_buffer<lock_at_once>(curproc()->p_vmspace, address, length, access);
}

bool uvm_vslock_kenter(vmspace *vm, void *address, std::size_t length, vaddr_t kernel)
{
    const auto first = reinterpret_cast<vaddr_t>(address);
    const vaddr_t start = trunc_page(first);
    const unsigned npages = unsigned(atop(round_page(first + length) - start));

    const locked_buffer *mine = find_buffer(curlwp, vm, start, npages);
    for (unsigned i = 0; i < npages; i++)
        if (!mine->pages[i].page)
            return false;
    for (unsigned i = 0; i < npages; i++)
        pmap_kenter_pa(kernel + ptoa(i), uvm_vm_page_to_phys(mine->pages[i].page),
                       VM_PROT_READ | VM_PROT_WRITE, PMAP_WIRED);
    return true;
}

void uvm_vsunlock_of(const lwp *locker, vmspace *vm, void *address, std::size_t length)
{
    const auto first = reinterpret_cast<vaddr_t>(address);
    const vaddr_t start = trunc_page(first);
    const unsigned npages = unsigned(atop(round_page(first + length) - start));

    if (npages == 0)
        return;
    locked_buffer *buffer = find_buffer(locker, vm, start, npages);
    unlock_buffer(buffer, npages, buffer->written);
}

void uvm_vsunlock(vmspace *vm, void *address, std::size_t length)
{
    uvm_vsunlock_of(curlwp, vm, address, length);
}
