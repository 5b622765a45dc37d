/*
 * Preemption: at points that a thread chooses, and of the kernel itself. The latter is never
 * asked for unless `sched_kpreempt_pri` is lowered, and happens only where the processor's
 * port can do it.
 */
#include "kern/sched/preempt.h"
#include "kern/base/default_entries.h"
#include "kern/base/evcnt.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "machine/atomic.h"

constinit evcnt kpreempt_ev_crit = {};
constinit evcnt kpreempt_ev_klock = {};
constinit evcnt kpreempt_ev_immed = {};

void synch_init()
{
    static constexpr char group[] = "kpreempt";

    cv_init(&lbolt, "lbolt");
    evcnt_attach_dynamic(&kpreempt_ev_crit, EVCNT_TYPE_MISC, nullptr, group,
                         "defer: critical section");
    evcnt_attach_dynamic(&kpreempt_ev_klock, EVCNT_TYPE_MISC, nullptr, group, "defer: kernel_lock");
    evcnt_attach_dynamic(&kpreempt_ev_immed, EVCNT_TYPE_MISC, nullptr, group, "immediate");
}

bool preempt_needed()
{
    return curcpu()->ci_want_resched != 0;
}

void preempt_point()
{
    if (preempt_needed())
        preempt();
}

void preempt_after_tick(unsigned *since)
{
    if (getticks() - *since > 1) {
        preempt_point();
        *since = getticks();
    }
}

bool kpreempt_disabled()
{
    const lwp *l = curlwp;

    return l->l_nopreempt != 0 || l->l_stat == LSZOMB || (l->l_flag & LW_IDLE) != 0 ||
           (l->l_pflag & LP_INTR) != 0 || cpu_kpreempt_disabled();
}

/* Once for each request. */
static void count_preemption(evcnt &event, unsigned request)
{
    if ((request & DOPREEMPT_COUNTED) == 0)
        event.ev_count++;
}

static bool may_switch(lwp *l, unsigned request, std::uintptr_t where, int level)
{
    if (l->l_blcnt != 0 || l->l_cpu->ci_data.cpu_biglock_wanted) {
        count_preemption(kpreempt_ev_klock, request);
        return false;
    }
    return cpu_kpreempt_enter(where, level);
}

bool kpreempt(std::uintptr_t where)
{
    lwp *l = curlwp;

    for (;;) {
        const unsigned request = l->l_dopreempt;
        if (request == 0)
            return false;

        /* About to block or to exit, or a soft interrupt: it gives up the CPU anyway. */
        if (l->l_stat != LSONPROC || (l->l_pflag & LP_INTR) != 0) {
            atomic_swap_uint(&l->l_dopreempt, 0);
            return true;
        }
        KASSERT((l->l_flag & LW_IDLE) == 0);

        if (l->l_nopreempt != 0) {
            count_preemption(kpreempt_ev_crit, request);
            break;
        }
        int level = splsched();
        if (!may_switch(l, request, where, level)) {
            splx(level);
            break;
        }

        count_preemption(kpreempt_ev_immed, request);
        lwp_lock(l);
        l->l_pflag |= LP_PREEMPTING;
        mi_switch(l);

        l->l_nopreempt++;
        splx(level);
        cpu_kpreempt_exit(where);
        l->l_nopreempt--;
    }

    /* The request stays pending until the next switch. */
    atomic_or_uint(&l->l_dopreempt, DOPREEMPT_COUNTED);
    return true;
}
