/*
 * Access to memory that may not be there: the user's, or a device's registers.
 *
 * While such an access runs, pcb_onfault of the thread holds the address where trap()
 * resumes when the fault cannot be repaired, with the error number in v0 and all other
 * registers as they were. User addresses lie below 0x80000000; a range that does not is
 * refused before anything is touched.
 *
 * With ONFAULT_NOW added to the address, trap() does not even try to repair the fault.
 */
#include "arch/mips/cpu/asm.h"
#include "arch/mips/cpu/copy_words.h"
#include "assym.h"

    .text
    .set noreorder
    .set noat

/* Have faults resume at `label`; leaves the PCB's address in v1. */
    .macro on_fault label
    lui     $t0, %hi(\label)
    lw      $v1, L_ADDR($t8)
    addiu   $t0, $t0, %lo(\label)
    sw      $t0, PCB_ONFAULT($v1)
    .endm

/* Go to `label` unless [user, user + length) is user memory. */
    .macro check_user_range user, length, label
    or      $t0, \user, \length
    bltz    $t0, \label
    addu    $t1, \user, \length
    lui     $t0, 0x8000
    sltu    $t0, $t0, $t1
    bnez    $t0, \label
    nop
    .endm

ENTRY(copyin)
    check_user_range $a0, $a2, .Lrefuse
    b       .Lcopy
    move    $at, $zero
END(copyin)

ENTRY(copyout)
    check_user_range $a1, $a2, .Lrefuse
    b       .Lcopy
    move    $at, $zero
END(copyout)

/* May be called where a fault is already expected, so the recovery address is put back. */
ENTRY(kcopy)
    lw      $v1, L_ADDR($t8)
    lw      $at, PCB_ONFAULT($v1)

/* memcpy leaves at, v1 and t9 alone. */
.Lcopy:
    on_fault .Lcopy_failed
.Lcopy_ready:
    move    $t9, $ra
    move    $t0, $a0
    move    $a0, $a1
    jal     memcpy
    move    $a1, $t0
    move    $v0, $zero
.Lcopy_failed:
    jr      $t9
    sw      $at, PCB_ONFAULT($v1)
END(kcopy)

.Lrefuse:
    jr      $ra
    li      $v0, ASM_EFAULT

/* The copies that do not wait. Most are of the one byte that tells somebody to wake up. */
    .macro copy_now name, user
ENTRY(\name)
    xori    $t0, $a2, 1
    bnez    $t0, 1f
    lui     $t0, %hi(.Laccess_failed + ASM_ONFAULT_NOW)
    bltz    \user, .Lrefuse
    lw      $v1, L_ADDR($t8)
    addiu   $t0, $t0, %lo(.Laccess_failed + ASM_ONFAULT_NOW)
    sw      $t0, PCB_ONFAULT($v1)
    lbu     $t0, 0($a0)
    sb      $t0, 0($a1)
    sw      $zero, PCB_ONFAULT($v1)
    jr      $ra
    move    $v0, $zero
1:  /* and the way for all others */
    check_user_range \user, $a2, .Lrefuse
    lui     $t0, %hi(.Lcopy_failed + ASM_ONFAULT_NOW)
    lw      $v1, L_ADDR($t8)
    addiu   $t0, $t0, %lo(.Lcopy_failed + ASM_ONFAULT_NOW)
    sw      $t0, PCB_ONFAULT($v1)
    b       .Lcopy_ready
    move    $at, $zero
END(\name)
    .endm

    copy_now copyin_now, $a0
    copy_now copyout_now, $a1

/*
 * The same for data of files, which mostly is some KiB between word boundaries: that needs nothing
 * but the loop. Anything else, bad ranges too, goes the way of all copies. Where the loop stands
 * tells trap() enough to resume it, so it need not leave word in the PCB.
 */
    .macro copy_file_now name, any, user
ENTRY(\name)
    beqz    $a2, \any
    or      $t0, $a0, $a1
    ins     $t0, $a2, 2, PIECE_SHIFT
    andi    $t0, $t0, (4 << PIECE_SHIFT) - 1
    bnez    $t0, \any
    addu    $t1, \user, $a2
    or      $t1, $t1, \user
    bgez    $t1, copy_rounds
    addu    $a3, $a0, $a2
    b       \any
    nop
END(\name)
    .endm

    .set    PIECE_SHIFT, 9

    copy_file_now copyin_file_now, copyin_now, $a0
    copy_file_now copyout_file_now, copyout_now, $a1

/* Two pieces a round. An odd one comes first, in the place of the second. */
ENTRY(copy_rounds)
    andi    $t0, $a2, 1 << PIECE_SHIFT
    subu    $a0, $a0, $t0
    bnez    $t0, 2f
    subu    $a1, $a1, $t0
1:  copy_words $a0, $a1, 1 << PIECE_SHIFT
2:  copy_words $a0, $a1, 1 << PIECE_SHIFT, 1 << PIECE_SHIFT
    addiu   $a0, $a0, 2 << PIECE_SHIFT
    bne     $a0, $a3, 1b
    addiu   $a1, $a1, 2 << PIECE_SHIFT
    jr      $ra
    move    $v0, $zero
