#include "debug/backtrace.h"

namespace board
{

static constexpr unsigned deepest = 64;
static constexpr unsigned call_size = 8; /* with its delay slot */
static constexpr std::uint32_t opcode_and_registers = 0xffff0000;
static constexpr std::uint32_t addiu_sp_sp = 0x27bd0000;   /* addiu sp, sp, immediate */
static constexpr std::uint32_t sw_sp = 0xafa00000;         /* sw $0, offset(sp) */
static constexpr std::uint32_t mfc0_epc = 0x40007000;      /* mfc0 $0, EPC */
static constexpr std::uint32_t target_register = 31 << 16; /* of both */
static constexpr std::uint32_t return_address = 31 << 16;

namespace
{
struct frame {
    std::uint32_t size = 0;
    std::optional<std::uint32_t> saved_ra;  /* offsets in the frame */
    std::optional<std::uint32_t> saved_epc; /* of an exception's frame */
};
} // namespace

/* What the function's entry code has done to the stack when it stands at `pc`. */
static frame frame_at(const word_reader &read, std::uint32_t start, std::uint32_t pc)
{
    frame result;
    std::uint32_t epc_register = 0;
    for (std::uint32_t at = start; at < pc; at += 4) {
        const std::uint32_t instruction = read(at).value_or(0);
        const auto immediate = std::int16_t(instruction);
        const std::uint32_t operation = instruction & opcode_and_registers;
        if (result.size == 0 && operation == addiu_sp_sp && immediate < 0)
            result.size = -immediate;
        if (!result.saved_ra && operation == (sw_sp | return_address))
            result.saved_ra = immediate;
        if ((instruction & ~target_register) == mfc0_epc)
            epc_register = instruction & target_register;
        if (epc_register && !result.saved_epc && operation == (sw_sp | epc_register))
            result.saved_epc = immediate;
    }
    return result;
}

std::vector<std::uint32_t> backtrace(const kernel_image &image, const word_reader &read,
                                     std::uint32_t pc, std::uint32_t sp, std::uint32_t ra)
{
    std::vector<std::uint32_t> calls{pc};
    bool ra_is_live = true; /* this function may not have called anybody */

    while (calls.size() < deepest) {
        const symbol *function = image.function_at(pc);
        const frame f = function ? frame_at(read, function->address, pc) : frame();
        if (f.saved_ra)
            ra = read(sp + *f.saved_ra).value_or(0);
        else if (!ra_is_live)
            break; /* it called somebody without keeping its way back: the first one */

        ra_is_live = f.saved_epc.has_value();
        pc = ra_is_live ? read(sp + *f.saved_epc).value_or(0) : ra - call_size;
        sp += f.size;
        if (!image.function_at(pc))
            break;
        calls.push_back(pc);
    }
    return calls;
}

} // namespace board
