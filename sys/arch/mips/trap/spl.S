/*
 * Interrupt priority levels, kept in the CPU's record and mirrored in Status: `ipl_sr_map`
 * says which interrupts each level keeps out. The mask is changed through 0, so that the
 * record and the mask change together.
 */
#include "arch/mips/cpu/asm.h"
#include "assym.h"

    .set noreorder
    .set noat
    .text

/* Raise to the level in a0, whose closed interrupts are in a1; return the level before. */
ENTRY(std_splraise)
    tgeiu   $a0, ASM_IPL_HIGH + 1
    lui     $v1, %hi(ipl_sr_map)
    sll     $a1, $a0, 2
    addu    $v1, $v1, $a1
    lw      $a1, %lo(ipl_sr_map)($v1)
raise:
    lui     $a3, %hi(cpu_info_store + CI_CPL)
    lw      $v0, %lo(cpu_info_store + CI_CPL)($a3)
    slt     $v1, $v0, $a0
    beqz    $v1, 1f
    mfc0    $v1, C0_STATUS
    ori     $v1, $v1, 0xff00
    xor     $v1, $v1, $a1
    mtc0    $zero, C0_STATUS
    sw      $a0, %lo(cpu_info_store + CI_CPL)($a3)
    mtc0    $v1, C0_STATUS
1:  jr.hb   $ra
    nop
END(std_splraise)

    .macro raise_to name, level
ENTRY(\name)
    lui     $a1, %hi(ipl_sr_map + 4 * \level)
    lw      $a1, %lo(ipl_sr_map + 4 * \level)($a1)
    b       raise
    li      $a0, \level
END(\name)
    .endm

    raise_to std_splsched, ASM_IPL_SCHED
    raise_to std_splvm, ASM_IPL_VM
    raise_to std_splsoftnet, ASM_IPL_SOFTNET       /* and serial */
    raise_to std_splsoftclock, ASM_IPL_SOFTCLOCK   /* and bio */

ENTRY(std_splhigh)
    lui     $v1, %hi(cpu_info_store + CI_CPL)
    lw      $v0, %lo(cpu_info_store + CI_CPL)($v1)
    li      $a1, ASM_IPL_HIGH
    beq     $v0, $a1, 1f
    mfc0    $a0, C0_STATUS
    ins     $a0, $zero, 8, 8
    mtc0    $a0, C0_STATUS
    sw      $a1, %lo(cpu_info_store + CI_CPL)($v1)
1:  jr.hb   $ra
    nop
END(std_splhigh)

/* Only ever opens interrupts: a0 is a level that a raise returned. */
ENTRY(std_splx)
    lui     $a3, %hi(cpu_info_store + CI_CPL)
    lw      $v0, %lo(cpu_info_store + CI_CPL)($a3)
    beq     $v0, $a0, 1f
    sll     $a1, $a0, 2
    lui     $v1, %hi(ipl_sr_map)
    addu    $v1, $v1, $a1
    lw      $a1, %lo(ipl_sr_map)($v1)
    mfc0    $v1, C0_STATUS
    xori    $a1, $a1, 0xff00
    or      $v1, $v1, $a1
lower:
    mtc0    $zero, C0_STATUS
    sw      $a0, %lo(cpu_info_store + CI_CPL)($a3)
    mtc0    $v1, C0_STATUS
1:  jr.hb   $ra
    nop
END(std_splx)

ENTRY(std_spl0)
    lui     $a1, %hi(ipl_sr_map)
    lw      $a1, %lo(ipl_sr_map)($a1)
    lui     $a3, %hi(cpu_info_store + CI_CPL)
    mfc0    $v1, C0_STATUS
    ori     $a1, $a1, 1
    xori    $a1, $a1, 0xff00                    /* and IE on */
    or      $v1, $v1, $a1
    b       lower
    move    $a0, $zero
END(std_spl0)

/* Raise or clear software interrupts, given as bits of Cause. */
ENTRY(std_setsoftintr)
    mfc0    $v1, C0_STATUS
    mtc0    $zero, C0_STATUS
    ehb
    mfc0    $v0, C0_CAUSE
    or      $v0, $v0, $a0
    b       1f
    mtc0    $v0, C0_CAUSE
END(std_setsoftintr)

ENTRY(std_clrsoftintr)
    mfc0    $v1, C0_STATUS
    mtc0    $zero, C0_STATUS
    ehb
    mfc0    $v0, C0_CAUSE
    or      $v0, $v0, $a0
    xor     $v0, $v0, $a0
    mtc0    $v0, C0_CAUSE
1:  mtc0    $v1, C0_STATUS
    jr.hb   $ra
    nop
END(std_clrsoftintr)
