/*
 * For assembler sources: copying a number of aligned bytes, a multiple of 32, without a loop. They
 * begin `start` bytes behind the pointers.
 */
#pragma once

    .macro copy_words from, to, length, start=0
    .set    copied, \start
    .rept   (\length) / 32
    lw      $t0, copied + 0(\from)
    lw      $t1, copied + 4(\from)
    lw      $t2, copied + 8(\from)
    lw      $t3, copied + 12(\from)
    lw      $t4, copied + 16(\from)
    lw      $t5, copied + 20(\from)
    lw      $t6, copied + 24(\from)
    lw      $t7, copied + 28(\from)
    sw      $t0, copied + 0(\to)
    sw      $t1, copied + 4(\to)
    sw      $t2, copied + 8(\to)
    sw      $t3, copied + 12(\to)
    sw      $t4, copied + 16(\to)
    sw      $t5, copied + 20(\to)
    sw      $t6, copied + 24(\to)
    sw      $t7, copied + 28(\to)
    .set    copied, copied + 32
    .endr
    .endm
