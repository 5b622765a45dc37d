/*
 * Gives a CPU the thread that it falls back on when its queue is empty. create_idle_lwp makes and
 * marks the thread and records it in the CPU's data; idle_loop is its body and never returns. Each
 * round waits once and then looks for work, and the thread switches away only if there is some,
 * coming back to the same place when the CPU is idle again.
 */
#include "kern/sched/idle.h"
#include "kern/cpu/cpu.h"
#include "kern/cpu/cpuset.h"
#include "kern/sched/preempt.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "machine/thread.h"
#include "uvm/glue.h"

static bool nothing_to_run(const cpu_info *ci)
{
    // A pending request counts as work even with an empty queue, since only a switch deals with
    // it.
    return !sched_curcpu_runnable_p() && ci->ci_want_resched == 0;
}

static void wait_for_work(cpu_info *ci)
{
    sched_idle();
    // sched_idle() may have brought work here, so the queue is looked at again before the slower
    // steps.
    if (sched_curcpu_runnable_p())
        return;
    if ((ci->ci_schedstate.spc_flags & SPCF_OFFLINE) == 0)
        uvm_idle();
    /* An interrupt from here to the wait itself makes the machine look again. */
    if (!sched_curcpu_runnable_p())
        cpu_idle();
}

/* An idle thread is always LSIDL; that it has the CPU shows in LP_RUNNING and `cpu_onproc`. */
static void idle_loop(void *)
{
    lwp *l = curlwp;
    cpu_info *ci = l->l_cpu;
    schedstate_percpu *spc = &ci->ci_schedstate;

    lwp_lock(l);
    KASSERT(lwp_locked(l, spc->spc_lwplock));
    kcpuset_atomic_set(kcpuset_running, ci->ci_data.cpu_index);
    spc->spc_flags |= SPCF_RUNNING;
    KASSERT((l->l_pflag & LP_RUNNING) != 0);
    l->l_stat = LSIDL;
    lwp_unlock(l);
    spl0();

    for (;;) {
        KASSERT((l->l_flag & LW_IDLE) != 0);
        KASSERT_TEXT(ci == curcpu() && l == curlwp, "ci == curcpu()");
        KASSERT_TEXT(ci->ci_data.cpu_onproc == l, "CURCPU_IDLE_P()");
        KASSERT(l->l_priority == PRI_IDLE);

        wait_for_work(ci);
        if (nothing_to_run(ci))
            continue;

        KASSERT_TEXT(l->l_mutex == spc->spc_lwplock,
                     "l->l_mutex == l->l_cpu->ci_schedstate.spc_lwplock");
        switch_away(l);
        KASSERT(curlwp == l);
        KASSERT(l->l_stat == LSIDL);
    }
}

int create_idle_lwp(cpu_info *ci)
{
    lwp *l;

    KASSERT(ci->ci_data.cpu_idlelwp == NULL);
    int error = kthread_create({.function = idle_loop,
                                .priority = PRI_IDLE,
                                .flags = KTHREAD_IDLE | KTHREAD_MPSAFE,
                                .cpu = ci},
                               &l, "idle/%u", ci->ci_data.cpu_index);
    if (error)
        panic("create_idle_lwp: error %d", error);

    lwp_lock(l);
    l->l_flag |= LW_IDLE;
    // The boot CPU is still running lwp0, so its idle thread must not be marked as running. On
    // another CPU the idle thread counts as running from the start, which idle_loop asserts.
    if (ci != lwp0.l_cpu) {
        l->l_stat = LSIDL;
        l->l_pflag |= LP_RUNNING;
        ci->ci_data.cpu_onproc = l;
    }
    lwp_unlock(l);
    ci->ci_data.cpu_idlelwp = l;
    return 0;
}
