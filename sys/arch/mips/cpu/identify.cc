/*
 * Finds out at boot which processor is running, records its abilities in mips_options and sets up
 * the TLB, the exception vectors and the stub tables to suit. mips_vector_init runs the steps in
 * order. Identification comes first because the later steps read the options, and the vectors are
 * in place before exceptions are directed to them. The stub tables are filled before the call
 * patcher runs, since it follows the stubs through memory to their targets.
 */
#include "arch/mips/cpu/options.h"
#include "kern/base/system.h"

#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/primitives.h"
#include "arch/mips/cpu/startup.h"
#include "arch/mips/cpu/stubs.h"
#include "arch/mips/mmu/cache.h"
#include "arch/mips/mmu/tlb.h"
#include "arch/mips/trap/vectors.h"
#include "arch/mips/trap/watchpoint.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "lib/libkern/string.h"
#include "machine/machdep.h"

/* Initialised data: the entry code writes here before it clears the rest. */
[[gnu::section(".data")]] constinit struct mips_options mips_options;

/* The processors of the boards this kernel is built for. */
static constinit const pridtab cputab[] = {
    {
        .cpu_cid = COMPANY_MTI,
        .cpu_pid = 0x97,
        .cpu_rev = -1,
        .cpu_copts = -1,
        .cpu_isa = -1,
        .cpu_ntlb = -1,
        .cpu_flags = CPU_MIPS_R4K_MMU | CPU_MIPS_CAUSE_IV | CPU_MIPS_HAVE_SPECIAL_CCA |
                     CPU_MIPS_DOUBLE_COUNT | CPU_MIPS_USE_WAIT,
        .cpu_cp0flags = 0x33e1,
        .cpu_cidflags = CIDFL_MTI_CONFIG7,
        .cpu_name = "74K",
    },
    {
        .cpu_cid = COMPANY_MTI,
        .cpu_pid = 0x93,
        .cpu_rev = -1,
        .cpu_copts = -1,
        .cpu_isa = -1,
        .cpu_ntlb = -1,
        .cpu_flags =
            CPU_MIPS_R4K_MMU | CPU_MIPS_CAUSE_IV | CPU_MIPS_DOUBLE_COUNT | CPU_MIPS_USE_WAIT,
        .cpu_cp0flags = 0x23e1,
        .cpu_cidflags = CIDFL_MTI_CONFIG7,
        .cpu_name = "24K",
    },
};

// A revision or option field of -1 in a row matches any value, and the first matching row wins.
// Null means an unknown processor, on which the caller panics.
static const pridtab *find_cpu(std::uint32_t prid)
{
    for (const pridtab &row : cputab) {
        if (row.cpu_cid == int(mips_prid_company(prid)) &&
            row.cpu_pid == int(mips_prid_processor(prid)) &&
            (row.cpu_rev == -1 || row.cpu_rev == int(mips_prid_revision(prid))) &&
            (row.cpu_copts == -1 || row.cpu_copts == int(mips_prid_options(prid))))
            return &row;
    }
    return nullptr;
}

/* What a processor of a known company tells about itself. */
static void read_config()
{
    // For example, a Config with 0x480 in these fields gives type 0, revision 1 and MMU 1: a
    // MIPS32R2 processor with an ordinary TLB.
    std::uint32_t config = mips3_cp0_config_read();
    std::uint32_t config1 = mipsNN_cp0_config1_read();
    unsigned type = config >> 13 & 3;
    unsigned revision = config >> 10 & 7;
    unsigned mmu = config >> 7 & 7;

    if (type != 0 && type != 2)
        panic("MIPS32/64 architecture type %d not supported", type);
    bool wide = type == 2;
    mips_options.mips_cpu_arch = wide ? CPU_ARCH_MIPS64 : CPU_ARCH_MIPS32;
    // An unknown revision only warns here and keeps the first-release value, which
    // mips_vector_init then refuses.
    if (revision == 1)
        mips_options.mips_cpu_arch = wide ? CPU_ARCH_MIPS64R2 : CPU_ARCH_MIPS32R2;
    else if (revision != 0)
        printf("WARNING: MIPS32/64 arch revision %d unknown!\n", revision);
    if (mmu != 1)
        panic("MIPS32/64 MMU type %d not supported", mmu);

    // The field holds the number of entries less one: 0x1f means 32.
    mips_options.mips_num_tlb_entries = (config1 >> 25 & 0x3f) + 1;
    if (mips_options.mips_cpu->cpu_cp0flags & CP0FL_CONFIG4) {
        std::uint32_t config4 = mipsNN_cp0_config4_read();
        // Here the low byte of Config4 extends the six-bit size field upwards: 0x3f there and 1
        // here make 64 + 64 = 128 entries.
        if ((config4 >> 14 & 3) == 1)
            mips_options.mips_num_tlb_entries += (config4 & 0xff) << 6;
    }
}

