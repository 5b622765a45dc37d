/*
 * Checks page faults and what rests on them, from plain accesses and fork to wiring, lack of
 * memory, exec, busy pages, and the identity of memory words. Most tests build a space with
 * new_space() and map_pages(), cause faults through user_store(), user_load() or
 * uvm_fault_internal(), and then compare results and page counts. Where somebody has to wait, a
 * test marks a page busy, starts a thread that runs into it, and lets the page go once the thread
 * sleeps. Those threads get their space and hand back their result through static variables. Many
 * tests compare global counts from before and after, so each must give back what it took.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/pages.h"
#include "kern/test/threads.h"
#include "kern/test/user_memory.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "uvm/amap/anon.h"
#include "uvm/fault/fault.h"
#include "uvm/map/km.h"
#include "uvm/object/aobj.h"
#include "uvm/object/voaddr.h"
#include "uvm/uio.h"

static constexpr vaddr_t BASE = 0x10000000;
static constexpr vm_prot_t RW = VM_PROT_READ | VM_PROT_WRITE;

static vmspace *new_space()
{
    return uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
}

/* Private memory; or the object's, shared. */
static void map_pages(vmspace *vm, vaddr_t start, int count, uvm_object *uobj = nullptr,
                      vm_prot_t prot = RW, int advice = UVM_ADVICE_NORMAL)
{
    // The mapping takes over one reference and the caller keeps his own, which he has to give up
    // with uao_detach() himself.
    if (uobj)
        uao_reference(uobj);
    KCHECK_EQ(uvm_map(&vm->vm_map_, &start, vsize_t(count) * PAGE_SIZE, uobj,
                      uobj ? voff_t{0} : UVM_UNKNOWN_OFFSET, 0,
                      UVM_MAPFLAG(prot, VM_PROT_ALL, uobj ? UVM_INHERIT_SHARE : UVM_INHERIT_COPY,
                                  advice, UVM_FLAG_FIXED | (uobj ? 0u : unsigned(UVM_FLAG_COW)))),
              0);
}

KTEST(refused_accesses)
{
    // The bits are taken literally: a page that may be written but not read refuses a read.
    static constexpr struct {
        vm_prot_t prot;
        vm_prot_t access;
        int error;
    } cases[] = {
        {VM_PROT_READ, VM_PROT_WRITE, EFAULT}, {VM_PROT_READ, VM_PROT_EXECUTE, EFAULT},
        {VM_PROT_NONE, VM_PROT_READ, EFAULT},  {VM_PROT_WRITE, VM_PROT_READ, EFAULT},
        {VM_PROT_WRITE, VM_PROT_WRITE, 0},     {VM_PROT_EXECUTE, VM_PROT_EXECUTE, 0},
        {VM_PROT_READ, VM_PROT_READ, 0},
    };
    vmspace *vm = new_space();
    vaddr_t va = BASE;
    for (const auto &each : cases) {
        map_pages(vm, va, 1, nullptr, each.prot);
        KCHECK_EQ(uvm_fault_internal(&vm->vm_map_, va, each.access, 0), each.error);
        // Steps over one page that stays unmapped. After the first case `va` is BASE + 2 pages,
        // and the line below looks at BASE + 1 page, right behind the mapping.
        va += 2 * PAGE_SIZE;
        KCHECK_EQ(uvm_fault_internal(&vm->vm_map_, va - PAGE_SIZE, VM_PROT_READ, 0), EFAULT);
    }
    /* Addresses that are only taken. */
    KREQUIRE(uvm_map_reserve(&vm->vm_map_, PAGE_SIZE, va, 0, &va, UVM_FLAG_FIXED));
    KCHECK_EQ(uvm_fault_internal(&vm->vm_map_, va, VM_PROT_READ, 0), EFAULT);
    uvmspace_free(vm);
}

