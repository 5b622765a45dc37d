/*
 * Tries the group and session rules on a family of real processes. The members sleep in live()
 * until tell() orders them to fork or to end, while the test process calls proc_enterpgrp with
 * them as callers. One test makes 600 random steps and compares pg_jobc and s_count with what
 * check_counts works out from parents and groups; the other goes through a fixed list of requests
 * and their errors. The table of members, its lock and its condition variable are shared by both.
 */
#include "kern/process/identity/pgrp.h"
#include "kern/process/life/pidtable.h"
#include "kern/sched/switch.h"
#include "kern/test/processes.h"
#include "kern/thread/head.h"

/*
 * A family of processes that do what the test makes them do: they only sleep until they are to
 * fork or to end. Groups and sessions are changed in their name.
 */
enum class order { none, fork, end };

struct member {
    pid_t pid; /* 0: a free place */
    order next;
};

static constexpr unsigned MEMBERS = 24;
static constinit member members[MEMBERS] = {};
static constinit kmutex family_lock = {};
static constinit kcondvar family_cv = {};

static void live(void *self)
{
    auto *me = static_cast<member *>(self);

    for (;;) {
        mutex_enter(&family_lock);
        while (me->next == order::none)
            cv_wait(&family_cv, &family_lock);
        const order next = me->next;
        mutex_exit(&family_lock);
        if (next == order::end)
            end_process(0);

        // Searched without the lock, as tell() waits for a fork to be done before the next order.
        // There must be a free place, because the search has no end of its own.
        member *place = members;
        while (place->pid)
            place++;
        // A used place still holds the order to end, and the child reads this as soon as it runs.
        place->next = order::none;
        const pid_t child = start_process(live, place);
        mutex_enter(&family_lock);
        // The pid is entered before the order is cleared, so whoever waited in tell() finds the
        // new member complete.
        place->pid = child;
        me->next = order::none;
        cv_broadcast(&family_cv);
        mutex_exit(&family_lock);
    }
}

static void tell(member *m, order what)
{
    mutex_guard guard(family_lock);
    m->next = what;
    cv_broadcast(&family_cv);
    // A fork is waited for, an end is not: a member that ends does not clear its order. collect()
    // watches for that instead.
    while (what == order::fork && m->next != order::none)
        cv_wait(&family_cv, &family_lock);
}

static int groups_of(const session *s)
{
    int groups = 0;

    // Looks at numbers below 1000, which the groups here are taken to have. The compare with pg_id
    // passes over answers that belong to another number.
    for (int id = 1; id < 1000; id++) {
        const pgrp *group = pid_table_group(id);
        groups += group && group->pg_id == id && group->pg_session == s;
    }
    return groups;
}

/* What the counts must be, from the relations alone. */
static void check_counts()
{
    mutex_guard guard(proc_lock);

    for (const proc &p : allproc) {
        const pgrp *group = p.p_pgrp;
        int guarded = 0;

        for (const proc &other : group->pg_members) {
            // A process without a parent is treated as if its parent were in the same group, so it
            // has no guardian.
            const pgrp *above = other.p_pptr ? other.p_pptr->p_pgrp : group;
            if (!P_ZOMBIE(&other) && above != group && above->pg_session == group->pg_session)
                guarded++;
        }
        KCHECK_EQ(group->pg_jobc, guarded);
        KCHECK_EQ(pgrp_find(group->pg_id), group);

        // The empty group of a leader is still in the table and counts here as it does in s_count.
        if (group->pg_session->s_leader == &p)
            KCHECK_EQ(group->pg_session->s_count, groups_of(group->pg_session));
    }
}

static member *random_member()
{
    // Ends because the random steps leave one member at least: they collect none when there is
    // just one.
    for (;;) {
        member *m = &members[ktest_random() % MEMBERS];
        if (m->pid)
            return m;
    }
}

static proc *process_of(const member *m)
{
    mutex_guard guard(proc_lock);
    // The pointer may be used after the lock is released, since a member lives until it is told to
    // end.
    return proc_find(m->pid);
}

static unsigned count_members()
{
    unsigned count = 0;
    for (const member &m : members)
        count += m.pid != 0;
    return count;
}

