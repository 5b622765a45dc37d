/* The terminal of a session, when its foreground group or its leader is gone. */
#include "io/tty/impl.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/proc.h"
#include "kern/signal/signal.h"
#include "kern/sync/mutex.h"
#include "kern/time/clock/ticks.h"
#include "vfs/mount/fstrans.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/vnode.h"
#include <utility>

void tty_set_foreground(tty *tp, pgrp *group)
{
    if (tp->t_pgrp)
        list<tty, tty_link::foreground>::remove(tp);
    tp->t_pgrp = group;
    if (group)
        group->pg_terminals.push_front(tp);
}

static void terminal_forget_group(pgrp *group) REQUIRES(proc_lock, tty_lock)
{
    while (tty *tp = group->pg_terminals.first())
        tty_set_foreground(tp, nullptr);
}

/*
 * Take the terminal out of its session, which keeps the terminal's hold. If the line is gone,
 * whoever is in the foreground learns of it. False: it was not the session's.
 */
static bool detach_terminal(session *s, bool hang_up) REQUIRES(proc_lock)
{
    tty *tp = s->s_ttyp;
    pgrp *foreground;
    {
        mutex_spin_guard guard(tty_lock);
        if (!tp || tp->t_session != s)
            return false;
        foreground = tp->t_pgrp;
        tty_set_foreground(tp, nullptr);
        tp->t_session = nullptr;
    }
    if (hang_up && foreground)
        pgsignal(foreground, SIGHUP, 1);
    return true;
}

void session_leave_terminal(session *s)
{
    vnode *terminal = std::exchange(s->s_ttyvp, nullptr);

    if (detach_terminal(s, false))
        proc_sessrele(s); /* releases the lock */
    else
        mutex_exit(&proc_lock);
    if (terminal)
        vrele_async(terminal); /* it may be locked, or another one */
}

void tty_line_ends(tty *tp, dev_t line)
{
    ttysigintr(nullptr); /* the session's leader is told of the carrier while he can be found */
    mutex_enter(&proc_lock);
    session *s = tp->t_session;
    if (!s) {
        {
            mutex_spin_guard guard(tty_lock);
            tty_set_foreground(tp, nullptr);
        }
        mutex_exit(&proc_lock);
        return;
    }
    vnode *terminal = std::exchange(s->s_ttyvp, nullptr);
    detach_terminal(s, true);
    proc_sessrele(s); /* releases the lock */
    if (!terminal)
        return;
    if (spec_node_dev(terminal) != line)
        VOP_REVOKE(terminal, REVOKEALL);
    vrele_async(terminal);
}

/*
 * The end of a session's leader takes the terminal away from everybody. `s_ttyp` stays: there was
 * one.
 */
static void terminal_leader_ends(session *s) LETS_GO(proc_lock)
{
    const bool detached = detach_terminal(s, true);
    if (detached) {
        mutex_exit(&proc_lock);
        /* No signal reaches the leader any more, so it cannot wait for ever. */
        ttywait_timo(s->s_ttyp, 5 * hz);
        mutex_enter(&proc_lock);
    }
    vnode *terminal = std::exchange(s->s_ttyvp, nullptr);

    s->s_leader = nullptr;
    if (!terminal && !detached)
        return;
    if (detached)
        proc_sessrele(s); /* the terminal's hold; releases the lock */
    else
        mutex_exit(&proc_lock);
    if (terminal) {
        if (detached)
            VOP_REVOKE(terminal, REVOKEALL);
        vrele(terminal);
        fstrans_lwp_dtor(curlwp); /* the leader's thread had left all file systems before */
    }
    mutex_enter(&proc_lock);
}

static terminal_facts describe_terminal(const tty *tp)
{
    return {tp->t_dev, tp->t_pgrp ? tp->t_pgrp->pg_id : -1, tp->t_session};
}

constinit const session_terminal_ops session_terminal = {
    .forget_group = terminal_forget_group,
    .leader_ends = terminal_leader_ends,
    .describe = describe_terminal,
};
