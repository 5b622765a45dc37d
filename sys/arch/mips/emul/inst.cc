/*
 * Finds out which instruction has trapped and hands it to the function that carries it out.
 * mips_emul_inst reads the word and separates floating point, which goes to emulate_floating, from
 * the rest, which goes through the switch in emulate_other. After a floating-point instruction it
 * stays in the same exception for those that follow, and learns from the program counter in the
 * frame whether the last one succeeded. LL and SC work together through llstate, a single record
 * for all threads.
 */
#include "arch/mips/cpu/instruction.h"
#include "arch/mips/emul/emul.h"
#include "arch/mips/thread/fpu_dsp.h"
#include "arch/mips/trap/copy.h"
#include "arch/mips/trap/trap.h"
#include "kern/cpu/pcu.h"

/* What the last LL has read. Storing succeeds as long as it is still there. */
static constinit struct {
    // An LL of any thread replaces the record, so the SC of the thread before it then fails.
    lwp *owner; /* null: nobody */
    vaddr_t address;
    std::uint32_t value;
} llstate = {};

static void mips_emul_ll(mips_instruction i, trapframe *tf, std::uint32_t cause)
{
    // The branch in front may test the very register that is loaded, so its target is taken first.
    const vaddr_t address = effective_address(tf, i), next = next_pc(tf, cause);
    std::uint32_t value;

    if (!check_address(tf, cause, T_ADDR_ERR_LD, address, 4))
        return;
    if (_ufetch_32(user_ptr<const std::uint32_t>(address), &value)) {
        send_address_fault(tf, cause, T_TLB_LD_MISS, address);
        return;
    }
    // Only a load that has succeeded is recorded; a fault leaves the earlier record as it was.
    llstate = {curlwp, address, value};
    tf->tf_regs[i.rt()] = value;
    tf->tf_regs[TF_PC] = next;
}

static void mips_emul_sc(mips_instruction i, trapframe *tf, std::uint32_t cause)
{
    const vaddr_t address = effective_address(tf, i), next = next_pc(tf, cause);
    bool stored = false;

    if (!check_address(tf, cause, T_ADDR_ERR_LD, address, 4))
        return;
    // Without a matching LL, memory is not touched and the register gets 0.
    if (llstate.owner == curlwp && llstate.address == address) {
        const std::uint32_t wanted = register_value(tf, i.rt()), expected = llstate.value;
        std::uint32_t found;
        // Given up before the swap, so that one LL serves one SC even if the swap faults.
        llstate.owner = nullptr;
        if (__ucas_32(user_ptr<std::uint32_t>(address), expected, wanted, &found)) {
            send_address_fault(tf, cause, T_TLB_ST_MISS, address);
            return;
        }
        // The swap hands back what it has found; it has stored only if that is the value LL read.
        stored = found == expected;
    }
    tf->tf_regs[i.rt()] = stored;
    tf->tf_regs[TF_PC] = next;
}

void mips_emul_special(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    // Kept for the signal, which needs the place of the instruction after the program counter has
    // moved.
    const vaddr_t pc = tf->tf_regs[TF_PC];

    /* Also after an illegal one: its signal is the only notice of it. */
    tf->tf_regs[TF_PC] = next_pc(tf, cause);
    if (mips_instruction{instruction}.function() != FN_SYNC)
        send_illegal_instruction(tf, cause, pc);
}

/* LWX, LHX and LBUX: the address is the sum of two registers. */
static void load_indexed(mips_instruction i, trapframe *tf, std::uint32_t cause)
{
    const vaddr_t address = register_value(tf, i.rs()) + register_value(tf, i.rt());
    // Before rd is written, for the branch may depend on it.
    const vaddr_t next = next_pc(tf, cause);
    std::uint32_t value = 0;
    std::uint16_t half = 0;
    std::uint8_t byte = 0;
    int error;

    switch (i.sa()) {
    case 0:
        if (!check_address(tf, cause, T_ADDR_ERR_LD, address, 4))
            return;
        error = _ufetch_32(user_ptr<const std::uint32_t>(address), &value);
        break;
    case 4:
        if (!check_address(tf, cause, T_ADDR_ERR_LD, address, 2))
            return;
        error = _ufetch_16(user_ptr<const std::uint16_t>(address), &half);
        // By way of a signed type, so that the upper half is filled with the sign; the byte below
        // is filled with zeros.
        value = std::int16_t(half);
        break;
    case 6:
        if (!check_address(tf, cause, T_ADDR_ERR_LD, address, 1))
            return;
        error = _ufetch_8(user_ptr<const std::uint8_t>(address), &byte);
        value = byte;
        break;
    default:
        send_illegal_instruction(tf, cause, tf->tf_regs[TF_PC]);
        return;
    }
    if (error) {
        send_address_fault(tf, cause, T_TLB_LD_MISS, address);
        return;
    }
    tf->tf_regs[i.rd()] = value;
    tf->tf_regs[TF_PC] = next;
}

