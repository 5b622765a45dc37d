/*
 * Every way into the kernel from hardware, and the ways back.
 *
 * The code between `exception_vectors` and `exception_vectors_end` is copied to the start of
 * memory, where the processor enters it at fixed offsets. All the rest runs in place.
 *
 * Until an entry has saved the interrupted registers, only k0 and k1 are free and Status.EXL
 * keeps interrupts out. An exception from user mode saves into the trap frame at the top of
 * the thread's uarea and starts an empty kernel stack below it; one from kernel mode pushes
 * its frame on the stack it finds.
 */
#include "arch/mips/cpu/asm.h"
#include "assym.h"

#define SR_IE           0x1
#define SR_EXL          0x2
#define SR_USER         0x10
#define SR_USER_BIT     4
#define CAUSE_CODE      0x7c
#define CAUSE_BREAK     (9 << 2)
#define CAUSE_SOFT      0x300

/* Where the first routine called from user mode finds its caller's trap frame. */
#define UTF             CALLFRAME_SIZ

    .set noreorder
    .set noat

/* Save or restore general registers, given by number, in the trap frame at offset(base). */
    .macro save offset, base, registers:vararg
    .irp r, \registers
    sw      $\r, \offset + 4 * \r(\base)
    .endr
    .endm

    .macro restore offset, base, registers:vararg
    .irp r, \registers
    lw      $\r, \offset + 4 * \r(\base)
    .endr
    .endm

/* Load a word of the CPU's record. */
    .macro load_cpu register, field
    lui     \register, %hi(cpu_info_store + \field)
    lw      \register, %lo(cpu_info_store + \field)(\register)
    .endm

    .text
    .balign 256
ENTRY(exception_vectors)

/*
 * TLB refill: two loads from the segment table's root to the page-table entry. One entry
 * maps a page of 8 KiB as two frames of 4 KiB. An invalid page-table entry is loaded as it
 * is; using it then faults again and reaches trap().
 *
 * Programs can read k0 and k1: here as on every way out, no kernel address stays in them.
 */
ENTRY(tlb_refill_vector)
    mfc0    $k0, C0_BADVADDR
    lui     $k1, %hi(cpu_info_store)
    bltz    $k0, kernel_address
    lw      $k1, %lo(cpu_info_store + CI_PMAP_USER_SEGTAB)($k1)
root_found:
    rotr    $k0, $k0, 24                    /* the segment at the bottom, the page at the top */
    ins     $k1, $k0, 2, 7
    lw      $k1, 0($k1)
    srl     $k0, $k0, 21
    beqz    $k1, general_exception_vector   /* no page-table page */
    ins     $k1, $k0, 2, 11
    lw      $k1, 0($k1)
    ins     $k1, $zero, 30, 2               /* software bits */
    mtc0    $k1, C0_ENTRYLO0
    addiu   $k1, $k1, 0x40
    mtc0    $k1, C0_ENTRYLO1
    ehb
    tlbwr
    eret
kernel_address:
    lui     $k1, %hi(cpu_info_store)
    b       root_found
    lw      $k1, %lo(cpu_info_store + CI_PMAP_KERN_SEGTAB)($k1)
END(tlb_refill_vector)

    .org exception_vectors + 0x100
ENTRY(cache_error_vector)
    la      $k0, cache_error + 0x20000000   /* the same code, not through the cache */
    jr      $k0
    nop
END(cache_error_vector)

    .org exception_vectors + 0x180
ENTRY(general_exception_vector)
    mfc0    $k0, C0_STATUS
    lui     $k1, %hi(mips32r2_excpt_sw)
    ins     $k1, $k0, 7 - SR_USER_BIT, SR_USER_BIT + 1
    mfc0    $k0, C0_CAUSE
    ins     $k1, $k0, 0, 7                  /* the code, below the bit for user mode */
    lw      $k0, %lo(mips32r2_excpt_sw)($k1)
    lui     $k1, %hi(cpu_info_store + CI_CURLWP)
    jr      $k0
    lw      $k1, %lo(cpu_info_store + CI_CURLWP)($k1)
