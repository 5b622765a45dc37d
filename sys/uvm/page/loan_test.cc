/*
 * Pages that the kernel has borrowed keep their contents, whatever their owners do meanwhile, and
 * the owners notice nothing.
 */
#include "abi/errno.h"
#include "kern/test/ktest.h"
#include "kern/test/model_file.h"
#include "kern/test/pages.h"
#include "kern/test/user_memory.h"
#include "uvm/amap/amap.h"
#include "uvm/glue.h"
#include "uvm/object/aobj.h"
#include "uvm/page/loan.h"
#include "uvm/pager/ubc.h"
#include "uvm/uio.h"

// Runs page loans against a model of what a program's memory should hold. The random run notes the
// expected first byte of each page next to the real memory, borrows pages through the map or
// straight from the file's object, and compares each lent page with the value noted at the time of
// the loan before giving it back. The tests after it set up single situations: refused loans, a
// lent anon, a lent page that gets wired, and an anon living on an object's page. Loans left over
// would show in the counts of anon, wired and free pages taken before and after.
static constexpr int PAGES = 12;
static constexpr vaddr_t OWN = 0x400000, SHARED = 0x1000000, COPIED = 0x2000000;
static constexpr vm_prot_t RW = VM_PROT_READ | VM_PROT_WRITE;

static vmspace *new_space()
{
    return uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
}

// Null for `uobj` gives anonymous memory. An object is mapped from its offset 0, so page n of the
// area is page n of the object, and callers take a reference for the mapping first. A private
// mapping is copied on write and on fork, a shared one stays shared in both cases.
static void map(vmspace *vm, vaddr_t va, int pages, uvm_object *uobj, bool shared,
                vm_prot_t prot = RW)
{
    KCHECK_EQ(uvm_map(&vm->vm_map_, &va, ptoa(pages), uobj, uobj ? voff_t{0} : UVM_UNKNOWN_OFFSET,
                      0,
                      UVM_MAPFLAG(prot, VM_PROT_ALL, shared ? UVM_INHERIT_SHARE : UVM_INHERIT_COPY,
                                  UVM_ADVICE_NORMAL,
                                  UVM_FLAG_FIXED | (shared ? 0u : unsigned(UVM_FLAG_COW)))),
              0);
}

// Reads through the kernel's own view of physical memory, so it works for a page that no program
// maps any more.
static std::uint8_t &first_byte(const vm_page *pg)
{
    return *reinterpret_cast<std::uint8_t *>(pmap_md_pool_phystov(uvm_vm_page_to_phys(pg)));
}

/* What the page tables have at an address. */
static vm_page *page_at(vmspace *vm, vaddr_t va)
{
    // Does not fault anything in: an address that was never touched gives null, so the tests load,
    // store or wire there first.
    uvm_paddr_t pa = 0;
    return pmap_extract(vm->vm_map_.pmap, va, &pa) ? uvm_phys_to_vm_page(pa) : nullptr;
}

namespace
{

struct loan {
    int count; /* 0: none */
    vm_page *pages[PAGES];
    // First bytes as they were when the pages were borrowed. Later writes by the owners change the
    // model in `lender`, not these.
    std::uint8_t values[PAGES];
};

/* A program with three kinds of memory, the first byte of each of its pages, and loans of them. */
struct lender {
    static constexpr vaddr_t AREAS[] = {OWN, SHARED, COPIED};
    model_file file{PAGES};
    vmspace *vm = new_space();
    // First index as in AREAS: 0 for OWN, 1 for SHARED, 2 for COPIED.
    std::uint8_t values[3][PAGES] = {};
    // Once set, what is written to the file no longer shows in that page of COPIED. It is not
    // reset, since COPIED stays mapped for the whole run and a forked child has the same private
    // pages.
    bool own_copy[PAGES] = {}; /* of COPIED */
    loan loans[8] = {};

    lender()
    {
        map(vm, OWN, PAGES, nullptr, false);
        map(vm, SHARED, PAGES, file.reference(), true);
        map(vm, COPIED, PAGES, file.reference(), false);
    }

    /* What is written to the file is seen through its mappings. */
    void wrote(int area, int page, std::uint8_t value)
    {
        // A 7 written to page 3 of SHARED goes to values[1][3], and to values[2][3] too as long as
        // COPIED has no copy of page 3. A 7 written to page 3 of COPIED changes values[2][3] alone
        // and cuts that page off from the file.
        values[area][page] = value;
        if (area == 1 && !own_copy[page])
            values[2][page] = value;
        if (area == 2)
            own_copy[page] = true;
    }

