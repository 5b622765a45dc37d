/* Messages to the terminal of a user, and of the debugger. */
#include "io/tty/tty.h"
#include "kern/base/debugger.h"
#include "kern/print/message.h"
#include "kern/print/msgbuf.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"

/* The terminal that controls the process; null without one. */
static tty *controlling_tty(const proc *p)
{
    const session *s = p->p_pgrp->pg_session;
    return (p->p_lflag & PL_CONTROLT) && s->s_ttyvp ? s->s_ttyp : nullptr;
}

static void vttyprintf(tty *tp, const char *format, va_list args)
{
    if (tp)
        kprintf(format, KPR_TTY, tp, nullptr, args);
}

void ttyprintf(tty *tp, const char *format, ...)
{
    FORWARD(vttyprintf, tp, format);
}

void uprintf(const char *format, ...)
{
    mutex_guard guard(proc_lock);
    FORWARD(vttyprintf, controlling_tty(curproc()), format);
}

void uprintf_locked(const char *format, ...)
{
    FORWARD(vttyprintf, controlling_tty(curproc()), format);
}

session *tprintf_open(proc *p)
{
    mutex_guard guard(proc_lock);

    if (!controlling_tty(p))
        return nullptr;
    session *s = p->p_pgrp->pg_session;
    proc_sesshold(s);
    return s;
}

void tprintf_close(session *s)
{
    if (!s)
        return;
    mutex_enter(&proc_lock);
    proc_sessrele(s); /* releases the lock */
}

void tprintf(session *s, const char *format, ...)
{
    int flags = KPR_LOG;
    tty *tp = nullptr;

    if (s) {
        mutex_guard guard(proc_lock); /* a session may lose its terminal at any moment */
        tp = s->s_ttyvp ? s->s_ttyp : nullptr;
    }
    {
        message whole;
        klogpri(LOG_INFO);
        /* A terminal whose reader is gone must not hold up the kernel. */
        if (tp && ttycheckoutq(tp, 0))
            flags |= KPR_TTY;
        FORWARD(kprintf, format, flags, tp, nullptr);
    }
    logwakeup();
}

void db_vprintf(const char *format, va_list args)
{
    kprintf(format, KPR_DDB, nullptr, nullptr, args);
    if (db_tee_msgbuf)
        kprintf(format, KPR_LOG, nullptr, nullptr, args);
}

void db_printf(const char *format, ...)
{
    FORWARD(db_vprintf, format);
}
