/*
 * System calls. The number stands in v0 and the arguments in a0 to a3, more of them on the
 * stack from sp + 16; results go to v0 and v1, and a3 tells whether v0 is an error.
 */
#include "abi/errno.h"
#include "arch/mips/mips/branch.h"
#include "arch/mips/mips/userret.h"
#include "kern/exec/emul.h"
#include "kern/process/lwp_life.h"
#include "kern/process/proc.h"
#include "kern/process/sysent.h"
#include "machine/copy.h"
#include "machine/thread.h"

static constexpr std::uint32_t CAUSE_BD = 0x80000000; /* the exception was in a delay slot */
static constexpr vsize_t STACK_ARGUMENTS = 16;

namespace
{
struct call {
    std::uint32_t number;
    unsigned first; /* register with the first argument */
};
} // namespace

/* The number may itself be an argument, of 32 or of 64 bits. */
static call decode(const trapframe *tf)
{
    const std::uint32_t v0 = tf->tf_regs[TF_V0];

    if (__builtin_expect(v0 == SYS_syscall, 0))
        return {tf->tf_regs[TF_A0], TF_A1};
    if (__builtin_expect(v0 == SYS___syscall, 0))
        return {tf->tf_regs[TF_A1], TF_A2};
    return {v0, TF_A0};
}

/* All arguments in one place, those from the stack too. */
[[gnu::noinline]] static int gather(const trapframe *tf, unsigned first, unsigned count,
                                    std::uint32_t *arguments)
{
    const unsigned in_registers = TF_A3 + 1 - first;

    KASSERT(count <= SYS_MAXARGS);
    for (unsigned i = 0; i < in_registers; i++)
        arguments[i] = tf->tf_regs[first + i];
    return copyin(reinterpret_cast<const void *>(tf->tf_regs[TF_SP] + STACK_ARGUMENTS),
                  arguments + in_registers, (count - in_registers) * sizeof(*arguments));
}

[[gnu::noinline]] static int traced_call(lwp *l, const struct sysent *entry, int number,
                                         const void *arguments, register_t *results)
{
    int error = trace_enter(number, entry, arguments);
    if (error == 0)
        error = entry->sy_call(l, arguments, results);
    trace_exit(number, entry, arguments, results, error);
    return error;
}

void syscall(lwp *l, std::uint32_t, std::uint32_t cause, vaddr_t pc)
{
    proc *p = l->l_proc;
    trapframe *tf = l->l_md.md_utf;
    std::uint32_t copied[SYS_MAXARGS];
    int error;

    if (__builtin_expect(l->l_prflag & LPR_CRMOD, 0))
        lwp_update_creds(l);
    l->l_cpu->ci_data.cpu_nsyscall++;
    tf->tf_regs[TF_PC] =
        __builtin_expect(cause & CAUSE_BD, 0) ? mips_emul_branch(tf, pc, 0) : pc + 4;

    const std::uint32_t v0 = tf->tf_regs[TF_V0];
    const auto [number, first] = decode(tf);
    const struct sysent *entry =
        &p->p_emul->e_sysent[number < unsigned(p->p_emul->e_nsysent) ? number : p->p_emul->e_nosys];
    const void *arguments = &tf->tf_regs[first];
    auto *results = reinterpret_cast<register_t *>(&tf->tf_regs[TF_V0]);

    if (__builtin_expect(entry->sy_narg > TF_A3 + 1 - first, 0)) {
        error = gather(tf, first, entry->sy_narg, copied);
        if (error)
            goto done;
        arguments = copied;
    }
    tf->tf_regs[TF_V0] = 0;
    l->l_sysent = entry;
    if (__builtin_expect(p->p_trace_enabled && (entry->sy_flags & SYCALL_INDIRECT) == 0, 0))
        error = traced_call(l, entry, number, arguments, results);
    else
        error = entry->sy_call(l, arguments, results);
    l->l_sysent = nullptr;

done:
    if (__builtin_expect(error == 0, 1)) {
        tf->tf_regs[TF_A3] = 0;
    } else if (error == ERESTART) {
        tf->tf_regs[TF_V0] = v0;
        tf->tf_regs[TF_PC] = pc;
    } else if (error != EJUSTRETURN) {
        tf->tf_regs[TF_V0] = p->p_emul->e_errno ? p->p_emul->e_errno[error] : error;
        tf->tf_regs[TF_A3] = 1;
    }
    userret(l);
}

void syscall_intern(proc *p)
{
    p->p_md.md_syscall = syscall;
}
