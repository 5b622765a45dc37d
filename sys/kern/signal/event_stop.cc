/* Stops in which a traced process tells its debugger what it is doing. */
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/syscall/sysent.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"

namespace
{
enum class may { stop, go_on, retry };
} // namespace

/* With p_lock held; also proc_lock, when `both`. They are released unless the answer is to stop. */
static may ask_to_stop(lwp *l, bool both)
{
    proc *p = l->l_proc;

    if (p->p_xsig == SIGKILL || sigismember(&p->p_sigpend.sp_set, SIGKILL) ||
        (p->p_slflag & PSL_TRACED) == 0) {
        mutex_exit(p->p_lock);
        if (both)
            mutex_exit(&proc_lock);
        return may::go_on;
    }
    if (!is_stopping(p))
        return may::stop;
    if (both)
        mutex_exit(&proc_lock);
    sigswitch_unlock_and_switch_away(l);
    if (both)
        mutex_enter(&proc_lock);
    mutex_enter(p->p_lock);
    return may::retry;
}

static void report_event(lwp *l, const ksiginfo &ksi, bool proc_lock_held)
{
    proc *p = l->l_proc;

    p->p_xsig = SIGTRAP;
    p->p_sigctx.ps_faked = true;
    p->p_sigctx.ps_lwp = l->l_lid;
    p->p_sigctx.ps_info = ksi.ksi_info;
    sigswitch(0, SIGTRAP, proc_lock_held);
}

void eventswitch(int code, int event, int entity)
{
    lwp *l = curlwp;
    proc *p = l->l_proc;
    ksiginfo ksi = {.ksi_flags = KSI_TRAP, .ksi_lid = l->l_lid};
    siginfo_data &info = ksi.ksi_info;

    KASSERT(mutex_owned(&proc_lock));
    KASSERT(mutex_owned(p->p_lock));
    KASSERT(p->p_pptr != initproc);
    KASSERT((l->l_flag & LW_SYSTEM) == 0);

    for (;;) {
        if (p->p_sflag & PS_WEXIT) {
            mutex_exit(p->p_lock);
            mutex_exit(&proc_lock);
            if (event == PTRACE_LWP_EXIT)
                return;
            lwp_exit(l);
            panic("eventswitch");
        }
        may answer = ask_to_stop(l, true);
        if (answer == may::go_on)
            return;
        if (answer == may::stop)
            break;
    }
    info._signo = SIGTRAP;
    info._code = code;
    info._reason._ptrace_state._pe_report_event = event;
    info._reason._ptrace_state._pe_other_pid = entity;
    report_event(l, ksi, true);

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
    mutex_enter(p->p_lock);
    if ((p->p_slflag & born_traced) != born_traced) {
        mutex_exit(p->p_lock);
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
    for (;;) {
        if (p->p_sflag & PS_WEXIT) {
            mutex_exit(p->p_lock);
            lwp_exit(l);
            panic("proc_stoptrace");
        }
        may answer = ask_to_stop(l, false);
        if (answer == may::go_on)
            return;
        if (answer == may::stop)
            break;
    }
    report_event(l, ksi, false);
    trace_own_signal(l, &ksi);
}
