/*
 * Clearing free pages while the CPU has nothing else to do.
 *
 * Most pages that programs ask for must hold zeroes, and to clear one costs as much as all else
 * about a fault. The cleared ones carry PG_ZERO on their free list. There they stand in front,
 * until others are freed.
 */
#include "kern/base/assert.h"
#include "kern/sched/preempt.h"
#include "uvm/page/pgfl.h"
#include "uvm/pmap/pmap.h"

/* As many of each colour. */
static constexpr int CLEARED_IN_FRONT = 32;

/* The first page that is not cleared yet, off its list; null when there are enough. */
static vm_page *take_uncleared(pgfl_bucket *pgb, unsigned bucket, unsigned color)
{
    mutex_spin_guard guard(uvm_freelist_locks[bucket].lock);

    if (pgb->pgb_nfree <= unsigned(uvmexp.resv_kernel))
        return nullptr;
    int cleared = 0;
    for (vm_page &pg : pgb->pgb_colors[color]) {
        if (!(pg.flags & PG_ZERO)) {
            uvm_pgfl_take(pgb, &pg, PG_BUSY);
            return &pg;
        }
        if (++cleared == CLEARED_IN_FRONT)
            break;
    }
    return nullptr;
}

bool uvm_page_clear_one(const uvm_cpu *ucpu)
{
    KASSERT(kpreempt_disabled());
    for (int free_list = 0; free_list < VM_NFREELIST; free_list++) {
        pgfl_bucket *pgb = uvm.page_free[free_list][ucpu->bucket];
        for (unsigned color = 0; color <= unsigned(uvmexp.colormask); color++) {
            vm_page *pg = take_uncleared(pgb, ucpu->bucket, color);
            if (!pg)
                continue;
            pmap_zero_page(uvm_vm_page_to_phys(pg));
            mutex_spin_guard guard(uvm_freelist_locks[ucpu->bucket].lock);
            uvm_pgfl_put(pgb, pg, PG_FREE | PG_ZERO);
            return true;
        }
    }
    return false;
}
