/*
 * The processor's half of soft interrupts. A level that is pending is a bit in the CPU's
 * record; the two software-interrupt bits of Cause bring the CPU here to look.
 */
#include "kern/sched/softint.h"
#include "arch/mips/trap/intr.h"
#include "kern/base/assert.h"
#include "kern/cpu/info.h"
#include "machine/atomic.h"
#include "machine/thread.h"

static constexpr std::uint32_t HIGH_LEVELS = 1u << SOFTINT_NET | 1u << SOFTINT_SERIAL;
static constexpr std::uint32_t ALL_LEVELS = HIGH_LEVELS | 1u << SOFTINT_CLOCK | 1u << SOFTINT_BIO;

void softint_init_md(lwp *l, unsigned level, std::uintptr_t *machdep)
{
    curcpu()->ci_softlwps[level] = l;
    *machdep = level;
}

void softint_trigger(std::uintptr_t level)
{
    atomic_or_uint(reinterpret_cast<volatile unsigned *>(&curcpu()->ci_softints), 1u << level);
    _setsoftintr((1u << level & HIGH_LEVELS) ? MIPS_SOFT_INT_1 : MIPS_SOFT_INT_0);
}

static void run_level(cpu_info *ci, unsigned level)
{
    int ipl = (1u << level & HIGH_LEVELS) ? IPL_SOFTNET : IPL_SOFTCLOCK;

    atomic_and_uint(reinterpret_cast<volatile unsigned *>(&ci->ci_softints), ~(1u << level));
    softint_fast_dispatch(ci->ci_softlwps[level], ipl);
    KASSERT(ci->ci_cpl == IPL_HIGH);
}

void softint_process(std::uint32_t cause_bits)
{
    static constexpr unsigned order[] = {SOFTINT_NET, SOFTINT_SERIAL, SOFTINT_CLOCK, SOFTINT_BIO};
    cpu_info *ci = curcpu();
    std::uint32_t eligible = HIGH_LEVELS;

    KASSERT((cause_bits & MIPS_SOFT_INT_MASK) != 0);
    KASSERT((cause_bits & ~MIPS_SOFT_INT_MASK) == 0);
    KASSERT(ci->ci_cpl == IPL_HIGH);
    KASSERT(ci->ci_mtx_count == 0);

    /* Whoever lets the lower bit in lets the higher one in too. */
    if (cause_bits & MIPS_SOFT_INT_0) {
        eligible = ALL_LEVELS;
        cause_bits |= MIPS_SOFT_INT_1;
    }

    /* A handler may make any level pending, so each turn looks from the top. */
    while (std::uint32_t pending = ci->ci_softints & eligible) {
        for (unsigned level : order) {
            if (pending >> level & 1) {
                run_level(ci, level);
                break;
            }
        }
    }
    KASSERT(ci->ci_mtx_count == 0);
    _clrsoftintr(cause_bits);
}
