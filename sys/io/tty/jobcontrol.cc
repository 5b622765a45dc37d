/* Whose terminal it is, and which process group is in its foreground. */
#include "abi/errno.h"
#include "io/tty/impl.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include <climits>

bool isctty(const proc *p, const tty *tp)
{
    return p->p_pgrp->pg_session == tp->t_session && (p->p_lflag & PL_CONTROLT);
}

bool isbackground(const proc *p, const tty *tp)
{
    return isctty(p, tp) && p->p_pgrp != tp->t_pgrp;
}

static bool has_terminal(const session *s)
{
    return s->s_ttyp && s->s_ttyp->t_session == s;
}

static int become_controlling(tty *tp, proc *p)
{
    mutex_guard process_guard(proc_lock);
    mutex_spin_guard guard(tty_lock);
    session *own = p->p_pgrp->pg_session;

    if (own->s_leader != p)
        return EPERM;
    if ((has_terminal(own) || tp->t_session) && tp->t_session != own)
        return EPERM;
    if (!(tp->t_state & TS_ISOPEN))
        return EIO; /* it was revoked meanwhile, and the next user finds it as new */
    if (!tp->t_session)
        proc_sesshold(own);
    tp->t_session = own;
    tty_set_foreground(tp, p->p_pgrp);
    own->s_ttyp = tp;
    p->p_lflag |= PL_CONTROLT;
    return 0;
}

static int set_foreground(tty *tp, pgrp *group, const proc *p) REQUIRES(proc_lock)
{
    if (!group || group->pg_session != p->p_pgrp->pg_session)
        return EPERM;
    mutex_spin_guard guard(tty_lock);
    tty_set_foreground(tp, group);
    return 0;
}

/* The group that a number of FIOSETOWN names: of a process, or a negative group. */
static int find_owner(int number, pgrp **group) REQUIRES(proc_lock)
{
    if (number >= 0) {
        proc *p = proc_find(number);
        if (!p)
            return ESRCH;
        *group = p->p_pgrp;
        return 0;
    }
    *group = number == INT_MIN ? nullptr : pgrp_find(-number);
    return *group ? 0 : EINVAL;
}

static int set_owner(tty *tp, int number, const proc *p) REQUIRES(proc_lock)
{
    pgrp *group;

    if (tp->t_session && !isctty(p, tp))
        return ENOTTY;
    if (int error = find_owner(number, &group))
        return error;
    return set_foreground(tp, group, p);
}

int tty_jobcontrol_ioctl(tty *tp, unsigned long command, void *data, lwp *l)
{
    proc *p = proc_of(l);
    auto number = static_cast<int *>(data);

    if (command == TIOCSCTTY)
        return become_controlling(tp, p);

    mutex_guard guard(proc_lock);
    switch (command) {
    case TIOCSPGRP:
        if (*number == -1)
            return EINVAL;
        return isctty(p, tp) ? set_foreground(tp, pgrp_find(*number), p) : ENOTTY;
    case TIOCGPGRP:
        if (!isctty(p, tp))
            return ENOTTY;
        *number = tp->t_pgrp ? tp->t_pgrp->pg_id : -1;
        return 0;
    case TIOCGSID:
        if (!isctty(p, tp))
            return ENOTTY;
        /* The same session, but the terminal may be closed at any moment. */
        *number = p->p_pgrp->pg_session->s_sid;
        return 0;
    case FIOSETOWN:
        return set_owner(tp, *number, p);
    case FIOGETOWN:
        if (tp->t_session && !isctty(p, tp))
            return ENOTTY;
        *number = tp->t_pgrp ? -tp->t_pgrp->pg_id : 0;
        return 0;
    default:
        return EPASSTHROUGH;
    }
}
