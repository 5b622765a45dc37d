/*
 * Decodes PLL register words into clock rates: each function first derives the PLL outputs from
 * packed bit fields, then divides them down for the single consumers. It is integer arithmetic
 * without state.
 */
#include "soc/frequencies.h"

namespace board
{

static constexpr std::uint32_t bits(std::uint32_t word, unsigned high, unsigned low)
{
    // Both ends are inclusive: bits(0x1380, 11, 6) is 14.
    return word >> low & ((2u << (high - low)) - 1);
}

frequencies ar9344_frequencies(std::uint32_t reference_hz, const ar9344_pll &pll)
{
    const std::uint32_t cpu_pll =
        reference_hz / bits(pll.cpu, 16, 12) * bits(pll.cpu, 11, 6) >> bits(pll.cpu, 21, 19);
    const std::uint32_t ddr_pll =
        reference_hz / bits(pll.ddr, 20, 16) * bits(pll.ddr, 15, 10) >> bits(pll.ddr, 25, 23);
    const std::uint32_t control = pll.clock_control;

    // Dividers are stored less one. A set bit picks the CPU PLL for the CPU, but the DDR PLL for
    // memory and bus.
    return {
        .cpu = (bits(control, 20, 20) ? cpu_pll : ddr_pll) / (bits(control, 9, 5) + 1),
        .memory = (bits(control, 21, 21) ? ddr_pll : cpu_pll) / (bits(control, 14, 10) + 1),
        .bus = (bits(control, 24, 24) ? ddr_pll : cpu_pll) / (bits(control, 19, 15) + 1),
        .uart = reference_hz,
    };
}

frequencies ar7161_frequencies(std::uint32_t pll)
{
    // 0x00140080 holds 16 in this field, so base is 17 * 40 MHz = 680 MHz.
    const std::uint32_t base = (bits(pll, 7, 3) + 1) * 40'000'000;
    const std::uint32_t cpu = base / (bits(pll, 17, 16) + 1);
    const std::uint32_t bus = cpu / (2 * (bits(pll, 22, 20) + 1));

    return {
        .cpu = cpu,
        .memory = base / (bits(pll, 19, 18) + 1),
        .bus = bus,
        .uart = bus,
    };
}

} // namespace board
