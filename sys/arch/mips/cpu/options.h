/* What kind of processor this is. Found out once, before the first exception can come. */
#pragma once

#include "abi/types.h"

enum : std::uint32_t {
    CPU_ARCH_MIPS32 = 0x20,
    CPU_ARCH_MIPS64 = 0x40,
    CPU_ARCH_MIPS32R2 = 0x80,
    CPU_ARCH_MIPS64R2 = 0x100,
};

enum : std::uint32_t {
    CPU_MIPS_R4K_MMU = 0x1,
    CPU_MIPS_NO_LLSC = 0x2,
    CPU_MIPS_CAUSE_IV = 0x4,
    CPU_MIPS_HAVE_SPECIAL_CCA =
        0x8, /* cached mappings have an attribute of their own, in bits 4 to 6 */
    CPU_MIPS_CACHED_CCA_SHIFT = 4,
    CPU_MIPS_CACHED_CCA_MASK = 0x70,
    CPU_MIPS_DOUBLE_COUNT = 0x80, /* Count moves every other cycle */
    CPU_MIPS_USE_WAIT = 0x100,
    CPU_MIPS_NO_WAIT = 0x200,
    CPU_MIPS_D_CACHE_COHERENT = 0x400,
    CPU_MIPS_I_D_CACHE_COHERENT = 0x800,
    CPU_MIPS_HAVE_DSP = 0x10000,
    CPU_MIPS_HAVE_USERLOCAL = 0x20000,
};

/* Which optional registers a processor has. */
enum : std::uint32_t {
    CP0FL_HWRENA = 0x1,
    CP0FL_CONFIG4 = 0x400,
};

/* Particularities by company. */
enum : std::uint32_t {
    CIDFL_MTI_CONFIG7 = 0x2000, /* Config7 tells whether the caches alias */
};

enum : std::uint32_t {
    COMPANY_PREHISTORIC = 0,
    COMPANY_MTI = 1,
    COMPANY_RMI = 12,
};

struct pridtab {
    int cpu_cid;
    int cpu_pid;
    int cpu_rev;   /* -1: any */
    int cpu_copts; /* -1: any */
    int cpu_isa;   /* -1: told by Config */
    int cpu_ntlb;  /* -1: told by Config1 */
    std::uint32_t cpu_flags;
    std::uint32_t cpu_cp0flags;
    std::uint32_t cpu_cidflags;
    const char *cpu_name;
};

struct mips_options {
    const pridtab *mips_cpu;
    std::uint32_t mips_cpu_arch;
    std::uint32_t mips_cpu_flags;
    std::uint32_t mips_num_tlb_entries;
    std::uint32_t mips_cpu_id; /* written by the entry code, before memory is cleared */
    std::uint32_t mips_fpu_id; /* 0: none */
    bool mips_has_r4k_mmu;
    bool mips_has_llsc;
    std::uint32_t mips3_pg_shift;
    std::uint32_t mips3_pg_cached; /* attribute bits, in place in a page-table entry */
    std::uint32_t mips3_cca_devmem;
    std::uint32_t mips3_tlb_pg_mask; /* the PageMask bits that exist */
};

extern "C" {
extern struct mips_options mips_options;

/*
 * Identify the processor, put the exception vectors in place and make the processor's and
 * the board's routines the ones that everybody calls. Null: the default interrupt levels.
 */
void mips_vector_init(void (*const *splsw)(), bool multiprocessor);
}

constexpr std::uint32_t mips_prid_company(std::uint32_t prid)
{
    return prid >> 16 & 0xff;
}
constexpr std::uint32_t mips_prid_processor(std::uint32_t prid)
{
    return prid >> 8 & 0xff;
}
constexpr std::uint32_t mips_prid_revision(std::uint32_t prid)
{
    return prid & 0xff;
}
constexpr std::uint32_t mips_prid_options(std::uint32_t prid)
{
    return prid >> 24;
}
