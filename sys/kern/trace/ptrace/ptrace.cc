/* The system call of debuggers: who may ask what of whom. */
#include "kern/trace/ptrace/ptrace.h"
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/hook/module.h"
#include "kern/process/life/hold.h"
#include "kern/process/life/pidtable.h"
#include "kern/syscall/module_call.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/trace/syscalls.h"
#include "vfs/name/cwd.h"
#include <utility>

namespace
{

/* What must be true of the target. */
enum : unsigned {
    VISIBLE = 0x1, /* its files are below the debugger's root */
    TRACED = 0x2,  /* by the debugger */
    STOPPED = 0x4, /* and the debugger knows it */
    LOCKED = 0x8,  /* the handler wants the locks */
    OWN = 0x10,    /* a process of the same user; for the other requests it once was */

    LOOKS = VISIBLE | TRACED | STOPPED | OWN,
    CONTROLS = TRACED | STOPPED | LOCKED,
};

// With LOCKED the handler runs inside begin_request, under proc_lock and the target's p_lock.
// Without it the handler runs after both are released, and may then sleep in copyin or copyout.
struct ptrace_rule {
    ptrace_handler *handler;
    unsigned needs;
};

// The request number is the index. The two rules without TRACED, PT_TRACE_ME and PT_ATTACH, are
// sent to check_untraced instead. PT_KILL and PT_STOP leave out STOPPED, so they also reach a
// process that runs.
constinit const ptrace_rule rules[] = {
    [PT_TRACE_ME] = {ptrace_trace_me, LOCKED | OWN},
    [PT_READ_TEXT] = {ptrace_read_word, LOOKS},
    [PT_READ_DATA] = {ptrace_read_word, LOOKS},
    [3] = {},
    [PT_WRITE_TEXT] = {ptrace_write_word, LOOKS},
    [PT_WRITE_DATA] = {ptrace_write_word, LOOKS},
    [6] = {},
    [PT_CONTINUE] = {ptrace_continue, CONTROLS},
    [PT_KILL] = {ptrace_kill, TRACED | LOCKED},
    [PT_ATTACH] = {ptrace_attach, VISIBLE | LOCKED | OWN},
    [PT_DETACH] = {ptrace_continue, CONTROLS},
    [PT_IO] = {ptrace_io_request, LOOKS},
    [PT_DUMP_CORE] = {ptrace_dump_core, TRACED | STOPPED},
    [PT_LWP_INFO] = {ptrace_lwp_info, TRACED | STOPPED},
    [PT_CONTINUE_TO_CALL] = {ptrace_continue, CONTROLS},
    [PT_SKIP_CALL] = {ptrace_skip_call, CONTROLS},
    [PT_SET_EVENTS] = {ptrace_set_events, TRACED | STOPPED | OWN},
    [PT_GET_EVENTS] = {ptrace_get_events, TRACED | STOPPED | OWN},
    [PT_GET_STATE] = {ptrace_get_state, TRACED | STOPPED | OWN},
    [PT_SET_SIGINFO] = {ptrace_set_siginfo, LOOKS},
    [PT_GET_SIGINFO] = {ptrace_get_siginfo, LOOKS},
    [PT_RESUME] = {ptrace_resume, TRACED | STOPPED},
    [PT_SUSPEND] = {ptrace_suspend, TRACED | STOPPED},
    [PT_STOP] = {ptrace_stop, TRACED | LOCKED},
    [PT_LWP_STATUS] = {ptrace_lwp_status, TRACED | STOPPED},
    [PT_LWP_NEXT_STATUS] = {ptrace_lwp_next_status, TRACED | STOPPED},
    [PT_SET_PASS] = {ptrace_set_pass, TRACED | STOPPED},
    [PT_GET_PASS] = {ptrace_get_pass, TRACED | STOPPED},
    [28] = {},
    [29] = {},
    [30] = {},
    [31] = {},
    [32] = {},
    [PT_GET_REGS] = {ptrace_registers, LOOKS},
    [PT_SET_REGS] = {ptrace_registers, LOOKS},
    [PT_GET_FPREGS] = {ptrace_registers, LOOKS},
    [PT_SET_FPREGS] = {ptrace_registers, LOOKS},
};

} // namespace

