/*
 * Connections that no program has open any more. They go on until the peer has all that was
 * written, and said goodbye, and he may take his time for that.
 *
 * Connections have to go only when memory is really short. When packets have all that they may, the
 * user who has most of it loses some: first of those that his programs have left, the ones whose
 * peers have taken nothing for the longest, and then what is open. When no page can be had back,
 * those go that are over, and then what has waited for the longest, whoever left it.
 */
#include "abi/errno.h"
#include "io/socket/socket.h"
#include "kern/base/system.h"
#include "kern/base/vm_param.h"
#include "kern/process/identity/uidinfo.h"
#include "netinet/tcp/tcp_impl.h"
#include "netinet/tcp/timer.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/uvm.h"
#include <climits>
#include <utility>

/* With the last one to whom something got through at the end. */
static constinit tcpcb::left unsent GUARDED_BY(softnet_lock) = {};
static constinit tcpcb::left over GUARDED_BY(softnet_lock) = {}; /* the peer has all */

void tcp_forget_abandoned(tcpcb *tp)
{
    tcpcb::left *list = std::exchange(tp->t_left_on, nullptr);

    if (!list)
        return;
    list->remove(tp);
    so_leftsize -= tp->t_left_size;
    uid_give(tcp_socket(tp)->so_uinfo, &uidinfo::ui_leftsize, tp->t_left_size);
}

void tcp_note_progress(tcpcb *tp)
{
    const socket *so = tcp_socket(tp);

    tcp_forget_abandoned(tp);
    tp->t_left_size = unsigned(so->so_snd.sb_storage);
    so_leftsize += tp->t_left_size;
    uid_take(so->so_uinfo, &uidinfo::ui_leftsize, tp->t_left_size, UINT_MAX);
    tp->t_left_on = tp->t_left_size > 0 ? &unsent : &over;
    tp->t_left_on->push_back(tp);
    tp->t_progress = getticks();
    tcp_timer_arm(tp, TCPT_KEEP, TCPTV_CLOSED);
}

static bool has_waited(const tcpcb *tp, unsigned ticks)
{
    return getticks() - tp->t_progress >= ticks;
}

/* In the buffers of all his sockets. */
static const uidinfo *who_has_most() REQUIRES(softnet_lock)
{
    const uidinfo *user = nullptr;

    for (const inpcb &inp : tcbtable.inpt_queue) {
        const uidinfo *other = inp.inp_socket->so_uinfo;
        if (!user || other->ui_packetsize > user->ui_packetsize)
            user = other;
    }
    return user;
}

/* Of those that programs have open the one with most in it, unless it is just being read. */
static tcpcb *largest_of(const uidinfo *user) REQUIRES(softnet_lock)
{
    tcpcb *largest = nullptr;
    unsigned long most = 0;

    for (const inpcb &inp : tcbtable.inpt_queue) {
        const socket *so = inp.inp_socket;
        const unsigned long held = so->so_snd.sb_storage + so->so_rcv.sb_storage;
        tcpcb *tp = intotcpcb(&inp);
        if (so->so_uinfo == user && held > most && !(so->so_rcv.sb_flags & SB_LOCK) &&
            !so_is_systems(so) && tp && !tp->t_left_on) {
            largest = tp;
            most = held;
        }
    }
    return largest;
}

/* Whoever has just taken something is not the one who keeps the memory. */
static tcpcb *next_to_go(const uidinfo *user) REQUIRES(softnet_lock)
{
    const unsigned moment = unsigned(hz) / 10;

    for (tcpcb &tp : unsent) {
        if (!has_waited(&tp, moment))
            break;
        if (tcp_socket(&tp)->so_uinfo == user)
            return &tp;
    }
    return largest_of(user);
}

/* A program that has the socket open keeps it, but not what is in there. */
static void empty_buffers(socket *so) REQUIRES(softnet_lock)
{
    sbdrop(&so->so_rcv, int(so->so_rcv.sb_cc));
    sbdrop(&so->so_snd, int(so->so_snd.sb_cc));
}

void tcp_make_room()
{
    const long enough = long(physmem * PAGE_SIZE / 32);

    if (!m_have_much() || m_left() >= 0)
        return;
    const uidinfo *user = who_has_most();
    while (user && m_left() < enough) {
        tcpcb *tp = next_to_go(user);
        if (!tp)
            return;
        if (!tp->t_left_on)
            empty_buffers(tcp_socket(tp));
        tcp_drop(tp, ENOBUFS);
    }
}

void tcp_give_memory_back()
{
    const unsigned patience = 5 * unsigned(hz);
    long missing = long(ptoa(uvmexp.free_target - uvm_availmem(false)));

    if (uvm_availmem(false) > uvmexp.freemin || uvm_reclaimable())
        return;
    for (tcpcb::left *list : {&over, &unsent}) {
        for (tcpcb *tp; missing > 0 && (tp = list->first()) && has_waited(tp, patience);) {
            missing -= long(sizeof(tcpcb) + sizeof(inpcb) + sizeof(socket) +
                            tcp_socket(tp)->so_snd.sb_storage);
            if (tp->t_state >= TCPS_FIN_WAIT_2)
                tcp_close(tp); /* the peer needs to know nothing more */
            else
                tcp_drop(tp, ENOBUFS);
        }
    }
}
