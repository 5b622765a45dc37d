/* Connections whose peer leaves no room for data, and those that their program has closed. */
#include "io/mbuf/test_memory.h"
#include "kern/base/printf.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/test/ktest.h"
#include "kern/test/pages.h"
#include "netinet/pcb/portalgo.h"
#include "netinet/tcp/tcp_impl.h"
#include "netinet/tcp/test_peer.h"
#include <utility>

/* Something was sent, and the peer has changed its mind: there is no room for it. */
static void expect_patience(tcp_peer &peer, int acked, int left)
{
    for (int i = 0; i < 2 * TCP_MAXRXTSHIFT; i++) {
        const bool asks = tcp_timer_armed(peer.tp(), TCPT_PERSIST);
        KCHECK(asks || i == 0);
        peer.run_out(asks ? TCPT_PERSIST : TCPT_REXMT);
        KREQUIRE(peer.tp() != nullptr);
        KCHECK(peer.link.count == 1 || i == 0);
        peer.say({.ack = acked, .window = 0});
    }
    peer.say({.ack = acked, .window = 30000});
    KREQUIRE(peer.link.count > 0);
    KCHECK_EQ(peer.link.seen[0].seq() - peer.expected, acked);
    KCHECK_EQ(peer.link.last().seq() + unsigned(peer.link.last().length) - peer.expected,
              acked + left);
}

KTEST(window_closes_over_data)
{
    tcp_peer peer;

    peer.connect();
    peer.write(1500);
    peer.say({.ack = 500, .window = 0});
    expect_patience(peer, 500, 1000);
}

/* A program that goes on writing does not keep the host from asking whether there is room again. */
KTEST(written_behind_a_closed_window)
{
    tcp_peer peer;

    peer.connect({.flags = TH_SYN | TH_ACK, .window = 0});
    peer.write(1);
    callout_schedule(&peer.tp()->t_timer[TCPT_PERSIST], 2);
    peer.write(1);
    kpause("tcptest", false, 4, nullptr);
    KCHECK_EQ(peer.link.count, 1);
}

/* There is little room, and when something was to be sent, there was no memory for it. */
KTEST(pieces_that_could_not_be_sent)
{
    tcp_peer peer;

    peer.connect();
    peer.write(500);
    peer.say({.ack = 500, .window = 100});
    peer.write(1000);
    KCHECK_EQ(peer.link.count, 0);
    {
        const mutex_guard guard(*softnet_lock);
        tcp_timer_disarm(peer.tp(), TCPT_PERSIST);
        tcp_timer_arm(peer.tp(), TCPT_REXMT, 2);
    }
    peer.run_out(TCPT_REXMT);
    KCHECK(peer.link.count == 1 && peer.link.last().length == 100);
    KCHECK_EQ(peer.tp()->t_timeouts, 0);
}

KTEST(window_closes_before_the_end)
{
    tcp_peer peer;

    peer.connect();
    peer.write(500);
    peer.leave();
    peer.say({.ack = 500, .window = 0});
    expect_patience(peer, 500, 0);
    KCHECK(peer.link.last().is(TH_FIN | TH_ACK));
    peer.say({.ack = 501});
    peer.say({.flags = TH_RST});
    KCHECK(!peer.tp());
}

/* All has arrived, and the window is closed still: there is nothing to ask about. */
KTEST(nothing_left_behind_a_closed_window)
{
    const std::uint32_t now = tcp_now;
    tcp_peer peer;

    peer.connect({.flags = TH_SYN | TH_ACK, .window = 0});
    peer.write(1);
    for (int i = 0; i < TCP_MAXRXTSHIFT; i++)
        peer.run_out(TCPT_PERSIST);
    peer.say({.ack = 1, .window = 0});
    tcp_now += 3000;
    for (int i = 0; i < 3 && tcp_timer_armed(peer.tp(), TCPT_PERSIST); i++) {
        peer.run_out(TCPT_PERSIST);
        KREQUIRE(peer.tp() != nullptr);
    }
    tcp_now = now;
}

/* Whatever the peer says, a closed connection that gets nowhere ends. */
KTEST(closed_connections_end)
{
    static constexpr struct {
        said_segment before, after, ever_after;
        int least;
    } peers[] = {
        /* has no room for the data, never sends its own end, did not hear the last answer */
        {{.ack = 500, .window = 0}, {.ack = 500, .window = 0}, {.ack = 500, .window = 0}, 10},
        {{.ack = 1000}, {.ack = 1001}, {.ack = 1001}, 5},
        {{.ack = 1000}, {.flags = TH_FIN | TH_ACK, .ack = 1001}, {.seq = -1, .ack = 1001}},
    };

    for (const auto &says : peers) {
        tcp_peer peer;
        peer.connect();
        peer.write(1000);
        peer.say(says.before);
        peer.leave();
        peer.say(says.after);
        peer.next += (says.after.flags & TH_FIN) != 0;
        int minutes = 0;
        for (; minutes < 30 && peer.tp(); minutes++) {
            printf("%d minutes\n", minutes); /* for who waits */
            for (int i = 0; i < 15 && peer.tp(); i++) {
                peer.say(says.ever_after);
                kpause("tcptest", false, 4 * hz, nullptr);
            }
        }
        KCHECK(minutes >= says.least && minutes <= 20);
        if (tcpcb *tp = peer.tp()) {
            const mutex_guard guard(*softnet_lock);
            tcp_drop(tp, 0);
        }
    }
}

