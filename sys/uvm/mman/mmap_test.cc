/*
 * Tests anonymous mappings made for a process, along with mremap and the break, against the limits
 * on address space and wired memory. Each test runs inside a process of its own and works on that
 * process's map. The steps of the limits test build on each other: sizes and limits left by one
 * step decide what the next may do.
 */
#include "abi/mman.h"
#include "kern/process/limits/limits.h"
#include "kern/test/processes.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "uvm/mman/mmap.h"
#include "uvm/mman/syscalls.h"
#include "uvm/pmap/pmap.h"

static constexpr vaddr_t DATA = 0x20000000;

static int map_anon(vaddr_t *address, vsize_t length)
{
    return uvm_mmap_anon(curproc(), address, length);
}

KTEST(the_kernel_maps_memory_into_a_program)
{
    run_process([] {
        vaddr_t first = 0, second = 0, nothing = 0;
        // Starts as 1 so that the zeros expected below can only come from copyin.
        std::uint32_t word = 1;

        KCHECK_EQ(map_anon(&nothing, 0), 0);
        KCHECK_EQ(nothing, 0u);
        KCHECK_EQ(map_anon(&first, 5), 0);
        KCHECK_EQ(map_anon(&second, PAGE_SIZE + 1), 0);
        // Five bytes take one page and PAGE_SIZE + 1 bytes take two, so the two ranges must not
        // overlap at those sizes.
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
        // The limits are changed below, so the process first gets its own copy; the pointer is
        // taken after that.
        lim_privatise(curproc());
        rlimit *limits = curproc()->p_limit->pl_rlimit;
        vaddr_t address = 0;

        /* The stack has used one of the two pages that it is given here. */
        curproc()->p_vmspace->vm_istackpages = 2;
        curproc()->p_vmspace->vm_stackpages = 1;
        // Usage counts as map size + 1 - 2 pages, so with a limit of size + 1 exactly two more
        // pages fit.
        limits[RLIMIT_AS].rlim_cur = map->size + PAGE_SIZE;
        KCHECK_EQ(map_anon(&address, 3 * PAGE_SIZE), ENOMEM);
        KCHECK_EQ(map_anon(&address, vsize_t(-1)), ENOMEM);
        // A failed call can leave the default address behind, which the next call would take as a
        // fixed place.
        address = 0;
        KCHECK_EQ(map_anon(&address, 2 * PAGE_SIZE), 0);

        /* So does memory that grows. Whoever has too much already can have less. */
        const auto resize = [&](int from, int to) {
            const sys_mremap_args args = {user_ptr<void>(address), from * PAGE_SIZE,
                                          user_ptr<void>(address), to * PAGE_SIZE, MAP_FIXED};
            register_t result;
            return sys_mremap(curlwp, &args, &result);
        };
        const auto set_end = [](int pages) {
            const sys_obreak_args args = {user_ptr<void>(DATA + ptoa(pages))};
            return sys_obreak(curlwp, &args, nullptr);
        };
        curproc()->p_vmspace->vm_dataaddr = DATA;
        curproc()->p_vmspace->vm_datapages = 0;
        KCHECK_EQ(resize(2, 3), ENOMEM);
        KCHECK_EQ(set_end(1), ENOMEM);
        // The two new pages left no room. Two more pages of limit allow exactly one page of growth
        // for each of the calls below.
        limits[RLIMIT_AS].rlim_cur += 2 * PAGE_SIZE;
        KCHECK_EQ(resize(2, 3), 0);
        KCHECK_EQ(set_end(1), 0);
        // With no room at all, keeping the same size or shrinking must still succeed, since
        // neither asks for more.
        limits[RLIMIT_AS].rlim_cur = 0;
        KCHECK_EQ(resize(3, 3), 0);
        KCHECK_EQ(resize(3, 2), 0);
        KCHECK_EQ(set_end(1), 0);
        KCHECK_EQ(set_end(0), 0);

        /* All new memory is to stay in memory, as far as that is allowed. */
        limits[RLIMIT_AS].rlim_cur = RLIM_INFINITY;
        KCHECK_EQ(uvm_map_pageable_all(map, MCL_FUTURE, 0), 0);
        const vsize_t size = map->size;
        const int wired = pmap_wired_count(map->pmap);
        // Room for two more wired pages: a mapping of three must fail and one of two must fit.
        limits[RLIMIT_MEMLOCK].rlim_cur = ptoa(wired + 2);
        address = 0;
        KCHECK_EQ(map_anon(&address, 3 * PAGE_SIZE), ENOMEM);
        // The mapping was entered before its wiring failed, so an unchanged size shows that it was
        // taken out again.
        KCHECK_EQ(map->size, size);
        address = 0;
        KCHECK_EQ(map_anon(&address, 2 * PAGE_SIZE), 0);
        KCHECK_EQ(pmap_wired_count(map->pmap), wired + 2);

        limits[RLIMIT_MEMLOCK].rlim_cur = 0;
        address = 0;
        KCHECK_EQ(map_anon(&address, PAGE_SIZE), ENOMEM);
    });
}
