/* Whole pages, and the watch registers, whose number is part of the instruction. */
#include "arch/mips/cpu/asm.h"

    .text
    .set noreorder
    .set noat

/* Four cache lines a round: the loop itself costs next to nothing. */

/* One page from a1 to a0. */
ENTRY(mips_pagecopy)
    addiu   $a2, $a0, 8192
1:  addiu   $a0, $a0, 128
    .set off, -128
    .rept 4
    lw      $t0, off + 128 + 0($a1)
    lw      $t1, off + 128 + 4($a1)
    lw      $t2, off + 128 + 8($a1)
    lw      $t3, off + 128 + 12($a1)
    lw      $t4, off + 128 + 16($a1)
    lw      $t5, off + 128 + 20($a1)
    lw      $t6, off + 128 + 24($a1)
    lw      $t7, off + 128 + 28($a1)
    sw      $t0, off + 0($a0)
    sw      $t1, off + 4($a0)
    sw      $t2, off + 8($a0)
    sw      $t3, off + 12($a0)
    sw      $t4, off + 16($a0)
    sw      $t5, off + 20($a0)
    sw      $t6, off + 24($a0)
    sw      $t7, off + 28($a0)
    .set off, off + 32
    .endr
    bne     $a0, $a2, 1b
    addiu   $a1, $a1, 128
    jr      $ra
    nop
END(mips_pagecopy)

ENTRY(mips_pagezero)
    addiu   $a2, $a0, 8192
1:  addiu   $a0, $a0, 128
    .set off, -128
    .rept 31
    sw      $zero, off($a0)
    .set off, off + 4
    .endr
    bne     $a0, $a2, 1b
    sw      $zero, off($a0)
    jr      $ra
    nop
END(mips_pagezero)

/* Eight entries of two instructions; a0 picks one. */
    .macro by_select name, operation, value, register
ENTRY(\name)
    lui     $t9, %hi(1f)
    addiu   $t9, $t9, %lo(1f)
    sll     $a0, $a0, 3
    addu    $t9, $t9, $a0
    jr      $t9
    nop
    .set select, 0
1:  .rept 8
    jr.hb   $ra
    \operation \value, \register, select
    .set select, select + 1
    .endr
END(\name)
    .endm

    by_select mipsNN_cp0_watchlo_read, mfc0, $v0, C0_WATCHLO
    by_select mipsNN_cp0_watchhi_read, mfc0, $v0, C0_WATCHHI
    by_select mipsNN_cp0_watchlo_write, mtc0, $a1, C0_WATCHLO
    by_select mipsNN_cp0_watchhi_write, mtc0, $a1, C0_WATCHHI

/* Print who called, with a frame of its own from which the debugger's walker starts. */
ENTRY(stacktrace)
    addiu   $sp, $sp, -48
    sw      $ra, 44($sp)
1:  la      $t0, 1b
    la      $t1, printf
    sw      $t0, 16($sp)
    sw      $sp, 20($sp)
    sw      $zero, 24($sp)
    sw      $ra, 28($sp)
    jal     stacktrace_subr
    sw      $t1, 32($sp)
    lw      $ra, 44($sp)
    jr      $ra
    addiu   $sp, $sp, 48
END(stacktrace)
