/*
 * The lists of free pages: for every free list and bucket, one list a colour.
 *
 * All buckets of one number share a spin lock. Under it a page leaves or enters its list,
 * and its flags are exactly PG_FREE while it is on one, or PG_FREE and PG_ZERO if it holds
 * nothing but zeroes. Where several locks are taken, it is in ascending order.
 */
#pragma once

#include "kern/cpu/count.h"
#include "kern/sync/sleepq.h"
#include "uvm/page/page.h"
#include "uvm/uvm.h"

struct pgfl_bucket {
    std::size_t pgb_nfree;
    list<vm_page, &vm_page::freeq> pgb_colors[];
};

extern "C" {
extern padded_mutex uvm_freelist_locks[PGFL_MAX_BUCKETS];

std::size_t uvm_pgfl_bucket_size(unsigned ncolors); /* so that buckets share no cache line */
}

inline pgfl_bucket *uvm_page_get_pgfl(const vm_page *pg)
{
    return uvm.page_free[uvm_page_get_freelist(pg)][uvm_page_get_bucket(pg)];
}

inline unsigned VM_PGCOLOR(const vm_page *pg)
{
    return unsigned(atop(pg->phys_addr)) & uvmexp.colormask;
}

/* A free page leaves its list, whose lock is held. */
inline void uvm_pgfl_take(pgfl_bucket *pgb, vm_page *pg, unsigned flags)
{
    KASSERT((pg->flags & ~PG_ZERO) == PG_FREE);
    list<vm_page, &vm_page::freeq>::remove(pg);
    pg->flags = flags;
    pgb->pgb_nfree--;
    cpu_count_bound(CPU_COUNT_FREEPAGES, -1);
}

inline void uvm_pgfl_put(pgfl_bucket *pgb, vm_page *pg, unsigned flags)
{
    pg->flags = flags;
    pgb->pgb_colors[VM_PGCOLOR(pg)].push_front(pg);
    pgb->pgb_nfree++;
    cpu_count_bound(CPU_COUNT_FREEPAGES, 1);
}
