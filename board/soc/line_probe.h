/* For tests: an interrupt sink that remembers the level of its one line. */
#pragma once

#include "machine/device.h"

namespace board
{

struct line_probe : interrupt_sink {
    void set_line(unsigned, bool level) override { high = level; }
    bool high = false;
};

inline std::uint32_t read_word(device &d, std::uint32_t offset)
{
    std::uint32_t value = 0;
    if (!d.read(offset, 4, value))
        throw std::runtime_error("bus error");
    return value;
}

} // namespace board
