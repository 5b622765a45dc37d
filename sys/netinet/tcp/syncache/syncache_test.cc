/* Strangers ask a listening socket for connections, some of them for far too many. */
#include "abi/resource.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "net/route/route.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/test_peer.h"
#include <utility>

struct listening_peer : tcp_peer {
    listening_peer()
    {
        const sockaddr_in at = in_sockaddr(test_host, 99);

        KCHECK_EQ(socreate({.domain = AF_INET, .type = SOCK_STREAM}, &so), 0);
        KCHECK_EQ(sobind(so, sintocsa(&at), curlwp), 0);
        KCHECK_EQ(solisten(so, 3, curlwp), 0);
        host_port = 99;
    }

    /* What the host answers to a SYN from this port. */
    const seen_segment &ask(unsigned from)
    {
        port = std::uint16_t(from);
        say({.flags = TH_SYN});
        expected = link.last().seq() + 1u;
        return link.last();
    }
    int accepted() const { return so->so_completeqlen; }
};

KTEST(handshake_with_a_listener)
{
    constexpr int tos = 16, size = 20000;
    constexpr unsigned pause = 100;
    listening_peer peer;

    so_setsockopt(curlwp, peer.so, IPPROTO_IP, IP_TOS, &tos, sizeof(tos));
    so_setsockopt(curlwp, peer.so, SOL_SOCKET, SO_RCVBUF, &size, sizeof(size));
    so_setsockopt(curlwp, peer.so, IPPROTO_TCP, TCP_KEEPIDLE, &pause, sizeof(pause));
    const int usual = std::exchange(tcp_keepintvl, 200);
    const seen_segment answer = peer.ask(1);
    KREQUIRE(peer.link.count == 1 && answer.is(TH_SYN | TH_ACK));
    KCHECK_EQ(answer.tos, tos);
    KCHECK_EQ(answer.ack().number, peer.next.number + 1);
    /* Asked again, it says the same. */
    KCHECK_EQ(peer.ask(1).seq().number, answer.seq().number);

    /* What does not fit the answer makes no connection. */
    peer.say({.seq = 1, .ack = 5});
    KCHECK(peer.link.count == 1 && peer.link.last().is(TH_SYN | TH_ACK));
    peer.say({.flags = TH_RST, .seq = 2});
    peer.say({.seq = 1});
    KCHECK_EQ(peer.link.count, 0);
    KREQUIRE(peer.accepted() == 1);
    /* It keeps the sizes that the program has chosen for the listener. */
    const socket *connection = peer.so->so_completeq.first();
    KCHECK_EQ(connection->so_rcv.sb_flags & SB_AUTOGROW, 0);
    KCHECK(connection->so_snd.sb_flags & SB_AUTOGROW);
    /* What the program has not chosen is as the system's settings are by now. */
    const tcpcb *tp = intotcpcb(static_cast<inpcb *>(connection->so_pcb));
    KCHECK(tp->t_keepidle == pause && tp->t_keepintvl == 200 && tp->t_maxidle == 8 * 200);
    tcp_keepintvl = usual;

    peer.ask(2);
    peer.say({.flags = TH_RST, .seq = 1});
    peer.say({.seq = 1});
    KCHECK(peer.link.count == 1 && peer.link.last().is(TH_RST));
    KCHECK_EQ(peer.accepted(), 1);
}

/* What the connection would refuse does not end the handshake: nothing waits half finished. */
KTEST(refused_ends_of_handshakes)
{
    constexpr int WINDOW = 32768;
    static constexpr struct {
        std::uint32_t time;
        said_segment what;
    } cases[] = {
        {999, {.seq = 1}},
        {1000, {.seq = 1 + WINDOW, .length = 1}},
        {1000, {.seq = 0, .length = 10}},
        {1000, {.seq = 1, .ack = 1}},
    };
    listening_peer peer;

    for (unsigned port = 1; port <= 40; port++) {
        const auto &one = cases[port % std::size(cases)];
        peer.port = std::uint16_t(port);
        peer.say_at(1000, {.flags = TH_SYN});
        peer.expected = peer.link.last().seq() + 1u;
        peer.say_at(one.time, one.what);
        KCHECK(peer.link.count == 1 && peer.link.last().is(TH_SYN | TH_ACK));
        KCHECK_EQ(peer.so->so_partialqlen, 0);
    }
    peer.say_at(1000, {.seq = 1});
    KCHECK_EQ(peer.accepted(), 1);
}

/* A second request from the same port is not the first one. Either may come to its end. */
KTEST(requests_with_other_numbers)
{
    for (const bool second : {false, true}) {
        listening_peer peer;
        const seen_segment first = peer.ask(1);
        peer.next += 5000;
        const seen_segment answer = peer.ask(1);
        KCHECK_EQ(answer.ack().number, peer.next.number + 1);
        if (!second) {
            peer.next = first.ack() - 1u;
            peer.expected = first.seq() + 1u;
        }
        peer.say({.seq = 1});
        KCHECK_EQ(peer.accepted(), 1);
    }
}