/* One fault maps what is in memory around it, but nothing beyond the entry. */
KTEST(neighbours_come_along)
{
    static constexpr int PAGES = 24;
    // Normally three pages before and four after come along: page 10 gives 3 + 1 + 4 = 8, page 1
    // gives 1 + 1 + 4 = 6, and the last one 3 + 1 = 4. In sequence it is the page and the seven
    // after it, so the last one comes alone.
    static constexpr struct {
        int advice;
        int page;
        int mapped;
    } cases[] = {
        {UVM_ADVICE_NORMAL, 10, 8},    {UVM_ADVICE_NORMAL, 0, 5},
        {UVM_ADVICE_NORMAL, 1, 6},     {UVM_ADVICE_NORMAL, PAGES - 1, 4},
        {UVM_ADVICE_RANDOM, 10, 1},    {UVM_ADVICE_SEQUENTIAL, 10, 8},
        {UVM_ADVICE_SEQUENTIAL, 0, 8}, {UVM_ADVICE_SEQUENTIAL, PAGES - 1, 1},
    };
    uvm_object *uobj = uao_create(PAGES * PAGE_SIZE, 0);
    vmspace *filler = new_space();
    // A second space fills the object first. Neighbours are mapped only if they are in memory, so
    // without this the counts would be too low.
    map_pages(filler, BASE, PAGES, uobj);
    for (int i = 0; i < PAGES; i++)
        KCHECK(user_store(filler, BASE + vaddr_t(i) * PAGE_SIZE, 1));

    for (const auto &each : cases) {
        vmspace *vm = new_space();
        map_pages(vm, BASE, PAGES, uobj, RW, each.advice);
        KCHECK_EQ(user_load(vm, BASE + vaddr_t(each.page) * PAGE_SIZE), 1);
        // The space is new and has had a single load, so this is what one fault has mapped.
        KCHECK_EQ(pmap_resident_count(vm->vm_map_.pmap), each.mapped);
        uvmspace_free(vm);
    }
    uvmspace_free(filler);
    uao_detach(uobj);
}

/* Large private mappings get their amaps piece by piece. */
KTEST(fork_of_a_large_mapping)
{
    static constexpr int PAGES = 1000;
    static constexpr int STEP = 37;
    const int before = count_anon_pages();
    vmspace *parent = new_space();
    map_pages(parent, BASE, PAGES);
    for (int i = 0; i < PAGES; i += STEP)
        KCHECK(user_store(parent, BASE + vaddr_t(i) * PAGE_SIZE, std::uint8_t(i)));
    // One anon page for each page written, none for those between: (1000 + 36) / 37 = 28, for the
    // pages 0, 37 and so on up to 999.
    KCHECK_EQ(count_anon_pages() - before, (PAGES + STEP - 1) / STEP);

    vmspace *child = uvmspace_fork(parent);
    for (int i = 0; i < PAGES; i += STEP) {
        vaddr_t va = BASE + vaddr_t(i) * PAGE_SIZE;
        KCHECK_EQ(user_load(child, va), std::uint8_t(i));
        // The step is odd, so parent and child take turns at writing, and each time the other one
        // must still see the old byte.
        KCHECK(user_store(i % 2 ? parent : child, va, 0xff));
        KCHECK_EQ(user_load(i % 2 ? child : parent, va), std::uint8_t(i));
    }
    uvmspace_free(parent);
    uvmspace_free(child);
    KCHECK_EQ(count_anon_pages(), before);
}

