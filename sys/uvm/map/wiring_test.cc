/*
 * Each test builds a small address space at one fixed address, locks or wires memory there while
 * something interferes, and compares counters with values read beforehand. Two ways of keeping
 * memory are covered: wiring, which counts map entries, and buffer locks, which hold the pages
 * themselves. Both show up in the system-wide wired count, so a test must leave that count as it
 * was before the next one starts. Limits, and the current thread's address space, are likewise
 * shared, and are put back by the tests that change them.
 */
#include "abi/errno.h"
#include "abi/mman.h"
#include "abi/resource.h"
#include "kern/alloc/pool.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/test/ktest.h"
#include "kern/test/model_file.h"
#include "kern/test/processes.h"
#include "kern/test/threads.h"
#include "kern/test/user_memory.h"
#include "kern/thread/life.h"
#include "uvm/amap/amap.h"
#include "uvm/fault/fault.h"
#include "uvm/glue.h"
#include "uvm/page/page.h"
#include <utility>

static constexpr vaddr_t BASE = 0x10000000;
static constexpr vm_prot_t RW = VM_PROT_READ | VM_PROT_WRITE;

// The fixed address lets a test unmap the range and map it again to get another page at the same
// place. The maximum protection stays at everything, so tests can take access away and give it
// back.
static void map_memory(vmspace *vm, int pages, int inherit = UVM_INHERIT_COPY)
{
    vaddr_t va = BASE;
    KCHECK_EQ(uvm_map(&vm->vm_map_, &va, ptoa(pages), nullptr, UVM_UNKNOWN_OFFSET, 0,
                      UVM_MAPFLAG(RW, VM_PROT_ALL, inherit, UVM_ADVICE_NORMAL,
                                  UVM_FLAG_FIXED | UVM_FLAG_COW)),
              0);
}

static vmspace *new_space(int pages, int inherit = UVM_INHERIT_COPY)
{
    vmspace *vm = uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
    map_memory(vm, pages, inherit);
    return vm;
}

// Asks the page tables, not the amap, so the page must have been faulted in, by a lock or an
// access, and still be mapped.
static vm_page *page_of(const vmspace *vm)
{
    uvm_paddr_t pa = 0;
    KCHECK(pmap_extract(vm->vm_map_.pmap, BASE, &pa));
    return uvm_phys_to_vm_page(pa);
}

// The offset makes both ends need rounding: from BASE + 100 to BASE + PAGE_SIZE + 100, truncated
// and rounded up, gives two pages.
static void *const buffer = reinterpret_cast<void *>(BASE + 100);
static constexpr std::size_t SIZE = PAGE_SIZE; /* on two pages */

/* A buffer stays where a device writes to it, whatever other threads do to the map meanwhile. */
KTEST(a_buffer_is_locked_while_the_map_changes)
{
    // Other memory may be wired already, so only differences from here count.
    const int wired = uvmexp.wired, pages = count_anon_pages();

    for (int change = 0; change < 4; change++) {
        vmspace *vm = new_space(2), *child = nullptr;
        KREQUIRE(uvm_vslock(vm, buffer, SIZE, RW) == 0);
        // No entry is wired by this; the two held pages alone raise the count.
        KCHECK_EQ(uvmexp.wired, wired + 2);
        // Remembered before the change, since after an unmap the address no longer leads to the
        // page.
        const vm_page *pg = page_of(vm);
        switch (change) {
        case 0:
            // The fork finds the amap among the locked buffers and copies for the child at once.
            // If it only write-protected the parent, the store below would move the parent to a
            // new page.
            child = uvmspace_fork(vm);
            KCHECK(user_store(vm, BASE, 1));
            KCHECK(page_of(vm) == pg); /* where the program looks for what the device wrote */
            break;
        case 1:
            // The entry is gone after this, but the buffer's hold on the anon keeps the page from
            // being freed.
            uvm_unmap1(&vm->vm_map_, BASE, BASE + PAGE_SIZE, 0);
            break;
        case 2:
            KCHECK_EQ(uvm_map_protect(&vm->vm_map_, BASE, BASE + PAGE_SIZE, VM_PROT_NONE, false),
                      0);
            break;
        case 3:
            // The entry's wiring goes from 0 to 1 and back, and may take only its own share with
            // it, not the hold of the buffer.
            KCHECK_EQ(uvm_map_pageable(&vm->vm_map_, BASE, BASE + PAGE_SIZE, false, 0), 0);
            KCHECK_EQ(uvm_map_pageable(&vm->vm_map_, BASE, BASE + PAGE_SIZE, true, 0), 0);
            break;
        }
        KCHECK(!(pg->flags & PG_FREE));
        KCHECK_EQ(uvmexp.wired, wired + 2);
        uvm_vsunlock(vm, buffer, SIZE);
        KCHECK_EQ(uvmexp.wired, wired);
        if (child)
            uvmspace_free(child);
        uvmspace_free(vm);
        KCHECK_EQ(count_anon_pages(), pages);
    }
}

