/* What the chips' PLL words mean in hertz. */
#pragma once

#include <cstdint>

namespace board
{

struct frequencies {
    std::uint32_t cpu;
    std::uint32_t memory;
    std::uint32_t bus; /* the watchdog's clock */
    std::uint32_t uart;
};

struct ar9344_pll {
    std::uint32_t cpu;
    std::uint32_t ddr;
    std::uint32_t clock_control;
};

frequencies ar9344_frequencies(std::uint32_t reference_hz, const ar9344_pll &pll);
frequencies ar7161_frequencies(std::uint32_t pll);

} // namespace board
