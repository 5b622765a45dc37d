/* The instructions of coprocessor 1, but for loads and stores. */
#include "arch/mips/emul/emul.h"
#include "arch/mips/fpu/arithmetic.h"
#include "arch/mips/trap/copy.h"
#include <type_traits>

/* The field that says what the operands are, or that there is no arithmetic. */
enum : unsigned {
    MFC1 = 0,
    CFC1 = 2,
    MTC1 = 4,
    CTC1 = 6,
    BC1 = 8,
    SINGLE = 16,
    DOUBLE = 17,
    WORD = 20,
};

enum : unsigned {
    FN1_ADD = 0,
    FN1_SUB = 1,
    FN1_MUL = 2,
    FN1_DIV = 3,
    FN1_SQRT = 4,
    FN1_ABS = 5,
    FN1_MOV = 6,
    FN1_NEG = 7,
    // These four must stay in the order of the rounding modes, since fpu_compute subtracts the
    // first of them to get the mode.
    FN1_ROUND_W = 12,
    FN1_TRUNC_W = 13,
    FN1_CEIL_W = 14,
    FN1_FLOOR_W = 15,
    FN1_CVT_S = 32,
    FN1_CVT_D = 33,
    FN1_CVT_W = 36,
    FN1_COMPARE = 48, /* and all above */
};

// Only done moves the program on to its next instruction; refuse_instruction makes a signal of the
// other two.
enum class outcome { done, illegal, trapped };

namespace
{
/* An instruction with the registers that it works on. */
struct fp_operation {
    mips_instruction i;
    // The live registers with the status word among them, so a write through a const fp_operation
    // takes effect at once.
    std::uint32_t *f;

    unsigned ft() const { return i.rt(); }
    unsigned fs() const { return i.rd(); }
    unsigned fd() const { return i.sa(); }
    std::uint32_t &fcsr() const { return f[FP_STATUS]; }

    /* A double is in two registers, whichever of them is named. */
    template <class Bits>
    Bits get(unsigned number) const
    {
        // The odd register holds the upper half. Naming 2 or 3 gives the same number: f[3] shifted
        // up by 32, with f[2] below it.
        if constexpr (sizeof(Bits) == 8)
            return std::uint64_t{f[number | 1]} << 32 | f[number & ~1];
        else
            return f[number];
    }

    template <class Bits>
    void set(unsigned number, Bits value) const
    {
        if constexpr (sizeof(Bits) == 8) {
            f[number | 1] = value >> 32;
            f[number & ~1] = value;
        } else {
            f[number] = value;
        }
    }

    /* What was invalid or a division by zero has no result, if the program wants to hear of it. */
    template <class Bits>
    outcome result_is(Bits value) const
    {
        // The arithmetic ran as this call's argument, so its causes already stand in the status
        // word.
        if (!fp_trapped(fcsr())) {
            set(fd(), value);
            return outcome::done;
        }
        // Overflow, underflow and inexact leave a result even when trapped, so fd is written and
        // the signal still follows. After a division by zero fd keeps its old value.
        if ((fcsr() >> FCSR_CAUSE_SHIFT & (FP_INVALID | FP_DIVISION)) == 0)
            set(fd(), value);
        return outcome::trapped;
    }

    /* Integers have none in any such case. */
    outcome word_is(std::int32_t value) const
    {
        if (fp_trapped(fcsr()))
            return outcome::trapped;
        f[fd()] = value;
        return outcome::done;
    }

    outcome condition_is(bool value) const
    {
        fcsr() = value ? fcsr() | FCSR_CONDITION : fcsr() & ~FCSR_CONDITION;
        return fp_trapped(fcsr()) ? outcome::trapped : outcome::done;
    }

