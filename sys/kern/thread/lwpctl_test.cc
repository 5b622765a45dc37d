/*
 * Checks the control blocks from inside real processes. One process asks twice, shares a block
 * with the kernel, then takes blocks until there are no more; a second one, started like a vfork
 * child, is refused. The test around them compares the number of kernel map entries before and
 * after.
 */
#include "abi/lwpctl.h"
#include "kern/process/life/emul.h"
#include "kern/sched/switch.h"
#include "kern/test/processes.h"
#include "kern/thread/lwp.h"
#include "kern/thread/lwpctl.h"
#include "machine/copy.h"
#include "uvm/fault/fault.h"
#include "uvm/map/map.h"

static constexpr unsigned BLOCKS = 8 * PAGE_SIZE / sizeof(lwpctl);

static vaddr_t hint(proc *, vaddr_t, vsize_t, int)
{
    return 0x10000000;
}

static constexpr emul with_memory = {.e_vm_default_addr = hint};

/* As another thread would: it has no block yet. */
static int alloc_another(vaddr_t *user)
{
    // The old block is forgotten but not freed, so a single thread can use up all of them.
    curlwp->l_lwpctl = nullptr;
    curlwp->l_lcpage = nullptr;
    return lwp_ctl_alloc(user);
}

static void use_all_blocks(void *)
{
    proc *p = curlwp->l_proc;
    vaddr_t first, user, again;
    lwpctl block;

    p->p_emul = &with_memory;
    KCHECK_EQ(lwp_ctl_alloc(&first), 0);
    KCHECK_EQ(lwp_ctl_alloc(&again), 0);
    KCHECK_EQ(again, first);

    /* The program sees what the kernel writes, and the other way round. */
    KCHECK_EQ(uvm_fault_internal(&p->p_vmspace->vm_map_, trunc_page(first), VM_PROT_READ, 0), 0);
    curlwp->l_lwpctl->lc_pctr = 4711;
    KCHECK_EQ(copyin(user_ptr<lwpctl>(first), &block), 0);
    KCHECK_EQ(block.lc_curcpu, 0);
    KCHECK_EQ(block.lc_pctr, 4711u);
    // Sleeping for a tick raises the counter by one, from 4711 to 4712.
    kpause("test", false, 1, nullptr);
    KCHECK_EQ(copyin(user_ptr<lwpctl>(first), &block), 0);
    KCHECK_EQ(block.lc_pctr, 4712u);

    // Block 0 is `first`. The others follow at rising addresses, since the lowest free bit is
    // taken and pages are added in order.
    for (unsigned i = 1; i < BLOCKS; i++) {
        KREQUIRE(alloc_another(&user) == 0);
        KCHECK_EQ(user, first + i * sizeof(lwpctl));
    }
    KCHECK_EQ(alloc_another(&user), ENOMEM);

    /* Gone from the program's memory, it is still the kernel's. */
    uvm_unmap1(&p->p_vmspace->vm_map_, first, first + 8 * PAGE_SIZE, 0);
    // Unmapping the region does not set lp_cur back, so no page can be added.
    KCHECK_EQ(alloc_another(&user), ENOMEM);
    end_process(0);
}

static void have_blocks()
{
    start_process(use_all_blocks);
    KCHECK_EQ(wait_for(P_ALL, 0).status, 0);

    start_process(
        [](void *) {
            vaddr_t user;
            KCHECK_EQ(lwp_ctl_alloc(&user), EBUSY);
            end_process(0);
        },
        nullptr, FORK_PPWAIT | FORK_SHAREVM);
    KCHECK_EQ(wait_for(P_ALL, 0).status, 0);
}

KTEST(threads_have_blocks_until_the_pages_are_full)
{
    // A page still mapped in the kernel after the process has gone would raise this number.
    const int entries = kernel_map->nentries;
    run_process(have_blocks);
    KCHECK_EQ(kernel_map->nentries, entries);
}
