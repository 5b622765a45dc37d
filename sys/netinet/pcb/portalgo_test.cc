/*
 * Takes ports for real sockets out of ranges of a few numbers, so that a test can use up a range
 * and see what happens then. The fixture narrows the global range and opens the sockets; take()
 * and give_back() assign and free ports, each under softnet_lock, and the destructor closes the
 * sockets and restores the range. Other tests reach the choice through connecting, listening and
 * the sysctl tree. The counters live on from one test to the next, so no test may expect a certain
 * first port from a fresh counter.
 */
#include "netinet/pcb/portalgo.h"

#include "abi/errno.h"
#include "io/socket/socket.h"
#include "kern/auth/cred.h"
#include "kern/test/ktest.h"
#include "kern/test/sysctl_path.h"
#include "netinet/ip/in.h"
#include "netinet/pcb/in_pcb.h"
#include "netinet/tcp/test_peer.h"

/* Sockets that want a port out of few, each to another peer. */
struct port_fixture {
    // One more than the ports in the first test's range, so that the last socket finds none.
    static constexpr int sockets = 9;

    // Saved before the constructor's body overwrites the globals.
    const int old_min = anonportmin, old_max = anonportmax;
    socket *so[sockets];

    port_fixture(int min, int max)
    {
        anonportmin = min;
        anonportmax = max;
        for (int i = 0; i < sockets; i++) {
            KCHECK_EQ(socreate({.domain = AF_INET, .type = SOCK_DGRAM}, &so[i]), 0);
            // Three addresses serve nine sockets: 0, 3 and 6 share one, so the hashing ways must
            // also find different ports for the same peer. Without address and port they would put
            // off the choice.
            at(i)->inp_foreign_addr() = {0x0a000001 + unsigned(i) % 3};
            at(i)->inp_fport = 53;
        }
    }
    ~port_fixture()
    {
        for (socket *each : so)
            soclose(each);
        anonportmin = old_min;
        anonportmax = old_max;
    }

    inpcb *at(int i) const { return static_cast<inpcb *>(so[i]->so_pcb); }

    /* The port that the socket got, or the error as a negative number. */
    int take(int i)
    {
        const mutex_guard guard(*softnet_lock);
        std::uint16_t port;

        if (int error = portalgo_randport(&port, at(i), kauth_cred_get()))
            return -error;
        // From here on the next search finds the port taken.
        inpcb_set_port(at(i), port);
        return port;
    }

    void give_back(int i)
    {
        const mutex_guard guard(*softnet_lock);
        inpcb_set_port(at(i), 0);
    }
};

/* Whatever the way to choose, all ports of the range are found, none twice, and no other ones. */
KTEST(every_algorithm_finds_every_free_port)
{
    // From 60000 to 60007: eight ports for nine sockets.
    constexpr int min = 60000, max = min + port_fixture::sockets - 2;
    port_fixture fixture(min, max);

    for (int algorithm = 0; algorithm < 6; algorithm++) {
        unsigned taken = 0;
        for (int i = 0; i < port_fixture::sockets; i++) {
            KCHECK_EQ(portalgo_algo_index_select(fixture.at(i), algorithm), 0);
            const int port = fixture.take(i);
            if (i == port_fixture::sockets - 1) {
                KCHECK_EQ(port, -EAGAIN);
                continue;
            }
            // The range is checked first, as the shift needs a distance from 0 to 7; port 60003 is
            // bit 3.
            KREQUIRE(port >= min && port <= max);
            KCHECK(!(taken >> (port - min) & 1));
            taken |= 1 << (port - min);
        }
        for (int i = 0; i < port_fixture::sockets; i++)
            fixture.give_back(i);
    }
    // 6 is the first number behind the table; another algorithm would change this line and the
    // loop above.
    KCHECK_EQ(portalgo_algo_index_select(fixture.at(0), 6), EINVAL);
}

KTEST(the_usual_way_counts_down_and_begins_again)
{
    port_fixture fixture(61000, 61003);
    const int first = fixture.take(0);

    // The counter may stand anywhere at first. If the first port is 61001, then 61000 follows,
    // then 61001 - 2 + 4 = 61003, and 61002.
    for (int i = 1; i < 4; i++)
        KCHECK_EQ(fixture.take(i), first - i < 61000 ? first - i + 4 : first - i);
}

/* Who does not know yet where to send has no port until then. */
KTEST(ports_that_depend_on_the_peer_wait_for_it)
{
    port_fixture fixture(62000, 62010);
    inpcb *inp = fixture.at(0);

    inp->inp_foreign_addr() = zeroin_addr;
    portalgo_algo_index_select(inp, 3);
    // The foreign port is still set; the missing address alone makes the choice wait.
    KCHECK_EQ(fixture.take(0), 0);
    KCHECK(inp->inp_bind_on_send);
    inp->inp_foreign_addr() = {0x0a000001};
    KCHECK(fixture.take(0) >= 62000);
    KCHECK(!inp->inp_bind_on_send);
}

