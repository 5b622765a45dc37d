/*
 * What the interpreter can do. An instruction becomes one of these operations, or two;
 * operands are already looked up, sign-extended and sorted into a, b (read) and c (written).
 *
 * Plain operations touch nothing but registers and cannot fail. That is what allows the
 * decoder to run one of them before the branch in whose delay slot it stands.
 */
#pragma once

#include <cstdint>

/* clang-format off */
#define PLAIN_OPERATIONS(X)                                                  \
    X(nop) X(move) X(li)                                                     \
    X(addu) X(addiu) X(subu)                                                 \
    X(and_) X(or_) X(xor_) X(nor) X(andi) X(ori) X(xori)                     \
    X(slt) X(sltu) X(slti) X(sltiu)                                          \
    X(sll) X(srl) X(sra) X(sllv) X(srlv) X(srav) X(rotr) X(rotrv)            \
    X(movn) X(movz)                                                          \
    X(mult) X(multu) X(div) X(divu) X(mul) X(madd) X(maddu) X(msub) X(msubu) \
    X(clz) X(clo) X(ext) X(ins) X(seb) X(seh) X(wsbh)

#define CHECKED_OPERATIONS(X)                                                     \
    X(add) X(addi) X(sub)                                                         \
    X(tge) X(tgeu) X(tlt) X(tltu) X(teq) X(tne)                                   \
    X(lb) X(lbu) X(lh) X(lhu) X(lw) X(lwl) X(lwr) X(ll)                           \
    X(sb) X(sh) X(sw) X(swl) X(swr) X(sc)                                         \
    X(raise) X(unusable) X(need_dsp) X(privileged)                                \
    X(mfc0) X(mtc0) X(rdhwr) X(interrupts) X(tlb_access) X(cache) X(wait) X(eret) \
    X(fetch)

/* Ends of blocks. The `unless` forms skip the delay slot of a branch-likely. */
#define JUMP_OPERATIONS(X)                                                            \
    X(go_on) X(jump) X(call) X(jr) X(jalr)                                            \
    X(beq) X(bne) X(blez) X(bgtz) X(bltz) X(bgez)                                     \
    X(unless_eq) X(unless_ne) X(unless_lez) X(unless_gtz) X(unless_ltz) X(unless_gez) \
    X(far)

/* Put between the others on request: a debugger, the tracer, the profile. */
#define MARK_OPERATIONS(X)                      \
    X(breakpoint) X(watch_fetch) X(count_run)   \
    X(trace_call) X(trace_jump) X(trace_return)

/*
 * Operations with a second form, NAME_chained, whose operand a is what the operation before
 * them has just produced: it is still in a register of the host, so a chain of dependent
 * instructions does not wait for memory.
 */
#define CHAINED_OPERATIONS(X)                                     \
    X(move)                                                       \
    X(addu) X(addiu) X(subu)                                      \
    X(and_) X(or_) X(xor_) X(nor) X(andi) X(ori) X(xori)          \
    X(slt) X(sltu) X(slti) X(sltiu)                               \
    X(sll) X(srl) X(sra) X(sllv) X(srlv) X(srav) X(rotr) X(rotrv) \
    X(movn) X(movz) X(mul)                                        \
    X(clz) X(clo) X(ext) X(ins) X(seb) X(seh) X(wsbh)             \
    X(lb) X(lbu) X(lh) X(lhu) X(lw)                               \
    X(sb) X(sh) X(sw)                                             \
    X(jr) X(beq) X(bne) X(blez) X(bgtz) X(bltz) X(bgez)
/* clang-format on */

#define ALL_OPERATIONS(X)                                                                          \
    PLAIN_OPERATIONS(X) CHECKED_OPERATIONS(X) JUMP_OPERATIONS(X) MARK_OPERATIONS(X)

namespace board
{

enum class operation : std::uint8_t {
#define NAME(name) name,
    ALL_OPERATIONS(NAME)
#undef NAME
#define NAME(name) name##_chained,
        CHAINED_OPERATIONS(NAME)
#undef NAME
};

constexpr bool is_plain(operation o)
{
    return o < operation::add;
}

/* The chained form, or the operation itself when it has none. */
constexpr operation chained(operation o)
{
    switch (o) {
#define FORM(name)                                                                                 \
    case operation::name:                                                                          \
        return operation::name##_chained;
        CHAINED_OPERATIONS(FORM)
#undef FORM
    default:
        return o;
    }
}

/* Does it leave what it wrote to c for a chained operation? */
constexpr bool leaves_result(operation o)
{
    return o == operation::li || (chained(o) != o && o < operation::sb);
}

/* Can operands a and b be exchanged? */
constexpr bool is_symmetric(operation o)
{
    using enum operation;
    return o == addu || o == and_ || o == or_ || o == xor_ || o == nor || o == mul || o == beq ||
           o == bne;
}

/* The register file: the general registers, two for the interpreter, then LO/HI pairs. */
namespace reg
{
inline constexpr std::uint8_t zero = 0, link = 31;
inline constexpr std::uint8_t latch = 32;   /* a branch condition or target kept over the slot */
inline constexpr std::uint8_t operand = 33; /* an immediate operand without a form of its own */
inline constexpr std::uint8_t nowhere = 34; /* what instructions write to register 0 */
inline constexpr std::uint8_t dsp_control = 35;
inline constexpr std::uint8_t lo = 36, hi = 37; /* accumulators 1 to 3 follow in the same order */
inline constexpr unsigned count = 44;
} // namespace reg

} // namespace board
