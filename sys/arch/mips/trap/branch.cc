#include "arch/mips/trap/branch.h"
#include "arch/mips/cpu/instruction.h"
#include "arch/mips/fpu/arithmetic.h"
#include "arch/mips/trap/copy.h"

vaddr_t mips_emul_branch(const trapframe *tf, vaddr_t pc, std::uint32_t fcsr)
{
    return mips_branch_target(tf, pc, mips_ufetch32(pc), fcsr);
}

vaddr_t mips_branch_target(const trapframe *tf, vaddr_t pc, std::uint32_t word, std::uint32_t fcsr)
{
    const std::uint32_t rs_field = word >> 21 & 31, rt_field = word >> 16 & 31;
    const auto rs = rs_field ? std::int32_t(tf->tf_regs[rs_field]) : 0;
    const auto rt = rt_field ? std::int32_t(tf->tf_regs[rt_field]) : 0;
    bool taken;

    switch (word >> 26) {
    case OP_SPECIAL:
        if ((word & 63) == FN_JR || (word & 63) == FN_JALR)
            return rs;
        return pc + 4;
    case OP_J:
    case OP_JAL:
        return ((pc + 4) & 0xf0000000) | (word & 0x3ffffff) << 2;
    case OP_REGIMM:
        if (rt_field & 0xc) /* traps and others; branches are 0 to 3 and 16 to 19 */
            return pc + 4;
        taken = rt_field & 1 ? rs >= 0 : rs < 0;
        break;
    case OP_BEQ:
    case OP_BEQL:
        taken = rs == rt;
        break;
    case OP_BNE:
    case OP_BNEL:
        taken = rs != rt;
        break;
    case OP_BLEZ:
    case OP_BLEZL:
        taken = rs <= 0;
        break;
    case OP_BGTZ:
    case OP_BGTZL:
        taken = rs > 0;
        break;
    case OP_COP1:
        if ((rs_field & 0x1b) != 8)
            return pc + 4;
        taken = ((fcsr & FCSR_CONDITION) != 0) == (rt_field & 1);
        break;
    default:
        return pc + 4;
    }
    return taken ? pc + 4 + std::int16_t(word) * 4 : pc + 8;
}