// Null for a number outside the table and for a gap in it: 3 is in range, but its handler is null.
// The sign is tested before the cast, and the size after it.
static const ptrace_rule *find_rule(int number)
{
    const bool exists = number >= 0 && unsigned(number) < std::size(rules);
    return exists && rules[number].handler ? &rules[number] : nullptr;
}

// Finds the target and holds it, so that it stays usable once both locks are released. For
// PT_TRACE_ME the pid is ignored, since the caller is its own target.
static int find_target(ptrace_request &r, pid_t pid, process_hold *held)
{
    mutex_guard guard(proc_lock);
    proc *p = r.number == PT_TRACE_ME ? r.l->l_proc : proc_find(pid);
    if (!p)
        return ESRCH;
    mutex_guard process_guard(*p->p_lock);
    // A process that the caller may not see gives the same error as one that does not exist, so
    // the answer does not reveal it.
    if (kauth_authorize_process(r.l->l_cred, KAUTH_PROCESS_SEE, p,
                                KAUTH_ARG(KAUTH_REQ_PROCESS_SEE_ENTRY)))
        return ESRCH;
    r.target = p;
    // Taken under the locks with which the process was found, or it could end in between.
    return held->take(p) ? 0 : EBUSY;
}

/* The target can be traced, and by this process. */
static int check_untraced(const proc *debugger, const proc *target, int number) REQUIRES(proc_lock)
{
    if (number == PT_ATTACH) {
        if (target == debugger)
            return EINVAL;
        // A parent that waits in vfork for the debugger itself cannot be attached to: it goes on
        // only when its child does.
        if ((target->p_flag & PK_SYSTEM) || debugger == initproc ||
            (target == debugger->p_pptr && (debugger->p_lflag & PL_PPWAIT)))
            return EPERM;
    } else if (target == initproc || target->p_pptr == initproc) {
        // PT_TRACE_ME would make the parent the debugger, so a child of init cannot ask for it.
        return EPERM;
    }
    return target->p_slflag & PSL_TRACED ? EBUSY : 0;
}

/* With both locks held. */
static int check_target(const ptrace_request &r, unsigned needs) REQUIRES(proc_lock)
{
    const proc *debugger = r.l->l_proc, *target = r.target;

    if (P_ZOMBIE(target))
        return ESRCH; /* it cannot complete its end meanwhile, but it has begun */
    if ((needs & TRACED) == 0) {
        if (int error = check_untraced(debugger, target, r.number))
            return error;
    } else {
        if ((target->p_slflag & PSL_TRACED) == 0)
            return EPERM;
        const bool is_stopped = target->p_stat == SSTOP && target->p_waited;
        // EPERM above means that nobody traces the target. EBUSY means that another process does,
        // or that the target has not stopped and been waited for.
        if (target->p_pptr != debugger || ((needs & STOPPED) && !is_stopped))
            return EBUSY;
    }
    // The number and the debugger's thread arrive in ptrace_listener_cb as `number` and
    // `debugger`.
    return kauth_authorize_process(r.l->l_cred, KAUTH_PROCESS_TRACE, r.target, KAUTH_ARG(r.number),
                                   r.l);
}

int ptrace_update_lwp(ptrace_request &r, lwpid_t id)
{
    if (id == 0 || id == r.thread->l_lid)
        return 0;

    mutex_guard guard(*r.target->p_lock);
    if (r.target->p_nlwps == 1)
        return 0; /* whatever the debugger calls it */
    lwp *l = lwp_find(r.target, id);
    if (!l)
        return ESRCH;
    if (l->l_flag & LW_SYSTEM)
        return EINVAL;
    // The new thread gets its reference before the old one loses its own, so r.thread has one
    // throughout. p_lock is held here, hence lwp_delref2 and not the lwp_delref of sys_ptrace.
    lwp_addref(l);
    lwp_delref2(std::exchange(r.thread, l));
    return 0;
}

/* With both locks held: is all as the request wants it? Then it has a thread, to be given back. */
static int begin_request(ptrace_request &r, const ptrace_rule &rule)
    REQUIRES(r.target->p_lock, proc_lock)
{
    if (int error = check_target(r, rule.needs))
        return error;
    lwp *l = lwp_find_first(r.target);
    if (!l)
        return ESRCH;
    lwp_addref(l);
    // Stored before the handler runs, so that sys_ptrace gives the reference back even when the
    // handler fails.
    r.thread = l;
    return rule.needs & LOCKED ? rule.handler(r) : 0;
}

