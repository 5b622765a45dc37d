/*
 * The reset register: one bit resets the whole board, others hold single blocks of the
 * chip in reset. A block that is taken into reset loses its state at once.
 */
#pragma once

#include "machine/device.h"

#include <vector>

namespace board
{

class reset_control : public device
{
public:
    /* While any bit of `mask` is set, `block` is in reset. */
    void attach(std::uint32_t mask, device &block) { blocks_.push_back({mask, &block}); }

    bool read(std::uint32_t offset, unsigned size, std::uint32_t &value) override;
    bool write(std::uint32_t offset, unsigned size, std::uint32_t value) override;
    void reset() override { value_ = 0; }

private:
    struct held_block {
        std::uint32_t mask;
        device *block;
    };

    std::vector<held_block> blocks_;
    std::uint32_t value_ = 0;
};

} // namespace board
