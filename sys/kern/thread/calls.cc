/* The system calls by which a program makes threads and tells them what to do. */
#include "abi/errno.h"
#include "abi/lwp.h"
#include "abi/lwpctl.h"
#include "kern/alloc/kmem.h"
#include "kern/process/life/emul.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/signal/fate.h"
#include "kern/signal/signal.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/thread/lwpctl.h"
#include "kern/thread/park.h"
#include "kern/thread/syscalls.h"
#include "machine/copy.h"
#include "machine/signal.h"
#include "uvm/glue.h"

static constexpr stack_t lwp_ss_init = {.ss_flags = SS_DISABLE};

/* Where a new thread begins, on its way to user mode. */
static void mi_startlwp(void *context)
{
    const lwp *l = curlwp;

    l->l_proc->p_emul->e_startlwp(context);
    eventswitch_if(PSL_TRACELWP_CREATE, TRAP_LWP, PTRACE_LWP_CREATE, l->l_lid);
}

int do_lwp_create(lwp *l, ucontext_t *context, unsigned flags, lwp **created, const sigset_t *mask)
{
    void *uarea = uvm_uarea_alloc();

    if (!uarea)
        return ENOMEM;
    int error = lwp_create(l, l->l_proc,
                           {.entry = {.function = mi_startlwp, .argument = context},
                            .uarea = uarea,
                            .flags = flags & LWP_DETACHED,
                            .sigmask = mask,
                            .sigstk = &lwp_ss_init},
                           created);
    if (error)
        uvm_uarea_free(uarea);
    return error;
}

/* A thread that never ran, and that its creator does not know of: nobody will wait for it. */
static void end_before_start(lwp *l)
{
    proc *p = l->l_proc;
    {
        mutex_guard guard(*p->p_lock);
        if ((l->l_prflag & LPR_DETACHED) == 0) {
            l->l_prflag |= LPR_DETACHED;
            p->p_ndlwps++;
        }
    }
    lwp_exit(l);
}

static int create_with_context(lwp *l, const sys__lwp_create_args *uap, ucontext_t *context)
{
    lwp *created;

    if (int error = copyin_ucontext(uap->ucp, context))
        return error;
    if ((context->uc_flags & _UC_CPU) == 0)
        return EINVAL;
    if (int error = cpu_mcontext_validate(l, &context->uc_mcontext))
        return error;
    const sigset_t *mask = context->uc_flags & _UC_SIGMASK ? &context->uc_sigmask : &l->l_sigmask;
    if (int error = do_lwp_create(l, context, uap->flags, &created, mask))
        return error;
    if (int error = copyout(created->l_lid, uap->new_lwp)) {
        end_before_start(created);
        return error;
    }
    lwp_start(created, uap->flags);
    return 0;
}

int sys__lwp_create(lwp *l, const sys__lwp_create_args *uap, register_t *)
{
    auto *context = kmem_new<ucontext_t>();

    int error = create_with_context(l, uap, context);
    if (error)
        kmem_delete(context);
    return error;
}

int sys__lwp_exit(lwp *l, const void *, register_t *)
{
    lwp_exit(l);
    return 0;
}

int sys__lwp_self(lwp *l, const void *, register_t *retval)
{
    *retval = l->l_lid;
    return 0;
}

int sys__lwp_getprivate(lwp *l, const void *, register_t *retval)
{
    *retval = reinterpret_cast<register_t>(l->l_private);
    return 0;
}

int sys__lwp_setprivate(lwp *l, const sys__lwp_setprivate_args *uap, register_t *)
{
    return lwp_setprivate(l, uap->ptr.pointer());
}

int sys__lwp_wait(lwp *l, const sys__lwp_wait_args *uap, register_t *)
{
    lwpid_t departed;
    {
        mutex_guard guard(*l->l_proc->p_lock);
        if (int error = lwp_wait(l, uap->wait_for, &departed, false))
            return error;
    }
    return uap->departed ? copyout(departed, uap->departed) : 0;
}

/* Until the other thread has stopped. */
static int wait_until_suspended(proc *p, lwpid_t target) LETS_GO(p->p_lock)
{
    for (;;) {
        const lwp *other = lwp_find(p, target);
        if (!other)
            return ESRCH;
        if (next_fate(other) <= fate::hold_still)
            return ERESTART;
        if (other->l_stat == LSSUSPENDED || (other->l_flag & LW_WSUSPEND) == 0)
            return 0;
        if (cv_wait_sig(&p->p_lwpcv, p->p_lock))
            return ERESTART;
    }
}

int sys__lwp_suspend(lwp *l, const sys__lwp_suspend_args *uap, register_t *)
{
    proc *p = l->l_proc;
    mutex_guard guard(*p->p_lock);

    lwp *target = lwp_find(p, uap->target);
    if (!target)
        return ESRCH;
    const int worker = p->p_aio != nullptr; /* it may have stopped already */
    if (target == l && p->p_nrlwps - worker <= 1)
        return EDEADLK; /* nobody could continue it */
    lwp_lock(target);
    if (int error = lwp_suspend(l, target)) /* unlocks it */
        return error;
    /* The caller itself stops on its way back to the program. */
    return target == l ? 0 : wait_until_suspended(p, uap->target);
}

int sys__lwp_continue(lwp *l, const sys__lwp_continue_args *uap, register_t *)
{
    mutex_guard guard(*l->l_proc->p_lock);

    lwp *target = lwp_find(l->l_proc, uap->target);
    if (!target)
        return ESRCH;
    lwp_lock(target);
    lwp_continue(target); /* unlocks it */
    return 0;
}

int sys__lwp_wakeup(lwp *l, const sys__lwp_wakeup_args *uap, register_t *)
{
    mutex_guard guard(*l->l_proc->p_lock);

    lwp *target = lwp_find(l->l_proc, uap->target);
    if (!target)
        return ESRCH;
    lwp_lock(target);
    target->l_flag |= LW_CANCELLED;
    if (target->l_syncobj != &lwp_park_syncobj)
        target->l_flag |= LW_UNPARKED;
    if (target->l_stat != LSSLEEP) {
        lwp_unlock(target);
        return ENODEV;
    }
    if ((target->l_flag & LW_SINTR) == 0) {
        lwp_unlock(target);
        return EBUSY;
    }
    lwp_unsleep(target, true);
    return 0;
}

int sys__lwp_detach(lwp *l, const sys__lwp_detach_args *uap, register_t *)
{
    proc *p = l->l_proc;

    mutex_enter(p->p_lock);
    lwp *target = uap->target == l->l_lid ? l : proc_find_lwp(p, uap->target);
    if (!target || (target->l_prflag & LPR_DETACHED)) {
        mutex_exit(p->p_lock);
        return target ? EINVAL : ESRCH;
    }
    target->l_prflag |= LPR_DETACHED;
    p->p_ndlwps++;
    if (target->l_stat == LSZOMB) {
        lwp_free(p, target, false);
        return 0;
    }
    /* Who waits for a thread may have nobody left to wait for. */
    cv_broadcast(&p->p_lwpcv);
    mutex_exit(p->p_lock);
    return 0;
}

int sys__lwp_ctl(lwp *, const sys__lwp_ctl_args *uap, register_t *)
{
    vaddr_t address;

    if (uap->features & ~(LWPCTL_FEATURE_CURCPU | LWPCTL_FEATURE_PCTR))
        return ENODEV;
    if (int error = lwp_ctl_alloc(&address))
        return error;
    return copyout(address, uap->address);
}