KTEST(wiring_is_all_or_nothing)
{
    const int wired = uvmexp.wired;
    vmspace *vm = new_space();
    vm_map *map = &vm->vm_map_;
    map_pages(vm, BASE, 4);

    // Pages 2 and 3 exist and page 4 does not. What was wired before the failure has to be unwired
    // again, which the count shows.
    KCHECK_EQ(uvm_fault_wire(map, BASE + 2 * PAGE_SIZE, BASE + 5 * PAGE_SIZE, RW, false), EFAULT);
    KCHECK_EQ(uvmexp.wired, wired);
    KCHECK_EQ(uvm_map_pageable(map, BASE, BASE + 5 * PAGE_SIZE, false, 0), EINVAL);
    KCHECK_EQ(uvmexp.wired, wired);

    // Here `false` wires and `true` unwires. The two pages have to appear in the global count and
    // in that of the pmap.
    KCHECK_EQ(uvm_map_pageable(map, BASE + PAGE_SIZE, BASE + 3 * PAGE_SIZE, false, 0), 0);
    KCHECK_EQ(uvmexp.wired, wired + 2);
    KCHECK_EQ(pmap_wired_count(map->pmap), 2);
    KCHECK_EQ(uvm_map_pageable(map, BASE, BASE + 5 * PAGE_SIZE, true, 0), EINVAL);
    KCHECK_EQ(uvm_map_clean(map, BASE, BASE + 4 * PAGE_SIZE, PGO_FREE), EBUSY);

    /* The child has pages of its own at once, and the parent's never fault. */
    vmspace *child = uvmspace_fork(vm);
    // Looks at the parent's page table entry itself: a fork that made a wired page read-only for
    // copying later would cause a fault at the next write.
    const pt_entry_t *pte = pmap_pte_lookup(map->pmap, BASE + PAGE_SIZE);
    KCHECK((*pte & PTE_V) && !(*pte & PTE_RO));
    uvmspace_free(child);

    KCHECK_EQ(uvm_map_pageable(map, BASE + PAGE_SIZE, BASE + 3 * PAGE_SIZE, true, 0), 0);
    KCHECK_EQ(uvmexp.wired, wired);

    /* What will be mapped counts from the time when it can be used. */
    KCHECK_EQ(uvm_map_pageable_all(map, 0x2, 0), 0);
    KCHECK_EQ(uvmexp.wired, wired);
    KCHECK_EQ(uvm_map_protect(map, BASE, BASE + PAGE_SIZE, VM_PROT_NONE, false), 0);
    KCHECK_EQ(uvm_map_protect(map, BASE, BASE + PAGE_SIZE, RW, false), 0);
    // Only the first page went from no access to some, so it alone is wired now; pages 1 to 3 stay
    // as they were.
    KCHECK_EQ(uvmexp.wired, wired + 1);
    uvmspace_free(vm);
    KCHECK_EQ(uvmexp.wired, wired);
}

KTEST(out_of_memory_and_back)
{
    vmspace *vm = new_space();
    map_pages(vm, BASE, 64);
    KCHECK(user_store(vm, BASE, 1));

    /* As long as anybody gives some back, there is memory. */
    pglist taken;
    vaddr_t va = BASE;
    int error = 0;
    // Taking the free pages once is not enough, because a fault may still get one that somebody
    // gives back. Each round empties the list again and tries the next page, until one fails; `va`
    // is then the page that could not be had.
    while (error == 0 && va < BASE + 63 * PAGE_SIZE) {
        while (vm_page *pg = uvm_pagealloc(nullptr, 0, nullptr, 0))
            taken.push_back(pg);
        va += PAGE_SIZE;
        error = uvm_fault_internal(&vm->vm_map_, va, VM_PROT_WRITE, 0);
    }
    KCHECK_EQ(error, ENOMEM);
    // This page was there before, so it needs no new memory.
    KCHECK_EQ(user_load(vm, BASE), 1);
    while (vm_page *pg = taken.first()) {
        // Off the list first: the page is not ours any more once it is freed.
        taken.remove(pg);
        uvm_pagefree(pg);
    }
    // The same page that failed can be had now, and reads as zeroes.
    KCHECK_EQ(user_load(vm, va), 0);
    uvmspace_free(vm);
}

/* While a child has them, too, they stay. */
KTEST(unmapped_parts_of_shared_memory_are_free)
{
    constexpr vsize_t LARGE = 600 * PAGE_SIZE;
    const auto at = [](unsigned page) { return BASE + page * PAGE_SIZE; };
    vmspace *vm = new_space();
    vaddr_t start = BASE;
    // No object is passed, yet the entry has one, and its page count tells what is still in
    // memory. The random advice keeps neighbours out of that count.
    KREQUIRE(uvm_map(&vm->vm_map_, &start, LARGE, nullptr, UVM_UNKNOWN_OFFSET, 0,
                     UVM_MAPFLAG(RW, RW, UVM_INHERIT_SHARE, UVM_ADVICE_RANDOM,
                                 UVM_FLAG_FIXED | UVM_FLAG_AMAPNOW)) == 0);
    for (unsigned page : {0, 100, 200, 300})
        KCHECK(user_store(vm, at(page), 7));
    vm_map_entry *entry;
    KREQUIRE(uvm_map_lookup_entry(&vm->vm_map_, BASE, &entry));
    // Taken without a reference, so it is good only while one of the spaces has the memory mapped.
    const uvm_object *uobj = entry->object.uvm_obj;

    uvm_unmap1(&vm->vm_map_, at(250), BASE + LARGE, 0);
    // Pages 250 to 599 are gone, and page 300 with them: three of the four are left.
    KCHECK_EQ(uobj->uo_npages, 3);
    vmspace *child = uvmspace_fork(vm);
    uvm_unmap1(&vm->vm_map_, at(150), at(250), 0);
    // The parent gives up page 200, but the child can still reach it, so the count stays.
    KCHECK_EQ(uobj->uo_npages, 3);
    KCHECK_EQ(user_load(child, at(200)), 7);
    uvmspace_free(child);
    uvm_unmap1(&vm->vm_map_, at(50), at(120), 0);
    KCHECK_EQ(uobj->uo_npages, 2);
    KCHECK_EQ(user_load(vm, BASE), 7);
    uvmspace_free(vm);
}

