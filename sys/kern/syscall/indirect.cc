/* System calls whose first argument says which call is meant. */
#include "abi/errno.h"
#include "kern/cpu/info.h"
#include "kern/process/life/emul.h"
#include "kern/process/proc.h"
#include "kern/sched/preempt.h"
#include "kern/syscall/syscalls.h"
#include "kern/syscall/sysent.h"
#include "kern/thread/lwp.h"

// The number is taken modulo SYS_NSYSENT, so it cannot leave the table: SYS_NSYSENT + 5 makes call
// 5.
static int call_by_number(lwp *l, unsigned code, const void *arguments, register_t *results)
{
    proc *p = l->l_proc;
    code %= SYS_NSYSENT;
    const struct sysent *entry = &p->p_emul->e_sysent[code];

    // In the native table both indirect calls carry this flag, so neither can make itself or the
    // other, and calls nest one level deep at most.
    if (entry->sy_flags & SYCALL_INDIRECT)
        return ENOSYS;

    int error = p->p_trace_enabled ? trace_enter(code, entry, arguments) : 0;
    if (error == 0) {
        // syscall_disestablish() recognizes a call in use by `l_sysent`; without this, a module's
        // handler reached from here would look idle.
        const struct sysent *outer = l->l_sysent;
        l->l_sysent = entry;
        error = entry->sy_call(l, arguments, results);
        l->l_sysent = outer;
    }
    if (p->p_trace_enabled)
        trace_exit(code, entry, arguments, results, error);
    sys_syscall_biglockcheck(p, code);
    return error;
}

int sys_syscall(lwp *l, const sys_syscall_args *uap, register_t *results)
{
    return call_by_number(l, uap->code, uap->args, results);
}

int sys___syscall(lwp *l, const sys___syscall_args *uap, register_t *results)
{
    return call_by_number(l, std::uint32_t(uap->code), uap->args, results);
}

void sys_syscall_biglockcheck(proc *p, int code)
{
    // Without preemption the thread stays on the processor whose count it reads.
    kpreempt_disable();
    [[maybe_unused]] int held = curcpu()->ci_data.cpu_biglock_count;
    KASSERTMSG(held == 0, "syscall %ld of emul %s leaked %d kernel locks", long(code),
               p->p_emul->e_name, held);
    kpreempt_enable();
}
