/*
 * Compare-and-swap, the uncontended paths of the locks, and the idle processor's sleep.
 *
 * There is one processor and no LL/SC: a load, a comparison and a store are atomic because
 * whatever interrupts them makes them start again. Each sequence is a load followed by a
 * 16-byte window that ends with the store:
 *
 *      load            resuming here is fine: nothing has been read yet
 *      -------- 16 bytes, aligned
 *      compare and branch
 *      nop
 *      return          where something follows the store, a nop
 *      store
 *      --------
 *
 * A store that does not happen is reported with the address of the return before it, which
 * lies in the window too.
 *
 * The return from an exception moves an address inside a window back to the load. All windows
 * lie in the odd 16-byte units of one aligned block of 256 bytes, which makes the test cheap.
 */
#include "arch/mips/cpu/asm.h"
#include "assym.h"

/* The units that are windows: the odd ones. */
#define RAS_MASK        0xaaaa

    .set noreorder
    .set noat
    .text

    .balign 256
ENTRY(lock_ras_start)

    .org lock_ras_start + 0x0c
/* a0 word, a1 expected, a2 wanted; returns what was there. */
ENTRY(ras_atomic_cas_ulong)
    lw      $v0, 0($a0)
    bne     $v0, $a1, 1f
    nop
    jr      $ra
    sw      $a2, 0($a0)
1:  jr      $ra
    nop
END(ras_atomic_cas_ulong)

    .org lock_ras_start + 0x2c
ENTRY(ras_atomic_cas_uint)
    lw      $v0, 0($a0)
    bne     $v0, $a1, 1f
    nop
    jr      $ra
    sw      $a2, 0($a0)
1:  jr      $ra
    nop
END(ras_atomic_cas_uint)

    .org lock_ras_start + 0x4c
/* The body of ras_ucas_32, with the PCB in v1 and 0 in v0. */
ucas_32_body:
    lw      $t0, 0($a0)
    bne     $t0, $a1, 1f
    nop
    nop
    sw      $a2, 0($a0)
1:  sw      $zero, PCB_ONFAULT($v1)
    jr      $ra
    sw      $t0, 0($a3)

    .org lock_ras_start + 0x6c
ENTRY(ras_mutex_enter)
    lw      $t0, MTX_OWNER($a0)
    bnez    $t0, mutex_enter_contended
    nop
    jr      $ra
    sw      $t8, MTX_OWNER($a0)
END(ras_mutex_enter)

    .org lock_ras_start + 0x8c
ENTRY(ras_mutex_exit)
    lw      $t0, MTX_OWNER($a0)
    bne     $t0, $t8, mutex_exit_contended
    nop
    jr      $ra
    sw      $zero, MTX_OWNER($a0)
END(ras_mutex_exit)

    .org lock_ras_start + 0xac
/*
 * Sleep, unless something is to run, with the CPU's record in v1. Here the sleep takes the
 * store's place: an interrupt between the look and the sleep makes the CPU look again, and
 * whatever thread it woke need not wait for the next one.
 */
    .type   sleep_unless_wanted, @function
sleep_unless_wanted:
    lw      $t0, %lo(cpu_info_store + CI_WANT_RESCHED)($v1)
    bnez    $t0, 1f
    nop
    nop
    wait
1:  jr      $ra
    nop

    .org lock_ras_start + 0xc8
/* Reader/writer locks. The fast way out is the writer's, who mostly was alone. */
ENTRY(rw_exit)
    ori     $t1, $t8, ASM_RW_WRITE_LOCKED
    lw      $t0, 0($a0)
    bne     $t0, $t1, rw_exit_contended
    nop
    jr      $ra
    sw      $zero, 0($a0)
END(rw_exit)

    .org lock_ras_start + 0xe4
ENTRY(rw_enter)
    beqz    $a1, rw_enter_reader
ENTRY(rw_enter_writer)
    ori     $t1, $t8, ASM_RW_WRITE_LOCKED
rw_enter_as:
    lw      $t0, 0($a0)
    bnez    $t0, rw_enter_contended
    nop
    jr      $ra
    sw      $t1, 0($a0)
END(rw_enter_writer)
END(rw_enter)
    .org lock_ras_start + 0x100

mutex_enter_contended:
    j       mutex_vector_enter
    nop
mutex_exit_contended:
    j       mutex_vector_exit
    nop
rw_enter_reader:
    b       rw_enter_as
    li      $t1, ASM_RW_READ_INCR
rw_enter_contended:
    andi    $t1, $t1, ASM_RW_WRITE_LOCKED
    j       rw_vector_enter
    sltu    $a1, $zero, $t1                 /* RW_READER or RW_WRITER */
