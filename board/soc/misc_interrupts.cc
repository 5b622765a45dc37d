/*
 * Gathers the device levels into one output, which is high while any source is both asserted and
 * unmasked; mask writes, resets and level changes each recompute it.
 */
#include "soc/misc_interrupts.h"

namespace board
{

enum : std::uint32_t { status_register = 0, mask_register = 4 };

bool misc_interrupts::read(std::uint32_t offset, unsigned size, std::uint32_t &value)
{
    if (size != 4 || offset > mask_register)
        return false;
    value = offset == status_register ? status_ : mask_;
    return true;
}

bool misc_interrupts::write(std::uint32_t offset, unsigned size, std::uint32_t value)
{
    if (size != 4 || offset > mask_register)
        return false;
    // A write to the status word is accepted but dropped.
    if (offset == mask_register) {
        mask_ = value;
        update();
    }
    return true;
}

void misc_interrupts::reset()
{
    // status_ stays, as this reset does not change the sources' levels.
    mask_ = 0;
    update();
}

void misc_interrupts::set_line(unsigned source, bool high)
{
    const std::uint32_t bit = 1u << source;
    status_ = high ? status_ | bit : status_ & ~bit;
    update();
}

} // namespace board