static void *const mapped = reinterpret_cast<void *>(BASE);

// Mapped shared and without copy-on-write, so that a store goes to the file's own page.
static vmspace *space_with(model_file &file)
{
    vmspace *vm = uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
    vaddr_t va = BASE;
    KCHECK_EQ(
        uvm_map(&vm->vm_map_, &va, PAGE_SIZE, file.reference(), 0, 0,
                UVM_MAPFLAG(RW, VM_PROT_ALL, UVM_INHERIT_SHARE, UVM_ADVICE_NORMAL, UVM_FLAG_FIXED)),
        0);
    return vm;
}

/*
 * A file is cut while devices write to a mapping of it: nobody else gets the page until they end.
 */
KTEST(a_page_without_an_owner_is_held_for_devices)
{
    const int wired = uvmexp.wired;
    model_file file(1);
    vmspace *vm = space_with(file);
    // The two records are alike in thread, space and range. Unlocking may find either, as both
    // name the same page.
    KREQUIRE(uvm_vslock(vm, mapped, PAGE_SIZE, RW) == 0);
    KREQUIRE(uvm_vslock(vm, mapped, PAGE_SIZE, RW) == 0);
    const vm_page *pg = page_of(vm);

    file.flush();
    KCHECK(!pg->uobject);
    // A page that has lost its object no longer counts as wired, though both holds are still
    // there.
    KCHECK_EQ(uvmexp.wired, wired);
    KCHECK(user_store(vm, BASE, 1)); /* to another one */
    // The record still names the object, whose lock is taken although the page has left it. One
    // hold remains, and only the second unlock frees the page.
    uvm_vsunlock(vm, mapped, PAGE_SIZE);
    KCHECK(!(pg->flags & PG_FREE));
    uvm_vsunlock(vm, mapped, PAGE_SIZE);
    KCHECK(pg->flags & PG_FREE);
    KCHECK_EQ(user_load(vm, BASE), 1);
    uvmspace_free(vm);
}

// Ends without unlocking: the record outlives the thread's work and is removed by the test on its
// behalf.
static void lock_mapped(void *space)
{
    KCHECK_EQ(uvm_vslock(static_cast<vmspace *>(space), mapped, PAGE_SIZE, RW), 0);
    kthread_exit(0);
}

/* Devices write to the same place for two threads, and it has got another page in between. */
KTEST(a_buffer_is_unlocked_for_the_thread_that_locked_it)
{
    vmspace *vm = new_space(1);
    test_threads threads;
    const vm_page *pages[2];

    const lwp *other = threads.start(lock_mapped, vm);
    threads.join();
    pages[0] = page_of(vm);
    // From here two records agree in space, start and length, and only the thread tells them
    // apart.
    uvm_unmap1(&vm->vm_map_, BASE, BASE + PAGE_SIZE, 0);
    map_memory(vm, 1);
    KREQUIRE(uvm_vslock(vm, mapped, PAGE_SIZE, RW) == 0);
    pages[1] = page_of(vm);

    // The thread is only compared with the one in the record. Taking the wrong record would drop
    // the hold on the new page.
    uvm_vsunlock_of(other, vm, mapped, PAGE_SIZE);
    KCHECK_EQ(pages[0]->hold_count, 0);
    KCHECK_EQ(pages[1]->hold_count, 1);
    uvm_vsunlock(vm, mapped, PAGE_SIZE);
    KCHECK_EQ(pages[1]->hold_count, 0);
    uvmspace_free(vm);
}

