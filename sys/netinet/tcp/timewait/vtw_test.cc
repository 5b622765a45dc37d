/* What is left of connections that are over. */
#include "abi/errno.h"
#include "kern/test/ktest.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/test_peer.h"
#include "netinet/tcp/timewait/vtw.h"

/* The host ends first, and its program does not wait for the rest. */
static void end_connection(tcp_peer &peer)
{
    // Afterwards the peer's numbers still stand before both FINs. `say()` counts from `next`, so a
    // sequence number of 0 is the peer's FIN again and 1 is what follows it.
    peer.begin_connect();
    peer.say_at(1000, {.flags = TH_SYN | TH_ACK});
    // The SYN itself takes up one sequence number.
    peer.next += 1;
    peer.leave();
    peer.say({.ack = 1});
    peer.say({.flags = TH_FIN | TH_ACK, .ack = 1});
    KCHECK(peer.link.count == 1 && peer.link.last().is(TH_ACK));
}

static bool remembered(const tcp_peer &peer)
{
    // The lookup needs the lock. Its result is ignored: only whether it filled in a vestige
    // counts.
    const mutex_guard guard(*softnet_lock);
    vestige_rec vestige;

    inpcb_lookup(&tcbtable, test_peer, peer.port, test_host, peer.host_port, &vestige);
    return vestige.valid;
}

struct enabled {
    enabled() { tcp4_vtw_enable = 1; }
    ~enabled() { tcp4_vtw_enable = 0; }
};

KTEST(last_word_is_said_again)
{
    // Declared before the peer and so destroyed after it: records stay enabled while the peer is
    // torn down.
    const enabled records;
    tcp_peer peer;

    end_connection(peer);
    // The connection itself is gone, so what answers below can only be the record.
    KCHECK(tcbtable.inpt_queue.empty());
    KREQUIRE(remembered(peer));
    peer.say({.flags = TH_FIN | TH_ACK, .ack = 1});
    KREQUIRE(peer.link.count == 1 && peer.link.last().is(TH_ACK));
    KCHECK_EQ(peer.link.last().seq().number, peer.expected.number + 1);
    KCHECK_EQ(peer.link.last().ack().number, peer.next.number + 1);
    KCHECK(peer.link.last().option(TCPOPT_TIMESTAMP) != nullptr);

    // A reset counts only at exactly the next number, 1. This one lies ahead, and the one after it
    // starts at 0.
    peer.say({.flags = TH_RST, .seq = 100});
    KCHECK(remembered(peer));
    peer.say({.flags = TH_RST, .length = 10}); /* begins with something old */
    KCHECK(remembered(peer));
    peer.say({.flags = TH_RST, .seq = 1});
    KCHECK(!remembered(peer));
}

/* Its ports are taken, until a newer one from there wants them. */
KTEST(ports_of_old_connections)
{
    const enabled records;
    tcp_peer peer;
    const sockaddr_in own = in_sockaddr(test_host);

    end_connection(peer);
    socket *so;
    KCHECK_EQ(socreate({.domain = AF_INET, .type = SOCK_STREAM}, &so), 0);
    sockaddr_in at = own;
    at.sin_port = peer.host_port;
    KCHECK_EQ(sobind(so, sintocsa(&at), curlwp), EADDRINUSE);
    soclose(so);

    // The sequence number is 1000 behind, so only the time can make this SYN newer: 1000 equals
    // the last one heard, 1001 passes it.
    peer.say_at(1000, {.flags = TH_SYN, .seq = -1000});
    KCHECK(remembered(peer));
    peer.say_at(1001, {.flags = TH_SYN, .seq = -1000});
    KCHECK(peer.link.last().is(TH_RST | TH_ACK));
    KCHECK(!remembered(peer));
}

/* Each class has its share, and the oldest goes first. */
KTEST(oldest_makes_room)
{
    const enabled records;
    tcp_peer peer;
    std::uint16_t first = 0;

    // Six are more than the share holds, yet each new one must be found at once.
    for (int i = 0; i < 6; i++) {
        peer.port = std::uint16_t(100 + i);
        peer.next = tcp_seq(5000);
        end_connection(peer);
        if (i == 0)
            first = peer.host_port;
        KCHECK(remembered(peer));
    }
    // A lookup takes both ports, so those of the first connection are put back.
    peer.port = 100;
    peer.host_port = first;
    KCHECK(!remembered(peer));
}
