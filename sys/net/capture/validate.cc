/* Which filter programs may run. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/hook/module.h"
#include "net/capture/filter.h"

namespace
{
/*
 * A program on its way through the checks, one instruction after the other. A word of memory may
 * only be read where every path has written it. Jumps go forward, so all paths to an instruction
 * are known when its turn comes.
 */
class checked_program
{
public:
    checked_program(const bpf_context *bc, int count)
        : bc_(bc), count_(count), unwritten_at_(kmem_zalloc_array<std::uint32_t>(count))
    {
        if (bc && bc->extwords) {
            words_ = bc->extwords;
            unwritten_ = ~bc->preinited;
        }
    }
    ~checked_program() { kmem_free_array(unwritten_at_, count_); }
    checked_program(const checked_program &) = delete;
    checked_program &operator=(const checked_program &) = delete;

    bool accepts(const bpf_insn &insn, std::uint32_t next)
    {
        unwritten_ |= unwritten_at_[next - 1];
        switch (insn.code & 0x7) {
        case BPF_LD:
        case BPF_LDX:
            return is_load(insn);
        case BPF_ST:
        case BPF_STX:
            if (insn.k >= words_)
                return false;
            unwritten_ &= ~(1u << insn.k);
            return true;
        case BPF_ALU:
            return is_arithmetic(insn);
        case BPF_JMP:
            return is_jump(insn, next);
        case BPF_MISC:
            return is_possible_call(insn);
        default: /* BPF_RET */
            unwritten_ = 0;
            return true;
        }
    }

private:
    bool is_load(const bpf_insn &insn) const
    {
        switch (insn.code & 0xe0) {
        case BPF_MEM:
            return insn.k < words_ && !(unwritten_ & 1u << insn.k);
        case BPF_IMM:
        case BPF_ABS:
        case BPF_IND:
        case BPF_LEN:
        case BPF_MSH:
            return true;
        default:
            return false;
        }
    }

    static bool is_arithmetic(const bpf_insn &insn)
    {
        const unsigned operation = insn.code & 0xf0;

        if (operation == BPF_DIV || operation == BPF_MOD)
            return (insn.code & BPF_X) || insn.k != 0;
        return operation <= BPF_XOR;
    }

    bool jump(std::uint32_t next, std::uint32_t distance)
    {
        std::uint32_t to;

        if (__builtin_add_overflow(next, distance, &to) || to >= count_)
            return false;
        unwritten_at_[to] |= unwritten_;
        return true;
    }

    bool is_jump(const bpf_insn &insn, std::uint32_t next)
    {
        switch (insn.code & 0xf0) {
        case BPF_JA:
            if (!jump(next, insn.k))
                return false;
            break;
        case BPF_JEQ:
        case BPF_JGT:
        case BPF_JGE:
        case BPF_JSET:
            if (!jump(next, insn.jt) || !jump(next, insn.jf))
                return false;
            break;
        default:
            return false;
        }
        unwritten_ = 0; /* only jumps lead to the next instruction */
        return true;
    }

    bool is_possible_call(const bpf_insn &insn) const
    {
        const unsigned operation = insn.code & 0xf8;

        if (operation != BPF_COP && operation != BPF_COPX)
            return true;
        return bc_ && bc_->copfuncs && (operation == BPF_COPX || insn.k < bc_->nfuncs);
    }

    const bpf_context *bc_;
    std::uint32_t count_;
    std::uint32_t words_ = BPF_MEMWORDS;
    std::uint32_t unwritten_ = ~std::uint32_t{0};
    std::uint32_t *unwritten_at_; /* for each instruction, by the jumps to it */
};
} // namespace

int bpf_validate_ext(const bpf_context *bc, const bpf_insn *program, int count)
{
    if (count < 1 || unsigned(count) > BPF_MAXINSNS)
        return 0;
    const unsigned last = program[count - 1].code;
    if (last != (BPF_RET | BPF_K) && last != (BPF_RET | BPF_A))
        return 0;

    checked_program checked(bc, count);
    for (int i = 0; i < count; i++)
        if (!checked.accepts(program[i], i + 1))
            return 0;
    return 1;
}

int bpf_validate(const bpf_insn *program, int count)
{
    return bpf_validate_ext(nullptr, program, count);
}

bpf_context *bpf_create()
{
    return kmem_new<bpf_context>();
}

void bpf_destroy(bpf_context *bc)
{
    kmem_delete(bc);
}

int bpf_set_cop(bpf_context *bc, bpf_copfunc *const *functions, std::uint32_t count)
{
    bc->copfuncs = functions;
    bc->nfuncs = count;
    return 0;
}

int bpf_set_extmem(bpf_context *bc, std::uint32_t words, std::uint32_t preinited)
{
    if (words > BPF_MAX_EXTWORDS || preinited >> words)
        return EINVAL;
    bc->extwords = words;
    bc->preinited = preinited;
    return 0;
}

static int bpf_filter_modcmd(modcmd_t command, void *)
{
    return command == MODULE_CMD_INIT || command == MODULE_CMD_FINI ? 0 : ENOTTY;
}

constinit const modinfo bpf_filter_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_MISC,
    .mi_modcmd = bpf_filter_modcmd,
    .mi_name = "bpf_filter",
    .mi_required = nullptr,
};
