/*
 * The first instructions of the image. The boot loader jumps to its first byte and leaves
 * nothing that is read, apart from a stack pointer that may serve for a while.
 */
#include "arch/mips/cpu/asm.h"
#include "assym.h"

#define SR_KEEP         0x02200000  /* TLB shutdown, reverse endian in user mode */
#define SR_IE           0x1

    .set noreorder
    .set noat
    .section .text.start, "ax", @progbits

ENTRY(start)
    mfc0    $t0, C0_STATUS
    ins     $t0, $zero, 0, 1
    mtc0    $t0, C0_STATUS
    ehb
    li      $t1, SR_KEEP
    and     $t0, $t0, $t1
    mtc0    $t0, C0_STATUS
    mtc0    $zero, C0_CAUSE
    ehb

    /* Below the image by less than a page, or above it, the stack would run into the kernel. */
    la      $t0, start
    sltu    $t1, $t0, $sp
    bnez    $t1, 1f
    subu    $t2, $t0, $sp
    sltiu   $t1, $t2, 4096
    beqz    $t1, 2f
    nop
1:  addiu   $sp, $t0, -CALLFRAME_SIZ

2:  la      $gp, _gp
    mfc0    $t0, C0_PRID
    lui     $t1, %hi(mips_options)
    sw      $t0, %lo(mips_options + OPT_CPU_ID)($t1)
    sw      $zero, %lo(mips_options + OPT_FPU_ID)($t1)
    la      $t8, lwp0
    jal     mach_init
    nop

    /* On the first thread's own stack from here on. */
    lw      $t0, L_MD_UTF($t8)
    jal     splhigh_noprof
    addiu   $sp, $t0, -CALLFRAME_SIZ
    mfc0    $t0, C0_STATUS
    ori     $t0, $t0, SR_IE
    mtc0    $t0, C0_STATUS
    jal     main
    ehb
    la      $a0, main_returned
    jal     panic
    nop
END(start)

    .section .rodata
main_returned:
    .asciz  "main() returned"