static void collect(member *m)
{
    const pid_t pid = m->pid;

    tell(m, order::end);
    /* An orphan or not: wait until its parent, or we, can have it, and collect it if we do. */
    while (process_of(m))
        kpause("test", false, 1, nullptr);
    m->pid = 0;
    // Three tries and no more: the process may be the child of another member, and then it is not
    // ours to collect.
    for (int ticks = 0; ticks < 3 && wait_for(P_PID, pid, WEXITED | WNOHANG).pid == 0; ticks++)
        kpause("test", false, 1, nullptr);
}

static void live_at_random()
{
    cv_init(&family_cv, "family");
    members[0] = {.next = order::none};
    members[0].pid = start_process(live, &members[0]);

    for (unsigned round = 0; round < 600; round++) {
        member *m = random_member(), *other = random_member();
        const unsigned count = count_members();

        switch (ktest_random() % 8) {
        case 0:
        case 1:
            // Keeps a place free for the child, which live() relies on.
            if (count < MEMBERS)
                tell(m, order::fork);
            break;
        case 2:
            if (count > 1)
                collect(m);
            break;
        case 3:
            // The answers here and below are ignored. Many of these moves are refused, and the
            // counts must be right after a refusal as well.
            proc_enterpgrp(process_of(m), m->pid, m->pid, true);
            break;
        case 4:
        case 5:
            // If both picks are the same member, it makes a group of its own.
            proc_enterpgrp(process_of(m), other->pid, other->pid, false);
            break;
        default:
            proc_enterpgrp(process_of(m), m->pid, process_of(other)->p_pgrp->pg_id, false);
        }
        // Every eighth round is enough, 75 checks in all, as a wrong count would stay wrong.
        if (round % 8 == 0)
            check_counts();
    }
    for (member &m : members)
        if (m.pid)
            collect(&m);
    // Goes on until there is an error, which is when no child is left to wait for.
    while (wait_for(P_ALL, 0).error == 0)
        continue;
    check_counts();
}

KTEST(counts_follow_a_family_that_forks_moves_and_dies)
{
    run_process(live_at_random);
}

static void refuse()
{
    proc *self = curproc();
    const pid_t pid = self->p_pid, group = self->p_pgrp->pg_id;

    members[0] = {.next = order::none};
    const pid_t child = members[0].pid = start_process(live, &members[0]);
    proc *p = process_of(&members[0]);

    // The order of the rows matters, as each starts from where the one before left the child. It
    // can begin a session in the eleventh row because the tenth has moved it out of its own group,
    // which was then empty and deleted.
    const struct {
        proc *caller;
        pid_t pid, group;
        bool session;
        int error;
    } before[] = {
        {self, child, child + 1, false, EPERM}, /* no such group */
        {self, 29999, 29999, false, ESRCH},
        {p, pid, pid, false, ESRCH}, /* its parent */
        {self, child, child, true, EPERM},
        {self, child, child, false, 0},
        {self, child, child, false, 0}, /* already there */
        {self, child, group, false, 0},
        {self, child, child, false, 0},
        {p, child, child, true, EPERM}, /* leads a group */
        {self, child, group, false, 0},
        {p, child, child, true, 0},
        {p, child, child, false, 0}, /* where it is */
        {p, child, group, false, EPERM},
        {self, child, group, false, EPERM}, /* another session */
    };
    for (auto &b : before)
        KCHECK_EQ(proc_enterpgrp(b.caller, b.pid, b.group, b.session), b.error);

    /* No session can be entered from outside. */
    KCHECK_EQ(proc_enterpgrp(self, pid, child, false), EPERM);
    KCHECK_EQ(pgid_in_session(self, child), EPERM);
    KCHECK_EQ(pgid_in_session(self, -child), EPERM);
    // The same question from inside that session.
    KCHECK_EQ(pgid_in_session(p, -child), 0);
    KCHECK_EQ(pgid_in_session(self, INT32_MIN), EINVAL);
    KCHECK_EQ(pgid_in_session(self, 29999), EINVAL);
    collect(&members[0]);

    const pid_t stranger = members[0].pid = start_process(live, &members[0]);
    process_of(&members[0])->p_flag |= PK_EXEC;
    KCHECK_EQ(proc_enterpgrp(self, stranger, stranger, false), EACCES);
    collect(&members[0]);
}

KTEST(groups_and_sessions_are_entered_by_the_rules)
{
    cv_init(&family_cv, "family");
    run_process(refuse);
}
