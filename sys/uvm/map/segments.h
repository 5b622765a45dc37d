/*
 * The memory of a process in pieces, as core files have them: a piece has one protection, and at
 * its end there may be memory without contents of its own.
 */
#pragma once

#include "kern/base/vm_param.h"

struct proc;

inline constexpr int UVM_COREDUMP_STACK = 0x1;

struct uvm_coredump_state {
    void *cookie;
    vaddr_t start;
    vaddr_t realend; /* from here on there is nothing to be written */
    vaddr_t end;
    vm_prot_t prot;
    int flags;
};

extern "C" {
/*
 * Call the function for each piece, without any lock, until one call returns anything but 0, which
 * is the result. The map may change in between.
 */
int uvm_coredump_walkmap(proc *, int (*)(uvm_coredump_state *), void *cookie);
int uvm_coredump_count_segs(proc *);
}
