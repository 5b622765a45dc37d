/*
 * Random segments come to connections in random states, while programs write, read and close. There
 * must be no panic, whatever comes; as long as anything is to be done, a timer runs; and in the end
 * nothing is left.
 */
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/test_peer.h"
#include "netinet/tcp/timer.h"
#include "netinet/tcp/timewait/vtw.h"

static int pick(std::initializer_list<int> values)
{
    // A roughly even choice. A value that stands in the list several times comes up more often,
    // which is how the calls below set their odds.
    return values.begin()[ktest_random() % values.size()];
}

// Four of the twelve offsets are zero, so about a third of the results are exact and such segments
// get past the first checks. The others miss by a byte or so, by part of a segment, or by a large
// distance.
static int near(int value)
{
    return value + pick({0, 0, 0, 0, -1, 1, 5, -5, 700, -700, 40000, -40000});
}

/* Options that make sense, and some that do not. */
static unsigned random_options(std::uint8_t *bytes, tcp_seq sent)
{
    unsigned length = 0;

    // The length is at most 29 at the start of a round and grows by at most 10, so it ends at 39
    // or less. The furthest write goes to 29 + 2 + 8 = 39 bytes, well within the caller's 60.
    while (length < 30 && pick({0, 1})) {
        const std::uint8_t kind = std::uint8_t(pick({0, 1, 2, 3, 4, 5, 5, 5, 8, 8, 77}));
        // A SACK option gets the right size for one block, 2 + 8 bytes. The size byte of the other
        // kinds is often a lie, such as 0 or 39.
        const unsigned size = kind == TCPOPT_SACK ? 10u : unsigned(pick({2, 3, 4, 10, 0, 39}));
        bytes[length] = kind;
        if (kind > TCPOPT_NOP)
            bytes[length + 1] = std::uint8_t(size);
        // For SACK this is a block that mostly runs from 500 to 2000 beyond `sent`. It may also
        // come out reversed or far outside what was sent.
        const be32 numbers[] = {sent.number + std::uint32_t(near(500)),
                                sent.number + std::uint32_t(near(2000))};
        memcpy(bytes + length + 2, numbers, sizeof(numbers));
        // The step is kept between 2 and 10, whatever the size byte claims. After a size of 39 the
        // next option follows 10 bytes on, so a reader that believes the size byte sees something
        // else than was laid out here.
        length += kind > TCPOPT_NOP ? max(min(size, 10u), 2u) : 1;
    }
    // The header length counts words of four bytes, and at most 40 bytes of options fit: 39
    // becomes 40.
    return min((length + 3) & ~3u, 40u);
}

/* Something is on its way, or waits to be sent: then somebody will look after it. */
static void check_timers(tcp_peer &peer)
{
    tcpcb *tp = peer.tp();

    if (!tp || tp->t_state == TCPS_CLOSED || tp->t_state == TCPS_LISTEN)
        return;
    const bool busy = tp->snd_max > tp->snd_una || peer.so->so_snd.sb_cc > 0;
    if (busy)
        KCHECK(tcp_timer_armed(tp, TCPT_REXMT) || tcp_timer_armed(tp, TCPT_PERSIST));
    // One of these two has to end a connection whose peer has fallen silent.
    KCHECK(tcp_timer_armed(tp, TCPT_KEEP) || tcp_timer_armed(tp, TCPT_2MSL));
    // They exclude each other: one repeats what is on its way, the other probes a window that is
    // closed.
    KCHECK(!(tcp_timer_armed(tp, TCPT_REXMT) && tcp_timer_armed(tp, TCPT_PERSIST)));
    KCHECK(tp->snd_una <= tp->snd_nxt && tp->snd_nxt <= tp->snd_max);
    KCHECK(tp->snd_cwnd >= 0 && tp->snd_wnd >= 0 && tp->snd_numholes <= tcp_sack_tp_maxholes);
}

static void say_anything(tcp_peer &peer, const tcpcb *tp)
{
    std::uint8_t options[60] = {};
    constexpr int A = TH_ACK;
    const int flags = pick({A, A, A, A, A | TH_PUSH, A | TH_FIN, A | TH_URG, A | TH_SYN, TH_SYN,
                            TH_RST, A | TH_ECE, A | TH_CWR, 0, 255});
    // The numbers are taken from the connection itself, so that an offset of zero in `say` is just
    // what it waits for. When it is gone, the last ones stay, and the segments meet a port without
    // a connection.
    peer.next = tp ? tp->rcv_nxt : peer.next;
    // The acknowledgement is either a repetition of the last one or one for everything sent.
    peer.expected = tp ? pick({0, 1}) ? tp->snd_una : tp->snd_max : peer.expected;
    const unsigned length = random_options(options, peer.expected);
    peer.say({.flags = unsigned(flags),
              .seq = near(0),
              .ack = near(0),
              .length = pick({0, 0, 1, 100, 536, 1400}),
              .window = pick({0, 1, 1000, 30000, 65535}),
              .options = options,
              .options_length = length,
              .urgent = pick({0, 1, 50, 2000, 65535})});
}

