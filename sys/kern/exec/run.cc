/*
 * The second half of an exec: the new program takes the place of the old one. A process that
 * fails here has neither, and has to end.
 */
#include "abi/errno.h"
#include "abi/siginfo.h"
#include "abi/stat.h"
#include "io/descriptor/event.h"
#include "io/descriptor/filedesc.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "kern/cpu/pcu.h"
#include "kern/exec/exec.h"
#include "kern/exec/exec_image.h"
#include "kern/hook/hooks.h"
#include "kern/hook/moments.h"
#include "kern/process/accounting.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/life/emul.h"
#include "kern/process/life/exit.h"
#include "kern/process/proc.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/signal/signal.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/thread/lwpctl.h"
#include "kern/thread/ras.h"
#include "kern/time/timer/profclock.h"
#include "kern/time/timer/ptimer.h"
#include "kern/trace/ktrace.h"
#include "lib/libkern/string.h"
#include "lib/libkern/text.h"
#include "uvm/map/map.h"
#include "vfs/name/cwd.h"
#include "vfs/vnode/vnode.h"
#include <utility>

/* The locks that a ceiling is for were in the old program's memory. */
static void leave_ceilings(lwp *l)
{
    lwp_lock(l);
    l->l_protectdepth = 0;
    sched_protectpri(l, -1);
    lwp_unlock(l);
}

/* Who asked for it is gone, and nobody else could continue the thread. */
static void forget_suspension(lwp *l)
{
    lwp_lock(l);
    l->l_flag &= ~LW_WSUSPEND;
    lwp_unlock(l);
}

/* What belongs to the old program's memory. */
static void leave_old_program(lwp *l)
{
    proc *p = l->l_proc;

    call_all(at_lwp_cleanup, l);
    if (p->p_lwpctl)
        lwp_ctl_exit();
    if (l->l_protectdepth != 0)
        leave_ceilings(l);
    if (l->l_flag & LW_WSUSPEND)
        forget_suspension(l);
    if (p->p_timers)
        ptimers_free(p, TIMERS_POSIX);
}

static void trace_descriptors(const filedesc *fdp) HAS_IT_ALONE
{
    for (int fd = 0; fd <= fdp->fd_lastfile; fd++) {
        const fdfile *ff = fdp->fd_dt->dt_ff[fd];
        if (const file *fp = ff ? ff->ff_file : nullptr)
            ktr_execfd(fd, fp->f_type);
    }
}

/* What the process keeps, but not as it was. */
static void reset_process(lwp *l)
{
    proc *p = l->l_proc;

    cwdexec(p);
    fd_closeexec();
    if (ktrace_on)
        trace_descriptors(p->p_fd);
    execsigs(p);

    mutex_guard guard(*p->p_lock);
    l->l_ctxlink = 0;
    p->p_acflag &= ~AFORK;
    p->p_flag |= PK_EXEC;
}

/* Does the file lend its owner's or its group's rights? Not to those whom a debugger controls. */
static bool changes_identity(const lwp *l, const vattr *va)
{
    if (l->l_proc->p_slflag & PSL_TRACED)
        return false;
    return ((va->va_mode & S_ISUID) && kauth_cred_geteuid(l->l_cred) != va->va_uid) ||
           ((va->va_mode & S_ISGID) && kauth_cred_getegid(l->l_cred) != va->va_gid);
}

static int take_identity(lwp *l, const execve_data *data)
{
    proc *p = l->l_proc;
    const vattr *va = data->ed_image.ep_vap;

    /* Nobody may look into the process from here on, however long the rest takes. */
    proc_crmod_enter();
    proc_crmod_leave(nullptr, nullptr, true);
    if (data->ed_arginfo.ps_nargvstr == 0)
        return EINVAL;
    if (p->p_tracep != nullptr) {
        mutex_guard guard(ktrace_lock);
        if (p->p_tracep && !(unsigned(p->p_traceflag) & KTR_PERSISTENT))
            ktracer->release(p);
    }
    {
        /* The old program may have ordered some that it could not send to the new one. */
        mutex_guard guard(proc_lock);
        reset_exit_signals(p);
    }
    l->l_cred = kauth_cred_copy(l->l_cred);
    if (va->va_mode & S_ISUID) {
        uid_find(va->va_uid);
        kauth_cred_seteuid(l->l_cred, va->va_uid);
    }
    if (va->va_mode & S_ISGID)
        kauth_cred_setegid(l->l_cred, va->va_gid);
    return 0;
}

static int settle_identity(lwp *l, const execve_data *data, bool *changes)
{
    proc *p = l->l_proc;

    if (l->l_prflag & LPR_CRMOD)
        lwp_update_creds(l); /* of a thread that is gone now */
    *changes = changes_identity(l, data->ed_image.ep_vap);
    if (*changes) {
        if (int error = take_identity(l, data))
            return error;
    } else if (kauth_cred_geteuid(l->l_cred) == kauth_cred_getuid(l->l_cred) &&
               kauth_cred_getegid(l->l_cred) == kauth_cred_getgid(l->l_cred)) {
        mutex_guard guard(*p->p_lock);
        p->p_flag &= ~PK_SUGID;
    }
    {
        mutex_guard guard(*p->p_lock);
        p->p_flag &= ~PK_UNREADABLE;
        if (data->ed_image.ep_flags & EXEC_UNREADABLE)
            p->p_flag |= PK_UNREADABLE;
    }

    const uid_t uid = kauth_cred_geteuid(l->l_cred);
    const gid_t gid = kauth_cred_getegid(l->l_cred);
    if (uid != kauth_cred_getsvuid(l->l_cred) || gid != kauth_cred_getsvgid(l->l_cred)) {
        l->l_cred = kauth_cred_copy(l->l_cred);
        kauth_cred_setsvuid(l->l_cred, uid);
        kauth_cred_setsvgid(l->l_cred, gid);
    }
    if (l->l_cred != p->p_cred) {
        kauth_cred_hold(l->l_cred);
        mutex_enter(p->p_lock);
        kauth_cred *old = std::exchange(p->p_cred, l->l_cred);
        mutex_exit(p->p_lock);
        kauth_cred_free(old);
    }
    return 0;
}

