/*
 * The names under which the kernel calls what differs between processors. Each is a jump
 * through a slot of a table in stubs.cc; at boot mips_fixup_stubs() turns every call of a
 * stub into a call of what the slot holds. Only calls through pointers still come by here.
 */
#include "arch/mips/cpu/asm.h"

    .set noreorder
    .set noat
    .section .stubs, "ax", @progbits
    .balign 16

    .macro stub name, table, slot
ENTRY(\name)
    lui     $t9, %hi(\table + 4 * \slot)
    lw      $t9, %lo(\table + 4 * \slot)($t9)
    jr      $t9
    nop
END(\name)
    .endm

    stub splhigh, mips_splsw, 0
    stub splsched, mips_splsw, 1
    stub splvm, mips_splsw, 2
    stub splsoftserial, mips_splsw, 3
    stub splsoftnet, mips_splsw, 4
    stub splsoftbio, mips_splsw, 5
    stub splsoftclock, mips_splsw, 6
    stub splraise, mips_splsw, 7
    stub spl0, mips_splsw, 8
    stub splx, mips_splsw, 9
    stub splhigh_noprof, mips_splsw, 10
    stub splx_noprof, mips_splsw, 11
    stub _setsoftintr, mips_splsw, 12
    stub _clrsoftintr, mips_splsw, 13
    stub splintr, mips_splsw, 14
    stub splcheck, mips_splsw, 15

    stub mips_cpu_switch_resume, mips_locore_jumpvec, 0
    stub tlb_get_asid, mips_locore_jumpvec, 3
    stub tlb_set_asid, mips_locore_jumpvec, 4
    stub tlb_invalidate_asids, mips_locore_jumpvec, 5
    stub tlb_invalidate_addr, mips_locore_jumpvec, 6
    stub tlb_invalidate_globals, mips_locore_jumpvec, 7
    stub tlb_invalidate_all, mips_locore_jumpvec, 8
    stub tlb_record_asids, mips_locore_jumpvec, 9
    stub tlb_update_addr, mips_locore_jumpvec, 10
    stub tlb_read_entry, mips_locore_jumpvec, 11
    stub tlb_write_entry, mips_locore_jumpvec, 12

    stub atomic_cas_uint, mips_locore_atomicvec, 0
    stub _atomic_cas_ulong, mips_locore_atomicvec, 1
    stub __ucas_32, mips_locore_atomicvec, 2
    stub mutex_enter, mips_locore_atomicvec, 4
    stub mutex_exit, mips_locore_atomicvec, 5
    stub mutex_spin_enter, mips_locore_atomicvec, 6
    stub mutex_spin_exit, mips_locore_atomicvec, 7

    ALIAS(atomic_cas_ulong, _atomic_cas_ulong)
    ALIAS(atomic_cas_ptr, _atomic_cas_ulong)
