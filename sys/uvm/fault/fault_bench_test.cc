/*
 * What page faults cost, in cycles, without the exception around them, and finding a page; the
 * figures that count come from the image `quarix-RI120-bench`.
 */
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/user_memory.h"
#include "machine/cpu_counter.h"
#include "uvm/object/aobj.h"
#include <array>

static constexpr unsigned PAGES = 512;
static constexpr vaddr_t BASE = 0x10000000;

static unsigned cycles_since(std::uint32_t start)
{
    // The unsigned difference stays right when the counter wraps once in between, so a measured
    // stretch has to be shorter than one full round of it.
    return (cpu_counter32() - start) * CYCLES_PER_COUNT;
}

/* On average, for a fault on every page. */
static unsigned fault_all(vmspace *vm, vm_prot_t access)
{
    const std::uint32_t start = cpu_counter32();
    for (unsigned i = 0; i < PAGES; i++)
        if (uvm_fault_internal(&vm->vm_map_, BASE + i * PAGE_SIZE, access, 0) != 0)
            panic("no page at %#x", unsigned(BASE + i * PAGE_SIZE));
    return cycles_since(start) / PAGES;
}

KTEST(page_faults)
{
    // Each round overwrites these, so what is printed comes from the second one.
    unsigned zero = 0, fork = 0, read = 0, copy = 0, own = 0, end = 0;

    /* The second time all allocators have what is needed. */
    for (int round = 0; round < 2; round++) {
        vmspace *parent = uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
        vaddr_t va = BASE;
        KREQUIRE(uvm_map(&parent->vm_map_, &va, PAGES * PAGE_SIZE, nullptr, UVM_UNKNOWN_OFFSET, 0,
                         UVM_MAPFLAG(VM_PROT_READ | VM_PROT_WRITE, VM_PROT_ALL, UVM_INHERIT_COPY,
                                     UVM_ADVICE_NORMAL, UVM_FLAG_FIXED | UVM_FLAG_COW)) == 0);
        // The order of the steps makes the figures: nothing is there at first, so these writes
        // create the pages that the fork then shares. The child has to read before it writes, or
        // there would be no shared pages left to read.
        zero = fault_all(parent, VM_PROT_WRITE);
        std::uint32_t start = cpu_counter32();
        vmspace *child = uvmspace_fork(parent);
        fork = cycles_since(start);
        read = fault_all(child, VM_PROT_READ);
        copy = fault_all(child, VM_PROT_WRITE);
        start = cpu_counter32();
        uvmspace_free(child);
        end = cycles_since(start);
        // With the child gone the parent shares its pages with nobody, so this is the price of a
        // write fault without a copy.
        own = fault_all(parent, VM_PROT_WRITE);
        uvmspace_free(parent);
    }
    printf("zero-filled page: %u cycles\n", zero);
    printf("read of a page after fork: %u cycles\n", read);
    printf("write to a page after fork: %u cycles, %u when the child is gone\n", copy, own);
    printf("fork of %u pages: %u cycles; end of the child: %u\n", PAGES, fork, end);
}

KTEST(page_lookups)
{
    uvm_object *object = uao_create(PAGES * PAGE_SIZE, 0);
    std::array<vm_page *, PAGES / 8> pages;
    unsigned found = 0;

    // Held for writing from the first allocation to the last free, and released before the object
    // is given up.
    rw_enter(object->vmobjlock, RW_WRITER);
    for (unsigned i = 0; i < pages.size(); i++)
        pages[i] = uvm_pagealloc(object, ptoa(i * 8), nullptr, 0);
    // Only offsets 0, 8, 16 and so on have a page, so 64 of these 512 look-ups find one and the
    // average is mostly that of a miss.
    std::uint32_t start = cpu_counter32();
    for (unsigned i = 0; i < PAGES; i++)
        found += uvm_pagelookup(object, ptoa(i)) != nullptr;
    const unsigned by_offset = cycles_since(start) / PAGES;
    start = cpu_counter32();
    for (unsigned i = 0; i < PAGES; i++) {
        vm_page *pg = pages[i % pages.size()];
        found += uvm_phys_to_vm_page(uvm_vm_page_to_phys(pg)) == pg;
    }
    const unsigned by_address = cycles_since(start) / PAGES;
    // 64 hits by offset and 512 by address make 576.
    KCHECK_EQ(found, pages.size() + PAGES);
    for (vm_page *pg : pages)
        uvm_pagefree(pg);
    rw_exit(object->vmobjlock);
    uao_detach(object);
    printf("page of an object: %u cycles; page at a physical address: %u\n", by_offset, by_address);
}
