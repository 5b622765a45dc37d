/*
 * What page faults cost, in cycles, without the exception around them; the figures that count
 * come from the image `quarix-RI120-bench`.
 */
#include "kern/print/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/user_memory.h"
#include "machine/cpu_counter.h"

static constexpr unsigned PAGES = 512;
static constexpr vaddr_t BASE = 0x10000000;

// Takes one fault on each of the pages and prints the average, the loop's own cost included.
static void measure(const char *what, vmspace *vm, vm_prot_t access)
{
    const std::uint32_t start = cpu_counter32();
    for (unsigned i = 0; i < PAGES; i++)
        KREQUIRE(uvm_fault_internal(&vm->vm_map_, BASE + i * PAGE_SIZE, access, 0) == 0);
    // Unsigned subtraction stays right if the counter wraps around once in between.
    const std::uint32_t counts = cpu_counter32() - start;
    printf("%s: %u cycles\n", what, counts * CYCLES_PER_COUNT / PAGES);
}

// The order matters, as each step prepares the next: the first writes give the parent its pages,
// the fork shares them, and the child reads them before its writes make copies. Once the child is
// freed, the parent writes to pages that it shares with nobody.
KTEST(page_faults)
{
    vmspace *parent = uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
    vaddr_t start = BASE;
    KREQUIRE(uvm_map(&parent->vm_map_, &start, PAGES * PAGE_SIZE, nullptr, UVM_UNKNOWN_OFFSET, 0,
                     UVM_MAPFLAG(VM_PROT_READ | VM_PROT_WRITE, VM_PROT_ALL, UVM_INHERIT_COPY,
                                 UVM_ADVICE_NORMAL, UVM_FLAG_FIXED | UVM_FLAG_COW)) == 0);
    measure("zero-filled page", parent, VM_PROT_WRITE);

    const std::uint32_t fork_start = cpu_counter32();
    vmspace *child = uvmspace_fork(parent);
    const std::uint32_t counts = cpu_counter32() - fork_start;
    printf("fork of %u pages: %u cycles\n", PAGES, counts * CYCLES_PER_COUNT);

    measure("read of a shared page", child, VM_PROT_READ);
    measure("copied page", child, VM_PROT_WRITE);
    uvmspace_free(child);
    measure("page of its own again", parent, VM_PROT_WRITE);
    uvmspace_free(parent);
}
