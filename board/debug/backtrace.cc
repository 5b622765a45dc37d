#include "debug/backtrace.h"

namespace board
{

static constexpr unsigned deepest = 64;
static constexpr std::uint32_t addiu_sp_sp = 0x27bd0000; /* addiu sp, sp, immediate */
static constexpr std::uint32_t sw_ra_sp = 0xafbf0000;    /* sw ra, offset(sp) */

namespace
{
struct frame {
    std::uint32_t size = 0;
    std::optional<std::uint32_t> saved_ra; /* its offset in the frame */
};
} // namespace

/* What the function's entry code has done to the stack when it stands at `pc`. */
static frame frame_at(const word_reader &read, std::uint32_t start, std::uint32_t pc)
{
    frame result;
    for (std::uint32_t at = start; at < pc; at += 4) {
        const std::uint32_t instruction = read(at).value_or(0);
        const auto immediate = std::int16_t(instruction);
        if (result.size == 0 && (instruction & 0xffff0000) == addiu_sp_sp && immediate < 0)
            result.size = -immediate;
        if ((instruction & 0xffff0000) == sw_ra_sp) {
            result.saved_ra = immediate;
            break;
        }
    }
    return result;
}

std::vector<std::uint32_t> backtrace(const kernel_image &image, const word_reader &read,
                                     std::uint32_t pc, std::uint32_t sp, std::uint32_t ra)
{
    std::vector<std::uint32_t> calls{pc};
    while (calls.size() < deepest) {
        const symbol *function = image.function_at(pc);
        std::uint32_t caller = ra;
        if (function) {
            const frame f = frame_at(read, function->address, pc);
            if (f.saved_ra)
                caller = read(sp + *f.saved_ra).value_or(0);
            else if (calls.size() > 1)
                break; /* it has called somebody without keeping its way back: the first one */
            sp += f.size;
        } else if (calls.size() > 1) {
            break;
        }
        if (!image.function_at(caller - 8))
            break;
        pc = caller - 8; /* the call itself, in front of its delay slot */
        calls.push_back(pc);
    }
    return calls;
}

} // namespace board
