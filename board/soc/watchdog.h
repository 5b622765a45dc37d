/*
 * The watchdog: while it is armed its timer counts down with the bus clock, and the
 * board resets when it reaches zero.
 */
#pragma once

#include "machine/clock.h"
#include "machine/device.h"

namespace board
{

class watchdog : public device
{
public:
    watchdog(clock &time, std::uint32_t bus_hz);

    bool read(std::uint32_t offset, unsigned size, std::uint32_t &value) override;
    bool write(std::uint32_t offset, unsigned size, std::uint32_t value) override;
    void reset() override;

private:
    std::uint32_t remaining() const;
    void restart();

    clock &time_;
    std::uint32_t bus_hz_;
    std::uint32_t control_ = 0;
    std::uint32_t timer_ = 0; /* as written, or as it stood when it was switched off */
    event expiry_;
};

} // namespace board
