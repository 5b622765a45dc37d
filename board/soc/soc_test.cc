/*
 * Tests the chip's small blocks directly through their register interface, without a CPU. Effects
 * that leave a block are observed through a line probe or a caught run_stopped, and simulated time
 * moves only when a test advances it.
 */
#include "soc/frequencies.h"
#include "soc/line_probe.h"
#include "soc/misc_interrupts.h"
#include "soc/registers.h"
#include "soc/reset_control.h"
#include "soc/watchdog.h"

#include <gtest/gtest.h>

namespace board
{

TEST(frequencies, of_both_chips)
{
    // CPU word: divider 1, multiplier 14, so 560 MHz. DDR word: multiplier 10, so 400 MHz. The
    // control word halves only the bus, which it takes from the DDR PLL.
    const frequencies real = ar9344_frequencies(40'000'000, {0x00001380, 0x00012800, 0x01308000});
    EXPECT_EQ(real.cpu, 560'000'000u);
    EXPECT_EQ(real.memory, 400'000'000u);
    EXPECT_EQ(real.bus, 200'000'000u);
    EXPECT_EQ(real.uart, 40'000'000u);

    // Multiplier 5 lowers the CPU to 200 MHz; the bus hangs on the DDR PLL and stays.
    const frequencies light = ar9344_frequencies(40'000'000, {0x00001140, 0x00012800, 0x01308000});
    EXPECT_EQ(light.cpu, 200'000'000u);
    EXPECT_EQ(light.bus, 200'000'000u);

    const frequencies ar7161 = ar7161_frequencies(0x00140080);
    EXPECT_EQ(ar7161.cpu, 680'000'000u);
    EXPECT_EQ(ar7161.memory, 340'000'000u);
    EXPECT_EQ(ar7161.bus, 170'000'000u);
    EXPECT_EQ(ar7161.uart, 170'000'000u);
}

TEST(register_bank, keeps_writable_bits_and_refuses_all_but_known_words)
{
    register_bank bank({{.offset = 4, .initial = 0x1234, .writable = 0xff00}});

    EXPECT_TRUE(bank.write(4, 4, 0xabcdef99));
    EXPECT_EQ(read_word(bank, 4), 0xef34u);
    bank.reset();
    EXPECT_EQ(read_word(bank, 4), 0x1234u);

    std::uint32_t value;
    EXPECT_FALSE(bank.read(0, 4, value));
    EXPECT_FALSE(bank.read(4, 1, value));
    EXPECT_FALSE(bank.write(8, 4, 0));
}

TEST(misc_interrupts, output_follows_unmasked_levels)
{
    line_probe cpu;
    misc_interrupts misc(interrupt_line(cpu, 4));

    // Source 3 shows as bit 3 of the status, value 8, even while it is masked.
    misc.set_line(misc_interrupts::uart, true);
    EXPECT_EQ(read_word(misc, 0), 8u);
    EXPECT_FALSE(cpu.high);
    misc.write(4, 4, 8);
    EXPECT_EQ(read_word(misc, 4), 8u);
    EXPECT_TRUE(cpu.high);

    /* The device still asserts: acknowledging does not help. */
    misc.write(0, 4, 0);
    EXPECT_EQ(read_word(misc, 0), 8u);
    EXPECT_TRUE(cpu.high);

    misc.set_line(misc_interrupts::uart, false);
    EXPECT_EQ(read_word(misc, 0), 0u);
    EXPECT_FALSE(cpu.high);
}

TEST(reset_control, holds_blocks_and_resets_the_board)
{
    register_bank block({{.offset = 0, .initial = 1, .writable = ~0u}});
    reset_control control;
    control.attach(0x38, block);

    block.write(0, 4, 7);
    // 0x40 lies outside mask 0x38, so the block keeps its 7; 0x78 then adds the mask's bits and
    // resets it.
    control.write(0, 4, 0x40);
    EXPECT_EQ(read_word(block, 0), 7u);
    control.write(0, 4, 0x78);
    EXPECT_EQ(read_word(block, 0), 1u);
    EXPECT_EQ(read_word(control, 0), 0x78u);

    try {
        control.write(0, 4, 1u << 24);
        FAIL() << "the board did not reset";
    } catch (const run_stopped &stop) {
        EXPECT_EQ(stop.why(), stop_reason::reset);
    }
}

TEST(watchdog, bites_only_when_armed_and_unfed)
{
    clock time(200'000'000);
    watchdog dog(time, 100'000'000);

    // The timer is loaded but stopped, so the time before arming costs nothing.
    dog.write(4, 4, 1000); /* 2000 cycles */
    time.advance_to(10'000);
    dog.write(0, 4, 3);
    time.advance_to(11'000);
    // 1000 of the 2000 cycles are left, which are 500 bus ticks.
    EXPECT_EQ(read_word(dog, 4), 500u);

    dog.write(4, 4, 1000);
    dog.write(0, 4, 3);
    // Fed at 11,000, it would bite at 13,000; it is disarmed one cycle before.
    time.advance_to(12'999);
    dog.write(0, 4, 0);
    time.advance_to(20'000);

    // Armed with the 0 left over, it gets a new count before time moves on, and is due at 22,000.
    dog.write(0, 4, 3);
    dog.write(4, 4, 1000);
    time.advance_to(21'999);
    try {
        time.advance_to(22'000);
        FAIL() << "the watchdog slept";
    } catch (const run_stopped &stop) {
        EXPECT_EQ(stop.why(), stop_reason::watchdog);
    }
}

} // namespace board