/* What pools only keep for later is there for programs. */
KTEST(pools_give_way_to_programs)
{
    static constexpr int PAGES = 64;
    void *blocks[PAGES];
    vmspace *vm = new_space();
    map_pages(vm, BASE, PAGES);
    KCHECK(user_store(vm, BASE, 1));

    // Allocated together and freed together, so that the pools end up with many pages that nobody
    // uses. Freeing each at once could serve the whole loop from one block.
    for (void *&block : blocks)
        block = kmem_alloc(PAGE_SIZE / 2, KM_SLEEP);
    for (void *block : blocks)
        kmem_free(block, PAGE_SIZE / 2);
    pglist taken;
    while (vm_page *pg = uvm_pagealloc(nullptr, 0, nullptr, 0))
        taken.push_back(pg);
    // The free list is empty, so the memory for these 15 stores has to come out of the pools.
    for (int i = 1; i < PAGES / 4; i++)
        KCHECK(user_store(vm, BASE + vaddr_t(i) * PAGE_SIZE, 1));
    uvm_pglistfree(&taken);
    uvmspace_free(vm);
}

/* The kernel's process stands in for one that runs programs. */
KTEST(a_new_program_finds_an_empty_space)
{
    proc *p = curlwp->l_proc;
    // Kept to switch back to at the end; the kernel must not be left running on a space of the
    // test.
    vmspace *const kernels = p->p_vmspace;
    const int before = count_anon_pages();

    uvmspace_switch(curlwp, uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false));
    vmspace *first = p->p_vmspace;
    map_pages(first, BASE, 4);
    KCHECK(user_store(first, BASE, 1));
    KCHECK_EQ(uvm_map_pageable_all(&first->vm_map_, 0x2, 0), 0);

    uvmspace_exec(curlwp, PAGE_SIZE, 2 * BASE, false);
    // Nobody else has a reference, so the same space is emptied and used again, with its new upper
    // end.
    KCHECK(p->p_vmspace == first);
    KCHECK_EQ(vm_map_max(&first->vm_map_), 2 * BASE);
    // Nothing else may be set: what uvm_map_pageable_all() asked for above for later mappings ends
    // with the old program.
    KCHECK_EQ(first->vm_map_.flags, VM_MAP_PAGEABLE);
    KCHECK_EQ(count_anon_pages(), before);
    KCHECK_EQ(user_load(first, BASE), -1);
    map_pages(first, BASE, 4);
    KCHECK(user_store(first, BASE, 2));

    /* Somebody else still uses the old one. */
    uvmspace_addref(first);
    // With a second user the old space can't be emptied. The process gets a new one and gives up
    // its reference, so the one taken above keeps the old contents alive for the check below.
    uvmspace_exec(curlwp, PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
    vmspace *second = p->p_vmspace;
    KCHECK(second != first);
    KCHECK_EQ(second->vm_map_.nentries, 0);
    KCHECK_EQ(user_load(first, BASE), 2);
    uvmspace_free(first);
    // Leaves the space before it is freed. The switch does not drop the reference to the old one;
    // that is the next line's work.
    uvmspace_switch(curlwp, kernels);
    uvmspace_free(second);
    KCHECK_EQ(count_anon_pages(), before);
}