static void release_vfork_parent(lwp *l)
{
    proc *p = l->l_proc;
    mutex_guard guard(proc_lock);

    if (!(p->p_lflag & PL_PPWAIT))
        return; /* it has ended */
    const bool same_cpu = p->p_vforklwp->l_cpu == l->l_cpu;
    wake_vfork_parent(l);
    sched_vforkexec(l, same_cpu);
    mutex_guard process_guard(*p->p_lock);
    offer_what_is_left(p, nullptr); /* which was held back */
}

/* The program's memory, and the file that it is mapped from. */
static int load_image(lwp *l, exec_image *epp)
{
    vnode *vp = epp->ep_vp;

    vref(vp);
    if (vnode *old = std::exchange(l->l_proc->p_textvp, vp))
        vrele(old);
    const int error = exec_run_vmcmds(l, epp);
    epp->ep_vp = nullptr;
    vn_close(vp, FREAD, l->l_cred);
    return error;
}

/* A program that was given by its descriptor may have no name. */
static void name_process(proc *p, const char *path)
{
    const char *slash = strrchr(path, '/'), *last = slash ? slash + 1 : path;
    char *name = kmem_strdupsize(*path ? path : "/", nullptr, KM_SLEEP);

    mutex_enter(p->p_lock);
    strlcpy(p->p_comm, *path ? last : "*fexecve*", sizeof(p->p_comm));
    silence_controls(p->p_comm);
    std::swap(p->p_path, name);
    mutex_exit(p->p_lock);
    kmem_strfree(name);
}

static void change_personality(proc *p, exec_image *epp)
{
    const emul *old = p->p_emul, *fresh = epp->ep_esch->es_emul;

    if (vnode *root = std::exchange(epp->ep_emul_root, nullptr)) {
        rw_write_guard guard(p->p_cwdi->cwdi_lock);
        p->p_cwdi->cwdi_edir = root;
    }
    if (old && old != fresh && old->e_proc_exit)
        old->e_proc_exit(p);
    if (fresh->e_proc_exec)
        fresh->e_proc_exec(p, epp);
    p->p_emul = fresh;
    p->p_execsw = epp->ep_esch;
    fresh->e_syscall_intern(p);
    if (ktrace_on) {
        mutex_guard guard(ktrace_lock);
        if (ktr_point(KTR_EMUL))
            p->p_traceflag |= KTR_EMUL_PENDING;
    }
}

/*
 * Everything between the old program's end and the new one's first instruction. The arguments move
 * first, as others wait for their room, and the rest may have to wait for a file server.
 */
static int replace_program(lwp *l, execve_data *data)
{
    proc *p = l->l_proc;
    exec_image *epp = &data->ed_image;
    vaddr_t stack;
    bool has_other_rights;

    leave_old_program(l);
    exec_replace_space(l, epp);
    if (int error = settle_identity(l, data, &has_other_rights))
        return error;
    if (int error = exec_map_stack(l, epp))
        return error;
    if (int error = exec_move_arguments(l, data, &stack))
        return error;

    reset_process(l);
    if (has_other_rights)
        if (int error = fd_checkstd())
            return error;
    ras_purgeall();
    if (p->p_stflag & PST_PROFIL) {
        mutex_spin_guard guard(p->p_stmutex);
        stopprofclock(p);
    }
    if (p->p_lflag & PL_PPWAIT)
        release_vfork_parent(l);

    if (int error = load_image(l, epp))
        return error;
    name_process(p, epp->ep_resolvedname);
    doexechooks(p);
    epp->ep_esch->es_emul->e_setregs(l, epp, stack);
    if (epp->ep_esch->es_setregs)
        epp->ep_esch->es_setregs(l, epp, stack);
    lwp_setprivate(l, nullptr);
    pcu_discard_all(l);
    if (p->p_klist)
        knote_proc_exec(p);
    if (epp->ep_esch->es_emul->e_path)
        emul_find_root(l, epp);
    change_personality(p, epp);
    return 0;
}

void exec_show_process(lwp *l, bool is_spawn)
{
    proc *p = l->l_proc;

    if (!is_spawn)
        eventswitch_if(0, TRAP_EXEC, 0, 0);
    /* A spawned child is seen for the first time. */
    if (p->p_sflag & (is_spawn ? PS_STOPEXEC | PS_STOPFORK : PS_STOPEXEC)) {
        mutex_guard guard(*p->p_lock);
        stop_for_a_look(p);
    }
}

int execve_runproc(lwp *l, execve_data *data)
{
    proc *p = proc_of(l);

    KASSERT(rw_lock_held(&exec_lock));
    KASSERT(rw_write_held(&p->p_reflock));
    KASSERT(data != NULL);
    KASSERT(p->p_nlwps == 1);
    const int error = replace_program(l, data);
    execve_free_data(data);
    execve_unlock(l);
    if (error)
        uvm_deallocate(&p->p_vmspace->vm_map_, 0, VM_MAXUSER_ADDRESS);
    return error;
}
