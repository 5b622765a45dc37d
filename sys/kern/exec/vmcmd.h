/*
 * What a new address space will hold, as a list of commands. A program format describes a
 * file with them while the old program still runs; they are carried out, in order, once the
 * new space is there.
 */
#pragma once

#include "kern/base/vm_param.h"

struct evcnt;
struct lwp;
struct vnode;

struct vmcmd {
    int (*ev_proc)(lwp *, vmcmd *); /* carries it out */
    vsize_t ev_len;
    vaddr_t ev_addr;
    vnode *ev_vp; /* with a reference, or null */
    std::uint32_t ev_offset;
    vm_prot_t ev_prot;
    unsigned ev_flags;
};

enum : unsigned {
    VMCMD_RELATIVE = 0x1, /* the address counts from that of the last VMCMD_BASE */
    VMCMD_BASE = 0x2,
    VMCMD_FIXED = 0x4,
    VMCMD_STACK = 0x8, /* a part of the stack */
};

struct vmcmd_set {
    unsigned evs_cnt; /* room */
    unsigned evs_used;
    vmcmd *evs_cmds;
};

extern "C" {
extern evcnt vmcmd_ev_calls, vmcmd_ev_extends, vmcmd_ev_kills;

/* Sleeps for memory; never fails. Takes a reference of its own to the vnode. */
void new_vmcmd(vmcmd_set *, const vmcmd &);
void vmcmdset_extend(vmcmd_set *);
void kill_vmcmds(vmcmd_set *);

/* The commands. Lengths of 0 are nothing to do. */
int vmcmd_map_pagedvn(lwp *, vmcmd *); /* pages of a file, read when they are touched */
int vmcmd_map_readvn(lwp *, vmcmd *);  /* a copy of a piece of a file, in memory of its own */
int vmcmd_readvn(lwp *, vmcmd *);      /* the same into memory that is there already */
int vmcmd_map_zero(lwp *, vmcmd *);
}
