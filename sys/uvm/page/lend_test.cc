/* Which pages of a program's buffer are lent to it, and which ones get a copy. */
#include "kern/process/proc.h"
#include "kern/test/ktest.h"
#include "kern/test/model_file.h"
#include "kern/test/user_memory.h"
#include "uvm/glue.h"
#include "uvm/page/lend.h"
#include "uvm/page/loan.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pdpolicy.h"

static constexpr int PAGES = 3;
static constexpr vaddr_t BUFFER = 0x400000, SECOND = BUFFER + PAGE_SIZE,
                         END = BUFFER + PAGES * PAGE_SIZE;

namespace
{

/*
 * A program with a buffer that it has used, and a file of the same size that is in memory. The
 * kernel's process stands in for it.
 */
class reader
{
public:
    // With used false, the second page is never written to, so it has no anon that could borrow.
    explicit reader(int inheritance = UVM_INHERIT_COPY, bool used = true)
        : kernels_(curproc()->p_vmspace)
    {
        uvmspace_switch(curlwp, uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false));
        vm = curproc()->p_vmspace;
        map = &vm->vm_map_;
        vaddr_t va = BUFFER;
        // Without an object and with UVM_FLAG_COW this is private memory, the only kind that
        // uvm_lend accepts.
        int error = uvm_map(map, &va, END - BUFFER, nullptr, UVM_UNKNOWN_OFFSET, 0,
                            UVM_MAPFLAG(VM_PROT_READ | VM_PROT_WRITE, VM_PROT_ALL, inheritance,
                                        UVM_ADVICE_RANDOM, UVM_FLAG_FIXED | UVM_FLAG_COW));
        KCHECK_EQ(error, 0);
        for (int i = 0; i < PAGES; i++) {
            file_.stored()[ptoa(i)] = char('a' + i);
            // The first store makes the amap, and each store an anon with a page, which a loan can
            // then take the place of.
            if (used || i != 1)
                KCHECK(user_store(vm, BUFFER + ptoa(i), 1));
        }
        // A loan that is returned at once brings the file's pages into memory and tells which they
        // are. The pointers are kept to recognize these pages later.
        error = uvm_loanuobjpages(file_.object(), 0, PAGES, pages_);
        KCHECK_EQ(error, 0);
        uvm_unloan(reinterpret_cast<void **>(pages_), PAGES, UVM_LOAN_TOPAGE);
        for (vm_page *pg : pages_)
            pg->mdpage.mdpg_attrs |= VM_PAGEMD_REFERENCED;
    }
    ~reader()
    {
        // The space must not be the current one any more when it is freed.
        uvmspace_switch(curlwp, kernels_);
        uvmspace_free(vm);
    }
    reader(const reader &) = delete;
    reader &operator=(const reader &) = delete;

    vsize_t read() { return uvm_lend(file_.object(), 0, user_ptr<void>(BUFFER), END - BUFFER); }

    bool is_lent(int page) const
    {
        // The contents cannot tell a loan from a copy, so the physical page behind the mapping is
        // compared.
        uvm_paddr_t pa = 0;
        return pmap_extract(map->pmap, BUFFER + ptoa(page), &pa) &&
               uvm_phys_to_vm_page(pa) == pages_[page];
    }

    /* As the page daemon does with one that it has to write. */
    vm_page *page_out(int page)
    {
        vm_page *pg = pages_[page];
        rw_write_guard guard(*pg->uobject->vmobjlock);
        pmap_page_protect(pg, VM_PROT_NONE);
        pg->flags |= PG_BUSY | PG_PAGEOUT;
        uvm_pageout_start(1);
        with_page_locked(pg, uvm_pagedequeue);
        // With PG_PAGEOUT set, this takes the page from its file. The page lives on only because
        // it is lent, so the caller may still look at it.
        uvm_page_unbusy(&pg, 1);
        return pg;
    }

    vmspace *vm;
    vm_map *map;

private:
    vmspace *const kernels_;
    model_file file_{PAGES};
    vm_page *pages_[PAGES];
};

} // namespace

