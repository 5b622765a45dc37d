/* Stops in which a traced process tells its debugger what it is doing. */
#include "kern/process/proc.h"
#include "kern/signal/fate.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/syscall/sysent.h"
#include "kern/thread/lwp.h"

/*
 * Stop the process until its debugger has seen the event. Another stop may come first. False: there
 * is no debugger any more, or the thread will not be back in user mode.
 */
static bool show_event(proc *p, const ksiginfo &ksi) RELEASES(p->p_lock)
{
    lwp *l = curlwp;

    while (next_fate(l) == fate::stop)
        sigswitch(p);
    const bool shown = !is_last(next_fate(l)) && (p->p_slflag & PSL_TRACED);
    if (shown) {
        p->p_xsig = SIGTRAP;
        p->p_sigctx.ps_lwp = ksi.ksi_lid;
        p->p_sigctx.ps_info = ksi.ksi_info;
        sigswitch(p);
    }
    mutex_exit(p->p_lock);
    return shown;
}

void eventswitch(int code, int event, int entity)
{
    lwp *l = curlwp;
    ksiginfo ksi = {.ksi_flags = KSI_TRAP, .ksi_lid = l->l_lid};
    siginfo_data &info = ksi.ksi_info;

    KASSERT(curproc()->p_pptr != initproc);
    KASSERT((l->l_flag & LW_SYSTEM) == 0);
    mutex_exit(&proc_lock);

    info._signo = SIGTRAP;
    info._code = code;
    info._reason._ptrace_state._pe_report_event = event;
    info._reason._ptrace_state._pe_other_pid = entity;
    if (!show_event(curproc(), ksi))
        return;

    if (code == TRAP_CHLD) {
        mutex_guard guard(proc_lock);
        while (l->l_vforkwaiting && cv_wait_unless_killed(&l->l_waitcv, &proc_lock))
            continue;
    }
    trace_own_signal(l, &ksi);
}

void eventswitch_if(unsigned wanted, int code, int event, int entity)
{
    proc *p = curproc();
    wanted |= PSL_TRACED;

    if ((p->p_slflag & wanted) != wanted)
        return;
    mutex_enter(&proc_lock);
    if ((p->p_slflag & wanted) != wanted) { /* the debugger has just gone */
        mutex_exit(&proc_lock);
        return;
    }
    mutex_enter(curproc()->p_lock);
    eventswitch(code, event, entity);
}

void eventswitchchild(proc *p, int code, int event)
{
    constexpr unsigned born_traced = PSL_TRACED | PSL_TRACEDCHILD;

    mutex_enter(&proc_lock);
    mutex_enter(curproc()->p_lock);
    if ((p->p_slflag & born_traced) != born_traced) {
        mutex_exit(curproc()->p_lock);
        mutex_exit(&proc_lock);
        return;
    }
    eventswitch(code, event, p->p_oppid);
}

void proc_stoptrace(int trap, int call, const register_t *arguments, const register_t *results,
                    int error)
{
    lwp *l = curlwp;
    proc *p = l->l_proc;
    ksiginfo ksi = {.ksi_flags = KSI_TRAP, .ksi_lid = l->l_lid};
    siginfo_data &info = ksi.ksi_info;

    info._signo = SIGTRAP;
    info._code = trap;
    auto &said = info._reason._syscall;
    said._sysnum = call;
    if (results) {
        said._retval[0] = results[0];
        said._retval[1] = results[1];
        said._error = error;
    }
    /* The number is the program's own, and there may be no such call. */
    const unsigned count = unsigned(call) < sysent.size() ? sysent[call].sy_narg : 0;
    for (unsigned i = 0; i < count && i < 8; i++)
        said._args[i] = std::int64_t(arguments[i]);

    mutex_enter(p->p_lock);
    if (show_event(p, ksi))
        trace_own_signal(l, &ksi);
}
