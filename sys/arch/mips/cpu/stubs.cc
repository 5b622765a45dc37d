#include "arch/mips/cpu/stubs.h"

extern "C" {

void std_splhigh();
void std_splsched();
void std_splvm();
void std_splsoftnet();
void std_splsoftclock();
void std_splraise();
void std_spl0();
void std_splx();
void std_setsoftintr();
void std_clrsoftintr();
void std_splintr();

void ras_atomic_cas_uint();
void ras_atomic_cas_ulong();
void ras_ucas_32();
void ras_mutex_enter();
void ras_mutex_exit();
void ras_mutex_spin_enter();
void ras_mutex_spin_exit();

void mips32r2_cpu_switch_resume();
void mips32r2_lwp_trampoline();
void mips32r2_tlb_get_asid();
void mips32r2_tlb_set_asid();
void mips32r2_tlb_invalidate_asids();
void mips32r2_tlb_invalidate_addr();
void mips32r2_tlb_invalidate_globals();
void mips32r2_tlb_invalidate_all();
void mips32r2_tlb_record_asids();
void mips32r2_tlb_update_addr();
void mips32r2_tlb_read_entry();
void mips32r2_tlb_write_entry();
void mips3_wbflush();
}

static void nullop() {}

/* clang-format off */
#define STD_SPLSW                                                                                  \
    std_splhigh, std_splsched, std_splvm, std_splsoftnet, std_splsoftnet, std_splsoftclock,        \
    std_splsoftclock, std_splraise, std_spl0, std_splx, std_splhigh, std_splx, std_setsoftintr,    \
    std_clrsoftintr, std_splintr, nullop
/* clang-format on */

const stub_target std_splsw[SPLSW_SLOTS] = {STD_SPLSW};

/* Usable from the first instruction: a panic may come early. */
constinit stub_target mips_splsw[SPLSW_SLOTS] = {STD_SPLSW};

const stub_target mips32r2_locore_vec[JUMPVEC_SLOTS] = {
    mips32r2_cpu_switch_resume,   mips32r2_lwp_trampoline,         mips3_wbflush,
    mips32r2_tlb_get_asid,        mips32r2_tlb_set_asid,           mips32r2_tlb_invalidate_asids,
    mips32r2_tlb_invalidate_addr, mips32r2_tlb_invalidate_globals, mips32r2_tlb_invalidate_all,
    mips32r2_tlb_record_asids,    mips32r2_tlb_update_addr,        mips32r2_tlb_read_entry,
    mips32r2_tlb_write_entry,
};
constinit stub_target mips_locore_jumpvec[JUMPVEC_SLOTS];

const stub_target mips32r2_locoresw[LOCORESW_SLOTS] = {
    mips3_wbflush, nullop, nullop, nullop, nullop, nullop, nullop,
};
constinit stub_target mips_locoresw[LOCORESW_SLOTS];

constinit stub_target mips_locore_atomicvec[ATOMICVEC_SLOTS] = {
    ras_atomic_cas_uint, ras_atomic_cas_ulong, ras_ucas_32,          nullptr,
    ras_mutex_enter,     ras_mutex_exit,       ras_mutex_spin_enter, ras_mutex_spin_exit,
};

void mips3_wbflush()
{
    asm volatile("sync" ::: "memory");
}

void wbflush()
{
    mips_locoresw[LOCORESW_WBFLUSH]();
}