/* The device writes when the page has just been stored, and is no different as far as known. */
KTEST(a_file_gets_what_a_device_writes_after_a_sync)
{
    model_file file(1);
    vmspace *vm = space_with(file);
    uvm_paddr_t pa = 0;
    // Write access marks the buffer as written, which is what makes the unlock set the page dirty.
    KREQUIRE(uvm_vslock(vm, mapped, PAGE_SIZE, VM_PROT_WRITE) == 0);
    KREQUIRE(pmap_extract(vm->vm_map_.pmap, BASE, &pa));

    // The page is clean after this. The store that follows goes through the kernel's address for
    // it, so the program's page tables do not record the change.
    KCHECK_EQ(uvm_map_clean(&vm->vm_map_, BASE, BASE + PAGE_SIZE, PGO_CLEANIT), 0);
    *reinterpret_cast<char *>(pmap_md_pool_phystov(pa)) = 7;
    // Without being marked dirty here, the page would look unchanged to the flush, and the 7 would
    // not reach the file.
    uvm_vsunlock(vm, mapped, PAGE_SIZE);
    file.flush();
    KCHECK_EQ(file.stored()[0], 7);
    uvmspace_free(vm);
}

/* Where nothing may be brought, a file's page is written to only if the file knows. */
KTEST(a_buffer_that_would_fault_is_not_locked_at_once)
{
    proc *p = curproc();
    // Locking at once works on the current process's space, so the test has to run on its own
    // space for a while.
    vmspace *const kernels = p->p_vmspace;
    model_file file(1);
    uvmspace_switch(curlwp, space_with(file));

    vmspace *vm = p->p_vmspace;
    // Nothing has been faulted in, so the probing read of a byte fails.
    KCHECK_EQ(uvm_vslock_now(mapped, PAGE_SIZE, VM_PROT_READ), EFAULT);
    KCHECK_EQ(user_load(vm, BASE), 0);
    // The load brought the page for reading only: the probing read succeeds now, but writing the
    // byte back does not.
    KCHECK_EQ(uvm_vslock_now(mapped, PAGE_SIZE, RW), EFAULT);
    KREQUIRE(uvm_vslock_now(mapped, PAGE_SIZE, VM_PROT_READ) == 0);
    uvm_vsunlock(vm, mapped, PAGE_SIZE);
    KCHECK(user_store(vm, BASE, 1));
    KREQUIRE(uvm_vslock_now(mapped, PAGE_SIZE, RW) == 0);
    uvm_vsunlock(vm, mapped, PAGE_SIZE);
    // The probe wrote the byte it had read, so the contents are unchanged.
    KCHECK_EQ(user_load(vm, BASE), 1);

    /* Something else is mapped there just after the store that showed the page to be there. */
    vm_map_entry *entry;
    KREQUIRE(uvm_map_lookup_entry(&vm->vm_map_, BASE, &entry));
    // Only the entry changes, not the page tables. The probe still succeeds, and it is the check
    // under the map's lock that refuses the write.
    entry->protection = VM_PROT_READ;
    KCHECK_EQ(uvm_vslock_now(mapped, PAGE_SIZE, RW), EFAULT);
    entry->protection = RW;
    page_of(vm)->flags |= PG_RDONLY; /* a hole */
    KCHECK_EQ(uvm_vslock_now(mapped, PAGE_SIZE, RW), EFAULT);
    page_of(vm)->flags &= ~PG_RDONLY;

    // The switch touches no reference count, so the single free matches the allocation; it must
    // come after the thread has left the space.
    uvmspace_switch(curlwp, kernels);
    uvmspace_free(vm);
}

KTEST(a_buffer_must_not_wrap)
{
    vmspace *vm = new_space(1);
    // The end wraps to BASE + 99 here and to 99 in the next call, both below the start. Nothing is
    // locked, so nothing needs unlocking.
    KCHECK_EQ(uvm_vslock(vm, buffer, SIZE_MAX, RW), EFAULT);
    KCHECK_EQ(uvm_vslock(vm, buffer, SIZE_MAX - BASE, RW), EFAULT);
    uvmspace_free(vm);
}