    /* Without any arithmetic the status word stays as it was, but for a signalling NaN. */
    template <class Bits>
    outcome move(Bits (*changed)(std::uint32_t &, Bits)) const
    {
        // A copy without the old causes, so that any cause found in it afterwards was raised by
        // this instruction.
        std::uint32_t status = fcsr() & ~FCSR_CAUSES;
        const Bits value = changed(status, get<Bits>(fs()));

        if (status & FCSR_CAUSES) {
            // result_is judges by the real status word, so the copy has to be stored first.
            fcsr() = status;
            return result_is(value);
        }
        set(fd(), value); /* an earlier instruction's causes are none of this one's */
        return outcome::done;
    }
};
} // namespace

template <class Bits>
[[gnu::noinline]] static outcome fpu_compute(mips_instruction i, std::uint32_t *f)
{
    const fp_operation o = {i, f};
    const unsigned function = i.function();
    const Bits a = o.get<Bits>(o.fs());
    std::uint32_t &fcsr = o.fcsr();

    // The operations only add causes. Left-over ones would make fp_trapped blame this instruction
    // for an earlier one's exception.
    if (function < FN1_ABS || function > FN1_NEG)
        fcsr &= ~FCSR_CAUSES;
    switch (function) {
    case FN1_ABS:
        return o.move<Bits>(fp_absolute);
    case FN1_MOV:
        return o.move<Bits>(fp_copy);
    case FN1_NEG:
        return o.move<Bits>(fp_negate);
    case FN1_ADD:
        return o.result_is(fp_add(fcsr, a, o.get<Bits>(o.ft())));
    case FN1_SUB:
        return o.result_is(fp_subtract(fcsr, a, o.get<Bits>(o.ft())));
    case FN1_MUL:
        return o.result_is(fp_multiply(fcsr, a, o.get<Bits>(o.ft())));
    case FN1_DIV:
        return o.result_is(fp_divide(fcsr, a, o.get<Bits>(o.ft())));
    case FN1_SQRT:
        return o.result_is(fp_square_root(fcsr, a));
    case FN1_ROUND_W:
    case FN1_TRUNC_W:
    case FN1_CEIL_W:
    case FN1_FLOOR_W:
        // The mode comes from the instruction, not from the status word: FN1_CEIL_W gives 14 - 12
        // = 2, UPWARD.
        return o.word_is(fp_to_word(fcsr, a, function - FN1_ROUND_W));
    case FN1_CVT_W:
        return o.word_is(fp_to_word(fcsr, a, fcsr & FCSR_RM));
    case FN1_CVT_S:
        // The type of the result, not Bits, tells result_is how many registers to write: one here,
        // a pair for FN1_CVT_D. Converting a format to itself is illegal.
        if constexpr (sizeof(Bits) == 8)
            return o.result_is(fp_to_single(fcsr, a));
        return outcome::illegal;
    case FN1_CVT_D:
        if constexpr (sizeof(Bits) == 4)
            return o.result_is(fp_to_double(fcsr, a));
        return outcome::illegal;
    default:
        if (function < FN1_COMPARE)
            return outcome::illegal;
        // What is left is the condition as fp_compare takes it: function 60 gives 12, which is
        // less (4) with NaNs invalid (8).
        return o.condition_is(fp_compare(fcsr, a, o.get<Bits>(o.ft()), function - FN1_COMPARE));
    }
}

[[gnu::noinline]] static outcome convert_word(mips_instruction i, std::uint32_t *f)
{
    const fp_operation o = {i, f};
    const auto word = std::int32_t(o.f[o.fs()]);
    std::uint32_t &fcsr = o.fcsr();

    fcsr &= ~FCSR_CAUSES;
    switch (o.i.function()) {
    case FN1_CVT_S:
        // This may be inexact, as a single has 24 significant bits and 16777217 needs 25. A double
        // holds any word exactly.
        return o.result_is(fp_from_word<std::uint32_t>(fcsr, word));
    case FN1_CVT_D:
        return o.result_is(fp_from_word<std::uint64_t>(fcsr, word));
    default:
        return outcome::illegal;
    }
}