/* Also where the way to choose has changed since, each datagram comes from the same port. */
KTEST(ports_that_waited_stay)
{
    port_fixture fixture(62100, 62110);
    const sockaddr_in peer = in_sockaddr({0x0a000001}, 53);
    const in_addr local = {0x0a000009};
    inpcb *inp = fixture.at(0);

    inp->inp_foreign_addr() = zeroin_addr;
    inp->inp_local_addr() = local;
    portalgo_algo_index_select(inp, 3);
    KCHECK_EQ(fixture.take(0), 0);
    // This way counts down, so a second choice by it would give another number than the first.
    portalgo_algo_index_select(inp, 0);
    // take() locks for itself and so comes before this guard. Declared after the fixture, the
    // guard lets go before the sockets are closed.
    const mutex_guard guard(*softnet_lock);
    KCHECK_EQ(inpcb_connect(inp, &peer, curlwp), 0);
    const int port = inp->inp_lport;
    inpcb_disconnect(inp, local);
    KCHECK_EQ(inpcb_connect(inp, &peer, curlwp), 0);
    KCHECK_EQ(inp->inp_lport, port);
}

KTEST(reserved_ports_are_left_out)
{
    int path[CTL_MAXNAME] = {CTL_NET, AF_INET, IPPROTO_IP};
    static std::uint8_t ports[8192];
    std::size_t size = sizeof(ports);
    port_fixture fixture(63000, 63001);

    path[3] = sysctl_child_number(path, 3, "anonportalgo");
    path[4] = sysctl_child_number(path, 4, "reserve");
    KCHECK_EQ(old_sysctl(path, 5, ports, &size, nullptr, 0, nullptr), 0);
    // Word 1968, bit 25, as check_suitable_port() reads it. One port of the two remains.
    reinterpret_cast<be32 *>(ports)[63001 / 32] = 1u << 63001 % 32;
    KCHECK_EQ(old_sysctl(path, 5, nullptr, nullptr, ports, sizeof(ports), nullptr), 0);
    KCHECK_EQ(fixture.take(0), 63000);
    KCHECK_EQ(fixture.take(1), -EAGAIN);
    // The map is global, so it is cleared for the tests that follow.
    memset(ports, 0, sizeof(ports));
    KCHECK_EQ(old_sysctl(path, 5, nullptr, nullptr, ports, sizeof(ports), nullptr), 0);

    path[4] = sysctl_child_number(path, 4, "selected");
    KCHECK_EQ(old_sysctl(path, 5, nullptr, nullptr, "foo", 4, nullptr), EINVAL);
    // The initial setting, on which the test that counts down relies.
    KCHECK_EQ(old_sysctl(path, 5, nullptr, nullptr, "orq", 4, nullptr), 0);
}

KTEST(without_a_port_there_is_no_connection)
{
    port_fixture fixture(64000, 64001);
    const sockaddr_in peer = in_sockaddr({0x0a000001}, 53);
    inpcb *inp = fixture.at(2);

    fixture.take(0);
    fixture.take(1);
    inp->inp_local_addr() = {0x0a000009};
    inp->inp_foreign_addr() = zeroin_addr;
    inp->inp_fport = 0;
    // What port_can_wait() sets for a socket without a peer.
    inp->inp_bind_on_send = true;
    const mutex_guard guard(*softnet_lock);
    KCHECK_EQ(inpcb_connect(inp, &peer, curlwp), EAGAIN);
    // A connection that fails for want of a port must not leave its peer behind.
    KCHECK(inp->inp_foreign_addr() == zeroin_addr && inp->inp_fport == 0);
    KCHECK_EQ(inp->inp_state, INPCB_ST_ATTACHED);
}

/* Nobody comes to a socket without a port. */
KTEST(listening_does_not_wait_for_a_peer)
{
    const tcp_link link;

    for (const in_addr at : {zeroin_addr, test_host}) {
        for (int algorithm = 0; algorithm < 6; algorithm++) {
            const sockaddr_in address = in_sockaddr(at);
            socket *so;
            KREQUIRE(socreate({.domain = AF_INET, .type = SOCK_STREAM}, &so) == 0);
            const auto *inp = static_cast<inpcb *>(so->so_pcb);
            KCHECK_EQ(portalgo_algo_index_select(static_cast<inpcb *>(so->so_pcb), algorithm), 0);
            // No port is given, so one is to be chosen. Ways 3 and 4 put that off without a peer,
            // but port_can_wait() makes an exception for a socket that listens.
            KCHECK_EQ(sobind(so, sintocsa(&address), curlwp), 0);
            KCHECK_EQ(solisten(so, 1, curlwp), 0);
            KCHECK(inp->inp_lport >= anonportmin && inp->inp_lport <= anonportmax);
            soclose(so);
        }
    }
}
