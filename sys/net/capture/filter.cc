/*
 * Runs a filter program on one packet and gives the number of bytes it asks for. bpf_filter
 * provides the scratch memory and enters bpf_filter_ext, whose loop keeps the two registers A and
 * X and handles one instruction per round. Loads go through load_from_packet, which reads either
 * one flat buffer or, if `buflen` is 0, a chain of them. The helpers share one convention: they
 * set `failed` when something cannot be done, and the loop then ends the program with 0, so that
 * the packet is not wanted.
 */
#include "net/capture/filter.h"
#include "io/mbuf/mbuf.h"
#include "lib/libkern/byteorder.h"

template <class T>
static std::uint32_t number_at(const void *address)
{
    return *static_cast<const T *>(address);
}

/* The buffer that has the byte, and where in it. Null: the chain is shorter. */
static const m_hdr *buffer_of(const m_hdr *m, std::uint32_t *offset)
{
    // Afterwards the offset counts from the start of the buffer found. In a chain of 100 and 50
    // bytes, 120 becomes 20 in the second. Empty buffers are passed over.
    while (m && *offset >= std::uint32_t(m->m_len)) {
        *offset -= m->m_len;
        m = m->m_next;
    }
    return m;
}

/* One of `size` bytes that begins in `m` and ends in the next buffer. */
static std::uint32_t number_in_two(const m_hdr *m, std::uint32_t offset, unsigned size, int *failed)
{
    const m_hdr *next = m->m_next;
    const unsigned here = m->m_len - offset;
    std::uint32_t value = 0;

    // `failed` is already set by number_in_chain, and is cleared only on success. With 100 bytes
    // in the first buffer, a word at 98 has two bytes here and needs two in the next; if that has
    // only one, the load fails even if a third buffer follows.
    if (!next || unsigned(next->m_len) < size - here)
        return 0;
    // Puts the bytes together with the most significant first, as be16 and be32 do for a number in
    // one piece.
    for (unsigned i = 0; i < size; i++)
        value =
            value << 8 | std::uint8_t(i < here ? m->m_data[offset + i] : next->m_data[i - here]);
    *failed = 0;
    return value;
}

template <class T>
static std::uint32_t number_in_chain(const m_hdr *m, std::uint32_t offset, int *failed)
{
    *failed = 1;
    m = buffer_of(m, &offset);
    if (!m)
        return 0;
    // buffer_of has left at least one byte here, so a single byte never takes this way.
    if (m->m_len - offset < sizeof(T))
        return number_in_two(m, offset, sizeof(T), failed);
    *failed = 0;
    return number_at<T>(m->m_data + offset);
}

std::uint32_t m_xword(const m_hdr *m, std::uint32_t offset, int *failed)
{
    return number_in_chain<be32>(m, offset, failed);
}

std::uint32_t m_xhalf(const m_hdr *m, std::uint32_t offset, int *failed)
{
    return number_in_chain<be16>(m, offset, failed);
}

std::uint32_t m_xbyte(const m_hdr *m, std::uint32_t offset, int *failed)
{
    return number_in_chain<std::uint8_t>(m, offset, failed);
}

template <class T>
static std::uint32_t load_from_packet(const bpf_run_args *args, std::uint32_t offset, int *failed)
{
    if (args->buflen == 0)
        return number_in_chain<T>(static_cast<const m_hdr *>(args->pkt), offset, failed);
    // Written without adding to the offset, which may be near the top of its range and would wrap.
    // The first test keeps the subtraction from wrapping. In 60 bytes, the last word begins at 56.
    if (args->buflen < sizeof(T) || offset > args->buflen - sizeof(T)) {
        *failed = 1;
        return 0;
    }
    return number_at<T>(static_cast<const char *>(args->pkt) + offset);
}

// Works modulo 2^32, so 0 - 1 gives the largest number. Only five bits of a shift count are used:
// a shift by 33 is one by 1.
static std::uint32_t calculate(unsigned operation, std::uint32_t a, std::uint32_t b, int *failed)
{
    switch (operation) {
    case BPF_ADD:
        return a + b;
    case BPF_SUB:
        return a - b;
    case BPF_MUL:
        return a * b;
    case BPF_OR:
        return a | b;
    case BPF_AND:
        return a & b;
    case BPF_XOR:
        return a ^ b;
    case BPF_LSH:
        return a << (b & 31);
    case BPF_RSH:
        return a >> (b & 31);
    case BPF_DIV:
    case BPF_MOD:
        // A divisor from X is known only while the program runs, so zero has to be caught here,
        // and it ends the program.
        if (b != 0)
            return operation == BPF_DIV ? a / b : a % b;
        break;
    }
    *failed = 1;
    return 0;
}

static bool compare_values(unsigned comparison, std::uint32_t a, std::uint32_t b, int *failed)
{
    switch (comparison) {
    case BPF_JEQ:
        return a == b;
    case BPF_JGT:
        return a > b;
    case BPF_JGE:
        return a >= b;
    case BPF_JSET:
        return a & b;
    }
    *failed = 1;
    return false;
}

