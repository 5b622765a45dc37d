/*
 * The loops that apply one CACHE operation to every line of a range (address, length).
 *
 * For each operation and line size there is a block of 32 CACHE instructions that runs from
 * the highest line to the lowest. Whole blocks do 32 lines a call; what remains enters the
 * last block late, so that it ends with exactly the lines that are left.
 */
#include "arch/mips/cpu/asm.h"

    .text
    .set noreorder
    .set noat

/*
 * Run the block at t9 over [a0, a0 + a1). An empty range touches no line, wherever it lies:
 * invalidating one would lose what its neighbours wrote.
 */
    .macro count_lines size, shift
ENTRY(cache_r4k_doop_\size)
    beqz    $a1, 3f
    andi    $t0, $a0, \size - 1
    subu    $a0, $a0, $t0
    addu    $a1, $a1, $t0
    addiu   $a1, $a1, \size - 1
    srl     $a1, $a1, \shift                /* lines */
    srl     $t0, $a1, 5                     /* blocks */
    beqz    $t0, 2f
    move    $t1, $ra
1:  jalr    $t9
    addiu   $t0, $t0, -1
    bnez    $t0, 1b
    addiu   $a0, $a0, 32 * \size
    move    $ra, $t1
2:  andi    $a1, $a1, 31
    beqz    $a1, 3f
    sll     $a1, $a1, 2
    addiu   $t9, $t9, 32 * 4
    subu    $t9, $t9, $a1
    jr      $t9
    nop
3:  jr      $ra
    nop
END(cache_r4k_doop_\size)
    .endm

    .macro line_loop name, operation, size
ENTRY(cache_r4k_\name\()_32lines_\size)
    .set line, 31
    .rept 32
    cache   \operation, line * \size($a0)
    .set line, line - 1
    .endr
    sync
    jr      $ra
    nop
END(cache_r4k_\name\()_32lines_\size)

ENTRY(cache_r4k_\name\()_\size)
    lui     $t9, %hi(cache_r4k_\name\()_32lines_\size)
    j       cache_r4k_doop_\size
    addiu   $t9, $t9, %lo(cache_r4k_\name\()_32lines_\size)
END(cache_r4k_\name\()_\size)
    .endm

    .macro all_loops size, shift
    count_lines \size, \shift
    line_loop icache_index_inv, 0x00, \size
    line_loop icache_hit_inv, 0x10, \size
    line_loop pdcache_index_wb_inv, 0x01, \size
    line_loop pdcache_hit_inv, 0x11, \size
    line_loop pdcache_hit_wb_inv, 0x15, \size
    line_loop pdcache_hit_wb, 0x19, \size
    line_loop sdcache_index_wb_inv, 0x03, \size
    line_loop sdcache_hit_inv, 0x13, \size
    line_loop sdcache_hit_wb_inv, 0x17, \size
    line_loop sdcache_hit_wb, 0x1b, \size
    .endm

    all_loops 16, 4
    all_loops 32, 5
    all_loops 64, 6
    all_loops 128, 7
