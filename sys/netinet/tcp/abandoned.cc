/*
 * Connections that no program has open any more. They go on until the peer has all that was
 * written, and said goodbye, and he may take his time for that.
 *
 * Only when memory is really short do they end early: when their user's packets take too much of
 * it, or no page can be had back; or when few ports are left to connect from. First go those whose
 * peers have taken nothing for the longest.
 */
#include "abi/errno.h"
#include "io/socket/socket.h"
#include "kern/base/vm_param.h"
#include "netinet/pcb/portalgo.h"
#include "netinet/tcp/tcp_impl.h"
#include "netinet/tcp/timer.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/uvm.h"
#include <utility>

/* With the last one to whom something got through at the end. */
static constinit tcpcb::left unsent GUARDED_BY(softnet_lock) = {};
static constinit tcpcb::left over GUARDED_BY(softnet_lock) = {}; /* the peer has all */

void tcp_forget_abandoned(tcpcb *tp)
{
    if (tcpcb::left *list = std::exchange(tp->t_left_on, nullptr))
        list->remove(tp);
}

void tcp_note_progress(tcpcb *tp)
{
    tcp_forget_abandoned(tp);
    tp->t_left_on = tcp_socket(tp)->so_snd.sb_cc > 0 ? &unsent : &over;
    tp->t_left_on->push_back(tp);
    tp->t_progress = getticks();
    tcp_timer_arm(tp, TCPT_KEEP, TCPTV_CLOSED);
}

static bool has_waited(const tcpcb *tp, int ticks)
{
    return getticks() - tp->t_progress >= unsigned(ticks);
}

/* What is on its way to a peer far away he may still take. */
static bool expects_answer(tcpcb *tp)
{
    return tcp_timer_armed(tp, TCPT_REXMT) && tp->t_timeouts == 0;
}

void tcp_make_room()
{
    /* Whoever has just taken something is not the one who keeps the memory. */
    for (tcpcb *tp = unsent.first(); m_have_much() && tp && has_waited(tp, hz / 10);) {
        if (!expects_answer(tp) && so_takes_too_much(tcp_socket(tp))) {
            tcp_drop(tp, ENOBUFS);
            tp = unsent.first();
        } else {
            tp = unsent.next(tp);
        }
    }
}

static void end_early(tcpcb *tp) LETS_GO(softnet_lock)
{
    if (tp->t_state >= TCPS_FIN_WAIT_2)
        tcp_close(tp); /* the peer needs to know nothing more */
    else
        tcp_drop(tp, ENOBUFS);
}

void tcp_spare_ports()
{
    tcpcb *oldest = over.first();

    if (int(tcbtable.inpt_port.count) > (anonportmax - anonportmin) / 2 && oldest &&
        (oldest->t_state >= TCPS_FIN_WAIT_2 || has_waited(oldest, 5 * hz)))
        end_early(oldest);
}

void tcp_give_memory_back()
{
    long missing = long(ptoa(uvmexp.free_target - uvm_availmem(false)));

    if (uvm_availmem(false) > uvmexp.freemin || uvm_reclaimable())
        return;
    for (tcpcb::left *list : {&over, &unsent}) {
        for (tcpcb *tp; missing > 0 && (tp = list->first()) && has_waited(tp, 5 * hz);) {
            missing -= long(sizeof(tcpcb) + sizeof(inpcb) + sizeof(socket) +
                            tcp_socket(tp)->so_snd.sb_storage);
            end_early(tp);
        }
    }
}
