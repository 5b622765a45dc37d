/*
 * Moves processes between groups and sessions and keeps pg_jobc, the count by which a group is
 * known to be orphaned. proc_enterpgrp checks the request, makes a group or session if needed, and
 * moves the process; a group left empty goes through pg_delete, which drops its hold on the
 * session. The counts change in pairs of guardian added and guardian removed, both when a process
 * moves and when it begins, ends or gets another parent. Several functions are entered with
 * proc_lock held and return with it released, so a caller must not touch groups or sessions
 * afterwards without taking it again.
 */
#include "kern/process/identity/pgrp.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/signal/signal.h"
#include "kern/sync/condvar.h"
#include "lib/libkern/string.h"
#include <utility>

constinit kmutex tty_lock = {};

using member_list = list<proc, &proc::p_pglist>;

/* Records for a new group, taken before the lock; what is left of them is given back. */
struct spare_records {
    pgrp *group = nullptr;
    session *sess = nullptr;

    explicit spare_records(bool with_session)
        : group(kmem_new<pgrp>()), sess(with_session ? kmem_new<session>() : nullptr)
    {
    }
    ~spare_records()
    {
        if (group)
            kmem_delete(group);
        if (sess)
            kmem_delete(sess);
    }
    spare_records(const spare_records &) = delete;
    spare_records &operator=(const spare_records &) = delete;
};

/* Not the debugger, which may be a descendant. */
static const proc *real_parent(const proc *p) REQUIRES(proc_lock)
{
    // While a process is traced, p_pptr is its debugger and p_opptr the parent it had; where that
    // is unset, init stands in.
    if ((p->p_slflag & PSL_TRACED) == 0)
        return p->p_pptr;
    return p->p_opptr ? p->p_opptr : initproc;
}

static bool is_ancestor(const proc *ancestor, const proc *p) REQUIRES(proc_lock)
{
    // The walk starts at the process itself, so a process counts as its own ancestor.
    for (; p; p = real_parent(p))
        if (p == ancestor)
            return true;
    return false;
}

/* May somebody else's process be moved there? */
static int check_other(proc *caller, proc *p, const pgrp *group, bool new_session)
    REQUIRES(proc_lock)
{
    // A process that is absent and one that is no descendant get the same answer. After this test
    // the caller may rely on p not being null.
    if (!p || !is_ancestor(caller, p))
        return ESRCH;
    const session *own = caller->p_pgrp->pg_session;
    if (new_session || p->p_pgrp->pg_session != own || (group && group->pg_session != own))
        return EPERM;
    return p->p_flag & PK_EXEC ? EACCES : 0;
}

/* 0: go on. */
static int pgrp_check_entry(proc *caller, proc *p, pid_t pid, pid_t pgid, const pgrp *group,
                            bool new_session) REQUIRES(proc_lock)
{
    if (p != caller) {
        if (int error = check_other(caller, p, group, new_session))
            return error;
    } else if (new_session && (group || p->p_pgrp->pg_id == pid)) {
        // The number of a new session must be unused as a group. Process 10 is refused if it leads
        // group 10, and also if it has moved to group 7 while group 10 still exists.
        return EPERM;
    }

    // A session leader stays where it is; asking for just that succeeds.
    if (p->p_pgrp->pg_session->s_leader == p)
        return !new_session && p->p_pgrp == group ? 0 : EPERM;
    // A new group can have no other number than that of its first member.
    if (!group)
        return pid == pgid ? 0 : EPERM;
    // The group of a session's leader stays in the table without members while the session has
    // other groups. Nobody may join it then.
    if (group->pg_members.empty())
        return EPERM;
    return group->pg_session == p->p_pgrp->pg_session ? 0 : EPERM;
}

static session *start_session(spare_records &spare, proc *p) REQUIRES(proc_lock)
{
    const session *old = p->p_pgrp->pg_session;
    // Taken out of the spare records, so that their destructor does not free what is now in use.
    session *s = std::exchange(spare.sess, nullptr);

    *s = {.s_count = 1, .s_flags = old->s_flags & ~S_LOGIN_SET, .s_leader = p, .s_sid = p->p_pid};
    memcpy(s->s_login, old->s_login, sizeof(s->s_login));
    // A new session starts without a controlling terminal.
    p->p_lflag &= ~PL_CONTROLT;
    return s;
}

