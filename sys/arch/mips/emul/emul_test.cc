/*
 * Puts encoded instructions into a page that is mapped at a user address and has mips_emul_inst
 * carry them out as if they had trapped. The array and the user mapping are the same memory: the
 * tests write instructions and operands through the one, and the emulator reads and writes through
 * the other. What is checked are the registers in the frame, the words in the page and how far the
 * program counter has moved.
 */
#include "arch/mips/cpu/instruction.h"
#include "arch/mips/emul/emul.h"
#include "arch/mips/mmu/user_page.h"
#include "arch/mips/thread/fpu_dsp.h"
#include "arch/mips/trap/trap.h"
#include "kern/test/ktest.h"

/* Instructions that the simulated processor has itself, so that no program gets here with them. */

static constexpr vaddr_t UVA = 0x00400000;

alignas(PAGE_SIZE) static std::uint32_t page[PAGE_SIZE / 4];

static constexpr std::uint32_t encode(unsigned opcode, unsigned rs, unsigned rt, unsigned rest)
{
    return opcode << 26 | rs << 21 | rt << 16 | rest;
}

/* Carry out an instruction at the start of the page; true when the program would go on. */
static bool run(trapframe *tf, std::uint32_t instruction)
{
    // The operands of the tests that use this lie from word 16 on, clear of the instruction.
    page[0] = instruction;
    tf->tf_regs[TF_PC] = UVA;
    mips_emul_inst(0, T_RES_INST << 2, UVA, tf);
    return tf->tf_regs[TF_PC] == UVA + 4;
}

KTEST(a_store_succeeds_while_nothing_has_changed)
{
    constexpr unsigned A0 = TF_A0, V0 = TF_V0;
    constexpr std::uint32_t ll = encode(OP_LL, A0, V0, 64), sc = encode(OP_SC, A0, V0, 64);
    constexpr std::uint32_t elsewhere = encode(OP_SC, A0, V0, 68);
    user_page mapping(page, UVA);
    trapframe tf = {};
    volatile std::uint32_t &word = page[16];

    tf.tf_regs[A0] = UVA;
    word = 5;
    KCHECK(run(&tf, ll));
    KCHECK_EQ(tf.tf_regs[V0], 5);
    tf.tf_regs[V0] = 6;
    // Another address gives 0 and stores nothing, but leaves the LL in force for the next SC.
    KCHECK(run(&tf, elsewhere));
    KCHECK_EQ(tf.tf_regs[V0], 0);
    tf.tf_regs[V0] = 7;
    KCHECK(run(&tf, sc));
    KCHECK(tf.tf_regs[V0] == 1 && word == 7);

    KCHECK(run(&tf, sc)); /* once only */
    KCHECK(tf.tf_regs[V0] == 0 && word == 7);
    KCHECK(run(&tf, ll));
    // The LL has read 7, so the swap finds 8 and stores nothing.
    word = 8;
    KCHECK(run(&tf, sc));
    KCHECK(tf.tf_regs[V0] == 0 && word == 8);
}

KTEST(loads_at_the_sum_of_two_registers)
{
    // Halfwords are sign-extended, 0xf3f4 to 0xfffff3f4; the byte at 66 is not.
    static constexpr struct {
        unsigned kind, offset;
        std::uint32_t value;
    } cases[] = {{0, 64, 0x8182f3f4}, {4, 66, 0xfffff3f4}, {4, 64, 0xffff8182}, {6, 66, 0xf3}};
    user_page mapping(page, UVA);
    trapframe tf = {};

    page[16] = 0x8182f3f4;
    for (auto &c : cases) {
        tf.tf_regs[TF_A0] = UVA;
        tf.tf_regs[TF_A1] = c.offset;
        KCHECK(run(&tf, encode(OP_SPECIAL3, TF_A0, TF_A1, TF_V0 << 11 | c.kind << 6 | FN3_LX)));
        KCHECK_EQ(tf.tf_regs[TF_V0], c.value);
    }
}

/* One exception carries out many, but never more than a few, and none of another page. */
KTEST(rows_of_loads)
{
    constexpr int last = PAGE_SIZE / 4;
    user_page mapping(page, UVA);
    trapframe tf = {};

    const auto advance = [&](int index) {
        const vaddr_t pc = UVA + index * 4;
        tf.tf_regs[TF_PC] = pc;
        mips_emul_inst(0, T_COP_UNUSABLE << 2, pc, &tf);
        return int(tf.tf_regs[TF_PC] - pc) / 4;
    };
    tf.tf_regs[TF_A0] = UVA;
    for (int i = 0; i < 20; i++)
        page[100 + i] = encode(OP_LWC1, TF_A0, i, (100 + i) * 4);
    // A word without a floating-point opcode ends the second row after 8.
    page[120] = 0;
    KCHECK_EQ(advance(100), 12);
    KCHECK_EQ(advance(112), 8);
    for (int i = 0; i < 20; i++)
        KCHECK_EQ(fp_registers()[i], page[100 + i]);

    // Five loads up to the end of the page; a sixth would stand on the next one.
    for (int i = last - 5; i < last; i++)
        page[i] = page[100];
    KCHECK_EQ(advance(last - 5), 5);
    fpu_forget(curlwp);
}
