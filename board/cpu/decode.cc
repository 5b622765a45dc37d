/*
 * Turns one MIPS instruction word into zero or more operations for the interpreter, or describes
 * it as a branch. decode() treats the irregular opcodes itself and looks the rest up in tables of
 * patterns; decode_pattern() then places registers and immediate as the pattern's form demands.
 * Each operation goes into an op_list together with the address of its handler. chain() is a
 * separate pass over the collected list, since it compares neighbours. Branches go through
 * decode_branch(), which reports shape, operations and target but appends nothing; handed to
 * decode(), they come out as reserved instructions.
 */
#include "cpu/decode.h"

#include "cpu/core.h"

#include <iterator>
#include <utility>

namespace board
{

/* How an instruction word names its operands. */
enum class form : std::uint8_t {
    none,
    registers, /* rd = rs, rt */
    shift,     /* rd = rt, sa */
    variable,  /* rd = rt, rs */
    immediate, /* rt = rs, signed immediate */
    logical,   /* rt = rs, unsigned immediate */
    memory,    /* rt at an offset from rs; loads write rt, stores read it */
    trap,      /* rs, rt */
    trap_imm,  /* rs, signed immediate */
    multiply,  /* accumulator = rs, rt */
    code,      /* an exception that is the instruction's purpose */
    cop,       /* a coprocessor that is not there */
};

// What a table knows about one instruction. The number is the exception code for form::code and
// the coprocessor for form::cop; the other forms ignore it.
struct pattern {
    operation what = operation::raise;
    form how = form::none; /* with `raise`: a reserved instruction */
    std::uint8_t number = 0;
};

// Built at compile time from rows that name their code, so unlisted codes keep the default pattern
// and decode as reserved. A row with a code above 63 would not compile, and indexing masks its
// argument, so neither can reach outside the array.
struct pattern_table {
    pattern entries[64];

