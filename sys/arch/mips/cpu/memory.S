/*
 * memcpy, memmove, memset, memcmp, strlen.
 *
 * Every copy is made of the same steps: bring the destination to a word boundary with one
 * store of part of a word, move 32 bytes a round, then 16, 8 and 4, and end with one store
 * of part of a word. Long copies, which files are read and written with, begin with rounds of
 * 1024 and of 128 bytes. lwl/lwr and swl/swr make the partial accesses; they stay within the
 * words that the buffer touches, so no access leaves its pages. Source and destination that
 * lie differently in their words need two loads a word, and are otherwise the same code.
 *
 * copyin and copyout run memcpy over user memory and recover from faults in the middle: it
 * uses a0-a3, v0, at and t0-t7 and nothing else, and never moves the stack pointer.
 */
#include "arch/mips/cpu/asm.h"
#include "arch/mips/cpu/copy_words.h"

    .text
    .set noreorder
    .set noat

/* One word from any address, and from an aligned one. */
    .macro load_any register, offset, base
    lwl     \register, \offset(\base)
    lwr     \register, \offset + 3(\base)
    .endm

    .macro load_aligned register, offset, base
    lw      \register, \offset(\base)
    .endm

/* Whole rounds of 1 << `shift` aligned bytes, whose number is in t0, of a2 bytes to go. */
    .macro copy_rounds shift
    beqz    $t0, 9f
    sll     $t0, $t0, \shift
    addu    $a3, $a1, $t0
    subu    $a2, $a2, $t0
8:  copy_words $a1, $a0, 1 << \shift
    addiu   $a1, $a1, 1 << \shift
    bne     $a1, $a3, 8b
    addiu   $a0, $a0, 1 << \shift
9:
    .endm

/* Copy a2 bytes from a1 to a0, which is aligned, upwards, and return. */
    .macro copy_up load
    srl     $t0, $a2, 5
    beqz    $t0, 2f
    sll     $t0, $t0, 5
    addu    $a3, $a1, $t0
1:  \load   $t0, 0, $a1
    \load   $t1, 4, $a1
    \load   $t2, 8, $a1
    \load   $t3, 12, $a1
    \load   $t4, 16, $a1
    \load   $t5, 20, $a1
    \load   $t6, 24, $a1
    \load   $t7, 28, $a1
    addiu   $a1, $a1, 32
    sw      $t0, 0($a0)
    sw      $t1, 4($a0)
    sw      $t2, 8($a0)
    sw      $t3, 12($a0)
    sw      $t4, 16($a0)
    sw      $t5, 20($a0)
    sw      $t6, 24($a0)
    sw      $t7, 28($a0)
    bne     $a1, $a3, 1b
    addiu   $a0, $a0, 32
2:  andi    $t0, $a2, 16
    beqz    $t0, 3f
    andi    $t5, $a2, 8
    \load   $t0, 0, $a1
    \load   $t1, 4, $a1
    \load   $t2, 8, $a1
    \load   $t3, 12, $a1
    addiu   $a1, $a1, 16
    sw      $t0, 0($a0)
    sw      $t1, 4($a0)
    sw      $t2, 8($a0)
    sw      $t3, 12($a0)
    addiu   $a0, $a0, 16
3:  beqz    $t5, 4f
    andi    $t6, $a2, 4
    \load   $t0, 0, $a1
    \load   $t1, 4, $a1
    addiu   $a1, $a1, 8
    sw      $t0, 0($a0)
    sw      $t1, 4($a0)
    addiu   $a0, $a0, 8
4:  beqz    $t6, 5f
    andi    $a2, $a2, 3
    \load   $t0, 0, $a1
    addiu   $a1, $a1, 4
    sw      $t0, 0($a0)
    addiu   $a0, $a0, 4
5:  beqz    $a2, 6f
    addu    $a1, $a1, $a2
    addu    $a0, $a0, $a2
    load_any $t0, -4, $a1 /* its last bytes are the ones left */
    swr     $t0, -1($a0)
6:  jr      $ra
    nop
    .endm

/* The same downwards: a1 and a0 are the ends. */
    .macro copy_down load
    srl     $t0, $a2, 5
    beqz    $t0, 2f
    sll     $t0, $t0, 5
    subu    $a3, $a1, $t0