static pgrp *start_group(spare_records &spare, proc *caller, proc *p, bool new_session)
    REQUIRES(proc_lock)
{
    // check_other has already refused a new session for somebody else's process.
    if (new_session && p != caller)
        panic("enterpgrp: mksession and p != curproc");
    pgrp *group = std::exchange(spare.group, nullptr);

    *group = {.pg_id = p->p_pid};
    if (new_session) {
        group->pg_session = start_session(spare, p);
    } else {
        group->pg_session = p->p_pgrp->pg_session;
        group->pg_session->s_count++;
    }
    pid_table_set_group(p->p_pid, group);
    return group;
}

/* Somebody hung up on them. */
static void orphanpg(pgrp *group) REQUIRES(proc_lock)
{
    // Members that run are left alone. SIGHUP goes first, so that it is there when SIGCONT lets
    // the process run.
    for (proc &p : group->pg_members) {
        if (p.p_stat != SSTOP)
            continue;
        p.p_lflag |= PL_ORPHANPG;
        psignal(&p, SIGHUP);
        psignal(&p, SIGCONT);
    }
}

/* Would a process of the first group guard its children in the second? */
static bool guards_group(const pgrp *parents, const pgrp *group) REQUIRES(proc_lock)
{
    return parents != group && parents->pg_session == group->pg_session;
}

static void add_guardian(proc *p, pgrp *group) REQUIRES(proc_lock)
{
    group->pg_jobc++;
    p->p_lflag &= ~PL_ORPHANPG;
}

static void remove_guardian(pgrp *group) REQUIRES(proc_lock)
{
    KASSERT(group->pg_jobc > 0);
    if (--group->pg_jobc == 0)
        orphanpg(group);
}

static bool counts_for_jobs(const proc *p)
{
    // A dead member was taken off by pg_member_ends; counting it again would take it off twice.
    return p->p_stat != SDEAD && p->p_stat != SZOMB;
}

/* The process is about to enter the group, or to leave it: it, and its children, count anew. */
static void fixjobc(proc *p, pgrp *group, bool entering) REQUIRES(proc_lock)
{
    // p_pgrp still names the old group in both calls, so the group in question comes as an
    // argument. If process 10 leaves its parent's group 5 for its own group 10, entering gives
    // group 10 a count of 1, and leaving changes nothing for 10 itself, as no group guards itself.
    auto count = [=](proc *member, pgrp *members_group) REQUIRES(proc_lock) {
        if (entering)
            add_guardian(member, members_group);
        else
            remove_guardian(members_group);
    };

    if (guards_group(p->p_pptr->p_pgrp, group))
        count(p, group);
    for (proc &child : p->p_children)
        if (counts_for_jobs(&child) && guards_group(group, child.p_pgrp))
            count(&child, child.p_pgrp);
}

void pg_member_begins(proc *p)
{
    KASSERT(mutex_owned(&proc_lock));
    // A child that starts in its parent's group is not counted, since its parent is no guardian
    // there.
    if (guards_group(p->p_pptr->p_pgrp, p->p_pgrp))
        add_guardian(p, p->p_pgrp);
}

void pg_member_ends(proc *p)
{
    // Has to come before proc_leavepgrp, which clears p_pgrp.
    KASSERT(mutex_owned(&proc_lock));
    if (guards_group(p->p_pptr->p_pgrp, p->p_pgrp))
        remove_guardian(p->p_pgrp);
}

void pg_member_reparented(proc *p, const proc *old_parent)
{
    // p_pptr must already be the new parent here; the old one is known from the argument alone.
    const bool before = guards_group(old_parent->p_pgrp, p->p_pgrp);
    const bool now = guards_group(p->p_pptr->p_pgrp, p->p_pgrp);

    if (before == now || !counts_for_jobs(p))
        return;
    if (now)
        add_guardian(p, p->p_pgrp);
    else if (p->p_slflag & PSL_TRACED) /* only lent to its debugger: nobody hung up */
        p->p_pgrp->pg_jobc--;
    else
        remove_guardian(p->p_pgrp);
}

