/* Memory before memory management: whole pages, never given back. */
#include "kern/base/assert.h"
#include "uvm/page/page.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"
#include <bit>

// Settles the page size and takes kernel memory from the pmap in whole pages. The free address
// range is asked for once and kept in two statics, whose bounds pmap_steal_memory may move with an
// allocation.
constinit struct uvmexp uvmexp = {};
constinit struct uvm uvm = {};

void uvm_setpagesize()
{
    if (uvmexp.pagesize == 0)
        uvmexp.pagesize = PAGE_SIZE;
    // A page size of 4096 gives the mask 0xfff and the shift 12.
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

/* Free kernel addresses; taking memory may use some of them up. */
static constinit vaddr_t kernel_start = 0;
static constinit vaddr_t kernel_end = 0;

void uvm_pageboot_range(vaddr_t *start, vaddr_t *end)
{
    // Zero marks a range that has not been asked for yet.
    if (kernel_end == 0) {
        pmap_virtual_space(&kernel_start, &kernel_end);
        kernel_start = round_page(kernel_start);
        kernel_end = trunc_page(kernel_end);
    }
    *start = round_page(kernel_start);
    *end = trunc_page(kernel_end);
}

vaddr_t uvm_pageboot_alloc(vsize_t size)
{
    vaddr_t start, end;

    // Fills the two statics before their addresses are passed on below.
    uvm_pageboot_range(&start, &end);
    size = round_page(size);
    uvmexp.bootpages += int(atop(size));
    return pmap_steal_memory(size, &kernel_start, &kernel_end);
}
