#include "uvm/pager/resident.h"

/*
 * One that is only being written back stays what it is while its object is locked. What is changed
 * before the transfer has ended is written once more; but a page that is to be freed then must not
 * change.
 */
bool uvm_page_is_usable(vm_page *pg, bool write)
{
    const unsigned others = PG_FAKE | PG_RELEASED | PG_PAGEOUT | (write ? unsigned{PG_RDONLY} : 0);
    return !(pg->flags & others) && pg->mdpage.mdpg_attrs & VM_PAGEMD_DIRECT &&
           uvm_obj_page_writeback_p(pg);
}