int sys_ptrace(lwp *l, const sys_ptrace_args *uap, register_t *retval)
{
    ptrace_request r = {.l = l,
                        .target = nullptr,
                        .thread = nullptr,
                        .number = uap->req,
                        .address = uap->addr.address(),
                        .data = uap->data,
                        .result = retval};
    process_hold held;

    // The target comes before the rule: an unknown request for a process that is not there gives
    // ESRCH, not EINVAL.
    if (int error = find_target(r, uap->pid, &held))
        return error;
    const ptrace_rule *rule = find_rule(r.number);
    if (!rule)
        return EINVAL;
    if ((rule->needs & VISIBLE) && !proc_isunder(r.target, l))
        return EPERM;
    int error;
    {
        // find_target has released both locks, so the target may have changed since. Its state is
        // checked here, in the same locked stretch in which a LOCKED handler acts.
        mutex_guard guard(proc_lock);
        mutex_guard process_guard(*r.target->p_lock);
        error = begin_request(r, *rule);
    }
    if (!error && (rule->needs & LOCKED) == 0)
        error = rule->handler(r);
    // Null if begin_request failed before it chose a thread. Otherwise it is the first thread, or
    // the one that ptrace_update_lwp put in its place.
    if (r.thread)
        lwp_delref(r.thread);
    return error;
}

/* The superuser may trace all; others what is theirs, unless it has rights that they have not. */
static int ptrace_listener_cb(kauth_cred *cred, std::uint64_t, void *, void *target, void *number,
                              void *debugger, void *)
{
    const auto *p = static_cast<const proc *>(target);
    const ptrace_rule *rule = find_rule(reinterpret_cast<long>(number));

    // Deferring leaves the answer to other listeners.
    if (!rule)
        return KAUTH_RESULT_DEFER;
    /*
     * The child of a debugger that nobody may read shows nothing by asking to be traced, nor does a
     * program by the processor time that it has used.
     */
    const bool shows = debugger && number != KAUTH_ARG(PT_TRACE_ME);
    const unsigned hidden = shows ? PK_SUGID | PK_UNREADABLE : unsigned{PK_SUGID};
    const bool is_own =
        kauth_cred_getuid(cred) == kauth_cred_getuid(p->p_cred) && (p->p_flag & hidden) == 0;
    // Rules without OWN have TRACED, so when check_target asks, it has already found the caller to
    // be the debugger. PT_CONTINUE is thus allowed even if the target has changed its user since,
    // while PT_READ_DATA must pass is_own again.
    return is_own || (rule->needs & OWN) == 0 ? KAUTH_RESULT_ALLOW : KAUTH_RESULT_DEFER;
}

// Kept from MODULE_CMD_INIT, so that MODULE_CMD_FINI can take the same listener away.
static constinit kauth_listener *listener = nullptr;

static int ptrace_common_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        listener = kauth_listen_for("org.quarix.kauth.process", ptrace_listener_cb,
                                    kauth_numbers({KAUTH_PROCESS_TRACE}));
        return 0;
    case MODULE_CMD_FINI:
        kauth_unlisten_scope(listener);
        return 0;
    default:
        return ENOTTY;
    }
}

static int ptrace_modcmd(modcmd_t command, void *) REQUIRES(kernconfig)
{
    // The empty entry ends the package.
    static constexpr syscall_patch package[] = {module_call<SYS_ptrace, sys_ptrace>, {}};

    switch (command) {
    case MODULE_CMD_INIT:
        return syscall_establish(nullptr, package);
    case MODULE_CMD_FINI:
        return syscall_disestablish(nullptr, package);
    default:
        return ENOTTY;
    }
}

constinit const modinfo ptrace_common_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_EXEC,
    .mi_modcmd = ptrace_common_modcmd,
    .mi_name = "ptrace_common",
};

// The listener of ptrace_common answers what check_target asks, so that module has to be there
// before the system call is.
constinit const modinfo ptrace_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_EXEC,
    .mi_modcmd = ptrace_modcmd,
    .mi_name = "ptrace",
    .mi_required = "ptrace_common",
};