KTEST(what_is_in_use_elsewhere_gets_a_copy)
{
    enum { USUAL, DEVICE, KERNEL, WIRED, READ_ONLY, SHARED, UNUSED, FORKED, CASES };
    // A page may be done and yet not lent: then it was copied. Nothing is done where the entry as
    // a whole is refused; with KERNEL and UNUSED the work stops at the second page, which can be
    // neither lent nor written to.
    static constexpr struct {
        vsize_t done;
        bool lent[PAGES]; /* the case is about the second page */
    } wanted[CASES] = {
        [USUAL] = {PAGES * PAGE_SIZE, {true, true, true}},
        [DEVICE] = {PAGES * PAGE_SIZE, {true, false, true}},
        [KERNEL] = {PAGE_SIZE, {true}}, /* there nobody may write to the page */
        [WIRED] = {},
        [READ_ONLY] = {},
        [SHARED] = {},
        [UNUSED] = {PAGE_SIZE, {true}},
        [FORKED] = {},
    };
    const int anon_pages = count_anon_pages();

    for (int which = 0; which < CASES; which++) {
        reader program(which == SHARED ? UVM_INHERIT_SHARE : UVM_INHERIT_COPY, which != UNUSED);
        const auto device_buffer = reinterpret_cast<void *>(SECOND);
        void *lent = nullptr;
        vmspace *child = nullptr;

        // The wired page cannot be taken from its anon, but it can be written to, so it gets a
        // copy. A loan to the kernel leaves it read-only, and the copy fails as well.
        if (which == DEVICE)
            KCHECK_EQ(uvm_vslock(program.vm, device_buffer, PAGE_SIZE, VM_PROT_WRITE), 0);
        else if (which == KERNEL)
            KCHECK_EQ(uvm_loan(program.map, SECOND, PAGE_SIZE, &lent, UVM_LOAN_TOPAGE), 0);
        else if (which == WIRED)
            KCHECK_EQ(uvm_map_pageable(program.map, BUFFER, END, false, 0), 0);
        else if (which == READ_ONLY)
            KCHECK_EQ(uvm_map_protect(program.map, BUFFER, END, VM_PROT_READ, false), 0);
        else if (which == SHARED || which == FORKED)
            child = uvmspace_fork(program.vm);

        const vsize_t done = program.read();
        KCHECK_EQ(done, wanted[which].done);
        for (int i = 0; i < PAGES; i++) {
            KCHECK_EQ(program.is_lent(i), wanted[which].lent[i]);
            // Beyond what is done the buffer keeps its old contents, so only the part before that
            // is compared with the file.
            if (ptoa(i) < done)
                KCHECK_EQ(user_load(program.vm, BUFFER + ptoa(i)), 'a' + i);
        }
        // Undone while the program's space still exists: the reader goes at the end of this turn.
        if (which == DEVICE)
            uvm_vsunlock(program.vm, device_buffer, PAGE_SIZE);
        else if (which == KERNEL)
            uvm_unloan(&lent, 1, UVM_LOAN_TOPAGE);
        else if (child)
            uvmspace_free(child);
    }
    // Neither the freed pages nor the borrowed ones may leave the count changed, over all cases.
    KCHECK_EQ(count_anon_pages(), anon_pages);
}

KTEST(memory_that_is_given_up_does_not_show_the_file)
{
    reader program;

    KCHECK_EQ(program.read(), END - BUFFER);
    KCHECK_EQ(uvm_map_clean(program.map, BUFFER, SECOND, PGO_FREE), 0);
    // The anon is gone with its loan, so fresh memory appears here and not the file's 'a'. The
    // neighbour keeps its loan.
    KCHECK_EQ(user_load(program.vm, BUFFER), 0);
    KCHECK_EQ(user_load(program.vm, SECOND), 'b');
}

/* Who writes to what he reads would pay for a loan and for a copy. */
KTEST(after_a_write_reads_are_copied_for_a_while)
{
    reader program;
    int copied = 0;

    KCHECK_EQ(program.read(), END - BUFFER);
    // The write ends the loan of the second page and sets an_copies in its anon. Each read that
    // copies takes one off, and at zero the page is lent again.
    KCHECK(user_store(program.vm, SECOND, 1));
    do {
        KREQUIRE(copied++ < 100);
        KCHECK_EQ(program.read(), END - BUFFER);
        KCHECK_EQ(user_load(program.vm, SECOND), 'b');
        // The neighbours were not written to, so their loans last through all the reads.
        KCHECK(program.is_lent(0) && program.is_lent(2));
    } while (!program.is_lent(1));
    // The last read counted is the one that lent the page again, so at least ten before it made
    // copies.
    KCHECK(copied > 10);
}

/* It may be all that the page daemon finds. */
KTEST(a_lent_page_that_its_file_was_rid_of_can_go_to_swap)
{
    reader program;

    KCHECK_EQ(program.read(), END - BUFFER);
    vm_page *pg = program.page_out(1);
    KCHECK_EQ(pg->uobject, nullptr);
    // page_out took it off its queue. It has to be back on one, now for the anon's sake, or the
    // page daemon would never find it.
    KCHECK(uvmpdpol_pageisqueued_p(pg));
    KCHECK_EQ(user_load(program.vm, SECOND), 'b');
}
