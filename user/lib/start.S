/*
 * Where a program begins, and the note by which the kernel knows it as one of its own.
 *
 * a0 points to the argument count. Behind it stand the arguments, a null, the environment,
 * a null, and what the kernel tells about the program (auxiliary vector).
 */
#include "arch/mips/cpu/asm.h"

    .text
    .set noreorder

ENTRY(__start)
    move    $ra, $zero
    addiu   $sp, $sp, -24
    move    $t0, $a0
    lw      $a0, 0($t0)
    addiu   $a1, $t0, 4
    sll     $a2, $a0, 2
    addu    $a2, $a2, $a1
    addiu   $a2, $a2, 4
    lui     $t0, %hi(program_arguments)
    sw      $a1, %lo(program_arguments)($t0)
    lui     $t0, %hi(environ)
    jal     main
    sw      $a2, %lo(environ)($t0)
    /* A program fails if something that it printed got lost. Those that print nothing lack the function. */
    lui     $t9, %hi(close_output)
    addiu   $t9, $t9, %lo(close_output)
    beqz    $t9, 1f
    move    $a0, $v0
    jalr    $t9
    nop
    move    $a0, $v0
1:  j       exit
    nop
END(__start)

    .weak   close_output

    .section .note.quarix.ident, "a", @note
    .long   7, 4, 1
    .asciz  "Quarix"
    .balign 4
    .long   1000000000          /* the version of the system it was built for */

    .bss
    .globl  program_arguments, environ
    .balign 4
program_arguments:
    .space  4
environ:
    .space  4
