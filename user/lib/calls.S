/*
 * A function for every system call, by the name in the table. The linker drops those that a
 * program does not use.
 *
 * The compiler passes arguments the way the kernel takes them, padding before 64-bit ones
 * included, so nothing is left to do but to give the number.
 */
#include "arch/mips/cpu/asm.h"

    .set noreorder

    .macro stub name, number
    .section .text.call.\name, "ax", @progbits
ENTRY(\name)
    li      $v0, \number
    syscall
    bnez    $a3, call_failed
    nop
    jr      $ra
    nop
END(\name)
    .endm

#define CALL(number, name, handler, arguments) stub name, number
#define SLOT(number, name, arguments) stub name, number
#include "abi/syscalls.def"

    .section .text.call.failed, "ax", @progbits
ENTRY(call_failed)
    lui     $a0, %hi(errno)
    sw      $v0, %lo(errno)($a0)
    li      $v0, -1
    jr      $ra
    li      $v1, -1
END(call_failed)

/* syscall() for threads, which share errno: an error is its number as a negative result. */
    .section .text.thread_call, "ax", @progbits
ENTRY(thread_call)
    li      $v0, 0
    syscall
    bnezl   $a3, 1f
    subu    $v0, $zero, $v0
1:
    jr      $ra
    nop
END(thread_call)

/* Where a signal handler returns to: the stack pointer is at the signal's frame. */
    .section .text.return_from_handler, "ax", @progbits
ENTRY(return_from_handler)
    jal     setcontext
    addiu   $a0, $sp, 128
    break
END(return_from_handler)

    .section .bss.errno, "aw", @nobits
    .globl  errno
    .balign 4
errno:
    .space  4
