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
    if (!pg || pg->flags & busy)
        return false;
    const unsigned attributes = pg->mdpage.mdpg_attrs;
    if (__builtin_expect(!(attributes & VM_PAGEMD_REFERENCED), 0)) {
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

/* Where the kernel finds an object's data, up to the page's end. Null: only the pager knows. */
template <bool Write>
inline char *find_resident(uvm_object *uobj, voff_t offset)
{
    auto *pg = static_cast<vm_page *>(radix_tree_lookup_node(&uobj->uo_pages, atop(offset)));
    if (!is_page_ready<Write>(pg))
        return nullptr;
    const vaddr_t page = pmap_md_direct_address(uvm_vm_page_to_phys(pg));
    return page ? reinterpret_cast<char *>(page + (vsize_t(offset) & PAGE_MASK)) : nullptr;
}

/* How much of it lies in that page. */
inline vsize_t length_in_page(voff_t offset, vsize_t length)
{
    return min(length, PAGE_SIZE - (vsize_t(offset) & PAGE_MASK));
}

/* False: a part of it may have been moved. */
template <bool Write>
inline bool move_resident(char *data, user_ptr<void> user, vsize_t length)
{
    return (Write ? copyin_now(user, data, length) : copyout_now(data, user, length)) == 0;
}