static void start_program(void *)
{
    uvmspace_exec(curlwp, PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
    kthread_exit(0);
}

/* To empty a space may take long: here the last reference to an object waits for its I/O. */
KTEST(nobody_looks_into_a_space_that_is_emptied)
{
    proc *p = curlwp->l_proc;
    vmspace *const kernels = p->p_vmspace;
    uvm_object *uobj = uao_create(PAGE_SIZE, 0);
    krwlock *lock = uobj->vmobjlock;
    vmspace *looked_at = nullptr;

    uvmspace_switch(curlwp, uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false));
    vmspace *own = p->p_vmspace;
    map_pages(own, BASE, 1, uobj);
    KCHECK(user_store(own, BASE, 1));
    // The mapping now has the last reference, so emptying the space ends the object, and that has
    // to wait for the page made busy below.
    uao_detach(uobj);
    rw_enter(lock, RW_WRITER);
    vm_page *pg = uvm_pagelookup(uobj, 0);
    pg->flags |= PG_BUSY;
    rw_exit(lock);

    test_threads threads;
    // Only when the thread sleeps on the page is the space known to be half emptied; an earlier
    // look could still find it whole.
    KCHECK(wait_until_asleep_on(threads.start(start_program, nullptr), pg));
    KCHECK_EQ(proc_vmspace_getref(p, &looked_at), EFAULT);
    rw_enter(lock, RW_WRITER);
    uvm_page_unbusy(&pg, 1);
    rw_exit(lock);
    threads.join();

    // The object went with its last reference, and took its page along.
    KCHECK(pg->flags & PG_FREE);
    KCHECK(p->p_vmspace == own);
    KREQUIRE(proc_vmspace_getref(p, &looked_at) == 0);
    uvmspace_free(looked_at);
    uvmspace_switch(curlwp, kernels);
    uvmspace_free(own);
}

// Set before a thread is started, and its result is read after join(), so neither needs a lock.
static vmspace *awaited_space;
static int fault_result;

static void wait_for_page(void *)
{
    fault_result = uvm_fault_internal(&awaited_space->vm_map_, BASE, VM_PROT_READ, 0);
    kthread_exit(0);
}

/*
 * While somebody does I/O on a page others wait for it, and it may go under their eyes. Or it was
 * about to be locked when they came, and is not any more.
 */
KTEST(faults_on_a_busy_page)
{
    const int before = count_anon_pages();
    const int wired = uvmexp.wired;

    // Round 0 only waits, in round 1 the page is unmapped meanwhile, and in round 2 the entry
    // loses its wiring.
    for (int round = 0; round < 3; round++) {
        const bool unmapped = round == 1, unlocked = round == 2;
        vmspace *vm = awaited_space = new_space();
        map_pages(vm, BASE, 2);
        KCHECK(user_store(vm, BASE, 1));
        uvm_paddr_t pa = 0;
        KREQUIRE(pmap_extract(vm->vm_map_.pmap, BASE, &pa));
        vm_page *pg = uvm_phys_to_vm_page(pa);
        vm_anon *anon = pg->uanon;
        krwlock *lock = anon->an_lock;
        {
            rw_write_guard guard(*lock);
            pg->flags |= PG_BUSY;
            // Busy pages are changed behind the programs' backs, so no mapping may be left that
            // gets at the page without a fault.
            pmap_page_protect(pg, VM_PROT_NONE);
        }
        vm_map_entry *entry;
        KREQUIRE(uvm_map_lookup_entry(&vm->vm_map_, BASE, &entry));
        // Set by hand, so that the fault starts out for a wired entry. It is unwired while the
        // thread sleeps, and the fault must then look again and not wire the page, or the count
        // below is one too high.
        entry->wired_count = unlocked;

        test_threads threads;
        fault_result = -1;
        KCHECK(wait_until_asleep_on(threads.start(wait_for_page, nullptr), pg));
        if (unmapped) {
            uvm_unmap1(&vm->vm_map_, BASE, BASE + PAGE_SIZE, 0);
            // A busy page can't be freed by the one who unmaps it. It is only marked, and whoever
            // has it busy frees it when he is done; the test does that here.
            KCHECK(pg->flags & PG_RELEASED);
            rw_enter(lock, RW_WRITER);
            uvm_anon_release(anon); /* unlocks */
        } else {
            if (unlocked)
                KCHECK_EQ(uvm_map_pageable(&vm->vm_map_, BASE, BASE + ptoa(2), true, 0), 0);
            rw_write_guard guard(*lock);
            uvm_page_unbusy(&pg, 1);
        }
        threads.join();
        // After the wait the fault looks at the map again, so it finds the entry gone in round 1.
        KCHECK_EQ(fault_result, unmapped ? EFAULT : 0);
        KCHECK_EQ(uvmexp.wired, wired);
        uvmspace_free(vm);
    }
    KCHECK_EQ(count_anon_pages(), before);
}