END(general_exception_vector)

    .org exception_vectors + 0x200
ENTRY(interrupt_vector)
    mfc0    $k0, C0_STATUS
    andi    $k0, $k0, SR_USER
    beqz    $k0, 1f
    lui     $k1, %hi(cpu_info_store + CI_CURLWP)
    j       user_interrupt
    lw      $k1, %lo(cpu_info_store + CI_CURLWP)($k1)
1:  j       kernel_interrupt
    nop
END(interrupt_vector)
ENTRY(exception_vectors_end)

/* Carry on in panic(), with exceptions of this kind off. Runs uncached. */
ENTRY(cache_error)
    la      $a0, cache_error_message
    mfc0    $a1, C0_ERROREPC
    mfc0    $a2, C0_ERRCTL
    mfc0    $a3, C0_CACHEERR
    la      $k0, panic
    mtc0    $k0, C0_ERROREPC
    mfc0    $k0, C0_STATUS
    lui     $k1, 1
    or      $k0, $k0, $k1
    mtc0    $k0, C0_STATUS
    ehb
    eret
END(cache_error)

    .section .rodata
cache_error_message:
    .asciz  "cache error @ EPC 0x%x ErrCtl 0x%x CacheErr 0x%x"
    .balign 4
/* By exception code; the second half is for exceptions from user mode. */
    .globl  mips32r2_excpt_sw
mips32r2_excpt_sw:
    .word   kernel_interrupt
    .rept 31
    .word   kernel_exception
    .endr
    .word   user_interrupt
    .rept 7
    .word   user_exception
    .endr
    .word   user_syscall
    .word   user_exception
    .word   user_reserved_instruction
    .rept 21
    .word   user_exception
    .endr
    .text

/* Push a frame and save what a called routine may change. Leaves Status in a0, EPC in a1. */
    .macro push_frame
    addiu   $sp, $sp, -KERNFRAME_SIZ
    save    KERNFRAME_TF, $sp, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 24, 25, 31
    mflo    $t0
    mfhi    $t1
    mfc0    $a0, C0_STATUS
    mfc0    $a1, C0_EPC
    sw      $t0, KERNFRAME_TF + TF_LO($sp)
    sw      $t1, KERNFRAME_TF + TF_HI($sp)
    sw      $a0, KERNFRAME_TF + TF_SR($sp)
    sw      $a1, KERNFRAME_TF + TF_PC($sp)
    sw      $a1, 28($sp)                    /* for whoever walks the stack */
    .endm

ENTRY(kernel_exception)
    push_frame
    save    KERNFRAME_TF, $sp, 16, 17, 18, 19, 20, 21, 22, 23, 28, 30
    move    $a3, $a1
    mfc0    $a1, C0_CAUSE
    mfc0    $a2, C0_BADVADDR
    addiu   $t0, $sp, KERNFRAME_SIZ
    addiu   $t1, $sp, KERNFRAME_TF
    sw      $a1, KERNFRAME_TF + TF_CAUSE($sp)
    sw      $t0, KERNFRAME_TF + TF_SP($sp)
    sw      $t0, 24($sp)
    sw      $t1, 16($sp)                    /* the fifth argument */

    /* The debugger's breakpoints may stand in all that follows, even in what it runs itself. */
    andi    $t0, $a1, CAUSE_CODE
    xori    $t0, $t0, CAUSE_BREAK
    bnez    $t0, 1f
    sltu    $t0, $zero, $t0
    jal     db_lift_breakpoints
    nop
    lw      $a0, KERNFRAME_TF + TF_SR($sp)
    lw      $a1, KERNFRAME_TF + TF_CAUSE($sp)
    mfc0    $a2, C0_BADVADDR
    lw      $a3, KERNFRAME_TF + TF_PC($sp)
    move    $t0, $zero

    /* Interrupts stay as they were, but the debugger is entered with them off. */
