/* Copying an anonymous object, for somebody who is not to see what others write to it later. */
#include "kern/signal/in_sleep.h"
#include "uvm/map/map.h"
#include "uvm/object/aobj.h"
#include "uvm/page/page.h"

bool uao_has_page(uvm_object *uobj, voff_t offset)
{
    return uvm_pagelookup(uobj, offset) || uao_find_swslot(uobj, atop(offset)) != 0;
}

/* The page, busy. Null: it cannot be read, or there is no memory. */
static vm_page *get_busy_page(uvm_object *uobj, voff_t offset, vm_prot_t access, int flags)
{
    vm_page *pg = nullptr;
    int npages = 1;

    rw_enter(uobj->vmobjlock, RW_WRITER);
    uvm_obj_get(uobj, offset, &pg, &npages, access, UVM_ADVICE_SEQUENTIAL, PGO_SYNCIO | flags);
    return pg;
}

static void let_go_of_copied_page(uvm_object *uobj, vm_page *pg)
{
    rw_write_guard guard(*uobj->vmobjlock);
    with_page_locked(pg, uvm_pageenqueue);
    uvm_page_unbusy(&pg, 1);
}

static bool copy_object_page(uvm_object *from, voff_t offset, uvm_object *to, voff_t at)
{
    /* First the new one: nobody else waits for it while this thread waits for memory. */
    vm_page *copy = get_busy_page(to, at, VM_PROT_READ | VM_PROT_WRITE, PGO_WILLOVERWRITE);
    if (!copy)
        return false;
    vm_page *pg = get_busy_page(from, offset, VM_PROT_READ, 0);
    if (pg) {
        {
            rw_write_guard guard(*to->vmobjlock);
            uvm_pagecopy(pg, copy);
        }
        let_go_of_copied_page(from, pg);
    }
    let_go_of_copied_page(to, copy);
    return pg != nullptr;
}

uvm_object *uao_copy(uvm_object *from, voff_t start, vsize_t size)
{
    uvm_object *copy = uao_create(size, 0);

    for (voff_t at = 0; at < voff_t(size); at += PAGE_SIZE) {
        bool used;
        {
            rw_read_guard guard(*from->vmobjlock);
            used = uao_has_page(from, start + at);
        }
        if (killed_at_preempt_point() || (used && !copy_object_page(from, start + at, copy, at))) {
            uao_detach(copy);
            return nullptr;
        }
    }
    return copy;
}