KTEST(all_of_a_program_can_be_locked)
{
    const int wired = uvmexp.wired;
    vmspace *vm = new_space(5);
    // The limits are checked before any entry is counted, so a refusal leaves nothing to undo.
    KCHECK_EQ(uvm_map_pageable_all(&vm->vm_map_, MCL_CURRENT, 0), ENOMEM);
    // A limit that is met exactly is enough: 5 pages asked for, none wired yet, 5 allowed.
    KCHECK_EQ(uvm_map_pageable_all(&vm->vm_map_, MCL_CURRENT, 5 * PAGE_SIZE), 0);
    KCHECK_EQ(uvmexp.wired, wired + 5);
    KCHECK_EQ(uvm_map_pageable_all(&vm->vm_map_, 0, 0), 0);
    KCHECK_EQ(uvmexp.wired, wired);
    uvmspace_free(vm);
}

/* Memory that could not be used yet is locked when it can be: as much as the limits allow. */
KTEST(locking_all_that_comes_keeps_to_the_limits)
{
    const int wired = uvmexp.wired, wired_max = uvmexp.wired_max;
    rlimit *limit = &curproc()->p_limit->pl_rlimit[RLIMIT_MEMLOCK];
    const rlimit usual = *limit;
    static constexpr struct {
        // The first case fits exactly; the others are one page short, once for the system and once
        // for the process.
        int of_system, of_process, error, locked; /* in pages */
    } cases[] = {{8, 8, 0, 8}, {7, 8, ENOMEM, 0}, {8, 7, ENOMEM, 0}};

    for (const auto &each : cases) {
        vmspace *vm = new_space(8);
        vm_map *map = &vm->vm_map_;
        KCHECK_EQ(uvm_map_protect(map, BASE, BASE + ptoa(8), VM_PROT_NONE, false), 0);
        // A limit of 0 does no harm, as it is only looked at for current memory. The flag stays on
        // the map and takes effect when the protection is raised.
        KCHECK_EQ(uvm_map_pageable_all(map, MCL_FUTURE, 0), 0);
        uvmexp.wired_max = uvmexp.wired + each.of_system;
        limit->rlim_cur = ptoa(each.of_process);
        KCHECK_EQ(uvm_map_protect(map, BASE, BASE + ptoa(8), RW, false), each.error);
        KCHECK_EQ(uvmexp.wired, wired + each.locked);
        uvmexp.wired_max = wired_max;
        *limit = usual;
        uvmspace_free(vm);
    }

    /* Whoever is refused is not bound to it later. */
    vmspace *vm = new_space(8);
    // Eight pages against a limit of one: the error from the current memory also keeps the flag
    // for future memory from being set.
    KCHECK_EQ(uvm_map_pageable_all(&vm->vm_map_, MCL_CURRENT | MCL_FUTURE, PAGE_SIZE), ENOMEM);
    KCHECK(!(vm->vm_map_.flags & VM_MAP_WIREALL));
    uvmspace_free(vm);
}

/* All mappings of a page are walked with interrupts off, and those that are locked cannot go. */
KTEST(a_page_is_locked_through_only_so_many_mappings)
{
    const int wired = uvmexp.wired;
    model_file file(1);
    vmspace *vm = uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
    const vaddr_t end = BASE + ptoa(PMAP_MOST_MAPPINGS);

    // The end is included, which makes one mapping more than may be locked, all of the same page
    // of the file.
    for (vaddr_t at = BASE; at <= end; at += PAGE_SIZE) {
        vaddr_t va = at;
        KCHECK_EQ(uvm_map(&vm->vm_map_, &va, PAGE_SIZE, file.reference(), 0, 0,
                          UVM_MAPFLAG(RW, VM_PROT_ALL, UVM_INHERIT_SHARE, UVM_ADVICE_NORMAL,
                                      UVM_FLAG_FIXED)),
                  0);
    }
    // The last mapping is refused, and the wirings made before it are undone, as the next check
    // shows.
    KCHECK_EQ(uvm_map_pageable(&vm->vm_map_, BASE, end + PAGE_SIZE, false, 0), ENOMEM);
    KCHECK_EQ(pmap_wired_count(vm->vm_map_.pmap), 0);
    KCHECK_EQ(uvm_map_pageable(&vm->vm_map_, BASE, end, false, 0), 0);
    // The mapping beyond the limit can still be used, as long as it is not wired.
    KCHECK(user_store(vm, end, 1));
    uvmspace_free(vm);
    KCHECK_EQ(uvmexp.wired, wired);
}