1:  and     $t0, $t0, $a0
    move    $t1, $a0
    ins     $t1, $t0, 0, 2                  /* EXL off */
    mtc0    $t1, C0_STATUS
    jal     trap
    ehb
    jal     db_write_breakpoints
    nop

    /* The debugger may have changed any of them. */
    restore KERNFRAME_TF, $sp, 16, 17, 18, 19, 20, 21, 22, 23, 28, 30
    lw      $a0, KERNFRAME_TF + TF_SR($sp)
    mtc0    $a0, C0_STATUS
    ehb

/*
 * Resume the kernel; EXL is set. An instruction sequence that had to be atomic starts again
 * from its load.
 */
kernel_return:
    lw      $a0, KERNFRAME_TF + TF_PC($sp)
    la      $t0, lock_ras_start
    xor     $t0, $t0, $a0
    sltiu   $t0, $t0, 256
    beqz    $t0, 1f
    lw      $t1, KERNFRAME_TF + TF_LO($sp)
    jal     _restart_lock_ras
    nop
    move    $a0, $v0
1:  lw      $t2, KERNFRAME_TF + TF_HI($sp)
    mtc0    $a0, C0_EPC
    mtlo    $t1
    mthi    $t2
    restore KERNFRAME_TF, $sp, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 25, 31
    addiu   $sp, $sp, KERNFRAME_SIZ
    ehb
    eret
END(kernel_exception)

ENTRY(kernel_interrupt)
    push_frame
    save    KERNFRAME_TF, $sp, 16, 17, 18
    jal     splhigh_noprof
    lui     $s1, %hi(cpu_info_store)
    move    $s0, $v0
    lw      $s2, %lo(cpu_info_store + CI_IDEPTH)($s1)
    mfc0    $t0, C0_STATUS
    addiu   $t1, $s2, 1
    sw      $t1, %lo(cpu_info_store + CI_IDEPTH)($s1)
    ins     $t0, $zero, 1, 1                /* EXL off; the mask keeps interrupts out now */
    mtc0    $t0, C0_STATUS
    move    $a0, $s0
    lw      $a1, KERNFRAME_TF + TF_PC($sp)
    lw      $a2, KERNFRAME_TF + TF_SR($sp)
    jal     cpu_intr
    ehb

    /* Soft interrupts run now if the interrupted code let them in. */
    lw      $t0, KERNFRAME_TF + TF_SR($sp)
    mfc0    $a0, C0_CAUSE
    sw      $s2, %lo(cpu_info_store + CI_IDEPTH)($s1)
    and     $a0, $a0, $t0
    andi    $a0, $a0, CAUSE_SOFT
    beqz    $a0, 1f
    li      $t0, SR_EXL
    jal     softint_process
    nop
    li      $t0, SR_EXL
1:  mtc0    $t0, C0_STATUS
    ehb
    jal     splx_noprof
    move    $a0, $s0
    lw      $t0, KERNFRAME_TF + TF_SR($sp)
    restore KERNFRAME_TF, $sp, 16, 17, 18
    mtc0    $t0, C0_STATUS
    b       kernel_return
    ehb
END(kernel_interrupt)

/*
 * Save a user's registers, all but at, s0 to s8 and the PC, in the trap frame, and stand at the
 * bottom of the kernel stack of the thread in k1. Leaves Status in a1, Cause in a2, EPC in a3.
 * The kernel has no use for gp.
 */
    .macro enter_from_user
    lw      $k0, L_MD_UTF($k1)
    save    0, $k0, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 24, 25, 28, 29, 31
    mflo    $t0
    mfhi    $t1
    mfc0    $a1, C0_STATUS
    mfc0    $a2, C0_CAUSE
    mfc0    $a3, C0_EPC
    sw      $t0, TF_LO($k0)
    sw      $t1, TF_HI($k0)
    sw      $a1, TF_SR($k0)
    addiu   $sp, $k0, -UTF
    sw      $a3, UTF - 4($sp)               /* for whoever walks the stack */
    move    $t8, $k1
    .endm

