/* System calls that somebody watches: a file of trace records, a debugger, or both. */
#include "abi/errno.h"
#include "kern/hook/tracer.h"
#include "kern/process/proc.h"
#include "kern/signal/signal.h"
#include "kern/syscall/sysent.h"
#include "kern/thread/head.h"

bool trace_is_enabled(const proc *p)
{
    return (p->p_traceflag & (KTR_SYSCALL | KTR_SYSRET)) != 0 || (p->p_slflag & PSL_SYSCALL) != 0;
}

static bool stops_at_calls(const proc *p)
{
    return (p->p_slflag & (PSL_SYSCALL | PSL_TRACED)) == (PSL_SYSCALL | PSL_TRACED);
}

int trace_enter(int code, const struct sysent *entry, const void *arguments)
{
    proc *p = curproc();

    if (ktrace_on)
        ktracer->syscall(code, static_cast<const register_t *>(arguments), entry->sy_narg);
    if (!stops_at_calls(p))
        return 0;
    proc_stoptrace(TRAP_SCE, code, static_cast<const register_t *>(arguments), nullptr, 0);
    return p->p_slflag & PSL_SYSCALLEMU ? EJUSTRETURN : 0;
}

void trace_exit(int code, const struct sysent *, const void *arguments, const register_t *results,
                int error)
{
    proc *p = curproc();

    if (ktrace_on)
        ktracer->sysret(code, error, results);
    if (stops_at_calls(p) && !(p->p_slflag & PSL_SYSCALLEMU))
        proc_stoptrace(TRAP_SCX, code, static_cast<const register_t *>(arguments), results, error);

    mutex_guard guard(*p->p_lock);
    p->p_slflag &= ~PSL_SYSCALLEMU;
}
