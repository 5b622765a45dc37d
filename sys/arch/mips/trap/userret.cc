/*
 * Settles what a thread still owes, or is owed, before it goes back to user mode: new credentials,
 * profiling, signals, preemption and a borrowed priority. Returning threads, forked children and
 * new threads all end in userret(), whose quick test enters the loop of userret_work() only if
 * something is pending or held. ast() is the wider pass and is driven by md_astpending.
 */
#include "arch/mips/trap/userret.h"
#include "abi/ucontext.h"
#include "arch/mips/trap/trap.h"
#include "kern/alloc/kmem.h"
#include "kern/sched/preempt.h"
#include "kern/sched/runq.h"
#include "kern/sched/switch.h"
#include "kern/thread/life.h"
#include "kern/time/timer/profclock.h"
#include "machine/signal.h"
#include "machine/thread.h"

void userret_schedule(lwp *l)
{
    // With a count still held the thread is not preempted; ast() then reaches the assertion in
    // userret_work().
    if ((l->l_blcnt | l->l_psrefs) != 0)
        l->l_md.md_astpending = 1; /* ast() complains */
    else if (l->l_cpu->ci_want_resched || give_up_kernel_priority(l))
        preempt();
}

void userret_work(lwp *l)
{
    cpu_info *ci = l->l_cpu;

    do {
        while (ci->ci_want_resched || (l->l_flag & LW_USERRET)) {
            if (ci->ci_want_resched)
                preempt();
            if (l->l_flag & LW_USERRET)
                lwp_userret(l);
        }
        if (give_up_kernel_priority(l))
            preempt();
    } while (ci->ci_want_resched || (l->l_flag & LW_USERRET) || l->l_kpriority);

    /* Nothing that the kernel holds may come along. */
    KASSERT((l->l_blcnt | l->l_psrefs | ci->ci_mtx_count) == 0);
}

void mi_userret(lwp *l)
{
    userret(l);
}

void ast()
{
    lwp *l = curlwp;

    do {
        // Cleared before the work, so that a request made during it brings another round.
        l->l_md.md_astpending = 0;
        if (l->l_prflag & LPR_CRMOD)
            lwp_update_creds(l);
        if (l->l_pflag & LP_OWEUPC) {
            l->l_pflag &= ~LP_OWEUPC;
            addupc_task(l);
        }
        userret(l);
    } while (l->l_md.md_astpending);
}

void md_call_succeeds(lwp *l)
{
    trapframe *tf = l->l_md.md_utf;

    tf->tf_regs[TF_V0] = 0;
    tf->tf_regs[TF_A3] = 0;
}

void md_child_return(lwp *l)
{
    md_call_succeeds(l);
    l->l_md.md_utf->tf_regs[TF_V1] = 1;
    userret(l);
}

void startlwp(void *argument)
{
    auto *context = static_cast<ucontext_t *>(argument);
    lwp *l = curlwp;

    [[maybe_unused]] int error = cpu_setmcontext(l, &context->uc_mcontext, context->uc_flags);
    KASSERT(error == 0);
    kmem_delete(context);
    userret(l);
}

void cpu_spawn_return(lwp *l)
{
    userret(l);
}