/* These would become connections with this host itself, or with nobody. */
KTEST(requests_from_nowhere)
{
    static constexpr struct {
        std::uint32_t address;
        std::uint16_t port;
    } cases[] = {{INADDR_ANY, 1}, {INADDR_BROADCAST, 1}, {test_peer.s_addr, 0}};
    listening_peer peer;
    const sockaddr_in everywhere = in_sockaddr(zeroin_addr), router = in_sockaddr(test_peer);
    const auto route = [&](int request) {
        const mutex_guard guard(*softnet_lock);
        return rtrequest(request, sintocsa(&everywhere), sintocsa(&router), sintocsa(&everywhere),
                         RTF_GATEWAY | RTF_STATIC, nullptr);
    };

    KCHECK_EQ(route(RTM_ADD), 0);
    for (const auto &one : cases) {
        peer.port = one.port;
        peer.say({.flags = TH_SYN, .from = {one.address}});
        KCHECK_EQ(peer.link.count, 0);
    }
    KCHECK_EQ(route(RTM_DELETE), 0);
}

/* Somebody sends what fits nothing, as fast as he can. */
KTEST(stray_acknowledgements)
{
    constexpr unsigned STRAYS = 500;
    listening_peer peer;
    const auto answers = [&peer] {
        unsigned count = 0;
        for (unsigned i = 0; i < STRAYS; i++) {
            peer.say({.seq = 1, .ack = 7});
            count += peer.link.count;
        }
        return count;
    };

    peer.port = 1;
    KCHECK(answers() <= unsigned(2 * tcp_rst_ppslim));
    peer.ask(1);
    KCHECK(answers() <= 4);
    kpause("tcptest", false, hz, nullptr); /* others may be answered again */
}

/* Old entries make room for new ones, and who answers soon gets his connection all the same. */
KTEST(flood_of_requests)
{
    listening_peer peer;
    const std::uint64_t evicted = tcp_stats[TCP_STAT_SC_OVERFLOWED];
    const int limit = tcp_syn_cache_limit;

    /* Ports one after the other could all fall into few buckets. */
    tcp_syn_cache_limit = 500;
    for (unsigned i = 1; i <= 3000; i++)
        KCHECK(peer.ask(i * i % 65521).is(TH_SYN | TH_ACK));
    KCHECK_EQ(tcp_stats[TCP_STAT_SC_OVERFLOWED] - evicted, 2500);
    peer.say({.seq = 1});
    KCHECK_EQ(peer.accepted(), 1);
    tcp_syn_cache_limit = limit;

    /* The first ones have waited too long, unless chance has put nobody else in their place. */
    unsigned refused = 0;
    for (unsigned i = 1; i <= 10; i++) {
        peer.port = std::uint16_t(i * i);
        peer.say({.seq = 1});
        refused += peer.link.count == 1 && peer.link.last().is(TH_RST);
    }
    KCHECK(refused >= 7);
}

/* Memory is short for a moment, as the last segment of a handshake comes: the next one will do. */
KTEST(no_memory_for_a_connection)
{
    listening_peer peer;

    std::uint64_t &room = proc0.p_limit->pl_rlimit[RLIMIT_SBSIZE].rlim_cur;
    const std::uint64_t usual = std::exchange(room, 0);

    peer.so->so_creatorpid = 1; /* the system's own sockets have no limit */
    peer.ask(1);
    peer.say({.seq = 1});
    KCHECK(peer.link.count == 0 && peer.accepted() == 0);
    room = usual;
    peer.say({.seq = 1, .length = 10});
    KCHECK_EQ(peer.accepted(), 1);
}

/* Nobody accepts: at some point there are no more connections. */
KTEST(full_queue)
{
    listening_peer peer;

    for (unsigned port = 1; port <= 20; port++) {
        peer.link.forget();
        if (peer.ask(port).is(TH_SYN | TH_ACK))
            peer.say({.seq = 1});
    }
    KCHECK(peer.accepted() >= 3 && peer.accepted() <= 5);
}

/* More come at once than may wait. Nobody is turned away: who says it again is served later. */
KTEST(crowd_before_a_full_queue)
{
    constexpr unsigned CROWD = 12;
    listening_peer peer;
    tcp_seq expected[CROWD];
    bool served[CROWD] = {};

    for (unsigned i = 0; i < CROWD; i++) {
        peer.ask(i + 1);
        expected[i] = peer.expected;
    }
    for (unsigned round = 0, count = 0; count < CROWD; round++) {
        KREQUIRE(round < CROWD);
        for (unsigned i = 0; i < CROWD; i++) {
            const int before = peer.accepted();
            if (served[i])
                continue;
            peer.port = std::uint16_t(i + 1);
            peer.expected = expected[i];
            peer.say({.seq = 1, .length = 10});
            KCHECK_EQ(peer.link.count, 0);
            served[i] = peer.accepted() > before;
        }
        const mutex_guard guard(*softnet_lock);
        while (socket *so = peer.so->so_completeq.first()) {
            soqremque(so, 1);
            soabort(so);
            mutex_enter(softnet_lock);
            count++;
        }
    }
}
