/*
 * Checks on the running machine that priority levels mask their interrupt lines, that the clock
 * keeps time, and that an idle CPU sleeps only when nothing wants to run. The clock cases compare
 * the current CPU's event counters, and start by waiting for a fresh tick so that their delays
 * count from a known edge.
 */
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/primitives.h"
#include "arch/mips/trap/intr.h"
#include "kern/cpu/info.h"
#include "kern/test/ktest.h"
#include "machine/machdep.h"

static std::uint32_t open_interrupts()
{
    return mips_cp0_status_read() & MIPS_INT_MASK;
}

KTEST(levels_close_their_interrupts_and_never_open_any)
{
    struct {
        int (*raise)();
        int level;
    } const raises[] = {
        {splsoftclock, IPL_SOFTCLOCK},
        {splsoftbio, IPL_SOFTBIO},
        {splsoftnet, IPL_SOFTNET},
        {splsoftserial, IPL_SOFTSERIAL},
        {splvm, IPL_VM},
        {splsched, IPL_SCHED},
        {splhigh, IPL_HIGH},
    };
    cpu_info *ci = curcpu();
    const int before = ci->ci_cpl;

    for (int outer = before; outer <= IPL_HIGH; outer++) {
        int saved = splraise(outer);
        KCHECK_EQ(saved, before);
        for (const auto &to : raises) {
            int inner = to.raise();
            // A raise never lowers: splvm() at IPL_HIGH leaves the level at IPL_HIGH.
            int expected = to.level > outer ? to.level : outer;
            KCHECK_EQ(inner, outer);
            KCHECK_EQ(ci->ci_cpl, expected);
            KCHECK_EQ(open_interrupts(), ipl_sr_map[expected] ^ MIPS_INT_MASK);
            splx(inner);
            KCHECK_EQ(ci->ci_cpl, outer);
            KCHECK_EQ(open_interrupts(), ipl_sr_map[outer] ^ MIPS_INT_MASK);
        }
        splx(saved);
    }
    KCHECK_EQ(ci->ci_cpl, before);
}

/* Ticks served so far, and ticks that came too late. */
static unsigned served()
{
    return curcpu()->ci_ev_count_compare.ev_count;
}
static unsigned missed()
{
    return curcpu()->ci_ev_count_compare_missed.ev_count;
}

static void wait_for_tick()
{
    // The empty asm makes the compiler read the counter again on each turn.
    for (unsigned last = served(); served() == last;)
        asm volatile("" ::: "memory");
}

KTEST(clock_interrupts_a_hundred_times_a_second)
{
    wait_for_tick();
    unsigned ticks = served(), late = missed();
    std::uint32_t start = mips3_cp0_count_read();
    for (int i = 0; i < 20; i++)
        wait_for_tick();
    // Unsigned, so the difference holds even if the counter wraps once in between.
    std::uint32_t steps = mips3_cp0_count_read() - start;

    KCHECK_EQ(missed(), late);
    KCHECK_EQ(served() - ticks, 20u);
    /* To a thousandth: interrupts are due at fixed times, however late each is served. */
    std::uint32_t wanted = curcpu()->ci_cctr_freq / 100 * 20;
    KCHECK(steps > wanted - wanted / 1000 && steps < wanted + wanted / 1000);
}

KTEST(clock_waits_for_its_level_and_drops_what_it_missed)
{
    /* Device interrupts closed: the clock still comes. */
    wait_for_tick();
    int s = splvm();
    unsigned ticks = served(), late = missed();
    delay(15000);
    // Of the ticks due at 10 and 20 ms, only the first falls within these 15 ms.
    KCHECK_EQ(served() - ticks, 1u);
    splx(s);

    wait_for_tick();
    s = splsched();
    ticks = served();
    delay(35000);
    KCHECK_EQ(served(), ticks);
    splx(s);
    // Ticks fell due at 10, 20 and 30 ms of the 35. Opening the level serves one, and the whole
    // gap adds one to the missed count.
    KCHECK_EQ(served() - ticks, 1u);
    KCHECK_EQ(missed() - late, 1u);

    /* The next is a whole tick away. */
    delay(5000);
    // Served at about 35 ms, the next tick is due at about 45: none by 40, one by 47.
    KCHECK_EQ(served() - ticks, 1u);
    delay(7000);
    KCHECK_EQ(served() - ticks, 2u);
}

KTEST(idle_cpu_sleeps_unless_something_is_to_run)
{
    wait_for_tick();
    unsigned ticks = served();
    curcpu()->ci_want_resched = 1;
    mips_wait_idle();
    KCHECK_EQ(served(), ticks);

    curcpu()->ci_want_resched = 0;
    // With no switch wanted, the wait lasts until an interrupt, here expected to be the clock's.
    mips_wait_idle();
    KCHECK_EQ(served(), ticks + 1);
}