static void unmap_awaited_page(void *)
{
    uvm_unmap1(&awaited_space->vm_map_, BASE, BASE + PAGE_SIZE, 0);
    kthread_exit(0);
}

/* Whoever waits for a page of shared memory needs it for as long, though nobody has it mapped. */
KTEST(an_object_stays_for_those_who_wait)
{
    vmspace *vm = awaited_space = new_space();
    uvm_object *uobj = uao_create(PAGE_SIZE, 0);
    krwlock *lock = uobj->vmobjlock;
    map_pages(vm, BASE, 1, uobj);
    KCHECK(user_store(vm, BASE, 1));
    uao_detach(uobj);
    rw_enter(lock, RW_WRITER);
    vm_page *pg = uvm_pagelookup(uobj, 0);
    pg->flags |= PG_BUSY;
    pmap_page_protect(pg, VM_PROT_NONE);
    rw_exit(lock);

    test_threads threads;
    KCHECK(wait_until_asleep_on(threads.start(wait_for_page, nullptr), pg));
    threads.start(unmap_awaited_page, nullptr);
    // Gives the second thread time to take the mapping away while the first still sleeps.
    kpause("test", false, 2, nullptr);
    // The fault's own reference has to be what is left. The lock and the page below belong to the
    // object, so without it the test can't go on.
    KREQUIRE(uobj->uo_refs == 1);
    rw_enter(lock, RW_WRITER);
    uvm_page_unbusy(&pg, 1);
    rw_exit(lock);
    threads.join();
    KCHECK_EQ(fault_result, EFAULT);
    // The waiting thread dropped the last reference on its way out, and the page went with the
    // object.
    KCHECK(pg->flags & PG_FREE);
    uvmspace_free(vm);
}

// The address to write to, and also the sign that it is done: it becomes 0 only after the store
// has come through.
static volatile vaddr_t kernel_page;

static void store_to_kernel_page(void *)
{
    // Lets the test take the free pages first, or the store would find one without waiting.
    kpause("test", false, 2, nullptr);
    *reinterpret_cast<volatile int *>(kernel_page) = 7;
    kernel_page = 0;
    kthread_exit(0);
}

/* However long it takes until there is one again. */
KTEST(the_kernel_waits_for_a_page_that_it_needs)
{
    // Only addresses so far; the page is fetched at the first store.
    const vaddr_t va = uvm_km_alloc(kernel_map, PAGE_SIZE, 0, UVM_KMF_PAGEABLE);
    test_threads threads;

    kernel_page = va;
    threads.start(store_to_kernel_page, nullptr);
    settled_free_pages();
    // The reserve is taken too, so that not even the kernel finds a page.
    pglist all;
    while (vm_page *pg = uvm_pagealloc(nullptr, 0, nullptr, PGA_USE_RESERVE))
        all.push_back(pg);
    kpause("test", false, 8 * hz, nullptr);
    // After eight seconds the store must still be waiting, neither failed nor done.
    KCHECK_EQ(kernel_page, va);
    uvm_pglistfree(&all);
    threads.join();
    KCHECK_EQ(kernel_page, 0);
    KCHECK_EQ(*reinterpret_cast<volatile int *>(va), 7);
    uvm_km_free(kernel_map, va, PAGE_SIZE, UVM_KMF_PAGEABLE);
}

