/* Mappings in the form in which programs ask for them, also for the kernel on their behalf. */
#pragma once

#include "kern/base/user_ptr.h"
#include "uvm/map/map.h"

/* What to map. A null object stands for memory of its own; a reference to any other is given. */
struct uvm_mmap_request {
    vsize_t size; /* whole pages */
    vm_prot_t prot;
    vm_prot_t maxprot;
    int flags; /* MAP_* */
    int advice;
    uvm_object *uobj;
    voff_t foff;
    std::uint64_t locklimit; /* bytes that the process may keep in memory */
};

struct uvm_mremap_request {
    vm_map *oldmap;
    vaddr_t oldva;
    vsize_t oldsize;
    vm_map *newmap;
    vsize_t newsize;
    proc *newproc; /* whose map the new one is */
    int flags;     /* MAP_FIXED, MAP_DUPLICATE, an alignment */
};

extern "C" {
/* EINVAL, ENOMEM, EACCES. The address is a hint, or with MAP_FIXED the place. */
int uvm_mmap(vm_map *, vaddr_t *address, const uvm_mmap_request &);

/* Another size or place for a range; `address` is the place wanted, and then the one found. */
int uvm_mremap(const uvm_mremap_request &, vaddr_t *address);

/* Where mappings of programs go when they name no place. */
vaddr_t uvm_default_mapaddr(proc *, vaddr_t data_start, vsize_t, int topdown);

/* Private memory, or a device's, at the default address if it is 0, else exactly there. */
int uvm_mmap_anon(proc *, vaddr_t *address, vsize_t);
int uvm_mmap_dev(proc *, vaddr_t *address, vsize_t, dev_t, off_t);
}

/*
 * The alignment that MAP_* flags ask for, for an address that is fixed or not: 0 if there is
 * nothing left to see to. EINVAL, ENOMEM.
 */
int mmap_alignment(const vm_map *, int flags, vaddr_t address, vsize_t *align);

/* Whether the limit on a process's address space leaves room for so many bytes more. */
bool may_map_more(const proc *, vsize_t);

/* A range of a program's memory, in whole pages. */
struct user_range {
    vaddr_t start;
    vaddr_t end;

    vsize_t size() const { return end - start; }
};

/* False: it does not lie within the map. A length of 0 makes an empty range. */
bool find_user_range(const vm_map *, user_ptr<void>, std::uint32_t length, user_range *);
