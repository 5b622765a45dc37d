#include "arch/mips/mmu/cache.h"
#include "arch/mips/mmu/pmap_md.h"
#include "kern/test/processes.h"
#include "machine/copy.h"
#include "machine/ipl.h"
#include "uvm/map/map.h"
#include "uvm/pmap/pmap.h"

/*
 * Runs the line counter over a block that marks addresses instead of touching a cache: each
 * of its 32 instructions adds one to the count in v1, and each call sums up where it began.
 */
extern "C" unsigned count_lines_32(vaddr_t, vsize_t);
asm(R"(
    .set push
    .set noreorder
    .text
    .globl count_lines_32
count_lines_32:
    addiu   $sp, $sp, -24
    sw      $ra, 20($sp)
    la      $t9, 1f
    jal     cache_r4k_doop_32
    move    $v1, $zero
    lw      $ra, 20($sp)
    addiu   $sp, $sp, 24
    jr      $ra
    move    $v0, $v1
1:  .rept 32
    addiu   $v1, $v1, 1
    .endr
    jr      $ra
    nop
    .set pop
)");

KTEST(ranges_cover_whole_lines)
{
    static constexpr struct {
        vaddr_t start;
        vsize_t length;
        unsigned lines;
    } cases[] = {
        {0x80001000, 0, 0},     {0x80001010, 0, 0}, /* an empty range touches nothing */
        {0x80001000, 1, 1},     {0x8000101f, 1, 1},      {0x8000101f, 2, 2},
        {0x80001000, 32, 1},    {0x80001004, 32, 2},     {0x80001000, 32 * 32, 32},
        {0x80001000, 1025, 33}, {0x80001000, 8192, 256}, {0x80001001, 8192, 257},
    };
    for (auto &c : cases)
        KCHECK_EQ(count_lines_32(c.start, c.length), c.lines);
}

struct call {
    vaddr_t start;
    vsize_t length;
};
static call calls[8];
static unsigned ncalls;

static void record(vaddr_t start, vsize_t length)
{
    if (ncalls < 8)
        calls[ncalls] = {start, length};
    ncalls++;
}

namespace
{

/* Recording operations and made-up caches, while this lives: nothing else may use them. */
class recording
{
public:
    recording() : ops_(mips_cache_ops), info_(mips_cache_info)
    {
        mips_cache_ops.intern_pdcache_wbinv_range_index = record;
        mips_cache_ops.intern_pdcache_sync_range_index = record;
        mips_cache_ops.intern_icache_sync_range_index = record;
        mips_cache_info.mci_pdcache_way_size = 8192;
        mips_cache_info.mci_pdcache_ways = 4;
        mips_cache_info.mci_pdcache_line_size = 32;
        mips_cache_info.mci_pdcache_size = 32768;
        mips_cache_info.mci_picache_way_size = 16384;
        mips_cache_info.mci_picache_ways = 2;
        mips_cache_info.mci_picache_line_size = 32;
        ncalls = 0;
    }
    ~recording()
    {
        mips_cache_ops = ops_;
        mips_cache_info = info_;
    }

private:
    spl_guard level_{IPL_HIGH};
    struct mips_cache_ops ops_;
    struct mips_cache_info info_;
};

} // namespace

KTEST(index_operations_visit_every_way)
{
    recording use;

    mips_cache_ops.pdcache_wbinv_range_index(0xc0003fe4, 64);
    KREQUIRE(ncalls == 4);
    for (unsigned way = 0; way < 4; way++) {
        KCHECK_EQ(calls[way].start, 0x80001fe0 + 8192 * way);
        KCHECK_EQ(calls[way].length, 96);
    }

    ncalls = 0;
    mips_cache_ops.pdcache_wbinv_range_index(0xc0000004, 8190); /* every line of a way */
    KREQUIRE(ncalls == 1);
    KCHECK_EQ(calls[0].start, 0x80000000);
    KCHECK_EQ(calls[0].length, 32768);
}

KTEST(instructions_are_written_back_by_the_data_caches_shape)
{
    recording use;

    mips_cache_ops.icache_sync_range_index(0xc0002000, 32);
    KREQUIRE(ncalls == 4 + 2);
    for (unsigned way = 0; way < 4; way++)
        KCHECK_EQ(calls[way].start, 0x80000000 + 8192 * way);
    for (unsigned way = 0; way < 2; way++)
        KCHECK_EQ(calls[4 + way].start, 0x80002000 + 16384 * way);
}

/* While a long piece of code was read, memory ran out, and the first pages had to go. */
KTEST(code_may_have_lost_its_page)
{
    run_process([] {
        vm_map *map = &curproc()->p_vmspace->vm_map_;
        vaddr_t code = 0x00400000;
        KCHECK_EQ(uvm_map(map, &code, PAGE_SIZE, nullptr, UVM_UNKNOWN_OFFSET, 0,
                          UVM_MAPFLAG(VM_PROT_ALL, VM_PROT_ALL, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL,
                                      UVM_FLAG_FIXED | UVM_FLAG_COW)),
                  0);
        KCHECK_EQ(_ustore_32(user_ptr<std::uint32_t>(code), 0), 0);
        pmap_remove(map->pmap, code, code + PAGE_SIZE);
        pmap_update(map->pmap);
        pmap_procwr(curproc(), code, PAGE_SIZE / 2);
    });
}