    void store(int area, int page)
    {
        const auto value = std::uint8_t(ktest_random());
        KCHECK(user_store(vm, AREAS[area] + ptoa(page), value));
        wrote(area, page, value);
    }

    void write_file(int first, int count)
    {
        // Static, which keeps twelve pages off the kernel stack.
        static constinit char data[PAGES * PAGE_SIZE];
        const auto value = std::uint8_t(ktest_random());
        // Each page starts with a value of its own, wrapping at 256: from 254, four pages get 254,
        // 255, 0, 1. The model below is cut to eight bits in the same way.
        for (int i = 0; i < count; i++)
            data[ptoa(i)] = char(value + i);
        iovec piece = {as_user_ptr(data), std::uint32_t(ptoa(count))};
        uio uio = {.uio_iov = &piece,
                   .uio_iovcnt = 1,
                   .uio_offset = voff_t(ptoa(first)),
                   .uio_resid = vsize_t(ptoa(count)),
                   .uio_rw = UIO_WRITE,
                   .uio_vmspace = &vmspace0};
        // An odd value takes the path with UBC_BUSYPAGES, an even one the path without, so a run
        // goes through both.
        KCHECK_EQ(ubc_uiomove(file.object(), &uio, ptoa(count), UVM_ADVICE_NORMAL,
                              UBC_WRITE | (value % 2 ? int{UBC_BUSYPAGES} : 0)),
                  0);
        for (int i = 0; i < count; i++)
            wrote(1, first + i, std::uint8_t(value + i));
    }

    // The slot must be empty, or the loans it still holds would be lost. Borrowing only reads, so
    // `own_copy` stays as it is even for COPIED.
    void borrow(loan &l, int area, int first, int count)
    {
        // Only SHARED can be borrowed from the object directly: its pages are the object's at the
        // same offsets, while COPIED may have copies that the object knows nothing of.
        const bool from_object = area == 1 && ktest_random() % 2;
        l.count = count;
        KCHECK_EQ(from_object
                      ? uvm_loanuobjpages(file.object(), voff_t(ptoa(first)), count, l.pages)
                      : uvm_loan(&vm->vm_map_, AREAS[area] + ptoa(first), ptoa(count),
                                 reinterpret_cast<void **>(l.pages), UVM_LOAN_TOPAGE),
                  0);
        for (int i = 0; i < count; i++)
            l.values[i] = values[area][first + i];
    }

    static void give_back(loan &l)
    {
        // The comparison comes before the pages are returned, since a page whose owner has gone is
        // freed with its last loan. An empty slot passes through with a count of 0.
        for (int i = 0; i < l.count; i++)
            KCHECK_EQ(first_byte(l.pages[i]), l.values[i]);
        uvm_unloan(reinterpret_cast<void **>(l.pages), l.count, UVM_LOAN_TOPAGE);
        l.count = 0;
    }

    void unmap_and_map_again()
    {
        // Loans of the old pages stay open across this and must keep their bytes, while the new
        // mapping reads as zeroes.
        uvm_unmap1(&vm->vm_map_, OWN, OWN + ptoa(PAGES), 0);
        map(vm, OWN, PAGES, nullptr, false);
        for (int page = 0; page < PAGES; page++)
            values[0][page] = 0;
    }

    /* The child has the same memory; sometimes it is the one who goes on. */
    void fork()
    {
        vmspace *child = uvmspace_fork(vm);
        const int page = int(ktest_random() % PAGES);
        KCHECK_EQ(user_load(child, OWN + ptoa(page)), values[0][page]);
        // The parent must not see this 1. If the child is dropped, the model stays as it was and a
        // later agrees() would notice a leak from one to the other; if the child goes on, only
        // this one value differs from the parent's.
        KCHECK(user_store(child, OWN + ptoa(page), 1));
        if (ktest_random() % 2) {
            uvmspace_free(child);
            return;
        }
        uvmspace_free(vm);
        vm = child;
        values[0][page] = 1;
    }

