/* The simulated processor as a debugger sees it. */
#pragma once

#include "cpu/processor.h"
#include "debug/gdb_server.h"

namespace board
{

// Holds the processor by reference and nothing else, so the processor must outlive it.
class processor_target : public gdb_target
{
public:
    explicit processor_target(processor &cpu) : cpu_(cpu) {}

    std::uint32_t register_value(unsigned n) override;
    void set_register(unsigned n, std::uint32_t value) override;
    std::optional<std::uint8_t> read_byte(std::uint32_t address) override;
    bool write_byte(std::uint32_t address, std::uint8_t value) override;
    void set_breakpoint(std::uint32_t address, bool present) override
    {
        cpu_.set_breakpoint(address, present);
    }
    void set_watchpoint(std::uint32_t address, std::uint32_t length, unsigned kinds,
                        bool present) override
    {
        // The kinds pass through unconverted, here and on the way back in watchpoint_hit(), so the
        // processor has to number them as gdb_target does: 1 for stores, 2 for loads, 3 for both.
        cpu_.set_watchpoint({address, length, kinds}, present);
    }
    unsigned watchpoint_hit(std::uint32_t &address) override;

private:
    processor &cpu_;
};

} // namespace board
