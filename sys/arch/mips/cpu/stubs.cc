/*
 * Holds the tables of addresses through which the kernel reaches the routines that suit its
 * processor, and the write-buffer flush that goes through one. The spl and atomic tables are
 * filled from the start. The two locore tables begin as nulls and must be filled before a call
 * such as wbflush() goes through them.
 */
#include "arch/mips/cpu/stubs.h"
#include "arch/mips/cpu/routines.h"

/* A routine of any type, for a table. The cast keeps such a table from being constinit. */
#define AT(name) reinterpret_cast<stub_target>(name)

// Fills slots that have nothing to do, so that a caller can jump without a test for null.
static void nullop() {}

// The position is the slot: 3 and 4 both get std_splsoftnet, 5 and 6 std_splsoftclock.
#define STD_SPLSW                                                                                  \
    AT(std_splhigh), AT(std_splsched), AT(std_splvm), AT(std_splsoftnet), AT(std_splsoftnet),      \
        AT(std_splsoftclock), AT(std_splsoftclock), AT(std_splraise), AT(std_spl0), AT(std_splx),  \
        AT(std_splhigh), AT(std_splx), AT(std_setsoftintr), AT(std_clrsoftintr), AT(std_splintr),  \
        nullop

const stub_target std_splsw[SPLSW_SLOTS] = {STD_SPLSW};

/* Usable from the first instruction: a panic may come early. */
stub_target mips_splsw[SPLSW_SLOTS] = {STD_SPLSW};

const stub_target mips32r2_locore_vec[JUMPVEC_SLOTS] = {
    mips32r2_cpu_switch_resume,
    mips32r2_lwp_trampoline,
    mips3_wbflush,
    AT(mips32r2_tlb_get_asid),
    AT(mips32r2_tlb_set_asid),
    AT(mips32r2_tlb_invalidate_asids),
    AT(mips32r2_tlb_invalidate_addr),
    AT(mips32r2_tlb_invalidate_globals),
    AT(mips32r2_tlb_invalidate_all),
    AT(mips32r2_tlb_record_asids),
    AT(mips32r2_tlb_update_addr),
    AT(mips32r2_tlb_read_entry),
    AT(mips32r2_tlb_write_entry),
};
constinit stub_target mips_locore_jumpvec[JUMPVEC_SLOTS];

const stub_target mips32r2_locoresw[LOCORESW_SLOTS] = {
    mips3_wbflush, nullop, nullop, nullop, nullop, nullop, nullop,
};
constinit stub_target mips_locoresw[LOCORESW_SLOTS];

// Starting again after an interrupt makes these atomic on one CPU only; it does not hold off
// another.
stub_target mips_locore_atomicvec[ATOMICVEC_SLOTS] = {
    AT(ras_atomic_cas_uint),  AT(ras_atomic_cas_ulong),
    AT(ras_ucas_32),          nullptr,
    AT(ras_mutex_enter),      AT(ras_mutex_exit),
    AT(ras_mutex_spin_enter), AT(ras_mutex_spin_exit),
};

void mips3_wbflush()
{
    // The clobber keeps the compiler, too, from moving memory accesses across the barrier.
    asm volatile("sync" ::: "memory");
}

void wbflush()
{
    mips_locoresw[LOCORESW_WBFLUSH]();
}