static void move_to_group(proc *p, pgrp *group) RELEASES(proc_lock)
{
    pgrp *old = p->p_pgrp;

    /* The new group first: no count may fall to 0 on the way. */
    fixjobc(p, group, true);
    // If a child's group has this process as its one guardian, its count goes from 1 to 2 and back
    // to 1. The other way round it would touch 0, and orphanpg would signal its stopped members
    // for nothing.
    fixjobc(p, old, false);

    // Taken for the list and p_pgrp together, so that a terminal that holds it finds the process
    // in one group.
    mutex_spin_enter(&tty_lock);
    member_list::remove(p);
    p->p_pgrp = group;
    group->pg_members.push_front(p);
    const bool left_empty = old->pg_members.empty();
    mutex_spin_exit(&tty_lock);

    if (left_empty)
        pg_delete(old->pg_id); /* releases the lock */
    else
        mutex_exit(&proc_lock);
}

int proc_enterpgrp(proc *caller, pid_t pid, pid_t pgid, bool new_session)
{
    // Made before the lock is taken and destroyed after it is released, so memory is neither taken
    // nor given back under it.
    spare_records spare(new_session);

    mutex_enter(&proc_lock);
    pgrp *group = pid_table_group(pgid);
    proc *p = pid == caller->p_pid ? caller : proc_find(pid);
    // The table may answer with a group of another number, so its pg_id is compared; such a number
    // cannot be used.
    int error = group && group->pg_id != pgid
                    ? EPERM
                    : pgrp_check_entry(caller, p, pid, pgid, group, new_session);
    // To be there already is a success without a move.
    if (error || (group && p->p_pgrp == group)) {
        mutex_exit(&proc_lock);
        return error;
    }
    if (!group)
        group = start_group(spare, caller, p, new_session);
    move_to_group(p, group); /* releases the lock */
    return 0;
}

void proc_leavepgrp(proc *p)
{
    pgrp *group = p->p_pgrp;

    KASSERT(mutex_owned(&proc_lock));
    mutex_spin_enter(&tty_lock);
    member_list::remove(p);
    p->p_pgrp = nullptr;
    const bool left_empty = group->pg_members.empty();
    mutex_spin_exit(&tty_lock);

    if (left_empty)
        pg_delete(group->pg_id); /* releases the lock */
    else
        mutex_exit(&proc_lock);
}

void pg_delete(pid_t id)
{
    KASSERT(mutex_owned(&proc_lock));

    pgrp *group = pid_table_group(id);
    // The group may be gone, have another number or have members; then there is nothing to do but
    // to release the lock.
    if (!group || group->pg_id != id || !group->pg_members.empty()) {
        mutex_exit(&proc_lock);
        return;
    }
    session *s = group->pg_session;
    mutex_spin_enter(&tty_lock);
    session_terminal.forget_group(group);
    mutex_spin_exit(&tty_lock);

    /* The leader's group keeps the session's number taken for as long as the session lives. */
    const bool is_leaders = id == s->s_sid;
    if (!is_leaders)
        pg_remove(id);
    // In a session 10 with groups 10 and 12, emptying group 10 first leaves it in the table with
    // the count at 1. Emptying 12 brings the count to 0, and both group 10 and the session are
    // freed in there.
    proc_sessrele(s); /* releases the lock */
    if (!is_leaders)
        kmem_delete(group);
}

void proc_sesshold(session *s)
{
    KASSERT(mutex_owned(&proc_lock));
    s->s_count++;
}

void proc_sessrele(session *s)
{
    KASSERT(mutex_owned(&proc_lock));
    KASSERT(s->s_count > 0);
    if (--s->s_count > 0) {
        mutex_exit(&proc_lock);
        return;
    }
    // Looked up before pg_remove takes it out of the table. The memory is freed after the lock,
    // when nobody can find it any more.
    pgrp *group = pid_table_group(s->s_sid);
    pg_remove(s->s_sid);
    mutex_exit(&proc_lock);
    kmem_delete(group);
    kmem_delete(s);
}

int pgid_in_session(proc *p, pid_t id)
{
    // This number has no positive counterpart, so the -id below would overflow.
    if (id == INT32_MIN)
        return EINVAL;

    mutex_guard guard(proc_lock);
    const pgrp *group;
    // A negative id names a process and stands for the group that it is in.
    if (id < 0) {
        const proc *named = proc_find(-id);
        group = named ? named->p_pgrp : nullptr;
    } else {
        group = pgrp_find(id);
    }
    if (!group)
        return EINVAL;
    return group->pg_session == p->p_pgrp->pg_session ? 0 : EPERM;
}
