/* Kinds of instructions: what the debugger has to know in order to follow the processor. */
#pragma once

#include <cstdint>

constexpr bool is_coprocessor_branch(std::uint32_t word)
{
    const std::uint32_t op = word >> 26, rs = word >> 21 & 31;
    return op >= 0x10 && op <= 0x13 && (rs == 8 || rs == 12);
}

constexpr bool inst_branch(std::uint32_t word)
{
    const std::uint32_t op = word >> 26;
    return (op >= 1 && op <= 7) || (op >= 0x14 && op <= 0x17) ||
           (op <= 0x11 && is_coprocessor_branch(word));
}

/* A jump through a register other than ra may be one, too. */
constexpr bool inst_call(std::uint32_t word)
{
    const std::uint32_t op = word >> 26, rs = word >> 21 & 31, function = word & 63;
    return op == 3 || (op == 0 && (function == 9 || (function == 8 && rs != 31)));
}

constexpr bool inst_return(std::uint32_t word)
{
    return (word & 0xffe0003f) == 0x03e00008;
}

constexpr bool inst_unconditional_flow_transfer(std::uint32_t word)
{
    const std::uint32_t op = word >> 26;
    return op == 2 || (op == 0 && (word & 63) == 8);
}

/* The next instruction runs before it takes effect. */
constexpr bool has_delay_slot(std::uint32_t word)
{
    return inst_branch(word) || inst_call(word) || inst_return(word) ||
           inst_unconditional_flow_transfer(word);
}

constexpr bool inst_load(std::uint32_t word)
{
    const std::uint32_t op = word >> 26;
    return (op >= 0x20 && op <= 0x27) || (op >= 0x30 && op <= 0x32) || (op >= 0x34 && op <= 0x37);
}

constexpr bool inst_store(std::uint32_t word)
{
    const std::uint32_t op = word >> 26;
    return (op >= 0x28 && op <= 0x2e) || (op >= 0x38 && op <= 0x3a) || op >= 0x3c;
}
