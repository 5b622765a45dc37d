/*
 * Start of a bare-metal image, and its exception vectors. It runs on the simulated board
 * and on qemu's malta alike.
 */
        .set    noreorder
        .set    mips32r2

        .section .text.start, "ax"
        .globl  start
start:
        mtc0    $0, $12
        ehb
        la      $sp, stack_top
        la      $t0, __bss_start
        la      $t1, _end
1:      sw      $0, 0($t0)
        bltu    $t0, $t1, 1b
        addiu   $t0, $t0, 4

        /* The vectors: refill at 0x80000000, all other exceptions at 0x80000180. */
        lui     $t0, 0x8000
        la      $t1, vectors
        li      $t2, 0x200
2:      lw      $t3, 0($t1)
        sw      $t3, 0($t0)
        synci   0($t0)
        addiu   $t2, $t2, -4
        addiu   $t0, $t0, 4
        bnez    $t2, 2b
        addiu   $t1, $t1, 4
        sync

        jal     main
        nop
        /* Reset the machine, which ends both runs. */
        lui     $t0, 0xbf00
        li      $t1, 0x42
3:      sw      $t1, 0x500($t0)
        b       3b
        nop

        .balign 4
vectors:
        la      $k0, save
        jr      $k0
        li      $k1, 1
        .org    vectors + 0x180
        la      $k0, save
        jr      $k0
        li      $k1, 0
        .org    vectors + 0x200

        .set    noat
/* Registers 0 to 31, LO, HI, then whether the refill vector was taken. */
save:
        la      $k0, frame
        .irp    n, 1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,20,21,22,23,24,25,28,29,30,31
        sw      $\n, \n * 4($k0)
        .endr
        sw      $k1, 136($k0)
        mflo    $t0
        mfhi    $t1
        sw      $t0, 128($k0)
        sw      $t1, 132($k0)
        la      $sp, exception_stack_top
        jal     exception_taken
        move    $a0, $k0
        la      $k0, frame
        lw      $t0, 128($k0)
        lw      $t1, 132($k0)
        mtlo    $t0
        mthi    $t1
        .irp    n, 1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,20,21,22,23,24,25,28,29,30,31
        lw      $\n, \n * 4($k0)
        .endr
        eret

/* enter_user(pc, a, b): run user code until it makes a system call, and return its v0. */
        .globl  enter_user
enter_user:
        la      $t0, kernel_state
        .irp    n, 16,17,18,19,20,21,22,23,28,29,30,31
        sw      $\n, \n * 4($t0)
        .endr
        mfc0    $t1, $12
        ori     $t1, $t1, 0x12          /* user mode once EXL is gone */
        mtc0    $t1, $12
        ehb
        mtc0    $a0, $14
        move    $a0, $a1
        move    $a1, $a2
        ehb
        eret

        .globl  user_done
user_done:
        la      $t0, kernel_state
        .irp    n, 16,17,18,19,20,21,22,23,28,29,30,31
        lw      $\n, \n * 4($t0)
        .endr
        jr      $ra
        nop

        .bss
        .balign 8
frame:  .space  144
kernel_state:
        .space  128
        .space  8192
exception_stack_top:
        .space  16384
stack_top:
        .space  16
