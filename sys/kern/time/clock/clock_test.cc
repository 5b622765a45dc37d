/* Whom the ticks are charged to. */
#include "kern/cpu/info.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/sysctl/sysctl.h"
#include "kern/test/ktest.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/callout.h"
#include <climits>

// Keeps the CPU busy in the kernel. The unsigned difference stays right when the count wraps: from
// 4294967295 to 4 is 5 ticks.
static void work_for(unsigned ticks)
{
    for (const unsigned start = getticks(); getticks() - start < ticks;)
        ;
}

// The thread gives up the CPU, so the idle thread is charged.
static void sleep_for(unsigned ticks)
{
    kpause("test", false, ticks, nullptr);
}

// The handler spins for 20 ticks in the soft interrupt, whatever `ticks` is. With 20, the sleep
// covers one idle tick before the callout is due and the 20 that it uses.
static void interrupt_for(unsigned ticks)
{
    callout ch;

    callout_init(&ch, CALLOUT_MPSAFE);
    callout_reset(&ch, 1, [](void *) { work_for(20); }, nullptr);
    kpause("test", false, ticks + 1, nullptr);
    callout_destroy(&ch);
}

KTEST(ticks_are_charged_to_who_uses_the_cpu)
{
    static constexpr struct {
        void (*use)(unsigned ticks);
        unsigned ticks[CP_STATES]; /* user, nice, system, interrupt, idle */
        unsigned of_process;
    } cases[] = {
        {work_for, {0, 0, 20, 0, 0}, 20},
        {sleep_for, {0, 0, 0, 0, 20}, 0},
        {interrupt_for, {0, 0, 0, 20, 1}, 0},
    };
    const std::uint64_t *cp_time = curcpu()->ci_schedstate.spc_cp_time;

    for (const auto &c : cases) {
        std::uint64_t before[CP_STATES];
        kpause("test", false, 1, nullptr); /* to the start of a tick */
        // The test's own work counts as system time of proc0. Interrupt ticks go to another
        // counter, so they must leave this one alone.
        const std::uint64_t process = proc0.p_sticks;
        for (int i = 0; i < CP_STATES; i++)
            before[i] = cp_time[i];
        c.use(20);
        for (int i = 0; i < CP_STATES; i++)
            KCHECK_EQ(cp_time[i] - before[i], c.ticks[i]);
        KCHECK_EQ(proc0.p_sticks - process, c.of_process);
    }
}

KTEST(the_ticks_go_on_when_their_number_wraps)
{
    const int before = hardclock_ticks;

    // Two ticks lead to INT_MAX and the third to INT_MIN, well within the sleep that follows.
    hardclock_ticks = INT_MAX - 2;
    interrupt_for(5); /* sleeps, and a callout comes meanwhile */
    KCHECK(hardclock_ticks < 0);
    hardclock_ticks = int(unsigned(before) + (getticks() - INT_MAX));
}

KTEST(clock_rates_are_told_to_programs)
{
    static constexpr int path[] = {CTL_KERN, 12};
    // The last two are 100 because stathz is 0 and hz is told in its place. A tick is 1000000 /
    // 100 = 10000 µs.
    static constexpr std::int32_t expected[] = {100, 10000, 40, 100, 100};
    std::int32_t rates[5] = {};
    std::size_t length = sizeof(rates);

    KCHECK_EQ(old_sysctl(path, 2, rates, &length, nullptr, 0, nullptr), 0);
    KCHECK_EQ(length, 20);
    for (int i = 0; i < 5; i++)
        KCHECK_EQ(rates[i], expected[i]);
}
