/*
 * What a page fault, a switch of address spaces and a TLB miss cost here, in cycles; the
 * figures that count come from the image `quarix-RI120-bench`.
 */
#include "arch/mips/mmu/tlb.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/test/ktest.h"
#include "kern/thread/head.h"
#include "machine/cpu_counter.h"
#include "uvm/map/map.h"
#include "uvm/pmap/impl.h"
#include <initializer_list>

static constexpr unsigned ROUNDS = 1024;
static constexpr unsigned MAPPED = 16; /* what every TLB has room for */
static constexpr vaddr_t VA = 0x10000000;

template <class Operation>
static void measure(const char *what, Operation operation)
{
    std::uint32_t start = cpu_counter32();
    for (unsigned i = 0; i < ROUNDS; i++)
        operation(VA + i % MAPPED * PAGE_SIZE);
    std::uint32_t counts = cpu_counter32() - start;
    printf("%s: %u cycles\n", what, counts * CYCLES_PER_COUNT / ROUNDS);
}

/* Pages that were not used since the TLB was emptied; the load itself is a small part of it. */
static void measure_refill()
{
    std::uint32_t counts = 0;

    for (unsigned i = 0; i < ROUNDS; i += MAPPED) {
        tlb_invalidate_all();
        std::uint32_t start = cpu_counter32();
        for (vaddr_t va = VA; va < VA + MAPPED * PAGE_SIZE; va += PAGE_SIZE)
            *reinterpret_cast<volatile int *>(va);
        counts += cpu_counter32() - start;
    }
    printf("load with a TLB refill: %u cycles\n", counts * CYCLES_PER_COUNT / ROUNDS);
}

KTEST(mappings)
{
    static constinit vmspace space = {};
    proc *p = curproc();
    vmspace *own = p->p_vmspace;
    pmap *map = pmap_create(), *other = pmap_create();
    vm_page *pg = uvm_pagealloc(nullptr, 0, nullptr, PGA_ZERO);
    uvm_paddr_t pa = uvm_vm_page_to_phys(pg);

    kpreempt_disable();
    space.vm_map_.pmap = map;
    p->p_vmspace = &space;
    pmap_activate(curlwp);
    for (const char *name : {"enter and remove", "the same with a page that others map"}) {
        measure(name, [=](vaddr_t va) {
            pmap_enter(map, va, pa, VM_PROT_READ, VM_PROT_READ);
            pmap_remove(map, va, va + PAGE_SIZE);
        });
        pmap_enter(other, VA, pa, VM_PROT_READ, 0);
    }
    measure("kenter and kremove", [=](vaddr_t) {
        vaddr_t va = pmap_limits.virtual_end - PAGE_SIZE;
        pmap_kenter_pa(va, pa, VM_PROT_READ, 0);
        pmap_kremove(va, PAGE_SIZE);
    });
    for (vaddr_t va = VA; va < VA + MAPPED * PAGE_SIZE; va += PAGE_SIZE)
        pmap_enter(map, va, pa, VM_PROT_READ, 0);
    measure_refill();
    measure("deactivate and activate", [](vaddr_t) {
        pmap_deactivate(curlwp);
        pmap_activate(curlwp);
    });
    pmap_deactivate(curlwp);
    p->p_vmspace = own;
    kpreempt_enable();

    pmap_page_protect(pg, VM_PROT_NONE);
    uvm_pagefree(pg);
    pmap_destroy(map);
    pmap_destroy(other);
}