static int connections()
{
    const mutex_guard guard(*softnet_lock);
    int count = 0;

    for ([[maybe_unused]] const inpcb &inp : tcbtable.inpt_queue)
        count++;
    return count;
}

static void drop_all()
{
    const mutex_guard guard(*softnet_lock);

    while (const inpcb *inp = tcbtable.inpt_queue.first())
        tcp_drop(intotcpcb(inp), 0);
}

/* A user takes too much: what has waited longest goes, and nothing that moves, nor another's. */
KTEST(too_much_left_by_a_user)
{
    constexpr int LENGTH = 15000, MOST = 20;
    static uidinfo greedy = {.ui_uid = 1000, .ui_sbsize = 1 << 30};
    static uidinfo modest = {.ui_uid = 1001, .ui_sbsize = 1 << 30};
    tcp_peer peer;
    const tcpcb *first = nullptr, *last = nullptr;

    for (int i = 0; i < MOST; i++) {
        peer.port = std::uint16_t(100 + i);
        peer.connect({.flags = TH_SYN | TH_ACK, .window = 100});
        peer.so->so_uinfo = i % 4 == 0 ? &modest : &greedy;
        peer.so->so_creatorpid = 1; /* the system's own sockets keep what they have */
        peer.write(LENGTH);
        last = peer.tp();
        first = i == 1 ? last : first;
        peer.leave();
    }
    const unsigned before = modest.ui_packetsize;
    const auto end_some = [] {
        const scarce_packet_memory memory(4 * LENGTH);
        const mutex_guard guard(*softnet_lock);
        tcp_make_room();
    };
    kpause("tcptest", false, hz / 5, nullptr);
    end_some();
    KCHECK_EQ(connections(), MOST); /* the peers' answers may be on their way */
    kpause("tcptest", false, 4 * hz, nullptr);
    end_some();
    KCHECK(connections() < MOST && connections() > MOST / 2);
    KCHECK(modest.ui_packetsize == before && before > MOST / 4 * LENGTH);
    {
        const mutex_guard guard(*softnet_lock);
        bool first_is_there = false, last_is_there = false;
        for (const inpcb &inp : tcbtable.inpt_queue) {
            first_is_there |= intotcpcb(&inp) == first;
            last_is_there |= intotcpcb(&inp) == last;
        }
        KCHECK(!first_is_there && last_is_there);
    }
    drop_all();
    KCHECK(greedy.ui_packetsize == 0 && modest.ui_packetsize == 0);
}

/* No memory can be had back: only those are left whose peers have taken something lately. */
KTEST(memory_is_short_for_those_left)
{
    tcp_peer peer;

    for (int i = 0; i < 5; i++) {
        peer.port = std::uint16_t(100 + i);
        peer.connect({.flags = TH_SYN | TH_ACK, .window = 100});
        peer.write(1000);
        tcpcb *tp = peer.tp();
        peer.leave();
        tp->t_progress -= unsigned(hz * 3 * (4 - i) / 2);
    }
    tcp_drainstub();
    kpause("tcptest", false, hz, nullptr);
    KCHECK_EQ(connections(), 5);
    {
        const page_hog others(uvmexp.freemin / 2);
        tcp_drainstub();
        kpause("tcptest", false, hz, nullptr);
    }
    KCHECK_EQ(connections(), 3);
    drop_all();
}

/* However many connections there were within a short time, there is a port for the next one. */
KTEST(ports_of_those_left)
{
    const int lowest = std::exchange(anonportmin, anonportmax - 15);
    tcp_peer peer;

    for (int i = 0; i < 60; i++) {
        peer.connect();
        peer.leave();
        peer.say({.flags = TH_FIN | TH_ACK, .ack = 1});
        peer.next += 1;
    }
    KCHECK(connections() > 5);
    drop_all();
    anonportmin = lowest;
}

/* But one whose data arrives, however slowly, has all the time that it takes. */
KTEST(closed_connections_with_a_slow_peer)
{
    tcp_peer peer;

    peer.connect();
    peer.write(1000);
    peer.leave();
    for (int arrived = 1; arrived < 5; arrived++) {
        callout_schedule(&peer.tp()->t_timer[TCPT_KEEP], 2);
        peer.say({.ack = arrived, .window = 0});
        kpause("tcptest", false, 4, nullptr);
        KREQUIRE(peer.tp() != nullptr);
    }
    peer.say({.flags = TH_RST});
}

/*
 * The last connection is remembered here, but what comes later, by number or by time, is a new one.
 */
KTEST(peer_connects_again)
{
    static constexpr struct {
        int seq;
        std::uint32_t time;
        bool successor;
    } cases[] = {{10, 1000, true}, {-5000, 1001, true}, {-5000, 1000, false}, {10, 999, false}};

    for (const auto &one : cases) {
        tcp_peer peer;
        peer.begin_connect();
        peer.say_at(1000, {.flags = TH_SYN | TH_ACK});
        peer.next += 1;
        peer.leave();
        peer.say_at(1000, {.flags = TH_FIN | TH_ACK, .ack = 1});
        peer.next += 1;
        KREQUIRE(peer.tp() && peer.tp()->t_state == TCPS_TIME_WAIT);
        peer.say_at(one.time, {.flags = TH_SYN, .seq = one.seq});
        KCHECK(peer.link.last().is(one.successor ? TH_RST | TH_ACK : TH_ACK)); /* nobody listens */
        KCHECK_EQ(!peer.tp(), one.successor);
        if (tcpcb *tp = peer.tp()) {
            const mutex_guard guard(*softnet_lock);
            tcp_drop(tp, 0);
        }
    }
}
