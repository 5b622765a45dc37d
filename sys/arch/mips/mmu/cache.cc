/*
 * Reads the shape of the caches from the processor's Config registers and fills two global tables:
 * mips_cache_info with the geometry and mips_cache_ops with the matching operations. Operations by
 * address go mostly straight to a loop for the line size, while those by index pass through
 * each_way, which visits every way. The intern_ pointers are the steps from which the public
 * operations are built, so the two can be replaced separately. mips_config_cache runs the steps in
 * a fixed order, because later ones correct or use what earlier ones stored, and finally panics if
 * a required operation is absent.
 */
#include "arch/mips/mmu/cache.h"

#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/options.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/base/vm_param.h"
#include "machine/cache_line.h"
#include <initializer_list>

constinit struct mips_cache_info mips_cache_info;
// Starts out all null, which is how check_operations recognizes an operation that nobody
// installed.
constinit struct mips_cache_ops mips_cache_ops;
// Holds until mips_dcache_compute_align puts the largest data line size here.
constinit unsigned coherency_unit = 32;

extern "C" {
#define LINE_LOOP(name)                                                                            \
    void cache_r4k_##name##_16(vaddr_t, vsize_t);                                                  \
    void cache_r4k_##name##_32(vaddr_t, vsize_t);                                                  \
    void cache_r4k_##name##_64(vaddr_t, vsize_t);                                                  \
    void cache_r4k_##name##_128(vaddr_t, vsize_t);
LINE_LOOP(icache_index_inv)
LINE_LOOP(icache_hit_inv)
LINE_LOOP(pdcache_index_wb_inv)
LINE_LOOP(pdcache_hit_inv)
LINE_LOOP(pdcache_hit_wb_inv)
LINE_LOOP(pdcache_hit_wb)
#undef LINE_LOOP
}

// The loops for one line size. The index loops select lines by position in the cache, whatever
// they hold; the hit loops act only on lines that hold the given address.
struct line_loops {
    std::uint32_t line_size;
    cache_range_op icache_index_inv;
    cache_range_op icache_hit_inv;
    cache_range_op pdcache_index_wb_inv;
    cache_range_op pdcache_hit_inv;
    cache_range_op pdcache_hit_wb_inv;
    cache_range_op pdcache_hit_wb;
};

