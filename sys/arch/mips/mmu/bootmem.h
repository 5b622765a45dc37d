/* Handing physical memory over at boot: what the board has, and what is taken from it first. */
#pragma once

#include "abi/types.h"

struct phys_ram_seg_t {
    std::uint64_t start;
    std::uint64_t size;
};

inline constexpr int VM_PHYSSEG_CLUSTERS = 32;

/* Memory below `mf_end` that goes to a free list of its own. */
struct mips_page_freelist {
    std::uint64_t mf_start;
    std::uint64_t mf_end;
    int mf_list;
};

extern "C" {
extern phys_ram_seg_t mem_clusters[VM_PHYSSEG_CLUSTERS];
extern int mem_cluster_cnt;
extern int mips_poolpage_vmfreelist; /* where directly mapped pages come from */

/* Give all clusters to virtual memory, except for the kernel's own pages and page 0. */
void mips_page_physload(vaddr_t kernel_start, vaddr_t kernel_end, const phys_ram_seg_t *, int count,
                        const mips_page_freelist *, int nfreelists);

void mips_init_lwp0_uarea();
}
