#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/routines.h"
#include "arch/mips/cpu/stubs.h"
#include "kern/cpu/info.h"
#include "kern/test/ktest.h"

/* No call in the kernel still goes through a stub, whatever the stub. */
KTEST(no_call_reaches_a_stub)
{
    unsigned calls = 0, direct = 0;

    for (const std::uint32_t *insn = kernel_text; insn < __stub_start; insn++) {
        std::uint32_t opcode = *insn >> 26;
        if (opcode != 2 && opcode != 3)
            continue;
        std::uint32_t target = (*insn << 6 >> 4) | MIPS_KSEG0_START;
        calls += target >= std::uint32_t(__stub_start) && target < std::uint32_t(__stub_end);
        direct += target == std::uint32_t(std_splvm);
    }
    KCHECK_EQ(calls, 0u);
    KCHECK(direct > 0);
}

KTEST(stub_still_works_through_a_pointer)
{
    int (*volatile raise)() = splvm;
    int before = curcpu()->ci_cpl;

    KCHECK(std::uint32_t(raise) >= std::uint32_t(__stub_start));
    KCHECK_EQ(raise(), before);
    KCHECK_EQ(curcpu()->ci_cpl, IPL_VM);
    splx(before);
}

KTEST(stubs_of_every_form_are_followed)
{
    static std::uint32_t table[2] = {0x80123456, 0};
    const std::uint32_t high = std::uint32_t(table) >> 16, low = std::uint32_t(table) & 0xffff;
    const std::uint32_t rounded = (std::uint32_t(table) + 0x8000) >> 16;

    struct {
        std::uint32_t insns[6];
        std::uint32_t target;
    } const stubs[] = {
        /* lui t9; lw t9, low(t9); jr t9 */
        {{0x3c190000 | rounded, 0x8f390000 | low, 0x03200008, 0}, table[0]},
        /* lui at; ori at, at; nop; lw t9, 0(at); jr t9 */
        {{0x3c010000 | high, 0x34210000 | low, 0, 0x8c390000, 0x03200008, 0}, table[0]},
        /* an empty slot */
        {{0x3c190000 | rounded, 0x8f390000 | (low + 4), 0x03200008, 0}, 0},
        /* jr t9, which nothing has set */
        {{0x03200008, 0}, 0},
        /* lui t9; jr t9, with a delay slot that does something */
        {{0x3c198000, 0x03200008, 0x24040001}, 0},
        /* addiu */
        {{0x24190000, 0x03200008, 0}, 0},
    };
    for (const auto &stub : stubs)
        KCHECK_EQ(mips_fixup_addr(stub.insns), stub.target);
}
