/* Kernel virtual memory. Exactly one kind of memory is asked for, and named again to free it. */
#pragma once

#include "kern/alloc/vmem.h"
#include "uvm/map/map.h"

enum : uvm_flag_t {
    UVM_KMF_WIRED = 0x1,
    UVM_KMF_PAGEABLE = 0x2,
    UVM_KMF_VAONLY = 0x4,
    UVM_KMF_TYPEMASK = 0x7,
    UVM_KMF_NOSTALL = 0x8,
    UVM_KMF_ZEROED = 0x10,
    UVM_KMF_EXECUTABLE = 0x20,
    UVM_KMF_COLORMATCH = UVM_FLAG_COLORMATCH,
    UVM_KMF_TRYLOCK = UVM_FLAG_LOCKTRY,
    UVM_KMF_NOWAIT = UVM_FLAG_NOWAIT,
    UVM_KMF_WAITVA = UVM_FLAG_WAITVA,
};

extern "C" {
extern vaddr_t uvm_maxkaddr;

int kmeminit_nkmempages();
void uvm_km_bootstrap(vaddr_t start, vaddr_t end);
void uvm_km_init();
vm_map *uvm_km_suballoc(vm_map *, vaddr_t *minimum, vaddr_t *maximum, vsize_t, int flags,
                        bool fixed, vm_map *submap);
vaddr_t uvm_km_alloc(vm_map *, vsize_t, vsize_t align, uvm_flag_t);
void uvm_km_free(vm_map *, vaddr_t, vsize_t, uvm_flag_t);
int uvm_km_kmem_alloc(vmem *, vmem_size_t, unsigned flags, vmem_addr_t *);
void uvm_km_kmem_free(vmem *, vmem_addr_t, vmem_size_t);
void uvm_km_pgremove(vaddr_t start, vaddr_t end);
/*
 * Of pageable memory that is about to be written anew: what is in swap is not read back, and does
 * not matter if it cannot be.
 */
void uvm_km_drop_swapped(vaddr_t start, vsize_t size);
void uvm_km_pgremove_intrsafe(vm_map *, vaddr_t start, vaddr_t end);
void uvm_km_protect(vm_map *, vaddr_t, vsize_t, vm_prot_t);
bool uvm_km_va_starved_p();
}
