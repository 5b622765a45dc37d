/* From instruction words to operations. */
#pragma once

#include "cpu/code.h"

#include <cstdint>
#include <span>

namespace board
{

/* Where the interpreter's code for an operation is. */
const void *handler_of(operation);

struct instruction {
    static constexpr std::uint32_t eret = 0x42000018;

    std::uint32_t word;

    unsigned opcode() const { return word >> 26; }
    std::uint8_t rs() const { return word >> 21 & 31; }
    std::uint8_t rt() const { return word >> 16 & 31; }
    std::uint8_t rd() const { return word >> 11 & 31; }
    std::uint8_t sa() const { return word >> 6 & 31; }
    unsigned function() const { return word & 63; }
    std::uint32_t offset() const { return std::int16_t(word); }
};

/* Operations of a block in the making. */
class op_list
{
public:
    static constexpr unsigned capacity = 160;

    void add(operation what, std::uint8_t a = 0, std::uint8_t b = 0, std::uint8_t c = reg::nowhere,
             std::uint32_t imm = 0)
    {
        kinds_[size_] = what;
        ops_[size_++] = {handler_of(what), a, b, c, at, imm};
    }
    void add(const op_list &other)
    {
        for (unsigned i = 0; i < other.size_; i++) {
            kinds_[size_] = other.kinds_[i];
            ops_[size_++] = other.ops_[i];
        }
    }
    std::span<const op> ops() const { return {ops_, size_}; }
    operation kind(unsigned i) const { return kinds_[i]; }
    /* Give every operation that continues a chain its chained form. */
    void chain();

    std::uint8_t at = 0;

private:
    unsigned size_ = 0;
    operation kinds_[capacity];
    op ops_[capacity];
};

struct branch {
    enum class shape { none, absolute, by_register, conditional } how = shape::none;
    operation what = operation::jump;
    operation unless = operation::nop; /* for the branch-likely forms */
    std::uint8_t a = 0, b = 0;
    std::uint8_t link = reg::zero;
    std::uint32_t target = 0;
};

/* A branch or jump at pc; `shape::none` when the instruction is neither. */
branch decode_branch(instruction, std::uint32_t pc);
/* Everything else. A branch, which no delay slot may hold, counts as reserved. */
void decode(op_list &to, instruction, bool dsp);

} // namespace board
