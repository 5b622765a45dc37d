/*
 * The processor's Count register: the clock interrupt, a timecounter, and short waits.
 *
 * A clock interrupt comes when Count reaches Compare. The next one is due a fixed number of
 * steps after the last was due, not after it was served, so ticks do not drift.
 */
#include "arch/mips/cpu/clock.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/options.h"
#include "arch/mips/trap/intr.h"
#include "kern/cpu/info.h"
#include "kern/time/clock/tc.h"
#include "kern/time/clock/ticks.h"
#include "machine/machdep.h"

constinit clock_starter *initclocks_ptr = mips3_init_cp0_clocks;

static std::uint32_t read_count(timecounter *)
{
    return mips3_cp0_count_read();
}

static constinit timecounter tc = {
    .tc_get_timecount = read_count,
    .tc_poll_pps = nullptr,
    .tc_counter_mask = 0xffffffff,
    .tc_frequency = 0,
    .tc_name = "mips3_cp0_counter",
    .tc_quality = 100,
    .tc_priv = nullptr,
    .tc_next = nullptr,
};

static void schedule_clock_intr(cpu_info *ci, std::uint32_t when)
{
    ci->ci_next_cp0_clk_intr = when;
    mips3_cp0_compare_write(when); /* ends the pending interrupt as well */
}

void mips3_clockintr(clockframe *frame)
{
    cpu_info *ci = curcpu();

    ci->ci_ev_count_compare.ev_count++;
    schedule_clock_intr(ci, ci->ci_next_cp0_clk_intr + ci->ci_cycles_per_hz);

    /* Too late by a tick or more: what was missed is dropped. */
    std::uint32_t now = mips3_cp0_count_read();
    if (std::int32_t(ci->ci_next_cp0_clk_intr - now) < 0) {
        schedule_clock_intr(ci, now + ci->ci_cycles_per_hz);
        ci->ci_ev_count_compare_missed.ev_count++;
    }
    hardclock(frame);
}

void mips3_init_tc()
{
    cpu_info *ci = curcpu();
    bool half_rate = mips_options.mips_cpu_flags & CPU_MIPS_DOUBLE_COUNT;

    ci->ci_cctr_freq = half_rate ? ci->ci_cpu_freq / 2 : ci->ci_cpu_freq;
    tc.tc_frequency = ci->ci_cctr_freq;
    tc_init(&tc);
}

void mips3_init_cp0_clocks()
{
    cpu_info *ci = curcpu();

    schedule_clock_intr(ci, mips3_cp0_count_read() + ci->ci_cycles_per_hz);
    mips3_init_tc();
}

void cpu_initclocks()
{
    if (initclocks_ptr)
        initclocks_ptr();
    else
        mips3_init_cp0_clocks();
    spl0();
}

/* There is no clock for statistics alone. */
void setstatclockrate(int) {}

void delay(unsigned microseconds)
{
    /* Before the clock rates are known: right for the fastest of these processors. */
    constexpr std::uint32_t UNKNOWN_RATE = 300;

    if (microseconds == 0)
        return;

    std::uint32_t step = cpu_info_store.ci_divisor_delay;
    if (step == 0)
        step = UNKNOWN_RATE;

    std::uint32_t last = mips3_cp0_count_read();
    std::uint32_t elapsed = 0;
    for (;;) {
        std::uint32_t now = mips3_cp0_count_read();
        elapsed += now - last;
        last = now;
        while (elapsed >= step) {
            elapsed -= step;
            if (--microseconds == 0)
                return;
        }
    }
}