void mips_emul_special3(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    const mips_instruction i = {instruction};

    // The thread pointer is the one hardware register that can be read here; another number is
    // illegal.
    if (i.function() == FN3_RDHWR && i.rd() == HWR_THREAD_POINTER) {
        const vaddr_t next = next_pc(tf, cause);
        tf->tf_regs[i.rt()] = vaddr_t(curlwp->l_private);
        tf->tf_regs[TF_PC] = next;
    } else if (i.function() == FN3_LX) {
        load_indexed(i, tf, cause);
    } else {
        send_illegal_instruction(tf, cause, tf->tf_regs[TF_PC]);
    }
}

/* Floating point, loads and stores included; nothing else has these numbers. */
static bool is_floating(mips_instruction i)
{
    const unsigned opcode = i.opcode();
    // The opcodes of the four loads and stores, 0x31, 0x35, 0x39 and 0x3d, differ only in bits 2
    // and 3. The mask drops these, and 0x31 is what is left.
    return opcode == OP_COP1 || (opcode & 0x33) == (OP_LWC1 & OP_LDC1 & OP_SWC1 & OP_SDC1);
}

// The last branch takes whatever remains for SWC1, so is_floating must have been true.
static inline void emulate_floating(mips_instruction i, trapframe *tf, std::uint32_t cause)
{
    const unsigned opcode = i.opcode();

    if (opcode == OP_COP1)
        mips_emul_fp(i.word, tf, cause);
    else if (opcode == OP_LDC1)
        mips_emul_ldc1(i.word, tf, cause);
    else if (opcode == OP_SDC1)
        mips_emul_sdc1(i.word, tf, cause);
    else if (opcode == OP_LWC1)
        mips_emul_lwc1(i.word, tf, cause);
    else
        mips_emul_swc1(i.word, tf, cause);
}

/* The instruction that the program goes on to after the one at `pc`, if it is of this kind, too. */
static inline bool next_is_floating(const trapframe *tf, vaddr_t pc, mips_instruction *i)
{
    const vaddr_t next = tf->tf_regs[TF_PC];

    // An unmoved program counter means that a signal was sent. The fetch below gives no error to
    // look at, so it keeps to the page from which an instruction has just been read.
    if (next == pc || trunc_page(next) != trunc_page(pc))
        return false;
    i->word = mips_ufetch32(next);
    return is_floating(*i);
}

/*
 * They come in rows, and half of the work is to get here: as long as there is another one on the
 * same page, it is carried out at once.
 */
static constexpr int LONGEST_RUN = 12;

// The cause is 0 because these are reached by the program counter itself and do not stand behind a
// branch. With the one that mips_emul_inst has done, 11 more make 12.
[[gnu::noinline]] static void emulate_run(mips_instruction i, trapframe *tf)
{
    vaddr_t pc;
    int left = LONGEST_RUN - 1;

    do {
        // Taken before the instruction moves it, for next_is_floating to compare.
        pc = tf->tf_regs[TF_PC];
        emulate_floating(i, tf, 0);
    } while (--left > 0 && next_is_floating(tf, pc, &i));
}

[[gnu::noinline]] static void emulate_other(mips_instruction i, trapframe *tf, std::uint32_t cause)
{
    switch (i.opcode()) {
    case OP_SPECIAL:
        mips_emul_special(i.word, tf, cause);
        return;
    case OP_SPECIAL3:
        mips_emul_special3(i.word, tf, cause);
        return;
    case OP_LL:
        mips_emul_ll(i, tf, cause);
        return;
    case OP_SC:
        mips_emul_sc(i, tf, cause);
        return;
    default:
        send_illegal_instruction(tf, cause, tf->tf_regs[TF_PC]);
        return;
    }
}

void mips_emul_inst(std::uint32_t, std::uint32_t cause, vaddr_t pc, trapframe *tf)
{
    // Behind a branch, `pc` is that of the branch and the instruction is the next word.
    mips_instruction i = {mips_ufetch32(cause & CAUSE_BD ? pc + 4 : pc)};

    if (!is_floating(i)) {
        emulate_other(i, tf, cause);
        return;
    }
    /* From now on the thread has floating-point registers. */
    if (!pcu_valid_p(&mips_fpu_ops, curlwp))
        fpu_load();
    emulate_floating(i, tf, cause);
    if (next_is_floating(tf, pc, &i))
        emulate_run(i, tf);
}