1:  \load   $t0, -4, $a1
    \load   $t1, -8, $a1
    \load   $t2, -12, $a1
    \load   $t3, -16, $a1
    \load   $t4, -20, $a1
    \load   $t5, -24, $a1
    \load   $t6, -28, $a1
    \load   $t7, -32, $a1
    addiu   $a1, $a1, -32
    sw      $t0, -4($a0)
    sw      $t1, -8($a0)
    sw      $t2, -12($a0)
    sw      $t3, -16($a0)
    sw      $t4, -20($a0)
    sw      $t5, -24($a0)
    sw      $t6, -28($a0)
    sw      $t7, -32($a0)
    bne     $a1, $a3, 1b
    addiu   $a0, $a0, -32
2:  andi    $t1, $a2, 0x1c
    beqz    $t1, 4f
    andi    $a2, $a2, 3
    subu    $a3, $a1, $t1
3:  \load   $t0, -4, $a1
    addiu   $a1, $a1, -4
    sw      $t0, -4($a0)
    bne     $a1, $a3, 3b
    addiu   $a0, $a0, -4
4:  beqz    $a2, 5f
    subu    $a1, $a1, $a2
    subu    $a0, $a0, $a2
    load_any $t0, 0, $a1 /* its first bytes are the ones left */
    swl     $t0, 0($a0)
5:  jr      $ra
    nop
    .endm

ENTRY(memmove)
    subu    $t0, $a0, $a1
    sltu    $t0, $t0, $a2 /* does the destination begin within the source? */
    bnez    $t0, .Lmove_down
    sltiu   $t0, $a2, 4
    b       .Lcopy_any
    move    $v0, $a0
END(memmove)

ENTRY(memcpy)
    sltiu   $t0, $a2, 4
    move    $v0, $a0
.Lcopy_any:
    bnez    $t0, .Lcopy_few
    subu    $t2, $zero, $a0
    andi    $t2, $t2, 3
    beqz    $t2, 1f
    xor     $t1, $a0, $a1
    load_any $t0, 0, $a1
    subu    $a2, $a2, $t2
    addu    $a1, $a1, $t2
    swl     $t0, 0($a0)
    addu    $a0, $a0, $t2
1:  andi    $t1, $t1, 3
    bnez    $t1, .Lcopy_up_unaligned
    srl     $t0, $a2, 7
    beqz    $t0, .Lcopy_up_rest
    srl     $t0, $a2, 10
    copy_rounds 10
    beqz    $a2, .Lcopied
    srl     $t0, $a2, 7
    copy_rounds 7
.Lcopy_up_rest:
    copy_up load_aligned
.Lcopied:
    jr      $ra
    nop
.Lcopy_up_unaligned:
    copy_up load_any
END(memcpy)

/* Up to 3 bytes: the first, the middle and the last, all read before the first is written. */
.Lcopy_few:
    beqz    $a2, 1f
    srl     $t2, $a2, 1
    addu    $t3, $a1, $t2
    addu    $t4, $a1, $a2
    lbu     $t5, 0($a1)
    lbu     $t6, 0($t3)
    lbu     $t7, -1($t4)
    addu    $t3, $a0, $t2
    addu    $t4, $a0, $a2
    sb      $t5, 0($a0)
    sb      $t6, 0($t3)
    sb      $t7, -1($t4)
1:  jr      $ra
    nop

.Lmove_down:
    move    $v0, $a0
    bnez    $t0, .Lcopy_few
    addu    $t3, $a0, $a2
    beq     $a0, $a1, .Lin_place
    addu    $a1, $a1, $a2
    andi    $t2, $t3, 3
    beqz    $t2, 1f
    move    $a0, $t3
    load_any $t0, -4, $a1
    subu    $a2, $a2, $t2
    subu    $a1, $a1, $t2
    swr     $t0, -1($a0)
    subu    $a0, $a0, $t2
1:  andi    $t1, $a1, 3
    bnez    $t1, .Lcopy_down_unaligned
    nop
    copy_down load_aligned
.Lcopy_down_unaligned:
    copy_down load_any
.Lin_place:
    jr      $ra
    nop

ENTRY(memset)
    sltiu   $t0, $a2, 4
    bnez    $t0, .Lset_few
    move    $v0, $a0
    ins     $a1, $a1, 8, 8
    ins     $a1, $a1, 16, 16
    subu    $t2, $zero, $a0
    andi    $t2, $t2, 3
    swl     $a1, 0($a0) /* a whole word when it is aligned: harmless */
    subu    $a2, $a2, $t2
    addu    $a0, $a0, $t2
    srl     $t0, $a2, 5
    beqz    $t0, 2f
    sll     $t0, $t0, 5
    addu    $a3, $a0, $t0
1:  addiu   $a0, $a0, 32
    sw      $a1, -32($a0)
    sw      $a1, -28($a0)
    sw      $a1, -24($a0)
    sw      $a1, -20($a0)
    sw      $a1, -16($a0)
    sw      $a1, -12($a0)
    sw      $a1, -8($a0)
    bne     $a0, $a3, 1b
    sw      $a1, -4($a0)
