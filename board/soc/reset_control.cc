/*
 * Keeps the last reset word and compares each new one with it, so that blocks are reset on entry;
 * a whole-board reset ends the run with an exception.
 */
#include "soc/reset_control.h"

namespace board
{

static constexpr std::uint32_t full_chip_reset = 1u << 24;

bool reset_control::read(std::uint32_t offset, unsigned size, std::uint32_t &value)
{
    if (size != 4 || offset != 0)
        return false;
    value = value_;
    return true;
}

bool reset_control::write(std::uint32_t offset, unsigned size, std::uint32_t value)
{
    if (size != 4 || offset != 0)
        return false;
    if (value & full_chip_reset)
        throw run_stopped(stop_reason::reset, "the kernel reset the board");

    // Only the step from no mask bit to some resets: with mask 0x38, going from 0x08 to 0x18 does
    // nothing.
    for (const held_block &held : blocks_) {
        if ((value & held.mask) && !(value_ & held.mask))
            held.block->reset();
    }
    // Stored last, since the loop needs the old word.
    value_ = value;
    return true;
}

} // namespace board