ENTRY(copy_rounds_failed)                   /* with the error in v0 */
    jr      $ra
    nop
END(copy_rounds_failed)
END(copy_rounds)

    .macro copy_string name, user, on_fault
ENTRY(\name)
    lui     $at, %hi(\on_fault)
    addiu   $at, $at, %lo(\on_fault)
    b       .Lcopy_string
    move    $t1, \user
END(\name)
    .endm

    copy_string copyoutstr, $a1, .Lstring_failed
    copy_string copyinstr_now, $a0, .Lstring_failed + ASM_ONFAULT_NOW

ENTRY(copyinstr)
    lui     $at, %hi(.Lstring_failed)
    addiu   $at, $at, %lo(.Lstring_failed)
    move    $t1, $a0

/*
 * t1 is the user's side, and at is where faults resume. Running out of user memory is a fault, not a
 * long string.
 */
.Lcopy_string:
    move    $t4, $a0
    beqz    $a2, .Lstring_end
    li      $v0, ASM_ENAMETOOLONG
    bltz    $t1, .Lrefuse
    lui     $t2, 0x8000
    subu    $t2, $t2, $t1
    sltu    $t3, $t2, $a2
    beqz    $t3, 1f
    move    $t5, $a3
    move    $a2, $t2
    move    $t5, $zero
    li      $v0, ASM_EFAULT
1:  lw      $v1, L_ADDR($t8)
    sw      $at, PCB_ONFAULT($v1)
    addu    $t2, $a0, $a2
    or      $t0, $a0, $a1
    andi    $t0, $t0, 3
    bnez    $t0, 3f
    move    $t6, $t2
    ins     $t6, $zero, 0, 2
    beq     $a0, $t6, 3f
    lui     $t7, 0x0101
    ori     $t7, $t7, 0x0101
    sll     $t9, $t7, 7
2:  lw      $t3, 0($a0)                     /* words, up to one with the end or a byte above 0x80 */
    subu    $t0, $t3, $t7
    and     $t0, $t0, $t9
    bnez    $t0, 3f
    nop
    sw      $t3, 0($a1)
    addiu   $a0, $a0, 4
    bne     $a0, $t6, 2b
    addiu   $a1, $a1, 4
    beq     $a0, $t2, 4f
    nop
3:  lbu     $t3, 0($a0)
    addiu   $a0, $a0, 1
    beqz    $t3, 5f
    sb      $t3, 0($a1)
    bne     $a0, $t2, 3b
    addiu   $a1, $a1, 1
4:  b       6f
    move    $a3, $t5
5:  move    $v0, $zero
6:  sw      $zero, PCB_ONFAULT($v1)
.Lstring_end:
    beqz    $a3, 7f
    subu    $t4, $a0, $t4
    sw      $t4, 0($a3)
7:  jr      $ra
    nop
END(copyinstr)

.Lstring_failed:
.Laccess_failed:
    jr      $ra
    sw      $zero, PCB_ONFAULT($v1)

    .macro user_fetch name, load, store
ENTRY(\name)
    bltz    $a0, .Lrefuse
    nop
    on_fault .Laccess_failed
    \load   $t0, 0($a0)
    sw      $zero, PCB_ONFAULT($v1)
    \store  $t0, 0($a1)
    jr      $ra
    move    $v0, $zero
END(\name)
    .endm

    user_fetch _ufetch_8, lbu, sb
    user_fetch _ufetch_16, lhu, sh
    user_fetch _ufetch_32, lw, sw

    .macro user_store name, store
ENTRY(\name)
    bltz    $a0, .Lrefuse
    nop
    on_fault .Laccess_failed
    \store  $a1, 0($a0)
    sw      $zero, PCB_ONFAULT($v1)
    jr      $ra
    move    $v0, $zero
END(\name)
    .endm

    user_store _ustore_8, sb
    user_store _ustore_16, sh
    user_store _ustore_32, sw

/* The word at a kernel address, or the default in a1 when nobody answers there. */
ENTRY(kfetch_32)
    bgez    $a0, 1f
    nop
    on_fault .Lkfetch_failed
    lw      $a1, 0($a0)
    sync                                    /* a bus error belongs to this load */
.Lkfetch_failed:
    sw      $zero, PCB_ONFAULT($v1)
1:  jr      $ra
    move    $v0, $a1
END(kfetch_32)

ENTRY(badaddr)
    on_fault .Lbadaddr_failed
    li      $t0, 1
    beq     $a1, $t0, 1f
    li      $t0, 2
    beq     $a1, $t0, 2f
    nop
    b       3f
    lw      $t0, 0($a0)
2:  b       3f
    lhu     $t0, 0($a0)
1:  lbu     $t0, 0($a0)
3:  sync
    sw      $zero, PCB_ONFAULT($v1)
    jr      $ra
    move    $v0, $zero
.Lbadaddr_failed:
    sw      $zero, PCB_ONFAULT($v1)
    jr      $ra
    li      $v0, -1
END(badaddr)