    void wire(int area, int page)
    {
        const vaddr_t va = AREAS[area] + ptoa(page);
        void *lent;
        // Wiring has to replace a page that is still lent from an earlier step, which is why the
        // count below is 0 even then. As long as it is wired, a new loan is refused.
        KCHECK_EQ(uvm_map_pageable(&vm->vm_map_, va, va + PAGE_SIZE, false, 0), 0);
        // Wiring gives COPIED a private page without any write: the value stays, but the file no
        // longer shows through.
        if (area == 2)
            own_copy[page] = true;
        KCHECK_EQ(page_at(vm, va)->loan_count, 0);
        KCHECK_EQ(uvm_loan(&vm->vm_map_, va, PAGE_SIZE, &lent, UVM_LOAN_TOPAGE), EINVAL);
        KCHECK_EQ(uvm_map_pageable(&vm->vm_map_, va, va + PAGE_SIZE, true, 0), 0);
    }

    bool agrees()
    {
        for (int area = 0; area < 3; area++)
            for (int page = 0; page < PAGES; page++)
                if (user_load(vm, AREAS[area] + ptoa(page)) != values[area][page])
                    return false;
        return true;
    }
};

} // namespace

static void lend_and_write_at_random()
{
    lender program;
    for (int step = 0; step < 3000; step++) {
        const int area = int(ktest_random() % 3), first = int(ktest_random() % PAGES);
        // Keeps the range inside the area: from page 9 at most three pages, from page 11 just one.
        const int count = 1 + int(ktest_random() % unsigned(PAGES - first));
        loan &l = program.loans[ktest_random() % 8];

        switch (ktest_random() % 32) {
        case 0:
            program.fork();
            break;
        case 1:
            program.file.flush();
            break;
        case 2:
            program.unmap_and_map_again();
            break;
        case 3:
        case 4:
            program.wire(area, first);
            break;
        case 5:
        case 6:
        case 7:
            program.write_file(first, count);
            break;
        case 8:
            KREQUIRE(program.agrees());
            break;
        default:
            // 23 of the 32 draws end up here. Odd steps store; even ones give back a slot that is
            // in use or fill an empty one, so a slot is never filled twice.
            if (step % 2)
                program.store(area, first);
            else if (l.count != 0)
                program.give_back(l);
            else
                program.borrow(l, area, first, count);
        }
    }
    KCHECK(program.agrees());
    // The program goes before its loans, so the last comparisons are made on pages that have
    // outlived it.
    uvmspace_free(program.vm);
    for (loan &l : program.loans)
        program.give_back(l);
    program.file.flush();
}

KTEST(what_is_lent_stays_as_it_was)
{
    lend_and_write_at_random(); /* and leave behind what pools keep, and the page of zeroes */
    const int anon_pages = count_anon_pages(), wired = uvmexp.wired;
    const int free_pages = settled_free_pages();

    lend_and_write_at_random();
    KCHECK_EQ(count_anon_pages(), anon_pages);
    KCHECK_EQ(uvmexp.wired, wired);
    KCHECK_EQ(settled_free_pages(), free_pages);
}

