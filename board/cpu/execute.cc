/*
 * The interpreter. Every operation ends by jumping straight to the next one's code, so the
 * host predicts each of these jumps on its own, and no call is made while code stays with
 * registers and RAM.
 */
#include "cpu/core.h"

#include <bit>
#include <cstring>
#include <utility>

namespace board
{

// Guest memory is big-endian, so the bytes 12 34 56 78 must read as 0x12345678 on a little-endian
// host. memcpy puts no demand on host alignment. With a signed T, the caller's conversion to 32
// bits extends the sign.
template <typename T>
static inline T from_memory(const std::uint8_t *at)
{
    T value;
    std::memcpy(&value, at, sizeof value);
    if constexpr (sizeof value == 4)
        return __builtin_bswap32(value);
    else if constexpr (sizeof value == 2)
        return __builtin_bswap16(value);
    else
        return value;
}

// Only the low bytes that fit T are stored, so sb and sh can pass the whole register.
template <typename T>
static inline void to_memory(std::uint8_t *at, std::uint32_t word)
{
    T value = word;
    if constexpr (sizeof value == 4)
        value = __builtin_bswap32(value);
    else if constexpr (sizeof value == 2)
        value = __builtin_bswap16(value);
    std::memcpy(at, &value, sizeof value);
}

// The lower register of an accumulator is LO and the next one HI; set_pair() and the decoder's
// numbering rely on the same order.
static inline std::uint64_t pair(const std::uint32_t *accumulator)
{
    return std::uint64_t(accumulator[1]) << 32 | accumulator[0];
}

static inline void set_pair(std::uint32_t *accumulator, std::uint64_t value)
{
    accumulator[0] = value;
    accumulator[1] = value >> 32;
}

// Widening before multiplying keeps all 64 bits: 0xffffffff times 2 is -2, so HI gets 0xffffffff
// and LO 0xfffffffe. The unsigned result lets madd and msub wrap around without signed overflow.
static inline std::uint64_t signed_product(std::uint32_t a, std::uint32_t b)
{
    return std::int64_t(std::int32_t(a)) * std::int32_t(b);
}

/* Division by zero and overflow have no defined result; what they give must only be stable. */
static inline void divide_signed(std::uint32_t *accumulator, std::int32_t a, std::int32_t b)
{
    // C++ leaves both cases undefined, and a host may trap on them. Dividing by 1 instead gives
    // quotient a and remainder 0.
    if (b == 0 || (b == -1 && a == INT32_MIN))
        b = 1;
    accumulator[0] = a / b;
    accumulator[1] = a % b;
}

static inline void divide_unsigned(std::uint32_t *accumulator, std::uint32_t a, std::uint32_t b)
{
    if (b == 0)
        b = 1;
    accumulator[0] = a / b;
    accumulator[1] = a % b;
}

#define likely(condition)   __builtin_expect(!!(condition), 1)
#define unlikely(condition) __builtin_expect(!!(condition), 0)

/* Operands of the current operation. */
#define A r[ip->a]
#define B r[ip->b]
#define C r[ip->c]
#define I ip->imm

/* Both forms of an operation: in the body, operand a is the variable `a`. */
#define TWO_FORMS(name, ...)                                                                       \
    op_##name:                                                                                     \
    {                                                                                              \
        const std::uint32_t a = A;                                                                 \
        __VA_ARGS__;                                                                               \
    }                                                                                              \
    op_##name##_chained:                                                                           \
    {                                                                                              \
        const std::uint32_t a = last;                                                              \
        __VA_ARGS__;                                                                               \
    }
// Reads the local `a`, so it works only in the body of TWO_FORMS; TRAP and UNLESS have no such
// variable, and their users convert A themselves.
#define SA std::int32_t(a)
#define SB std::int32_t(B)

#define DISPATCH goto * ip->handler
// Nothing checks for the end of a block, so its last operation must leave it by an exit, a jump or
// an exception.
#define NEXT                                                                                       \
    do {                                                                                           \
        ++ip;                                                                                      \
        DISPATCH;                                                                                  \
    } while (0)

/* Run the block that a slot leads to, if it fits into what is left of the budget. */
#define ENTER(where)                                                                               \
    do {                                                                                           \
        slot = (where);                                                                            \
        here = *slot;                                                                              \
        left -= here->count;                                                                       \
        if (unlikely(left < 0))                                                                    \
            goto not_entered;                                                                      \
        ip = here->ops;                                                                            \
        DISPATCH;                                                                                  \
    } while (0)

// For targets known only at run time. One comparison checks both page and alignment: the low two
// bits stay in the masked address, so a misaligned target misses the window. On a hit, offset 0x10
// in the page leads to slot 4. On a miss, pc and the budget go back to the core and locate() finds
// the code or takes the exception.
#define JUMP(target)                                                                               \
    do {                                                                                           \
        const std::uint32_t to = (target);                                                         \
        const fetch_window &w = seen->fetch_at(to);                                                \
        if (likely(w.tag == (to & (-page_size | 3))))                                              \
            ENTER(&w.page->slot[to % page_size / 4]);                                              \
        me->pc = to;                                                                               \
        me->left = left;                                                                           \
        goto resume;                                                                               \
    } while (0)

/* Leave the fast path: the rest of the processor sees where we are. */
#define ASK(question) (me->left = left, me->current = here, me->current_op = ip, ended = (question))

// ASK stores left, block and operation before it evaluates the question, so the called method, and
// moment() among its arguments, sees the current state. Both other outcomes are sorted out at
// `interrupted`.
#define ASK_AND_GO_ON(question)                                                                    \
    do {                                                                                           \
        if (ASK(question) == outcome::done)                                                        \
            NEXT;                                                                                  \
        goto interrupted;                                                                          \
    } while (0)

// The result goes to the register and to `last`, where the chained form of the next operation
// picks it up.
#define PLAIN(name, expression) TWO_FORMS(name, C = last = (expression); NEXT)

// The size less one stays in the mask, so a word load at offset 2 of an open page misses the
// window and read() deals with it. The window's host pointer already has the virtual address taken
// off, so adding the full address is right. If read() raises, the register stays untouched; for
// "attend" the load is complete, so register and `last` are written before leaving.
#define LOAD(type)                                                                                 \
    do {                                                                                           \
        const std::uint32_t address = a + I;                                                       \
        const data_window &w = seen->data_at(address);                                             \
        if (likely(w.read_tag == (address & (-page_size | (sizeof(type) - 1))))) {                 \
            C = last = from_memory<type>(w.host + address);                                        \
            NEXT;                                                                                  \
        }                                                                                          \
        if (ASK(me->read(address, sizeof(type), value)) == outcome::raised)                        \
            goto resume;                                                                           \
        C = last = type(value);                                                                    \
        if (ended == outcome::done)                                                                \
            NEXT;                                                                                  \
        goto interrupted;                                                                          \
    } while (0)

// The same test as in LOAD, but against the write tag: a page may be open for reading and still
// need write() for each store.
#define STORE(type)                                                                                \
    do {                                                                                           \
        const std::uint32_t address = a + I;                                                       \
        const data_window &w = seen->data_at(address);                                             \
        if (likely(w.write_tag == (address & (-page_size | (sizeof(type) - 1))))) {                \
            to_memory<type>(w.host + address, B);                                                  \
            NEXT;                                                                                  \
        }                                                                                          \
        ASK_AND_GO_ON(me->write(address, sizeof(type), B));                                        \
    } while (0)

/* The word around an unaligned address, and how far its bytes must move. */
#define LOAD_PART(expression)                                                                      \
    do {                                                                                           \
        const std::uint32_t address = A + I;                                                       \
        const unsigned shift = address % 4 * 8;                                                    \
        const data_window &w = seen->data_at(address);                                             \
        if (likely(w.read_tag == (address & -page_size))) {                                        \
            value = from_memory<std::uint32_t>(w.host + (address & -4u));                          \
            C = (expression);                                                                      \
            NEXT;                                                                                  \
        }                                                                                          \
        if (ASK(me->read_part(address, value)) == outcome::raised)                                 \
            goto resume;                                                                           \
        C = (expression);                                                                          \
        if (ended == outcome::done)                                                                \
            NEXT;                                                                                  \
        goto interrupted;                                                                          \
    } while (0)

// Replaces only the bytes under the mask in the aligned word. Any low address bits are allowed
// here, so the tag is compared with the page alone. `moved` must have no bits outside the mask, as
// it is or-ed in unmasked.
#define STORE_PART(moved, bytes)                                                                   \
    do {                                                                                           \
        const std::uint32_t address = A + I;                                                       \
        const unsigned shift = address % 4 * 8;                                                    \
        const std::uint32_t mask = (bytes);                                                        \
        const data_window &w = seen->data_at(address);                                             \
        if (likely(w.write_tag == (address & -page_size))) {                                       \
            std::uint8_t *word = w.host + (address & -4u);                                         \
            to_memory<std::uint32_t>(word, (from_memory<std::uint32_t>(word) & ~mask) | (moved));  \
            NEXT;                                                                                  \
        }                                                                                          \
        ASK_AND_GO_ON(me->write_part(address, (moved), mask));                                     \
    } while (0)

// The trap is raised at the current operation; raise() changes pc, so the code there is looked up
// afresh.
#define TRAP(name, condition)                                                                      \
    op_##name : if (unlikely(condition))                                                           \
    {                                                                                              \
        ASK(me->raise(exc_trap));                                                                  \
        goto resume;                                                                               \
    }                                                                                              \
    NEXT

// The sum goes to a local first, so the destination keeps its old value on overflow. `last` is not
// set, so an operation after this one must not be chained to it.
#define ADD(name, function, b)                                                                     \
    op_##name : if (std::int32_t sum; likely(!function(std::int32_t(A), std::int32_t(b), &sum)))   \
    {                                                                                              \
        C = sum;                                                                                   \
        NEXT;                                                                                      \
    }                                                                                              \
    ASK(me->raise(exc_overflow));                                                                  \
    goto resume

/* A branch of the host's own for each, so that it sees a wrong guess early. */
#define BRANCH(name, condition)                                                                    \
    TWO_FORMS(name, if (condition) ENTER(here->exits[1]); ENTER(here->exits[0]))
// Stands before the delay slot of a branch-likely. If the branch will be taken, the slot runs
// next; if not, the block is left by exits[0] and the slot is skipped.
#define UNLESS(name, condition)                                                                    \
    op_##name : if (condition) NEXT;                                                               \
    ENTER(here->exits[0])

/* With no processor, tell where each operation's code is. */
[[gnu::noinline, gnu::noclone]] const void *const *processor::core::interpret(core *const me)
{
    // The plain labels come first and the chained ones after them, in the order of the two lists;
    // an index into this table must follow that order.
    static const void *const labels[] = {
#define LABEL(name) &&op_##name,
        ALL_OPERATIONS(LABEL)
#undef LABEL
#define LABEL(name) &&op_##name##_chained,
            CHAINED_OPERATIONS(LABEL)
#undef LABEL
    };
    if (!me)
        return labels;

    std::uint32_t *const r = me->r;
    const op *ip;
    block **slot;
    block *here;
    view *seen;
    // The live budget. me->left is stale while operations run, so it must be stored before any
    // jump to `resume`, which reads it back.
    std::int64_t left;
    std::uint32_t value;
    // Only meaningful to the operation directly after the one that set it. chain() starts at the
    // second operation, so a block's first one does not use it.
    std::uint32_t last = 0; /* the result of the operation before */
    outcome ended;

    /* Find the code at pc; an exception on the way changes pc. */
resume:
    slot = me->locate();
    // Read after locate(), which may have taken an exception and so changed the core's state.
    left = me->left;
    seen = me->seen;
    ENTER(slot);

    /* The block is not decoded yet, or longer than what is left. */
not_entered:
    // ENTER has already taken the count off: with 5 left and a block of 8, left is -3 and this
    // restores 5 before enter() decides.
    me->left = left + here->count;
    here = me->enter(slot);
    if (!here)
        return nullptr;
    // Not checked again, so enter() must return a block that fits or null.
    left = me->left - here->count;
    ip = here->ops;
    DISPATCH;

    /* An operation left the fast path and something may be waiting for the processor. */
interrupted:
    if (ended == outcome::raised)
        goto resume;
    // In a delay slot, pc alone could not say where to go on, so the block runs to its end.
    // Lowering the deadline by what is left keeps deadline - left, and with it the current time:
    // 1000 and 40 become 960 and 0.
    if (ip->at == here->delay_slot) {
        /* The branch still has to be finished: give it no time for more. */
        me->deadline -= left;
        left = 0;
        // The operation may have changed the mode, and the rest of the block must use the right
        // view.
        seen = me->seen;
        NEXT;
    }
    // The whole block was paid for on entry. Stopping after instruction 2 of 8, counted from 0,
    // gives back 8 - 2 - 1 = 5.
    me->cut_short(here->count - ip->at - 1);
    me->pc = here->pc + 4 * (ip->at + 1);
    return nullptr;

op_nop:
    NEXT;
op_li:
    C = last = I;
    NEXT;
    PLAIN(move, a);
    PLAIN(addu, a + B);
    PLAIN(addiu, a + I);
    PLAIN(subu, a - B);
    PLAIN(and_, a & B);
    PLAIN(or_, a | B);
    PLAIN(xor_, a ^ B);
    PLAIN(nor, ~(a | B));
    PLAIN(andi, a & I);
    PLAIN(ori, a | I);
    PLAIN(xori, a ^ I);
    PLAIN(slt, SA < SB);
    PLAIN(sltu, a < B);
    PLAIN(slti, SA < std::int32_t(I));
    // The immediate was sign-extended when decoded but is compared unsigned, so a field of 0xffff
    // tests against 0xffffffff.
    PLAIN(sltiu, a < I);
    PLAIN(sll, a << I);
    PLAIN(srl, a >> I);
    PLAIN(sra, SA >> I);
    // Only the low five bits count: 33 shifts by 1. C++ does not define shifts by 32 or more.
    // Immediate shifts need no mask, as sa has five bits.
    PLAIN(sllv, a << (B & 31));
    PLAIN(srlv, a >> (B & 31));
    PLAIN(srav, SA >> (B & 31));
    PLAIN(rotr, std::rotr(a, int(I)));
    PLAIN(rotrv, std::rotr(a, int(B & 31)));
    // If the condition fails, the register is written with its own value, so that `last` agrees
    // with it in both cases.
    PLAIN(movn, B ? a : C);
    PLAIN(movz, B ? C : a);
    PLAIN(mul, a * B);
    PLAIN(clz, std::countl_zero(a));
    PLAIN(clo, std::countl_one(a));
    // The shift binds before the mask: 0x12345678 with b = 8 and I = 0xff gives 0x56.
    PLAIN(ext, a >> ip->b & I);
    // With b = 8 and I = 0xff00, inserting 0xab into 0x11223344 gives 0x1122ab44.
    PLAIN(ins, (C & ~I) | (a << ip->b & I));
    PLAIN(seb, std::int8_t(a));
    PLAIN(seh, std::int16_t(a));
    // Swaps the bytes within each half: 0x11223344 becomes 0x22114433.
    PLAIN(wsbh, (a >> 8 & 0xff00ff) | (a & 0xff00ff) << 8);

op_mult:
    // C names the accumulator's LO; set_pair() also writes the register after it, HI.
    set_pair(&C, signed_product(A, B));
    NEXT;
op_multu:
    set_pair(&C, std::uint64_t(A) * B);
    NEXT;
op_madd:
    set_pair(&C, pair(&C) + signed_product(A, B));
    NEXT;
op_maddu:
    set_pair(&C, pair(&C) + std::uint64_t(A) * B);
    NEXT;
op_msub:
    set_pair(&C, pair(&C) - signed_product(A, B));
    NEXT;
op_msubu:
    set_pair(&C, pair(&C) - std::uint64_t(A) * B);
    NEXT;
op_div:
    divide_signed(&C, A, B);
    NEXT;
op_divu:
    divide_unsigned(&C, A, B);
    NEXT;

    ADD(add, __builtin_add_overflow, B);
    ADD(addi, __builtin_add_overflow, I);
    ADD(sub, __builtin_sub_overflow, B);

    TRAP(tge, std::int32_t(A) >= SB);
    TRAP(tgeu, A >= B);
    TRAP(tlt, std::int32_t(A) < SB);
    TRAP(tltu, A < B);
    TRAP(teq, A == B);
    TRAP(tne, A != B);

    TWO_FORMS(lb, LOAD(std::int8_t));
    TWO_FORMS(lbu, LOAD(std::uint8_t));
    TWO_FORMS(lh, LOAD(std::int16_t));
    TWO_FORMS(lhu, LOAD(std::uint16_t));
    TWO_FORMS(lw, LOAD(std::uint32_t));
op_lwl:
    // At address % 4 = 1, shift is 8: memory word 0x11223344 and register 0xaabbccdd give
    // 0x223344dd.
    LOAD_PART(value << shift | (C & ((1u << shift) - 1)));
op_lwr:
    // The same word and register at address % 4 = 1 give 0x11223344 >> 16 under the kept half,
    // 0xaabb1122.
    LOAD_PART(value >> (24 - shift) | (C & (0xffffff00u << shift)));
op_ll:
    // Set before the load, since op_lw goes on to the next operation and does not come back here.
    // The plain form is used because `last` need not hold the address.
    me->linked = true;
    goto op_lw;
    TWO_FORMS(sb, STORE(std::uint8_t));
    TWO_FORMS(sh, STORE(std::uint16_t));
    TWO_FORMS(sw, STORE(std::uint32_t));
op_swl:
    // At address % 4 = 1, 0x11223344 is stored as 0x112233 in the word's last three bytes; its
    // first byte stays.
    STORE_PART(B >> shift, 0xffffffffu >> shift);
op_swr:
    // At address % 4 = 1, the low half of the register goes into the word's first two bytes under
    // the mask 0xffff0000.
    STORE_PART(B << (24 - shift), 0xffffffffu << (24 - shift));
op_sc:
    // Preset, because without a link the write is skipped and ASK does not set it.
    ended = outcome::done;
    if (me->linked && ASK(me->write(A + I, 4, B)) == outcome::raised)
        goto resume;
    // Gives 1 if the store was made and 0 if not, and ends the link. It must follow the write, as
    // the value stored and the result share register rt.
    C = std::exchange(me->linked, false);
    if (ended == outcome::done)
        NEXT;
    goto interrupted;

op_raise:
    ASK(me->raise(exception_code(I)));
    goto resume;
op_unusable:
    ASK(me->raise(exc_coprocessor, I));
    goto resume;
op_need_dsp:
    if (me->status_word & status::mx)
        NEXT;
    ASK(me->raise(exc_dsp));
    goto resume;
op_fetch:
    // Reached only when execution gets to this operation, so the fault is taken in program order.
    ASK(me->fetch_fault(I));
    goto resume;

op_privileged:
    // user_mode() is false while exl or erl is set, so exception handlers pass whatever the user
    // bit says.
    if (likely(!me->user_mode() || (me->status_word & status::cu0)))
        NEXT;
    ASK(me->raise(exc_coprocessor, 0));
    goto resume;
op_mfc0:
    // Asks nothing; it only stores the state from which moment() works out the time.
    ASK(outcome::done);
    C = me->read_cp0({ip->b, std::uint8_t(I)}, me->moment());
    NEXT;
op_mtc0:
    ASK_AND_GO_ON(me->write_cp0({ip->b, std::uint8_t(I)}, A, me->moment()));
op_interrupts:
    value = me->status_word;
    ASK(me->write_cp0(cp0::status, (value & ~status::ie) | I, me->moment()));
    C = value;
    if (ended == outcome::done)
        NEXT;
    goto interrupted;
op_rdhwr:
    if (ASK(me->read_hardware(I, value)) == outcome::raised)
        goto resume;
    C = value;
    NEXT;
op_tlb_access:
    ASK_AND_GO_ON(me->tlb_operation(I));
op_cache:
    ASK_AND_GO_ON(me->cache_operation(ip->b, A + I));
op_wait:
    // "attend" makes `interrupted` put pc behind this instruction, so that waking up goes on with
    // the next one.
    me->sleeping = true;
    ASK(outcome::attend);
    goto interrupted;
op_eret:
    me->left = left;
    me->return_from_exception();
    // Returning from the exception may have enabled a waiting interrupt; the run stops here so
    // that it is seen before another instruction executes.
    if (me->interrupt_ready())
        return nullptr;
    goto resume;

op_go_on:
    // exits[0] leads to the code that follows, exits[1] to the branch target.
    ENTER(here->exits[0]);
op_jump:
    ENTER(here->exits[1]);
op_call:
    r[reg::link] = I;
    ENTER(here->exits[1]);
    TWO_FORMS(jr, JUMP(a));
op_jalr:
    // The target is read before the link is written, as both may name the same register.
    value = A;
    C = I;
    JUMP(value);
op_far:
    // The target is constant but is not reached through an exit of the block, so it is looked up
    // each time.
    JUMP(I);
    BRANCH(beq, a == B);
    BRANCH(bne, a != B);
    BRANCH(blez, SA <= 0);
    BRANCH(bgtz, SA > 0);
    BRANCH(bltz, SA < 0);
    BRANCH(bgez, SA >= 0);
    UNLESS(unless_eq, A == B);
    UNLESS(unless_ne, A != B);
    UNLESS(unless_lez, std::int32_t(A) <= 0);
    UNLESS(unless_gtz, std::int32_t(A) > 0);
    UNLESS(unless_ltz, std::int32_t(A) < 0);
    UNLESS(unless_gez, std::int32_t(A) >= 0);

op_breakpoint:
    // A run that starts at a breakpoint has its address in `passing` and gets past it once. The
    // exchange clears it, so coming round again stops. `nowhere` is 1, which no aligned
    // instruction address equals.
    if (std::exchange(me->passing, core::nowhere) == here->pc)
        NEXT;
    me->at_breakpoint = true;
    // The whole count is given back and pc is the block's start, so this operation must come
    // before any instruction of the block.
    me->left = left + here->count;
    me->pc = here->pc;
    return nullptr;
op_watch_fetch:
    // The block holds the check for its instruction at `at`; whether the watch applies is decided
    // on each run.
    if (!me->watched(here->pc + 4 * ip->at, access::fetch))
        NEXT;
    ASK(me->raise(exc_watch));
    goto resume;
op_count_run:
    here->runs++;
    NEXT;
op_trace_call:
    ASK(outcome::done);
    // An operand a of 0 means that the target is the constant I; otherwise it is read from the
    // register.
    me->tracer->called(here->pc + 4 * ip->at, ip->a ? A : I);
    NEXT;
op_trace_jump:
    ASK(outcome::done);
    me->tracer->jumped(here->pc + 4 * ip->at, ip->a ? A : I);
    NEXT;
op_trace_return:
    ASK(outcome::done);
    me->tracer->returned(here->pc + 4 * ip->at, A);
    NEXT;
}

} // namespace board
