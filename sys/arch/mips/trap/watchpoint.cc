/*
 * Keeps the watch register pairs of the current CPU in step with its table of records, where a
 * record's index is the number of its pair. A caller takes a free record, fills it in and has it
 * written to the registers.
 */
#include "arch/mips/trap/watchpoint.h"

#include "arch/mips/cpu/cp0.h"
#include "kern/base/assert.h"
#include "kern/cpu/info.h"

static constexpr unsigned PAIRS_MAX = 8;
static constexpr std::uint32_t WATCHHI_MORE = 0x80000000;
static constexpr std::uint32_t WATCHHI_GLOBAL = 0x40000000;

static unsigned pair_of(const cpu_watchpoint *cwp)
{
    cpu_info *ci = curcpu();
    KASSERT_TEXT(
        cwp >= &ci->ci_cpuwatch_tab[0] && cwp <= &ci->ci_cpuwatch_tab[ci->ci_cpuwatch_count - 1],
        "cwp >= &ci->ci_cpuwatch_tab[0] && cwp <= &ci->ci_cpuwatch_tab[ci->ci_cpuwatch_count-1]");
    return unsigned(cwp - ci->ci_cpuwatch_tab);
}

template <class Body>
static void each_used(Body body)
{
    cpu_info *ci = curcpu();
    for (unsigned i = 0; i < ci->ci_cpuwatch_count; i++)
        if (ci->ci_cpuwatch_tab[i].cw_mode & CPUWATCH_RWX)
            body(&ci->ci_cpuwatch_tab[i]);
}

unsigned cpuwatch_discover()
{
    // Each pair tells whether another follows: if pairs 0 to 2 say so and pair 3 does not, the
    // result is 4. It is at least 1 and at most 8.
    unsigned pair = 0;
    while (pair < PAIRS_MAX - 1 && (mipsNN_cp0_watchhi_read(pair) & WATCHHI_MORE))
        pair++;
    return pair + 1;
}

// Nothing is reserved: the record stays free until the caller gives its mode a kind of access.
cpu_watchpoint *cpuwatch_alloc()
{
    cpu_info *ci = curcpu();
    for (unsigned i = 0; i < ci->ci_cpuwatch_count; i++)
        if (!(ci->ci_cpuwatch_tab[i].cw_mode & CPUWATCH_RWX))
            return &ci->ci_cpuwatch_tab[i];
    return nullptr;
}

void cpuwatch_set(cpu_watchpoint *cwp)
{
    unsigned pair = pair_of(cwp);
    // A write watch on 0x80001236 becomes 0x80001230, then 0x80001231.
    std::uint32_t low = cwp->cw_addr & ~std::uint32_t{CPUWATCH_RWX};
    std::uint32_t high = WATCHHI_GLOBAL;

    /* The register's bits for the kinds of access are the mode's. */
    low |= cwp->cw_mode & CPUWATCH_RWX;
    // This replaces the global bit, which would make the pair ignore the address space.
    if (cwp->cw_mode & CPUWATCH_ASID)
        high = cwp->cw_asid << 16;
    if (cwp->cw_mode & CPUWATCH_MASK)
        high |= cwp->cw_mask;
    mipsNN_cp0_watchhi_write(pair, high);
    mipsNN_cp0_watchlo_write(pair, low);
}

void cpuwatch_set_all()
{
    each_used(cpuwatch_set);
}

void cpuwatch_clr(cpu_watchpoint *cwp)
{
    unsigned pair = pair_of(cwp);
    mipsNN_cp0_watchhi_write(pair, 0);
    mipsNN_cp0_watchlo_write(pair, 0);
}

void cpuwatch_clr_all()
{
    each_used(cpuwatch_clr);
}

void cpuwatch_free(cpu_watchpoint *cwp)
{
    cwp->cw_addr = 0;
    cwp->cw_asid = 0;
    // Without this, cpuwatch_set_all() would arm the pair again.
    cwp->cw_mode = 0;
    cpuwatch_clr(cwp);
}
