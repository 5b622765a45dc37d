/*
 * A second thread, made by hand: switching to it and back, and running a small program in user
 * mode on it, with system calls and clock interrupts.
 */
#include "abi/errno.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/mmu/cache.h"
#include "arch/mips/mmu/tlb.h"
#include "arch/mips/trap/intr.h"
#include "kern/cpu/info.h"
#include "kern/process/proc.h"
#include "kern/test/ktest.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/thread.h"

extern "C" {
void user_return();
extern const char user_program[], user_program_end[];
}

alignas(USPACE) static char uarea[USPACE];
alignas(LWP_ALIGNMENT) static constinit lwp other = {};
static lwp *tester;
static int rounds;

/* Ready to be switched to: it starts at `start`, at the bottom of its kernel stack. */
static void prepare(void (*start)())
{
    tester = curlwp;
    other = {{{.l_cpu = curcpu()}, {.l_proc = &proc0}}, {.l_addr = uarea}};
    other.l_stat = LSONPROC; /* soft interrupts may come while it runs */
    other.l_pflag = LP_RUNNING;
    cpu_lwp_fork(tester, &other, {});

    std::uint32_t *context = reinterpret_cast<pcb *>(uarea)->pcb_context.val;
    context[L_SP] -= CALLFRAME_SIZE;
    context[L_RA] = std::uint32_t(start);
    context[L_SR] = mips_cp0_status_read();
}

static void take_turns()
{
    for (;;) {
        rounds++;
        KCHECK_EQ(curlwp, &other);
        KCHECK_EQ(curcpu()->ci_curlwp, &other);
        cpu_switchto(&other, tester, false);
    }
}

KTEST(threads_take_turns_and_keep_their_registers)
{
    int s = splsched();

    rounds = 0;
    prepare(take_turns);
    for (int i = 1; i <= 3; i++) {
        lwp *before = cpu_switchto(tester, &other, false);
        KCHECK_EQ(before, &other);
        KCHECK_EQ(rounds, i);
        KCHECK_EQ(curlwp, tester);
        KCHECK_EQ(curcpu()->ci_cpl, IPL_SCHED);
    }
    splx(s);
}

KTEST(longjmp_returns_a_second_time)
{
    static label_t label;
    static int times;

    times = 0;
    if (setjmp(&label) == 0) {
        times++;
        longjmp(&label);
    }
    KCHECK_EQ(++times, 2);
}

/*
 * Counts long enough for a few clock interrupts, in registers that no routine preserves and in
 * one that all do. Then it shows the result in a system call, and ends with a second one.
 */
asm(R"(
    .section .rodata
    .set push
    .set noreorder
    .set noat
user_program:
    li      $s0, 0
    li      $t0, 0
    li      $at, 2000000
1:  addiu   $s0, $s0, 1
    bne     $s0, $at, 1b
    addiu   $t0, $t0, 2
    mtlo    $s0
    rdhwr   $3, $29
    li      $v0, 1
    syscall
    mflo    $a1
    move    $a0, $v0
    li      $v0, 2
    syscall
user_program_end:
    .set pop
    .previous
)");

static constexpr vaddr_t PROGRAM = 0x400000;
static constexpr std::uint32_t COUNT = 2000000;
static constexpr std::uint32_t ANSWER = 0x12345678;

static int answer_syscall(lwp *l, std::uint32_t status, std::uint32_t cause, vaddr_t pc)
{
    std::uint32_t *regs = l->l_md.md_utf->tf_regs;

    KCHECK_EQ(l, &other);
    KCHECK_EQ(status & MIPS_SR_KSU_USER, MIPS_SR_KSU_USER);
    KCHECK_EQ(cause >> 2 & 31, 8u);
    KCHECK_EQ(pc & ~0xfffu, PROGRAM);
    regs[TF_PC] = pc + 4;

    if (regs[TF_V0] == 1) {
        KCHECK_EQ(regs[TF_S0], COUNT);
        KCHECK_EQ(regs[TF_T0], 2 * COUNT);
        KCHECK_EQ(regs[TF_V1], std::uint32_t(l->l_private));
        KCHECK_EQ(regs[TF_SP], 0x7fff0000u);
        regs[TF_V0] = ANSWER;
        curcpu()->ci_want_resched = 0; /* the scheduler does not know this thread */
        return EJUSTRETURN;
    }
    KCHECK_EQ(regs[TF_V0], 2u);
    KCHECK_EQ(regs[TF_A0], ANSWER);
    KCHECK_EQ(regs[TF_A0 + 1], COUNT);
    rounds++;
    cpu_switchto(&other, tester, false);
    return 0;
}

KTEST(program_keeps_its_registers_through_interrupts_and_system_calls)
{
    alignas(8192) static char page[8192];
    auto saved_syscall = proc0.p_md.md_syscall;
    std::uint64_t interrupts = curcpu()->ci_data.cpu_nintr;

    memcpy(page, user_program, user_program_end - user_program);
    mips_cache_ops.icache_sync_range(vaddr_t(page), sizeof(page));
    std::uint32_t frame = (vaddr_t(page) & MIPS_PHYS_MASK) >> 12 << 6;
    tlb_update_addr(PROGRAM, 0, frame | 0x1f, true); /* cached, writable, valid, global */

    int s = splsched();
    rounds = 0;
    prepare(user_return);
    other.l_private = reinterpret_cast<void *>(0x7000beef);
    other.l_md.md_utf->tf_regs[TF_SR] =
        (ipl_sr_map[IPL_NONE] ^ MIPS_INT_MASK) | MIPS_SR_KSU_USER | MIPS_SR_EXL | MIPS_SR_INT_IE;
    other.l_md.md_utf->tf_regs[TF_PC] = PROGRAM;
    other.l_md.md_utf->tf_regs[TF_SP] = 0x7fff0000;
    proc0.p_md.md_syscall = answer_syscall;

    /* In user mode everything is open. */
    curcpu()->ci_cpl = IPL_NONE;
    cpu_switchto(tester, &other, false);
    curcpu()->ci_cpl = IPL_SCHED;
    splx(s);

    KCHECK_EQ(rounds, 1);
    KCHECK(curcpu()->ci_data.cpu_nintr - interrupts >= 2);
    proc0.p_md.md_syscall = saved_syscall;
    tlb_invalidate_addr(PROGRAM, 0);
}
