/*
 * Connections that no program has open any more. They go on until the peer has all that was
 * written, and said goodbye. A peer may take his time for that, or have forgotten it all: therefore
 * they are counted, and when all of them together hold too much, the one goes for which nothing has
 * got through for the longest time.
 */
#include "abi/errno.h"
#include "io/socket/socket.h"
#include "kern/base/system.h"
#include "kern/base/vm_param.h"
#include "netinet/tcp/tcp_impl.h"
#include "netinet/tcp/timer.h"
#include "uvm/page/page.h"
#include "uvm/uvm.h"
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
    held -= std::exchange(tp->t_held, 0);
}

void tcp_count_abandoned(tcpcb *tp)
{
    const socket *so = tcp_socket(tp);

    tcp_forget_abandoned(tp);
    tp->t_held = sizeof(tcpcb) + sizeof(inpcb) + sizeof(socket) + so->so_snd.sb_storage;
    held += tp->t_held;
    abandoned.push_back(tp);
    tp->t_progress = tcp_now;
    tcp_timer_arm(tp, TCPT_KEEP, TCPTV_CLOSED);
}

static void end_abandoned(tcpcb *tp) REQUIRES(softnet_lock)
{
    if (tp->t_state == TCPS_TIME_WAIT)
        tcp_close(tp);
    else
        tcp_drop(tp, ENOBUFS);
}

void tcp_limit_abandoned()
{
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
