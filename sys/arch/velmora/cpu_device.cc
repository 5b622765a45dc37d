/* The CPU as a device, and what it tells of itself when it is found. */
#include "arch/velmora/cpu_device.h"
#include "arch/mips/cpu/options.h"
#include "arch/mips/mmu/cache.h"
#include "dev/tree/autoconf.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/cpu/cpu.h"
#include <array>

static const char *company_name(std::uint32_t company)
{
    // The company number is the index, so the order matters and unannounced ones keep their
    // places. Numbers from 14 up give null, and the caller prints the number instead.
    static constexpr const char *cidnames[] = {
        "Prehistoric", "MIPS",          "Broadcom",      "Alchemy",
        "SiByte",      "SandCraft",     "Phillips",      "Toshiba or Microsoft",
        "LSI",         "(unannounced)", "(unannounced)", "Lexra",
        "RMI",         "Cavium",
    };
    return company < std::size(cidnames) ? cidnames[company] : nullptr;
}

static const char *fpu_name(std::uint32_t processor)
{
    static constexpr const char *names[] = {
        "software emulated floating point",
        "MIPS R2360 Floating Point Board",
        "MIPS R2010 FPC",
        "MIPS R3010 FPC",
        "MIPS R6010 FPC",
        "MIPS R4010 FPC",
    };
    // Numbers 0 to 5 are looked up in the table first. Beyond it, an FPU that bears the
    // processor's own number is taken as part of it, and any other gives null.
    const std::uint32_t fpu = mips_prid_processor(mips_options.mips_fpu_id);
    if (fpu < std::size(names))
        return names[fpu];
    return fpu == processor ? "built-in FPU" : nullptr;
}

static void print_revision(std::uint32_t id)
{
    const std::uint32_t revision = mips_prid_revision(id);
    // The oldest processors split the revision into two halves: 0x21 is printed as 2.1 for them
    // and as 33 for the others.
    if (mips_prid_company(id) == COMPANY_PREHISTORIC)
        aprint_normal(" Rev. %d.%d", int(revision >> 4), int(revision & 0xf));
    else
        aprint_normal(" Rev. %d", int(revision));
}

static void print_processor()
{
    const std::uint32_t id = mips_options.mips_cpu_id;
    const std::uint32_t company = mips_prid_company(id);

    // Company 0 is left out of the text, so the first name in the table only holds its place.
    if (company != COMPANY_PREHISTORIC) {
        if (const char *name = company_name(company))
            aprint_normal("%s ", name);
        else
            aprint_normal("Unknown Company ID - 0x%x", unsigned(company));
    }
    if (mips_options.mips_cpu->cpu_name)
        aprint_normal("%s (0x%x)", mips_options.mips_cpu->cpu_name, unsigned(id));
    else
        aprint_normal("unknown CPU type (0x%x)", unsigned(id));
    print_revision(id);

    if (const char *name = fpu_name(mips_prid_processor(id)))
        aprint_normal(" with %s", name);
    else
        aprint_normal(" with unknown FPC type (0x%x)", unsigned(mips_options.mips_fpu_id));
    // An id of 0 carries no revision to print.
    if (mips_options.mips_fpu_id != 0)
        print_revision(mips_options.mips_fpu_id);
    if (mips_options.mips_cpu_flags & CPU_MIPS_HAVE_DSP)
        aprint_normal(" and DSPv2");
    aprint_normal("\n");
}

static void print_tlb(device *self)
{
    aprint_normal_dev(self, "%d TLB entries", int(mips_options.mips_num_tlb_entries));
    /* Each pair of bits that the mask has allows pages of four times the size. */
    std::uint32_t mask = mips_options.mips3_tlb_pg_mask >> 13;
    // The mask's lowest bit is bit 13. A mask of 0x1fffe000 becomes 0xffff, which is eight pairs
    // of bits: the first pair makes 16 KB of 4 KB, and the loop takes the other seven to 262144
    // KB.
    std::uint64_t kilobytes = mask ? 16 : 4;
    for (mask >>= 2; mask & 1; mask >>= 2)
        kilobytes *= 4;
    const char *unit = "KMGTPE";
    // Goes to the next unit while the number has more than three digits' worth: 262144 KB becomes
    // 256 MB.
    for (; kilobytes >= 1024; kilobytes /= 1024)
        unit++;
    aprint_normal(", %d%cB max page size\n", int(kilobytes), *unit);
}

