/* The system's clock against another one: the chip's watchdog timer, which counts bus clocks. */
#include "arch/mips/atheros/soc.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"

static std::uint32_t watchdog_left()
{
    return soc_register(0x1806000c);
}

/*
 * 2.4 hours, in which the processor's counter wraps two hundred times, show a tick lost in a day.
 */
KTEST(clock_keeps_time_for_hours)
{
    constexpr unsigned part_of_day = 10;
    const std::uint64_t frequency = atheros_get_bus_freq();
    const std::uint64_t span = 86400 / part_of_day * frequency;
    std::uint64_t passed = 0;
    bintime start, now;

    kpause("drift", false, 1, nullptr);
    const unsigned start_tick = getticks();
    binuptime(&start);
    soc_wdog_reload(~0u);
    for (unsigned round = 0; passed < span; round++) {
        kpause("drift", false, 15 * hz + int(ktest_random() % 500), nullptr);
        {
            spl_guard closed(IPL_HIGH);
            passed += ~0u - watchdog_left();
            soc_wdog_reload(~0u);
        }
        if (round % 16 == 0)
            printf_nostamp("."); /* a silent system looks like a dead one */
    }
    binuptime(&now);
    const unsigned ticks = getticks() - start_tick;
    soc_wdog_reload(0);
    printf_nostamp("\n");

    bintime_sub(&now, &start);
    const std::uint64_t real = passed * 1000 / (frequency / 1000);
    const std::uint64_t clock = now.sec * 1000000 + bintime2timeval(&now).tv_usec;
    const unsigned tolerance = tick / part_of_day;
    KCHECK(clock + tolerance > real && real + tolerance > clock);
    KCHECK(ticks + 1 >= real / tick && ticks <= real / tick + 1);
}
