/*
 * Pages of objects that are in memory, for those who move data between them and a program without
 * mapping them.
 *
 * A page stays what it is while its object is locked. Where somebody has to bring a page, the
 * object's or the program's, or has to be told of the access, nothing happens.
 */
#pragma once

#include "lib/libkern/minmax.h"
#include "libc/gen/radix_tree.h"
#include "machine/copy.h"
#include "machine/interrupts_off.h"
#include "machine/pmap_md.h"
#include "uvm/page/page.h"
#include "uvm/pmap/pmap.h"

/*
 * Who reads a page for the first time asks the pager all the same, which then reads ahead. Code
 * that was run is written through a mapping: that is how the instruction cache gets to know.
 */
template <bool Write>
inline bool is_page_ready(vm_page *pg)
{
    constexpr unsigned busy = PG_BUSY | PG_FAKE | (Write ? unsigned{PG_RDONLY} : 0);
    constexpr unsigned usual = VM_PAGEMD_REFERENCED | VM_PAGEMD_DIRECT;
    const unsigned attributes = pg->mdpage.mdpg_attrs;
    if ((pg->flags & busy) | (~attributes & usual)) {
        if (!(pg->flags & busy))
            pmap_set_referenced(pg);
        return false;
    }
    if constexpr (Write) {
        if (pg->loan_count != 0 || attributes & VM_PAGEMD_EXECPAGE)
            return false;
        if (!(pg->flags & PG_DIRTY))
            uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
    }
    return true;
}

/* The page with an object's data. Null: only the pager knows. */
template <bool Write>
inline vm_page *find_resident(uvm_object *uobj, voff_t offset)
{
    const std::uint64_t index = atop(offset);
    if (index >> 32)
        return nullptr;
    auto *pg = static_cast<vm_page *>(radix_tree_lookup_low(&uobj->uo_pages, std::uint32_t(index)));
    return pg && is_page_ready<Write>(pg) ? pg : nullptr;
}

/*
 * The same, to read from, for who does not lock the object and will not sleep before he is done
 * with the page: till then no other thread gets the processor. Soft interrupts do, and they take
 * pages out of the tree, but only busy ones.
 */
inline vm_page *find_resident_now(const uvm_object *uobj, std::uint32_t offset)
{
    const interrupts_off closed;
    const radix_tree pages = uobj->uo_pages;
    if (uobj->vmobjlock->rw_owner != 0)
        return nullptr;
    auto *pg = static_cast<vm_page *>(radix_tree_lookup_low(&pages, offset >> PAGE_SHIFT));
    if (!pg)
        return nullptr;
    const unsigned attributes = pg->mdpage.mdpg_attrs;
    if ((pg->flags & (PG_BUSY | PG_FAKE)) | (~attributes & VM_PAGEMD_DIRECT))
        return nullptr;
    pg->mdpage.mdpg_attrs = attributes | VM_PAGEMD_REFERENCED;
    return pg;
}

/* How much of it lies in that page. */
inline vsize_t length_in_page(voff_t offset, vsize_t length)
{
    return min(length, PAGE_SIZE - (vsize_t(offset) & PAGE_MASK));
}

/* From that offset on. False: a part of it may have been moved. */
template <bool Write>
inline bool move_resident(const vm_page *pg, voff_t offset, user_ptr<void> user, vsize_t length)
{
    const vaddr_t page = pmap_md_direct_address(uvm_vm_page_to_phys(pg));
    auto *data = reinterpret_cast<char *>(page + (vsize_t(offset) & PAGE_MASK));
    return (Write ? copyin_file_now(user, data, length) : copyout_file_now(data, user, length)) ==
           0;
}
