/*
 * Schedules one expiry event instead of counting: the timer register is computed from the time
 * left until it, and an accepted write or a reset cancels it and, if armed, sets it anew.
 */
#include "soc/watchdog.h"

namespace board
{

enum : std::uint32_t { control_register = 0, timer_register = 4 };
static constexpr std::uint32_t armed = 3;

watchdog::watchdog(clock &time, std::uint32_t bus_hz)
    : time_(time), bus_hz_(bus_hz),
      expiry_([] { throw run_stopped(stop_reason::watchdog, "the watchdog reset the board"); })
{
}

std::uint32_t watchdog::remaining() const
{
    if (!expiry_.pending())
        return timer_;
    // Cycles become bus ticks, rounded down: 1000 cycles at 200 MHz are 500 ticks of a 100 MHz
    // bus.
    return (expiry_.when() - time_.now()) * bus_hz_ / time_.hz();
}

void watchdog::restart()
{
    time_.cancel(expiry_);
    // Any value but 3 leaves the timer stopped.
    if (control_ == armed)
        time_.after(cycles(timer_) * time_.hz() / bus_hz_, expiry_);
}

bool watchdog::read(std::uint32_t offset, unsigned size, std::uint32_t &value)
{
    if (size != 4 || offset > timer_register)
        return false;
    value = offset == control_register ? control_ : remaining();
    return true;
}

bool watchdog::write(std::uint32_t offset, unsigned size, std::uint32_t value)
{
    if (size != 4 || offset > timer_register)
        return false;
    if (offset == control_register) {
        // Taken while the old event still stands, since restart counts from timer_; otherwise a
        // control write would rewind the count.
        timer_ = remaining();
        control_ = value;
    } else {
        timer_ = value;
    }
    restart();
    return true;
}

void watchdog::reset()
{
    control_ = 0;
    timer_ = 0;
    restart();
}

} // namespace board
