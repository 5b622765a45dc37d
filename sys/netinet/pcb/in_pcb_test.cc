#include "netinet/pcb/in_pcb.h"

#include "io/socket/socket.h"
#include "kern/test/ktest.h"
#include "netinet/ip/in.h"
#include "netinet/udp/udp_var.h"
#include <utility>

static socket *new_socket()
{
    socket *so;
    KCHECK_EQ(socreate({.domain = AF_INET, .type = SOCK_DGRAM}, &so), 0);
    return so;
}

/* While the network's lock is given up, others close their sockets. */
KTEST(blocks_may_vanish_under_who_visits_them)
{
    constexpr int sockets = 6;
    socket *so[sockets];
    int visits = 0;

    for (socket *&each : so)
        each = new_socket();
    mutex_enter(softnet_lock);
    inpcb_walk(&udbtable, [&](inpcb *inp) {
        /* The newest one comes first. The two behind it go. */
        visits++;
        if (inp != so[sockets - 1]->so_pcb)
            return;
        mutex_exit(softnet_lock);
        soclose(std::exchange(so[sockets - 2], nullptr));
        soclose(std::exchange(so[sockets - 3], nullptr));
        mutex_enter(softnet_lock);
    });
    mutex_exit(softnet_lock);
    KCHECK_EQ(visits, sockets - 2);
    for (socket *each : so) {
        if (each)
            soclose(each);
    }
}

static int notified;

KTEST(errors_reach_those_who_are_connected_to_their_origin)
{
    constexpr in_addr here = {0x0a000001}, there = {0x0a000002};
    socket *so[2] = {new_socket(), new_socket()};

    mutex_enter(softnet_lock);
    for (int i = 0; i < 2; i++) {
        auto *inp = static_cast<inpcb *>(so[i]->so_pcb);
        inp->inp_local_addr() = here;
        inp->inp_foreign_addr() = there;
        inp->inp_fport = 53;
        inpcb_set_port(inp, std::uint16_t(1000 + i));
        inpcb_set_state(inp, INPCB_ST_CONNECTED);
    }
    auto count = [](inpcb *, int error) { notified += error; };
    notified = 0;
    KCHECK_EQ(inpcb_notify(&udbtable, there, 53, here, 1001, 1, count), 1);
    KCHECK_EQ(inpcb_notify(&udbtable, there, 53, here, 1002, 1, count), 0);
    KCHECK_EQ(inpcb_notify(&udbtable, zeroin_addr, 53, here, 1001, 1, count), 0);
    KCHECK_EQ(notified, 1);
    inpcb_notifyall(&udbtable, there, 10, count);
    inpcb_notifyall(&udbtable, here, 100, count);
    inpcb_notifyall(&udbtable, zeroin_addr, 100, count);
    KCHECK_EQ(notified, 21);
    mutex_exit(softnet_lock);
    soclose(so[0]);
    soclose(so[1]);
}