/* Kernel mode, exceptions allowed, interrupts as the mask in a1 says. */
    .macro enter_kernel_mode
    move    $t0, $a1
    ins     $t0, $zero, 1, 4
    mtc0    $t0, C0_STATUS
    .endm

ENTRY(user_exception)
    enter_from_user
    sw      $a3, UTF + TF_PC($sp)
    save    UTF, $sp, 1, 16, 17, 18, 19, 20, 21, 22, 23, 30
    move    $a0, $a1
    move    $t1, $a2
    mfc0    $a2, C0_BADVADDR
    enter_kernel_mode
    jal     trap_from_user
    move    $a1, $t1
    b       user_return
    nop
END(user_exception)

/*
 * The process's md_syscall makes the call, says where the program goes on, and leaves its results
 * where the registers are saved. s0 to s8 are as the program left them when it is done, and are
 * not loaded again unless something is pending: whoever changes them in the frame sees to that.
 */
ENTRY(user_syscall)
    enter_from_user
    save    UTF, $sp, 16, 17, 18, 19, 20, 21, 22, 23, 30
    lw      $t1, L_PROC($t8)
    enter_kernel_mode
    lw      $t9, P_MD_SYSCALL($t1)
    jalr    $t9
    move    $a0, $t8
    bnez    $v0, 2f
    sw      $zero, L_SYSENT($t8)
    sw      $zero, UTF + 4 * 7($sp)         /* a3: no error */

1:  mtc0    $zero, C0_STATUS
    lui     $t1, %hi(cpu_info_store)
    ehb
    lw      $t0, L_MD_ASTPENDING($t8)
    lw      $t2, L_KPRIORITY($t8)           /* with what is still held: ast() sees to it */
    lw      $t3, %lo(cpu_info_store + CI_MTX_COUNT)($t1)
    lw      $t1, %lo(cpu_info_store + CI_WANT_RESCHED)($t1)
    or      $t3, $t0, $t3
    or      $t1, $t1, $t2
    or      $t1, $t1, $t3
    beqz    $t1, user_interrupt_return
    lw      $t0, UTF + TF_LO($sp)
    bnez    $t3, user_ast

    /* Only the scheduler wants something: that leaves s0 to s8 alone. */
    lw      $t0, UTF + TF_SR($sp)
    ins     $t0, $zero, 1, 4
    move    $a0, $t8
    mtc0    $t0, C0_STATUS
    jal     userret_schedule
    ehb
    b       1b
    nop

2:  move    $a0, $t8
    move    $a1, $v0
    jal     syscall_error
    lw      $a2, UTF - 4($sp)
    b       1b
    nop
END(user_syscall)

/* What a call with its entry in t0 leaves behind; the stack pointer is `below` its usual place. */
    .macro note_call below
    sw      $t2, %lo(cpu_info_store + CI_NSYSCALL_LOW)($t4)
    sw      $t3, \below + UTF + TF_PC($sp)
    sw      $v0, \below + UTF($sp)         /* for a call that has to begin again */
    sw      $zero, \below + UTF + 4 * 2($sp)
    sw      $t0, L_SYSENT($t8)
    .endm

/*
 * The usual system call: it has its number in v0 and stands in no delay slot. Comes from
 * user_syscall with the thread in a0, Cause in a2, the PC in a3 and the process in t1, and goes on
 * in the handler, which returns there.
 */
