/* Virtual memory as a whole: its state, its limits and what it keeps for each CPU. */
#pragma once

#include "abi/uvmexp.h"
#include "kern/entropy/rndsource.h"
#include "machine/atomic.h"
#include "uvm/page/physseg.h"

struct cpu_info;
struct lwp;
struct pgfl_bucket;
struct vm_page;

inline constexpr unsigned PGFL_MAX_BUCKETS = 8;

struct uvm {
    pgfl_bucket *page_free[VM_NFREELIST][PGFL_MAX_BUCKETS];
    unsigned bucketcount;
    bool page_init_done; /* pages have descriptors; the segments of memory are final */
    int pagedaemon;      /* its address is what the page daemon sleeps on */
    lwp *pagedaemon_lwp;
};

inline constexpr unsigned PDQ_SIZE = 128;

/* For each CPU; touched by that CPU with preemption off. */
struct uvm_cpu {
    unsigned next_color; /* the colour to try first */
    unsigned bucket;     /* the one of each free list to take pages from */
    rndsource rs;
    unsigned fault_samples; /* faults since one was told to it */

    /* Pages whose requests the replacement policy has yet to carry out, newest last. */
    vm_page *pdq[PDQ_SIZE];
    unsigned pdqcount;
    unsigned pdqtime; /* tick when it was last seen empty */
};

/* For numbers in `uvmexp` that several threads may change at once. */
inline void uvmexp_add(int *counter, int delta)
{
    atomic_add_int(reinterpret_cast<volatile unsigned *>(counter), delta);
}

extern "C" {
extern struct uvmexp uvmexp;
extern struct uvm uvm;

extern int maxslp; /* seconds; who sleeps longer counts as asleep for long */

extern int user_va0_disable; /* programs get no page at address 0 */

/* Never mapped, below the main stack and below those of other threads; in bytes. */
extern unsigned user_stack_guard_size;
extern unsigned user_thread_stack_guard_size;

void uvm_init();
void uvm_cpu_attach(cpu_info *);
}