/* Memory that is locked, but must not be used for a while, is in nobody's way meanwhile. */
KTEST(locked_memory_comes_back_within_the_limits)
{
    const int wired = uvmexp.wired;
    rlimit *limit = &curproc()->p_limit->pl_rlimit[RLIMIT_MEMLOCK];
    const rlimit usual = *limit;

    for (int allowed : {8, 7}) {
        vmspace *vm = new_space(8);
        vm_map *map = &vm->vm_map_;
        const vaddr_t middle = BASE + ptoa(4), end = BASE + ptoa(8);
        KCHECK_EQ(uvm_map_pageable(map, BASE, middle, false, 0), 0);
        KCHECK_EQ(uvm_map_protect(map, BASE, middle, VM_PROT_NONE, false), 0);
        KCHECK_EQ(uvmexp.wired, wired);
        KCHECK_EQ(uvm_map_pageable(map, middle, end, false, 0), 0);
        limit->rlim_cur = ptoa(allowed);
        // Four pages are wired already and four come back: 8 fit into a limit of 8, but not into
        // 7.
        KCHECK_EQ(uvm_map_protect(map, BASE, middle, RW, false), allowed == 8 ? 0 : ENOMEM);
        *limit = usual;
        KCHECK_EQ(uvmexp.wired, wired + (allowed == 8 ? 8 : 4));
        // Even after the refusal the memory is usable again, and using it must not wire it: the
        // count stays at 4.
        KCHECK(user_store(vm, BASE, 1));
        KCHECK_EQ(uvmexp.wired, wired + (allowed == 8 ? 8 : 4));
        uvmspace_free(vm);
        KCHECK_EQ(uvmexp.wired, wired);
    }
}

/* The limit on locked memory goes by this count. */
KTEST(what_could_not_be_locked_does_not_count)
{
    vmspace *vm = new_space(64);
    vm_map *map = &vm->vm_map_;
    pglist taken;

    // Four pages are present and the other sixty are not, so wiring succeeds for a while before it
    // runs out of memory.
    for (int i = 0; i < 4; i++)
        KCHECK(user_store(vm, BASE + ptoa(i), 1));
    pool_drain_all();
    while (vm_page *pg = uvm_pagealloc(nullptr, 0, nullptr, 0))
        taken.push_back(pg);
    const int wired = uvmexp.wired;
    // All 64 pages are in one entry, so the failure comes in the middle of it and the pages
    // already wired must be let go too.
    KCHECK_EQ(uvm_map_pageable(map, BASE, BASE + ptoa(64), false, 0), ENOMEM);
    KCHECK_EQ(uvmexp.wired, wired);
    KCHECK_EQ(pmap_wired_count(map->pmap), 0);
    uvm_pglistfree(&taken);
    uvmspace_free(vm);
}

static void expect_refused(int error)
{
    const int wired = uvmexp.wired;
    vmspace *vm = new_space(64);
    KCHECK_EQ(uvm_map_pageable(&vm->vm_map_, BASE, BASE + ptoa(64), false, 0), error);
    KCHECK_EQ(uvmexp.wired, wired);
    uvmspace_free(vm);
}

/* Others who looked at the system's limit at the same time have the room by now. */
KTEST(several_who_lock_memory_at_once_keep_to_the_limit)
{
    // Wiring a range does not check the limits beforehand. With room for 32 of the 64 pages, the
    // refusal comes from the faults, when part of the range is wired.
    const int wired_max = std::exchange(uvmexp.wired_max, uvmexp.wired + 32);
    expect_refused(EAGAIN);
    uvmexp.wired_max = wired_max;
}

