/* New threads and their kernel stacks. */
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/stubs.h"
#include "arch/mips/mmu/pte.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "machine/thread.h"
#include "uvm/page/page.h"
#include "uvm/page/physseg.h"
#include "uvm/pmap/pmap.h"

static bool direct_mapped(const void *uarea)
{
    return vaddr_t(uarea) < MIPS_KSEG2_START;
}

/* The entry that stays in the TLB while the thread runs: its stack must never miss. */
static pt_entry_t wired_entry(const void *uarea)
{
    const pt_entry_t *pte = pmap_pte_lookup(pmap_kernel(), vaddr_t(uarea));

    KASSERT(pte && (*pte & PTE_V) && (*pte & PTE_G));
    return pte_for_tlb(*pte);
}

void cpu_lwp_fork(lwp *parent, lwp *child, const lwp_entry &entry)
{
    auto *child_pcb = uarea_pcb(child->l_addr);
    trapframe *tf = uarea_trapframe(child->l_addr);

    KASSERT(parent == curlwp || parent == &lwp0);

    *child_pcb = *uarea_pcb(parent->l_addr);
    *tf = *parent->l_md.md_utf;
    if (entry.stack)
        tf->tf_regs[TF_SP] = vaddr_t(entry.stack) + entry.stack_size;

    child->l_md = {.md_utf = tf};
    if (!direct_mapped(child->l_addr))
        child->l_md.md_upte[0] = wired_entry(child->l_addr);

    /* The first switch to the child "returns" into the trampoline. */
    std::uint32_t *context = child_pcb->pcb_context.val;
    context[L_S0] = std::uint32_t(entry.function);
    context[L_S0 + 1] = std::uint32_t(entry.argument ? entry.argument : child);
    context[L_SP] = std::uint32_t(tf);
    context[L_RA] = std::uint32_t(mips_locore_jumpvec[JUMPVEC_LWP_TRAMPOLINE]);
    context[L_T8] = std::uint32_t(child);
    KASSERT_TEXT(context[L_SR] & MIPS_SR_INT_IE, "pcb2->pcb_context.val[_L_SR] & MIPS_SR_INT_IE");
}

void cpu_proc_fork(proc *parent, proc *child)
{
    child->p_md.md_abi = parent->p_md.md_abi;
}

void cpu_lwp_free(lwp *, int) {}
void cpu_lwp_free2(lwp *) {}

vaddr_t cpu_lwp_pc(lwp *l)
{
    return l->l_md.md_utf->tf_regs[TF_PC];
}

void *cpu_uarea_alloc(bool system)
{
    uvm_paddr_t low = ptoa(uvm_physseg_get_avail_start(uvm_physseg_get_first()));
    uvm_paddr_t high = ptoa(uvm_physseg_get_highest_frame());
    pglist pages;

    if (high > DIRECT_MAP_SIZE) {
        if (!system)
            return nullptr;
        high = DIRECT_MAP_SIZE;
    }

    int error = uvm_pglistalloc(USPACE, low, high, USPACE, 0, &pages, 1, true);
    if (error) {
        if (!system)
            return nullptr;
        panic("%s: uvm_pglistalloc failed: %d", "cpu_uarea_alloc", error);
    }
    return reinterpret_cast<void *>(pmap_map_poolpage(uvm_vm_page_to_phys(pages.first())));
}

bool cpu_uarea_free(void *uarea)
{
    if (vaddr_t(uarea) >= MIPS_KSEG1_START || vaddr_t(uarea) < MIPS_KSEG0_START)
        return false;
    uvm_pagefree(uvm_phys_to_vm_page(pmap_unmap_poolpage(vaddr_t(uarea))));
    return true;
}