ENTRY(syscall)
    lw      $t0, P_EMUL($t1)
    lui     $t4, %hi(cpu_info_store + CI_NSYSCALL_LOW)
    lw      $t1, E_NSYSENT($t0)
    lw      $t2, E_SYSENT($t0)
    sltu    $t1, $v0, $t1
    beqz    $t1, 1f
    sll     $t0, $v0, 2
    addu    $t0, $t0, $v0
    sll     $t0, $t0, 2
    addu    $t0, $t0, $t2                   /* its entry, of five words */
    lw      $t2, %lo(cpu_info_store + CI_NSYSCALL_LOW)($t4)
    lhu     $t5, SY_NARG($t0)
    addiu   $t2, $t2, 1
    beqz    $t2, 1f                         /* time to count on in the upper half */
    sltiu   $t1, $t5, 5
    bltz    $a2, 1f                         /* in a delay slot */
    addiu   $t3, $a3, 4
    beqz    $t1, syscall_with_stack
    lw      $t9, SY_CALL($t0)
    note_call 0
    addiu   $a1, $sp, UTF + 4 * 4
    jr      $t9
    addiu   $a2, $sp, UTF + 4 * 2
1:  j       any_syscall
    nop
END(syscall)

/*
 * The same with t5 words of arguments, more than there are registers. The program has word n at
 * sp + 4n; here they are all brought together. What cannot be read just like that is left to
 * any_syscall, and so is a call whose arguments name another one.
 */
    .set ARGUMENTS, 16                      /* behind the place that any callee may use */
    .set ARGUMENTS_SIZ, ARGUMENTS + 4 * ASM_SYS_MAXARGS + 8

ENTRY(syscall_with_stack)
    lw      $t1, SY_FLAGS($t0)
    lw      $t6, UTF + TF_SP($sp)
    andi    $t1, $t1, ASM_SYCALL_INDIRECT
    bnez    $t1, 1f
    sll     $t5, $t5, 2
    addu    $t5, $t5, $t6                   /* where they end */
    addiu   $t7, $t5, -1
    or      $t7, $t7, $t6
    bltz    $t7, 1f
    lui     $t1, %hi(.Lstack_missing + ASM_ONFAULT_NOW)
    lw      $v1, L_ADDR($t8)
    addiu   $t1, $t1, %lo(.Lstack_missing + ASM_ONFAULT_NOW)
    sw      $t1, PCB_ONFAULT($v1)
    addiu   $sp, $sp, -ARGUMENTS_SIZ
    addiu   $t5, $t5, -16
    move    $t7, $sp
2:  lw      $t1, 16($t6)
    addiu   $t6, $t6, 4
    sw      $t1, ARGUMENTS + 16($t7)
    bne     $t6, $t5, 2b
    addiu   $t7, $t7, 4
    sw      $zero, PCB_ONFAULT($v1)

    lw      $t1, ARGUMENTS_SIZ + UTF + 4 * 4($sp)
    lw      $t5, ARGUMENTS_SIZ + UTF + 4 * 5($sp)
    lw      $t6, ARGUMENTS_SIZ + UTF + 4 * 6($sp)
    lw      $t7, ARGUMENTS_SIZ + UTF + 4 * 7($sp)
    sw      $t1, ARGUMENTS + 0($sp)
    sw      $t5, ARGUMENTS + 4($sp)
    sw      $t6, ARGUMENTS + 8($sp)
    sw      $t7, ARGUMENTS + 12($sp)
    note_call ARGUMENTS_SIZ
    sw      $ra, ARGUMENTS_SIZ - 4($sp)
    addiu   $a1, $sp, ARGUMENTS
    jalr    $t9
    addiu   $a2, $sp, ARGUMENTS_SIZ + UTF + 4 * 2
    lw      $ra, ARGUMENTS_SIZ - 4($sp)
    jr      $ra
    addiu   $sp, $sp, ARGUMENTS_SIZ

.Lstack_missing:
    sw      $zero, PCB_ONFAULT($v1)
    addiu   $sp, $sp, ARGUMENTS_SIZ
