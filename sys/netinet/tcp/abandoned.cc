/*
 * Connections that no program has open any more. They go on until the peer has all that was
 * written, and said goodbye. A peer may take his time for that, or have forgotten it all: therefore
 * they are counted, and when all of them together hold too much, the one goes for which nothing has
 * got through for the longest time. Of those that an ordinary user has left it is one of his own
 * once they hold half of that: or he could have others lose what they have written.
 */
#include "abi/errno.h"
#include "io/socket/socket.h"
#include "kern/base/system.h"
#include "kern/base/vm_param.h"
#include "kern/process/identity/uidinfo.h"
#include "netinet/tcp/tcp_impl.h"
#include "netinet/tcp/timer.h"
#include "uvm/page/page.h"
#include "uvm/uvm.h"
#include <climits>
#include <utility>

/* While memory is short, nobody waits longer than this for a peer who takes nothing. */
static constexpr unsigned PATIENCE = 5 * 2;

/* The last one to whom something got through stands last. */
static constinit tailq<tcpcb, &tcpcb::t_abandoned_link> abandoned GUARDED_BY(softnet_lock) = {};
static constinit unsigned long held GUARDED_BY(softnet_lock) = 0;
constinit unsigned long tcp_abandoned_limit = 0;

void tcp_abandoned_init()
{
    tcp_abandoned_limit = (unsigned long)(physmem * PAGE_SIZE / 16);
}

void tcp_forget_abandoned(tcpcb *tp)
{
    if (tp->t_held == 0)
        return;
    abandoned.remove(tp);
    held -= tp->t_held;
    uid_give(tcp_socket(tp)->so_uinfo, &uidinfo::ui_leftsize, std::exchange(tp->t_held, 0));
}

void tcp_count_abandoned(tcpcb *tp)
{
    const socket *so = tcp_socket(tp);

    tcp_forget_abandoned(tp);
    tp->t_held = sizeof(tcpcb) + sizeof(inpcb) + sizeof(socket) + so->so_snd.sb_storage;
    held += tp->t_held;
    uid_take(so->so_uinfo, &uidinfo::ui_leftsize, tp->t_held, UINT_MAX);
    abandoned.push_back(tp);
    tp->t_progress = tcp_now;
    tcp_timer_arm(tp, TCPT_KEEP, TCPTV_CLOSED);
}

static void end_abandoned(tcpcb *tp) LETS_GO(softnet_lock)
{
    if (tp->t_state == TCPS_TIME_WAIT)
        tcp_close(tp);
    else
        tcp_drop(tp, ENOBUFS);
}

static tcpcb *oldest_of(const uidinfo *user) REQUIRES(softnet_lock)
{
    for (tcpcb &tp : abandoned)
        if (tcp_socket(&tp)->so_uinfo == user)
            return &tp;
    panic("nothing is left of user %u", user->ui_uid);
}

void tcp_limit_abandoned(const uidinfo *user)
{
    while (user->ui_uid != 0 && user->ui_leftsize > tcp_abandoned_limit / 2)
        end_abandoned(oldest_of(user));
    while (held > tcp_abandoned_limit)
        end_abandoned(abandoned.first());
}

void tcp_drain_abandoned()
{
    while (tcpcb *oldest = abandoned.first()) {
        if (tcp_now - oldest->t_progress < PATIENCE || uvm_availmem(false) > uvmexp.freemin)
            return;
        end_abandoned(oldest);
    }
}