2:  andi    $t0, $a2, 16
    beqz    $t0, 3f
    andi    $t1, $a2, 8
    sw      $a1, 0($a0)
    sw      $a1, 4($a0)
    sw      $a1, 8($a0)
    sw      $a1, 12($a0)
    addiu   $a0, $a0, 16
3:  beqz    $t1, 4f
    andi    $t2, $a2, 4
    sw      $a1, 0($a0)
    sw      $a1, 4($a0)
    addiu   $a0, $a0, 8
4:  beqz    $t2, 5f
    andi    $a2, $a2, 3
    sw      $a1, 0($a0)
    addiu   $a0, $a0, 4
5:  beqz    $a2, 6f
    addu    $a0, $a0, $a2
    swr     $a1, -1($a0)
6:  jr      $ra
    nop
END(memset)
ALIAS(explicit_memset, memset)

.Lset_few:
    beqz    $a2, 1f
    srl     $t2, $a2, 1
    addu    $t3, $a0, $t2
    addu    $t4, $a0, $a2
    sb      $a1, 0($a0)
    sb      $a1, 0($t3)
    sb      $a1, -1($t4)
1:  jr      $ra
    nop

/* Words in memory order compare like their bytes, so the first different word decides. */
    .macro compare_words load
1:  \load   $t0, 0, $a0
    \load   $t1, 0, $a1
    addiu   $a0, $a0, 4
    bne     $t0, $t1, .Lcompare_different
    addiu   $a1, $a1, 4
    bne     $a0, $a3, 1b
    nop
    b       .Lcompare_rest
    nop
    .endm

ENTRY(memcmp)
    sltiu   $t0, $a2, 4
    bnez    $t0, .Lcompare_few
    or      $t1, $a0, $a1
    srl     $a3, $a2, 2
    sll     $a3, $a3, 2
    addu    $a3, $a0, $a3
    andi    $t1, $t1, 3
    bnez    $t1, .Lcompare_unaligned
    andi    $a2, $a2, 3
    compare_words load_aligned
.Lcompare_unaligned:
    compare_words load_any
.Lcompare_rest:
    beqz    $a2, .Lcompare_equal
    addu    $a0, $a0, $a2
    addu    $a1, $a1, $a2
    load_any $t0, -4, $a0 /* the bytes before the rest are known to be equal */
    load_any $t1, -4, $a1
    beq     $t0, $t1, .Lcompare_equal
    nop
.Lcompare_different:
    sltu    $v0, $t0, $t1
    subu    $v0, $zero, $v0
    jr      $ra
    ori     $v0, $v0, 1 /* -1 or 1 */
.Lcompare_few:
    beqz    $a2, .Lcompare_equal
    addiu   $a2, $a2, -1
    lbu     $t0, 0($a0)
    lbu     $t1, 0($a1)
    addiu   $a0, $a0, 1
    beq     $t0, $t1, .Lcompare_few
    addiu   $a1, $a1, 1
    b       .Lcompare_different
    nop
.Lcompare_equal:
    jr      $ra
    move    $v0, $zero
END(memcmp)

/* (w - 0x01010101) & ~w & 0x80808080 is not 0 exactly when the word w has a zero byte. */
ENTRY(strlen)
    move    $v0, $a0
1:  andi    $t0, $v0, 3
    beqz    $t0, 2f
    lui     $t1, 0x0101
    lbu     $t0, 0($v0)
    bnez    $t0, 1b
    addiu   $v0, $v0, 1
    subu    $v0, $v0, $a0
    jr      $ra
    addiu   $v0, $v0, -1
2:  ori     $t1, $t1, 0x0101
    sll     $t2, $t1, 7
3:  lw      $t0, 0($v0)
    addiu   $v0, $v0, 4
    subu    $t3, $t0, $t1
    nor     $t4, $t0, $zero
    and     $t3, $t3, $t4
    and     $t3, $t3, $t2
    beqz    $t3, 3b
    nop
    subu    $v0, $v0, $a0
    srl     $t1, $t0, 24
    beqz    $t1, 4f
    addiu   $v0, $v0, -4
    ext     $t1, $t0, 16, 8
    beqz    $t1, 4f
    addiu   $v0, $v0, 1
    ext     $t1, $t0, 8, 8
    beqz    $t1, 4f
    addiu   $v0, $v0, 1
    addiu   $v0, $v0, 1
4:  jr      $ra
    nop
END(strlen)
