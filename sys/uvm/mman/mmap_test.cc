#include "abi/mman.h"
#include "kern/process/limits/limits.h"
#include "kern/test/processes.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "uvm/mman/mmap.h"
#include "uvm/pmap/pmap.h"

static int map_anon(vaddr_t *address, vsize_t length)
{
    return uvm_mmap_anon(curproc(), address, length);
}

KTEST(the_kernel_maps_memory_into_a_program)
{
    run_process([] {
        vaddr_t first = 0, second = 0, nothing = 0;
        std::uint32_t word = 1;

        KCHECK_EQ(map_anon(&nothing, 0), 0);
        KCHECK_EQ(nothing, 0u);
        KCHECK_EQ(map_anon(&first, 5), 0);
        KCHECK_EQ(map_anon(&second, PAGE_SIZE + 1), 0);
        KCHECK(first >= second + 2 * PAGE_SIZE || second >= first + PAGE_SIZE);
        KCHECK_EQ(copyin(user_ptr<std::uint32_t>(second + PAGE_SIZE), &word), 0);
        KCHECK_EQ(word, 0u);

        /* At an address of the caller's choosing it takes the place of what was there. */
        KCHECK_EQ(copyout(7, user_ptr<std::uint32_t>(first)), 0);
        const vaddr_t same = first;
        KCHECK_EQ(map_anon(&first, PAGE_SIZE), 0);
        KCHECK_EQ(first, same);
        KCHECK_EQ(copyin(user_ptr<std::uint32_t>(first), &word), 0);
        KCHECK_EQ(word, 0u);
    });
}

KTEST(mapped_memory_keeps_to_the_limits)
{
    run_process([] {
        vm_map *map = &curproc()->p_vmspace->vm_map_;
        lim_privatise(curproc());
        rlimit *limits = curproc()->p_limit->pl_rlimit;
        vaddr_t address = 0;

        limits[RLIMIT_AS].rlim_cur = map->size + 2 * PAGE_SIZE;
        KCHECK_EQ(map_anon(&address, 3 * PAGE_SIZE), ENOMEM);
        KCHECK_EQ(map_anon(&address, vsize_t(-1)), ENOMEM);
        address = 0;
        KCHECK_EQ(map_anon(&address, 2 * PAGE_SIZE), 0);

        /* All new memory is to stay in memory, as far as that is allowed. */
        limits[RLIMIT_AS].rlim_cur = RLIM_INFINITY;
        KCHECK_EQ(uvm_map_pageable_all(map, MCL_FUTURE, 0), 0);
        const vsize_t size = map->size;
        const int wired = pmap_wired_count(map->pmap);
        limits[RLIMIT_MEMLOCK].rlim_cur = ptoa(wired + 2);
        address = 0;
        KCHECK_EQ(map_anon(&address, 3 * PAGE_SIZE), ENOMEM);
        KCHECK_EQ(map->size, size);
        address = 0;
        KCHECK_EQ(map_anon(&address, 2 * PAGE_SIZE), 0);
        KCHECK_EQ(pmap_wired_count(map->pmap), wired + 2);

        limits[RLIMIT_MEMLOCK].rlim_cur = 0;
        address = 0;
        KCHECK_EQ(map_anon(&address, PAGE_SIZE), ENOMEM);
    });
}
