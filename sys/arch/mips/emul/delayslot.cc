/*
 * The instruction behind a floating-point branch that is taken. The processor would carry it out
 * before it follows the branch, but it does not know the branch: it can only be sent to one place
 * or the other. So what compilers put there is carried out here.
 */
#include "arch/mips/cpu/instruction.h"
#include "arch/mips/emul/emul.h"
#include <bit>

namespace
{
// Tells mips_emul_branchdelayslot() how to finish: the first two move the program counter on, the
// others leave the thread to a signal or to the processor.
enum class outcome {
    result,    /* for the destination register */
    no_result, /* the instruction has none, or not this time */
    illegal,
    traps, /* the instruction is one of those that do when a condition holds, and it does */
};

// The source registers are read once, before anything is written, so an instruction may name the
// same register as source and destination. The result counts only if the outcome is
// outcome::result.
struct operands {
    trapframe *tf;
    mips_instruction i;
    std::uint32_t rs, rt;
    std::uint32_t result;

    outcome is(std::uint32_t value)
    {
        result = value;
        return outcome::result;
    }
    // An overflow leaves the destination as it was, because no result is reported.
    outcome is_unless_overflow(bool overflow, std::uint32_t value)
    {
        return overflow ? outcome::illegal : is(value);
    }
    // HI takes the upper half and LO the lower: 0x10000 times 0x10000 gives 1 in HI and 0 in LO.
    outcome product_is(std::uint64_t product)
    {
        tf->tf_regs[TF_HI] = product >> 32;
        tf->tf_regs[TF_LO] = product;
        return outcome::no_result;
    }
    std::uint64_t product() const
    {
        return std::uint64_t{tf->tf_regs[TF_HI]} << 32 | tf->tf_regs[TF_LO];
    }
    outcome traps_if(bool condition) { return condition ? outcome::traps : outcome::no_result; }
};
} // namespace

// Widened with the sign: 0xffffffff times 2 is -2, so HI becomes 0xffffffff. Unsigned, the same
// operands leave 1 in HI; LO is 0xfffffffe both times.
static std::int64_t multiply(std::uint32_t a, std::uint32_t b)
{
    return std::int64_t{std::int32_t(a)} * std::int32_t(b);
}

static std::uint64_t multiply_unsigned(std::uint32_t a, std::uint32_t b)
{
    return std::uint64_t{a} * b;
}

/* With whatever the processor makes of a division by zero. */
#define DIVIDE(instruction, a, b)                                                                  \
    ({                                                                                             \
        std::uint32_t quotient, rest;                                                              \
        asm(instruction " $0, %2, %3; mflo %0; mfhi %1"                                            \
            : "=&r"(quotient), "=&r"(rest)                                                         \
            : "r"(a), "r"(b)                                                                       \
            : "hi", "lo");                                                                         \
        std::uint64_t{rest} << 32 | quotient;                                                      \
    })

