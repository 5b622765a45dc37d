/*
 * Going from one thread to another. A thread that does not run has in its PCB what a call
 * preserves; the current thread's register, the CPU's record and the stack change together.
 */
#include "arch/mips/cpu/asm.h"
#include "assym.h"

    .set noreorder
    .set noat
    .text

/* Registers of label_t; the current thread's has a place of its own. */
    .macro save_context status, base
    .irp n, 0, 1, 2, 3, 4, 5, 6, 7
    sw      $s\n, PCB_S0 + 4 * \n(\base)
    .endr
    sw      $sp, PCB_SP(\base)
    sw      $s8, PCB_S8(\base)
    sw      $ra, PCB_RA(\base)
    sw      \status, PCB_SR(\base)
    .endm

    .macro load_context status, base
    .irp n, 0, 1, 2, 3, 4, 5, 6, 7
    lw      $s\n, PCB_S0 + 4 * \n(\base)
    .endr
    lw      $sp, PCB_SP(\base)
    lw      $s8, PCB_S8(\base)
    lw      $ra, PCB_RA(\base)
    lw      \status, PCB_SR(\base)
    .endm

/*
 * a0 the thread that stops, a1 the one that goes on; returns, as the latter, the former.
 * Address spaces are changed by the caller.
 */
ENTRY(cpu_switchto)
    lw      $t0, L_ADDR($a0)
    mfc0    $t1, C0_STATUS
    save_context $t1, $t0

    move    $s0, $a0
    move    $s1, $a1
    move    $t8, $a1
    jal     mips_cpu_switch_resume
    move    $a0, $a1
    lui     $t0, %hi(cpu_info_store + CI_CURLWP)
    sync
    sw      $t8, %lo(cpu_info_store + CI_CURLWP)($t0)

    /* A program stopped inside one of its atomic sequences starts the sequence again. */
    lw      $t0, L_PROC($s1)
    lw      $t1, P_RASLIST($t0)
    bnez    $t1, 2f
    move    $a0, $t0
1:  lw      $t0, L_ADDR($s1)
    move    $v0, $s0
    load_context $t1, $t0
    mtc0    $t1, C0_STATUS
    jr.hb   $ra
    nop

2:  lw      $s2, L_MD_UTF($s1)
    jal     ras_lookup
    lw      $a1, TF_PC($s2)
    li      $t0, -1
    beq     $v0, $t0, 1b
    nop
    b       1b
    sw      $v0, TF_PC($s2)
END(cpu_switchto)

/*
 * Prepare the processor for the thread in a0. A uarea that is not directly mapped gets the
 * wired TLB entry. Boot code cuts the last step off where there is no UserLocal register.
 */
ENTRY(mips32r2_cpu_switch_resume)
    lw      $t0, L_ADDR($a0)
    lui     $t1, 0xc000
    sltu    $t1, $t0, $t1
    bnez    $t1, 2f
    mfc0    $t3, C0_ENTRYHI

    mtc0    $t0, C0_ENTRYHI
    ehb
    tlbp
    ehb
    mfc0    $t1, C0_INDEX
    bltz    $t1, 1f
    lw      $t2, L_MD_UPTE($a0)
    sll     $t1, $t1, 13
    lui     $t4, 0x8000
    addu    $t1, $t1, $t4                   /* an address that no lookup asks for */
    mtc0    $t1, C0_ENTRYHI
    mtc0    $zero, C0_ENTRYLO0
    mtc0    $zero, C0_ENTRYLO1
    ehb
    tlbwi
    ehb
1:  mtc0    $zero, C0_INDEX
    mtc0    $t0, C0_ENTRYHI
    mtc0    $t2, C0_ENTRYLO0
    addiu   $t2, $t2, 0x40
    mtc0    $t2, C0_ENTRYLO1
    ehb
    tlbwi
    ehb
    mtc0    $t3, C0_ENTRYHI
    ehb

2:  lw      $v0, L_PRIVATE($a0)
    mtc0    $v0, C0_USERLOCAL
    jr      $ra
    nop
END(mips32r2_cpu_switch_resume)

/* Where a new thread begins. s0 is its function, s1 the argument; v0 who ran before. */
ENTRY(mips32r2_lwp_trampoline)
    addiu   $sp, $sp, -CALLFRAME_SIZ
    move    $a0, $v0
    jal     lwp_startup
    move    $a1, $t8
    jalr    $s0
    move    $a0, $s1
    j       user_return
    nop
END(mips32r2_lwp_trampoline)

/*
 * Run a soft-interrupt thread (a0) at a level (a1) on its own stack, in the time of the
 * interrupted thread. When it blocks, the scheduler switches to the interrupted thread, which
 * then goes on in softint_cleanup as if this had returned.
 */
ENTRY(softint_fast_dispatch)
    addiu   $sp, $sp, -CALLFRAME_SIZ
    sw      $ra, CALLFRAME_SIZ - 4($sp)
    lw      $t0, L_ADDR($t8)
    mfc0    $t1, C0_STATUS
    la      $ra, softint_cleanup
    save_context $t1, $t0

    move    $s0, $t8
    move    $s1, $sp
    lui     $s2, %hi(cpu_info_store + CI_CURLWP)
    lw      $t0, L_MD_UTF($a0)
    move    $t8, $a0
    sw      $a0, %lo(cpu_info_store + CI_CURLWP)($s2)
    addiu   $sp, $t0, -CALLFRAME_SIZ
    jal     softint_dispatch
    move    $a0, $s0

    move    $t8, $s0
    sw      $s0, %lo(cpu_info_store + CI_CURLWP)($s2)
    move    $sp, $s1
    lw      $t0, L_ADDR($t8)
    lw      $ra, CALLFRAME_SIZ - 4($sp)
    lw      $s0, PCB_S0($t0)
    lw      $s1, PCB_S0 + 4($t0)
    lw      $s2, PCB_S0 + 8($t0)
    jr      $ra
    addiu   $sp, $sp, CALLFRAME_SIZ
END(softint_fast_dispatch)
    nop /* else a backtrace takes the frame for given back */

    .globl  softint_cleanup
softint_cleanup:
    lui     $t0, %hi(cpu_info_store + CI_MTX_COUNT)
    lw      $t1, %lo(cpu_info_store + CI_MTX_COUNT)($t0)
    lw      $ra, CALLFRAME_SIZ - 4($sp)
    addiu   $t1, $t1, 1
    sw      $t1, %lo(cpu_info_store + CI_MTX_COUNT)($t0)
    j       splhigh_noprof
    addiu   $sp, $sp, CALLFRAME_SIZ

/* int savectx(pcb *) */
ENTRY(savectx)
    mfc0    $t0, C0_STATUS
    sw      $t8, PCB_T8($a0)
    save_context $t0, $a0
    jr      $ra
    move    $v0, $zero
END(savectx)

ENTRY(setjmp)
    mfc0    $t0, C0_STATUS
    save_context $t0, $a0
    jr      $ra
    move    $v0, $zero
END(setjmp)

ENTRY(longjmp)
    load_context $t0, $a0
    mtc0    $t0, C0_STATUS
    li      $v0, 1
    jr.hb   $ra
    nop
END(longjmp)