#define LINE_LOOPS(size)                                                                           \
    {size,                                                                                         \
     cache_r4k_icache_index_inv_##size,                                                            \
     cache_r4k_icache_hit_inv_##size,                                                              \
     cache_r4k_pdcache_index_wb_inv_##size,                                                        \
     cache_r4k_pdcache_hit_inv_##size,                                                             \
     cache_r4k_pdcache_hit_wb_inv_##size,                                                          \
     cache_r4k_pdcache_hit_wb_##size}
static constexpr line_loops loops_by_line_size[] = {
    LINE_LOOPS(16),
    LINE_LOOPS(32),
    LINE_LOOPS(64),
    LINE_LOOPS(128),
};
#undef LINE_LOOPS

static constexpr std::uint32_t CONFIG_VI = 0x8;
static constexpr std::uint32_t CONFIG_MORE = 0x80000000;
static constexpr std::uint32_t CONFIG7_NO_DCACHE_ALIAS = 0x10000;
static constexpr std::uint32_t CONFIG7_NO_ICACHE_ALIAS = 0x400;

// Gives null for a size without loops, including 0 for an absent cache; the callers panic on that,
// so both primary caches must exist.
static const line_loops *find_loops(std::uint32_t line_size)
{
    for (auto &loops : loops_by_line_size)
        if (loops.line_size == line_size)
            return &loops;
    return nullptr;
}

// Sizes are in bytes. All fields are zero for an absent cache; otherwise way_size is a power of
// two, which makes way_mask usable as a mask.
struct geometry {
    std::uint32_t size;
    std::uint32_t line_size;
    std::uint32_t ways;
    std::uint32_t way_size;
    std::uint32_t way_mask;
};

/* From the fields of a Config register. No line size means no cache. */
static geometry decode_geometry(std::uint32_t line, std::uint32_t sets, std::uint32_t associativity)
{
    geometry g{};
    if (line == 0)
        return g;
    g.line_size = 2u << line;
    g.way_size = (64u << sets) * g.line_size;
    g.ways = associativity + 1;
    g.size = g.way_size * g.ways;
    g.way_mask = g.way_size - 1;
    return g;
}

/* Every field of these registers has three bits. */
static constexpr std::uint32_t field(std::uint32_t word, int low_bit)
{
    return word >> low_bit & 7;
}

/*
 * Apply an index operation to every line that could hold the range, in each way in turn. The
 * window that needs no TLB lends the addresses: only their low bits matter.
 */
static void each_way(vaddr_t va, vsize_t length, std::uint32_t way_size, std::uint32_t ways,
                     std::uint32_t line_size, cache_range_op operation)
{
    // Both way_size and line_size must be powers of two for these masks. With 8 KiB ways and
    // 32-byte lines, 64 bytes at 0xc0003fe4 give first 0x80001fe4 and start 0x80001fe0.
    vaddr_t first = MIPS_KSEG0_START + (va & (way_size - 1));
    vaddr_t start = first & ~(line_size - 1);
    // A length in bytes, not a count of lines: it runs from start to the end of the last line
    // touched. In the same example, 4 + 64 + 31 is 99, rounded down to 96.
    vsize_t lines = (first - start + length + line_size - 1) & ~(line_size - 1);

    // One pass over the whole cache does when each line of a way is hit anyway. The rounded length
    // counts too: 8190 bytes from offset 4 touch all of an 8 KiB way. Testing the plain length as
    // well catches values so large that the sum above wrapped.
    if (length >= way_size || lines >= way_size)
        return operation(MIPS_KSEG0_START, way_size * ways);
    // A range that crosses the end of a way runs on into the start of the next one. Since each way
    // gets the same treatment, those first lines are covered as well, with the last way's excess
    // wrapping to the first.
    for (; ways; ways--, start += way_size)
        operation(start, lines);
}

// This and the next two take the place of operations that coherent hardware makes needless. They
// are real functions because check_operations refuses null.
static void no_cache_op() {}

static void no_cache_op_range(vaddr_t, vsize_t) {}

static void no_cache_op_range_index(vaddr_t, vsize_t) {}

static void mipsNN_picache_sync_all()
{
    auto &ops = mips_cache_ops;
    // Stores must reach memory before the instruction cache is invalidated. The other way round, a
    // fetch in between could bring the old instructions back in.
    ops.intern_pdcache_sync_all();
    // Null unless a second-level cache has been given operations; nothing in the configuration
    // below sets these.
    if (ops.intern_sdcache_sync_all)
        ops.intern_sdcache_sync_all();
    ops.intern_icache_sync_range_index(MIPS_KSEG0_START, mips_cache_info.mci_picache_size);
}

// Same order as above, but only for lines that hold these addresses, so the range has to be
// reachable through its own mapping.
static void mipsNN_picache_sync_range(vaddr_t va, vsize_t length)
{
    auto &ops = mips_cache_ops;
    ops.intern_pdcache_sync_range(va, length);
    if (ops.intern_sdcache_sync_range)
        ops.intern_sdcache_sync_range(va, length);
    ops.intern_icache_sync_range(va, length);
}

/* The caches differ in shape, so each is walked by its own. */
static void mipsNN_picache_sync_range_index(vaddr_t va, vsize_t length)
{
    auto &ops = mips_cache_ops;
    auto &info = mips_cache_info;

    // From this length on, every index of the instruction cache is affected, so walking the ways
    // would save nothing.
    if (length >= info.mci_picache_way_size)
        return mipsNN_picache_sync_all();
    // With 8 KiB data ways and 16 KiB instruction ways, address 0xc0002000 falls at offset 0 of
    // each data way but at offset 0x2000 of each instruction way. One common walk would miss lines
    // in one of them.
    each_way(va, length, info.mci_pdcache_way_size, info.mci_pdcache_ways,
             info.mci_pdcache_line_size, ops.intern_pdcache_sync_range_index);
    if (ops.intern_sdcache_sync_range_index)
        each_way(va, length, info.mci_sdcache_way_size, info.mci_sdcache_ways,
                 info.mci_sdcache_line_size, ops.intern_sdcache_sync_range_index);
    each_way(va, length, info.mci_picache_way_size, info.mci_picache_ways,
             info.mci_picache_line_size, ops.intern_icache_sync_range_index);
}

static void mipsNN_pdcache_wbinv_all()
{
    // The ways lie one after another in index space, so a single run over the total size reaches
    // them all. It goes through the intern_ pointer, which stays real even when the public
    // operations are dropped.
    mips_cache_ops.intern_pdcache_wbinv_range_index(MIPS_KSEG0_START,
                                                    mips_cache_info.mci_pdcache_size);
}

static void mipsNN_pdcache_wbinv_range_index(vaddr_t va, vsize_t length)
{
    auto &info = mips_cache_info;
    each_way(va, length, info.mci_pdcache_way_size, info.mci_pdcache_ways,
             info.mci_pdcache_line_size, mips_cache_ops.intern_pdcache_wbinv_range_index);
}

// Whoever installs this must also set intern_sdcache_wbinv_range_index and the second-level
// geometry, as the configuration here leaves that pointer alone.
void mipsNN_sdcache_wbinv_all()
{
    mips_cache_ops.intern_sdcache_wbinv_range_index(MIPS_KSEG0_START,
                                                    mips_cache_info.mci_sdcache_size);
}

void mipsNN_sdcache_wbinv_range_index(vaddr_t va, vsize_t length)
{
    auto &info = mips_cache_info;
    each_way(va, length, info.mci_sdcache_way_size, info.mci_sdcache_ways,
             info.mci_sdcache_line_size, mips_cache_ops.intern_sdcache_wbinv_range_index);
}

/* For what a family of processors needs beyond this; none does. */
static void mipsNN_cache_init(std::uint32_t, std::uint32_t) {}

// Needs the line sizes in place, so it has to run again if they change. Absent caches count as 0
// and never win: lines of 32, 64 and 0 bytes give an alignment of 64 and a mask of 63.
void mips_dcache_compute_align()
{
    auto &info = mips_cache_info;
    info.mci_dcache_align = info.mci_pdcache_line_size;
    for (std::uint32_t line_size : {info.mci_sdcache_line_size, info.mci_tcache_line_size})
        if (line_size > info.mci_dcache_align)
            info.mci_dcache_align = line_size;
    info.mci_dcache_align_mask = info.mci_dcache_align - 1;
    coherency_unit = info.mci_dcache_align;
}

static void configure_icache(std::uint32_t config, std::uint32_t config1)
{
    auto &info = mips_cache_info;
    auto &ops = mips_cache_ops;

    // Checked before decoding, which would take the reserved value 7 for 256-byte lines, and in
    // the sets field for 8192 sets.
    if (field(config1, 19) == 7)
        panic("reserved MIPS32/64 Icache line size");
    if (field(config1, 22) == 7)
        panic("reserved MIPS32/64 Icache sets per way");
    geometry icache = decode_geometry(field(config1, 19), field(config1, 22), field(config1, 16));
    info.mci_picache_size = icache.size;
    info.mci_picache_line_size = icache.line_size;
    info.mci_picache_ways = icache.ways;
    info.mci_picache_way_size = icache.way_size;
    info.mci_picache_way_mask = icache.way_mask;
    info.mci_picache_vivt = config & CONFIG_VI;

    const line_loops *loops = find_loops(icache.line_size);
    if (!loops)
        panic("no Icache ops for %dB lines", int(icache.line_size));
    // The public operations write back the data cache first; the intern_ ones below only
    // invalidate instruction lines.
    ops.icache_sync_all = mipsNN_picache_sync_all;
    ops.icache_sync_range = mipsNN_picache_sync_range;
    ops.icache_sync_range_index = mipsNN_picache_sync_range_index;
    ops.intern_icache_sync_range_index = loops->icache_index_inv;
    ops.intern_icache_sync_range = loops->icache_hit_inv;
}

static void configure_dcache(std::uint32_t config1)
{
    auto &info = mips_cache_info;
    auto &ops = mips_cache_ops;

    if (field(config1, 10) == 7)
        panic("reserved MIPS32/64 Dcache line size");
    if (field(config1, 13) == 7)
        panic("reserved MIPS32/64 Dcache sets per way");
    geometry dcache = decode_geometry(field(config1, 10), field(config1, 13), field(config1, 7));
    info.mci_pdcache_size = dcache.size;
    info.mci_pdcache_line_size = dcache.line_size;
    info.mci_pdcache_ways = dcache.ways;
    info.mci_pdcache_way_size = dcache.way_size;
    info.mci_pdcache_way_mask = dcache.way_mask;

    const line_loops *loops = find_loops(dcache.line_size);
    if (!loops)
        panic("no Dcache ops for %dB lines", int(dcache.line_size));
    ops.pdcache_wbinv_all = mipsNN_pdcache_wbinv_all;
    ops.pdcache_wbinv_range = loops->pdcache_hit_wb_inv;
    // By index the public operation needs each_way around the loop, while the bare loop goes into
    // the intern_ pointer that each_way receives.
    ops.pdcache_wbinv_range_index = mipsNN_pdcache_wbinv_range_index;
    ops.pdcache_inv_range = loops->pdcache_hit_inv;
    ops.pdcache_wb_range = loops->pdcache_hit_wb;
    ops.intern_pdcache_sync_all = mipsNN_pdcache_wbinv_all;
    // There is no index loop that only writes back, so syncing by index also invalidates. By
    // address, the plain write-back is enough and the data stays cached.
    ops.intern_pdcache_sync_range_index = loops->pdcache_index_wb_inv;
    ops.intern_pdcache_sync_range = loops->pdcache_hit_wb;
    ops.intern_pdcache_wbinv_range_index = loops->pdcache_index_wb_inv;
}

/* The geometry only: no board has these caches, and no operations exist for them. */
static void configure_outer_caches(std::uint32_t config2)
{
    auto &info = mips_cache_info;

    geometry second = decode_geometry(field(config2, 4), field(config2, 8), field(config2, 0));
    // One description serves for both instructions and data at this level. A nonzero size also
    // makes check_operations insist on the sdcache operations.
    info.mci_sicache_size = info.mci_sdcache_size = second.size;
    info.mci_sicache_line_size = info.mci_sdcache_line_size = second.line_size;
    info.mci_sicache_ways = info.mci_sdcache_ways = second.ways;
    info.mci_sicache_way_size = info.mci_sdcache_way_size = second.way_size;
    info.mci_sicache_way_mask = info.mci_sdcache_way_mask = second.way_mask;
    info.mci_scache_unified = second.size != 0;

    geometry third = decode_geometry(field(config2, 20), field(config2, 24), field(config2, 16));
    info.mci_tcache_size = third.size;
    info.mci_tcache_line_size = third.line_size;
    info.mci_tcache_ways = third.ways;
    info.mci_tcache_way_size = third.way_size;
    info.mci_tcache_way_mask = third.way_mask;
}

/* Where a page can stand in several places of a cache, unless the hardware takes care of it. */
static void find_aliases(std::uint32_t config)
{
    auto &info = mips_cache_info;
    auto &ops = mips_cache_ops;

    // An 8 KiB way with 4 KiB pages gives 0x1fff & ~0xfff = 0x1000: one address bit above the page
    // offset, so two places for a page. A way no larger than a page gives 0.
    info.mci_cache_alias_mask = info.mci_pdcache_way_mask & ~PAGE_MASK;
    info.mci_icache_alias_mask = info.mci_picache_way_mask & ~PAGE_MASK;
    info.mci_cache_virtual_alias = info.mci_cache_alias_mask != 0;
    info.mci_icache_virtual_alias = info.mci_icache_alias_mask != 0;

    switch (mips_prid_company(mips_options.mips_cpu_id)) {
    case COMPANY_MTI:
        // The register is read only on processors flagged as having it. Its bits clear just the
        // alias flags; the masks keep their computed values.
        if (mips_options.mips_cpu->cpu_cidflags & CIDFL_MTI_CONFIG7) {
            std::uint32_t config7 = mipsNN_cp0_config7_read();
            if (config7 & CONFIG7_NO_DCACHE_ALIAS)
                info.mci_cache_virtual_alias = false;
            if (config7 & CONFIG7_NO_ICACHE_ALIAS)
                info.mci_icache_virtual_alias = false;
        }
        break;
    case COMPANY_RMI:
        // Here every write-back by address also invalidates. This replaces pointers that
        // configure_dcache has set, so it must come later, yet before drop_needless_operations,
        // which may replace them again.
        ops.pdcache_wb_range = ops.intern_pdcache_sync_range = ops.pdcache_wbinv_range;
        if (field(config, 10) == 1) {
            info.mci_pdcache_write_through = true;
            info.mci_sdcache_write_through = false;
            KASSERT_TEXT(PAGE_SIZE >= info.mci_picache_way_size || info.mci_icache_virtual_alias,
                         "PAGE_SIZE >= mci->mci_picache_way_size || MIPS_ICACHE_VIRTUAL_ALIAS");
        } else {
            // This branch accepts only caches whose ways fit in a page.
            KASSERT_TEXT(!info.mci_cache_virtual_alias, "MIPS_CACHE_VIRTUAL_ALIAS == 0");
            KASSERT_TEXT(!info.mci_icache_virtual_alias, "MIPS_ICACHE_VIRTUAL_ALIAS == 0");
        }
        break;
    }
}

static void print_cache(const char *name, std::uint32_t line_size, std::uint32_t way_size,
                        std::uint32_t ways)
{
    // Also keeps the division by line_size below away from zero.
    if (line_size == 0) {
        printf("MIPS32/64 params: no %s\n", name);
        return;
    }
    // Ways of 8192 bytes with 32-byte lines print 256 sets, and 2 colors with 4 KiB pages; a way
    // smaller than a page prints 0 colors.
    printf("MIPS32/64 params: %s: line=%d, total=%d, ways=%d, sets=%d, colors=%d\n", name,
           int(line_size), int(way_size * ways), int(ways), int(way_size / line_size),
           int(way_size / PAGE_SIZE));
}

static void print_caches()
{
    auto &info = mips_cache_info;

    printf("MIPS32/64 params: cpu arch: %d\n", int(mips_options.mips_cpu_arch));
    printf("MIPS32/64 params: TLB entries: %d\n", int(mips_options.mips_num_tlb_entries));
    print_cache("Icache", info.mci_picache_line_size, info.mci_picache_way_size,
                info.mci_picache_ways);
    print_cache("Dcache", info.mci_pdcache_line_size, info.mci_pdcache_way_size,
                info.mci_pdcache_ways);
    if (info.mci_sdcache_line_size)
        print_cache("SDcache", info.mci_sdcache_line_size, info.mci_sdcache_way_size,
                    info.mci_sdcache_ways);
}

/* What the hardware keeps coherent by itself needs no operation. */
static void drop_needless_operations()
{
    auto &ops = mips_cache_ops;
    std::uint32_t flags = mips_options.mips_cpu_flags;

    // Either flag makes the public data cache operations empty. The intern_ steps stay, because
    // instruction fetches may still need stores written back first.
    if (flags & (CPU_MIPS_D_CACHE_COHERENT | CPU_MIPS_I_D_CACHE_COHERENT)) {
        printf("  Dcache is coherent\n");
        ops.pdcache_wbinv_all = ops.sdcache_wbinv_all = no_cache_op;
        ops.pdcache_wbinv_range_index = ops.sdcache_wbinv_range_index = no_cache_op_range_index;
        ops.pdcache_wbinv_range = ops.pdcache_inv_range = ops.pdcache_wb_range = no_cache_op_range;
        ops.sdcache_wbinv_range = ops.sdcache_inv_range = ops.sdcache_wb_range = no_cache_op_range;
    }
    // Only the write-back half of an instruction sync goes away; the instruction lines are still
    // invalidated.
    if (flags & CPU_MIPS_I_D_CACHE_COHERENT) {
        printf("  Icache is coherent against Dcache\n");
        ops.intern_pdcache_sync_all = no_cache_op;
        ops.intern_pdcache_sync_range_index = no_cache_op_range_index;
        ops.intern_pdcache_sync_range = no_cache_op_range;
    }
}

// Looks at the public operations only, not at the intern_ steps they call.
static void check_operations()
{
    auto &ops = mips_cache_ops;

    if (!ops.icache_sync_all)
        panic("no icache_sync_all cache op");
    if (!ops.icache_sync_range)
        panic("no icache_sync_range cache op");
    if (!ops.icache_sync_range_index)
        panic("no icache_sync_range_index cache op");
    if (!ops.pdcache_wbinv_all)
        panic("no pdcache_wbinv_all");
    if (!ops.pdcache_wbinv_range)
        panic("no pdcache_wbinv_range");
    if (!ops.pdcache_wbinv_range_index)
        panic("no pdcache_wbinv_range_index");
    if (!ops.pdcache_inv_range)
        panic("no pdcache_inv_range");
    if (!ops.pdcache_wb_range)
        panic("no pdcache_wb_range");
    // The configuration installs sdcache operations only as empty ones, for coherent data caches.
    // A processor that reports a second-level cache without such a flag therefore panics below,
    // unless other code filled them in.
    if (mips_cache_info.mci_sdcache_size == 0)
        return;
    if (!ops.sdcache_wbinv_all)
        panic("no sdcache_wbinv_all");
    if (!ops.sdcache_wbinv_range)
        panic("no sdcache_wbinv_range");
    if (!ops.sdcache_wbinv_range_index)
        panic("no sdcache_wbinv_range_index");
    if (!ops.sdcache_inv_range)
        panic("no sdcache_inv_range");
    if (!ops.sdcache_wb_range)
        panic("no sdcache_wb_range");
}

void mips_config_cache()
{
    // Processors of this company skip the configuration, so their operations must already be
    // installed when the check at the end runs.
    if (mips_prid_company(mips_options.mips_cpu_id) != COMPANY_PREHISTORIC) {
        std::uint32_t config = mips3_cp0_config_read();
        std::uint32_t config1 = mipsNN_cp0_config1_read();
        configure_dcache(config1);
        configure_icache(config, config1);
        // The top bit of Config1 tells whether Config2 exists. Without it the outer geometry stays
        // zero, meaning no such caches.
        if (config1 & CONFIG_MORE)
            configure_outer_caches(mipsNN_cp0_config2_read());
        // Needs the way masks and the data cache operations from the steps above.
        find_aliases(config);
        print_caches();
        mipsNN_cache_init(config, config1);
        drop_needless_operations();
        mips_dcache_compute_align();
    }
    check_operations();
}
