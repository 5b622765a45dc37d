/* The terminal of a session, when its foreground group or its leader is gone. */
#include "io/tty/tty.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/proc.h"
#include "kern/signal/signal.h"
#include "kern/sync/mutex.h"
#include "kern/time/clock/ticks.h"
#include "vfs/mount/fstrans.h"
#include "vfs/vnode/vnode.h"
#include <utility>

static void terminal_forget_group(tty *tp, const pgrp *group) REQUIRES(tty_lock)
{
    if (tp->t_pgrp == group)
        tp->t_pgrp = nullptr;
}

/* Take the terminal out of its session. Gives up proc_lock for a while. False: it was out. */
static bool detach_terminal(session *s) REQUIRES(proc_lock)
{
    tty *tp = s->s_ttyp;

    mutex_spin_enter(&tty_lock);
    if (tp->t_session != s) {
        mutex_spin_exit(&tty_lock);
        return false;
    }
    pgrp *foreground = std::exchange(tp->t_pgrp, nullptr);
    tp->t_session = nullptr;
    mutex_spin_exit(&tty_lock);

    if (foreground)
        pgsignal(foreground, SIGHUP, 1);
    mutex_exit(&proc_lock);
    /* No signal reaches the leader any more, so it cannot wait for ever. */
    ttywait_timo(tp, 5 * hz);
    mutex_enter(&proc_lock);
    return true;
}

/*
 * The end of a session's leader takes the terminal away from everybody. `s_ttyp` stays: there
 * was one. Gives up proc_lock for a while.
 */
static void terminal_leader_ends(session *s) REQUIRES(proc_lock)
{
    const bool detached = s->s_ttyvp && detach_terminal(s);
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
