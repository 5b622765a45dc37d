/*
 * Gives a thread a fresh user state when it starts a program, lets a debugger read and change that
 * state, and serves the system call that flushes the caches. The general registers are in the trap
 * frame that l_md.md_utf points to, those of the floating-point unit in the pcb. When a whole
 * frame is replaced, md_frame_changed() follows, and what the unit holds is saved or dropped
 * before the pcb is read or written.
 */
#include "arch/velmora/process_machdep.h"
#include "abi/errno.h"
#include "arch/mips/mmu/cache.h"
#include "arch/mips/thread/fpu_dsp.h"
#include "arch/mips/trap/userret.h"
#include "kern/exec/exec_image.h"
#include "kern/process/proc.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "machine/syscalls.h"
#include "machine/thread.h"

/* User mode, with everything open once the exception is left. */
static constexpr std::uint32_t SR_USER = 0xff13;

void setregs(lwp *l, exec_image *image, vaddr_t stack)
{
    trapframe *tf = l->l_md.md_utf;

    memset(tf, 0, sizeof(*tf));
    tf->tf_regs[TF_SP] = stack;
    tf->tf_regs[TF_A0] = stack;
    // Position-independent code works out its global pointer from T9, which must therefore hold
    // the entry address. The low two bits go because instructions are four bytes wide.
    tf->tf_regs[TF_PC] = tf->tf_regs[TF_T9] = image->ep_entry & ~vaddr_t{3};
    tf->tf_regs[TF_SR] = SR_USER;
    tf->tf_regs[TF_A3] = l->l_proc->p_psstrp;
    l->l_md.md_ss_addr = 0;
    md_frame_changed(l);
    fpu_forget(l);
    dsp_discard(l, false);
}

int process_read_regs(lwp *l, reg *regs)
{
    memcpy(regs, l->l_md.md_utf, sizeof(*regs));
    // The frame uses this slot for the system call, but the register itself reads as zero.
    regs->r_regs[TF_ZERO] = 0;
    return 0;
}

int process_write_regs(lwp *l, const reg *regs)
{
    trapframe *tf = l->l_md.md_utf;
    // Status holds the processor's mode and interrupt bits, so the debugger's value for it is not
    // taken.
    const std::uint32_t status = tf->tf_regs[TF_SR];
    const std::uint32_t call = tf->tf_regs[TF_ZERO]; /* the system call may have to begin again */

    memcpy(tf, regs, sizeof(*regs));
    tf->tf_regs[TF_SR] = status;
    tf->tf_regs[TF_ZERO] = call;
    md_frame_changed(l);
    return 0;
}

int process_read_fpregs(lwp *l, fpreg *regs, std::size_t *size)
{
    KASSERT(*size == sizeof(*regs));
    fpu_save(l);
    memcpy(regs, uarea_pcb(l->l_addr)->pcb_fpregs, sizeof(*regs));
    return 0;
}

int process_write_fpregs(lwp *l, const fpreg *regs, [[maybe_unused]] std::size_t size)
{
    KASSERT_TEXT(size == sizeof(*regs), "regslen == sizeof(struct fpreg_oabi)");
    // Dropped first, or live registers saved later would write over the new values.
    fpu_discard(l);
    memcpy(uarea_pcb(l->l_addr)->pcb_fpregs, regs, sizeof(*regs));
    return 0;
}

int process_sstep(lwp *l, int on)
{
    if (on)
        mips_singlestep(l);
    return 0;
}

int process_set_pc(lwp *l, vaddr_t pc)
{
    l->l_md.md_utf->tf_regs[TF_PC] = pc;
    return 0;
}

namespace
{
enum : int { MIPS_CACHEFLUSH = 0, MIPS_CACHECTL = 1 };

struct cache_request {
    vaddr_t va;
    vsize_t nbytes;
    std::int32_t how;
};
} // namespace

static int flush_caches(int which)
{
    if (which < 1 || which > 3) /* instructions, data, both */
        return EINVAL;
    // The address range of the request plays no part: both caches are treated whole, for any of
    // the three kinds.
    mips_cache_ops.icache_sync_all();
    mips_cache_ops.pdcache_wbinv_all();
    return 0;
}

int sys_sysarch(lwp *, const sys_sysarch_args *uap, register_t *)
{
    cache_request request;

    if (uap->op != MIPS_CACHEFLUSH && uap->op != MIPS_CACHECTL)
        return ENOSYS;
    if (int error = copyin(uap->parms, &request, sizeof(request)))
        return error;
    if (uap->op == MIPS_CACHEFLUSH)
        return flush_caches(request.how);
    return request.how == 0 || request.how == 1 ? EOPNOTSUPP : EINVAL; /* no page is uncached */
}
