/*
 * The processor's caches: their geometry, and the operations that keep them coherent.
 *
 * Nothing in the hardware keeps the instruction cache in step with stores, or the data cache
 * with devices. A range is given by address, or by index when the memory may be mapped
 * somewhere else at the moment: then every line that could hold it is touched.
 */
#pragma once

#include "abi/types.h"

struct mips_cache_info {
    std::uint32_t mci_picache_size;
    std::uint32_t mci_picache_line_size;
    std::uint32_t mci_picache_ways;
    std::uint32_t mci_picache_way_size;
    std::uint32_t mci_picache_way_mask;
    bool mci_picache_vivt; /* looked up and tagged by virtual address */

    std::uint32_t mci_pdcache_size;
    std::uint32_t mci_pdcache_line_size;
    std::uint32_t mci_pdcache_ways;
    std::uint32_t mci_pdcache_way_size;
    std::uint32_t mci_pdcache_way_mask;
    bool mci_pdcache_write_through;
    bool mci_pcache_unified;

    std::uint32_t mci_sicache_size;
    std::uint32_t mci_sicache_line_size;
    std::uint32_t mci_sicache_ways;
    std::uint32_t mci_sicache_way_size;
    std::uint32_t mci_sicache_way_mask;
    std::uint32_t mci_sdcache_size;
    std::uint32_t mci_sdcache_line_size;
    std::uint32_t mci_sdcache_ways;
    std::uint32_t mci_sdcache_way_size;
    std::uint32_t mci_sdcache_way_mask;
    bool mci_sdcache_write_through;
    bool mci_scache_unified;

    std::uint32_t mci_tcache_size;
    std::uint32_t mci_tcache_line_size;
    std::uint32_t mci_tcache_ways;
    std::uint32_t mci_tcache_way_size;
    std::uint32_t mci_tcache_way_mask;
    bool mci_tcache_write_through;

    std::uint32_t mci_dcache_align; /* largest data line: what a DMA buffer must not share */
    std::uint32_t mci_dcache_align_mask;
    std::uint32_t mci_cache_prefer_mask;

    /* Address bits above the page offset that select a line: one page, several places. */
    std::uint32_t mci_cache_alias_mask;
    std::uint32_t mci_icache_alias_mask;
    bool mci_cache_virtual_alias;
    bool mci_icache_virtual_alias;
};

using cache_op = void (*)();
using cache_range_op = void (*)(vaddr_t, vsize_t);

struct mips_cache_ops {
    cache_op icache_sync_all;
    cache_range_op icache_sync_range;
    cache_range_op icache_sync_range_index;

    cache_op pdcache_wbinv_all;
    cache_range_op pdcache_wbinv_range;
    cache_range_op pdcache_wbinv_range_index;
    cache_range_op pdcache_inv_range;
    cache_range_op pdcache_wb_range;

    /* Steps of the operations above. */
    cache_range_op intern_icache_sync_range_index;
    cache_range_op intern_icache_sync_range;
    cache_op intern_pdcache_sync_all;
    cache_range_op intern_pdcache_sync_range_index;
    cache_range_op intern_pdcache_sync_range;
    cache_range_op intern_pdcache_wbinv_range_index;

    /* Null where there is no second-level cache. */
    cache_op sdcache_wbinv_all;
    cache_range_op sdcache_wbinv_range;
    cache_range_op sdcache_wbinv_range_index;
    cache_range_op sdcache_inv_range;
    cache_range_op sdcache_wb_range;
    cache_op intern_sdcache_sync_all;
    cache_range_op intern_sdcache_sync_range_index;
    cache_range_op intern_sdcache_sync_range;
    cache_range_op intern_sdcache_wbinv_range_index;
};

extern "C" {
extern struct mips_cache_info mips_cache_info;
extern struct mips_cache_ops mips_cache_ops;

void mips_config_cache();
void mips_dcache_compute_align();

/* Operations for a second-level cache, which none of the boards has. */
void mipsNN_sdcache_wbinv_all();
void mipsNN_sdcache_wbinv_range_index(vaddr_t, vsize_t);
}
