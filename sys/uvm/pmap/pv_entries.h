/* For tests: how many records of mappings are in use, beside those that are part of a page. */
#pragma once

#include "kern/alloc/pool.h"
#include "uvm/pmap/impl.h"

inline unsigned pv_entries_out()
{
    pool_cache_invalidate(&pmap_pv_cache);
    return pmap_pv_cache.pc_pool.pr_nout;
}
