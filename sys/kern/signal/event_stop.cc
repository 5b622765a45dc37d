/* Stops in which a traced process tells its debugger what it is doing. */
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/syscall/sysent.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"

static bool wants_events(const proc *p)
{
    return (p->p_slflag & PSL_TRACED) && p->p_xsig != SIGKILL &&
           !sigismember(&p->p_sigpend.sp_set, SIGKILL);
}

namespace
{
enum class outcome {
    shown,
    unwanted, /* no debugger is there any more, or the process is killed */
    ending,   /* by another thread, so that this one has to end as well */
};
} // namespace

/* Stop the process until its debugger has seen the event. Another stop may come first. */
static outcome show_event(proc *p, const ksiginfo &ksi) RELEASES(p->p_lock)
{
    while (is_stopping(p) && (p->p_sflag & PS_WEXIT) == 0 && wants_events(p))
        sigswitch_unlock_and_switch_away(p);

    outcome result = outcome::shown;
    if (p->p_sflag & PS_WEXIT) {
        result = outcome::ending;
    } else if (!wants_events(p)) {
        result = outcome::unwanted;
    } else {
        p->p_xsig = SIGTRAP;
        p->p_sigctx.ps_faked = true;
        p->p_sigctx.ps_lwp = ksi.ksi_lid;
        p->p_sigctx.ps_info = ksi.ksi_info;
        sigswitch(p, 0, SIGTRAP);
    }
    mutex_exit(p->p_lock);
    return result;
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
    switch (show_event(curproc(), ksi)) {
    case outcome::shown:
        break;
    case outcome::unwanted:
        return;
    case outcome::ending:
        if (event == PTRACE_LWP_EXIT)
            return;
        lwp_exit(l);
        panic("eventswitch");
    }

    if (code == TRAP_CHLD) {
        mutex_guard guard(proc_lock);
        while (l->l_vforkwaiting && cv_wait_unless_killed(&l->l_waitcv, &proc_lock))
            continue;
    }
    trace_own_signal(l, &ksi);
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
    switch (show_event(p, ksi)) {
    case outcome::shown:
        trace_own_signal(l, &ksi);
        break;
    case outcome::unwanted:
        break;
    case outcome::ending:
        lwp_exit(l);
        panic("proc_stoptrace");
    }
}
