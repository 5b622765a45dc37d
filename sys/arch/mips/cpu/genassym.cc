/*
 * Constants and record offsets for the assembler sources. The build compiles this to
 * assembler text and turns each marked line into a `#define`.
 */
#include "abi/errno.h"
#include "arch/mips/cpu/options.h"
#include "kern/cpu/info.h"
#include "kern/process/life/emul.h"
#include "kern/process/proc.h"
#include "kern/sync/mutex.h"
#include "kern/sync/rwlock.h"
#include "kern/syscall/sysent.h"
#include "kern/thread/lwp.h"
#include "machine/ipl.h"

// The "i" constraint accepts only values known when compiling, which then appear as plain numbers
// between the marks. `#name` puts the name into the text as it is spelled here.
#define CONSTANT(name, value)     asm volatile("@@ " #name " %0 @@" ::"i"(value))
#define OFFSET(name, type, field) CONSTANT(name, offsetof(type, field))

/* The parts of one word. */
static_assert(offsetof(lwp, l_kpriority) % 4 == 0 && sizeof(lwp::l_kpriority) == 1 &&
              offsetof(lwp, l_blcnt) == offsetof(lwp, l_kpriority) + 1 &&
              offsetof(lwp, l_psrefs) == offsetof(lwp, l_kpriority) + 2);

// Exists only to give the marked lines a function to stand in. It is not static, since an unused
// static function could be dropped together with its lines.
void constants();
void constants()
{
    CONSTANT(ASM_EFAULT, EFAULT);
    CONSTANT(ASM_ONFAULT_NOW, ONFAULT_NOW);
    CONSTANT(ASM_ENAMETOOLONG, ENAMETOOLONG);
    CONSTANT(ASM_IPL_HIGH, IPL_HIGH);
    CONSTANT(ASM_IPL_SCHED, IPL_SCHED);
    CONSTANT(ASM_IPL_VM, IPL_VM);
    CONSTANT(ASM_IPL_SOFTNET, IPL_SOFTNET);
    CONSTANT(ASM_IPL_SOFTCLOCK, IPL_SOFTCLOCK);

    // Zero is taken for granted, as no constant for RW_READER is handed to the assembler sources.
    // Another value stops the build here.
    static_assert(RW_READER == 0);
    CONSTANT(ASM_RW_READ_INCR, RW_READ_INCR);
    CONSTANT(ASM_RW_WRITE_LOCKED, RW_WRITE_LOCKED);

    OFFSET(CI_CURLWP, cpu_info, ci_curlwp);
    OFFSET(CI_CPL, cpu_info, ci_cpl);
    OFFSET(CI_IDEPTH, cpu_info, ci_idepth);
    OFFSET(CI_WANT_RESCHED, cpu_info, ci_want_resched);
    OFFSET(CI_MTX_COUNT, cpu_info, ci_mtx_count);
    OFFSET(CI_MTX_OLDSPL, cpu_info, ci_mtx_oldspl);
    OFFSET(CI_MTX_FIRST, cpu_info, ci_mtx_first);
    OFFSET(CI_PMAP_USER_SEGTAB, cpu_info, ci_pmap_user_segtab);
    OFFSET(CI_PMAP_KERN_SEGTAB, cpu_info, ci_pmap_kern_segtab);

    // The low half of a 64-bit counter lies 4 bytes in, as the processor is big-endian: a counter
    // at offset 40 gives 44.
    CONSTANT(CI_NSYSCALL_LOW, offsetof(cpu_info, ci_data.cpu_nsyscall) + 4);

    OFFSET(L_CPU, lwp, l_cpu);
    OFFSET(L_ADDR, lwp, l_addr);
    OFFSET(L_PROC, lwp, l_proc);
    OFFSET(L_SYSENT, lwp, l_sysent);
    // Stands for three fields: l_blcnt is one byte further and l_psrefs two. The assertion above
    // keeps this offset a multiple of 4, so one aligned word load can fetch them together.
    OFFSET(L_KPRIORITY, lwp, l_kpriority);
    OFFSET(L_PRIVATE, lwp, l_private);
    OFFSET(L_MD_UTF, lwp, l_md.md_utf);
    OFFSET(L_MD_ASTPENDING, lwp, l_md.md_astpending);
    OFFSET(L_MD_UPTE, lwp, l_md.md_upte);

    OFFSET(P_EMUL, proc, p_emul);
    OFFSET(P_MD_SYSCALL, proc, p_md.md_syscall);
    OFFSET(P_RASLIST, proc, p_raslist);

    OFFSET(E_NSYSENT, emul, e_nsysent);
    OFFSET(E_SYSENT, emul, e_sysent);
    OFFSET(SY_NARG, struct sysent, sy_narg);
    OFFSET(SY_FLAGS, struct sysent, sy_flags);
    OFFSET(SY_CALL, struct sysent, sy_call);
    CONSTANT(ASM_SYCALL_INDIRECT, SYCALL_INDIRECT);
    CONSTANT(ASM_SYS_MAXARGS, SYS_MAXARGS);
    // The size has no constant of its own. Entry n of a table lies 20 * n bytes in, entry 3 at 60,
    // so code that scales by 20 has to change along with the record.
    static_assert(sizeof(struct sysent) == 5 * 4);

    OFFSET(MTX_OWNER, kmutex, mtx_owner);
    OFFSET(MTX_IPL, kmutex, mtx_ipl);
    OFFSET(MTX_LOCK, kmutex, mtx_lock);

    // `struct` is needed because a variable of the same name hides the type.
    OFFSET(OPT_CPU_ID, struct mips_options, mips_cpu_id);
    OFFSET(OPT_FPU_ID, struct mips_options, mips_fpu_id);

    OFFSET(PCB_ONFAULT, pcb, pcb_onfault);
    OFFSET(PCB_S0, pcb, pcb_context.val[L_S0]);
    OFFSET(PCB_T8, pcb, pcb_context.val[L_T8]);
    OFFSET(PCB_SP, pcb, pcb_context.val[L_SP]);
    OFFSET(PCB_S8, pcb, pcb_context.val[L_S8]);
    OFFSET(PCB_RA, pcb, pcb_context.val[L_RA]);
    OFFSET(PCB_SR, pcb, pcb_context.val[L_SR]);

    /* The enumerators count words; the assembler sources mean bytes. */
    CONSTANT(TF_SP, 4 * TF_SP);
    // One name has two units: an index of 2 in C++ is the offset 8 in assembler.
    CONSTANT(TF_V0, 4 * TF_V0);
    CONSTANT(TF_SR, 4 * TF_SR);
    CONSTANT(TF_LO, 4 * TF_LO);
    CONSTANT(TF_HI, 4 * TF_HI);
    CONSTANT(TF_CAUSE, 4 * TF_CAUSE);
    CONSTANT(TF_PC, 4 * TF_PC);

    CONSTANT(ASM_USPACE, USPACE);
    // From here some names differ between the two sides: CALLFRAME_SIZE loses its last letter, and
    // KERNFRAME_CALL becomes KERNFRAME_TF. A search for one spelling misses the other.
    CONSTANT(CALLFRAME_SIZ, CALLFRAME_SIZE);
    CONSTANT(KERNFRAME_TF, KERNFRAME_CALL);
    CONSTANT(KERNFRAME_SIZ, KERNFRAME_SIZE);
    CONSTANT(TRAPFRAME_SIZ, sizeof(trapframe));
}
