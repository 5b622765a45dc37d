/*
 * Registers that only hold a value: PLL words, chip revision, bootstrap pins. Each is
 * one aligned 32-bit word; anything else on this bus ends in a bus error.
 */
#pragma once

#include "machine/device.h"

#include <vector>

namespace board
{

struct word_register {
    std::uint32_t offset;
    std::uint32_t initial;
    std::uint32_t writable = 0; /* bits that a write changes */
};

class register_bank : public device
{
public:
    explicit register_bank(std::vector<word_register> layout);

    bool read(std::uint32_t offset, unsigned size, std::uint32_t &value) override;
    bool write(std::uint32_t offset, unsigned size, std::uint32_t value) override;
    void reset() override;

private:
    struct cell {
        word_register layout;
        std::uint32_t value;
    };
    cell *find(std::uint32_t offset, unsigned size);

    std::vector<cell> cells_;
};

} // namespace board
