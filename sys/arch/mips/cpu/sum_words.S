/*
 * Adding up words without looking for a carry: the multiplier adds each, times one, to the 64 bits
 * of hi and lo, a word every cycle, while the next ones are being loaded.
 */
#include "arch/mips/cpu/asm.h"

    .text
    .set noreorder

ENTRY(sum_words)
    li      $v0, 1
    srl     $v1, $a1, 3
    mthi    $0
    beqz    $v1, 2f
    mtlo    $0
1:  lw      $t0, 0($a0)
    lw      $t1, 4($a0)
    lw      $t2, 8($a0)
    lw      $t3, 12($a0)
    lw      $t4, 16($a0)
    lw      $t5, 20($a0)
    lw      $t6, 24($a0)
    lw      $t7, 28($a0)
    addiu   $v1, $v1, -1
    maddu   $t0, $v0
    maddu   $t1, $v0
    maddu   $t2, $v0
    maddu   $t3, $v0
    maddu   $t4, $v0
    maddu   $t5, $v0
    maddu   $t6, $v0
    addiu   $a0, $a0, 32
    bnez    $v1, 1b
    maddu   $t7, $v0
2:  andi    $a1, $a1, 7
    beqz    $a1, 4f
    sll     $a1, $a1, 2
    addu    $a1, $a0, $a1
3:  lw      $t0, 0($a0)
    addiu   $a0, $a0, 4
    bne     $a0, $a1, 3b
    maddu   $t0, $v0
4:  mfhi    $v0
    jr      $ra
    mflo    $v1
END(sum_words)