/* Who gives up a page that he shares since a fork must not see what the other writes there. */
KTEST(a_page_given_up_is_gone)
{
    vmspace *parent = new_space();
    map_pages(parent, BASE, 2);
    KCHECK(user_store(parent, BASE, 1));
    vmspace *child = uvmspace_fork(parent);
    KCHECK(user_store(parent, BASE + PAGE_SIZE, 1)); /* with its own amap from now on */
    KCHECK(user_store(child, BASE + PAGE_SIZE, 1));
    // Brings the shared page into the parent's page table. If that entry outlived the next step,
    // the parent would read the child's 7 below.
    KCHECK_EQ(user_load(parent, BASE), 1);

    KCHECK_EQ(uvm_map_clean(&parent->vm_map_, BASE, BASE + PAGE_SIZE, PGO_FREE), 0);
    // The child is now the only one to use the page and may write to it in place, so the parent
    // has to be rid of it by then.
    KCHECK(user_store(child, BASE, 7));
    KCHECK_EQ(user_load(parent, BASE), 0);
    uvmspace_free(child);
    uvmspace_free(parent);
}

/* Who reads in sequence has the pages behind put aside, but does not wait for those in use. */
KTEST(a_busy_page_behind_is_left_alone)
{
    static constexpr int PAGES = 24;
    uvm_object *uobj = uao_create(PAGES * PAGE_SIZE, 0);
    vmspace *vm = new_space();
    map_pages(vm, BASE, PAGES, uobj, RW, UVM_ADVICE_SEQUENTIAL);
    for (int i = 0; i < PAGES; i++)
        KCHECK(user_store(vm, BASE + vaddr_t(i) * PAGE_SIZE, 1));
    // Nothing may be mapped, or the load below would not fault and would not look at the pages
    // behind.
    pmap_remove(vm->vm_map_.pmap, BASE, BASE + PAGES * PAGE_SIZE);
    vm_page *pg;
    {
        rw_write_guard guard(*uobj->vmobjlock);
        pg = uvm_pagelookup(uobj, 5 * PAGE_SIZE);
        pg->flags |= PG_BUSY;
    }
    // Page 5 is released only after this returns, by the same thread, so a fault that waited for
    // it would sleep forever.
    KCHECK_EQ(user_load(vm, BASE + 10 * PAGE_SIZE), 1);
    {
        rw_write_guard guard(*uobj->vmobjlock);
        uvm_page_unbusy(&pg, 1);
    }
    uvmspace_free(vm);
    uao_detach(uobj);
}

/* Threads that wait for a word of private memory are found again after a write to it. */
KTEST(an_identity_outlives_a_write)
{
    const int before = count_anon_pages();
    vmspace *vm = new_space();
    uvm_voaddr a, b;

    map_pages(vm, BASE, 1);
    KCHECK(user_store(vm, BASE, 1));
    KREQUIRE(uvm_voaddr_acquire(&vm->vm_map_, BASE, &a));
    pmap_protect(vm->vm_map_.pmap, BASE, BASE + PAGE_SIZE,
                 VM_PROT_READ); /* the next write faults */
    // Holding an identity must not make the page look shared: if this write got a copy in a new
    // anon, the next comparison would fail.
    KCHECK(user_store(vm, BASE, 2));
    KREQUIRE(uvm_voaddr_acquire(&vm->vm_map_, BASE, &b));
    KCHECK_EQ(uvm_voaddr_compare(&a, &b), 0);
    uvm_voaddr_release(&b);
    uvmspace_free(vm);

    /* Nobody else gets it while it is held. */
    vm = new_space();
    map_pages(vm, BASE, 4);
    // The space of `a` is gone. If its anon had been freed with it, one of these pages could get
    // the same one and pass for the old word.
    for (int i = 0; i < 4; i++) {
        KCHECK(user_store(vm, BASE + vaddr_t(i) * PAGE_SIZE, 1));
        KREQUIRE(uvm_voaddr_acquire(&vm->vm_map_, BASE + vaddr_t(i) * PAGE_SIZE, &b));
        KCHECK(uvm_voaddr_compare(&a, &b) != 0);
        uvm_voaddr_release(&b);
    }
    uvm_voaddr_release(&a);
    uvmspace_free(vm);
    KCHECK_EQ(count_anon_pages(), before);
}

