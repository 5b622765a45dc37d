/*
 * Checks which of two processes proc_compare() prefers. A table holds pairs whose second process
 * should win; each pair is loaded into the same two processes and threads, then compared in both
 * orders. The second order shows that the answer does not depend on the position.
 */
#include "kern/process/proc.h"
#include "kern/test/ktest.h"
#include "kern/thread/lwp.h"

// What the comparison looks at, apart from the pid, in the order used by the table.
struct state {
    proc_state process;
    lwp_state thread;
    unsigned pctcpu, slept, flags;
    bintime run_time;
};

KTEST(the_livelier_process_is_shown)
{
    // `some` has a fraction only and `more` a full second, so seconds must count before fractions.
    static constexpr bintime none = {}, some = {0, 5}, more = {1, 0};
    static constexpr state runs = {SACTIVE, LSONPROC, 10, 0, 0, some};
    static constexpr state sleeps = {SACTIVE, LSSLEEP, 50, 3, 0, some};

    /* Each second process is preferred, and not the other way round. */
    static constexpr struct {
        state first, second;
    } cases[] = {
        {{SZOMB, LSZOMB, 0, 0, 0, none}, sleeps},
        {sleeps, runs},
        {runs, {SACTIVE, LSRUN, 11, 0, 0, some}},
        {runs, {SACTIVE, LSRUN, 10, 0, 0, none}},
        {sleeps, {SACTIVE, LSSLEEP, 0, 2, 0, more}},
        {sleeps, {SACTIVE, LSSLEEP, 0, 3, LW_SINTR, more}},
        {{SACTIVE, LSSLEEP, 0, 3, 0, more}, sleeps},
        {{SDYING, LSRUN, 99, 0, 0, some}, {SDEAD, LSDEAD, 0, 0, 0, none}},
        {sleeps, sleeps}, /* the younger */
    };
    static constinit proc p[2] = {};
    static constinit lwp l[2] = {};

    for (int i = 0; i < 2; i++) {
        // The pids are 10 and 11, so the second wins when all else is equal.
        p[i].p_pid = 10 + i;
        p[i].p_lwps.push_front(&l[i]);
    }
    for (const auto &c : cases) {
        for (int i = 0; i < 2; i++) {
            const state &s = i == 0 ? c.first : c.second;
            p[i].p_stat = s.process;
            p[i].p_rtime = s.run_time;
            l[i].l_stat = s.thread;
            l[i].l_pctcpu = s.pctcpu;
            l[i].l_slptime = s.slept;
            l[i].l_flag = s.flags;
        }
        KCHECK_EQ(proc_compare(&p[0], &l[0], &p[1], &l[1]), 1);
        KCHECK_EQ(proc_compare(&p[1], &l[1], &p[0], &l[0]), 0);
    }
}