static void identify_cpu()
{
    // The number must already be in the options; it is not read from the processor here.
    std::uint32_t prid = mips_options.mips_cpu_id;
    const pridtab *cpu = find_cpu(prid);
    if (!cpu)
        panic("CPU type (0x%x) not supported", unsigned(prid));

    mips_options.mips_cpu = cpu;
    // -1 in the row leaves zero here, to be filled in by read_config. The checks for zero below
    // catch what neither source supplied.
    mips_options.mips_cpu_arch = cpu->cpu_isa > 0 ? cpu->cpu_isa : 0;
    mips_options.mips_num_tlb_entries = cpu->cpu_ntlb > 0 ? cpu->cpu_ntlb : 0;
    if (cpu->cpu_cid != COMPANY_PREHISTORIC)
        read_config();
    if (mips_options.mips_cpu_arch == 0)
        panic("Unknown CPU ISA for CPU type 0x%x", unsigned(prid));
    if (mips_options.mips_num_tlb_entries == 0)
        panic("Unknown number of TLBs for CPU type 0x%x", unsigned(prid));

    std::uint32_t flags = cpu->cpu_flags;
    std::uint32_t cached = 3;
    // Such a row carries its own cache attribute within the flags. A field left at zero means
    // attribute 0, not the usual 3.
    if (flags & CPU_MIPS_HAVE_SPECIAL_CCA)
        cached = (flags & CPU_MIPS_CACHED_CCA_MASK) >> CPU_MIPS_CACHED_CCA_SHIFT;
    mips_options.mips_cpu_flags = flags;
    mips_options.mips_has_r4k_mmu = flags & CPU_MIPS_R4K_MMU;
    mips_options.mips_has_llsc = !(flags & CPU_MIPS_NO_LLSC);
    // In a TLB entry the page frame number starts at bit 6 and the cache attribute at bit 3, so
    // attribute 3 is stored as 0x18. The attribute for device memory, 2 for uncached, is kept
    // unshifted.
    mips_options.mips3_pg_shift = 6;
    mips_options.mips3_pg_cached = cached << 3;
    mips_options.mips3_cca_devmem = 2;
}

static void init_tlb()
{
    mips_options.mips3_tlb_pg_mask = mips3_cp0_tlb_page_mask_probe();
    mips3_cp0_pg_mask_write(0);
    /* No entry is wired: all memory of these boards is directly mapped, kernel stacks too. */
    mips3_cp0_wired_write(0);
    // The TLB's contents are undefined after power-up, so stale entries must go before a mapped
    // address is used.
    tlb_invalidate_all();
}

/* The processor jumps to fixed places in the copy, and the handlers branch to each other. */
static void install_vectors()
{
    // Counts bytes, whereas subtracting the pointers directly would count words.
    auto length = [](const std::uint32_t *start, const std::uint32_t *end) {
        return reinterpret_cast<vaddr_t>(end) - reinterpret_cast<vaddr_t>(start);
    };
    static constexpr char wrong_length[] = "startup: %s vector code not 128 bytes in length";

    // The lengths fix the places: after 0x100 bytes of refill code, cache errors land at 0x100,
    // general exceptions at 0x180 and interrupts at 0x200. The last handler has none behind it and
    // need only fit.
    if (length(tlb_refill_vector, cache_error_vector) != 0x100)
        panic(wrong_length, "UTLB");
    if (length(cache_error_vector, general_exception_vector) != 0x80)
        panic(wrong_length, "Cache error");
    if (length(general_exception_vector, interrupt_vector) != 0x80)
        panic(wrong_length, "General exception");
    if (length(interrupt_vector, exception_vectors_end) > 0x80)
        panic("startup: %s vector code too large", "interrupt exception");

    memcpy(reinterpret_cast<void *>(MIPS_KSEG0_START), exception_vectors,
           length(exception_vectors, exception_vectors_end));
}