/* All or nothing. */
KTEST(loans_that_are_refused)
{
    uvm_object *uobj = uao_create(4 * PAGE_SIZE, 0);
    vmspace *vm = new_space();
    void *lent[8] = {};
    vm_page *pages[4];

    // Pages 0 to 3 are anonymous, 4 to 7 belong to the object, 8 is not mapped and 9 may not be
    // accessed.
    map(vm, OWN, 4, nullptr, false);
    // This reference is for the mapping; the one from uao_create is kept for the direct loan below
    // and dropped at the end.
    uao_reference(uobj);
    map(vm, OWN + ptoa(4), 4, uobj, true);
    map(vm, OWN + ptoa(9), 1, nullptr, false, VM_PROT_NONE);
    for (int i = 0; i < 8; i++)
        KCHECK(user_store(vm, OWN + ptoa(i), std::uint8_t(i)));

    /* Two entries. */
    KREQUIRE(uvm_loan(&vm->vm_map_, OWN, ptoa(8), lent, UVM_LOAN_TOPAGE) == 0);
    for (int i = 0; i < 8; i++)
        KCHECK_EQ(first_byte(static_cast<vm_page *>(lent[i])), i);
    uvm_unloan(lent, 8, UVM_LOAN_TOPAGE);

    // Fails only at page 8, when the eight before it could have been lent; the loop at the end
    // checks that none of them stayed so.
    KCHECK_EQ(uvm_loan(&vm->vm_map_, OWN, ptoa(9), lent, UVM_LOAN_TOPAGE), ENOENT);
    KCHECK_EQ(uvm_loan(&vm->vm_map_, OWN + ptoa(9), PAGE_SIZE, lent, UVM_LOAN_TOPAGE), EINVAL);
    // The same range was lent as pages above, so it is the kind of loan that is refused here.
    KCHECK_EQ(uvm_loan(&vm->vm_map_, OWN, ptoa(8), lent, UVM_LOAN_TOANON), EINVAL);
    // Page 6 of the range is page 2 of the object, so the loan through the map and the one from
    // the object both meet it after pages that could be lent.
    const vaddr_t wired = OWN + ptoa(6);
    KCHECK_EQ(uvm_map_pageable(&vm->vm_map_, wired, wired + PAGE_SIZE, false, 0), 0);
    KCHECK_EQ(uvm_loan(&vm->vm_map_, OWN, ptoa(8), lent, UVM_LOAN_TOPAGE), EINVAL);
    KCHECK_EQ(uvm_loanuobjpages(uobj, 0, 4, pages), EBUSY);
    // The array was not initialized, so the null was put there by the call that failed.
    KCHECK_EQ(pages[0], nullptr);
    for (int i = 0; i < 8; i++) {
        const vm_page *pg = page_at(vm, OWN + ptoa(i));
        KCHECK_EQ(pg->loan_count, 0);
        KCHECK_EQ(pg->flags & PG_BUSY, 0);
    }
    uvmspace_free(vm);
    uao_detach(uobj);
}

KTEST(an_anon_is_lent_as_a_whole)
{
    const int before = count_anon_pages();
    vmspace *vm = new_space();
    void *lent;

    map(vm, OWN, 1, nullptr, false);
    KCHECK(user_store(vm, OWN, 1));
    KREQUIRE(uvm_loan(&vm->vm_map_, OWN, PAGE_SIZE, &lent, UVM_LOAN_TOANON) == 0);
    // The lent anon may not change, so the program has to go on with another one: it reads 2 while
    // the lent anon still has the page with 1. That anon then outlives the address space and goes
    // with uvm_unloan.
    KCHECK(user_store(vm, OWN, 2));
    KCHECK_EQ(first_byte(static_cast<vm_anon *>(lent)->an_page), 1);
    KCHECK_EQ(user_load(vm, OWN), 2);
    uvmspace_free(vm);
    uvm_unloan(&lent, 1, UVM_LOAN_TOANON);
    KCHECK_EQ(count_anon_pages(), before);
}

/* A device reads the page, so it has to stay; to the pager the copy is what the page was. */
KTEST(a_lent_page_of_a_file_is_locked_for_a_device)
{
    constexpr unsigned KNOWN = PG_CLEAN | PG_DIRTY | PG_RDONLY;
    model_file file(1);
    vmspace *vm = new_space();
    const auto buffer = reinterpret_cast<void *>(SHARED);
    void *lent;

    file.stored()[0] = 5;
    map(vm, SHARED, 1, file.reference(), true);
    KCHECK_EQ(user_load(vm, SHARED), 5);
    vm_page *pg = page_at(vm, SHARED);
    // Set by hand, to see below that the copy takes it over.
    pg->flags |= PG_RDONLY; /* a hole */
    KREQUIRE(uvm_loan(&vm->vm_map_, SHARED, PAGE_SIZE, &lent, UVM_LOAN_TOPAGE) == 0);
    KCHECK_EQ(lent, pg);

    // Wiring a lent page is not allowed, so the object has to get a copy first, and it is the copy
    // that is wired.
    KREQUIRE(uvm_vslock(vm, buffer, PAGE_SIZE, VM_PROT_READ) == 0);
    const vm_page *own = page_at(vm, SHARED);
    KCHECK(own != pg);
    KCHECK_EQ(own->wire_count, 1);
    // Still clean, although uvm_pagecopy marks its target dirty: the contents are what the file
    // has.
    KCHECK_EQ(own->flags & KNOWN, PG_CLEAN | PG_RDONLY);
    KCHECK_EQ(first_byte(own), 5);
    uvm_vsunlock(vm, buffer, PAGE_SIZE);
    KCHECK_EQ(own->wire_count, 0);

    uvm_unloan(&lent, 1, UVM_LOAN_TOPAGE);
    // The copy took its place in the object, so the borrowed page had no owner left and was freed
    // with this loan.
    KCHECK(pg->flags & PG_FREE);
    uvmspace_free(vm);
}

