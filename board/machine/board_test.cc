/*
 * Builds whole boards and checks them through physical addresses and the processor's Cause
 * register: first the words that identify each model, then the way of a UART interrupt and its end
 * at a reset.
 */
#include "machine/board.h"

#include <gtest/gtest.h>

namespace board
{

TEST(router_board, kernels_recognise_the_models)
{
    const struct {
        const char *model;
        unsigned memory_mib;
        std::uint32_t address, value;
    } words[] = {
        {"ri120", 128, 0x18000018, 0xff},
        {"ri120", 64, 0x18000018, 0},
        {"ri120", 0, 0x18060090, 0xc0},
        {"ri120", 0, 0x180600b0, 0x10},
        {"ri120", 0, 0x1806001c, 0},
        {"rb433uah", 0, 0x18060090, 0xa2},
        {"rb433uah", 0, 0x18050000, 0x00000020},
        {"rb433uah", 0, 0x18060024, 0},
    };
    for (const auto &word : words) {
        router_board board(*find_model(word.model), {.memory_mib = word.memory_mib, .cpu = {}});
        // No row expects this value, so a read that leaves it untouched fails the comparison.
        std::uint32_t value = ~0u;
        EXPECT_TRUE(board.memory.device_read(word.address, 4, value)) << std::hex << word.address;
        EXPECT_EQ(value, word.value) << word.model << std::hex << " " << word.address;
    }
}

TEST(router_board, the_uart_reaches_the_processor_through_the_misc_controller)
{
    router_board board(*find_model("ri120"));
    const auto pending = [&] { return board.cpu.get(cp0::cause) >> 14 & 1; };

    // The interrupt must be enabled in both the misc controller and the UART before the character
    // arrives.
    board.memory.device_write(0x18060014, 4, 1 << 3);
    board.memory.device_write(0x18020007, 1, 1);
    EXPECT_EQ(pending(), 0u);
    board.console.receive('a');
    EXPECT_EQ(pending(), 1u);
    board.memory.reset();
    EXPECT_EQ(pending(), 0u);
}

} // namespace board
