/* Whole pages, and the watch registers, whose number is part of the instruction. */
#include "arch/mips/cpu/asm.h"
#include "arch/mips/cpu/copy_words.h"

    .text
    .set noreorder
    .set noat

/* A kilobyte a round: the loop itself costs next to nothing. */

/* One page from a1 to a0. */
ENTRY(mips_pagecopy)
    addiu   $a2, $a0, 8192
1:  copy_words $a1, $a0, 1024
    addiu   $a0, $a0, 1024
    bne     $a0, $a2, 1b
    addiu   $a1, $a1, 1024
    jr      $ra
    nop
END(mips_pagecopy)

ENTRY(mips_pagezero)
    addiu   $a2, $a0, 8192
1:  addiu   $a0, $a0, 1024
    .set off, -1024
    .rept 255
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
