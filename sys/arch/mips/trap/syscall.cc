/*
 * System calls. The number stands in v0 and the arguments in a0 to a3, more of them on the
 * stack from sp + 16; results go to v0 and v1, and a3 tells whether v0 is an error.
 */
#include "abi/errno.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/trap/branch.h"
#include "arch/mips/trap/userret.h"
#include "kern/process/life/emul.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/syscalls.h"
#include "kern/syscall/sysent.h"
#include "machine/copy.h"
#include "machine/thread.h"

static constexpr vsize_t STACK_ARGUMENTS = 16;

/* The caller's registers as arguments, and those from the stack behind them. */
static int gather_arguments(const trapframe *tf, unsigned first, unsigned count,
                            std::uint32_t *arguments)
{
    const unsigned in_registers = TF_A3 + 1 - first;

    KASSERT(count <= SYS_MAXARGS);
    for (unsigned i = 0; i < in_registers; i++)
        arguments[i] = tf->tf_regs[first + i];
    return copyin(user_ptr<const void>(tf->tf_regs[TF_SP] + STACK_ARGUMENTS),
                  arguments + in_registers, (count - in_registers) * sizeof(*arguments));
}

static int traced_call(lwp *l, const struct sysent *entry, int number, const void *arguments,
                       register_t *results)
{
    int error = trace_enter(number, entry, arguments);
    if (error == 0)
        error = entry->sy_call(l, arguments, results);
    trace_exit(number, entry, arguments, results, error);
    return error;
}

int any_syscall(lwp *l, std::uint32_t, std::uint32_t cause, vaddr_t pc)
{
    const proc *p = l->l_proc;
    trapframe *tf = l->l_md.md_utf;
    const std::uint32_t v0 = tf->tf_regs[TF_V0];
    const unsigned first = v0 == SYS_syscall ? TF_A1 : v0 == SYS___syscall ? TF_A2 : TF_A0;
    const std::uint32_t number = first == TF_A0 ? v0 : tf->tf_regs[first - 1];
    const struct sysent *entry =
        &p->p_emul->e_sysent[number < unsigned(p->p_emul->e_nsysent) ? number : p->p_emul->e_nosys];
    const void *arguments = &tf->tf_regs[first];
    auto *results = reinterpret_cast<register_t *>(&tf->tf_regs[TF_V0]);
    alignas(8) std::uint32_t copied[SYS_MAXARGS];

    l->l_cpu->ci_data.cpu_nsyscall++;
    tf->tf_regs[TF_ZERO] = v0;
    tf->tf_regs[TF_PC] = cause & CAUSE_BD ? mips_emul_branch(tf, pc, 0) : pc + 4;
    if (entry->sy_narg > TF_A3 + 1 - first) {
        int error = gather_arguments(tf, first, entry->sy_narg, copied);
        if (error)
            return error;
        arguments = copied;
    }
    tf->tf_regs[TF_V0] = 0;
    l->l_sysent = entry;
    if (p->p_trace_enabled && (entry->sy_flags & SYCALL_INDIRECT) == 0)
        return traced_call(l, entry, number, arguments, results);
    return entry->sy_call(l, arguments, results);
}

static inline void tell_error(lwp *l, int error)
{
    trapframe *tf = l->l_md.md_utf;
    const int *numbers = l->l_proc->p_emul->e_errno;

    tf->tf_regs[TF_V0] = numbers ? numbers[error] : error;
    tf->tf_regs[TF_A3] = 1;
}

/* Unless the process is stopped first, and then a signal comes for which no call begins anew. */
[[gnu::noinline]] static void begin_anew(lwp *l, vaddr_t pc)
{
    trapframe *tf = l->l_md.md_utf;
    const std::uint32_t next = tf->tf_regs[TF_PC];

    tf->tf_regs[TF_V0] = tf->tf_regs[TF_ZERO];
    tf->tf_regs[TF_PC] = pc;
    const int error = stop_here(ERESTART);
    /* A call that has set a signal mask sets it again, and must find the program's own. */
    if (l->l_sigrestore)
        sigsuspendteardown(l);
    /* While the thread stands still, a debugger may have it go on somewhere else. */
    if (error != EINTR || tf->tf_regs[TF_PC] != pc)
        return;
    tf->tf_regs[TF_PC] = next;
    tell_error(l, EINTR);
}

void syscall_error(lwp *l, int error, vaddr_t pc)
{
    if (error == ERESTART)
        begin_anew(l, pc);
    else if (error != EJUSTRETURN)
        tell_error(l, error);
}

void syscall_intern(proc *p)
{
    p->p_md.md_syscall = trace_is_enabled(p) ? any_syscall : syscall;
}
