#include "uvm/page/lend.h"
#include "kern/process/proc.h"
#include "uvm/amap/amap.h"
#include "uvm/pager/pager.h"
#include "uvm/pager/resident.h"

/* Memory that the program may write to, and nobody else sees. */
static bool is_private(const vm_map_entry *entry)
{
    constexpr int types = UVM_ET_SUBMAP | UVM_ET_COPYONWRITE | UVM_ET_NEEDSCOPY;
    return (entry->entry_type & types) == UVM_ET_COPYONWRITE &&
           (entry->protection & VM_PROT_WRITE) && !VM_MAPENT_ISWIRED(entry) &&
           entry->aref.ar_amap && !(read_unlocked(entry->aref.ar_amap->am_flags) & AMAP_ISSHARED);
}

/* Can the anon do without what it has now? A page of its own may be in use elsewhere. */
static bool can_borrow(vm_anon *anon)
{
    const vm_page *pg = anon->an_page;

    if (anon->an_copies > 0) {
        anon->an_copies--;
        return false;
    }
    return anon->an_ref == 1 && pg &&
           (!(pg->flags & PG_ANON) ||
            (!(pg->flags & PG_BUSY) && pg->wire_count == 0 && pg->loan_count == 0));
}

/* With the object locked. False: the page has to be copied. */
static bool borrow_page(pmap *map, vaddr_t va, vm_anon *anon, vm_page *pg) REQUIRES(anon->an_lock)
{
    if (pg->uanon == anon)
        return true; /* nobody has written to it since */
    if (pg->uanon || pg->wire_count != 0 || !can_borrow(anon))
        return false;
    if (pg->loan_count == 0)
        pmap_page_protect(pg, VM_PROT_READ);
    if (pmap_enter(map, va, uvm_vm_page_to_phys(pg), VM_PROT_READ, PMAP_CANFAIL) != 0)
        return false;

    uvm_anon_free_page(anon);
    uvm_anon_dropswap(anon);
    anon->an_page = pg;
    page_guard guard(pg);
    pg->uanon = anon;
    pg->loan_count++;
    return true;
}

/* All pages that the range touches. */
static bool find_pages(uvm_object *uobj, std::uint32_t offset, vsize_t length, vm_page **pages)
{
    for (vsize_t at = 0; at < length; at += PAGE_SIZE)
        if (!(*pages++ = find_resident<false>(uobj, offset + at)))
            return false;
    return true;
}

/* Three locks are tried, and without one nothing is lent. */
vsize_t uvm_lend(uvm_object *uobj, std::uint32_t offset, user_ptr<void> buffer,
                 vsize_t length) UNCHECKED_LOCKS
{
    vm_map *map = &curproc()->p_vmspace->vm_map_;
    const vaddr_t start = buffer.address();
    vm_page *pages[MAXPHYS / PAGE_SIZE];
    vm_map_entry *entry;

    KASSERT(((offset | start) & PAGE_MASK) == 0 && length <= MAXPHYS);
    const rw_try_guard<RW_READER> map_guard(map->lock);
    if (!map_guard || !uvm_map_lookup_entry(map, start, &entry) || !is_private(entry))
        return 0;
    const rw_try_guard<RW_WRITER> amap_guard(*entry->aref.ar_amap->am_lock);
    const rw_try_guard<RW_WRITER> object_guard(*uobj->vmobjlock);
    if (!amap_guard || !object_guard || !find_pages(uobj, offset, length, pages))
        return 0;

    const vsize_t whole = trunc_page(min(length, entry->end - start));
    vm_anon *const *anons = amap_lookups(&entry->aref, start - entry->start, int(atop(whole)));
    vsize_t done = 0;
    for (; done < whole; done += PAGE_SIZE) {
        vm_page *pg = pages[atop(done)];
        vm_anon *anon = anons[atop(done)];
        if (!(anon && borrow_page(map->pmap, start + done, anon, pg)) &&
            !move_resident<false>(pg, 0, buffer.as<char>() + done, PAGE_SIZE))
            break;
    }
    pmap_update(map->pmap);
    return done;
}