/* A branch: its condition field says on what and, for likely ones, that the slot goes unused. */
[[gnu::noinline]] static void fpu_branch(mips_instruction i, trapframe *tf, std::uint32_t cause)
{
    const bool condition = fp_registers()[FP_STATUS] & FCSR_CONDITION;
    const vaddr_t pc = tf->tf_regs[TF_PC];
    // Bit 0 is the value of the condition that takes the branch, bit 1 marks a likely one: 2
    // branches when the condition is false, and is likely.
    const bool taken = condition == (i.rt() & 1), likely = i.rt() & 2;

    // A taken branch in another branch's delay slot is refused too, as the program would then have
    // two targets.
    if (i.rt() > 3 || (taken && (cause & CAUSE_BD))) {
        fpemul_sigill(i.word, tf, cause);
        return;
    }
    if (cause & CAUSE_BD) {
        // This branch is not taken, so the one whose slot it stands in decides where to go on.
        tf->tf_regs[TF_PC] = next_pc(tf, cause);
    } else if (!taken) {
        // An ordinary branch goes on with its slot as the next instruction, a likely one skips it:
        // from 0x1000 to 0x1004 or to 0x1008.
        tf->tf_regs[TF_PC] = likely ? pc + 8 : pc + 4;
    } else if (const std::uint32_t slot = mips_ufetch32(pc + 4); slot == 0) {
        // A zero word is a nop, so there is nothing to run before the jump. The offset counts
        // instructions from the slot: 3 at pc 0x1000 leads to 0x1010.
        tf->tf_regs[TF_PC] = pc + 4 + i.immediate() * 4;
    } else {
        // The slot has to run before the target is reached. The PC still names the branch, as
        // after an exception in a delay slot, and CAUSE_BD says so. An unreadable slot comes as
        // all ones, not zero, and so ends up here too.
        mips_emul_branchdelayslot(slot, tf, cause | CAUSE_BD);
    }
}

[[gnu::noinline]] static void refuse_instruction(outcome why, std::uint32_t instruction,
                                                 trapframe *tf, std::uint32_t cause)
{
    if (why == outcome::trapped)
        fpemul_sigfpe(instruction, tf, cause, fp_registers()[FP_STATUS]);
    else
        fpemul_sigill(instruction, tf, cause);
}

void mips_emul_fp(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    const mips_instruction i = {instruction};
    std::uint32_t *f = fp_registers();
    const unsigned fs = i.rd();
    // Worked out before the instruction runs, because MFC1 or CFC1 in a delay slot may overwrite a
    // register that the branch before it reads.
    const vaddr_t next = i.rs() == BC1 ? 0 : next_pc(tf, cause);
    outcome end = outcome::done;

    switch (i.rs()) {
    case DOUBLE:
        end = fpu_compute<std::uint64_t>(i, f);
        break;
    case SINGLE:
        end = fpu_compute<std::uint32_t>(i, f);
        break;
    case WORD:
        end = convert_word(i, f);
        break;
    case MFC1:
        tf->tf_regs[i.rt()] = f[fs];
        break;
    case MTC1:
        f[fs] = register_value(tf, i.rt());
        break;
    case CFC1:
        // Of the control registers only 31 is kept; the others read as zero, and CTC1 drops what
        // is written to them.
        tf->tf_regs[i.rt()] = fs == 31 ? f[FP_STATUS] : 0;
        break;
    case CTC1:
        if (fs == 31)
            f[FP_STATUS] = register_value(tf, i.rt());
        break;
    case BC1:
        fpu_branch(i, tf, cause);
        // fpu_branch has set the PC or raised a signal itself; going on below would overwrite the
        // PC with the zero in next.
        return;
    default:
        end = outcome::illegal;
        break;
    }

    if (end == outcome::done)
        tf->tf_regs[TF_PC] = next;
    else
        refuse_instruction(end, instruction, tf, cause);
}