static void find_extensions()
{
    // The top bit of Config2 tells whether Config3 exists at all.
    if (!(mipsNN_cp0_config2_read() >> 31))
        return;
    std::uint32_t config3 = mipsNN_cp0_config3_read();
    if (config3 & 0x2000)
        mips_options.mips_cpu_flags |= CPU_MIPS_HAVE_USERLOCAL;
    if (config3 & 0x800)
        mips_options.mips_cpu_flags |= CPU_MIPS_HAVE_DSP;
}

/*
 * A thread switch ends by loading the thread pointer into UserLocal. Without that register
 * it returns just before.
 */
static void drop_userlocal_from_switch()
{
    constexpr std::uint32_t JR_RA = 0x03e00008;
    constexpr std::uint32_t MTC0_USERLOCAL = 0x40802002; /* from register 0 */
    constexpr std::uint32_t REGISTER_FIELD = 0x001f0000;

    // The search looks one instruction ahead, so it stops on the one before the `mtc0`. Both are
    // overwritten, with the return and with a `nop` for its delay slot. The mask lets any source
    // register match, and the assertion stops a search that meets a return first.
    auto *insnp = reinterpret_cast<std::uint32_t *>(mips32r2_locore_vec[JUMPVEC_SWITCH_RESUME]);
    for (; (insnp[1] & ~REGISTER_FIELD) != MTC0_USERLOCAL; insnp++)
        KASSERT(insnp[0] != JR_RA);
    insnp[0] = JR_RA;
    insnp[1] = 0;
}

// The size comes from the destination, so `from` must have at least as many slots.
template <unsigned Slots>
static void fill_stubs(stub_target (&table)[Slots], const stub_target *from)
{
    memcpy(table, from, sizeof table);
}

void mips_vector_init(const stub_target *splsw, bool)
{
    identify_cpu();
    fill_stubs(mips_splsw, splsw ? splsw : std_splsw);
    mips_config_cache();
    // Only this architecture goes on, as the tables copied below are made for it. A MIPS64R2
    // processor passes identification but halts here.
    if (mips_options.mips_cpu_arch != CPU_ARCH_MIPS32R2) {
        printf("cpu_arch 0x%x: not supported\n", unsigned(mips_options.mips_cpu_arch));
        cpu_reboot(HOWTO_HALT, nullptr);
    }

    fill_stubs(mips_locore_jumpvec, mips32r2_locore_vec);
    init_tlb();
    install_vectors();
    find_extensions();
    if (!(mips_options.mips_cpu_flags & CPU_MIPS_HAVE_USERLOCAL))
        drop_userlocal_from_switch();

    // The vectors and the patched thread switch were written as data, so the instruction cache
    // must be brought into line before they are executed.
    mips_cache_ops.icache_sync_all();
    mips_cache_ops.pdcache_wbinv_all();
    if (mips_cache_ops.sdcache_wbinv_all)
        mips_cache_ops.sdcache_wbinv_all();
    // From here exceptions go to the copied vectors instead of the boot ROM, so this has to follow
    // the copy and the cache work.
    mips_cp0_status_write(mips_cp0_status_read() & ~MIPS_SR_BEV);

    curcpu()->ci_cpuwatch_count = cpuwatch_discover();
    // Must precede the patching, which loads the targets from memory as it follows the stubs.
    fill_stubs(mips_locoresw, mips32r2_locoresw);
    mips_fixup_stubs(kernel_text, etext);
    // The comparison demands the first flag without the second, so CPU_MIPS_NO_WAIT overrides
    // CPU_MIPS_USE_WAIT.
    if ((mips_options.mips_cpu_flags & (CPU_MIPS_USE_WAIT | CPU_MIPS_NO_WAIT)) == CPU_MIPS_USE_WAIT)
        mips_locoresw[LOCORESW_CPU_IDLE] = mips_wait_idle;
}
