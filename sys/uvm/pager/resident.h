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

extern "C" {
/* A page that is not ready at first sight: may it be used all the same? */
bool uvm_page_is_usable(vm_page *, bool write);
}

/*
 * Code that was run is written through a mapping: that is how the instruction cache gets to know.
 */
template <bool Write>
inline bool is_page_ready(vm_page *pg)
{
    constexpr unsigned busy = PG_BUSY | PG_FAKE | (Write ? unsigned{PG_RDONLY} : 0);
    const unsigned attributes = pg->mdpage.mdpg_attrs;
    if (((pg->flags & busy) | (~attributes & VM_PAGEMD_DIRECT)) && !uvm_page_is_usable(pg, Write))
        return false;
    pg->mdpage.mdpg_attrs = attributes | VM_PAGEMD_REFERENCED;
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

/* How much of it lies in that page. */
inline vsize_t length_in_page(voff_t offset, vsize_t length)
{
    return min(length, PAGE_SIZE - (vsize_t(offset) & PAGE_MASK));
}

/* The page's bytes from that offset on. */
inline char *resident_data(const vm_page *pg, voff_t offset)
{
    const vaddr_t page = pmap_md_direct_address(uvm_vm_page_to_phys(pg));
    return reinterpret_cast<char *>(page + (vsize_t(offset) & PAGE_MASK));
}

/* From that offset on. False: a part of it may have been moved. */
template <bool Write>
inline bool move_resident(const vm_page *pg, voff_t offset, user_ptr<void> user, vsize_t length)
{
    char *data = resident_data(pg, offset);
    return (Write ? copyin_file_now(user, data, length) : copyout_file_now(data, user, length)) ==
           0;
}
