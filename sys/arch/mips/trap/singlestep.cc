#include "arch/mips/trap/singlestep.h"
#include "abi/errno.h"
#include "arch/mips/trap/branch.h"
#include "arch/mips/trap/copy.h"
#include "arch/mips/trap/userret.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/thread/ras.h"
#include "kern/time/timer/ratecheck.h"
#include "uvm/map/map.h"

/* Program text is read-only, also for its own process: open the page for the moment. */
static int store_instruction(lwp *l, vaddr_t at, std::uint32_t instruction)
{
    if (mips_ustore32_isync(at, instruction) == 0)
        return 0;

    vm_map *map = &l->l_proc->p_vmspace->vm_map_;
    const vaddr_t page = trunc_page(at);
    int error = uvm_map_protect(map, page, page + PAGE_SIZE, VM_PROT_ALL, false);
    if (error)
        return error;
    if (mips_ustore32_isync(at, instruction) != 0)
        error = EFAULT;
    uvm_map_protect(map, page, page + PAGE_SIZE, VM_PROT_READ | VM_PROT_EXECUTE, false);
    return error;
}

/* Debuggers, and the programs that they debug, decide how often. */
static constinit message_limit complaints = {};

int mips_singlestep(lwp *l)
{
    proc *p = l->l_proc;
    const trapframe *tf = l->l_md.md_utf;

    if (l->l_md.md_ss_addr) {
        if (complaints.allows())
            printf("SS %s (%d): breakpoint already set at %#x\n", p->p_comm, p->p_pid,
                   unsigned(l->l_md.md_ss_addr));
        return EFAULT;
    }
    const auto *pcb_ = uarea_pcb(l->l_addr);
    vaddr_t next = mips_emul_branch(tf, tf->tf_regs[TF_PC], pcb_->pcb_fpregs[32]);

    /* A breakpoint in an atomic sequence would send the thread back to its start for ever. */
    while (p->p_raslist && ras_lookup(p, next) != RAS_NOWHERE)
        next += 4;
    l->l_md.md_ss_addr = next;
    l->l_md.md_ss_instr = mips_ufetch32(next);
    return store_instruction(l, next, MIPS_BREAK_SSTEP);
}

void singlestep_remove(lwp *l)
{
    if (store_instruction(l, l->l_md.md_ss_addr, l->l_md.md_ss_instr) != 0 && complaints.allows())
        printf("Warning: can't restore instruction at %#x: 0x%x\n", unsigned(l->l_md.md_ss_addr),
               unsigned(l->l_md.md_ss_instr));
    l->l_md.md_ss_addr = 0;
}