/* The object's page stands in for what the anon had. */
static void let_anon_borrow(vmspace *vm, vaddr_t va, uvm_object *uobj)
{
    // The address must have been written to, so that an anon with a page is there, and page 0 of
    // the object must be in memory. Both locks are held to the end, so nobody finds the anon
    // between its old page and the borrowed one.
    vm_page *old = page_at(vm, va);
    vm_anon *anon = old->uanon;
    rw_write_guard guard(*anon->an_lock);
    rw_write_guard object_guard(*uobj->vmobjlock);

    pmap_page_protect(old, VM_PROT_NONE);
    uvm_pagefree(old);
    vm_page *pg = uvm_pagelookup(uobj, 0);
    // Takes write access from the mappings that exist, so the next write from either side faults
    // and the loan can be broken.
    pmap_page_protect(pg, VM_PROT_READ);
    page_guard page(pg);
    pg->uanon = anon;
    pg->loan_count++;
    anon->an_page = pg;
}

KTEST(a_page_that_an_anon_has_borrowed)
{
    enum { ANON_WRITES, OBJECT_WRITES, ANON_GOES, OBJECT_GOES, ANON_IS_WIRED, CASES };
    const int before = count_anon_pages();

    for (int which = 0; which < CASES; which++) {
        uvm_object *uobj = uao_create(PAGE_SIZE, 0);
        vmspace *vm = new_space(), *other = new_space();
        map(vm, OWN, 1, nullptr, false);
        uao_reference(uobj);
        map(other, SHARED, 1, uobj, true);
        KCHECK(user_store(vm, OWN, 1));
        KCHECK(user_store(other, SHARED, 2));
        let_anon_borrow(vm, OWN, uobj);
        // The 1 went with the anon's old page; 2 is what the object's page holds, and both
        // programs now map that one page.
        KCHECK_EQ(user_load(vm, OWN), 2);
        const vm_page *pg = page_at(vm, OWN);
        KCHECK_EQ(page_at(other, SHARED), pg);

        switch (which) {
        case ANON_WRITES:
            // The anon gets a page of its own, and the object keeps the one with 2.
            KCHECK(user_store(vm, OWN, 3));
            KCHECK_EQ(user_load(other, SHARED), 2);
            break;
        case OBJECT_WRITES:
            // Here it is the object that gets a copy, while the anon stays on the old page and its
            // 2.
            KCHECK(user_store(other, SHARED, 3));
            KCHECK_EQ(user_load(vm, OWN), 2);
            break;
        case ANON_GOES:
            uvm_unmap1(&vm->vm_map_, OWN, OWN + PAGE_SIZE, 0);
            KCHECK_EQ(pg->loan_count, 0);
            KCHECK_EQ(user_load(other, SHARED), 2);
            break;
        case OBJECT_GOES:
            // The mapping's reference goes here and the last one with uao_detach. The anon then
            // owns the very same page, no longer as a loan, and dirty. `uobj` is cleared so that
            // the end of the loop does not detach it again.
            uvm_unmap1(&other->vm_map_, SHARED, SHARED + PAGE_SIZE, 0);
            uao_detach(uobj);
            uobj = nullptr;
            KCHECK_EQ(user_load(vm, OWN), 2);
            KCHECK_EQ(page_at(vm, OWN), pg);
            KCHECK_EQ(pg->loan_count, 0);
            KCHECK_EQ(pg->flags & (PG_ANON | PG_CLEAN | PG_DIRTY), PG_ANON | PG_DIRTY);
            break;
        case ANON_IS_WIRED:
            // A wired page may not be a lent one, so the anon gets a copy and its loan ends at
            // once.
            KCHECK_EQ(uvm_map_pageable(&vm->vm_map_, OWN, OWN + PAGE_SIZE, false, 0), 0);
            KCHECK(page_at(vm, OWN) != pg);
            KCHECK_EQ(pg->loan_count, 0);
            break;
        }
        uvmspace_free(vm);
        uvmspace_free(other);
        if (uobj)
            uao_detach(uobj);
    }
    KCHECK_EQ(count_anon_pages(), before);
}
