/* Which of two processes a terminal's status line tells of. */
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"

static bool runs(const proc *p) REQUIRES(p->p_lock)
{
    // One runnable or running thread is enough. A process without threads counts as not running.
    for (const lwp &l : p->p_lwps)
        if (l.l_stat == LSRUN || l.l_stat == LSONPROC)
            return true;
    return false;
}

/* Who ran less is probably what the user started last. */
static int second_is_younger(const proc *p1, const proc *p2)
{
    const bintime &first = p1->p_rtime, &second = p2->p_rtime;

    if (first.sec != second.sec)
        return second.sec < first.sec;
    if (first.frac != second.frac)
        return second.frac < first.frac;
    // With equal run times the higher pid wins. A process compared with itself gives 0.
    return p2->p_pid > p1->p_pid;
}

// The answer is 1 if the second process is to be shown and 0 if the first is. Each test decides
// only where the two differ; otherwise the next one is asked.
int proc_compare(const proc *p1, const lwp *l1, const proc *p2, const lwp *l2)
{
    if (P_ZOMBIE(p1) != P_ZOMBIE(p2))
        return P_ZOMBIE(p1);
    if (P_ZOMBIE(p1))
        return second_is_younger(p1, p2);

    bool first_runs = runs(p1), second_runs = runs(p2);
    if (first_runs != second_runs)
        return second_runs;
    if (first_runs)
        return l2->l_pctcpu > l1->l_pctcpu || second_is_younger(p1, p2);

    // The shorter sleep wins: 3 against 2 gives 1.
    if (l1->l_slptime != l2->l_slptime)
        return l2->l_slptime < l1->l_slptime;
    bool second_waits_for_user = l2->l_flag & LW_SINTR;
    if (bool(l1->l_flag & LW_SINTR) != second_waits_for_user)
        return second_waits_for_user;
    return second_is_younger(p1, p2);
}