static void lock_after_the_kill(void *)
{
    // The signal is pending but not yet acted on, so the thread still gets to the faults, which
    // give up with EINTR. It dies on the way back to user mode.
    send_signal(curproc()->p_pid, SIGKILL);
    expect_refused(EINTR);
    lwp_userret(curlwp);
}

KTEST(who_is_killed_locks_no_more_memory)
{
    run_process(
        [] { KCHECK_EQ(wait_for(P_PID, start_process(lock_after_the_kill)).status, SIGKILL); });
}

/* Memory that a thread uses while another one locks it: its entry counts, its pages do not yet. */
KTEST(memory_is_locked_once_whoever_uses_it_meanwhile)
{
    const int wired = uvmexp.wired;

    for (bool writes : {true, false}) {
        vmspace *vm = new_space(3);
        vm_map *map = &vm->vm_map_;
        vm_map_entry *entry;
        for (int i = 0; i < 2; i++)
            KCHECK(user_store(vm, BASE + ptoa(i), 1));
        vmspace *child = uvmspace_fork(vm);
        if (!writes)
            KCHECK_EQ(uvm_map_protect(map, BASE, BASE + ptoa(3), VM_PROT_READ, false), 0);
        KCHECK_EQ(user_load(vm, BASE), 1);
        KREQUIRE(uvm_map_lookup_entry(map, BASE, &entry));
        // The slots are now the parent's own, but the two pages written before the fork are still
        // shared with the child.
        amap_copy(map, entry, 0, entry->start, entry->end);

        // Set by hand, this is the state between the two steps of wiring: the entry is counted,
        // its pages are not yet faulted in for it.
        entry->wired_count = 1;
        for (int i = 0; i < 3; i++)
            KCHECK(writes ? user_store(vm, BASE + ptoa(i), 2) : user_load(vm, BASE + ptoa(i)) >= 0);
        // Pages that the accesses above have wired already must not be counted twice: three pages,
        // three more wired.
        KCHECK_EQ(uvm_fault_wire(map, BASE, BASE + ptoa(3), RW, true), 0);
        KCHECK_EQ(uvmexp.wired, wired + 3);
        KCHECK_EQ(uvm_map_pageable(map, BASE, BASE + ptoa(3), true, 0), 0);
        KCHECK_EQ(uvmexp.wired, wired);
        KCHECK_EQ(user_load(child, BASE), 1);
        uvmspace_free(child);
        uvmspace_free(vm);
    }
}

/* Two programs share memory, and one of them has it locked when the other one gets a new page. */
KTEST(a_page_replaced_under_a_lock_is_let_go)
{
    const int wired = uvmexp.wired;
    vmspace *one = new_space(1, UVM_INHERIT_SHARE);
    KCHECK(user_store(one, BASE, 1));
    vmspace *other = uvmspace_fork(one);
    // The amap stays shared with the first space; only the next fork from this one makes a copy.
    KCHECK_EQ(uvm_map_inherit(&other->vm_map_, BASE, BASE + PAGE_SIZE, UVM_INHERIT_COPY), 0);
    KCHECK_EQ(uvm_map_pageable(&one->vm_map_, BASE, BASE + PAGE_SIZE, false, 0), 0);
    vmspace *copy = uvmspace_fork(other);
    // The old page also belongs to the copy, so the store puts a new page into the amap that the
    // first two spaces share. The wiring has to move along with it.
    KCHECK(user_store(other, BASE, 2));

    KCHECK_EQ(user_load(one, BASE), 2);
    KCHECK_EQ(user_load(copy, BASE), 1);
    // One and not two: the new page is wired and the old one no longer is, although the copy still
    // uses it.
    KCHECK_EQ(uvmexp.wired, wired + 1);
    KCHECK_EQ(uvm_map_pageable(&one->vm_map_, BASE, BASE + PAGE_SIZE, true, 0), 0);
    KCHECK_EQ(uvmexp.wired, wired);
    uvmspace_free(copy);
    uvmspace_free(other);
    uvmspace_free(one);
    KCHECK_EQ(uvmexp.wired, wired);
}