    struct row {
        unsigned code;
        pattern meaning;
    };
    template <std::size_t n>
    constexpr pattern_table(const row (&rows)[n]) : entries{}
    {
        for (const row &r : rows)
            entries[r.code] = r.meaning;
    }
    const pattern &operator[](unsigned code) const { return entries[code & 63]; }
};

using o = operation;

// Opcodes that decode() treats itself, such as 0x0f and 0x10, have no row here.
static constexpr pattern_table by_opcode({
    {0x08, {o::addi, form::immediate}},  {0x09, {o::addiu, form::immediate}},
    {0x0a, {o::slti, form::immediate}},  {0x0b, {o::sltiu, form::immediate}},
    {0x0c, {o::andi, form::logical}},    {0x0d, {o::ori, form::logical}},
    {0x0e, {o::xori, form::logical}},    {0x11, {o::unusable, form::cop, 1}},
    {0x12, {o::unusable, form::cop, 2}}, {0x13, {o::unusable, form::cop, 1}},
    {0x20, {o::lb, form::memory}},       {0x21, {o::lh, form::memory}},
    {0x22, {o::lwl, form::memory}},      {0x23, {o::lw, form::memory}},
    {0x24, {o::lbu, form::memory}},      {0x25, {o::lhu, form::memory}},
    {0x26, {o::lwr, form::memory}},      {0x28, {o::sb, form::memory}},
    {0x29, {o::sh, form::memory}},       {0x2a, {o::swl, form::memory}},
    {0x2b, {o::sw, form::memory}},       {0x2e, {o::swr, form::memory}},
    {0x30, {o::ll, form::memory}},       {0x31, {o::unusable, form::cop, 1}},
    {0x32, {o::unusable, form::cop, 2}}, {0x35, {o::unusable, form::cop, 1}},
    {0x36, {o::unusable, form::cop, 2}}, {0x38, {o::sc, form::memory}},
    {0x39, {o::unusable, form::cop, 1}}, {0x3a, {o::unusable, form::cop, 2}},
    {0x3d, {o::unusable, form::cop, 1}}, {0x3e, {o::unusable, form::cop, 2}},
});

static constexpr pattern_table by_function({
    {0x00, {o::sll, form::shift}},
    {0x01, {o::unusable, form::cop, 1}},
    {0x02, {o::srl, form::shift}},
    {0x03, {o::sra, form::shift}},
    {0x04, {o::sllv, form::variable}},
    {0x06, {o::srlv, form::variable}},
    {0x07, {o::srav, form::variable}},
    {0x0a, {o::movz, form::registers}},
    {0x0b, {o::movn, form::registers}},
    {0x0c, {o::raise, form::code, exc_syscall}},
    {0x0d, {o::raise, form::code, exc_breakpoint}},
    {0x18, {o::mult, form::multiply}},
    {0x19, {o::multu, form::multiply}},
    {0x1a, {o::div, form::multiply}},
    {0x1b, {o::divu, form::multiply}},
    {0x20, {o::add, form::registers}},
    {0x21, {o::addu, form::registers}},
    {0x22, {o::sub, form::registers}},
    {0x23, {o::subu, form::registers}},
    {0x24, {o::and_, form::registers}},
    {0x25, {o::or_, form::registers}},
    {0x26, {o::xor_, form::registers}},
    {0x27, {o::nor, form::registers}},
    {0x2a, {o::slt, form::registers}},
    {0x2b, {o::sltu, form::registers}},
    {0x30, {o::tge, form::trap}},
    {0x31, {o::tgeu, form::trap}},
    {0x32, {o::tlt, form::trap}},
    {0x33, {o::tltu, form::trap}},
    {0x34, {o::teq, form::trap}},
    {0x36, {o::tne, form::trap}},
});

static constexpr pattern_table by_function2({
    {0x00, {o::madd, form::multiply}},
    {0x01, {o::maddu, form::multiply}},
    {0x02, {o::mul, form::registers}},
    {0x04, {o::msub, form::multiply}},
    {0x05, {o::msubu, form::multiply}},
    {0x20, {o::clz, form::registers}},
    {0x21, {o::clo, form::registers}},
});

// Indexed by the rt field, which tells the instructions of opcode 1 apart.
static constexpr pattern_table by_condition({
    {0x08, {o::tge, form::trap_imm}},
    {0x09, {o::tgeu, form::trap_imm}},
    {0x0a, {o::tlt, form::trap_imm}},
    {0x0b, {o::tltu, form::trap_imm}},
    {0x0c, {o::teq, form::trap_imm}},
    {0x0e, {o::tne, form::trap_imm}},
});

/* Register 0 swallows what is written to it. */
static std::uint8_t written(unsigned n)
{
    // The spare slot matters for chaining too: if the result were named register 0, a following
    // read of register 0 would match it and take the discarded value instead of zero.
    return n ? n : reg::nowhere;
}

// Where operand a is the register that the operation just before wrote, the handler becomes the
// chained form, which takes the value from the interpreter's `last` instead of the register file.
// If only b matches and the operation is symmetric, the operands change places first: r6 + r4
// after a write of r4 becomes r4 + r6.
void op_list::chain()
{
    for (unsigned i = 1; i < size_; i++) {
        if (!leaves_result(kinds_[i - 1]))
            continue;
        op &o = ops_[i];
        const std::uint8_t result = ops_[i - 1].c;
        if (o.a != result && o.b == result && is_symmetric(kinds_[i]))
            std::swap(o.a, o.b);
        if (o.a == result)
            o.handler = handler_of(chained(kinds_[i]));
    }
}

static void decode_reserved(op_list &to)
{
    to.add(o::raise, 0, 0, reg::nowhere, exc_reserved);
}

static void decode_pattern(op_list &to, instruction i, pattern p, bool dsp)
{
    switch (p.how) {
    case form::none:
        return decode_reserved(to);
    case form::registers:
        // Without a destination a plain operation has no effect left and is dropped. The test is
        // not on rd alone, because an add into register 0 can still overflow.
        if (written(i.rd()) == reg::nowhere && is_plain(p.what))
            return;
        if (p.what == o::addu || p.what == o::or_) {
            if (i.rt() == 0)
                return to.add(o::move, i.rs(), 0, written(i.rd()));
            if (i.rs() == 0)
                return to.add(o::move, i.rt(), 0, written(i.rd()));
        }
        return to.add(p.what, i.rs(), i.rt(), written(i.rd()));
    case form::shift:
        // The immediate shifts do not use rs, which must be 0, except that 1 turns srl into rotr.
        if (i.rs() == 1 && p.what == o::srl)
            p.what = o::rotr;
        else if (i.rs())
            return decode_reserved(to);
        // The all-zero word, the usual nop, is an sll into register 0 and so adds nothing.
        if (i.rd())
            to.add(p.what, i.rt(), 0, i.rd(), i.sa());
        return;
    case form::variable:
        if (i.sa() == 1 && p.what == o::srlv)
            p.what = o::rotrv;
        else if (i.sa())
            return decode_reserved(to);
        // The value to be shifted goes first, as only operand a can come from the operation
        // before.
        return to.add(p.what, i.rt(), i.rs(), written(i.rd()));
    case form::immediate:
        // Register 0 plus a constant is the constant: a field of 0xffff gives li with 0xffffffff,
        // as offset() extends the sign. The ori case below gives 0x0000ffff.
        if (i.rs() == 0 && p.what == o::addiu)
            return to.add(o::li, 0, 0, written(i.rt()), i.offset());
        return to.add(p.what, i.rs(), 0, written(i.rt()), i.offset());
    case form::logical:
        if (i.rs() == 0 && p.what == o::ori)
            return to.add(o::li, 0, 0, written(i.rt()), i.word & 0xffff);
        return to.add(p.what, i.rs(), 0, written(i.rt()), i.word & 0xffff);
    case form::memory:
        // The range test depends on the order of the enumeration: the plain stores run from sb to
        // just before sc. They have no result, whereas sc reads rt as its value and then writes
        // its success there.
        return to.add(p.what, i.rs(), i.rt(),
                      p.what >= o::sb && p.what < o::sc ? reg::nowhere : written(i.rt()),
                      i.offset());
    case form::trap:
        return to.add(p.what, i.rs(), i.rt());
    case form::trap_imm:
        // The constant goes through the register reg::operand, so the same trap operations serve
        // both forms. One instruction thus becomes two operations with the same `at`.
        to.add(o::li, 0, 0, reg::operand, i.offset());
        return to.add(p.what, i.rs(), reg::operand);
    case form::multiply:
        /* The DSP extension's further accumulators stand where rd is otherwise 0. */
        if (i.rd() && (!dsp || i.rd() > 3 || p.what == o::div || p.what == o::divu))
            return decode_reserved(to);
        if (i.rd())
            to.add(o::need_dsp);
        // An accumulator is a pair of neighbouring registers, LO first, so number 2 starts at lo +
        // 4.
        return to.add(p.what, i.rs(), i.rt(), reg::lo + 2 * i.rd());
    case form::code:
    case form::cop:
        return to.add(p.what, 0, 0, reg::nowhere, p.number);
    }
}

/* mfhi, mthi, mflo, mtlo: bit 1 of the function tells LO, bit 0 the direction. */
static void decode_accumulator(op_list &to, instruction i, bool dsp)
{
    const bool from_register = i.function() & 1;
    // The accumulator's number stands in the field that names no general register: rd when it is
    // written, rs when it is read. An mflo with rs = 2 therefore reads lo + 4.
    const unsigned number = from_register ? i.rd() : i.rs();
    if (number > (dsp ? 3 : 0))
        return decode_reserved(to);
    if (number)
        to.add(o::need_dsp);
    const std::uint8_t half = (i.function() & 2 ? reg::lo : reg::hi) + 2 * number;
    if (from_register)
        to.add(o::move, i.rs(), 0, half);
    else
        to.add(o::move, half, 0, written(i.rd()));
}

/* The parts of the DSP control register that rddsp and wrdsp choose by a bit each. */
static std::uint32_t dsp_fields(unsigned chosen)
{
    static constexpr std::uint32_t fields[] = {0x3f, 0x1f80, 0x2000, 0xff0000, 0x0f000000, 0x4000};
    std::uint32_t mask = 0;
    // Bit i adds fields[i]: a choice of 5 gives 0x3f | 0x2000 = 0x203f.
    for (unsigned i = 0; i < std::size(fields); i++)
        mask |= chosen >> i & 1 ? fields[i] : 0;
    return mask;
}

static void decode_special3(op_list &to, instruction i, bool dsp)
{
    const unsigned low = i.sa(), high = i.rd();
    switch (i.function()) {
    case 0x00: /* ext */
        // rd holds the width less one: 7 gives the mask 0xffffffff >> 24 = 0xff, applied after the
        // shift right by sa.
        return to.add(o::ext, i.rs(), low, written(i.rt()), 0xffffffffu >> (31 - high));
    case 0x04: /* ins */
        // For ins, rd is the field's highest bit. If it lay below the lowest, the shift count in
        // the mask would exceed 31.
        if (high < low)
            return decode_reserved(to);
        // Bits 8 to 15 give 0xffffffff >> 24 << 8 = 0xff00; the other bits of rt are kept.
        return to.add(o::ins, i.rs(), low, written(i.rt()),
                      0xffffffffu >> (31 - (high - low)) << low);
    case 0x20:
        switch (i.sa()) {
        case 0x02:
            return to.add(o::wsbh, i.rt(), 0, written(i.rd()));
        case 0x10:
            return to.add(o::seb, i.rt(), 0, written(i.rd()));
        case 0x18:
            return to.add(o::seh, i.rt(), 0, written(i.rd()));
        }
        return decode_reserved(to);
    case 0x3b:
        return to.add(o::rdhwr, 0, 0, written(i.rt()), i.rd());
    case 0x38:
        if (!dsp)
            return decode_reserved(to);
        to.add(o::need_dsp);
        if (i.sa() == 0x12) /* rddsp */
            return to.add(o::andi, reg::dsp_control, 0, written(i.rd()),
                          dsp_fields(i.word >> 16 & 63));
        if (i.sa() == 0x13) /* wrdsp */
            return to.add(o::ins, i.rs(), 0, reg::dsp_control, dsp_fields(i.word >> 11 & 63));
        return decode_reserved(to);
    }
    /* The extension's arithmetic is not there, but a kernel sees it only once it is enabled. */
    static constexpr std::uint64_t arithmetic = 0x0003'0000'010f'1400;
    // Bit n stands for function n. In this set, the DSP exception comes first while status::mx is
    // clear; once it is set, the reserved instruction is reached.
    if (dsp && (arithmetic >> i.function() & 1))
        to.add(o::need_dsp);
    decode_reserved(to);
}

static void decode_cp0(op_list &to, instruction i)
{
    // This goes first, so that user mode without cu0 gets "coprocessor unusable" even for
    // encodings that are reserved below.
    to.add(o::privileged);
    const unsigned select = i.word & 7;
    switch (i.rs()) {
    case 0x00:
        return to.add(o::mfc0, 0, i.rd(), written(i.rt()), select);
    case 0x04:
        return to.add(o::mtc0, i.rt(), i.rd(), reg::nowhere, select);
    case 0x0a: /* rdpgpr, wrpgpr: there is one register set */
    case 0x0e:
        return to.add(o::move, i.rt(), 0, written(i.rd()));
    case 0x0b: /* di, ei */
        if (i.rd() != 12)
            break;
        // Bit 5 is 1 for ei and 0 for di, and becomes the new interrupt enable bit.
        return to.add(o::interrupts, 0, 0, written(i.rt()), i.word >> 5 & 1);
    }
    if (i.rs() < 0x10)
        return decode_reserved(to);
    switch (i.function()) {
    case 0x01:
    case 0x02:
    case 0x06:
    case 0x08:
        return to.add(o::tlb_access, 0, 0, reg::nowhere, i.function());
    case 0x18:
        return to.add(o::eret);
    case 0x20:
        return to.add(o::wait);
    }
    decode_reserved(to);
}

void decode(op_list &to, instruction i, bool dsp)
{
    switch (i.opcode()) {
    case 0x00:
        if (i.function() >= 0x10 && i.function() <= 0x13)
            return decode_accumulator(to, i, dsp);
        if (i.function() == 0x0f) /* sync */
            return;
        return decode_pattern(to, i, by_function[i.function()], dsp);
    case 0x01:
        if (i.rt() == 0x1f) { /* synci */
            // cache_synci is 32, more than the 5-bit rt of a cache instruction can hold, so both
            // can share one operation. Unlike cache, synci gets no privilege check.
            to.add(o::cache, i.rs(), cache_synci, reg::nowhere, i.offset());
            return;
        }
        return decode_pattern(to, i, by_condition[i.rt()], dsp);
    case 0x0f: /* lui */
        if (i.rt())
            to.add(o::li, 0, 0, i.rt(), i.word << 16);
        return;
    case 0x10:
        return decode_cp0(to, i);
    case 0x1c:
        return decode_pattern(to, i, by_function2[i.function()], dsp);
    case 0x1f:
        return decode_special3(to, i, dsp);
    case 0x2f:
        to.add(o::privileged);
        return to.add(o::cache, i.rs(), i.rt(), reg::nowhere, i.offset());
    case 0x33: /* pref */
        return;
    }
    decode_pattern(to, i, by_opcode[i.opcode()], dsp);
}

branch decode_branch(instruction i, std::uint32_t pc)
{
    using shape = branch::shape;
    static constexpr operation conditions[] = {o::beq, o::bne, o::blez, o::bgtz};
    static constexpr operation likely[] = {o::unless_eq, o::unless_ne, o::unless_lez,
                                           o::unless_gtz};
    // Counted in words from the delay slot, modulo 2^32: at 0x1000 a field of 0xffff gives 0x1004
    // - 4 = 0x1000, a branch to itself.
    const std::uint32_t near = pc + 4 + (i.offset() << 2);
    const unsigned code = i.opcode();

    if (code == 0 && (i.function() & ~1u) == 8)
        return {shape::by_register,
                i.function() == 8 ? o::jr : o::jalr,
                o::nop,
                i.rs(),
                0,
                i.function() == 8 ? reg::zero : i.rd(),
                0};
    // The upper four bits come from the delay slot's address, not the jump's: word 0x0c000040 at
    // 0x80000000 leads to 0x80000100, but a jump in the last word of a 256 MB region lands in the
    // next region.
    if (code == 2 || code == 3)
        return {shape::absolute,
                o::jump,
                o::nop,
                0,
                0,
                code == 3 ? reg::link : reg::zero,
                ((pc + 4) & 0xf0000000) | (i.word << 2 & 0x0fffffff)};
    // In rt, bit 0 chooses >= 0 over < 0, bit 1 the likely form and bit 4 the link. Values with
    // bit 2 or 3 set are no branches.
    if (code == 1 && (i.rt() & 0x0c) == 0) {
        const bool above = i.rt() & 1;
        const std::uint8_t link = i.rt() & 0x10 ? reg::link : reg::zero;
        // Register 0 is >= 0 at all times, so the branch is a plain jump. Its likely form needs no
        // `unless`, as a taken branch runs its delay slot anyway.
        if (i.rs() == 0 && above)
            return {shape::absolute, o::jump, o::nop, 0, 0, link, near};
        return {shape::conditional,
                above ? o::bgez : o::bltz,
                !(i.rt() & 2) ? o::nop
                : above       ? o::unless_gez
                              : o::unless_ltz,
                i.rs(),
                0,
                link,
                near};
    }
    // Matches 4 to 7 and 0x14 to 0x17: the low two bits pick the condition, 0x10 the likely form.
    // 0x15 becomes bne with unless_ne.
    if ((code & ~0x13u) == 4) {
        if (code == 4 && i.rs() == i.rt())
            return {shape::absolute, o::jump, o::nop, 0, 0, reg::zero, near};
        return {shape::conditional,
                conditions[code & 3],
                code & 0x10 ? likely[code & 3] : o::nop,
                i.rs(),
                i.rt(),
                reg::zero,
                near};
    }
    return {};
}

} // namespace board
