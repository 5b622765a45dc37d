/*
 * Tests the order of interrupt dispatch and the upkeep of the misc mask by calling the dispatcher
 * directly with made-up pending bits. fake_controller points platformsw at a copy whose status and
 * mask registers are plain memory, and the run_as handlers leave their digits in order. Both tests
 * stay at IPL_HIGH, so real interrupts don't mix in.
 */
#include "arch/mips/atheros/platform.h"
#include "arch/mips/cpu/cp0.h"
#include "kern/test/ktest.h"
#include "machine/ipl.h"

static constexpr int SOURCE = 20;
static constexpr std::uint32_t MISC_LINE = 0x4000;

/* The misc controller's registers, made of memory that is seen past the cache, as registers are. */
struct alignas(128) misc_registers {
    // The alignment keeps other variables out of this cache line, whose write-back would overwrite
    // what was stored past the cache.
    volatile std::uint32_t status, mask;
};
static misc_registers registers_in_cache;

static misc_registers &misc()
{
    const auto address = reinterpret_cast<std::uintptr_t>(&registers_in_cache);
    return *reinterpret_cast<misc_registers *>(MIPS_KSEG1_START | address);
}

namespace
{

class fake_controller
{
public:
    fake_controller() : real_(platformsw), fake_(*platformsw)
    {
        misc().status = 0;
        misc().mask = 0;
        fake_.apsw_misc_intstat = reinterpret_cast<std::uintptr_t>(&misc().status);
        fake_.apsw_misc_intmask = reinterpret_cast<std::uintptr_t>(&misc().mask);
        platformsw = &fake_;
    }
    ~fake_controller() { platformsw = real_; }

private:
    // Declared first, so the level is raised before the switch is replaced and drops only after
    // the destructor has put the real one back.
    spl_guard level_{IPL_HIGH};
    const atheros_platformsw *real_;
    atheros_platformsw fake_;
};

} // namespace

static unsigned order; /* the handlers that ran, a digit each */

static int run_as(void *digit)
{
    order = order * 10 + *static_cast<unsigned *>(digit);
    return 1;
}

static void pend(std::uint32_t status)
{
    order = 0;
    misc().status = status;
    platformsw->apsw_intrsw->aisw_iointr(IPL_VM, 0, MISC_LINE);
}

KTEST(misc_sources_are_open_while_they_have_handlers)
{
    fake_controller controller;
    const auto *sw = platformsw->apsw_intrsw;
    unsigned one = 1, two = 2, three = 3;

    void *first = sw->aisw_misc_establish(SOURCE, run_as, &one);
    void *second = sw->aisw_misc_establish(SOURCE, run_as, &two);
    void *lower = sw->aisw_misc_establish(SOURCE - 1, run_as, &three);
    KCHECK_EQ(misc().mask, 3 << (SOURCE - 1));

    /* Lowest source first, newest handler first; a source that is closed stays pending. */
    pend(3 << (SOURCE - 1) | 1);
    // Source 19 adds 3, then source 20 adds 2 and 1: 3, 32, 321. Bit 0 is pending but masked, so
    // it runs nothing.
    KCHECK_EQ(order, 321);
    // Memory keeps the word written to it, which shows exactly what the dispatcher would clear.
    KCHECK_EQ(misc().status, ~(3u << (SOURCE - 1))); /* zeroes clear */

    sw->aisw_misc_disestablish(second);
    KCHECK_EQ(misc().mask, 3 << (SOURCE - 1));
    pend(1 << SOURCE);
    KCHECK_EQ(order, 1);
    sw->aisw_misc_disestablish(first);
    sw->aisw_misc_disestablish(lower);
    KCHECK_EQ(misc().mask, 0);
    pend(1 << SOURCE);
    // With the mask at 0 the misc handler finds nothing to serve, though the status bit is set.
    KCHECK_EQ(order, 0);
}

KTEST(lines_are_served_from_the_highest)
{
    const auto *sw = platformsw->apsw_intrsw;
    unsigned two = 2, three = 3;
    spl_guard level(IPL_HIGH);

    void *a = sw->aisw_cpu_establish(2, run_as, &two);
    void *b = sw->aisw_cpu_establish(3, run_as, &three);
    order = 0;
    sw->aisw_iointr(IPL_VM, 0, 0x1000 | 0x2000);
    KCHECK_EQ(order, 32);
    sw->aisw_cpu_disestablish(a);
    sw->aisw_cpu_disestablish(b);
}
