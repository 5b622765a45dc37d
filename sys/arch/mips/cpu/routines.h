/*
 * What this processor has behind the names of stubs.S: the contents of the tables in stubs.cc.
 * Each routine has the type of the name under which the kernel calls it.
 */
#pragma once

#include "arch/mips/mmu/tlb.h"
#include "arch/mips/trap/intr.h"
#include "kern/sync/mutex.h"
#include "machine/atomic.h"
#include "machine/copy.h"

extern "C" {
decltype(splhigh) std_splhigh;
decltype(splsched) std_splsched;
decltype(splvm) std_splvm;
decltype(splsoftnet) std_splsoftnet;
decltype(splsoftclock) std_splsoftclock;
decltype(splraise) std_splraise;
decltype(spl0) std_spl0;
decltype(splx) std_splx;
decltype(_setsoftintr) std_setsoftintr;
decltype(_clrsoftintr) std_clrsoftintr;
decltype(splintr) std_splintr;

/* Those that begin again when an interrupt comes in between. */
decltype(atomic_cas_uint) ras_atomic_cas_uint;
decltype(atomic_cas_ulong) ras_atomic_cas_ulong;
decltype(__ucas_32) ras_ucas_32;
decltype(mutex_enter) ras_mutex_enter;
decltype(mutex_exit) ras_mutex_exit;
decltype(mutex_spin_enter) ras_mutex_spin_enter;
decltype(mutex_spin_exit) ras_mutex_spin_exit;

decltype(tlb_get_asid) mips32r2_tlb_get_asid;
decltype(tlb_set_asid) mips32r2_tlb_set_asid;
decltype(tlb_invalidate_asids) mips32r2_tlb_invalidate_asids;
decltype(tlb_invalidate_addr) mips32r2_tlb_invalidate_addr;
decltype(tlb_invalidate_globals) mips32r2_tlb_invalidate_globals;
decltype(tlb_invalidate_all) mips32r2_tlb_invalidate_all;
decltype(tlb_record_asids) mips32r2_tlb_record_asids;
decltype(tlb_update_addr) mips32r2_tlb_update_addr;
decltype(tlb_read_entry) mips32r2_tlb_read_entry;
decltype(tlb_write_entry) mips32r2_tlb_write_entry;

/* Assembler jumps to these two; no C++ code calls them. */
void mips32r2_cpu_switch_resume();
void mips32r2_lwp_trampoline();

void mips3_wbflush();
}
