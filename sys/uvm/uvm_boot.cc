/* Memory before memory management: whole pages, never given back. */
#include "kern/start/assert.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"
#include "uvm/uvm_page.h"
#include <bit>

constinit struct uvmexp uvmexp = {};
constinit struct uvm uvm = {};

// Keeps a size that was set before. A size of 4096, for example, gives the mask 4095 and the shift
// 12; for one that is no power of two, mask and shift would not agree, hence the panic.
void uvm_setpagesize()
{
    if (uvmexp.pagesize == 0)
        uvmexp.pagesize = PAGE_SIZE;
    uvmexp.pagemask = uvmexp.pagesize - 1;
    if (!std::has_single_bit(unsigned(uvmexp.pagesize)))
        panic("uvm_setpagesize: page size %u (%#x) not a power of two", unsigned(uvmexp.pagesize),
              unsigned(uvmexp.pagesize));
    uvmexp.pageshift = std::countr_zero(unsigned(uvmexp.pagesize));
}

void uvm_md_init()
{
    uvm_setpagesize();
}

vaddr_t uvm_pageboot_alloc(vsize_t size)
{
    static constinit vaddr_t kernel_start = 0; /* free kernel addresses */
    static constinit vaddr_t kernel_end = 0;

    // The first call fetches the range and rounds it inwards to whole pages; a `kernel_end` other
    // than 0 marks that as done.
    if (kernel_end == 0) {
        pmap_virtual_space(&kernel_start, &kernel_end);
        kernel_start = round_page(kernel_start);
        kernel_end = trunc_page(kernel_end);
    }
    size = round_page(size);
    uvmexp.bootpages += int(atop(size));
    return pmap_steal_memory(size, &kernel_start, &kernel_end);
}