static std::uint32_t call_cop(const bpf_context *bc, std::uint32_t which, bpf_run_args *args,
                              std::uint32_t a, int *failed)
{
    // With BPF_COPX the index comes from X, so it has to be checked on each call. Programs run
    // through bpf_filter have no context, and any such call ends them.
    if (!bc || which >= bc->nfuncs) {
        *failed = 1;
        return 0;
    }
    return bc->copfuncs[which](bc, args, a);
}

std::uint32_t bpf_filter_ext(const bpf_context *bc, const bpf_insn *pc, bpf_run_args *args)
{
    // Without these bits the instruction class is left. Bits above them stay as well, so a code
    // too large for a byte matches no class and ends the program.
    constexpr unsigned SOURCE_AND_OPERATION = 0xf8;
    std::uint32_t a = 0, x = 0;
    int failed = 0;

    // No program means no restriction: the whole packet is wanted.
    if (!pc)
        return ~std::uint32_t{0};
    for (;; pc++) {
        const std::uint32_t k = pc->k;
        const std::uint32_t operand = pc->code & BPF_X ? x : k;

        switch (pc->code) {
        case BPF_RET | BPF_K:
            return k;
        case BPF_RET | BPF_A:
            return a;

        case BPF_LD | BPF_W | BPF_ABS:
            a = load_from_packet<be32>(args, k, &failed);
            break;
        case BPF_LD | BPF_H | BPF_ABS:
            a = load_from_packet<be16>(args, k, &failed);
            break;
        case BPF_LD | BPF_B | BPF_ABS:
            a = load_from_packet<std::uint8_t>(args, k, &failed);
            break;
        case BPF_LD | BPF_W | BPF_IND:
        case BPF_LD | BPF_H | BPF_IND:
        case BPF_LD | BPF_B | BPF_IND: {
            std::uint32_t offset;
            // A sum that wraps would point back into the packet, so it ends the program instead.
            if (__builtin_add_overflow(x, k, &offset))
                return 0;
            // BPF_W has no bit of its own, so words are what remains after bytes and halves.
            a = pc->code & BPF_B   ? load_from_packet<std::uint8_t>(args, offset, &failed)
                : pc->code & BPF_H ? load_from_packet<be16>(args, offset, &failed)
                                   : load_from_packet<be32>(args, offset, &failed);
            break;
        }
        case BPF_LDX | BPF_B | BPF_MSH:
            // Gets the length of an IPv4 header from its first byte: 0x45 gives 5 * 4 = 20.
            x = (load_from_packet<std::uint8_t>(args, k, &failed) & 0xf) * 4;
            break;
        case BPF_LD | BPF_IMM:
            a = k;
            break;
        case BPF_LDX | BPF_IMM:
            x = k;
            break;
        case BPF_LD | BPF_MEM:
            a = args->mem[k];
            break;
        case BPF_LDX | BPF_MEM:
            x = args->mem[k];
            break;
        case BPF_LD | BPF_LEN:
            a = args->wirelen;
            break;
        case BPF_LDX | BPF_LEN:
            x = args->wirelen;
            break;
        case BPF_ST:
            args->mem[k] = a;
            break;
        case BPF_STX:
            args->mem[k] = x;
            break;

        case BPF_ALU | BPF_NEG:
            a = -a;
            break;
        case BPF_JMP | BPF_JA:
            // The loop adds one more, so jumps count from the following instruction, and a
            // distance of 0 simply goes on.
            pc += k;
            break;
        case BPF_MISC | BPF_TAX:
            x = a;
            break;
        case BPF_MISC | BPF_TXA:
            a = x;
            break;
        case BPF_MISC | BPF_COP:
            a = call_cop(bc, k, args, a, &failed);
            break;
        case BPF_MISC | BPF_COPX:
            a = call_cop(bc, x, args, a, &failed);
            break;

        default:
            switch (pc->code & ~SOURCE_AND_OPERATION) {
            case BPF_ALU:
                a = calculate(pc->code & 0xf0, a, operand, &failed);
                break;
            case BPF_JMP:
                // At instruction 5, with jt 0 and jf 3, the program goes on at 6 if the comparison
                // holds and at 9 if not.
                pc += compare_values(pc->code & 0xf0, a, operand, &failed) ? pc->jt : pc->jf;
                break;
            default:
                return 0;
            }
        }
        // One test for all helpers. What they returned may already be in A or X, but no further
        // instruction sees it.
        if (failed)
            return 0;
    }
}

std::uint32_t bpf_filter(const bpf_insn *pc, const void *pkt, std::uint32_t wirelen,
                         std::uint32_t buflen)
{
    std::uint32_t mem[BPF_MEMWORDS];
    bpf_run_args args = {pkt, wirelen, buflen, mem, nullptr};

    return bpf_filter_ext(nullptr, pc, &args);
}