/* A reader that is alone, with t0 what was in the lock. There is no window left for it. */
rw_exit_contended:
    li      $t1, ASM_RW_READ_INCR
    bne     $t0, $t1, 1f
    nop
    di      $t2
    ehb
    lw      $t0, 0($a0)
    bne     $t0, $t1, 2f
    nop
    sw      $zero, 0($a0)
    mtc0    $t2, C0_STATUS
    jr.hb   $ra
    nop
2:  mtc0    $t2, C0_STATUS
    ehb
1:  j       rw_vector_exit
    nop

/* a0: where the kernel was interrupted; returns where it resumes. Changes only v0 and at. */
ENTRY(_restart_lock_ras)
    ext     $v0, $a0, 4, 4
    li      $at, RAS_MASK
    srlv    $at, $at, $v0
    andi    $at, $at, 1
    beqz    $at, 1f
    move    $v0, $a0
    ins     $v0, $zero, 0, 4
    addiu   $v0, $v0, -4
1:  jr      $ra
    nop
END(_restart_lock_ras)

/* With all interrupts closed the sleep would last for ever, hence the traps. */
    .macro check_interrupts_open
    mfc0    $t0, C0_STATUS
    andi    $t1, $t0, 1
    teq     $t1, $zero
    andi    $t1, $t0, 0xff00
    teq     $t1, $zero
    .endm

ENTRY(mips_wait_idle)
    move    $t2, $ra
    lui     $v1, %hi(cpu_info_store)
    check_interrupts_open
    jal     sleep_unless_wanted
    nop
    check_interrupts_open
    jr      $t2
    nop
END(mips_wait_idle)

/* a0 user word, a1 expected, a2 wanted, a3 where to put what was there. 0 or an error. */
ENTRY(ras_ucas_32)
    bltz    $a0, 1f
    lw      $v1, L_ADDR($t8)
    la      $v0, ucas_32_fault
    sw      $v0, PCB_ONFAULT($v1)
    b       ucas_32_body
    move    $v0, $zero
ucas_32_fault:                              /* with the error in v0 */
    jr      $ra
    sw      $zero, PCB_ONFAULT($v1)
1:  jr      $ra
    li      $v0, ASM_EFAULT
END(ras_ucas_32)

/*
 * Spin mutexes. The mutex raises the level first, so the rest needs no window: handlers that
 * still come leave the counts as they find them.
 */
ENTRY(ras_mutex_spin_enter)
    lui     $v1, %hi(cpu_info_store)
    lw      $a1, MTX_IPL($a0)
    lw      $v0, %lo(cpu_info_store + CI_CPL)($v1)
    slt     $t0, $v0, $a1
    beqz    $t0, 1f
    sll     $t0, $a1, 2
    lui     $t1, %hi(ipl_sr_map)
    addu    $t1, $t1, $t0
    lw      $t1, %lo(ipl_sr_map)($t1)
    mfc0    $t0, C0_STATUS
    ori     $t0, $t0, 0xff00
    xor     $t0, $t0, $t1
    mtc0    $zero, C0_STATUS
    sw      $a1, %lo(cpu_info_store + CI_CPL)($v1)
    mtc0    $t0, C0_STATUS
    ehb
1:  lw      $t0, %lo(cpu_info_store + CI_MTX_COUNT)($v1)
    addiu   $t1, $t0, -1
    bnez    $t0, 2f
    sw      $t1, %lo(cpu_info_store + CI_MTX_COUNT)($v1)
    sw      $v0, %lo(cpu_info_store + CI_MTX_OLDSPL)($v1)
    sw      $a0, %lo(cpu_info_store + CI_MTX_FIRST)($v1)
2:  lw      $t0, MTX_LOCK($a0)
    bnez    $t0, 3f
    li      $t1, 1
    jr      $ra
    sw      $t1, MTX_LOCK($a0)
3:  j       mutex_spin_retry
    nop
END(ras_mutex_spin_enter)

ENTRY(ras_mutex_spin_exit)
    lw      $t0, MTX_LOCK($a0)
    beqz    $t0, mutex_exit_contended
    lui     $v1, %hi(cpu_info_store)
    sw      $zero, MTX_LOCK($a0)
    lw      $t0, %lo(cpu_info_store + CI_MTX_COUNT)($v1)
    /* Before the count says that nobody holds one: the next handler overwrites it then. */
    lw      $a0, %lo(cpu_info_store + CI_MTX_OLDSPL)($v1)
    addiu   $t0, $t0, 1
    bltz    $t0, 1f
    sw      $t0, %lo(cpu_info_store + CI_MTX_COUNT)($v1)
    j       splx
    nop
1:  jr      $ra
    nop
END(ras_mutex_spin_exit)
