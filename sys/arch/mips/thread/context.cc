/*
 * Contexts of programs: how signal handlers, getcontext() and debuggers see the registers. A
 * program never chooses its Status: that would be choosing to be the kernel.
 */
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/options.h"
#include "arch/mips/thread/fpu_dsp.h"
#include "arch/mips/trap/userret.h"
#include "kern/process/proc.h"
#include "kern/signal/signal.h"
#include "kern/thread/life.h"
#include "kern/thread/ras.h"
#include "lib/libkern/string.h"
#include "lib/libkern/words.h"
#include "machine/signal.h"
#include "machine/thread.h"

void cpu_getmcontext(lwp *l, mcontext_t *mc, unsigned *flags)
{
    const trapframe *tf = l->l_md.md_utf;
    proc *p = l->l_proc;

    KASSERT(l == curlwp);
    copy_words<31>(&mc->__gregs[1], &tf->tf_regs[1]);
    mc->__gregs[_REG_MDLO] = tf->tf_regs[TF_LO];
    mc->__gregs[_REG_MDHI] = tf->tf_regs[TF_HI];
    mc->__gregs[_REG_CAUSE] = tf->tf_regs[TF_CAUSE];
    mc->__gregs[_REG_EPC] = tf->tf_regs[TF_PC];
    mc->__gregs[_REG_SR] = tf->tf_regs[TF_SR];
    mc->__gregs[0] = mc->mc_pad0 = 0;
    mc->_mc_tlsbase = reinterpret_cast<vaddr_t>(l->l_private);
    if (p->p_raslist) {
        vaddr_t start = ras_lookup(p, tf->tf_regs[TF_PC]);
        if (start != RAS_NOWHERE)
            mc->__gregs[_REG_EPC] = start;
    }
    *flags |= _UC_CPU | _UC_TLSBASE;

    if (fpu_used_p(l)) {
        fpu_save(l);
        memcpy(mc->__fpregs, uarea_pcb(l->l_addr)->pcb_fpregs, sizeof(mc->__fpregs));
        *flags |= _UC_FPU;
    }
    if (dsp_used_p(l)) {
        dsp_save(l);
        memcpy(mc->__dspregs, uarea_pcb(l->l_addr)->pcb_dspregs, sizeof(mc->__dspregs));
        *flags |= _UC_DSP;
    }
}

int cpu_mcontext_validate(lwp *, const mcontext_t *)
{
    return 0;
}

int cpu_setmcontext(lwp *l, const mcontext_t *mc, unsigned flags)
{
    trapframe *tf = l->l_md.md_utf;

    if (flags & _UC_CPU) {
        copy_words<31>(&tf->tf_regs[1], &mc->__gregs[1]);
        tf->tf_regs[TF_LO] = mc->__gregs[_REG_MDLO];
        tf->tf_regs[TF_HI] = mc->__gregs[_REG_MDHI];
        tf->tf_regs[TF_CAUSE] = mc->__gregs[_REG_CAUSE];
        tf->tf_regs[TF_PC] = mc->__gregs[_REG_EPC];
        md_frame_changed(l);
    }
    if (flags & _UC_TLSBASE)
        lwp_setprivate(l, reinterpret_cast<void *>(mc->_mc_tlsbase));
    if (flags & _UC_FPU) {
        /* The thread counts as a user of the registers from now on. */
        fpu_load();
        memcpy(uarea_pcb(l->l_addr)->pcb_fpregs, mc->__fpregs, sizeof(mc->__fpregs));
    }
    if ((flags & _UC_DSP) && dsp_present()) {
        dsp_discard(l, true);
        memcpy(uarea_pcb(l->l_addr)->pcb_dspregs, mc->__dspregs, sizeof(mc->__dspregs));
    }

    unsigned stack = l->l_sigstk.ss_flags; /* changed by nobody but the thread itself */
    if (flags & _UC_SETSTACK)
        stack |= SS_ONSTACK;
    if (flags & _UC_CLRSTACK)
        stack &= ~SS_ONSTACK;
    if (stack != unsigned(l->l_sigstk.ss_flags)) {
        mutex_guard guard(*l->l_proc->p_lock);
        l->l_sigstk.ss_flags = stack;
    }
    return 0;
}

int cpu_lwp_setprivate(lwp *l, void *address)
{
    if (l == curlwp && (mips_options.mips_cpu_flags & CPU_MIPS_HAVE_USERLOCAL))
        mipsNN_cp0_userlocal_write(reinterpret_cast<std::uint32_t>(address));
    return 0;
}
