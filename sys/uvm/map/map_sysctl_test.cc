/*
 * Tests how the mappings of a process are listed through old_sysctl(), using mappings made in
 * vmspace0. Each test maps single pages with a free page after each, fetches the list with
 * list_mappings(), compares it with what was mapped and unmaps the whole range again. The size is
 * the room in the buffer on the way in and the size of the list on the way out.
 */
#include "abi/errno.h"
#include "abi/vmentry.h"
#include "kern/alloc/kmem.h"
#include "kern/sysctl/sysctl.h"
#include "kern/test/ktest.h"
#include "uvm/map/map.h"

static constexpr int ENTRIES = 5;
static constexpr vaddr_t BASE = 0x400000;

static int list_mappings(void *buffer, std::size_t *size, int element)
{
    // The last number of the path is how many bytes of each record are wanted, so a caller can ask
    // for less than a whole kinfo_vmentry.
    const int path[] = {CTL_VM, 16, 1, -1, element};
    return old_sysctl(path, 5, buffer, size, nullptr, 0, nullptr);
}

/* The kernel's own process maps nothing by itself in the range of programs. */
KTEST(mappings_are_listed_as_far_as_they_fit)
{
    static constinit kinfo_vmentry records[ENTRIES] = {};
    static constinit char bytes[2 * ENTRIES] = {};
    vm_map *map = &vmspace0.vm_map_;

    for (int i = 0; i < ENTRIES; i++) {
        // Every second page stays free, so that no two mappings can join: pages 0, 2, 4, 6 and 8
        // give five records.
        vaddr_t va = BASE + vaddr_t(2 * i) * PAGE_SIZE;
        KREQUIRE(uvm_map(map, &va, PAGE_SIZE, nullptr, UVM_UNKNOWN_OFFSET, 0,
                         UVM_MAPFLAG(VM_PROT_READ, VM_PROT_ALL, UVM_INHERIT_COPY, i % 3,
                                     UVM_FLAG_FIXED | UVM_FLAG_COW)) == 0);
    }

    std::size_t size = sizeof(records);
    KCHECK_EQ(list_mappings(records, &size, sizeof(kinfo_vmentry)), 0);
    KCHECK_EQ(size, sizeof(records));
    for (int i = 0; i < ENTRIES; i++) {
        KCHECK_EQ(records[i].kve_start, BASE + vaddr_t(2 * i) * PAGE_SIZE);
        KCHECK_EQ(records[i].kve_end, records[i].kve_start + PAGE_SIZE);
        KCHECK_EQ(records[i].kve_type, KVME_TYPE_NONE);
        KCHECK_EQ(records[i].kve_advice, i % 3);
        KCHECK_EQ(records[i].kve_max_protection, VM_PROT_ALL);
    }

    // With room for two of five the call fails but still reports the size of all five. The cleared
    // third record shows whether anything was written past the room given.
    records[2] = {};
    size = 2 * sizeof(kinfo_vmentry);
    KCHECK_EQ(list_mappings(records, &size, sizeof(kinfo_vmentry)), ENOSPC);
    KCHECK_EQ(size, sizeof(records));
    KCHECK_EQ(records[2].kve_start, 0);

    /* Memory for as many records as bytes would fit would not fit into a size. */
    size = 3807596;
    KCHECK_EQ(list_mappings(bytes, &size, 1), 0);
    KCHECK_EQ(size, ENTRIES);

    // A size of 100 holds one record of 100 bytes, 99 is a byte short of that, and the last size
    // is one byte above 10 MiB.
    static constexpr struct {
        std::size_t size;
        int element;
        int error;
    } refused[] = {
        {100, 0, EINVAL},
        {100, -1, EINVAL},
        {100, 2257, EINVAL},
        {99, 100, ENOMEM},
        {(10 << 20) + 1, 100, E2BIG},
    };
    for (const auto &each : refused) {
        size = each.size;
        KCHECK_EQ(list_mappings(bytes, &size, each.element), each.error);
    }
    uvm_unmap1(map, BASE, BASE + 2 * ENTRIES * PAGE_SIZE, 0);
}

/* The kernel's memory has no room for the records of so many. */
KTEST(a_program_with_very_many_mappings_is_described)
{
    static constexpr std::size_t MANY = 40000;
    vm_map *map = &vmspace0.vm_map_;

    for (std::size_t i = 0; i < MANY; i++) {
        vaddr_t va = BASE + vaddr_t(2 * i) * PAGE_SIZE;
        KREQUIRE(uvm_map(map, &va, PAGE_SIZE, nullptr, UVM_UNKNOWN_OFFSET, 0,
                         UVM_MAPFLAG(VM_PROT_READ, VM_PROT_ALL, UVM_INHERIT_COPY, 0,
                                     UVM_FLAG_FIXED | UVM_FLAG_COW)) == 0);
    }

    /* Of each record, only where the mapping starts. */
    auto *starts = kmem_zalloc_array<std::uint64_t>(MANY);
    // The matching addresses are counted in `right`, so that one check covers all 40000.
    std::size_t size = MANY * sizeof(*starts), right = 0;
    KCHECK_EQ(list_mappings(starts, &size, sizeof(*starts)), 0);
    KCHECK_EQ(size, MANY * sizeof(*starts));
    for (std::size_t i = 0; i < MANY; i++)
        right += starts[i] == BASE + 2 * i * PAGE_SIZE;
    KCHECK_EQ(right, MANY);
    kmem_free_array(starts, MANY);
    uvm_unmap1(map, BASE, BASE + 2 * MANY * PAGE_SIZE, 0);
}