/* By the function in bits 0 to 5. */
static outcome carry_out_special(operands &o)
{
    const std::uint32_t rs = o.rs, rt = o.rt;
    const unsigned sa = o.i.sa();
    std::uint32_t *regs = o.tf->tf_regs;
    std::int32_t sum;

    switch (o.i.function()) {
    case FN_SLL:
        return o.is(rt << sa);
    case FN_SRL:
        // Rotation shares its function code with the logical shift: a bit in the unused rs field
        // tells them apart. For the variable shift below, the sa field does that.
        return o.is(o.i.rs() ? std::rotr(rt, sa) : rt >> sa);
    case FN_SRA:
        return o.is(std::int32_t(rt) >> sa);
    case FN_SLLV:
        // The processor looks at the low five bits of the amount, and a C++ shift by 32 or more
        // would be undefined.
        return o.is(rt << (rs & 31));
    case FN_SRLV:
        return o.is(sa ? std::rotr(rt, rs & 31) : rt >> (rs & 31));
    case FN_SRAV:
        return o.is(std::int32_t(rt) >> (rs & 31));
    case FN_MOVZ:
        // If the condition fails, the destination must keep its value, so there is no result
        // rather than a result of 0.
        return rt == 0 ? o.is(rs) : outcome::no_result;
    case FN_MOVN:
        return rt != 0 ? o.is(rs) : outcome::no_result;
    case FN_SYNC:
        return outcome::no_result;
    case FN_MFHI:
        return o.is(regs[TF_HI]);
    case FN_MTHI:
        regs[TF_HI] = rs;
        return outcome::no_result;
    case FN_MFLO:
        return o.is(regs[TF_LO]);
    case FN_MTLO:
        regs[TF_LO] = rs;
        return outcome::no_result;
    case FN_MULT:
        return o.product_is(multiply(rs, rt));
    case FN_MULTU:
        return o.product_is(multiply_unsigned(rs, rt));
    case FN_DIV:
        // DIVIDE packs the remainder above the quotient, so product_is() puts both where the
        // processor would: 7 by 2 leaves 1 in HI and 3 in LO.
        return o.product_is(DIVIDE("div", rs, rt));
    case FN_DIVU:
        return o.product_is(DIVIDE("divu", rs, rt));
    case FN_ADD:
        return o.is_unless_overflow(
            __builtin_add_overflow(std::int32_t(rs), std::int32_t(rt), &sum), sum);
    case FN_ADDU:
        return o.is(rs + rt);
    case FN_SUB:
        return o.is_unless_overflow(
            __builtin_sub_overflow(std::int32_t(rs), std::int32_t(rt), &sum), sum);
    case FN_SUBU:
        return o.is(rs - rt);
    case FN_AND:
        return o.is(rs & rt);
    case FN_OR:
        return o.is(rs | rt);
    case FN_XOR:
        return o.is(rs ^ rt);
    case FN_NOR:
        return o.is(~(rs | rt));
    case FN_SLT:
        return o.is(std::int32_t(rs) < std::int32_t(rt));
    case FN_SLTU:
        return o.is(rs < rt);
    case FN_TGE:
        // Signed and unsigned variants differ in the casts alone: 0xffffffff is below 0 here, but
        // the greatest value for FN_TGEU.
        return o.traps_if(std::int32_t(rs) >= std::int32_t(rt));
    case FN_TGEU:
        return o.traps_if(rs >= rt);
    case FN_TLT:
        return o.traps_if(std::int32_t(rs) < std::int32_t(rt));
    case FN_TLTU:
        return o.traps_if(rs < rt);
    case FN_TEQ:
        return o.traps_if(rs == rt);
    case FN_TNE:
        return o.traps_if(rs != rt);
    default:
        return outcome::illegal;
    }
}

static outcome carry_out_special2(operands &o)
{
    const std::uint32_t rs = o.rs, rt = o.rt;

    switch (o.i.function()) {
    case FN2_MADD:
        // The sum wraps modulo 2^64, which suits signed values too: 5 in HI and LO plus -1 times 2
        // leaves 3.
        return o.product_is(o.product() + multiply(rs, rt));
    case FN2_MADDU:
        return o.product_is(o.product() + multiply_unsigned(rs, rt));
    case FN2_MUL:
        // The low 32 bits are the same for signed and unsigned factors. HI and LO are left alone.
        return o.is(rs * rt);
    case FN2_MSUB:
        return o.product_is(o.product() - multiply(rs, rt));
    case FN2_MSUBU:
        return o.product_is(o.product() - multiply_unsigned(rs, rt));
    case FN2_CLZ:
        // For 0 the count is 32.
        return o.is(std::countl_zero(rs));
    case FN2_CLO:
        return o.is(std::countl_one(rs));
    default:
        return outcome::illegal;
    }
}

/* Fields of bits, and what moves bytes. The destination is not always in the same place. */
static outcome carry_out_special3(operands &o, unsigned *destination)
{
    const unsigned low = o.i.sa(), last = o.i.rd();
    const std::uint32_t rs = o.rs, rt = o.rt;

    switch (o.i.function()) {
    case FN3_EXT: /* `last` is the field's width less one */
        *destination = o.i.rt();
        // With low 8 and last 7 the mask is 0xff, and 0x12345678 gives 0x56. A field that reaches
        // beyond bit 31 is illegal.
        return low + last < 32 ? o.is(rs >> low & ~0u >> (31 - last)) : outcome::illegal;
    case FN3_INS: {
        // Here `last` is the field's highest bit, not its width, so it cannot be below the lowest.
        if (last < low)
            return outcome::illegal;
        // With low 8 and last 15 the mask is 0xff00: 0xab put into 0x11111111 gives 0x1111ab11.
        // The old rt is an operand as well, since the bits around the field stay.
        const std::uint32_t mask = ~0u >> (31 - (last - low)) << low;
        *destination = o.i.rt();
        return o.is((rt & ~mask) | (rs << low & mask));
    }
    case FN3_BSHFL:
        // The sa field chooses the operation, and the destination remains rd, as the caller has
        // set it.
        switch (low) {
        case 2: /* WSBH */
            // Swaps the bytes within each half: 0x11223344 becomes 0x22114433.
            return o.is((rt << 8 & 0xff00ff00) | (rt >> 8 & 0x00ff00ff));
        case 16: /* SEB */
            // The conversion back to 32 bits repeats the sign: 0x80 becomes 0xffffff80.
            return o.is(std::int8_t(rt));
        case 24: /* SEH */
            return o.is(std::int16_t(rt));
        }
        return outcome::illegal;
    default:
        return outcome::illegal;
    }
}

