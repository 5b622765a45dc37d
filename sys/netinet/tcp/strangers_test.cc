/* What somebody can do to a connection who knows its addresses and ports, but not its numbers. */
#include "kern/test/ktest.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/test_peer.h"

/* Numbers that belong to no connection of these tests, or to its past. */
static constexpr struct {
    int seq, ack;
} guesses[] = {{0, 5000}, {0, -100000}, {100000, 0}, {-5000, 0}, {-1000000000, 1000}};

/* Nothing that a segment says is believed before it is known to be the peer's. */
KTEST(refused_segments_change_nothing)
{
    constexpr std::uint32_t CLOCK = 1000, WRONG = 1000000000;

    for (const auto &guess : guesses) {
        tcp_peer peer;
        tcp_do_ecn = 1;
        peer.begin_connect();
        peer.say_at(CLOCK, {.flags = TH_SYN | TH_ACK | TH_ECE});
        tcp_do_ecn = 0;
        peer.next += 1;
        peer.write(3000);
        tcpcb *tp = peer.tp();
        tp->t_flags |= TF_SACK_ENABLED;
        tp->t_rcvtime = tcp_now - 100;
        const int window = tp->snd_cwnd;
        const tcp_seq sent = peer.expected;
        peer.say_at(WRONG, {.flags = TH_ACK | TH_ECE, .seq = guess.seq, .ack = guess.ack});

        const be32 block[] = {0x01010500u | 10, sent.number + 1000, sent.number + 2000};
        peer.say({.seq = guess.seq,
                  .ack = guess.ack,
                  .options = block,
                  .options_length = sizeof(block)});
        KCHECK(tp->snd_una == sent);
        KCHECK_EQ(tp->snd_cwnd, window);
        KCHECK_EQ(tp->snd_numholes, 0);
        KCHECK_EQ(tp->ts_recent.number, CLOCK);
        KCHECK(tcp_now - tp->t_rcvtime >= 100);
        peer.say_at(CLOCK, {.length = 10});
        KCHECK_EQ(peer.readable(), 10);
        KCHECK(tcp_now - tp->t_rcvtime < 100);
        /* The answer to this gets lost, and the peer wants to know how long the next one takes. */
        peer.say_at(CLOCK, {.seq = 10, .length = 10});
        peer.say_at(CLOCK + 1, {.seq = 10, .length = 10});
        KCHECK_EQ(tp->ts_recent.number, CLOCK + 1);
    }
}

/* The program has closed the connection, and what it wrote is not there yet. */
KTEST(guessed_data_for_a_closed_connection)
{
    for (const auto &guess : guesses) {
        tcp_peer peer;
        peer.connect();
        peer.write(3000);
        peer.leave();
        peer.say({.seq = guess.seq, .ack = guess.ack, .length = 10});
        KREQUIRE(peer.tp() != nullptr);
        KCHECK_EQ(peer.tp()->t_state, TCPS_FIN_WAIT_1);
        /* The peer's own data would never be read. */
        peer.say({.length = 10});
        KCHECK(peer.link.last().is(TH_RST));
        KCHECK(!peer.tp());
    }
}

/*
 * Answers are few for each connection, whatever others get: who counts his own answers learns
 * nothing about other connections.
 */
KTEST(answers_to_guesses)
{
    constexpr int GUESSES = 300;
    tcp_peer peer;
    const auto answers = [&peer](int count) {
        unsigned seen = 0;
        for (int i = 0; i < count; i++) {
            peer.say({.flags = TH_RST, .seq = 100});
            seen += peer.link.count;
        }
        return seen;
    };

    peer.connect();
    socket *first = peer.so;
    KCHECK(answers(GUESSES) >= 1);
    KCHECK(answers(GUESSES) <= 3);
    peer.port++;
    peer.connect();
    KCHECK(answers(1) == 1);
    peer.abandon();
    peer.so = first;
}
