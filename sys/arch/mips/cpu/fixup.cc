/*
 * The boot-time call patcher: calls of stubs become calls of what the stubs jump to.
 *
 * Where a stub leads is found by executing its few instructions on a register file whose
 * known registers are tracked, so it does not matter how a stub is written.
 */
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/instruction.h"
#include "arch/mips/cpu/stubs.h"
#include "arch/mips/mmu/cache.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"

static constexpr bool MIPS_KSEG0_P(const void *address)
{
    return vaddr_t(address) >> 29 == MIPS_KSEG0_START >> 29;
}

enum gpr : std::uint32_t { R_A0 = 4, R_A3 = 7, R_SP = 29, R_RA = 31 };

static constexpr std::uint32_t COP0_DMT = 5;
static constexpr std::uint32_t COP0_OSCONTEXT = 22;

namespace
{
/* What is known of the registers while a stub is followed. */
class stub_state
{
public:
    explicit stub_state(const std::uint32_t *stub) : pc_(stub) {}

    /* Execute one instruction. Returns its name when it is none that stubs are made of. */
    const char *step();
    bool arrived() const { return arrived_; }
    std::uint32_t target() const { return target_; }
    const std::uint32_t *pc() const { return pc_; }

private:
    bool known(std::uint32_t r) const { return known_ >> r & 1; }
    void set(std::uint32_t r, std::uint32_t value)
    {
        value_[r] = value;
        known_ |= 1u << r;
    }
    const char *special(std::uint32_t insn);

    const std::uint32_t *pc_;
    std::uint32_t value_[32]{};
    std::uint32_t known_ = 1 | 0xfu << R_A0;
    std::uint32_t target_ = 0;
    bool arrived_ = false;
};
} // namespace

/* What may stand behind the jump: nothing, `move at, at` or an operation without effect here. */
static bool harmless_delay_slot(std::uint32_t insn)
{
    return insn == 0 || insn == 0x00200825 || (insn & 0xfff0003c) == 0x3c;
}

const char *stub_state::special(std::uint32_t insn)
{
    std::uint32_t rs = insn >> 21 & 31, rt = insn >> 16 & 31, rd = insn >> 11 & 31;

    switch (insn & 0x3f) {
    case FN_SLL:
        return rd == 0 ? nullptr : "NOP";
    case FN_JR:
    case FN_JALR:
        if (!known(rs))
            return "JR";
        if (!harmless_delay_slot(pc_[1]))
            return "delay slot";
        target_ = value_[rs];
        arrived_ = true;
        return nullptr;
    case FN_AND:
        if (!known(rs) || !known(rt))
            return "AND";
        set(rd, value_[rs] & value_[rt]);
        return nullptr;
    default:
        return "SPECIAL";
    }
}

const char *stub_state::step()
{
    std::uint32_t insn = *pc_;
    std::uint32_t rs = insn >> 21 & 31, rt = insn >> 16 & 31, rd = insn >> 11 & 31;
    std::uint32_t immediate = insn & 0xffff;
    const char *unexpected = nullptr;

    switch (insn >> 26) {
    case OP_SPECIAL:
        unexpected = special(insn);
        break;
    case OP_LUI:
        set(rt, immediate << 16);
        break;
    case OP_ORI:
        if (known(rs))
            set(rt, value_[rs] | immediate);
        else
            unexpected = "ORI";
        break;
    case OP_LW:
        if (known(rs))
            set(rt, *reinterpret_cast<std::uint32_t *>(value_[rs] + std::int16_t(immediate)));
        else
            unexpected = "LW";
        break;
    case OP_SW:
        if (rt != R_RA || rs != R_SP)
            unexpected = "SW";
        break;
    case OP_COP0:
        if (rs != COP0_DMT)
            unexpected = "COP0";
        else if (rd != COP0_OSCONTEXT)
            unexpected = "dmtc0 dst";
        else if (!known(rt))
            unexpected = "dmtc0 src";
        break;
    default:
        unexpected = "mips";
    }
    if (!unexpected)
        pc_++;
    return unexpected;
}

std::uint32_t mips_fixup_addr(const std::uint32_t *stub)
{
    stub_state state(stub);
    const char *unexpected = nullptr;

    for (int n = 0; n < 16 && !unexpected; n++) {
        unexpected = state.step();
        if (state.arrived())
            return state.target();
    }
    printf("%s: unexpected %s insn %#x at %p\n", "mips_fixup_addr",
           unexpected ? unexpected : "mips", *state.pc(), static_cast<const void *>(state.pc()));
    return 0;
}

/* J or JAL: one comparison, since every instruction of the kernel is looked at. */
static constexpr bool is_direct_jump(std::uint32_t insn)
{
    static_assert(OP_JAL == OP_J + 1 && OP_J % 2 == 0);
    return insn >> 27 == OP_J >> 1;
}

void mips_fixup_stubs(std::uint32_t *start, std::uint32_t *end)
{
    KASSERT(MIPS_KSEG0_P(start));
    KASSERT(MIPS_KSEG0_P(end));
    KASSERT_TEXT(MIPS_KSEG0_START == vaddr_t(start) >> 28 << 28,
                 "MIPS_KSEG0_START == (((intptr_t)start >> 28) << 28)");

    /* The stubs themselves stay. */
    if (end > __stub_start)
        end = const_cast<std::uint32_t *>(__stub_start);

    for (std::uint32_t *insnp = start; insnp < end; insnp++) {
        if (!is_direct_jump(*insnp))
            continue;

        std::uint32_t region = vaddr_t(insnp) & 0xf0000000;
        auto *target = reinterpret_cast<const std::uint32_t *>((*insnp << 6 >> 4) | region);
        if (target < __stub_start || target >= __stub_end)
            continue;

        std::uint32_t real_addr = mips_fixup_addr(target);
        if (!real_addr)
            continue;
        KASSERT_TEXT(real_addr >> 28 == vaddr_t(insnp) >> 28,
                     "(real_addr >> 28) == ((intptr_t)insnp >> 28)");
        *insnp = *insnp >> 26 << 26 | (real_addr << 4 >> 6);
    }

    vsize_t size = vaddr_t(end) - vaddr_t(start);
    if (size > mips_cache_info.mci_picache_size)
        mips_cache_ops.icache_sync_all();
    else
        mips_cache_ops.icache_sync_range(vaddr_t(start), size);
}