namespace
{

// The text lies in the object itself, so a temporary can be handed to a print call: it lives until
// the whole statement is done. Two calls therefore never share a buffer.
struct ways_text {
    char text[32];
    explicit ways_text(std::uint32_t ways)
    {
        // With at most 999 ways the longest text has 23 characters, which fits the 32 bytes.
        if (ways >= 1000)
            panic("mips cache - too many ways (%d)", int(ways));
        if (ways == 0)
            snprintf(text, sizeof(text), "fully set-associative");
        else if (ways == 1)
            snprintf(text, sizeof(text), "direct-mapped");
        else
            snprintf(text, sizeof(text), "%d-way set-associative", int(ways));
    }
};

} // namespace

static void cpu_print_caches(device *self)
{
    const struct mips_cache_info &info = mips_cache_info;
    constexpr unsigned KB = 1024;

    aprint_normal_dev(self, "%dKB/%dB %s L1 instruction cache\n", int(info.mci_picache_size / KB),
                      int(info.mci_picache_line_size), ways_text(info.mci_picache_ways).text);
    aprint_normal_dev(self, "%dKB/%dB %s %s %sL1 data cache\n", int(info.mci_pdcache_size / KB),
                      int(info.mci_pdcache_line_size), ways_text(info.mci_pdcache_ways).text,
                      info.mci_pdcache_write_through ? "write-through" : "write-back",
                      mips_options.mips_cpu_flags & CPU_MIPS_D_CACHE_COHERENT ? "coherent " : "");
    // A line size of 0 stands for no second-level cache, and then no line is printed for it.
    if (info.mci_sdcache_line_size)
        aprint_normal_dev(self, "%dKB/%dB %s %s L2 %s cache\n", int(info.mci_sdcache_size / KB),
                          int(info.mci_sdcache_line_size), ways_text(info.mci_sdcache_ways).text,
                          info.mci_sdcache_write_through ? "write-through" : "write-back",
                          info.mci_scache_unified ? "unified" : "data");
}

// The first step goes on with a line that the caller has begun with the device's name; the other
// two begin their own lines.
void cpu_identify(device *self)
{
    print_processor();
    print_tlb(self);
    cpu_print_caches(self);
}

void cpu_attach_common(device *self, cpu_info *ci)
{
    // Links the two both ways: the device is found from the CPU's record, and the record from the
    // device.
    ci->ci_dev = self;
    device_set_private(self, ci);
    // Attaching must not happen inside an interrupt handler.
    KASSERT(ci->ci_idepth == 0);

    const char *name = device_xname(self);
    // The counters lie in the CPU's own record and are listed under the device's name, which keeps
    // those of several CPUs apart.
    evcnt_attach_dynamic(&ci->ci_ev_count_compare, EVCNT_TYPE_INTR, nullptr, name, "int 5 (clock)");
    evcnt_attach_dynamic(&ci->ci_ev_count_compare_missed, EVCNT_TYPE_INTR, nullptr, name,
                         "int 5 (clock) missed");
    evcnt_attach_dynamic(&ci->ci_ev_fpu_loads, EVCNT_TYPE_MISC, nullptr, name, "fpu loads");
    evcnt_attach_dynamic(&ci->ci_ev_fpu_saves, EVCNT_TYPE_MISC, nullptr, name, "fpu saves");
    evcnt_attach_dynamic(&ci->ci_ev_dsp_loads, EVCNT_TYPE_MISC, nullptr, name, "dsp loads");
    evcnt_attach_dynamic(&ci->ci_ev_dsp_saves, EVCNT_TYPE_MISC, nullptr, name, "dsp saves");
}

// There is nothing to probe, as the code is already running on the processor. The board's table
// limits the number of devices by its single entry.
static int cpu_match(device *, cfdata *, void *)
{
    return 1;
}

static void cpu_attach(device *, device *self, void *)
{
    cpu_info *ci = curcpu();
    // Two decimals are cut, not rounded: 333339000 Hz gives 333 and 339000 / 10000 = 33, so
    // 333.33MHz.
    aprint_normal(": %lu.%02luMHz (hz cycles = %lu, delay divisor = %lu)\n",
                  static_cast<unsigned long>(ci->ci_cpu_freq / 1000000),
                  static_cast<unsigned long>(ci->ci_cpu_freq % 1000000 / 10000),
                  static_cast<unsigned long>(ci->ci_cycles_per_hz),
                  static_cast<unsigned long>(ci->ci_divisor_delay));
    // The line above is finished, so the name is printed again for print_processor() to go on
    // from.
    aprint_normal("%s: ", device_xname(self));
    cpu_identify(self);
    cpu_attach_common(self, ci);
}

constinit cfattach cpu_ca = {
    .ca_name = "cpu",
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_match = cpu_match,
    .ca_attach = cpu_attach,
};