static void do_something(tcp_peer &peer)
{
    static char data[3000];
    tcpcb *tp = peer.tp();

    // Six of the twelve outcomes fall to the default, so about half of the events are segments.
    switch (ktest_random() % 12) {
    case 0:
    case 1: {
        buffer_uio u(UIO_WRITE, data, 1 + ktest_random() % sizeof(data), 0);
        // The test plays the peer in this same thread. A call that slept would wait for segments
        // that nobody sends.
        sosend(peer.so, {.uio = &u, .flags = MSG_DONTWAIT | pick({0, 0, 0, MSG_OOB})});
        break;
    }
    case 2: {
        int flags = MSG_DONTWAIT | pick({0, 0, MSG_OOB, MSG_PEEK});
        buffer_uio u(UIO_READ, data, sizeof(data), 0);
        soreceive(peer.so, {.uio = &u, .flags = &flags});
        break;
    }
    case 3: {
        const socket_guard guard(peer.so);
        // This is one event in 240, so about a third of the connections that last for 100 events
        // are shut down on the way.
        if (ktest_random() % 20 == 0)
            soshutdown(peer.so, SHUT_WR);
        break;
    }
    case 4:
        if (tp) {
            /* Time passes, for one of its timers. */
            callout *timer = &tp->t_timer[unsigned(pick({0, 0, 1, 1, 2, 3}))];
            // Only a timer that is armed is brought forward. Starting an idle one would make an
            // event that the connection never asked for.
            if (callout_pending(timer))
                callout_schedule(timer, 1);
            tcp_now += ktest_random() % 200;
            // Two ticks are enough for a callout that is due in one. The connection may be gone
            // afterwards, so `tp` is not used again here.
            kpause("tcptest", false, 2, nullptr);
        }
        break;
    case 5:
        // The failure stays for the events that follow, until this case comes up again.
        peer.link.failure = pick({0, 0, 0, ENOBUFS, EHOSTUNREACH, ENETDOWN});
        break;
    default:
        say_anything(peer, tp);
    }
}

/* Nobody has the socket any more, and the peer goes on. */
static void abandon_to_fate(tcp_peer &peer)
{
    peer.leave();
    // The connection is looked up again, as leaving may have ended it. About half of those that
    // remain get a FIN in good order.
    if (const tcpcb *tp = peer.tp(); tp && pick({0, 1})) {
        peer.next = tp->rcv_nxt;
        peer.expected = tp->snd_max;
        peer.say({.flags = TH_FIN | TH_ACK});
    }
    for (int event = 0; event < 30; event++) {
        say_anything(peer, peer.tp());
        tcp_now += ktest_random() % 20;
    }
    const mutex_guard guard(*softnet_lock);
    // What has survived is dropped by force, or the checks at the end of the test would find it in
    // the table.
    if (tcpcb *tp = peer.tp())
        tcp_drop(tp, 0);
}

KTEST(random_segments)
{
    /* Selective acknowledgements and a window scale; then a time stamp, too. */
    static constexpr std::uint8_t agreeable[20] = {4, 2, 1, 1, 1, 3, 3, 2, 1, 1, 8, 10, 0, 0, 0, 9};
    constexpr int CONNECTIONS = 250, EVENTS = 100;

    for (int i = 0; i < CONNECTIONS; i++) {
        tcp_peer peer;
        tcp_do_ecn = i % 3 == 0;
        // Each connection has its own port, 1000 to 1249, so that what is left of one does not get
        // in the way of the next.
        peer.port = std::uint16_t(1000 + i);
        peer.begin_connect();
        // Every fourth connection gets no answer to its SYN and starts its events while still
        // connecting.
        if (i % 4)
            peer.say({.flags = unsigned(TH_SYN | TH_ACK | pick({0, TH_ECE})),
                      .window = pick({0, 500, 30000}),
                      .options = agreeable,
                      .options_length = unsigned(pick({0, 8, 20}))});
        for (int event = 0; event < EVENTS && peer.tp(); event++) {
            do_something(peer);
            check_timers(peer);
        }
        peer.link.failure = 0;
        tcp4_vtw_enable = i % 2;
        abandon_to_fate(peer);
    }
    tcp4_vtw_enable = 0;
    tcp_do_ecn = 0;
    // The table and the number of holes are shared by all connections, so a leak in a single one
    // of the 250 shows here.
    KCHECK(tcbtable.inpt_queue.empty());
    KCHECK_EQ(tcp_sack_globalholes, 0);
}
