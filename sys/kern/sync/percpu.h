/*
 * Per-CPU storage: every CPU has its own copy of a small object, used without a lock while
 * the thread keeps its CPU. An object is an offset into one block that each CPU has; when
 * the offsets run out, the blocks are replaced by larger ones.
 */
#pragma once

#include "kern/cpu/info.h"
#include "kern/sched/preempt.h"
#include "kern/sync/rwlock.h"
#include "lib/libkern/list.h"
#include <cstddef>

using percpu_callback = void (*)(void *copy, void *argument, cpu_info *);

struct percpu {
    unsigned pc_offset;
    std::size_t pc_size;
    percpu_callback pc_ctor;
    percpu_callback pc_dtor;
    void *pc_cookie;
    list_link<percpu> pc_list; /* all that have a constructor */
};

static_assert(sizeof(percpu) == 28);

extern "C" {
void percpu_init();
void percpu_init_cpu(cpu_info *);

percpu *percpu_alloc(std::size_t size); /* zeroed; sleeps, never fails */
percpu *percpu_create(std::size_t size, percpu_callback constructor, percpu_callback destructor,
                      void *cookie);
void percpu_free(percpu *, std::size_t size);

/* Other CPUs' copies, between enter and exit only, or without preemption: then they do not move. */
extern krwlock percpu_swap_lock;
void percpu_traverse_enter() ACQUIRES_SHARED(percpu_swap_lock);
void percpu_traverse_exit() RELEASES_SHARED(percpu_swap_lock);
void *percpu_getptr_remote(percpu *, cpu_info *);
void percpu_foreach(percpu *, percpu_callback, void *argument);

/* The same, but on each CPU itself. */
void percpu_foreach_xcall(percpu *, unsigned xcall_flags, percpu_callback, void *argument);
}

/* This CPU's copy, for a scope with `interrupts_off`. */
inline void *percpu_here(const percpu *pc)
{
    return static_cast<char *>(curcpu()->ci_data.cpu_percpu.pcc_data) + pc->pc_offset;
}

/*
 * The same for a thread, which is not preempted until it gives the copy back. The storage is
 * replaced by a cross call in a thread of this CPU, which cannot run meanwhile.
 */
inline void *percpu_getref(percpu *pc)
{
    kpreempt_disable();
    return percpu_here(pc);
}
inline void percpu_putref(percpu *)
{
    kpreempt_enable();
}
