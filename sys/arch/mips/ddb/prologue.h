/*
 * What the first instructions of a function tell about its stack frame. Compiled code has no chain
 * of frames, but each function begins by making room on the stack and saving registers there.
 */
#pragma once

#include "arch/mips/ddb/instructions.h"

struct function_frame {
    int size = 0;
    std::uint32_t saved = 0;      /* a bit for each register that is on the stack by then */
    std::int16_t offset[32] = {}; /* from the stack pointer */
};

/* Argument registers, those that a function gives back as they were, and the return address. */
inline constexpr std::uint32_t SAVED_REGISTERS = 0xc0ff00f0;

/* The instruction gives the stack back: behind it, only the return ahead is left. */
constexpr bool is_end_of_frame(std::uint32_t word, const function_frame &frame)
{
    return frame.size > 0 && word >> 16 == 0x27bd && std::int16_t(word) == frame.size;
}

/*
 * Shows it the next instruction of the function; false: the prologue is over. The one in a
 * branch's delay slot still belongs to it.
 */
class prologue_reader
{
public:
    bool take(std::uint32_t word, function_frame *frame)
    {
        const std::uint32_t op = word >> 26, base = word >> 21 & 31, target = word >> 16 & 31;
        const auto immediate = std::int16_t(word);

        if (op == 0 && ((word & 63) == 12 || (word & 63) == 13)) /* syscall, break */
            return false;
        if (op == 0x2b && base == 29 && (SAVED_REGISTERS >> target & 1)) { /* sw reg,n(sp) */
            frame->saved |= 1u << target;
            frame->offset[target] = immediate;
        } else if ((op == 8 || op == 9) && base == 29 && target == 29 && frame->size == 0) {
            frame->size = -immediate;
        }
        if (in_delay_slot_)
            return false;
        in_delay_slot_ = (op >= 1 && op <= 7) || is_coprocessor_branch(word) ||
                         (op == 0 && ((word & 63) == 8 || (word & 63) == 9));
        return true;
    }

private:
    bool in_delay_slot_ = false;
};
