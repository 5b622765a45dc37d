/* Whoever waits for a socket buffer, and how they are told. */
#include "abi/errno.h"
#include "abi/poll.h"
#include "abi/siginfo.h"
#include "abi/signal.h"
#include "abi/socket.h"
#include "io/descriptor/file.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/sockbuf.h"
#include "io/socket/socket.h"
#include "kern/base/printf.h"
#include "kern/signal/in_sleep.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include <utility>

/* The socket may have got another lock while the thread slept. */
static int sleep_unlocked(socket *so, kcondvar *cv, int ticks, bool catch_signals)
    LETS_GO(lock_of(so)) UNCHECKED_LOCKS
{
    // The condition variable gives back the lock it was called with, so that one is remembered. If
    // the socket has another by now, solockretry changes over, and the caller goes on with the
    // current one.
    kmutex *lock = so->so_lock;
    const int error =
        catch_signals ? cv_timedwait_sig(cv, lock, ticks) : cv_timedwait(cv, lock, ticks);

    if (lock != so->so_lock)
        solockretry(so, lock);
    return error;
}

// Sleeps until sowakeup, a signal or the buffer's time limit; sb_waitticks 0 means no limit. The
// caller has to check its condition again afterwards.
int sbwait(sockbuf *sb)
{
    lwp *l = curlwp;
    unsigned start = getticks();

    KASSERT(solocked(sb->sb_so));
    /* The first tick may come at once. */
    int ticks = sb->sb_waitticks ? sb->sb_waitticks + 1 : 0;
    // A wait that was cut short by a stop goes on with the time it has left. With sb_waitticks
    // 100, a start at tick 1000 and a return at 1040, 101 - 40 = 61 ticks remain. The old start is
    // kept, so several stops add up. The note is cleared even if it is for another buffer.
    if (std::exchange(l->l_stoppedwait, nullptr) == sb && ticks) {
        ticks -= int(start - l->l_stoppedsince);
        start = l->l_stoppedsince;
        if (ticks <= 0)
            return EWOULDBLOCK;
    }

    sb->sb_flags |= SB_WAITING;
    const int error = sleep_unlocked(sb->sb_so, &sb->sb_cv, ticks, !(sb->sb_flags & SB_UNINTR));
    if (error != ERESTART || !ticks)
        return error;
    /* A call that begins anew would do so with the whole time, after each signal. */
    if (!only_has_to_stop())
        return EINTR;
    l->l_stoppedwait = sb;
    l->l_stoppedsince = start;
    return ERESTART;
}

int sowait(socket *so, bool catch_p, int timo)
{
    // Without signals and without a limit, only a wakeup could end the sleep.
    KASSERT(catch_p || timo != 0);
    return sleep_unlocked(so, &so->so_cv, timo, catch_p);
}

// On success SB_LOCK is set for the caller. Several threads may wake at once and one of them takes
// the flag, so the others test it again.
int sblock_contended(sockbuf *sb, int how)
{
    socket *so = sb->sb_so;

    KASSERT(solocked(so));
    while (sb->sb_flags & SB_LOCK) {
        if (how != M_MAYSLEEP)
            return EWOULDBLOCK;
        if (int error = sleep_unlocked(so, &so->so_cv, 0, !(sb->sb_flags & SB_UNINTR)))
            return error;
    }
    sb->sb_flags |= SB_LOCK;
    return 0;
}

static int events_of(int code)
{
    switch (code) {
    case POLL_IN:
        return POLLIN | POLLRDNORM;
    case POLL_OUT:
        return POLLOUT | POLLWRNORM;
    case POLL_HUP:
        return POLLHUP;
    default:
        printf("bad siginfo code %d in socket notification.\n", code);
        return 0;
    }
}

void sowakeup(socket *so, sockbuf *sb, int code)
{
    const int events = events_of(code);

    KASSERT(solocked(so));
    KASSERT(sb->sb_so == so);
    // Cleared before the sleepers run; sbwait sets it again for whoever has to go on waiting.
    sb->sb_flags &= ~SB_WAITING;
    selnotify(&sb->sb_selrec, events, NOTE_SUBMIT);
    cv_broadcast(&sb->sb_cv);
    if (sb->sb_flags & SB_SIGIO)
        fownsignal(so->so_sigowner, SIGIO, code, events, so);
    if (sb->sb_flags & SB_CALLBACK)
        so->so_callback(so, so->so_callbackarg, events, M_NOSLEEP);
}

void soroverflow(socket *so)
{
    // The loss is counted in any case, but becomes an error for the reader only if he asked for
    // that.
    so->so_rcv.sb_drops++;
    if (so->so_options & SO_RECVERRORS) {
        so->so_recverror = ENOBUFS;
        sorwakeup(so);
    }
}
