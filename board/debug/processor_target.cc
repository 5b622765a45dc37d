/*
 * Turns the debugger's register numbers, byte accesses and watchpoint queries into calls on the
 * simulated processor, keeping no copy of its state.
 */
#include "debug/processor_target.h"

namespace board
{

// These continue after the 32 general registers in the order gdb_target lays down, so pc is 37.
// Other numbers reach the default case as general registers, so n must be below register_count.
enum : unsigned { status = 32, lo, hi, bad_vaddr, cause, pc };

std::uint32_t processor_target::register_value(unsigned n)
{
    switch (n) {
    case status:
        return cpu_.get(cp0::status);
    case lo:
        return cpu_.lo();
    case hi:
        return cpu_.hi();
    case bad_vaddr:
        return cpu_.get(cp0::bad_vaddr);
    case cause:
        return cpu_.get(cp0::cause);
    case pc:
        return cpu_.pc();
    default:
        return cpu_.reg(n);
    }
}

void processor_target::set_register(unsigned n, std::uint32_t value)
{
    switch (n) {
    case status:
        return cpu_.set(cp0::status, value);
    case lo:
        return cpu_.set_lo(value);
    case hi:
        return cpu_.set_hi(value);
    case bad_vaddr:
        // Dropping the value quietly lets a debugger write back the whole register set without
        // leaving this one out.
        return; /* read-only */
    case cause:
        return cpu_.set(cp0::cause, value);
    case pc:
        return cpu_.set_pc(value);
    default:
        return cpu_.set_reg(n, value);
    }
}

std::optional<std::uint8_t> processor_target::read_byte(std::uint32_t address)
{
    std::uint8_t byte;
    return cpu_.debug_read(address, {&byte, 1}) ? std::optional(byte) : std::nullopt;
}

bool processor_target::write_byte(std::uint32_t address, std::uint8_t value)
{
    return cpu_.debug_write(address, {&value, 1});
}

unsigned processor_target::watchpoint_hit(std::uint32_t &address)
{
    const std::optional<watchpoint> &hit = cpu_.watchpoint_hit();
    // Without a hit, the caller's address stays as it was.
    if (!hit)
        return 0;
    address = hit->address;
    return hit->kinds;
}

} // namespace board
