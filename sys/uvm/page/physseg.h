/*
 * Segments of physical memory, sorted by address. At boot they are loaded, and shrink where
 * pages are taken from them; once their pages have descriptors they stay as they are.
 *
 * Ranges are in page frames. A handle is an index; one past the last is no segment.
 */
#pragma once

#include "kern/base/vm_param.h"

struct extent;
struct vm_page;

using uvm_physseg_t = int;
inline constexpr uvm_physseg_t UVM_PHYSSEG_TYPE_INVALID = -1;
inline constexpr int VM_PHYSSEG_MAX = 32;

/* Free lists, for memory that not every device or window reaches. */
enum : int {
    VM_FREELIST_DEFAULT = 0,
    VM_FREELIST_FIRST512M = 2,
    VM_FREELIST_FIRST4G = 3,
    VM_NFREELIST = 16,
};

struct uvm_physseg {
    uvm_pfn_t start;
    uvm_pfn_t end;
    vm_page *pgs;          /* descriptors; null until memory management starts */
    uvm_pfn_t avail_start; /* pages outside these two were taken at boot */
    uvm_pfn_t avail_end;
    extent *ext; /* manages the block of descriptors that `pgs` is part of */
    int free_list;
    std::size_t start_hint;
};

extern "C" {
extern uvm_physseg vm_physmem[VM_PHYSSEG_MAX];
extern int vm_nphysseg;

void uvm_physseg_init();
void uvm_page_physload(uvm_pfn_t start, uvm_pfn_t end, uvm_pfn_t avail_start, uvm_pfn_t avail_end,
                       int free_list);
bool uvm_physseg_plug(uvm_pfn_t, std::size_t pages, uvm_physseg_t *);
bool uvm_physseg_unplug(uvm_pfn_t, std::size_t pages);
bool uvm_page_physunload(uvm_physseg_t, int free_list, uvm_paddr_t *);
bool uvm_page_physunload_force(uvm_physseg_t, int free_list, uvm_paddr_t *);

uvm_physseg_t uvm_physseg_find(uvm_pfn_t, std::size_t *offset);
uvm_physseg_t uvm_physseg_get_first();
uvm_physseg_t uvm_physseg_get_last();
uvm_physseg_t uvm_physseg_get_next(uvm_physseg_t);
uvm_physseg_t uvm_physseg_get_prev(uvm_physseg_t);
bool uvm_physseg_valid_p(uvm_physseg_t);

/* All ones when there is no such segment. */
uvm_pfn_t uvm_physseg_get_start(uvm_physseg_t);
uvm_pfn_t uvm_physseg_get_end(uvm_physseg_t);
uvm_pfn_t uvm_physseg_get_avail_start(uvm_physseg_t);
uvm_pfn_t uvm_physseg_get_avail_end(uvm_physseg_t);
uvm_pfn_t uvm_physseg_get_highest_frame();

vm_page *uvm_physseg_get_pg(uvm_physseg_t, std::size_t index);
int uvm_physseg_get_free_list(uvm_physseg_t);
std::size_t uvm_physseg_get_start_hint(uvm_physseg_t);
bool uvm_physseg_set_start_hint(uvm_physseg_t, std::size_t);

/* Descriptors, while memory management starts. */
void uvm_physseg_seg_chomp_slab(uvm_physseg_t, vm_page *, std::size_t count);
vm_page *uvm_physseg_seg_alloc_from_slab(uvm_physseg_t, std::size_t count);
void uvm_physseg_init_seg(uvm_physseg_t, vm_page *);
}