KTEST(shared_memory_has_one_identity)
{
    uvm_object *uobj = uao_create(4 * PAGE_SIZE, 0);
    vmspace *one = new_space(), *other = new_space();
    uvm_voaddr a, b;

    map_pages(one, BASE, 4, uobj);
    // At another address, to show that the place in the object counts and not the one in the
    // space.
    map_pages(other, 2 * BASE, 4, uobj);
    KREQUIRE(uvm_voaddr_acquire(&one->vm_map_, BASE + PAGE_SIZE + 8, &a));
    KREQUIRE(uvm_voaddr_acquire(&other->vm_map_, 2 * BASE + PAGE_SIZE + 8, &b));
    KCHECK_EQ(uvm_voaddr_compare(&a, &b), 0);
    uvm_voaddr_release(&b);
    KREQUIRE(uvm_voaddr_acquire(&other->vm_map_, 2 * BASE + PAGE_SIZE + 12, &b));
    // Within one object the offset decides: 8 comes before 12.
    KCHECK_EQ(uvm_voaddr_compare(&a, &b), -1);
    uvm_voaddr_release(&b);

    /* A page that nobody has touched yet, and that goes before its identity does. */
    map_pages(other, BASE, 1);
    KREQUIRE(uvm_voaddr_acquire(&other->vm_map_, BASE + 4, &b));
    KCHECK_EQ(uvm_voaddr_compare(&b, &a), 1);
    // Unmapped before the release, which thus can't depend on the mapping.
    uvm_unmap1(&other->vm_map_, BASE, BASE + PAGE_SIZE, 0);
    uvm_voaddr_release(&b);
    KCHECK(!uvm_voaddr_acquire(&other->vm_map_, BASE + 4, &b));

    uvm_voaddr_release(&a);
    uvmspace_free(one);
    uvmspace_free(other);
    uao_detach(uobj);
}

// Returns 0 when everything was moved, an error as a positive number, or the count of bytes left
// over as a negative one.
static int transfer(vmspace *vm, vaddr_t va, void *buffer, std::size_t size, uio_rw direction)
{
    iovec iov = {as_user_ptr(buffer), size};
    uio uio = {&iov, 1, off_t(va), size, direction, nullptr};

    uio_setup_sysspace(&uio);
    int error = uvm_io(&vm->vm_map_, &uio, 0);
    return error ? error : -int(uio.uio_resid);
}

/* What a debugger does: also where the program itself may only read. */
KTEST(memory_of_another_program)
{
    vmspace *vm = new_space();
    char text[] = "over the edge";

    map_pages(vm, BASE, 3, nullptr, VM_PROT_READ);
    const vaddr_t va = BASE + PAGE_SIZE - 5;
    // The text has 14 bytes with its end, five for the first page and nine for the second. The
    // mapping is read-only, but its maximum protection allows the write.
    KCHECK_EQ(transfer(vm, va, text, sizeof(text), UIO_WRITE), 0);
    KCHECK_EQ(user_load(vm, va + 5), 't');
    // Spoils one byte, so that the check after the read can't pass on what was in the buffer
    // already.
    text[5] = 0;
    KCHECK_EQ(transfer(vm, va, text, sizeof(text), UIO_READ), 0);
    KCHECK_EQ(text[5], 't');
    KCHECK_EQ(transfer(vm, BASE + 3 * PAGE_SIZE - 5, text, sizeof(text), UIO_READ), EINVAL);

    /* The end of what programs have. */
    map_pages(vm, VM_MAXUSER_ADDRESS - PAGE_SIZE, 1);
    KCHECK_EQ(transfer(vm, VM_MAXUSER_ADDRESS - 4, text, 4, UIO_READ), 0);
    // The request is cut at the end of user addresses: four of the six bytes are moved, two are
    // left over, and that is no error.
    KCHECK_EQ(transfer(vm, VM_MAXUSER_ADDRESS - 4, text, 6, UIO_READ), -2);
    KCHECK_EQ(transfer(vm, VM_MAXUSER_ADDRESS, text, 4, UIO_READ), -4);
    // Five bytes from four below the top would run past the last address, which is refused and not
    // cut.
    KCHECK_EQ(transfer(vm, -vaddr_t{4}, text, 5, UIO_READ), EIO);
    uvmspace_free(vm);
}