static outcome carry_out_instruction(operands &o, unsigned *destination)
{
    const std::uint32_t rs = o.rs, immediate = o.i.immediate();
    // Logical operations take the 16 bits as they are, while arithmetic and comparisons use the
    // sign-extended value.
    const auto zero_extended = std::uint16_t(immediate);
    std::int32_t sum;

    *destination = o.i.rt();
    switch (o.i.opcode()) {
    case OP_SPECIAL:
        *destination = o.i.rd();
        return carry_out_special(o);
    case OP_SPECIAL2:
        *destination = o.i.rd();
        return carry_out_special2(o);
    case OP_SPECIAL3:
        *destination = o.i.rd();
        return carry_out_special3(o, destination);
    case OP_ADDI:
        return o.is_unless_overflow(
            __builtin_add_overflow(std::int32_t(rs), std::int32_t(immediate), &sum), sum);
    case OP_ADDIU:
        return o.is(rs + immediate);
    case OP_SLTI:
        return o.is(std::int32_t(rs) < std::int32_t(immediate));
    case OP_SLTIU:
        // Compares without sign, but after the extension: an immediate field of 0xffff stands for
        // 0xffffffff.
        return o.is(rs < immediate);
    case OP_ANDI:
        return o.is(rs & zero_extended);
    case OP_ORI:
        return o.is(rs | zero_extended);
    case OP_XORI:
        return o.is(rs ^ zero_extended);
    case OP_LUI:
        return o.is(immediate << 16);
    case OP_PREF:
        return outcome::no_result;
    // Jumps and branches end here or in the default of carry_out_special(), so a second one in the
    // delay slot is not followed.
    default:
        return outcome::illegal;
    }
}

using emulator = void(std::uint32_t, trapframe *, std::uint32_t);

/* Those that look after the program counter themselves. */
static emulator *emulator_of(mips_instruction i)
{
    // A null result means that the instruction is left to carry_out_instruction().
    switch (i.opcode()) {
    case OP_COP1:
        return mips_emul_fp;
    case OP_LWC1:
        return mips_emul_lwc1;
    case OP_LDC1:
        return mips_emul_ldc1;
    case OP_SWC1:
        return mips_emul_swc1;
    case OP_SDC1:
        return mips_emul_sdc1;
    case OP_LB:
        return mips_emul_lb;
    case OP_LH:
        return mips_emul_lh;
    case OP_LWL:
        return mips_emul_lwl;
    case OP_LW:
        return mips_emul_lw;
    case OP_LBU:
        return mips_emul_lbu;
    case OP_LHU:
        return mips_emul_lhu;
    case OP_LWR:
        return mips_emul_lwr;
    case OP_SB:
        return mips_emul_sb;
    case OP_SH:
        return mips_emul_sh;
    case OP_SWL:
        return mips_emul_swl;
    case OP_SW:
        return mips_emul_sw;
    case OP_SWR:
        return mips_emul_swr;
    case OP_SPECIAL3:
        // Just these two of the group have an emulator; bit fields and byte moves are done in
        // carry_out_special3().
        return i.function() == FN3_RDHWR || i.function() == FN3_LX ? mips_emul_special3 : nullptr;
    default:
        return nullptr;
    }
}

// Tries the emulators first, which get the same trap frame and cause and finish the whole work.
// Otherwise the instruction is computed from register values, and its outcome decides what happens
// to the destination and the program counter.
void mips_emul_branchdelayslot(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    const mips_instruction i = {instruction};
    unsigned destination;

    if (emulator *emulate = emulator_of(i)) {
        emulate(instruction, tf, cause);
        return;
    }
    operands o = {tf, i, register_value(tf, i.rs()), register_value(tf, i.rt()), 0};
    switch (carry_out_instruction(o, &destination)) {
    case outcome::result:
        // A nop comes this way too: it is a shift of register 0 by 0, and stores 0 in the slot of
        // register 0.
        tf->tf_regs[destination] = o.result;
        [[fallthrough]];
    case outcome::no_result:
        // Done last, after the instruction has had its effect; next_pc() gets the trap frame and
        // the cause to find where the thread goes on.
        tf->tf_regs[TF_PC] = next_pc(tf, cause);
        return;
    case outcome::illegal:
        // Neither the destination nor the program counter has been changed by this function at
        // this point.
        fpemul_sigill(instruction, tf, cause);
        return;
    case outcome::traps:
        /* Let the processor do it, for it will not get any further. */
        tf->tf_regs[TF_PC] += 4;
        return;
    }
}
