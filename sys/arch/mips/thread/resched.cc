/* How the scheduler gets a thread's attention, and what the CPU does without one. */
#include "arch/mips/cpu/stubs.h"
#include "kern/sched/preempt.h"
#include "kern/thread/lwp.h"
#include "machine/thread.h"

void cpu_need_resched(cpu_info *, lwp *l, unsigned flags)
{
    KASSERT(kpreempt_disabled());
    if (!(flags & (RESCHED_REMOTE | RESCHED_KPREEMPT)))
        l->l_md.md_astpending = 1;
}

void cpu_signotify(lwp *l)
{
    KASSERT(kpreempt_disabled());
    KASSERT(lwp_locked(l, NULL));
    if (l->l_cpu == curcpu())
        l->l_md.md_astpending = 1;
}

void cpu_need_proftick(lwp *l)
{
    KASSERT(kpreempt_disabled());
    KASSERT(l->l_cpu == curcpu());
    l->l_pflag |= LP_OWEUPC;
    l->l_md.md_astpending = 1;
}

void cpu_idle()
{
    cpu_info *ci = curcpu();

    while (!ci->ci_want_resched) {
        KASSERT_TEXT(ci->ci_softints == 0, "ci->ci_data.cpu_softints == 0");
        mips_locoresw[LOCORESW_CPU_IDLE]();
    }
}
