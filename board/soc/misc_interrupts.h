/*
 * The SoC's second-level interrupt controller. Every source is the live level of its
 * device, so that clearing a status bit whose device still asserts has no effect.
 */
#pragma once

#include "machine/device.h"

namespace board
{

class misc_interrupts : public device, public interrupt_sink
{
public:
    enum source : unsigned { uart = 3, watchdog = 4 };

    explicit misc_interrupts(interrupt_line output) : output_(output) {}

    bool read(std::uint32_t offset, unsigned size, std::uint32_t &value) override;
    bool write(std::uint32_t offset, unsigned size, std::uint32_t value) override;
    void reset() override;

    void set_line(unsigned source, bool high) override;

private:
    void update() { output_.set((status_ & mask_) != 0); }

    interrupt_line output_;
    std::uint32_t status_ = 0;
    std::uint32_t mask_ = 0;
};

} // namespace board