1:  j       any_syscall
    nop
END(syscall_with_stack)

/*
 * Back to user mode, from the bottom of the thread's kernel stack. What is pending for the
 * thread is looked at with interrupts off, so that nothing can turn up after the look.
 */
ENTRY(user_return)
    mtc0    $zero, C0_STATUS
    ehb
    lw      $t0, L_MD_ASTPENDING($t8)
    bnez    $t0, user_ast
    lw      $t0, UTF + TF_LO($sp)
    restore UTF, $sp, 16, 17, 18, 19, 20, 21, 22, 23, 30
user_interrupt_return:                      /* with LO in t0 */
    lw      $t1, UTF + TF_HI($sp)
    lw      $k0, UTF + TF_PC($sp)
    lw      $k1, UTF + TF_SR($sp)           /* with EXL, which keeps interrupts out until eret */
    mtlo    $t0
    mthi    $t1
    mtc0    $k0, C0_EPC
    restore UTF, $sp, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 24, 25, 28, 31, 29
    mtc0    $k1, C0_STATUS
    ehb
    eret

/* The frame is complete here: signals and debuggers see all registers. */
user_ast:
    lw      $t0, UTF + TF_SR($sp)
    ins     $t0, $zero, 1, 4
    mtc0    $t0, C0_STATUS
    jal     ast
    ehb
    b       user_return
    nop
END(user_return)

ENTRY(user_interrupt)
    enter_from_user
    sw      $a3, UTF + TF_PC($sp)
    sw      $a2, UTF + TF_CAUSE($sp)
    save    UTF, $sp, 1, 16, 17
    jal     splhigh_noprof
    lui     $s1, %hi(cpu_info_store)
    move    $s0, $v0
    li      $t1, 1
    sw      $t1, %lo(cpu_info_store + CI_IDEPTH)($s1)
    mfc0    $t0, C0_STATUS
    ins     $t0, $zero, 1, 4
    mtc0    $t0, C0_STATUS
    move    $a0, $s0
    lw      $a1, UTF + TF_PC($sp)
    lw      $a2, UTF + TF_SR($sp)
    jal     cpu_intr
    ehb

    mfc0    $a0, C0_CAUSE
    sw      $zero, %lo(cpu_info_store + CI_IDEPTH)($s1)
    andi    $a0, $a0, CAUSE_SOFT
    beqz    $a0, 1f
    nop
    jal     softint_process
    nop
1:  mtc0    $zero, C0_STATUS
    ehb
    jal     splx_noprof
    move    $a0, $s0
    lw      $t0, L_MD_ASTPENDING($t8)
    restore UTF, $sp, 16, 17
    beqz    $t0, user_interrupt_return
    lw      $t0, UTF + TF_LO($sp)
    save    UTF, $sp, 18, 19, 20, 21, 22, 23, 30
    b       user_ast
    nop
END(user_interrupt)

/*
 * Programs read their thread pointer with `rdhwr $3, $29`, which not every processor has.
 * Outside a delay slot that is answered here, without a frame.
 */
ENTRY(user_reserved_instruction)
    mfc0    $k0, C0_CAUSE
    bltz    $k0, 1f                         /* in a delay slot */
    mfc0    $k0, C0_EPC
    lw      $k0, 0($k0)
    li      $k1, 0x7c03e83b
    bne     $k0, $k1, 1f
    mfc0    $k0, C0_EPC
    load_cpu $k1, CI_CURLWP
    addiu   $k0, $k0, 4
    mtc0    $k0, C0_EPC
    lw      $v1, L_PRIVATE($k1)
    move    $k1, $zero
    ehb
    eret
1:  lui     $k1, %hi(cpu_info_store + CI_CURLWP)
    b       user_exception
    lw      $k1, %lo(cpu_info_store + CI_CURLWP)($k1)
END(user_reserved_instruction)

    .globl  exception_code_end
exception_code_end:
